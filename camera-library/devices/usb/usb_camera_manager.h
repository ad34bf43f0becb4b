#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "camera-library/core/toolkit/queue.h"
#include "camera-library/core/toolkit/singleton.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/input.h"
#include "camera-library/devices/usb/usb_layer.h"
#include "camera-library/devices/usb/usb_pipes.h"

namespace Vistrel {

// One of our USB devices, from its plugging in to its removal. The USB camera manager and each
// input have a copy; all copies stand for the same device.
class CameraManagerCamera {
 public:
  CameraManagerCamera(int number, const UsbDevice& device);

  int Number() const { return number_; }  // never given twice
  const std::string& Path() const { return path_; }
  bool Is(const UsbDevice& device) const;
  cParentDevice Parent() const;
  // Why the last opening failed, as a sentence for the user; empty when it didn't.
  std::string Problem() const;

  // Gives this copy pipes that report to the listener, and closes those of an earlier copy.
  void Bind(cUSBListener& listener);
  // Of a bound copy. A failure goes to the listener's Disconnect.
  void Open(bool defer_data_readers);
  UsbPipes& Pipes() const { return *pipes_; }

  // The device is gone: closes the pipes, tells their listener, and lets go of libusb.
  void Close();

 private:
  struct Shared;

  int number_;
  std::string path_;
  std::shared_ptr<Shared> shared_;
  std::shared_ptr<UsbPipes> pipes_;
};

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
  // In the order of their discovery.
  std::vector<CameraManagerCamera> CopyDevices() const;

  void HandlePnPMessage(Event event, const UsbDevice& device) override;

 private:
  void EnumerateDevices();
  void AddDevice(const UsbDevice& device);
  void RemoveDevice(const UsbDevice& device);

  const std::unique_ptr<UsbContext> context_;
  std::atomic<cInputManagerListener*> listener_{nullptr};

  std::mutex change_mutex_;  // keeps the notices behind the first enumeration
  int device_counter_ = 4096;
  mutable std::mutex device_mutex_;
  std::vector<CameraManagerCamera> devices_;

  cDiscoveryUSB discovery_;
};

}  // namespace Vistrel
