#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "camera-library/core/toolkit/queue.h"
#include "camera-library/core/toolkit/singleton.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/input.h"
#include "camera-library/devices/usb/usb_layer.h"

namespace Vistrel {

class CPnPNotifyHandler {
 public:
  enum Event { kDeviceArrival, kDeviceRemoval };
  virtual ~CPnPNotifyHandler() = default;
  virtual void HandlePnPMessage(Event event, const UsbDevice& device) = 0;
};

// Brings the notices of all devices that come and go to a thread of its own, where the handler may
// wait for transfers.
class cDiscoveryUSB {
 public:
  ~cDiscoveryUSB() { Shutdown(); }

  // False when no notices will come.
  bool Initialize(UsbContext& context, CPnPNotifyHandler& handler);
  // Waits for a running call of the handler.
  void Shutdown();

 private:
  struct Notice {
    CPnPNotifyHandler::Event event;
    UsbDevice device;
  };

  UsbContext* context_ = nullptr;
  Queue<std::unique_ptr<Notice>> notices_;
  ThreadInfo thread_;
};

// Knows the devices of the table of ids that are plugged in. It opens none of them. On a computer
// without USB there are none.
class cUSBCameraManager : public Singleton<cUSBCameraManager>, public CPnPNotifyHandler {
 public:
  cUSBCameraManager();
  ~cUSBCameraManager() override;

  // Is told on the thread of the notices, and must outlive this manager.
  void SetListener(cInputManagerListener* listener) { listener_ = listener; }
  // In the order of their discovery. One that is plugged in again is another device.
  std::vector<UsbDevice> Devices() const;

  void HandlePnPMessage(Event event, const UsbDevice& device) override;

 private:
  void EnumerateDevices();
  void AddDevice(const UsbDevice& device);
  void RemoveDevice(const UsbDevice& device);

  const std::unique_ptr<UsbContext> context_;
  std::atomic<cInputManagerListener*> listener_{nullptr};

  std::mutex change_mutex_;  // keeps the notices behind the first enumeration
  mutable std::mutex device_mutex_;
  std::vector<UsbDevice> devices_;

  cDiscoveryUSB discovery_;
};

}  // namespace Vistrel
