#pragma once

#include "camera-library/core/toolkit/lock_item.h"
#include "camera-library/devices/usb/usb_camera.h"

// The three earliest USB devices: 353 x 288 pixels, and nothing but segments.
namespace Vistrel {

class SmallImagerCamera : public UsbCamera {
 public:
  explicit SmallImagerCamera(int class_revision);

  int FrameIDBits() const override { return 8; }

 protected:
  // State 3 and the first settings; nothing is sent.
  void BeginInitialization();
  void WriteExposure(int value);
};

// The trackers that send their segments as a stream of words in blocks of 64 bytes, with a zero
// word after each frame. A frame may reach over several transfers, so one stays open in between;
// the library counts the frames itself.
class SegmentStreamCamera : public SmallImagerCamera {
 public:
  using SmallImagerCamera::SmallImagerCamera;

  // Also drops the open frame.
  void FlushFrameQueue() override;
  // So do these: as long as a frame is out, the camera manager doesn't free the camera.
  void IncomingDisconnect() override;
  void Internal_Shutdown() override;

  void Internal_TurnOffIllumination() override { WriteMessage({0x10, 0x00, kInfraredLight}); }
  void Internal_SetNumeric(bool /*on*/, int /*value*/) override {}
  void Internal_SetFrameRate(int /*frames_per_second*/) override {}
  void Internal_SetFrameDecimation(int /*value*/) override {}
  void Internal_SetGrayscaleDecimation(int /*value*/) override {}

 protected:
  static constexpr int kInfraredLight = 0x80;
  static constexpr std::size_t kWordSize = 4;  // bytes

  void PacketJunction(Bytes data) final;
  // Goes on with the open frame.
  virtual void ReadTransfer(Bytes data) = 0;
  // False for a run that ends before it starts.
  virtual bool DecodeWord(Bytes word, Segment& run) const = 0;
  virtual void ReadBlockFlags(int /*flags*/) {}

  // Adds the transfer's words to the frame, which `at_end()` may replace at each zero word; it
  // returns null to stop there. The word that fills a frame ends the reading, too.
  template <typename AtEnd>
  void ReadWords(Frame* frame, Bytes data, AtEnd&& at_end);
  // The open frame, or a new one; null when none is free.
  Frame* OpenFrame();
  void FinishFrame(Bytes data);

 private:
  void GiveOpenFrameBack();

  LockItem stream_lock_;  // keeps a flush out of a transfer
  Frame* open_frame_ = nullptr;
  std::uint8_t frame_counter_ = 0;
};

// Nodwise3, Pointiva3 and Lumora3. They have no FPGA image and report no status.
class CameraRev4 : public SegmentStreamCamera {
 public:
  CameraRev4() : SegmentStreamCamera(4) {}

  void Internal_PopulateKnownConfigInfo() override;
  void Internal_InitializeCamera() override;
  void Internal_SetLED(eStatusLEDs led, bool on) override;
  void Internal_SetExposure(int value) override { WriteExposure(value); }
  void Internal_SetIntensity(int value) override;

 protected:
  void QueueInitialization() override;
  void ReadTransfer(Bytes data) override;
  // True when the frame has ended.
  bool ProcessSegmentPacket(Frame& frame, Bytes data) override;
  bool DecodeWord(Bytes word, Segment& run) const override;
  void ReadBlockFlags(int flags) override;
};

// The Nodwise4.
class CameraRev5 : public SegmentStreamCamera {
 public:
  CameraRev5() : SegmentStreamCamera(5) {}

  // Its stored frames hold runs, not packets.
  Frame* IncomingCompressedFrame(const CompressedFrame& compressed, bool use_pool) override;

  void Internal_PopulateKnownConfigInfo() override { SetIdentity("Nodwise4"); }
  void Internal_ParseCameraStatus(Bytes reply) override;
  void Internal_InitializeCamera() override;
  void Internal_SetLED(eStatusLEDs led, bool on) override;
  void Internal_SetAllLED(eStatusLEDs leds) override;
  void Internal_SetIntensity(int value) override;

 protected:
  ImageSource FPGAImage() const override { return {nullptr, 72745, "camerarev5.bit"}; }
  std::size_t FPGAChunkSize() const override { return 60; }
  void SendShutdownNotice() override { WriteMessage({0x1B}); }
  bool ValidateIncomingFrameData(Bytes /*data*/) override { return true; }
  void ReadTransfer(Bytes data) override;
  bool DecodeWord(Bytes word, Segment& run) const override;
};

// The Goshawk, which speaks the generic protocol.
class CameraRev6 : public SmallImagerCamera {
 public:
  CameraRev6() : SmallImagerCamera(6) {}

  void Internal_PopulateKnownConfigInfo() override { SetIdentity("Goshawk"); }
  void Internal_InitializeCamera() override;
  void Internal_SetExposure(int value) override { WriteExposure(value); }
};

}  // namespace Vistrel
