#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tools/simulated-cameras/camera_model.h"
#include "tools/simulated-cameras/spot_image.h"
#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

// How a host wants its frames.
struct FrameFormat {
  MessageType type = kPrecisionFrame;
  std::uint8_t threshold = 200;
  int mjpeg_quality = 1;          // index, 0 to 3
  bool two_mjpeg_tables = false;  // the finest two, each for two of the indices
};

// Turns what one camera sees into the datagrams of one frame.
class FrameEncoder {
 public:
  // Only pictures show the room that has this light.
  FrameEncoder(int width, int height, double light = 0)
      : width_(width), height_(height), light_(light) {}

  std::vector<Bytes> Encode(const FrameFormat& format, std::uint32_t frame_id,
                            std::span<const Sighting> sightings);

 private:
  const SpotImage& Draw(std::span<const Sighting> sightings, double light = 0);

  int width_;
  int height_;
  double light_;
  std::optional<SpotImage> image_;  // object frames need none
};

// The datagrams of a message with a 24-byte header in front of each piece of its payload.
std::vector<Bytes> Fragment(MessageType type, std::uint32_t frame_id, ByteView payload);

// The datagrams of a greyscale picture: one row each, behind a 22-byte header. Rows of more than
// 832 pixels go as a plain stream in pieces of that size.
std::vector<Bytes> FragmentPicture(ByteView pixels, int width);

// The payload of an object frame.
Bytes EncodeObjects(std::span<const Sighting> sightings);

}  // namespace simulated_cameras
