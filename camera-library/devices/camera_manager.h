#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <string>
#include <unordered_map>
#include <vector>

#include "camera-library/core/toolkit/lock_item.h"
#include "camera-library/core/toolkit/singleton.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/input.h"
#include "camera-library/devices/sync_settings.h"

namespace Vistrel {

class Camera;
class CameraList;
class DeviceSnapshot;
class HardwareDeviceList;
class HubList;

// Is told about devices on whichever thread noticed, one call at a time. The calls may take lists
// and look devices up, but must not wait for another thread, scan, or shut the manager down.
class CameraManagerListener {
 public:
  virtual ~CameraManagerListener() = default;
  virtual void CameraConnected() {}
  virtual void CameraRemoved() {}
  virtual void SyncSettingsChanged() {}
  virtual void CameraInitialized() {}
  // Offers a device that the library has no class for; the manager adopts what is returned.
  virtual Camera* RequestUnknownDeviceImplementation(int /*revision*/) { return nullptr; }
};

// Owns every device of the process: finds them through the input managers, makes an object for
// each, numbers them, hands them out and shuts them down. Made on first use, which starts the
// search for devices.
//
// The threads of devices and inputs call the manager at any time, and a scan may come from several
// of them. So the lock, which covers the device list and every walk over it, is never held while a
// thread is being joined or the listener is called.
class CameraManager : public Singleton<CameraManager>, public cInputManagerListener {
 public:
  enum eNotifyType : int { kValueChanged = 0, kInitialized = 1, kStarted = 2 };

  CameraManager();
  // Devices that somebody still holds stay; they are the holder's then.
  ~CameraManager() override;

  // As the singleton's own, but the devices are shut down first, so that none of their threads asks
  // for a manager that is going.
  static void DestroyInstance();
  static void RefreshInstance();

  // ---- Devices ----
  // Makes a device object for every input that has none, and forgets disconnected devices. One scan
  // runs at a time.
  void ScanForCameras();
  // Adopts a device object; null is ignored.
  void AddCamera(Camera* device);
  // A free-standing device object of a hardware revision, to be freed with DeleteCamera; null for
  // revisions without a class. A virtual one is configured as if it had been initialised.
  static Camera* CameraFactory(int revision, bool is_virtual, int serial);
  // Ends the search for devices and every device, all of them at once, and returns when they are
  // disconnected. The device objects stay. For one thread at a time, and never for one that belongs
  // to a device, an input or this manager.
  void Shutdown();

  // Waits for a first device (5 s), then until all are initialised (15 s at most) and their number
  // has been stable for 2 s, or 17 s have passed. Returns at once when that is so already. Devices
  // that an earlier program has left behind are waited for like a first one.
  bool WaitForInitialization();
  bool AreCamerasInitialized() const;
  bool AreCamerasShutdown() const;

  // Lookups of initialised devices. The caller gets a reference, to be given back with
  // Camera::Release; null when there is none.
  Camera* GetCamera(int uid);
  Camera* GetCamera();
  Camera* GetCameraBySerial(int serial);
  Camera* GetHub(int uid);
  Camera* GetDevice(int uid);

  // Snapshots for CameraList, HubList and HardwareDeviceList; each also forgets disconnected
  // devices.
  void GetCameraList(CameraList& list);
  void GetHubList(HubList& list);
  void GetHardwareDeviceList(HardwareDeviceList& list);

  // One sentence for each device that was found but can't be opened: its name and the reason.
  std::vector<std::string> UnavailableDevices() const;

  // ---- Numbers of the cameras that take theirs from the manager ----
  void ProcessCameraIDs();
  void SuggestCameraIDOrder(const int* serials, int count);

  // ---- Events ----
  // Replaces the one listener.
  void RegisterListener(CameraManagerListener* listener);
  // Does nothing for any other than the registered one. No call into it is running any more
  // afterwards, unless it is the caller's own.
  void UnregisterListener(CameraManagerListener* listener);
  void DeviceConnected() override;
  void DeviceRemoved() override;
  void DeviceExpected() override;
  void DeviceInitialized(Camera* device);
  void DeviceDisconnected(Camera* /*device*/) {}
  void PrepareForSuspend();
  void ResumeFromSuspend();

  // ---- Time base: seconds of the library's clock ----
  void ResetTimeStamp();
  double TimeStamp() const;
  double TimeStampFrequency() const { return 1.0; }

  // ---- What is there ----
  bool IsTBarPresent() const;
  bool IsSyncAuthorityPresent() const;
  bool IsCameraRev21Preset() const;
  bool IsCameraRev15Enabled() const { return alternate_firmware_; }
  bool IsFilterSwitchEnabled() const;

  // ---- Synchronisation ----
  void GetSyncSettings(sSyncSettings& settings) const;
  // Calls `use` with the settings, which nobody changes or distributes meanwhile.
  void WithSyncSettings(const std::function<void(const sSyncSettings&)>& use) const;
  // Takes no lock, so that the threads which deliver frames may ask.
  eSyncMode SyncMode() const { return sync_mode_; }
  // Passes a device's refusal on as Vistrel::Error; the stored settings are the new ones all the
  // same.
  void ApplySyncSettings(const sSyncSettings& settings);
  // The same for a copy of the present settings after `change`, unless that returns false. Nobody
  // else's settings can come in between and be lost.
  void ChangeSyncSettings(const std::function<bool(sSyncSettings&)>& change);
  void UpdateRecordingBit(bool recording);
  void SoftwareTrigger();
  cSyncFeatures GetSyncFeatures() const;
  std::string SyncDeviceName() const;
  bool ShouldLockCameraExposures() const;
  bool ShouldForceCameraRateControls() const;
  bool ShouldApplySyncOnExposureChange() const { return true; }

  // The values that most of the running cameras have, or of all while none runs; 0 without cameras.
  int MajorityExposure() const;
  int MajorityFrameRate() const;
  // Hand the majority's value to the sync devices.
  void NotifySyncExposure(Camera* camera, int exposure);
  void NotifySyncFrameRate(Camera* camera, int rate, eNotifyType type);

  // ---- Frame rates of the running Ethernet cameras, keyed by UID ----
  void ReportEthernetRate(int key, int rate);
  void RemoveEthernetRate(int key);
  int EthernetFastestCameraRate() const { return fastest_ethernet_rate_; }

 protected:
  // What is searched for devices, in this order, as the start-up settings say. Asked once by every
  // manager; tests put input managers of their own in its place.
  using InputManagers = std::vector<InputManager*>;
  static InputManagers UsualInputManagers();
  static inline InputManagers (*find_input_managers_)() = UsualInputManagers;

 private:
  // Device objects for one device, by the type that its input manager gives it. Empty for types
  // without a class.
  std::vector<Camera*> CreateDevices(int device_type, cInputBase* input, const char* default_name);
  bool HasDeviceAt(const std::string& path) const;
  int DeviceCount() const;
  std::chrono::milliseconds TimeSinceArrival() const;
  bool IsDeviceExpected() const;
  // The first device that is accepted, with a reference for the caller. Null when there is none or
  // it isn't initialised.
  Camera* Find(const std::function<bool(const Camera&)>& accept) const;

  void TakeSnapshot(DeviceSnapshot& list, bool (*accept)(const Camera&));
  void RetireDisconnected();
  void ReaperProc(ThreadInfo& thread);
  std::vector<Camera*> TakeDeletable();

  void DistributeSyncSettings(const sSyncSettings& previous);
  void UpdateFastestEthernetRate();

  template <typename Notify>
  void ToListener(Notify&& notify) {
    std::lock_guard guard(listener_lock_);
    if (listener_ != nullptr) notify(*listener_);
  }

  // The scan lock is taken first, the others in this order.
  LockItem scan_lock_;
  InputManagers input_managers_;  // not owned; changed under this lock and `lock_`

  LockItem listener_lock_;
  CameraManagerListener* listener_ = nullptr;

  mutable LockItem lock_;
  std::vector<Camera*> devices_;                        // in the order they were added
  std::chrono::steady_clock::time_point last_arrival_;  // of one of them
  std::chrono::steady_clock::time_point last_call_;     // of one that isn't connected yet
  std::vector<Camera*> retired_;      // disconnected ones that are off the list and not yet deleted
  std::vector<int> suggested_order_;  // serial numbers
  sSyncSettings sync_settings_;
  std::atomic<eSyncMode> sync_mode_{eSyncMode::kDefault};  // as in the settings

  LockItem rate_lock_;
  std::unordered_map<int, int> ethernet_rates_;  // frames per second by UID
  std::atomic<int> fastest_ethernet_rate_{0};

  std::atomic<bool> suspended_{false};
  bool alternate_firmware_ = false;
  ThreadInfo reaper_;
};

}  // namespace Vistrel
