#pragma once

#include <array>
#include <string>

#include "camera-library/core/frames/camera_state.h"

namespace Vistrel {

// What a device was at the moment of the snapshot. The camera manager finds the device again by its
// UID.
class CameraEntry {
 public:
  const char* Name() const { return name_.c_str(); }
  int UID() const { return uid_; }
  int Serial() const { return serial_; }
  int Revision() const { return revision_; }
  eCameraState State() const { return state_; }

 private:
  friend class CameraManager;

  std::string name_;
  int uid_ = 0;
  int serial_ = 0;
  int revision_ = 0;
  eCameraState state_ = eCameraState::kUninitialized;
};

// A snapshot of up to 64 devices. It never changes, while the devices themselves may change or
// disappear.
class DeviceSnapshot {
 public:
  static constexpr int kMaxEntries = 64;

  int Count() const { return count_; }
  // The first entry when the index is out of range.
  const CameraEntry& operator[](int index) const {
    return entries_[index >= 0 && index < count_ ? index : 0];
  }

 private:
  friend class CameraManager;

  int count_ = 0;
  std::array<CameraEntry, kMaxEntries> entries_;
};

// The cameras, without hubs.
class CameraList : public DeviceSnapshot {
 public:
  CameraList() { Refresh(); }
  void Refresh();
};

// The synchronisation hubs.
class HubList : public DeviceSnapshot {
 public:
  HubList();
};

// Every device that is no camera.
class HardwareDeviceList : public DeviceSnapshot {
 public:
  HardwareDeviceList();
};

}  // namespace Vistrel
