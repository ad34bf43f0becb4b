#pragma once

#include <vector>

#include "workstation/editing/tracks/track_tool_dialog.h"

// "Label Track": moves the sample of the marker that is selected in the scene, or those that are
// selected in the graph, into another trajectory.
class CLabelTrackDlg : public TrackToolDlg {
 public:
  enum Id {
    kFromView = 1622,
    kFromGraph = 1623,
    kTarget = 1624,
    kLabel = 1625,
    kNextFrame = 1626,
    kPreviousFrame = 1627,
    kExcludeInvisible = 1670,
    kExcludeUnlabelled = 1671,
    kSourceNote = 1672,
  };

  explicit CLabelTrackDlg(TrackEditorParts editor) : TrackToolDlg(400, "Label Track", editor) {}

  void FollowShownTracks() override { FollowSelection(); }
  void FollowSelection() override;
  void FollowModels() override;

 private:
  enum class Source { kView, kGraph };

  void Build(FormRows& rows) override;
  void ReadTake() override { UpdateTrackList(); }
  void UpdateTrackList();
  void OnLoad() override;
  void LabelTrack();
  bool LabelWhatIsSelected() const;

  Source source_ = Source::kView;
  bool excludes_invisible_ = false;
  bool excludes_unlabelled_ = false;
  std::vector<int> targets_;  // by entry of the list
  int chosen_entry_ = 0;
  bool lacks_selection_ = false;  // the last try has changed nothing
};
