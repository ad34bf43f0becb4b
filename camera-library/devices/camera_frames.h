#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <optional>
#include <vector>

#include "camera-library/core/frames/compressed_frame.h"
#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/frames/video_mode.h"
#include "camera-library/core/modules/camera_module.h"
#include "camera-library/core/modules/synchronizer.h"
#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/core/toolkit/lock_item.h"
#include "camera-library/core/toolkit/rate_calculators.h"
#include "camera-library/devices/camera_listener.h"
#include "camera-library/devices/input.h"

namespace Vistrel {

// A camera's frames. Packets arrive on the input's thread; the model decodes them into one of the
// ten frames that lie here, which is shown to the modules and waits for whoever fetches it.
class CameraFrames : public cInputListener, public FrameCamera {
 public:
  CameraFrames();
  CameraFrames(const CameraFrames&) = delete;
  CameraFrames& operator=(const CameraFrames&) = delete;

  // ---- What is delivered, and how it is drawn; all this takes effect at once ----
  void SendEmptyFrames(bool on) { send_empty_frames_ = on; }  // post frames without blobs
  // Post frames that failed their checks.
  void SendInvalidFrames(bool on) { send_invalid_frames_ = on; }
  bool SendsInvalidFrames() const { return send_invalid_frames_; }
  // Frames keep a copy of their packet.
  void IncludePacketData(bool on) { include_packet_data_ = on; }
  bool IncludePacketData() const { return include_packet_data_; }
  void SetLateMJPEGDecompression(bool on) { late_mjpeg_decompression_ = on; }
  bool LateMJPEGDecompression() const override { return late_mjpeg_decompression_; }
  void SetTextOverlay(bool on) { text_overlay_ = on; }
  bool TextOverlay() const override { return text_overlay_; }
  void SetMarkerOverlay(bool on) { marker_overlay_ = on; }
  bool MarkerOverlay() const override { return marker_overlay_; }
  void SetObjectColor(int color) { object_color_ = color; }
  int ObjectColor() const override { return object_color_; }
  // Lets the modules see raw data, replies and commands.
  void SetModuleSendCommData(bool on) { module_data_hooks_ = on; }
  void SetLatestFrameID(int id) { latest_frame_id_ = id; }
  int LatestFrameID() const { return latest_frame_id_; }

  // ---- Frames ----
  // The oldest completed frame with a reference for the caller, or null.
  Frame* GetFrame();
  // The newest completed frame with a reference for the caller, or null; older ones are let go.
  Frame* GetLatestFrame();
  void ReleaseFrame(Frame* frame) override;
  // All ten frames free, none completed. No user may hold a frame then.
  virtual void FlushFrameQueue();
  int AvailableFrames() const { return frame_pool_.AvailableCount(); }
  // Makes a frame of a stored one; the caller frees it with DeleteFrame. Null when there is nothing
  // to show.
  Frame* DecompressFrame(const CompressedFrame& compressed);
  void CompleteFrameProcessing(Frame& frame) { frame.HouseKeeping(); }
  // Decodes a stored frame. With `use_pool` it takes the road of a live frame and null is returned.
  virtual Frame* IncomingCompressedFrame(const CompressedFrame& /*compressed*/, bool /*use_pool*/) {
    return nullptr;
  }
  float DataRate() const override { return data_rate_.Calculate(); }
  float PacketSize() const { return data_rate_.MeanSize(); }  // mean bytes a packet
  virtual bool ShouldPostFrame(const Frame& frame) const;

  void IncomingFrame(const Frame& frame) override;
  void IncomingDebugMsg(std::string_view text) override;
  bool ShouldDataWait() override;

  // ---- Modules and listeners; attach listeners only while the camera delivers nothing ----
  void AttachModule(cCameraModule* module) override;
  void GiveFramesTo(cCameraModule* module) override;
  void RemoveModule(cCameraModule* module) override;
  void ModuleFrameRasterize(Frame* frame, Bitmap& bitmap) override;
  void AttachListener(cCameraListener* listener);
  void RemoveListener(cCameraListener* listener);

 protected:
  // Written by setters and the command thread, read by every thread.
  template <typename T>
  using Setting = std::atomic<T>;

  // When the packet that is being handled reached this computer, where the transport tells.
  virtual std::optional<double> ArrivalTime() { return std::nullopt; }

  // ---- From packets to frames ----
  // Clears the frame for what is to be decoded into it.
  static void StartFrame(Frame& frame, eVideoMode type, int id);
  // Gives the frame a run for every record that `decode(record, run)` accepts, while there is room.
  template <typename Decode>
  void ReadRuns(Frame& frame, Bytes records, std::size_t record_size, Decode&& decode) {
    int count = 0;
    for (; records.size() >= record_size && count < Frame::kMaxSegments;
         records = records.subspan(record_size)) {
      if (decode(records, *frame.GetSegment(count))) ++count;
    }
    if (count == Frame::kMaxSegments) ReportSegmentOverflow();
    frame.SetSegmentCount(count);
  }
  void ReportSegmentOverflow();
  // Joins touching runs into blobs, then merges linked blobs and forms their sums.
  void ConvertSegmentsToPartials(Frame& frame);
  void ConvertPartialsToObjects(Frame& frame);
  void ConvertWeightedPartialsToObjects(Frame& frame);
  void ConvertSubPixelPartialsToObjects(Frame& frame);

  // A free frame of the pool, or null after the overflow was reported.
  Frame* TakeFreeFrame();
  // The rest of a live packet's road once its frame is decoded: the modules see the frame, and it
  // is posted or goes back to the pool.
  void FinishLiveFrame(Frame& frame, Bytes data);
  // The same two ends for a stored frame. Without the pool the frame is a new one, which Finish
  // returns, or frees and returns null when it isn't to be shown. The frame may keep a copy of
  // `packet`.
  Frame* TakeReplayFrame(bool use_pool);
  Frame* FinishReplayFrame(Frame& frame, bool use_pool, Bytes packet = {});
  // True when a stored frame is to be decoded from its packet, false when from its blobs.
  static bool HoldsPacket(const CompressedFrame& compressed);
  void ReportFrameData();
  // Offers a finished pool frame to the modules and, unless one keeps it, posts it.
  void PostPoolFrame(Frame& frame);

  void ModuleIncomingData(Bytes data) { ShowTraffic(&cCameraModule::IncomingData, data); }
  void ModuleIncomingComm(Bytes data) { ShowTraffic(&cCameraModule::IncomingComm, data); }
  void ModuleOutgoingComm(Bytes data) { ShowTraffic(&cCameraModule::OutgoingComm, data); }
  void ModulePrePostFrame(Frame& frame);
  bool ModulePostFrame(Frame& frame);  // true when a module keeps the frame
  bool ModulePostMJPEGData(Bytes data, Frame& frame, int width, int height);
  void ListenerFrameAvailable();
  void ListenerFrameOverflow();
  void ListenerButtonPressed();

  Setting<int> latest_frame_id_{0};
  cDataRateCalculator data_rate_;

 private:
  // Gives the frame a copy of its packet, if wanted; otherwise frees an old one, unless the
  // frame's image is still to be decoded from it.
  void KeepPacketCopy(Frame& frame, Bytes packet);
  void ConvertPartials(Frame& frame, void (cObject::*finish)());
  void ShowTraffic(void (cCameraModule::*hook)(FrameCamera*, Bytes), Bytes data);

  std::array<Frame, Synchronizer::kCapacity> frames_;
  Synchronizer frame_pool_;

  Setting<bool> send_empty_frames_{true};
  Setting<bool> send_invalid_frames_{false};
  Setting<bool> late_mjpeg_decompression_{false};
  Setting<bool> include_packet_data_{false};
  Setting<bool> text_overlay_{false};
  Setting<bool> marker_overlay_{false};
  Setting<int> object_color_{0xFF8C8C};
  Setting<bool> module_data_hooks_{false};

  LockItem module_lock_;
  std::vector<cCameraModule*> modules_;
  std::vector<cCameraListener*> listeners_;
};

}  // namespace Vistrel
