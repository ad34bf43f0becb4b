#pragma once

#include <cstdint>
#include <span>

#include "camera-library/core/modules/jpeg_decompressor.h"
#include "camera-library/core/toolkit/bytes.h"

namespace Vistrel {

// The workstation's decoder of compressed images. As a module it decodes what cameras send, which
// is only a part of a JPEG file; besides it reads whole JPEG files, as old takes hold them.
class cModuleIPPDecompressor : public cModuleIJGDecompressor {
 public:
  // Fills the picture with width * height grey values. False when the file is damaged or has
  // another size; the picture is undefined then.
  static bool DecodeFrame(Bytes jpeg, std::span<uint8_t> picture, int width, int height);
};

}  // namespace Vistrel
