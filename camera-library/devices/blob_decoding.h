#pragma once

#include <cstdint>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/window.h"
#include "camera-library/core/toolkit/bytes.h"

// The payloads that several models have in common.
namespace Vistrel {

// Four bytes: the low bytes of the row and of both ends, then their high bits. The model decides
// whether the ends count pixels or half pixels, and from where.
struct RunRecord {
  static constexpr std::size_t kSize = 4;
  int y;
  int start;
  int stop;
};
RunRecord ReadRunRecord(Bytes record);

// Gives the frame the blobs of 20-byte records with centroid, roundness and area, as many as it has
// room for.
void ReadObjectRecords(Frame& frame, Bytes records);

// ---- Precision frames: runs of grey pixels, kept as an image ----

// What a grey value counts for in a centroid.
int PrecisionWeight(std::uint8_t value);

// Makes the frame's image a black one of the window's size. To be called before the frame is
// cleared: only what its last packet drew is erased, where that is known.
void ErasePrecisionImage(Frame& frame, const Window& window);

// Each record is a column, a row and the grey values from there on, ended by 0.
struct PrecisionFormat {
  bool packed_position = false;  // column and row in three bytes instead of four
  int unused_columns = 0;        // at the right edge
  bool limits_records = false;   // the packet ends with the last record that the frame can list
};

enum class PrecisionOverflow { kNone, kInsideRecord, kAtRecordEnd };

// Copies the records into the image, and makes runs of the stretches above the threshold. A record
// outside the window ends the packet. Tells where the frame got its last possible run.
PrecisionOverflow ReadPrecisionRecords(Frame& frame, const Window& window, Bytes records,
                                       int threshold, const PrecisionFormat& format);

struct RefinementLimits {
  int most_seen = Frame::kMaxObjects;
  int most_refined = 100;
  float area = 1024;  // pixels; blobs of this size keep the centroid of their runs
};

// Replaces the centroids of small blobs by intensity-weighted ones, which also count the dim pixels
// at their edge.
void RefineCentroids(Frame& frame, const Window& window, int threshold,
                     const RefinementLimits& limits = {});

}  // namespace Vistrel
