#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "workstation/data/takes-2d/point_set.h"
#include "workstation/data/takes/recording_file.h"

class CMoCapArchive;

// What stands at the start of a .pt2 file.
struct C2DTakeHeader {
  static constexpr int kVersion = 9;  // the one we write

  int version = kVersion;
  std::string title;
  std::string notes;
  // How the frames were made (2D data mode). In takes that were stored camera by camera, 1 says
  // that the cameras' frames belong together by frame ID.
  int32_t sync_flag = 1;
};

// The frames of a take and what it takes to read them.
struct C2DTakeBody {
  std::vector<C2DCamera> cameras;
  int frame_rate = 100;  // of the cameras, frames per second
  float duration = 0;    // the last frame's time, seconds
  std::vector<std::shared_ptr<C2DPointSetArray>> frames;
  double start_time = 0;  // what the times of `frames` count from, seconds
  // The frames of a recording that isn't saved yet, in place of `frames`.
  std::shared_ptr<CRecordingFile> recording;
  bool complete = true;  // false when the file was damaged and frames after these are lost
  int lost_frames = 0;   // how many, as far as the file tells

  int GetFrameCount() const;
  void Store(CArchive& archive) const;
};

// How a take was recorded, beside its cameras and their rate.
struct C2DTakeSetup {
  int32_t sync_flag = 0;              // see C2DTakeHeader
  std::vector<uint8_t> camera_block;  // the calibration, as it stands behind a take's frames
};

// A recording with all that its take's file will hold.
struct C2DRecordedTake : C2DTakeBody {
  C2DTakeSetup setup;

  // All but the frames and their duration, as the head of the recording's file.
  void StoreHead(CArchive& archive) const;
  // From the file alone. Throws when that has no head or no frame.
  static C2DRecordedTake Of(std::shared_ptr<CRecordingFile> recording);

  // The whole .pt2 file. The camera block stands at its end, byte for byte as it came.
  void StoreFile(CMoCapArchive& archive, const std::string& title, const std::string& notes) const;
};

// Everything below throws an ArchiveError when the file can't be read.

// The same take with the frames of its recording in memory.
C2DTakeBody Load2DRecording(const C2DTakeBody& take);
// The time of the last frame of a recording, in seconds.
float Read2DRecordingDuration(const CRecordingFile& recording);

// In the form of the header's version. The oldest files have none of it and begin with their body.
C2DTakeHeader Read2DTakeHeader(CMoCapArchive& archive);
void Write2DTakeHeader(CMoCapArchive& archive, const C2DTakeHeader& header);

// The rest up to the camera block, of every version. A frame that can't be read ends the take
// there; damage in front of the frames, and any damage in a take stored camera by camera, throws.
C2DTakeBody Read2DTakeBody(CMoCapArchive& archive);
// The same with the camera block, which a damaged take doesn't have.
C2DRecordedTake Read2DTake(CMoCapArchive& archive, const C2DTakeHeader& header);
// The same without the frames, in a twentieth of the time. Also throws when one of them is damaged.
C2DRecordedTake Read2DTakeWithoutFrames(CMoCapArchive& archive, const C2DTakeHeader& header);

// The number of frames, and the take's length in frames of its cameras' rate, as the file tells
// them without loading it. Each reads on behind the header.
int Read2DTakeFrameCount(CMoCapArchive& archive);
int Read2DTakeLength(CMoCapArchive& archive);
// A time in frames, rounded down; 0 for what isn't a length.
int FramesInTime(float seconds, int frame_rate);
