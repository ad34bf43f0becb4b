/*
 * Sets up three small USB trackers and, for two of them, turns a stream of four-byte words into
 * frames of segments and objects. PacketJunction takes stream_lock_, sees that a frame is open and
 * hands the transfer to the revision's ReadTransfer; ReadWords then walks the blocks and has
 * DecodeWord fill one segment per word. A zero word leads to FinishFrame, which builds the objects
 * and passes the frame on. An open frame outlives its transfer, so flush, disconnect and shutdown
 * let go of it under the same lock.
 */
#include "camera-library/devices/models/head_trackers.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <utility>

#include "camera-library/core/toolkit/library_clock.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/models/model_values.h"

namespace Vistrel {

// ---- All three ----

SmallImagerCamera::SmallImagerCamera(int class_revision) : UsbCamera(class_revision) {
  const auto& [width, height, across, down, focal_length] = traits_.imager;
  SetImagerSize(width, height);
  blocking_controller_ = std::make_unique<cBlockControlMask>(
      std::make_unique<cVistrelBridge>(*this), width, height, 3);
}

void SmallImagerCamera::BeginInitialization() {
  SetState(eCameraState::kInitializingSettings);
  threshold_ = 150;
  exposure_ = 55;
  intensity_ = 15;
  threshold_option_a_ = threshold_option_b_ = false;
  requested_window_.SetExtents(0, 0, traits_.imager.width - 1, traits_.imager.height - 1);
  UpdateImageWindow();
}

void SmallImagerCamera::WriteExposure(int value) {
  WriteI2CData(0x40, 0x1C, value);
  WriteI2CData(0x40, 0x1D, value >> 8);
}

// ---- The stream of words ----

void SegmentStreamCamera::FlushFrameQueue() {
  std::lock_guard guard(stream_lock_);
  // Only forgotten here, as the base class's flush brings the frame back to the pool. The lock is
  // held over both steps, so no transfer can open a frame in between.
  open_frame_ = nullptr;
  UsbCamera::FlushFrameQueue();
}

void SegmentStreamCamera::IncomingDisconnect() {
  // The base class goes first: a transfer that gets the lock after GiveOpenFrameBack then finds
  // the camera disconnected and opens no new frame.
  SmallImagerCamera::IncomingDisconnect();
  GiveOpenFrameBack();
}

void SegmentStreamCamera::Internal_Shutdown() {
  SmallImagerCamera::Internal_Shutdown();
  GiveOpenFrameBack();
}

void SegmentStreamCamera::GiveOpenFrameBack() {
  std::lock_guard guard(stream_lock_);
  if (Frame* const frame = std::exchange(open_frame_, nullptr)) ReleaseFrame(frame);
}

void SegmentStreamCamera::PacketJunction(Bytes data) {
  ReportFrameData();
  std::lock_guard guard(stream_lock_);
  // OpenFrame is asked last, so a stopped camera takes nothing from the pool. When no frame is
  // free, the transfer is dropped.
  if (running_ && !IsDisconnected() && OpenFrame() != nullptr) ReadTransfer(data);
}

Frame* SegmentStreamCamera::OpenFrame() {
  if (open_frame_ != nullptr) return open_frame_;
  open_frame_ = TakeFreeFrame();
  if (open_frame_ == nullptr) return nullptr;
  open_frame_->Clear();
  open_frame_->SetFrameID(frame_counter_++);
  return open_frame_;
}

void SegmentStreamCamera::FinishFrame(Bytes data) {
  Frame& frame = *std::exchange(open_frame_, nullptr);
  ConvertSegmentsToPartials(frame);
  ConvertPartialsToObjects(frame);
  FinishLiveFrame(frame, data);
}

// A block begins with its used length and a byte of flags.
template <typename AtEnd>
void SegmentStreamCamera::ReadWords(Frame* frame, Bytes data, AtEnd&& at_end) {
  constexpr std::size_t kBlockSize = 64, kBlockHeader = 2;  // bytes
  if (frame->SegmentCount() == Frame::kMaxSegments) ReportSegmentOverflow();
  for (std::size_t begin = 0; begin + kBlockHeader <= data.size(); begin += kBlockSize) {
    // The length counts the header and is read as signed: 200 becomes -56, then 0, and the block
    // yields no words. 127 is cut to 64, which still gives fifteen words, in bytes 2 to 61.
    const std::size_t declared = std::max<std::int8_t>(static_cast<std::int8_t>(data[begin]), 0);
    const std::size_t end = begin + std::min({declared, kBlockSize, data.size() - begin});
    ReadBlockFlags(data[begin + 1]);
    for (std::size_t at = begin + kBlockHeader; at + kWordSize <= end; at += kWordSize) {
      // Read again for each word, since at_end may have put another frame in place. DecodeWord
      // writes straight into the slot behind the last segment; if it refuses the word, the count
      // stays and the next word overwrites the slot.
      const int count = frame->SegmentCount();
      // Tested before the count, so that a full frame can still end.
      if (ReadLittle<std::uint32_t>(data, at) == 0) {
        frame = at_end();
        if (frame == nullptr) return;
      } else if (count < Frame::kMaxSegments &&
                 DecodeWord(data.subspan(at, kWordSize), *frame->GetSegment(count))) {
        frame->SetSegmentCount(count + 1);
        if (count + 1 == Frame::kMaxSegments) return ReportSegmentOverflow();
      }
    }
  }
}

// ---- Revision 4 ----

void CameraRev4::QueueInitialization() {
  SendCommand(std::make_shared<cCommand_TurnVideoOff>());
  SendCommand(std::make_shared<cCommand_ReadConfigData>());
}

void CameraRev4::Internal_PopulateKnownConfigInfo() {
  SetIdentity(Model() == 2 ? "Pointiva3" : Model() == 4 ? "Lumora3" : "Nodwise3");
  Internal_InitializeCamera();
  Internal_InitializeCameraComplete();
}

void CameraRev4::Internal_InitializeCamera() {
  constexpr eStatusLEDs kStatusLights{0x70};
  BeginInitialization();
  Internal_SetLED(kStatusLights, false);
}

void CameraRev4::Internal_SetLED(eStatusLEDs led, bool on) {
  WriteMessage({0x10, on ? 0xFF : 0x00, static_cast<int>(led)});
}

void CameraRev4::Internal_SetIntensity(int /*value*/) {
  WriteMessage({0x10, kInfraredLight, kInfraredLight});
}

void CameraRev4::ReadTransfer(Bytes data) {
  // PacketJunction has opened the frame under the same lock, so it isn't null. A transfer shorter
  // than a word finishes the frame as refused; one without a zero word leaves it open.
  Frame& frame = *OpenFrame();
  if (data.size() < kWordSize) {
    RefusePacket(frame, data);
  } else if (!ProcessSegmentPacket(frame, data)) {
    return;
  }
  FinishFrame(data);
}

bool CameraRev4::ProcessSegmentPacket(Frame& frame, Bytes data) {
  bool ended = false;
  // Null stops the reading, so words behind the first zero word are dropped.
  ReadWords(&frame, data, [&]() -> Frame* {
    ended = true;
    return nullptr;
  });
  return ended;
}

bool CameraRev4::DecodeWord(Bytes word, Segment& run) const {
  // Byte 3 holds the ninth bit of each value. {0x20, 0x40, 0x60, 0xE0} gives start 64 + 256 - 42 =
  // 278, row 32 + 256 - 12 = 276 and stop 96 + 256 - 42 = 310, a length of 33 because both ends
  // count.
  const auto high = [flags = word[3]](int bit) { return (flags >> bit & 1) << 8; };
  run.SetSegment(word[1] + high(7) - 42, word[0] + high(5) - 12, word[2] + high(6) - 42);
  return run.length > 0;
}

void CameraRev4::ReadBlockFlags(int flags) {
  if (flags >> 4 == 1) switch_state_ = flags & 0x0C;
}

// ---- Revision 5 ----

void CameraRev5::Internal_ParseCameraStatus(Bytes reply) {
  ContinueInitialization(ReportsBuiltInImage(reply));
}

void CameraRev5::Internal_InitializeCamera() {
  BeginInitialization();
  FlushFrameQueue();
}

void CameraRev5::Internal_SetLED(eStatusLEDs led, bool on) {
  const int lights = static_cast<int>(led);
  WriteMessage({0x10, on ? lights : 0x00, lights});
}

void CameraRev5::Internal_SetAllLED(eStatusLEDs leds) {
  // 0x70 names the lights to change, so those missing from leds go off.
  WriteMessage({0x10, static_cast<int>(leds), 0x70});
}

void CameraRev5::Internal_SetIntensity(int value) {
  intensity_ = value;
  if (value > 0) WriteMessage({0x10, kInfraredLight, kInfraredLight});
  Internal_SetLED(eStatusLEDs{kInfraredLight}, value > 0);
}

void CameraRev5::ReadTransfer(Bytes data) {
  Frame& frame = *OpenFrame();
  if (data.size() < kWordSize || !ValidateIncomingFrameData(data)) {
    RefusePacket(frame, data);
    return;
  }
  // A frame that goes on in a later transfer gets that one's time.
  frame.SetTimeStamp(LibraryTime());
  ReadWords(&frame, data, [&] {
    FinishFrame(data);
    return OpenFrame();
  });
}

bool CameraRev5::DecodeWord(Bytes word, Segment& run) const {
  const auto high = [flags = word[3]](int bit, int weight) { return (flags >> bit & 1) * weight; };
  const int y = word[0] + high(5, 256) + high(2, 512) - 11;
  // Half pixels.
  const int start = word[1] + high(7, 256) + high(4, 512) + high(1, 1024) - 74;
  const int stop = word[2] + high(6, 256) + high(3, 512) + high(0, 1024) - 74;
  // {111, 75, 80, 0} gives row 100 and half pixels 1 to 6, so pixels 0 to 3. The result compares
  // half pixels: a run from 3 to 2 would fall into one pixel, yet is refused.
  run.SetSegment(start >> 1, y, stop >> 1);
  return stop >= start;
}

Frame* CameraRev5::IncomingCompressedFrame(const CompressedFrame& compressed, bool use_pool) {
  constexpr int kStoredRunSize = 24;  // bytes
  data_rate_.Push(compressed.SegmentCount() * kStoredRunSize);
  ReportFrameData();
  Frame* const frame = TakeReplayFrame(use_pool);
  if (frame == nullptr) return nullptr;

  if (compressed.IsInvalid()) {
    RefusePacket(*frame, {});
    frame->SetFrameType(eVideoMode::kNone);
  } else if (compressed.SegmentCount() == 0 && compressed.ObjectCount() > 0) {
    ProcessObjectOnlyCompressedFrame(*frame, compressed);
  } else {
    frame->Clear();
    frame->SetFrameType(compressed.FrameType());
    frame->SetFrameID(compressed.FrameID());
    compressed.CopySegmentsTo(*frame);
    Segment* const runs = frame->GetSegment(0);
    // Stored runs shorter than one pixel are dropped before the conversion; the others keep their
    // order.
    const Segment* const end = std::remove_if(runs, runs + frame->SegmentCount(),
                                              [](const Segment& run) { return run.length < 1; });
    frame->SetSegmentCount(static_cast<int>(end - runs));
    ConvertSegmentsToPartials(*frame);
    ConvertPartialsToObjects(*frame);
  }
  frame->SetTimeStamp(compressed.TimeStamp());
  return FinishReplayFrame(*frame, use_pool);
}

// ---- Revision 6 ----

void CameraRev6::Internal_InitializeCamera() {
  BeginInitialization();
  frame_rate_ = 100;
  Internal_SetThreshold(threshold_);
  Internal_SetExposure(exposure_);
  Internal_TurnOffIllumination();
  Internal_SetFrameRate(100);
  Internal_SetFrameDecimation(0);
  Internal_SetGrayscaleDecimation(0);
  Internal_SetVideoType(video_type_);
  // Comes last, so that frames received while the settings changed are dropped.
  FlushFrameQueue();
}

}  // namespace Vistrel
