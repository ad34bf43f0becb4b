#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/usb/usb_layer.h"

// Hears what the read pipes of one device bring, on the thread of each.
class cUSBListener {
 public:
  virtual ~cUSBListener() = default;
  virtual void IncomingData(int pipe, Bytes data) = 0;  // `pipe` is the endpoint's address
  // Whether the pipe's next block had better wait where it is.
  virtual bool ShouldDataWait(int pipe) = 0;
  virtual void Disconnect() = 0;
  virtual void XACTError() = 0;  // libusb doesn't tell these from other failures
};

namespace Vistrel {

// The thread of one read pipe. A read that fails ends it, and counts as the loss of the device.
// Start and Stop are for one thread at a time, and never for the reader's own.
class CameraUSBIOReader {
 public:
  ~CameraUSBIOReader() { Stop(); }

  // Empty on success, also when it runs already.
  std::optional<UsbFailure> Start(UsbHandle& handle, int endpoint, std::size_t largest_block,
                                  cUSBListener& listener);
  void Stop();
  // From any thread: whether a read has ended that the listener hasn't been given yet.
  bool HasWaitingData();
  // From any thread, without waiting: the reader ends as if a read had failed.
  void Fail();

 private:
  std::mutex mutex_;  // guards the pointer against Fail
  std::unique_ptr<UsbReadQueue> reads_;
  ThreadInfo thread_;
};

}  // namespace Vistrel
