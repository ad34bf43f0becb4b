// The track editor with a walk that has a gap, and its tool windows.

#include <QApplication>
#include <QComboBox>
#include <QMouseEvent>
#include <cmath>

#include "tools/scene-pictures/sitting.h"
#include "workstation/base/timeline_values.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/tracks/track_lists.h"
#include "workstation/document/tracks/track_operations.h"
#include "workstation/editing/tracks/track_editor.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/objects/scene_state.h"

namespace {

// For the scene to follow without a graphics card.
constexpr std::chrono::seconds kSlowestFrames{2};

// Selects some frames, and leaves the mouse on the first track's x at the current frame.
void SelectAndHover(CGraphWnd& graph, FrameSpan selected) {
  const GraphScale& scale = graph.GetScale();
  // Half a frame more on both sides puts the edges between frames, so that the first and the last
  // are clearly inside: 16 to 24 is dragged from 15.5 to 24.5.
  DragMouse(&graph, {scale.XOfFrame(selected.first - 0.5), 0},
            {scale.XOfFrame(selected.last + 0.5), graph.height() - 1.0});
  LookAtTrack(0, [&](const C3DTrackStream& track) {
    const C3DTrack* const sample = track.GetTrack(CurrentFrame);
    // In a gap the track has no sample and thus no height to point at, so the mouse stays where
    // the drag ended.
    if (sample == nullptr) return;
    const QPointF at(std::ceil(scale.XOfFrame(CurrentFrame)),
                     scale.YOfValue(Axis::kX, sample->position.x));
    // Sent straight to the graph, so the hover needs no real mouse and is handled before this
    // function returns.
    QMouseEvent move(QEvent::MouseMove, at, graph.mapToGlobal(at), Qt::NoButton, {}, {});
    QApplication::sendEvent(&graph, &move);
  });
}

}  // namespace

void PictureTrackEditor(Sitting& sitting) {
  CTimeFrameBar& bar = GetMainFrame()->GetTimeline();
  auto& editor = static_cast<CEditorDlg&>(*bar.GetEditor());
  SetCurrentTake(DataKind::k3DTake, 1);
  SceneDisplay.information = SceneDisplay.tracking_fps = 0;
  GetMainFrame()->GetModeBar().ShowEditor(true);
  sitting.Save("editor-empty");

  FrameSelection gap;
  // Cuts the eight frames 30 to 37 out of track 0, which gives the gap for the pictures.
  for (int frame = 30; frame < 38; ++frame) gap.AddFrameToSelection(0, frame);
  DeleteSelection(gap);
  for (const int row : {0, 1, 2}) editor.GetList().SetListItemState(row, true);
  // Frame 50 lies behind the gap, so the first track can have a sample there. The slider has to
  // move first, because the view below and the hover both go by CurrentFrame.
  bar.GetSlider().SetPosition(50, false);
  LookAtTrack(0, [&](const C3DTrackStream& track) {
    const C3DTrack* const hip = track.GetTrack(CurrentFrame);
    if (hip != nullptr) sitting.LookFrom(hip->position + CVector3{1.8f, 0.5f, 2.2f}, hip->position);
  });
  DragMouse(&editor.GetGraph(), {300, 20}, {300, 520}, Qt::MiddleButton);  // room for all three
  SelectAndHover(editor.GetGraph(), {16, 24});
  sitting.RunFor(kSlowestFrames);
  sitting.Save("editor");
  bar.SetViewRange(20, 60, false);
  // The new range changes the scale from frames to pixels, so the selection and the mouse position
  // are worked out again. The selected frames 22 to 26 lie within the visible 20 to 60.
  SelectAndHover(editor.GetGraph(), {22, 26});
  sitting.RunFor(kSlowestFrames);
  sitting.Save("editor-zoomed");
  auto* const docking = GetMainFrame()->GetModeBar().findChild<QComboBox*>("1669");
  for (const char* const side : {"Left", "Right", "Bottom"}) {
    docking->setCurrentText(side);
    // The editor and the scene get time to settle in their new places. Since "Bottom" comes last,
    // the editor stays docked there for the tool windows.
    sitting.RunFor(kSlowestFrames);
    sitting.Save(QString("editor-docked-") + QString(side).toLower());
  }

  for (const auto& [command, name] : {std::pair(Command::kFillGaps, "editor-gap-fill"),
                                      {Command::kFixSwaps, "editor-swap-fix"},
                                      {Command::kSmoothTracks, "editor-smoothing"},
                                      {Command::kLabelTracks, "editor-label-track"},
                                      {Command::kDrawTracks, "editor-draw-track"}}) {
    editor.GetCommands().Run(command);
    // The command is expected to have added its window to the bar's children as the last one. Each
    // window is closed before the next command runs.
    QDialog* const window = bar.findChildren<QDialog*>().back();
    sitting.Save(name, window);
    window->close();
  }
  // Deleting the gap is the only edit made here, so one undo is called for. Clearing the modified
  // mark comes after it, as an undo may count as a change too.
  DocUndo();
  CurrentDocument().Get3DTakes()->SetModified(false);
  GetMainFrame()->GetModeBar().ShowEditor(false);
}
