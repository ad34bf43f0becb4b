#pragma once

#include <atomic>
#include <cstdio>
#include <string>
#include <string_view>

#include "camera-library/core/modules/camera_module.h"
#include "camera-library/core/toolkit/lock_item.h"
#include "camera-library/core/toolkit/precision_time_base.h"

// Modules that write down a camera's raw traffic. They see it only after the camera's
// SetModuleSendCommData(true), and the camera's threads wait for the disk.
namespace Vistrel {

// The file is made with the first packet; while that fails, every packet tries again. Each packet
// is in the file when its call returns. After a write error nothing more is written.
class cTrafficRecorder : public cCameraModule {
 public:
  ~cTrafficRecorder() override { CloseFile(); }

 protected:
  explicit cTrafficRecorder(const char* file_name) : name_(file_name != nullptr ? file_name : "") {}

  // All but the last are called under `lock_`.
  bool IsOpen() const { return file_ != nullptr; }
  // True when the file is open afterwards.
  bool OpenFile();
  void Write(std::string_view head, Bytes body = {});
  double SecondsSinceOpening() const { return clock_.Elapsed(); }
  // Centred, and only while the file is open and the camera shows texts.
  void ShowNotice(const FrameCamera& camera, Bitmap& bitmap, std::string_view text,
                  int pixels_from_bottom) const;

  LockItem lock_;

 private:
  void CloseFile();

  const std::string name_;
  std::atomic<std::FILE*> file_{nullptr};
  bool failed_ = false;
  cPrecisionTimeBase clock_;
};

// Records the blocks of frame data. Each has its length (32 bits), four zero bytes and the seconds
// since the first (a double) before it, little-endian.
class cModuleFileOutput : public cTrafficRecorder {
 public:
  explicit cModuleFileOutput(const char* file_name = nullptr) : cTrafficRecorder(file_name) {}

  void IncomingData(FrameCamera* camera, Bytes data) override;
  void FrameRasterize(FrameCamera* camera, Frame* frame, Bitmap& bitmap) override;
};

// Logs as text the times and sizes of the frame data, and the commands and replies with their
// bytes.
class cModuleLogger : public cTrafficRecorder {
 public:
  explicit cModuleLogger(const char* file_name = nullptr) : cTrafficRecorder(file_name) {}

  void IncomingData(FrameCamera* camera, Bytes data) override;
  void IncomingComm(FrameCamera* camera, Bytes data) override;
  void OutgoingComm(FrameCamera* camera, Bytes data) override;
  void FrameRasterize(FrameCamera* camera, Frame* frame, Bitmap& bitmap) override;
  // Into a log that is open.
  void DumpBlock(Bytes data);

 private:
  void Log(const FrameCamera& camera, const char* title, Bytes data, bool with_bytes);
};

}  // namespace Vistrel
