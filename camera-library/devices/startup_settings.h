#pragma once

#include <atomic>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/core/toolkit/singleton.h"

// What the camera library needs to know before it looks for devices. A host changes it before it
// first touches the camera manager, which reads the first three settings only once.
class cVistrelStartupSettings : public Vistrel::Singleton<cVistrelStartupSettings> {
 public:
  // Present in the working directory, this file selects the alternate firmware.
  static constexpr const char* kMerlinR2File = "camerarev15.bit";

  void EnableMerlinR2() { merlin_r2_ = true; }
  // Also looks for the file, and stays set once it was there.
  bool IsEnabledMerlinR2();

  void EnableEthernetDevices(bool on) { ethernet_devices_ = on; }
  bool IsEthernetDevicesEnabled() const { return ethernet_devices_; }
  void EnableUSBDevices(bool on) { usb_devices_ = on; }
  bool IsUSBDevicesEnabled() const { return usb_devices_; }

  // For work on the devices themselves: cameras don't hibernate. It can't be cleared again.
  void EnableDevelopment() { development_ = true; }
  bool IsDevelopmentEnabled() const { return development_; }
  void SetEnableFilterSwitch(bool on) { filter_switch_ = on; }
  bool IsFilterSwitchEnabled() const { return filter_switch_; }

 private:
  std::atomic<bool> merlin_r2_{false};
  std::atomic<bool> ethernet_devices_{true};
  std::atomic<bool> usb_devices_{true};
  std::atomic<bool> development_{false};
  std::atomic<bool> filter_switch_{true};
};

// Tells a host that it has loaded the right library: always 42.
int fnVistrel();

// CRC-8 with polynomial 0x85, starting at 0.
std::uint8_t CRC8(Bytes data);
