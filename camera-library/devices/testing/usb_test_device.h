#pragma once

#include <utility>

#include "camera-library/core/modules/camera_module.h"
#include "camera-library/devices/device_images.h"
#include "camera-library/devices/testing/scripted_input.h"
#include "camera-library/devices/testing/shown_text.h"
#include "camera-library/devices/usb/usb_camera.h"

// A device of the generic USB protocol, for tests: its script and the packets that it sends.
namespace usb_device {

using Message = ScriptedInput::Message;

inline std::uint8_t Byte(int value) { return static_cast<std::uint8_t>(value); }

inline Message ConfigPacket(int serial, int revision) {
  return {0, 0x40, 1, 2, Byte(serial >> 16), Byte(serial >> 8), Byte(serial), Byte(revision), 33};
}

// The status of a device that holds an FPGA image with this checksum.
inline Message StatusPacket(int checksum, int flag = 2) {
  return {0, 0x20, 0, 0, Byte(checksum >> 8), Byte(checksum), Byte(flag)};
}

inline int ImageChecksum() {
  static const int checksum =
      std::make_unique<Vistrel::UsbCamera>()->Checksum(Vistrel::DeviceImage("camera.bit", 72745));
  return checksum;
}

// Answers what a working device answers.
inline ScriptedInput::Script Working(int checksum = ImageChecksum()) {
  return [checksum](const Message& message) -> Message {
    if (message[0] == 0x17) return ConfigPacket(0x012345, 7);
    if (message[0] == 0x1D) return StatusPacket(checksum);
    if (message[0] == 0x1F) return {0, 0x20, 0, 0, 0x12, message[1]};
    return {};
  };
}

}  // namespace usb_device

// Opens a camera's inside to tests. It holds ten frames, so that a stack has room for one or two.
class TestCamera : public Vistrel::UsbCamera {
 public:
  TestCamera() = default;
  TestCamera(int width, int height) {
    physical_pixel_width_ = width;
    physical_pixel_height_ = height;
  }
  ~TestCamera() override { StopActivity(); }

  using Camera::blocking_controller_;
  using Camera::requested_window_;
  using Camera::response_queue_;
  using Camera::StopActivity;
  using UsbCamera::DetermineJunctraConnection;

  // Binds the input without the initialisation, for tests that call the operations themselves.
  void Use(ScriptedInput& input) {
    input_ = &input;
    input.SetListener(this);
  }

  bool Shows(std::string_view text) { return ShowsText(*this, text); }
};

// Keeps the texts that a camera reports.
class DebugTexts : public Vistrel::cCameraModule {
 public:
  void IncomingDebugMsg(Vistrel::FrameCamera*, std::string_view text) override {
    std::lock_guard guard(mutex_);
    texts_.emplace_back(text);
  }
  std::vector<std::string> Texts() const {
    std::lock_guard guard(mutex_);
    return texts_;
  }

 private:
  mutable std::mutex mutex_;
  std::vector<std::string> texts_;
};
