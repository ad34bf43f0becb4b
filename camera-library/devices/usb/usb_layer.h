#pragma once

#include <array>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/input.h"
#include "camera-library/devices/usb/usb_path.h"

struct libusb_context;
struct libusb_device;
struct libusb_device_handle;
struct libusb_transfer;

// All that the library asks of libusb. Devices, handles and read queues must be gone before the
// context from which they came.
namespace Vistrel {

// A device on the bus, not opened. It stays valid when it is unplugged; one that is plugged in
// again is another.
class UsbDevice {
 public:
  UsbDevice(libusb_context* context, libusb_device* device);
  bool operator==(const UsbDevice&) const = default;

  UsbID ID() const;
  UsbPlace Place() const;
  // Opens the hub for its serial only when it is the one of ours whose serial tells something.
  cParentDevice Parent() const;

 private:
  friend class UsbHandle;

  libusb_context* context_;
  std::shared_ptr<libusb_device> device_;
};

// The computer's USB, and the thread on which libusb finishes transfers and reports devices.
class UsbContext {
 public:
  // Runs on the event thread, so it only hands over.
  using Watcher = std::function<void(const UsbDevice& device, bool arrived)>;

  // Null on a computer without USB.
  static std::unique_ptr<UsbContext> Create();
  ~UsbContext();

  std::vector<UsbDevice> Devices() const;
  // Once. False when the system gives no notices.
  bool Watch(Watcher watcher);
  // No call of the watcher is running any more afterwards.
  void StopWatching();

 private:
  explicit UsbContext(libusb_context* context);

  libusb_context* const context_;
  std::mutex watcher_mutex_;
  Watcher watcher_;
  std::optional<int> watch_;
  ThreadInfo event_thread_;
};

struct UsbFailure {
  enum Kind { kNoPermission, kHeld, kGone, kOther };
  Kind kind;
  std::string text;  // the reason, without a full stop
};

// An open device in its first configuration, with its first interface claimed.
class UsbHandle {
 public:
  UsbHandle() = default;
  ~UsbHandle() { Close(); }
  UsbHandle(const UsbHandle&) = delete;
  UsbHandle& operator=(const UsbHandle&) = delete;

  // Empty on success.
  std::optional<UsbFailure> Open(const UsbDevice& device);
  // No read queue may be left.
  void Close();
  bool IsOpen() const { return handle_ != nullptr; }

  // Addresses, in the order of their descriptors.
  const std::vector<int>& Endpoints() const { return endpoints_; }
  // False when the device hasn't taken all of it within a second.
  bool Write(int endpoint, Bytes data);
  void ResetPipe(int endpoint);

 private:
  friend class UsbReadQueue;

  int Configure(libusb_device* device);  // a result of libusb's

  libusb_device_handle* handle_ = nullptr;
  bool claimed_ = false;
  std::vector<int> endpoints_;
};

// Keeps four reads queued on an endpoint, from construction to destruction, and gives them out in
// order to one thread.
class UsbReadQueue {
 public:
  enum class Result { kData, kFailed, kInterrupted };

  UsbReadQueue(UsbHandle& handle, int endpoint, std::size_t read_size);
  ~UsbReadQueue();

  // Why the system refused one of the first four reads; empty when it took them.
  const std::optional<UsbFailure>& Refusal() const { return refusal_; }
  // Waits for the oldest read. Its bytes are valid until the next call, which queues it anew.
  Result Next(Bytes& data);
  // From any thread: whether Next would return data at once.
  bool HasData();
  // From any thread: Next returns at once from now on.
  void Interrupt();

 private:
  struct Read {
    enum State { kQueued, kDone, kFailed };
    UsbReadQueue* queue = nullptr;
    libusb_transfer* transfer = nullptr;
    std::unique_ptr<std::uint8_t[]> buffer;
    State state = kFailed;
  };

  static void Finished(libusb_transfer* transfer);
  int Submit(Read& read);  // a result of libusb's

  std::mutex mutex_;  // guards the states of the reads and the flag
  std::condition_variable changed_;
  std::array<Read, 4> reads_;
  std::optional<UsbFailure> refusal_;
  bool interrupted_ = false;
  std::size_t oldest_ = 0;
  Read* given_out_ = nullptr;
};

}  // namespace Vistrel
