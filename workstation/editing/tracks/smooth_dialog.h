/*
 * Keeps a cutoff, a range of frames and a choice of tracks, which the form and the editor's
 * notifications adjust until Smooth hands them to the track operations. The range decides whether
 * typed or selected frames count at all.
 */
#pragma once

#include "workstation/document/tracks/track_operations.h"
#include "workstation/editing/tracks/track_tool_dialog.h"

// "Smoothing": takes the tremble above a frequency out of trajectories.
class CSmoothDlg : public TrackToolDlg {
 public:
  enum Id {
    kShownTracks = 1026,
    kAllTracks = 1027,
    kCutoff = 1450,
    kCutoffNote = 1451,
    kAllFrames = 1452,
    kVisibleFrames = 1453,
    kChosenFrames = 1454,
    kFromFrame = 1455,
    kToFrame = 1457,
    kSmooth = 1459,
    kTracksNote = 1460,
  };

  explicit CSmoothDlg(TrackEditorParts editor) : TrackToolDlg(293, "Smoothing", editor) {}

  void FollowShownTracks() override { Load(); }
  void FollowSelection() override;
  void FollowTimeline() override;

 private:
  enum class Range { kAll, kVisible, kChosen };

  void Build(FormRows& rows) override;
  void ReadTake() override;
  void OnLoad() override;
  bool IsCutoffValid() const { return cutoff_ >= kLeastCutoff && cutoff_ <= GetGreatestCutoff(); }
  bool HasTracks() const;
  bool CanSmooth() const;
  void Smooth();

  int cutoff_ = 6;  // hertz
  Range range_ = Range::kAll;
  // Both ends belong to the range. They follow the timeline until range_ is kChosen.
  FrameSpan frames_;
  TrackChoice tracks_ = TrackChoice::kShown;
};
