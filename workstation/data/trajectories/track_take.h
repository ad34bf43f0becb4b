#pragma once

#include <memory>
#include <string>
#include <vector>

#include "camera-library/core/frames/time_code.h"
#include "workstation/data/trajectories/track_stream.h"

class CMoCapArchive;

// A 3D take as its .pt3 file holds it.
struct C3DTakeContent {
  static constexpr int kVersion = 8;  // the one we write
  static constexpr int kDefaultFrameRate = 100;

  using Tracks = std::vector<std::unique_ptr<C3DTrackStream>>;

  std::string title;
  std::string notes;
  float start_time = 0;                // of the take within what it was made from, seconds
  int frame_rate = kDefaultFrameRate;  // frames per second
  int length = 0;                      // frames
  Tracks tracks;                       // of the models' markers, model after model
  std::vector<CVector3> camera_positions;
  Tracks unlabeled_tracks;                    // of markers that no model claimed
  std::vector<Vistrel::sTimeCode> timecodes;  // by frame, as far as there are any

  bool HasTracks() const { return !tracks.empty() || !unlabeled_tracks.empty(); }
  // Leaves the names of the models' markers, which tell what the take is about.
  void DropFrames();

  void Store(CMoCapArchive& archive) const;
  // Files of every version. When one is damaged, this holds what could be read before the error.
  void Load(CMoCapArchive& archive);

 private:
  void LoadFields(CMoCapArchive& archive);
};

// Of the longest trajectory, in frames.
int GetLongestTrack(const C3DTakeContent::Tracks& tracks);
