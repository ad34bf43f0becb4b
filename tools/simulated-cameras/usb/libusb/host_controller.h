#pragma once

#include <libusb.h>

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "tools/simulated-cameras/usb/usb_link.h"

namespace simulated_cameras {
class HostController;
}

// Lives as long as its controller, so references need no counting.
struct libusb_device {
  struct Pipe {
    std::deque<libusb_transfer*> reads;
    std::deque<std::vector<std::uint8_t>> blocks;
    std::size_t taken = 0;  // of the first block
  };

  simulated_cameras::HostController& controller;
  const simulated_cameras::UsbNode node;
  libusb_device* const parent;

  // Guarded by the controller.
  bool present = true;
  bool permitted = true;
  libusb_device_handle* owner = nullptr;    // that has claimed it
  std::map<std::uint8_t, Pipe> pipes = {};  // by endpoint
};

struct libusb_device_handle {
  libusb_device& device;
};

namespace simulated_cameras {

// Does for one libusb context what the kernel would: it knows what is plugged in, and fills the
// reads that are queued. The bus is empty while no simulator runs. Any thread may call it; results
// are libusb's codes.
class HostController {
 public:
  using HotplugCallback = std::function<void(libusb_device*, libusb_hotplug_event)>;

  HostController();
  ~HostController();

  std::vector<libusb_device*> Devices();
  int MayOpen(const libusb_device& device);
  int Claim(libusb_device_handle& handle);
  int Release(libusb_device_handle& handle);
  int ClearHalt(libusb_device_handle& handle, std::uint8_t endpoint);

  int Write(libusb_device_handle& handle, std::uint8_t endpoint,
            std::span<const std::uint8_t> bytes);
  int Submit(libusb_transfer& read);
  int Cancel(libusb_transfer& read);

  int AddHotplugCallback(HotplugCallback callback);  // returns its handle
  void RemoveHotplugCallback(int handle);
  // Waits for events or an interruption, and makes the callbacks.
  void HandleEvents();
  void Interrupt();

 private:
  using Lock = std::unique_lock<std::mutex>;

  void KeepListening();
  void Connect();
  bool Receive();
  void Disconnect();
  bool Send(LinkMessage message, std::uint32_t node, std::span<const std::uint8_t> bytes = {});

  // With the lock held.
  void UpdateDevices(std::span<const UsbNode> nodes);
  void Announce(libusb_device& device, libusb_hotplug_event event);
  void TakeBlock(const LinkHeader& header, std::vector<std::uint8_t> block);
  void FillReads(libusb_device::Pipe& pipe);
  void EndReads(libusb_device& device, libusb_transfer_status status);
  void Complete(libusb_transfer& read, libusb_transfer_status status);

  const std::string socket_name_ = UsbSocketName();

  std::mutex send_mutex_;  // keeps messages whole, and is held to change the connection
  int connection_ = -1;

  std::mutex callback_mutex_;  // held while they are called
  std::map<int, HotplugCallback> callbacks_;
  int last_callback_ = 0;

  std::mutex mutex_;  // guards what follows
  std::condition_variable answered_;
  std::condition_variable has_events_;
  std::map<std::uint32_t, std::unique_ptr<libusb_device>> devices_;  // by node
  std::vector<std::unique_ptr<libusb_device>> departed_;
  std::map<std::uint32_t, bool> claim_answers_;  // by node
  std::vector<std::function<void()>> events_;
  std::size_t bytes_in_flight_ = 0;
  bool interrupted_ = false;
  bool ending_ = false;

  std::thread listener_;
};

}  // namespace simulated_cameras
