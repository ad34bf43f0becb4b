#pragma once

#include <cstdint>
#include <optional>

#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

// One image that a host loads into a camera: a begin message, its pieces, an end message.
class ImageUpload {
 public:
  struct Summary {
    std::size_t length;   // bytes received
    std::uint32_t crc32;  // as zlib computes it
  };

  // Takes a whole upload message. The summary comes with the end of an image that had a begin.
  std::optional<Summary> Take(ByteView message);

  // An image has arrived from begin to end and no newer one has begun.
  bool complete() const { return complete_; }

 private:
  bool begun_ = false;
  bool complete_ = false;
  Summary received_{};
};

}  // namespace simulated_cameras
