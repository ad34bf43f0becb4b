#pragma once

#include "camera-library/devices/testing/fake_devices.h"

// A synchronisation device with the features that it is given; at first all but the glasses'.
class FakeSyncDevice : public FakeDevice {
 public:
  // The camera manager owns it.
  static FakeSyncDevice& Connect() {
    auto* const device = new FakeSyncDevice;
    Vistrel::CameraManager::X().AddCamera(device);
    return *device;
  }

  Vistrel::cSyncFeatures SyncFeatures() const override { return features; }

  Vistrel::cSyncFeatures features;

 private:
  FakeSyncDevice() : FakeDevice(1, kSyncDevice) {
    features.customSync = features.recordTriggering = features.inputMonitor = true;
    features.inputMultiplier = features.wiredSync = true;
    features.outputCount = 2;
    features.inputSources.fill(true);
    features.inputTriggers.fill(true);
    features.outputPulses.fill(true);
  }
};
