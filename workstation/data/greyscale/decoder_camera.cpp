/*
 * Decodes compressed camera frames with a virtual camera that is set up from the revision, serial
 * and size kept with a take. The first Decode makes that camera through MakeCamera, and later
 * calls share it. Whatever goes wrong on the way ends in an empty picture.
 */
#include "workstation/data/greyscale/decoder_camera.h"

#include <cstddef>
#include <string>

#include "camera-library/core/frames/camera_traits.h"
#include "camera-library/core/frames/compressed_frame.h"
#include "camera-library/core/frames/frame.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_manager.h"

DecoderCamera::DecoderCamera(int slot, const Model& model)
    : slot_(slot), model_(model), camera_(nullptr, Vistrel::DeleteCamera) {}

DecoderCamera::~DecoderCamera() = default;

DecoderCamera::Camera DecoderCamera::MakeCamera() const {
  Camera camera(nullptr, Vistrel::DeleteCamera);
  // 64 bits, because the sizes come from a file and their product may exceed an int. A picture of
  // 4096 by 4096 is just allowed.
  const int64_t pixels = int64_t{model_.width} * model_.height;
  if (model_.width < 1 || model_.height < 1 || pixels > GrayscalePicture::kMostPixels) {
    return camera;
  }
  // A variant's base model reads the same packets, and chooses the variant's JPEG tables once it is
  // told the revision.
  const int decoding = Vistrel::TraitsOf(model_.revision).decoding_revision;
  camera.reset(Vistrel::CameraManager::CameraFactory(decoding != 0 ? decoding : model_.revision,
                                                     false, model_.serial));
  if (camera == nullptr) return camera;
  cVirtualConfigurationData data;
  data.name = "Camera " + std::to_string(slot_ + 1);
  data.width = model_.width;
  data.height = model_.height;
  // The variant's own revision, even where the factory was given that of the base model.
  data.revision = model_.revision;
  data.serial = model_.serial;
  camera->SendVirtualConfigurationData(data);
  return camera;
}

GrayscalePicture DecoderCamera::Decode(const Vistrel::CompressedFrame& frame) const {
  // Threads that come during the making wait for it. A null camera is final too: it isn't tried
  // again.
  std::call_once(made_, [this] { camera_ = MakeCamera(); });
  if (camera_ == nullptr) return {};
  const std::unique_ptr<Vistrel::Frame, void (*)(Vistrel::Frame*)> decoded(
      camera_->DecompressFrame(frame), Vistrel::DeleteFrame);
  if (decoded == nullptr || !decoded->IsGrayscale()) return {};
  const uint8_t* const pixels = decoded->GetGrayscaleData();
  const size_t size = decoded->GetGrayscaleDataSize();
  // Can't be negative or too large, since MakeCamera gives no camera for such sizes.
  const auto needed = static_cast<size_t>(model_.width) * static_cast<size_t>(model_.height);
  if (pixels == nullptr || size < needed) return {};
  // The pixels are copied because the decoded frame is deleted on return; bytes beyond the needed
  // ones are dropped.
  return {model_.width, model_.height,
          std::make_shared<const std::vector<uint8_t>>(pixels, pixels + needed)};
}
