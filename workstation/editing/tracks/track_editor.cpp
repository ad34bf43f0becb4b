/*
 * Joins the graph, the track list and five tool windows into the panel above the timeline. Tool
 * bar commands act on the graph or open a tool window. A change of the take, a track, the frame or
 * the range reaches the graph or the list first and then, through Tell, the windows that are open,
 * so these find both up to date.
 */
#include "workstation/editing/tracks/track_editor.h"

#include <QBoxLayout>
#include <utility>

#include "workstation/base/timeline_values.h"
#include "workstation/shell/bars/tool_bar.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/theme.h"

namespace {

constexpr PerAxis<Command> kAxisButtons{
    {Command::kShowXTracks, Command::kShowYTracks, Command::kShowZTracks}};

}  // namespace

CEditorDlg::CEditorDlg(CTimeFrameBar& bar) : parts_{bar, graph_, list_} {
  graph_.frames_wanted = [&bar](FrameSpan frames) {
    bar.SetViewRange(frames.first, frames.last, false);
  };
  graph_.samples_selected = [this] { Tell(&TrackToolDlg::FollowSelection); };
  list_.shown_tracks_changed = [this] { Tell(&TrackToolDlg::FollowShownTracks); };
  HandleGraphCommands();
  HandleToolCommands();
  LayOutPanel();
  SetMarkerList(this);
}

// Runs while the members still live, so the editor can't be reached as the marker list once they
// begin to go.
CEditorDlg::~CEditorDlg() { SetMarkerList(nullptr); }

// A closed window misses the change. Undo is brought up to date after each one, so no caller has
// to do it.
void CEditorDlg::Tell(void (TrackToolDlg::*change)()) {
  for (TrackToolDlg* const tool :
       std::initializer_list<TrackToolDlg*>{&fill_gap_, &fix_swap_, &smooth_, &label_, &draw_}) {
    if (!tool->HasWindow()) continue;
    (tool->*change)();
    tool->EnableUndo();
  }
}

void CEditorDlg::HandleGraphCommands() {
  using enum Command;
  using Tool = CGraphWnd::MouseTool;
  const auto handle_switch = [this](Command command, std::function<bool()> is_on,
                                    std::function<void(bool)> set) {
    // Toggling and the check mark ask the same is_on, so there is no second copy of the state that
    // could differ from the graph's.
    commands_.Handle(
        command, [=] { set(!is_on()); }, [=](CommandState& state) { state.checked = is_on(); });
  };
  for (const auto& button : {std::pair(kPanTimeline, Tool::kPan), {kZoomTimeline, Tool::kZoom}}) {
    const Tool tool = button.second;
    handle_switch(
        button.first, [this, tool] { return graph_.GetMouseTool() == tool; },
        [this, tool](bool on) { graph_.SetMouseTool(on ? tool : Tool::kNone); });
  }
  for (const Axis axis : kGraphAxes) {
    handle_switch(
        kAxisButtons[axis], [this, axis] { return graph_.IsAxisShown(axis); },
        [this, axis](bool on) {
          graph_.SetGraphFlag(axis, on);
          Tell(&TrackToolDlg::FollowShownAxes);
        });
  }
  handle_switch(
      kMoveTracks, [this] { return graph_.IsInMoveMode(); },
      [this](bool on) {
        graph_.SetDrawAxis({});
        graph_.SetMoveMode(on);
      });
}

void CEditorDlg::HandleToolCommands() {
  const auto handle_tool = [this](Command command, TrackToolDlg& tool) {
    commands_.Handle(command, [this, &tool] {
      // Ends drawing first, or a drag in the graph would still draw beside the newly opened tool.
      graph_.SetDrawAxis({});
      tool.CreateTool();
    });
  };
  handle_tool(Command::kFixSwaps, fix_swap_);
  handle_tool(Command::kFillGaps, fill_gap_);
  handle_tool(Command::kSmoothTracks, smooth_);
  handle_tool(Command::kLabelTracks, label_);
  commands_.Handle(Command::kDrawTracks, [this] {
    // Has to be read before CreateTool opens the window. Another tool may have cleared the draw
    // axis of an open window, so pressing again applies it anew; a window just opened needs a
    // track first.
    const bool was_open = draw_.HasWindow();
    draw_.CreateTool();
    if (was_open || draw_.HasTrack()) draw_.ApplyToGraph();
  });
}

void CEditorDlg::LayOutPanel() {
  auto* const tools = new CCustomToolBar(commands_);
  tools->LoadToolBar(CCustomToolBar::kTrackTools);
  tools->setIconSize({Theme::kIconSize, Theme::kIconSize});
  for (const Axis axis : kGraphAxes) {
    constexpr int kDarker = 150;  // percent; the letter stays readable
    tools->widgetForAction(commands_.GetAction(kAxisButtons[axis]))
        ->setStyleSheet("QToolButton:checked { background: " +
                        CGraphWnd::ColourOf(axis).darker(kDarker).name() + "; }");
  }
  auto* const layout = new QVBoxLayout(&panel_);
  layout->setContentsMargins({});
  layout->setSpacing(0);
  layout->addWidget(tools);
  // The panel becomes the parent of a member here. graph_ is declared after panel_ and so
  // destroyed first, which takes it out of the panel before that deletes its children.
  layout->addWidget(&graph_, 1);
  panel_.setObjectName("161");
  panel_.setMinimumHeight(1);  // a floating timeline closes the editor by becoming too low for it
}

void CEditorDlg::Reload() {
  list_.Fill();
  Tell(&TrackToolDlg::FollowTake);
}

void CEditorDlg::ShowTracks(int track) {
  graph_.ReplaceLine(track);
  Tell(&TrackToolDlg::FollowEdit);
}

void CEditorDlg::SetCurrentFrame(int frame) {
  graph_.SetCursorFrame(frame);
  Tell(&TrackToolDlg::FollowFrame);
}

void CEditorDlg::SetFrameRange(int first, int last) {
  graph_.SetFrameRange({first, last});
  // exchange returns the former end: from 200 to 700 it compares 200 with 700 and the tools are
  // told, while a mere zoom finds 700 twice and leaves them alone.
  if (std::exchange(timeline_end_, RangeEnd.load()) != RangeEnd) {
    Tell(&TrackToolDlg::FollowTimeline);
  }
}

std::optional<MarkerList::HoveredTrack> CEditorDlg::GetHoveredTrack() const {
  const std::optional<CGraphWnd::Hover>& hover = graph_.GetHover();
  if (!hover) return {};
  return HoveredTrack{hover->line, hover->name};
}
