#pragma once

#include <array>
#include <bit>
#include <functional>
#include <string>
#include <vector>

#include "workstation/document/testing/takes_3d_for_tests.h"
#include "workstation/document/tracks/frame_selection.h"
#include "workstation/document/undo_action.h"

// Of the current take, the unlabelled ones counted behind the others.
inline C3DTrackStream& TrackAt(int index) {
  return *FindTrajectory(*CurrentDocument().Get3DTakes(), index);
}

// Gives a trajectory other positions; its times stay.
inline void ShapeTrack(int index, const std::function<CVector3(float frame)>& position) {
  C3DTrackStream& track = TrackAt(index);
  for (int frame = 0; frame < track.GetCount(); ++frame) {
    track.ReplaceAt(frame,
                    C3DTrack(track.GetTrack(frame)->time, position(static_cast<float>(frame))));
  }
}

inline void CutGaps(int index, const std::vector<TrackGap>& gaps) {
  for (const TrackGap& gap : gaps) TrackAt(index).DeleteFrames(gap.start, gap.length);
  TrackAt(index).RebuildSegments();
}

// All that the current take's trajectories hold, bit for bit: by track, their samples and gaps.
using TrackBits = std::vector<std::array<uint32_t, 5>>;
inline std::vector<TrackBits> BitsOfTracks() {
  std::vector<TrackBits> tracks;
  const C3DTrackStreamArray& takes = *CurrentDocument().Get3DTakes();
  for (int i = 0; const C3DTrackStream* track = FindTrajectory(takes, i); ++i) {
    TrackBits& bits = tracks.emplace_back(track->GetCount(), TrackBits::value_type{~0U});
    for (int frame = 0; frame < track->GetCount(); ++frame) {
      if (const C3DTrack* const sample = track->GetTrack(frame)) {
        bits[frame] = std::bit_cast<TrackBits::value_type>(*sample);
      }
    }
    for (const TrackGap& gap : track->GetSegments()) {
      bits.push_back({static_cast<uint32_t>(gap.start), static_cast<uint32_t>(gap.length)});
    }
  }
  return tracks;
}

inline FrameSelection SelectRuns(const std::vector<std::pair<int, TrackGap>>& runs) {
  FrameSelection selection;
  for (const auto& [track, run] : runs) {
    for (int frame = run.start; frame < run.End(); ++frame) {
      selection.AddFrameToSelection(track, frame);
    }
  }
  return selection;
}

// A take of a body that turns once a second about y; its first marker, 10 cm from the axis, is
// missing in frames 30 to 49. The second has a single sample between two gaps, and a fifth track
// has 20 frames.
class DamagedTake {
 public:
  static constexpr int kFrames = 120;
  static constexpr int kShortTrack = 4;

  void Add() {
    C3DTrackStreamArray& takes = *CurrentDocument().Get3DTakes();
    DocAddSkeleton(body);
    takes.ProcessTake(true, 0, kFrames);
    takes.SetFrameRate(100);
    for (int frame = 0; frame < kFrames; ++frame) {
      for (int i = 0; i < 4; ++i) {
        TrackAt(i).ReplaceAt(frame, C3DTrack(static_cast<float>(frame) / 100, Truth(i, frame), 5));
      }
    }
    takes.ProcessTake(false);
    takes.AppendToCurrentTake(std::make_unique<C3DTrackStream>(77, "Stick", 1, "Tip"));
    TrackAt(kShortTrack).SetAtGrow(19, C3DTrack(0.19F, CVector3{1, 2, 3}));
    CutGaps(kShortTrack, {});
    CutGaps(0, {{30, 20}});
    CutGaps(1, {{70, 2}, {73, 3}});
  }
  CVector3 Truth(int marker, int frame) {
    actor_.Place({0.3F, 1, 0.2F}, QuaternionFromAxis({0, 1, 0}, frame * 3.6F * kStageDegree));
    return actor_.truth->GetMarker(marker)->position;
  }

  const std::shared_ptr<CSkeleton2> body = MakeStageBody(
      {{0.1F, 0, 0}, {-0.06F, 0.01F, -0.07F}, {-0.02F, -0.04F, 0.05F}, {0.01F, 0.05F, 0.03F}});

 private:
  Stage stage_;
  StageActor& actor_ = stage_.Add(body);
};
