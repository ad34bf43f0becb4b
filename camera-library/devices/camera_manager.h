#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "camera-library/core/lock_item.h"
#include "camera-library/core/singleton.h"
#include "camera-library/devices/input.h"
#include "camera-library/devices/sync_settings.h"

namespace Vistrel {

class Camera;
class CameraEntry;
class CameraList;
class HardwareDeviceList;
class HubList;

// Is told about devices on whichever thread noticed; the manager holds no lock then.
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
// The lock covers the device list and every walk over it. It is never held while a thread is being
// joined.
class CameraManager : public Singleton<CameraManager>, public cInputManagerListener {
 public:
  enum eNotifyType : int { kValueChanged = 0, kInitialized = 1 };

  CameraManager();
  ~CameraManager() override;

  // ---- Devices ----
  void ScanForCameras();
  // Adopts a device object; null is ignored.
  void AddCamera(Camera* device);
  // A free-standing device object of a hardware revision, to be freed with DeleteCamera; null for
  // revisions without a class. A virtual one is configured as if it had been initialised.
  static Camera* CameraFactory(int revision, bool is_virtual, int serial);
  // Ends every device, all of them at once, and returns when they are disconnected.
  void Shutdown();

  // Waits for a first device (5 s), then until all are initialised (15 s at most) and their number
  // has been stable for 2 s. Returns at once when all are initialised already.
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

  // ---- Numbers of the cameras that take theirs from the manager ----
  void ProcessCameraIDs();
  void SuggestCameraIDOrder(const int* serials, int count);

  // ---- Events ----
  void RegisterListener(CameraManagerListener* listener);
  void UnregisterListener(CameraManagerListener* listener);
  void DeviceConnected() override;
  void DeviceRemoved() override;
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
  eSyncMode SyncMode() const;
  // Passes a device's refusal on as Vistrel::Error; the stored settings are the new ones all the
  // same.
  void ApplySyncSettings(const sSyncSettings& settings);
  void UpdateRecordingBit(bool recording);
  void SoftwareTrigger();
  cSyncFeatures GetSyncFeatures() const;
  std::string SyncDeviceName() const;
  bool ShouldLockCameraExposures() const;
  bool ShouldForceCameraRateControls() const;
  bool ShouldApplySyncOnExposureChange() const { return true; }

  // The values that most cameras have; 0 without cameras.
  int MajorityExposure() const;
  int MajorityFrameRate() const;
  // Hand the majority's value to the sync devices.
  void NotifySyncExposure(Camera* camera, int exposure);
  void NotifySyncFrameRate(Camera* camera, int rate, eNotifyType type);

  // ---- Frame rates of the Ethernet devices, keyed by serial number ----
  void ReportEthernetRate(int key, int rate);
  void RemoveEthernetRate(int key);
  int EthernetFastestCameraRate() const { return fastest_ethernet_rate_; }

 private:
  std::vector<InputManager*> input_managers_;  // not owned
  std::vector<Camera*> devices_;               // in the order they were added
  sSyncSettings sync_settings_;
  mutable LockItem lock_;
  std::atomic<CameraManagerListener*> listener_{nullptr};
  std::atomic<bool> suspended_{false};
  bool alternate_firmware_ = false;
  std::vector<int> suggested_order_;  // serial numbers
  std::atomic<int> fastest_ethernet_rate_{0};
};

// Frees a device object; null is ignored.
void DeleteCamera(Camera* camera);

}  // namespace Vistrel
