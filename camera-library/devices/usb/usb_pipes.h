#pragma once

#include <array>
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

// One opening of a device: its command pipe and its readers. It can't be opened again once it is
// closed. The listener's calls may write, but do nothing else here.
class UsbPipes {
 public:
  // Addresses; 0 where the device has no such pipe.
  struct Endpoints {
    int writer = 0;
    int reply = 0;
    int data = 0;
    std::array<int, 2> extra{};  // the further imagers of a bar
  };

  explicit UsbPipes(cUSBListener& listener) : listener_(listener) {}
  ~UsbPipes() { Close(); }

  cUSBListener& Listener() const { return listener_; }
  // Settled before the first block arrives.
  const Endpoints& Addresses() const { return endpoints_; }

  // Empty on success.
  std::optional<UsbFailure> Open(const UsbDevice& device, bool defer_data_readers);
  // False when the device is closed or a reader can't be started.
  bool StartDataReaders(bool large);
  // These two concern the data pipe alone.
  void StopReading();
  bool StartReading();
  // Of the pipe with the frames of this imager, for any thread.
  bool HasWaitingData(int imager) {
    return (imager == 0 ? data_reader_ : extra_readers_.at(imager - 1)).HasWaitingData();
  }
  // The number of bytes written: all, or 0. The listener hears of a failure on the reply pipe's
  // thread, since a writer may hold locks that the readers need.
  int Write(Bytes data);
  // Nothing reaches the listener afterwards.
  void Close();

 private:
  std::optional<UsbFailure> StartDataReadersLocked();
  void CloseLocked();

  cUSBListener& listener_;

  std::mutex control_mutex_;  // one opening, starting or stopping at a time; taken first
  bool closed_ = false;
  std::size_t largest_data_block_ = 0;  // bytes; settled by the first start of the data readers
  Endpoints endpoints_;

  std::mutex write_mutex_;
  bool writable_ = false;

  UsbHandle handle_;
  CameraUSBIOReader reply_reader_;
  CameraUSBIOReader data_reader_;
  std::array<CameraUSBIOReader, 2> extra_readers_;
};

}  // namespace Vistrel
