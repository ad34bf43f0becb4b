/*
 * Keeps the device objects from the scan that creates them to their deletion. Input managers
 * report arrivals and losses, a scan turns new inputs into devices, and lost devices move from
 * devices_ to retired_, from where the reaper thread deletes them once nobody holds them. lock_
 * guards both lists; scan_lock_ is taken before it wherever both are needed, while the listener
 * and the Ethernet rates have locks of their own. Shutdown has to come before destruction, because
 * it detaches the inputs and stops the reaper.
 */
#include "camera-library/devices/camera_manager.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <iterator>
#include <thread>
#include <tuple>

#include "camera-library/core/frames/camera_traits.h"
#include "camera-library/core/toolkit/library_clock.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_list.h"
#include "camera-library/devices/device_classes.h"
#include "camera-library/devices/ethernet/input_manager_ethernet.h"
#include "camera-library/devices/startup_settings.h"
#include "camera-library/devices/usb/input_usb.h"

namespace Vistrel {
namespace {

using namespace std::chrono_literals;

constexpr int kForeignRevision = 22;            // the library has no class for it
constexpr float kCameraBarSyncFrequency = 120;  // Hz
constexpr auto kFirstDevice = 5000ms;           // for a device to appear

// Somebody holds the device or one of its frames.
bool IsHeld(Camera& device) {
  if (device.RefCount() > 0) return true;
  while (Frame* unread = device.GetFrame()) unread->Release();
  // The queue has just been emptied, so a frame that is still missing from the pool is in
  // somebody's hands. Unread frames are lost by this, which is why a device with users returns
  // earlier.
  return device.AvailableFrames() != Synchronizer::kCapacity;
}

// Those that nobody holds, nor any other object of the same device.
std::vector<Camera*> UnheldAmong(const std::vector<Camera*>& devices) {
  // A held device protects those that share its input: if one of three imagers on an input is
  // held, none of the three is returned. The comparison with the device itself covers the held
  // one. Relatives outside the given list are not considered, so callers have to look after those.
  std::vector<Camera*> held, unheld;
  std::ranges::copy_if(devices, std::back_inserter(held), [](Camera* d) { return IsHeld(*d); });
  std::ranges::copy_if(devices, std::back_inserter(unheld), [&](const Camera* device) {
    return std::ranges::none_of(held, [&](const Camera* other) {
      return other == device || other->SharesInputWith(*device);
    });
  });
  return unheld;
}

}  // namespace

CameraManager::CameraManager() {
  ResetTimeStamp();
  alternate_firmware_ = cVistrelStartupSettings::X().IsEnabledMerlinR2();
  reaper_.StartThread([this](ThreadInfo& thread) { ReaperProc(thread); });
  input_managers_ = find_input_managers_();
  // From here on their threads may call, while this one still holds the singleton's lock. What they
  // call must do without X().
  for (InputManager* manager : input_managers_) manager->Attach(this);
  ScanForCameras();
}

// DestroyInstance has shut the devices down.
CameraManager::~CameraManager() {
  // A device that is still held is left undeleted, because its user may yet call it to let go. The
  // reaper must have stopped by now, or both could delete the same retired device.
  devices_.insert(devices_.end(), retired_.begin(), retired_.end());
  for (Camera* device : UnheldAmong(devices_)) DeleteCamera(device);
}

CameraManager::InputManagers CameraManager::UsualInputManagers() {
  InputManagers managers;
  if (cVistrelStartupSettings::X().IsUSBDevicesEnabled()) managers.push_back(&InputManagerUSB::X());
  if (cVistrelStartupSettings::X().IsEthernetDevicesEnabled()) {
    managers.push_back(&InputManagerEthernet::X());
  }
  return managers;
}

void CameraManager::DestroyInstance() {
  // The check keeps an absent manager from being asked to shut down.
  if (IsActive()) X().Shutdown();
  Singleton::DestroyInstance();
}

void CameraManager::RefreshInstance() {
  DestroyInstance();
  Ptr();
}

// ---- Devices ----

void CameraManager::ScanForCameras() {
  // lock_ is free between the check for a known path and the adding of the device. Without this
  // lock two scans could both find the path unknown and create two objects for it.
  std::lock_guard one_scan_at_a_time(scan_lock_);
  for (InputManager* manager : input_managers_) {
    manager->Enumerate();
    for (int i = 0; i < manager->GetInputCount(); ++i) {
      cInputObject info;
      manager->GetInputInfo(i, info);
      cInputBase* input = manager->GetInput(i);
      if (input == nullptr || HasDeviceAt(input->DevicePath())) continue;
      // One input may yield several devices, all with the same path. The path is therefore checked
      // once per input and not again for each device.
      for (Camera* device : CreateDevices(info.deviceType, input, manager->DefaultDeviceName())) {
        AddCamera(device);
      }
    }
  }
  // After the search, so that devices found lost leave the list even if nobody takes a snapshot.
  std::lock_guard guard(lock_);
  RetireDisconnected();
}

// A device may come up again on a new input while its object still has the old one.
bool CameraManager::HasDeviceAt(const std::string& path) const {
  std::lock_guard guard(lock_);
  // An empty path identifies nothing, so it matches no device.
  return !path.empty() && std::any_of(devices_.begin(), devices_.end(), [&](const Camera* device) {
    return !device->IsDisconnected() && device->DevicePath() == path;
  });
}

std::vector<Camera*> CameraManager::CreateDevices(int device_type, cInputBase* input,
                                                  const char* default_name) {
  // Only the type of the foreign revision goes to the listener; the library makes objects for the
  // others itself.
  if (device_type != TraitsOf(kForeignRevision).device_type) {
    return NewDevicesOfType(device_type, alternate_firmware_, *input, default_name);
  }
  Camera* device = nullptr;
  ToListener([&](CameraManagerListener& listener) {
    device = listener.RequestUnknownDeviceImplementation(kForeignRevision);
  });
  // The pointer stays null if the listener supplies no object, and the input then remains without
  // a device.
  if (device == nullptr) return {};
  device->AttachInput(input);
  return {device};
}

void CameraManager::AddCamera(Camera* device) {
  if (device == nullptr) return;
  {
    std::lock_guard guard(lock_);
    // The question must come before push_back, or a new bar would find itself and the frequency
    // would not be set. A second bar leaves the setting alone. IsTBarPresent locks lock_ again, so
    // this has to remain a mutex that its owner can lock repeatedly.
    if (device->IsTBar() && !IsTBarPresent()) {
      sync_settings_.internalSyncFrequency = kCameraBarSyncFrequency;
    }
    devices_.push_back(device);
    // WaitForInitialization measures its quiet period from here, and an arrival also ends the wait
    // for an expected device.
    last_arrival_ = std::chrono::steady_clock::now();
  }
  ProcessCameraIDs();
}

Camera* CameraManager::CameraFactory(int revision, bool is_virtual, int serial) {
  // The new object is returned without being entered in devices_, so lookups and lists do not show
  // it.
  Camera* const device = NewCameraOfRevision(revision);
  if (device != nullptr && is_virtual) {
    cVirtualConfigurationData data;
    data.revision = revision;
    // Serial 0 asks for a made-up one: UID 3 gives 10003, and with revision 13 the name
    // "CameraRev13 #10003".
    data.serial = serial != 0 ? serial : device->UID() + 10000;
    data.name = "CameraRev" + std::to_string(revision) + " #" + std::to_string(data.serial);
    const CameraTraits& traits = TraitsOf(revision);
    // A model that keeps its size alone gets the size and rate of its imager; the others start
    // with 640 x 480 at 100.
    data.width = traits.keeps_size_alone ? traits.imager.width : 640;
    data.height = traits.keeps_size_alone ? traits.imager.height : 480;
    data.frameRate = traits.keeps_size_alone ? traits.frame_rates.imager : 100;
    device->SendVirtualConfigurationData(data);
  }
  return device;
}

void CameraManager::Shutdown() {
  InputManagers managers;
  {
    std::lock_guard no_scan(scan_lock_);
    std::lock_guard guard(lock_);
    // Taking scan_lock_ waits for a running scan to finish, and the empty list leaves later scans
    // nothing to search.
    managers.swap(input_managers_);
  }
  // No lock is held here, so a manager's thread that is just reporting a device can still get the
  // locks and finish.
  for (InputManager* manager : managers) manager->Attach(nullptr);
  reaper_.StopThread();  // or it might delete a device that is being shut down

  std::vector<Camera*> devices;
  {
    std::lock_guard guard(lock_);
    // A copy lets the devices shut down without lock_, which their threads may need on the way.
    // Retired devices are included, since somebody may still hold them.
    devices = devices_;
    devices.insert(devices.end(), retired_.begin(), retired_.end());
  }
  {
    // The devices shut down side by side. The threads join when this block ends, so each device is
    // done before the inputs below are destroyed.
    std::vector<std::jthread> threads;
    // Not Camera::Shutdown, which forgets the users: they still have to let go of the object.
    for (Camera* device : devices) threads.emplace_back([=] { device->Internal_Shutdown(); });
  }
  // Last, since the inputs have carried the devices' last commands.
  InputManagerUSB::DestroyInstance();
  InputManagerEthernet::DestroyInstance();
}

// ---- Waiting ----

int CameraManager::DeviceCount() const {
  std::lock_guard guard(lock_);
  return static_cast<int>(devices_.size());
}

bool CameraManager::AreCamerasInitialized() const {
  std::lock_guard guard(lock_);
  // True for an empty list as well. A lost device does not count as pending, or it would hold up
  // the wait for the others.
  return std::all_of(devices_.begin(), devices_.end(), [](const Camera* device) {
    return device->IsInitilized() || device->IsDisconnected();
  });
}

bool CameraManager::AreCamerasShutdown() const {
  std::lock_guard guard(lock_);
  return std::all_of(devices_.begin(), devices_.end(),
                     [](const Camera* device) { return device->IsDisconnected(); });
}

std::chrono::milliseconds CameraManager::TimeSinceArrival() const {
  std::lock_guard guard(lock_);
  return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() -
                                                               last_arrival_);
}

// USB cameras are there at once, but Ethernet cameras that still have the address of an earlier
// program ask for a while before they are reset and connected.
bool CameraManager::IsDeviceExpected() const {
  std::lock_guard guard(lock_);
  // The expectation ends as soon as any device arrives after the call, or 5 seconds after the last
  // call if none does.
  return last_call_ > last_arrival_ && std::chrono::steady_clock::now() - last_call_ < kFirstDevice;
}

bool CameraManager::WaitForInitialization() {
  constexpr auto kStep = 100ms;
  constexpr auto kAllDevices = 15000ms;
  constexpr auto kStable = 2000ms;
  constexpr auto kLongest = kAllDevices + kStable;  // one with a loose plug comes and goes for ever

  int count = DeviceCount();
  // Those of one network come one after the other, and the first may be ready before the second.
  auto last_change = -TimeSinceArrival();
  if (count == 0) {
    for (auto waited = 0ms; waited < kFirstDevice; waited += kStep) {
      std::this_thread::sleep_for(kStep);
      if (DeviceCount() == 0) last_change = 0ms;
    }
  }
  // Settled means that the devices are ready or 15 seconds are over, that their number has not
  // changed for 2 seconds, and that none is expected. An arrival 1.5 seconds before this function
  // began makes last_change -1500 ms, so the quiet period is over when waited reaches 500 ms.
  const auto is_settled = [&](std::chrono::milliseconds waited) {
    return (AreCamerasInitialized() || waited >= kAllDevices) && waited - last_change >= kStable &&
           !IsDeviceExpected();
  };
  // The condition is tested before the first sleep, so devices that have long been ready cost no
  // time here. The upper limit holds even while the count keeps changing.
  for (auto waited = 0ms; waited < kLongest && !is_settled(waited);) {
    std::this_thread::sleep_for(kStep);
    waited += kStep;
    // A loss counts as a change just like an arrival and starts the 2 seconds anew.
    if (const int now = DeviceCount(); now != count) {
      count = now;
      last_change = waited;
    }
  }
  // Asked afresh, because the loop may also have ended by running out of time with a device still
  // loading.
  return AreCamerasInitialized();
}

// ---- Lookups ----

Camera* CameraManager::Find(const std::function<bool(const Camera&)>& accept) const {
  std::lock_guard guard(lock_);
  // Only the first match counts: if it is not initialised, the result is null even if a later
  // device would match. The reference is added while lock_ is still held, so the reaper, which
  // judges under the same lock, cannot miss it. The caller has to release it.
  const auto found = std::find_if(devices_.begin(), devices_.end(),
                                  [&](const Camera* device) { return accept(*device); });
  if (found == devices_.end() || !(*found)->IsInitilized()) return nullptr;
  (*found)->AddRef();
  return *found;
}

Camera* CameraManager::GetCamera(int uid) {
  return Find([=](const Camera& device) { return device.UID() == uid; });
}

Camera* CameraManager::GetCamera() {
  return Find([](const Camera& device) { return device.IsInitilized() && !device.IsHub(); });
}

Camera* CameraManager::GetCameraBySerial(int serial) {
  // Asking for an initialised device in the condition makes the search go on past one that is
  // still loading. Otherwise Find would stop at that one and return null.
  return Find(
      [=](const Camera& device) { return device.IsInitilized() && device.Serial() == serial; });
}

Camera* CameraManager::GetHub(int uid) {
  return Find([=](const Camera& device) { return device.UID() == uid && device.IsHub(); });
}

Camera* CameraManager::GetDevice(int uid) {
  return Find([=](const Camera& device) { return device.UID() == uid && !device.IsCamera(); });
}

// ---- Snapshots ----

void CameraManager::TakeSnapshot(DeviceSnapshot& list, bool (*accept)(const Camera&)) {
  std::lock_guard guard(lock_);
  // Done first, so that lost devices do not appear in the new snapshot.
  RetireDisconnected();
  list.count_ = 0;
  for (const Camera* device : devices_) {
    // Further devices are left out without notice; with 65 matching ones the list holds the first
    // 64.
    if (list.count_ == DeviceSnapshot::kMaxEntries) break;
    if (!accept(*device)) continue;
    // Entries beyond the count keep their old contents, so count_ alone says what is valid.
    CameraEntry& entry = list.entries_[list.count_++];
    entry.name_ = device->Name();
    entry.uid_ = device->UID();
    entry.serial_ = device->Serial();
    entry.revision_ = device->Revision();
    entry.state_ = device->State();
  }
}

void CameraManager::GetCameraList(CameraList& list) {
  TakeSnapshot(list, [](const Camera& device) { return device.IsCamera() && !device.IsHub(); });
}

void CameraManager::GetHubList(HubList& list) {
  TakeSnapshot(list, [](const Camera& device) { return device.IsHub(); });
}

void CameraManager::GetHardwareDeviceList(HardwareDeviceList& list) {
  // A hub that is no camera appears here as well as in the hub list.
  TakeSnapshot(list, [](const Camera& device) { return !device.IsCamera(); });
}

std::vector<std::string> CameraManager::UnavailableDevices() const {
  std::lock_guard guard(lock_);
  std::vector<std::string> sentences;
  for (const InputManager* manager : input_managers_) {
    for (std::string& text : manager->UnavailableDevices()) sentences.push_back(std::move(text));
  }
  return sentences;
}

// ---- The end of lost devices ----

void CameraManager::RetireDisconnected() {
  // The caller must hold lock_. The stable partition keeps the remaining devices in order of
  // arrival, on which the order of the lists and the first match of a lookup depend. Nothing is
  // deleted here, since the lost devices may still be held.
  const auto gone =
      std::stable_partition(devices_.begin(), devices_.end(),
                            [](const Camera* device) { return !device->IsDisconnected(); });
  retired_.insert(retired_.end(), gone, devices_.end());
  devices_.erase(gone, devices_.end());
}

// Deleting a device waits for its threads and those of its input, and a snapshot may be taken on
// one of them. So the deleting has a thread of its own.
void CameraManager::ReaperProc(ThreadInfo& thread) {
  while (!thread.StopRequested()) {
    // TakeDeletable has released lock_ by the time the deleting begins, so threads that the
    // deletion waits for can still use the manager.
    for (Camera* device : TakeDeletable()) DeleteCamera(device);
    std::this_thread::sleep_for(100ms);
  }
}

// Nobody can take up a retired device anew, so one that is unheld remains so.
std::vector<Camera*> CameraManager::TakeDeletable() {
  std::lock_guard guard(lock_);
  std::vector<Camera*> devices = UnheldAmong(retired_);
  // A bar's imagers hear of its loss one by one, and go together.
  std::erase_if(devices, [this](const Camera* device) {
    // While one imager of a bar is still in devices_, its retired relatives stay. UnheldAmong has
    // seen the retired ones only.
    return std::ranges::any_of(
        devices_, [device](const Camera* other) { return other->SharesInputWith(*device); });
  });
  // Removed under the same lock under which they were chosen, so no device is handed out for
  // deletion twice.
  std::erase_if(retired_, [&](Camera* device) { return std::ranges::count(devices, device) > 0; });
  return devices;
}

// ---- Camera numbers ----

void CameraManager::ProcessCameraIDs() {
  constexpr int kFirstNumber = 1;
  constexpr int kFirstNumberBesideUSB = 101;  // USB cameras count from 1 by themselves

  std::lock_guard guard(lock_);
  std::vector<std::tuple<int, int, Camera*>> cameras;  // place in the suggested order, serial
  bool usb_cameras = false;
  for (Camera* device : devices_) {
    if (device->IsUSB() && !device->IsHub()) usb_cameras = true;
    // A lost camera is passed over and keeps the number it had, although another camera may now
    // get the same one.
    if (!device->IsCameraIDAssigned() || device->IsDisconnected()) continue;
    const auto place =
        std::find(suggested_order_.begin(), suggested_order_.end(), device->Serial());
    // Cameras that are not in the suggested order get the largest place and so come after those
    // that are, sorted by serial among themselves.
    cameras.emplace_back(place == suggested_order_.end()
                             ? INT_MAX
                             : static_cast<int>(place - suggested_order_.begin()),
                         device->Serial(), device);
  }
  // With the order {300, 200}, the serials 100, 200 and 300 have the places INT_MAX, 1 and 0. They
  // are sorted to 300, 200, 100 and numbered 1, 2, 3, or 101, 102, 103 beside USB cameras.
  std::stable_sort(cameras.begin(), cameras.end(), [](const auto& a, const auto& b) {
    return std::tie(std::get<0>(a), std::get<1>(a)) < std::tie(std::get<0>(b), std::get<1>(b));
  });
  int number = usb_cameras ? kFirstNumberBesideUSB : kFirstNumber;
  for (const auto& camera : cameras) std::get<Camera*>(camera)->SetCameraID(number++);
}

void CameraManager::SuggestCameraIDOrder(const int* serials, int count) {
  {
    std::lock_guard guard(lock_);
    // The serials are copied, so the caller's array need not outlive the call. A negative count
    // clears the order.
    suggested_order_.assign(serials, serials + std::max(count, 0));
  }
  ProcessCameraIDs();
}

// ---- Events ----

void CameraManager::RegisterListener(CameraManagerListener* listener) {
  std::lock_guard guard(listener_lock_);
  // There is one listener at a time, and a new one replaces the old. It is not owned and has to be
  // unregistered before it goes away.
  listener_ = listener;
}

void CameraManager::UnregisterListener(CameraManagerListener* listener) {
  std::lock_guard guard(listener_lock_);
  // A listener that has already been replaced must not remove its successor.
  if (listener_ == listener) listener_ = nullptr;
}

void CameraManager::DeviceConnected() {
  // Scanning first means that the listener already finds the new device in the lists.
  ScanForCameras();
  ToListener([](CameraManagerListener& listener) { listener.CameraConnected(); });
}

void CameraManager::DeviceRemoved() {
  // During a suspend, reported losses cause neither a scan nor an event here.
  if (suspended_) return;
  ScanForCameras();
  ToListener([](CameraManagerListener& listener) { listener.CameraRemoved(); });
  // A loss can change the numbers of the remaining cameras, and the scan itself renumbers only
  // when it adds a device.
  ProcessCameraIDs();
}

void CameraManager::DeviceExpected() {
  std::lock_guard guard(lock_);
  last_call_ = std::chrono::steady_clock::now();
}

void CameraManager::DeviceInitialized(Camera* device) {
  // Hubs end here, so the listener gets no CameraInitialized for them.
  if (device->IsHub()) return;
  if (device->IsSyncAuthority() && !device->IsCamera()) {
    // Cameras that have told their values while it was still loading have passed it over.
    NotifySyncExposure(device, device->Exposure());
    NotifySyncFrameRate(device, device->FrameRate(), kInitialized);
  }
  ToListener([](CameraManagerListener& listener) { listener.CameraInitialized(); });
}

void CameraManager::PrepareForSuspend() {
  // Set before any device is told, so that losses reported from then on are already ignored.
  suspended_ = true;
  std::lock_guard guard(lock_);
  for (Camera* device : devices_) device->PrepareForSuspend();
}

void CameraManager::ResumeFromSuspend() {
  {
    std::lock_guard guard(lock_);
    for (Camera* device : devices_) device->ResumeFromSuspend();
  }
  // Cleared last, when the devices have been told to resume.
  suspended_ = false;
}

// ---- Time base ----

void CameraManager::ResetTimeStamp() { ResetLibraryTime(); }
double CameraManager::TimeStamp() const { return LibraryTime(); }

// ---- What is there ----

bool CameraManager::IsTBarPresent() const {
  std::lock_guard guard(lock_);
  return std::any_of(devices_.begin(), devices_.end(),
                     [](const Camera* device) { return device->IsTBar(); });
}

bool CameraManager::IsSyncAuthorityPresent() const {
  std::lock_guard guard(lock_);
  return std::any_of(devices_.begin(), devices_.end(),
                     [](const Camera* device) { return device->IsSyncAuthority(); });
}

bool CameraManager::IsCameraRev21Preset() const {
  std::lock_guard guard(lock_);
  return std::any_of(devices_.begin(), devices_.end(), [](const Camera* device) {
    // Goes by the trait and not by a revision number, so any model that sets the hub timing
    // counts.
    return TraitsOf(device->Revision()).sets_hub_timing;
  });
}

bool CameraManager::IsFilterSwitchEnabled() const {
  return cVistrelStartupSettings::X().IsFilterSwitchEnabled();
}

// ---- Ethernet frame rates ----

void CameraManager::ReportEthernetRate(int key, int rate) {
  std::lock_guard guard(rate_lock_);
  // A repeated report under the same key replaces the earlier rate.
  ethernet_rates_[key] = rate;
  UpdateFastestEthernetRate();
}

void CameraManager::RemoveEthernetRate(int key) {
  std::lock_guard guard(rate_lock_);
  ethernet_rates_.erase(key);
  UpdateFastestEthernetRate();
}

void CameraManager::UpdateFastestEthernetRate() {
  // The caller must hold rate_lock_. The maximum is searched anew because a removal or a lower
  // report can reduce it: with 100 and 250, removing 250 leaves 100, and without entries it is 0.
  int fastest = 0;
  for (const auto& [key, rate] : ethernet_rates_) fastest = std::max(fastest, rate);
  fastest_ethernet_rate_ = fastest;
}

}  // namespace Vistrel
