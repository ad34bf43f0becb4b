#pragma once

#include <array>
#include <cstdint>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <vector>

#include "tools/simulated-cameras/scene.h"
#include "tools/simulated-cameras/simulated_camera.h"
#include "tools/simulated-cameras/usb/usb_encoder.h"
#include "tools/simulated-cameras/usb/usb_mask.h"

namespace simulated_cameras {

// What a device sends in one go. Pipes count in the order of the endpoints: 0 takes the host's
// messages, 1 has the replies, the others have frames.
struct UsbBlock {
  int pipe;
  Bytes bytes;
};

// What outlasts unplugging.
struct UsbHardware {
  struct Optics {
    int index;            // in a bar; else 0
    std::uint8_t number;  // that the camera shows
    CameraModel camera;
  };

  std::uint32_t serial = 0;
  std::uint8_t revision = 0;
  std::uint8_t product_line = 0;
  std::uint8_t sub_model = 0;
  std::vector<Optics> imagers = {};  // none for a hub
  Bytes storage = {};                // of a bar, from its first address on
};

// A camera, a bar or a hub from the moment that it gets power, without any transport: it takes the
// host's messages and yields blocks. For one thread at a time.
class UsbDevice {
 public:
  // The hardware must outlive the device, and have the imagers of its revision.
  UsbDevice(UsbHardware& hardware, Reporter report);

  const UsbModel& model() const { return model_; }
  int pipe_count() const;

  // Returns the reply, if the message has one.
  std::optional<UsbBlock> Take(ByteView message);

  // At which the device counts, unless its hub says otherwise.
  int OwnRate() const;

  // The rate at which a hub makes its cameras count, when it has custom settings.
  std::optional<int> pace() const { return pace_; }

  // Appends the blocks of the frame that is due, if one is, and returns when there is more.
  TimePoint SendDue(TimePoint now, std::optional<int> pace_of_hub, const MarkerSource& markers,
                    std::vector<UsbBlock>& blocks);

 private:
  struct Imager {
    const UsbHardware::Optics& optics;
    UsbEncoder encoder;
    UsbMask mask;
    UsbFormat format;
    bool running = false;
  };

  // False when the message makes no sense.
  bool Obey(ByteView message, Bytes& reply);
  bool TakeImagePiece(ByteView message);
  bool TakeMaskRuns(ByteView message);
  bool ReadStorage(ByteView message, Bytes& reply) const;
  bool WriteStorage(ByteView message);

  Bytes Configuration() const;
  Bytes Status();
  Bytes RegisterValue(std::uint8_t address) const;
  void ForgetImage();

  void WriteRegister(std::uint8_t address, std::uint16_t value);
  void WriteCameraRegister(std::uint8_t address, std::uint16_t value);
  void WriteOspreyRegister(std::uint8_t address, std::uint16_t value);
  void WriteBarRegister(std::uint8_t address, std::uint16_t value);
  void WriteHubRegister(std::uint8_t address, std::uint16_t value);
  void WriteOspreyImagerRegister(int address, int value);
  void WriteMaskRegister(Imager& imager, std::uint8_t control, std::uint8_t address);
  void SetRunning(Imager& imager, bool running);

  int RateFactor() const;
  int FrameStep(const Imager& imager) const;
  void SendFrame(Imager& imager, std::uint64_t frame, const MarkerSource& markers,
                 std::vector<UsbBlock>& blocks);
  void Report(const char* event, nlohmann::json details) const;

  UsbHardware& hardware_;
  const UsbModel& model_;
  Reporter report_;
  std::vector<Imager> imagers_;

  Bytes fpga_image_;
  int unreported_chunks_ = 0;
  bool imager_configured_ = false;
  std::array<std::uint16_t, 256> registers_{};
  std::uint8_t last_register_ = 0;  // that was written
  std::optional<int> pace_;
  std::uint64_t last_frame_ = 0;  // count since the clock's start
};

// The addresses of a bar's storage, and their content when it holds this file.
Bytes StorageWith(ByteView file);

}  // namespace simulated_cameras
