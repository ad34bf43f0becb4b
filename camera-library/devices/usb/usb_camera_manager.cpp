#include "camera-library/devices/usb/usb_camera_manager.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace Vistrel {
namespace {

bool GetsDeviceObject(const UsbDevice& device) {
  const UsbProduct* const product = FindUsbProduct(device.ID());
  return product != nullptr && product->device_type > 0;
}

std::string OpenFailureSentence(const UsbDevice& device, const UsbFailure& failure) {
  const std::string subject = std::string("The ") + FindUsbProduct(device.ID())->name +
                              " on USB port " + UsbPlaceText(device.Place()) + " can't be opened: ";
  switch (failure.kind) {
    case UsbFailure::kNoPermission:
      return subject + "there is no permission, which the udev rule 70-kinetra.rules gives.";
    case UsbFailure::kHeld:
      return subject + "another program holds it.";
    case UsbFailure::kGone:
      return {};
    default:
      return subject + failure.text + '.';
  }
}

}  // namespace

// ---- A device ----

struct CameraManagerCamera::Shared {
  std::mutex mutex;                 // held while libusb works on the device
  std::optional<UsbDevice> device;  // empty once it is gone
  std::shared_ptr<UsbPipes> pipes;  // of the copy that was bound last

  std::mutex problem_mutex;
  std::string problem;
};

CameraManagerCamera::CameraManagerCamera(int number, const UsbDevice& device)
    : number_(number),
      path_(UsbPath(device.Place(), device.ID())),
      shared_(std::make_shared<Shared>()) {
  shared_->device = device;
}

bool CameraManagerCamera::Is(const UsbDevice& device) const {
  std::lock_guard guard(shared_->mutex);
  return shared_->device == device;
}

cParentDevice CameraManagerCamera::Parent() const {
  std::lock_guard guard(shared_->mutex);
  return shared_->device ? shared_->device->Parent() : cParentDevice();
}

std::string CameraManagerCamera::Problem() const {
  std::lock_guard guard(shared_->problem_mutex);
  return shared_->problem;
}

void CameraManagerCamera::Bind(cUSBListener& listener) {
  pipes_ = std::make_shared<UsbPipes>(listener);
  std::shared_ptr<UsbPipes> earlier;
  bool gone = false;
  {
    std::lock_guard guard(shared_->mutex);
    earlier = std::exchange(shared_->pipes, pipes_);
    gone = !shared_->device;
  }
  if (earlier != nullptr) earlier->Close();
  if (gone) listener.Disconnect();
}

void CameraManagerCamera::Open(bool defer_data_readers) {
  bool opened = false;
  {
    std::lock_guard guard(shared_->mutex);
    if (shared_->device) {
      const std::optional<UsbFailure> failure = pipes_->Open(*shared_->device, defer_data_readers);
      opened = !failure;
      std::string problem = opened ? "" : OpenFailureSentence(*shared_->device, *failure);
      std::lock_guard problem_guard(shared_->problem_mutex);
      shared_->problem = std::move(problem);
    }
  }
  if (!opened) pipes_->Listener().Disconnect();
}

void CameraManagerCamera::Close() {
  std::shared_ptr<UsbPipes> pipes;
  {
    std::lock_guard guard(shared_->mutex);
    shared_->device.reset();
    pipes = std::exchange(shared_->pipes, nullptr);
  }
  if (pipes == nullptr) return;
  pipes->Listener().Disconnect();
  pipes->Close();
}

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
  return thread_.StartThread(handle_notices) && context.Watch([this](const UsbDevice& device,
                                                                     bool arrived) {
    notices_.Push(std::make_unique<Notice>(
        arrived ? CPnPNotifyHandler::kDeviceArrival : CPnPNotifyHandler::kDeviceRemoval, device));
  });
}

void cDiscoveryUSB::Shutdown() {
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

cUSBCameraManager::~cUSBCameraManager() {
  discovery_.Shutdown();
  for (CameraManagerCamera& device : devices_) device.Close();
}

std::vector<CameraManagerCamera> cUSBCameraManager::CopyDevices() const {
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
  cInputManagerListener* const listener = listener_;
  if (listener == nullptr) return;
  if (event == kDeviceArrival) {
    listener->DeviceConnected();
  } else {
    listener->DeviceRemoved();
  }
}

// The list changes only under the change mutex, so these two read it without the device mutex.
void cUSBCameraManager::AddDevice(const UsbDevice& device) {
  if (std::ranges::any_of(devices_, [&](const auto& known) { return known.Is(device); })) return;
  std::lock_guard guard(device_mutex_);
  devices_.emplace_back(++device_counter_, device);
}

void cUSBCameraManager::RemoveDevice(const UsbDevice& device) {
  const auto found =
      std::ranges::find_if(devices_, [&](const auto& known) { return known.Is(device); });
  if (found == devices_.end()) return;
  CameraManagerCamera removed = *found;
  {
    std::lock_guard guard(device_mutex_);
    devices_.erase(found);
  }
  removed.Close();
}

}  // namespace Vistrel
