#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tools/simulated-cameras/spot_image.h"
#include "tools/simulated-cameras/usb/usb_model.h"
#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

// The values of a camera's video type register, and the types of its packets.
enum class UsbVideo : std::uint8_t {
  kSegments = 0,
  kGreyscale = 1,
  kObjects = 2,
  kInterleaved = 3,
  kPrecision = 4,
  kBitPacked = 5,
  kMjpeg = 6,
  kOspreyMjpeg = 7,
};

// Pixels, all four included.
struct ImageWindow {
  int left = 0;
  int top = 0;
  int right = 0;
  int bottom = 0;

  int width() const { return right - left + 1; }
  int height() const { return bottom - top + 1; }
};

// How a host wants the frames of one imager.
struct UsbFormat {
  int video = 0;  // as the host wrote it
  std::uint8_t threshold = 200;
  int mjpeg_quality = 0;  // 0 to 3 for an Osprey, else 0 or 1
  int greyscale_decimation = 0;
  ImageWindow window;  // within the image, and not empty
};

// Turns what one imager sees into the blocks of one frame.
class UsbEncoder {
 public:
  // The number is the one that the camera shows and puts into its packets.
  // Only pictures show the room that has this light.
  UsbEncoder(const UsbModel& model, std::uint8_t number, double light = 0)
      : model_(model), number_(number), light_(light) {}

  // Segments, when the model has no such format.
  UsbVideo VideoFor(int wanted) const;

  // The sightings must lie within the window.
  std::vector<Bytes> Encode(const UsbFormat& format, std::uint32_t counter,
                            std::span<const Sighting> sightings);

 private:
  Bytes KestrelPayload(UsbVideo video, const UsbFormat& format);
  Bytes NodwisePayload(UsbVideo video, const UsbFormat& format);
  Bytes KestrelPacket(UsbVideo video, const UsbFormat& format, std::uint32_t counter,
                      const Bytes& payload) const;
  int QuantisationFor(int quality) const;

  const UsbModel& model_;
  std::uint8_t number_;
  double light_;
  std::optional<SpotImage> image_;  // object frames need none
  unsigned interleaved_packets_ = 0;
};

// Appends the lowest bytes of a value, the most significant one first.
inline void AppendBigEndian(Bytes& bytes, std::uint64_t value, int size) {
  while (size-- > 0) bytes.push_back(static_cast<std::uint8_t>(value >> (8 * size)));
}

}  // namespace simulated_cameras
