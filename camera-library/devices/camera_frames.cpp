/*
 * Moves frames through a fixed pool: a free frame is taken, filled and shown to the modules, then
 * kept by one of them, posted for GetFrame or given back. Live packets, replayed pool frames and
 * frames from elsewhere go through ShouldPostFrame and end in PostPoolFrame; a replay without the
 * pool goes straight to its caller. Nested calls take module_lock_ again on the same thread, so it
 * has to be recursive. Once posted, a frame may be in another thread's hands, so changes to it
 * belong before that step.
 */
#include "camera-library/devices/camera_frames.h"

#include <algorithm>

namespace Vistrel {

CameraFrames::CameraFrames() {
  for (Frame& frame : frames_) frame.SetCamera(this);
  Health().InverseReport(HealthMonitor::kReceivingFrameData, "Not Receiving Frames");
}

// ---- The pool ----

// A completed frame waits with one reference of its own, which goes to whoever takes it.
Frame* CameraFrames::GetFrame() {
  int index = 0;
  return frame_pool_.GetCompletedFrame(index) ? &frames_[index] : nullptr;
}

// With frames 7, 8 and 9 waiting, 7 and 8 are released and 9 is returned together with its
// reference.
Frame* CameraFrames::GetLatestFrame() {
  Frame* latest = nullptr;
  while (Frame* newer = GetFrame()) {
    if (latest != nullptr) latest->Release();
    latest = newer;
  }
  return latest;
}

// The frame is found by its address; one that does not lie in the pool matches nothing, and the
// call has no effect.
void CameraFrames::ReleaseFrame(Frame* frame) {
  for (int i = 0; i < Synchronizer::kCapacity; ++i) {
    if (&frames_[i] == frame) frame_pool_.ReleaseFrame(i);
  }
}

// The completed frames are taken and released first, so that the references they wait with are
// given back before the pool is flushed.
void CameraFrames::FlushFrameQueue() {
  while (Frame* frame = GetFrame()) frame->Release();
  frame_pool_.Flush();
}

Frame* CameraFrames::TakeFreeFrame() {
  int index = 0;
  if (frame_pool_.GetAvailableFrame(index)) return &frames_[index];
  Health().Report(HealthMonitor::kFrameQueueOverflow, 1, "Frame Queue Overflow");
  ListenerFrameOverflow();
  return nullptr;
}

void CameraFrames::PostPoolFrame(Frame& frame) {
  // Keeps the frame out of the pool until every module has seen it, even when the first one has
  // let it go again.
  frame.AddRef();
  bool kept = false;
  {
    // Whoever takes the frames over meanwhile must not leave this one in the queue.
    std::lock_guard guard(module_lock_);
    kept = ModulePostFrame(frame);
    // The index is the distance from the start of the array, so only a frame of the pool may be
    // passed in.
    if (!kept) frame_pool_.PostFrame(static_cast<int>(&frame - frames_.data()));
  }
  // When no module keeps the frame, the reference from AddRef stays: it is the one that waits with
  // the frame in the queue. Otherwise it is given back here. Listeners are called after the lock
  // is released.
  kept ? frame.Release() : ListenerFrameAvailable();
}

bool CameraFrames::ShouldPostFrame(const Frame& frame) const {
  // The settings add up: an invalid frame that is also empty and not grayscale needs both of them
  // to be posted.
  if (frame.IsInvalid() && !send_invalid_frames_) return false;
  return !frame.IsEmpty() || frame.IsGrayscale() || send_empty_frames_;
}

// ---- Live packets ----

bool CameraFrames::ShouldDataWait() {
  std::lock_guard guard(module_lock_);
  return std::ranges::any_of(modules_,
                             [this](cCameraModule* module) { return module->IsAhead(this); });
}

void CameraFrames::StartFrame(Frame& frame, eVideoMode type, int id) {
  frame.Clear();
  frame.SetFrameType(type);
  frame.SetFrameID(id);
}

void CameraFrames::ReportFrameData() {
  Health().Report(HealthMonitor::kReceivingFrameData, 0.5, "Receiving Frame Data");
}

void CameraFrames::FinishLiveFrame(Frame& frame, Bytes data) {
  if (const auto arrival = ArrivalTime()) frame.SetTimeStamp(*arrival);
  frame.HouseKeeping();
  // The modules come before the decision, so they also see a frame that is then turned away, and
  // what they change in it can still affect ShouldPostFrame.
  ModulePrePostFrame(frame);
  if (!ShouldPostFrame(frame)) {
    ReleaseFrame(&frame);
    return;
  }
  latest_frame_id_ = frame.FrameID();
  KeepPacketCopy(frame, data);
  PostPoolFrame(frame);
}

void CameraFrames::KeepPacketCopy(Frame& frame, Bytes packet) {
  if (include_packet_data_ && !packet.empty()) {
    frame.FillPacketData(packet);
    return;
  }
  const bool decoded_later = late_mjpeg_decompression_ && frame.FrameType() == eVideoMode::kMJPEG;
  if (!decoded_later) frame.FillPacketData({});
}

// ---- Frames from elsewhere ----

void CameraFrames::IncomingFrame(const Frame& frame) {
  int index = 0;
  // With no free frame the incoming one is dropped here, without the overflow report that
  // TakeFreeFrame makes.
  if (!frame_pool_.GetAvailableFrame(index)) return;
  Frame& copy = frames_[index];
  copy.CopyContentsFrom(frame);
  // Such a frame still holds bare runs. They have to become partials first, because the objects
  // are formed from those.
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

Frame* CameraFrames::DecompressFrame(const CompressedFrame& compressed) {
  return IncomingCompressedFrame(compressed, false);
}

bool CameraFrames::HoldsPacket(const CompressedFrame& compressed) {
  return compressed.CompressionType() == 0 ||
         compressed.CompressionType() == CompressedFrame::kPacket;
}

Frame* CameraFrames::TakeReplayFrame(bool use_pool) {
  if (use_pool) return TakeFreeFrame();
  auto* frame = new Frame;
  frame->SetCamera(this);
  return frame;
}

Frame* CameraFrames::FinishReplayFrame(Frame& frame, bool use_pool, Bytes packet) {
  frame.HouseKeeping();
  // A frame outside the pool is not shown to the modules; it belongs to the caller alone.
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

void CameraFrames::AttachModule(cCameraModule* module) {
  std::lock_guard guard(module_lock_);
  module->AttachedTo(this);
  modules_.push_back(module);
}

void CameraFrames::GiveFramesTo(cCameraModule* module) {
  // Held from attaching until the last unread frame is released. PostPoolFrame posts under the
  // same lock, so no frame can slip into the queue in between.
  std::lock_guard guard(module_lock_);
  AttachModule(module);
  while (Frame* const unread = GetFrame()) unread->Release();
}

void CameraFrames::RemoveModule(cCameraModule* module) {
  {
    std::lock_guard guard(module_lock_);
    const auto found = std::ranges::find(modules_, module);
    // A module that is not in the list gets no RemovedFrom call.
    if (found == modules_.end()) return;
    modules_.erase(found);
  }
  // The module may wait here for a thread of its own that is writing to the device.
  module->RemovedFrom(this);
}

void CameraFrames::IncomingDebugMsg(std::string_view text) {
  std::lock_guard guard(module_lock_);
  for (cCameraModule* module : modules_) module->IncomingDebugMsg(this, text);
}

void CameraFrames::ShowTraffic(void (cCameraModule::*hook)(FrameCamera*, Bytes), Bytes data) {
  if (!module_data_hooks_) return;
  std::lock_guard guard(module_lock_);
  for (cCameraModule* module : modules_) (module->*hook)(this, data);
}

void CameraFrames::ModuleFrameRasterize(Frame* frame, Bitmap& bitmap) {
  std::lock_guard guard(module_lock_);
  for (cCameraModule* module : modules_) module->FrameRasterize(this, frame, bitmap);
}

void CameraFrames::ModulePrePostFrame(Frame& frame) {
  std::lock_guard guard(module_lock_);
  for (cCameraModule* module : modules_) module->PrePostFrame(this, &frame);
}

bool CameraFrames::ModulePostFrame(Frame& frame) {
  std::lock_guard guard(module_lock_);
  bool kept = false;
  // The |= has no short circuit, so each module gets the frame even after an earlier one has kept
  // it.
  for (cCameraModule* module : modules_) kept |= module->PostFrame(this, &frame);
  return kept;
}

bool CameraFrames::ModulePostMJPEGData(Bytes data, Frame& frame, int width, int height) {
  std::lock_guard guard(module_lock_);
  // Unlike in ModulePostFrame, the first module that returns true ends the search, and those
  // behind it are not offered the data.
  return std::ranges::any_of(modules_, [&](cCameraModule* module) {
    return module->PostMJPEGData(this, data, &frame, width, height);
  });
}

// ---- Listeners ----

void CameraFrames::AttachListener(cCameraListener* listener) { listeners_.push_back(listener); }

void CameraFrames::RemoveListener(cCameraListener* listener) {
  const auto found = std::ranges::find(listeners_, listener);
  if (found != listeners_.end()) listeners_.erase(found);
}

void CameraFrames::ListenerFrameAvailable() {
  for (cCameraListener* listener : listeners_) listener->FrameAvailable();
}

void CameraFrames::ListenerFrameOverflow() {
  for (cCameraListener* listener : listeners_) listener->FrameOverflow();
}

void CameraFrames::ListenerButtonPressed() {
  for (cCameraListener* listener : listeners_) listener->ButtonPressed();
}

}  // namespace Vistrel
