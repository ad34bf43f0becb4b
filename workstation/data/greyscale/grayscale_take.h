#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "workstation/data/greyscale/decoder_camera.h"
#include "workstation/data/greyscale/grayscale_frame.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/takes/recording_file.h"

class CMoCapArchive;

// What it takes to show the images of one camera.
struct GrayscaleCamera {
  uint32_t id = 0;           // the serial number; 0 for a slot without a camera
  int32_t image_width = 0;   // pixels, as the camera has them
  int32_t image_height = 0;  // pixels, as the camera has them
  // By how much the images of the stream are smaller than the camera's.
  int32_t image_divisor = 1;
  // One image is kept out of so many camera frames. Files don't say so.
  int32_t frame_interval = 1;
  std::optional<StoredCalibResult> calibration;
  std::shared_ptr<const DecoderCamera> decoder;  // null when nothing is known of the device
};

// The cameras of a stream or take. A slot is a camera's place in the document's camera order.
struct GrayscaleCameraTable {
  std::vector<int> shown;     // slots whose images are kept, in the order in which they were added
  std::vector<int> recorded;  // slots whose images go into recordings
  std::vector<GrayscaleCamera> slots;

  // Null outside the table.
  const GrayscaleCamera* Find(int slot) const;
  // The greatest one, at least 1: so many camera frames went by for each set of images.
  int GetLongestFrameInterval() const;

  void Store(CArchive& archive) const;
  void Load(CMoCapArchive& archive);
};

// What stands at the start of a .grs file.
struct GrayscaleTakeHeader {
  static constexpr int kVersion = 3;  // the one we write

  std::string title;
  std::string comments;
};

// The images of a take and what it takes to show them.
struct GrayscaleTakeBody {
  using Set = std::shared_ptr<CGrayscaleFrameSet>;

  GrayscaleCameraTable cameras;
  std::vector<Set> sets;
  // The images of a recording that isn't saved yet, in place of `sets`.
  std::shared_ptr<CRecordingFile> recording;
  bool complete = true;  // false when the file was damaged and images after these are lost

  int GetSetCount() const;
  void Store(CArchive& archive) const;
  // The same take with its images in memory.
  GrayscaleTakeBody LoadSets() const;
  // From a recording's file alone, whose head is the camera table. Throws when it has none.
  static GrayscaleTakeBody Of(std::shared_ptr<CRecordingFile> recording);
};

// Everything below throws an ArchiveError when the file can't be read.

GrayscaleTakeHeader ReadGrayscaleTakeHeader(CMoCapArchive& archive);
void WriteGrayscaleTakeHeader(CMoCapArchive& archive, const GrayscaleTakeHeader& header,
                              int version = GrayscaleTakeHeader::kVersion);

// The rest, of every version. A set that can't be read ends the take there; damage in front of the
// sets throws.
GrayscaleTakeBody ReadGrayscaleTakeBody(CMoCapArchive& archive);

// The number of sets as the file tells it behind the header.
int ReadGrayscaleSetCount(CMoCapArchive& archive);
