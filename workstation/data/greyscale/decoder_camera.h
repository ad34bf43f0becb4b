#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace Vistrel {
class Camera;
class CompressedFrame;
}  // namespace Vistrel

// Grey pixels, row after row from the top.
struct GrayscalePicture {
  // No camera has larger pictures, so whatever says so is damaged.
  static constexpr int64_t kMostPixels = 1 << 24;

  int width = 0;
  int height = 0;
  // At least width * height; null when there is no picture.
  std::shared_ptr<const std::vector<uint8_t>> pixels;
};

// Turns compressed frames of one camera into pictures again, long after the camera is gone: by an
// offline camera object of the same kind. That is several megabytes large, so it is made only when
// the first frame comes. Any thread may decode.
class DecoderCamera {
 public:
  // What takes keep of the camera.
  struct Model {
    int32_t revision = 0;
    int32_t serial = 0;
    int32_t width = 0;   // pixels
    int32_t height = 0;  // pixels
  };

  // The slot is the camera's in its stream.
  DecoderCamera(int slot, const Model& model);
  ~DecoderCamera();
  DecoderCamera(const DecoderCamera&) = delete;
  DecoderCamera& operator=(const DecoderCamera&) = delete;

  const Model& GetModel() const { return model_; }
  // No picture when the frame holds none, or for cameras of an unknown revision.
  GrayscalePicture Decode(const Vistrel::CompressedFrame& frame) const;

 private:
  using Camera = std::unique_ptr<Vistrel::Camera, void (*)(Vistrel::Camera*)>;
  Camera MakeCamera() const;

  const int slot_;
  const Model model_;
  mutable std::once_flag made_;
  mutable Camera camera_;  // null for cameras of an unknown revision
};
