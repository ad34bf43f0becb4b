#include <algorithm>

#include "camera-library/core/modules/camera_module.h"
#include "camera-library/devices/camera.h"

// The road of a packet: from the input through decoding and the modules to whoever waits for
// frames.
namespace Vistrel {
namespace {

constexpr std::size_t kMinimumPacketSize = 12;  // bytes: the header and the footer

// Byte 1 of a packet: its type and whether the footer goes without a check.
constexpr int kPacketTypeMask = 0x3F;
constexpr int kNoFooterCheck = 0x80;
// Some models' recordings have MJPEG packets of this type.
constexpr eVideoMode kSecondMJPEGType{7};

eVideoMode PacketType(Bytes packet) { return eVideoMode{packet[1] & kPacketTypeMask}; }

}  // namespace

// ---- The pool ----

// A completed frame waits with one reference of its own, which goes to whoever takes it.
Frame* Camera::GetFrame() {
  int index = 0;
  return frame_pool_.GetCompletedFrame(index) ? &frames_[index] : nullptr;
}

Frame* Camera::GetLatestFrame() {
  Frame* latest = nullptr;
  while (Frame* newer = GetFrame()) {
    if (latest != nullptr) latest->Release();
    latest = newer;
  }
  return latest;
}

void Camera::ReleaseFrame(Frame* frame) {
  for (int i = 0; i < Synchronizer::kCapacity; ++i) {
    if (&frames_[i] == frame) frame_pool_.ReleaseFrame(i);
  }
}

void Camera::FlushFrameQueue() {
  while (Frame* frame = GetFrame()) frame->Release();
  frame_pool_.Flush();
}

Frame* Camera::TakeFreeFrame() {
  int index = 0;
  if (frame_pool_.GetAvailableFrame(index)) return &frames_[index];
  Health().Report(HealthMonitor::kFrameQueueOverflow, 1, "Frame Queue Overflow");
  ListenerFrameOverflow();
  return nullptr;
}

void Camera::PostPoolFrame(Frame& frame) {
  // Keeps the frame out of the pool until every module has seen it, even when the first one has
  // let it go again.
  frame.AddRef();
  bool kept = false;
  {
    // Whoever takes the frames over meanwhile must not leave this one in the queue.
    std::lock_guard guard(module_lock_);
    kept = ModulePostFrame(frame);
    if (!kept) frame_pool_.PostFrame(static_cast<int>(&frame - frames_.data()));
  }
  kept ? frame.Release() : ListenerFrameAvailable();
}

bool Camera::ShouldPostFrame(const Frame& frame) const {
  if (frame.IsInvalid() && !send_invalid_frames_) return false;
  return !frame.IsEmpty() || frame.IsGrayscale() || send_empty_frames_;
}

Window Camera::ImageWindow() const { return *this; }

bool Camera::ExpectFrameID(int id) {
  if (!running_) return true;
  const int step = FrameIDStep();
  if (step < 1 || IsStalled()) return false;
  // Of both only the low byte is sure to be comparable.
  return static_cast<std::int8_t>(id - LatestFrameID()) % step == 0;
}

// ---- Live packets ----

bool Camera::HasWaitingData() {
  cInputBase* const input = Input();
  return input != nullptr && input->HasWaitingData(0);
}

bool Camera::ShouldDataWait() {
  std::lock_guard guard(module_lock_);
  return std::ranges::any_of(modules_,
                             [this](cCameraModule* module) { return module->IsAhead(this); });
}

void Camera::IncomingData(Bytes data) {
  ModuleIncomingData(data);
  PacketJunction(data);
}

void Camera::PacketJunction(Bytes data) {
  ReportFrameData();
  if (!running_) return;
  data_rate_.Push(static_cast<int>(data.size()));
  Frame* frame = TakeFreeFrame();
  if (frame == nullptr) return;

  if (!IsPacketValid(data)) {
    RefusePacket(*frame, data);
  } else {
    ReadSwitches(data);
    if (!DecodePacket(*frame, data)) {
      ReleaseFrame(frame);
      return;
    }
  }
  FinishLiveFrame(*frame, data);
}

void Camera::ReadSwitches(Bytes data) {
  switch_state_ = (data[0] & 1 ? 8 : 0) + (data[0] & 2 ? 4 : 0);
}

void Camera::ReportFrameData() {
  Health().Report(HealthMonitor::kReceivingFrameData, 0.5, "Receiving Frame Data");
}

bool Camera::IsPacketValid(Bytes data) {
  return data.size() >= kMinimumPacketSize && ValidateIncomingFrameData(data);
}

bool Camera::ValidateIncomingFrameData(Bytes data) {
  if (data[2] != (data[0] ^ data[1] ^ data[3] ^ 0xAA)) {
    Health().Report(HealthMonitor::kPacketHeader, 1, "Packet Header CRC Fail");
    return false;
  }
  const Bytes footer = data.last(8);
  if (!(data[1] & kNoFooterCheck) && footer[2] != (footer[0] ^ footer[1] ^ footer[3] ^ 0x0F)) {
    Health().Report(HealthMonitor::kPacketFooter, 1, "Packet Footer CRC Fail");
    return false;
  }
  return true;
}

void Camera::RefusePacket(Frame& frame, Bytes data) {
  Health().Report(HealthMonitor::kInvalidPacket, 1, "Invalid Packet Received");
  frame.Clear();
  if (data.size() >= 4) frame.SetFrameType(eVideoMode::kNone);
  frame.SetInvalid(true);
}

bool Camera::DecodePacket(Frame& frame, Bytes data) {
  switch (PacketType(data)) {
    case eVideoMode::kSegment:
      ProcessSegmentPacket(frame, data);
      return true;
    case eVideoMode::kGrayscale:
      ProcessGrayscalePacket(frame, data);
      return true;
    case eVideoMode::kObject:
      ProcessObjectPacket(frame, data);
      return true;
    case eVideoMode::kInterleavedGrayscale:
      ProcessInterleavedGrayscale(frame, data);
      return true;
    case eVideoMode::kPrecision:
      ProcessPrecisionPacket(frame, data);
      return true;
    case eVideoMode::kMJPEG:
      ProcessMJPEGPacket(frame, data);
      return true;
    default:
      return false;
  }
}

void Camera::FinishLiveFrame(Frame& frame, Bytes data) {
  if (cInputBase* const input = Input()) {
    if (const auto arrival = input->ArrivalTime()) frame.SetTimeStamp(*arrival);
  }
  frame.HouseKeeping();
  ModulePrePostFrame(frame);
  if (!ShouldPostFrame(frame)) {
    ReleaseFrame(&frame);
    return;
  }
  latest_frame_id_ = frame.FrameID();
  KeepPacketCopy(frame, data);
  PostPoolFrame(frame);
}

void Camera::KeepPacketCopy(Frame& frame, Bytes packet) {
  if (include_packet_data_ && !packet.empty()) {
    frame.FillPacketData(packet);
    return;
  }
  const bool decoded_later = late_mjpeg_decompression_ && frame.FrameType() == eVideoMode::kMJPEG;
  if (!decoded_later) frame.FillPacketData({});
}

// ---- Frames from elsewhere ----

void Camera::IncomingFrame(const Frame& frame) {
  int index = 0;
  if (!frame_pool_.GetAvailableFrame(index)) return;
  Frame& copy = frames_[index];
  copy.CopyContentsFrom(frame);
  if (copy.FrameType() == eVideoMode::kSegment) {
    ConvertSegmentsToPartials(copy);
    ConvertPartialsToObjects(copy);
  }
  ModulePrePostFrame(copy);
  if (!ShouldPostFrame(copy)) {
    ReleaseFrame(&copy);
    return;
  }
  latest_frame_id_ = copy.FrameID();
  PostPoolFrame(copy);
}

Frame* Camera::DecompressFrame(const CompressedFrame& compressed) {
  return IncomingCompressedFrame(compressed, false);
}

Frame* Camera::IncomingCompressedFrame(const CompressedFrame& compressed, bool use_pool) {
  data_rate_.Push(static_cast<int>(compressed.PacketData().size()));
  ReportFrameData();
  Frame* frame = TakeReplayFrame(use_pool);
  if (frame == nullptr) return nullptr;

  if (HoldsPacket(compressed)) {
    DecodeStoredPacket(*frame, compressed.PacketData());
  } else {
    ProcessObjectOnlyCompressedFrame(*frame, compressed);
  }
  frame->SetTimeStamp(compressed.TimeStamp());
  return FinishReplayFrame(*frame, use_pool);
}

bool Camera::HoldsPacket(const CompressedFrame& compressed) {
  return compressed.CompressionType() == 0 ||
         compressed.CompressionType() == CompressedFrame::kPacket;
}

void Camera::DecodeStoredPacket(Frame& frame, Bytes data) {
  if (!IsPacketValid(data)) {
    RefusePacket(frame, data);
  } else if (PacketType(data) == kSecondMJPEGType) {
    ProcessMJPEGPacket(frame, data);
    frame.SetFrameType(eVideoMode::kMJPEG);
  } else if (PacketType(data) == eVideoMode::kInterleavedGrayscale || !DecodePacket(frame, data)) {
    // One packet holds only some rows of an interleaved image; the other types are unknown.
    frame.Clear();
    frame.SetFrameType(eVideoMode::kNone);
    frame.SetInvalid(true);
  }
}

Frame* Camera::TakeReplayFrame(bool use_pool) {
  if (use_pool) return TakeFreeFrame();
  auto* frame = new Frame;
  frame->SetCamera(this);
  return frame;
}

Frame* Camera::FinishReplayFrame(Frame& frame, bool use_pool, Bytes packet) {
  frame.HouseKeeping();
  if (use_pool) ModulePrePostFrame(frame);
  if (!ShouldPostFrame(frame)) {
    if (use_pool) {
      ReleaseFrame(&frame);
    } else {
      DeleteFrame(&frame);
    }
    return nullptr;
  }
  KeepPacketCopy(frame, packet);
  if (!use_pool) return &frame;
  // An Ethernet camera tells by its last live frame which one to expect next.
  if (!IsEthernet()) latest_frame_id_ = frame.FrameID();
  PostPoolFrame(frame);
  return nullptr;
}

// ---- Modules ----

void Camera::AttachModule(cCameraModule* module) {
  std::lock_guard guard(module_lock_);
  module->AttachedTo(this);
  modules_.push_back(module);
}

void Camera::GiveFramesTo(cCameraModule* module) {
  std::lock_guard guard(module_lock_);
  AttachModule(module);
  while (Frame* const unread = GetFrame()) unread->Release();
}

void Camera::RemoveModule(cCameraModule* module) {
  {
    std::lock_guard guard(module_lock_);
    const auto found = std::ranges::find(modules_, module);
    if (found == modules_.end()) return;
    modules_.erase(found);
  }
  // The module may wait here for a thread of its own that is writing to the device.
  module->RemovedFrom(this);
}

void Camera::ModuleIncomingData(Bytes data) {
  if (!module_data_hooks_) return;
  std::lock_guard guard(module_lock_);
  for (cCameraModule* module : modules_) module->IncomingData(this, data);
}

void Camera::ModuleIncomingComm(Bytes data) {
  if (!module_data_hooks_) return;
  std::lock_guard guard(module_lock_);
  for (cCameraModule* module : modules_) module->IncomingComm(this, data);
}

void Camera::ModuleOutgoingComm(Bytes data) {
  if (!module_data_hooks_) return;
  std::lock_guard guard(module_lock_);
  for (cCameraModule* module : modules_) module->OutgoingComm(this, data);
}

void Camera::ModuleFrameRasterize(Frame* frame, Bitmap& bitmap) {
  std::lock_guard guard(module_lock_);
  for (cCameraModule* module : modules_) module->FrameRasterize(this, frame, bitmap);
}

void Camera::ModulePrePostFrame(Frame& frame) {
  std::lock_guard guard(module_lock_);
  for (cCameraModule* module : modules_) module->PrePostFrame(this, &frame);
}

bool Camera::ModulePostFrame(Frame& frame) {
  std::lock_guard guard(module_lock_);
  bool kept = false;
  for (cCameraModule* module : modules_) kept |= module->PostFrame(this, &frame);
  return kept;
}

bool Camera::ModulePostMJPEGData(Bytes data, Frame& frame, int width, int height) {
  std::lock_guard guard(module_lock_);
  return std::ranges::any_of(modules_, [&](cCameraModule* module) {
    return module->PostMJPEGData(this, data, &frame, width, height);
  });
}

// ---- Listeners ----

void Camera::AttachListener(cCameraListener* listener) { listeners_.push_back(listener); }

void Camera::RemoveListener(cCameraListener* listener) {
  const auto found = std::ranges::find(listeners_, listener);
  if (found != listeners_.end()) listeners_.erase(found);
}

void Camera::ListenerFrameAvailable() {
  for (cCameraListener* listener : listeners_) listener->FrameAvailable();
}

void Camera::ListenerFrameOverflow() {
  for (cCameraListener* listener : listeners_) listener->FrameOverflow();
}

void Camera::ListenerButtonPressed() {
  for (cCameraListener* listener : listeners_) listener->ButtonPressed();
}

// ---- Checksum ----

std::uint16_t Camera::Checksum(Bytes data) const {
  std::uint32_t sum = 0;
  for (const std::uint8_t byte : data) sum = (sum + byte) ^ (std::uint32_t{byte} << 4);
  return static_cast<std::uint16_t>(sum);
}

}  // namespace Vistrel
