#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <vector>

#include "camera-library/core/modules/camera_module.h"

namespace Vistrel {

// The quantisation tables that cameras compress with, row by row, and the place of each of their
// values in the zig-zag order of a JPEG file. For decoders of a client's own.
using QuantTable = std::array<uint8_t, 64>;
extern const QuantTable QuantTableOrder;
extern const QuantTable MJPEGHighQualityQuantTable;
extern const QuantTable MJPEGStandardQualityQuantTable;
extern const QuantTable MJPEGLowQualityQuantTable;
extern const QuantTable MJPEGMinQualityQuantTable;

// Decodes a camera's compressed images. Cameras send only the entropy-coded scan of a greyscale
// image; the decoder puts the header in front of it that belongs to the frame's quality.
class cModuleIJGDecompressor : public cCameraModule {
 public:
  cModuleIJGDecompressor();

  // Fills the frame's image buffer; any number of threads may ask at once. Always true: rows that
  // can't be decoded become black.
  bool PostMJPEGData(FrameCamera* camera, Bytes data, Frame* frame, int width, int height) override;

 private:
  void BuildJpeg(const QuantTable& table, Bytes scan, int width, int height);

  std::mutex mutex_;              // covers the scratch buffer while it is filled and decoded
  std::vector<uint8_t> scratch_;  // one whole JPEG file
};

}  // namespace Vistrel
