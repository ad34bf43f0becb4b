#pragma once

// What a camera sends, and what a frame therefore holds. Stored in files and sent to devices.
enum class eVideoMode : int {
  kSegment = 0,               // runs of bright pixels
  kGrayscale = 1,             // a whole image
  kObject = 2,                // centroids only
  kInterleavedGrayscale = 3,  // a whole image
  kPrecision = 4,             // runs with their intensities, kept as an image
  kBitPacked = 5,             // runs, packed
  kMJPEG = 6,                 // a compressed image
  kNone = 101,                // not set yet
};
