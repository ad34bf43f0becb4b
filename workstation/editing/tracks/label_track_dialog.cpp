/*
 * Moves samples into the track chosen in a list, taking them from the marker selected in the scene
 * or from the selection in the graph. The list is rebuilt from the take, and targets_ runs
 * parallel to its entries to turn a choice into a track index. A try that changes nothing sets
 * lacks_selection_, which shows the note as a warning until the selection, the shown tracks or the
 * source change.
 */
#include "workstation/editing/tracks/label_track_dialog.h"

#include <algorithm>
#include <utility>

#include "workstation/document/tracks/track_lists.h"
#include "workstation/document/tracks/track_operations.h"
#include "workstation/doors/doc.h"
#include "workstation/editing/tracks/graph_window.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/selection/select_list.h"

namespace {

bool IsModelDrawn(const std::string& name) {
  // A name for which no object is found counts as not drawn.
  const CRenderObject* const object = FindSkeletonRenderObject(name);
  return object != nullptr && IsRenderObjectInWindow(kAllWindows, object);
}

}  // namespace

void CLabelTrackDlg::Build(FormRows& rows) {
  source_ = Source::kView;
  const auto update = [this] { UpdateTrackList(); };
  rows.Heading("Selection");
  rows.Radios({{kFromView, "From 3D View"}, {kFromGraph, "From Graph"}}, &source_,
              [this] { lacks_selection_ = false; });
  rows.Note(kSourceNote);
  rows.Buttons({{kPreviousFrame, "&Prev Frame", [this] { editor_.bar.OnStepBackward(); }},
                {kNextFrame, "&Next Frame", [this] { editor_.bar.OnStepForward(); }}});
  rows.Heading("Label As");
  rows.Choice(kTarget, "Track", {}, &chosen_entry_);
  rows.Check(kExcludeInvisible, "Exclude tracks for invisible skeletons", &excludes_invisible_,
             update);
  rows.Check(kExcludeUnlabelled, "Exclude unlabeled", &excludes_unlabelled_, update);
  rows.Buttons({{kLabel, "&Label", [this] { LabelTrack(); }}, UndoButton()});
  SetToolTips({{kFromView, "Track selected in 3D view will be labeled"},
               {kFromGraph, "Track selected in graph will be labeled"},
               {kTarget, "Tracks will be labeled as shown here"},
               {kLabel, "Label currently selected track"},
               {kNextFrame, "Go to next frame"},
               {kPreviousFrame, "Go to previous frame"}});
}

void CLabelTrackDlg::UpdateTrackList() {
  QStringList names = {"First selection", "Last selection"};
  // Names and targets have to be added in pairs. With three tracks and the second excluded,
  // targets_ is {kFirstSelection, kLastSelection, 0, 2}, and entry 3 stands for track 2.
  targets_ = {kFirstSelection, kLastSelection};
  const std::vector<ListedTrack> tracks = ListTracks();
  for (int index = 0; index < std::ssize(tracks); ++index) {
    const ListedTrack& track = tracks[index];
    // Each box concerns one kind of track, so an unlabelled one is not excluded for want of a
    // drawn model.
    const bool is_excluded = track.is_labelled ? excludes_invisible_ && !IsModelDrawn(track.model)
                                               : excludes_unlabelled_;
    if (is_excluded) continue;
    names << ToQt(track.name);
    targets_.push_back(index);
  }
  chosen_entry_ = 0;
  SetItemChoices(kTarget, names);
}

void CLabelTrackDlg::FollowSelection() {
  if (std::exchange(lacks_selection_, false)) Load();
}

void CLabelTrackDlg::FollowModels() {
  if (!excludes_invisible_) return;
  // Remembers the target itself, as its entry moves when tracks before it leave: with track 0
  // gone, track 2 goes from entry 4 to 3. If the target is excluded as well, the rebuilt list
  // stays at entry 0.
  const int target = targets_.at(std::max(chosen_entry_, 0));
  UpdateTrackList();
  const auto kept = std::ranges::find(targets_, target);
  if (kept != targets_.end()) chosen_entry_ = static_cast<int>(kept - targets_.begin());
  Load();
}

void CLabelTrackDlg::OnLoad() {
  SetItemText(kSourceNote, source_ == Source::kGraph ? "Select samples in the graph."
                           : DocIs3DDataActive()
                               ? "Select a marker in the scene."
                               : "A recording is played. Select samples in the graph.");
  Theme::SetRole(Item(kSourceNote), lacks_selection_ ? Theme::Role::kWarning : Theme::Role::kDim);
}

void CLabelTrackDlg::LabelTrack() { lacks_selection_ = !LabelWhatIsSelected(); }

bool CLabelTrackDlg::LabelWhatIsSelected() const {
  // Without a chosen entry the number is negative and must not reach at().
  const int target = chosen_entry_ >= 0 ? targets_.at(chosen_entry_) : kFirstSelection;
  const FrameSelection& selection = editor_.graph.GetSelection();
  if (source_ == Source::kGraph) return LabelSelection(selection, target);
  const int entry = GetSelectList().FindType(SceneItemType::k3DMarker);
  // Marker ids start at 1, tracks at 0. Without a selected marker nothing is tried, and the false
  // result raises the warning.
  return entry >= 0 && LabelCurrentSample(GetSelectList().GetIdAt(entry) - 1, selection, target);
}
