/*
 * Keeps the list of plugged-in devices whose table entry has a positive type, and tells a listener
 * when one comes or goes. Notices come in on libusb's event thread, pass through a queue and are
 * handled on the discovery thread, so the event thread is soon free again. One mutex puts whole
 * changes in order; the other guards just the list, so Devices waits for no enumeration.
 */
#include "camera-library/devices/usb/usb_camera_manager.h"

#include <algorithm>
#include <utility>

namespace Vistrel {
namespace {

bool GetsDeviceObject(const UsbDevice& device) {
  const UsbProduct* const product = FindUsbProduct(device.ID());
  return product != nullptr && product->device_type > 0;
}

}  // namespace

// ---- Notices ----

bool cDiscoveryUSB::Initialize(UsbContext& context, CPnPNotifyHandler& handler) {
  context_ = &context;
  const auto handle_notices = [this, &handler](ThreadInfo& thread) {
    while (!thread.StopRequested()) {
      if (const std::unique_ptr<Notice> notice = notices_.Pop()) {
        handler.HandlePnPMessage(notice->event, notice->device);
      } else {
        notices_.Wait();
      }
    }
  };
  // The thread comes first: if it can't start, nothing is watched and no notices pile up.
  return thread_.StartThread(handle_notices) && context.Watch([this](const UsbDevice& device,
                                                                     bool arrived) {
    notices_.Push(std::make_unique<Notice>(
        arrived ? CPnPNotifyHandler::kDeviceArrival : CPnPNotifyHandler::kDeviceRemoval, device));
  });
}

void cDiscoveryUSB::Shutdown() {
  // The source of notices ends before the thread does. The stop is requested before the wake, or
  // the loop could wake, see no request and wait again. A second call finds no context to stop.
  if (context_ != nullptr) std::exchange(context_, nullptr)->StopWatching();
  thread_.RequestStop();
  notices_.Wake();
  thread_.StopThread();
  notices_.TakeAll();
}

// ---- The manager ----

cUSBCameraManager::cUSBCameraManager() : context_(UsbContext::Create()) {
  if (context_ == nullptr) return;
  // Watching begins first, so that no device slips through between the two.
  std::lock_guard guard(change_mutex_);
  discovery_.Initialize(*context_, *this);
  EnumerateDevices();
}

cUSBCameraManager::~cUSBCameraManager() { discovery_.Shutdown(); }

std::vector<UsbDevice> cUSBCameraManager::Devices() const {
  std::lock_guard guard(device_mutex_);
  return devices_;
}

void cUSBCameraManager::EnumerateDevices() {
  for (const UsbDevice& device : context_->Devices()) {
    if (GetsDeviceObject(device)) AddDevice(device);
  }
}

void cUSBCameraManager::HandlePnPMessage(Event event, const UsbDevice& device) {
  if (!GetsDeviceObject(device)) return;
  {
    std::lock_guard guard(change_mutex_);
    if (event == kDeviceArrival) {
      AddDevice(device);
    } else {
      RemoveDevice(device);
    }
  }
  // Read once, since SetListener may change it meanwhile, and called without the mutex.
  cInputManagerListener* const listener = listener_;
  if (listener == nullptr) return;
  if (event == kDeviceArrival) {
    listener->DeviceConnected();
  } else {
    listener->DeviceRemoved();
  }
}

void cUSBCameraManager::AddDevice(const UsbDevice& device) {
  std::lock_guard guard(device_mutex_);
  // A device that arrives between the start of watching and the listing is reported by both, but
  // stands here once.
  if (std::ranges::count(devices_, device) == 0) devices_.push_back(device);
}

void cUSBCameraManager::RemoveDevice(const UsbDevice& device) {
  std::lock_guard guard(device_mutex_);
  std::erase(devices_, device);
}

}  // namespace Vistrel
