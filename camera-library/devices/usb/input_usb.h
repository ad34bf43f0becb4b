#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "camera-library/core/toolkit/singleton.h"
#include "camera-library/devices/input.h"
#include "camera-library/devices/usb/usb_camera_manager.h"

// The connection to one USB device. Blocks of all its pipes reach the device objects one at a time.
class cInputUSB : public cInputBase, public cUSBListener {
 public:
  explicit cInputUSB(const Vistrel::CameraManagerCamera& device);

  int DeviceNumber() const { return device_.Number(); }
  // It was closed or has lost its device, and is of no use any more.
  bool HasEnded() const { return ended_; }

  void Open() override;
  void Close() override;
  int Write(Bytes data) override;
  // The device object hears of a loss through IncomingDisconnect.
  bool IsDisconnected() const override { return false; }
  bool HasWaitingData(int imager) override { return device_.Pipes().HasWaitingData(imager); }
  void StopReading() override;
  void StartReading() override;
  // True: Open leaves the data pipes to StartDataReaders.
  void SetOpenOption(bool option) override { defer_data_readers_ = option; }
  void StartDataReaders(bool large) override;
  int ConnectionType() const override { return InputManager::kUSB; }
  std::string DevicePath() const override { return device_.Path(); }
  cParentDevice ParentDevice() const override { return device_.Parent(); }
  void SetImagerReceiver(int imager, cInputListener* receiver) override;

  void IncomingData(int pipe, Bytes data) override;
  bool ShouldDataWait(int pipe) override;
  void Disconnect() override;
  void XACTError() override;

 private:
  // Whoever gets the blocks of this pipe.
  template <typename Deliver>
  void ToReceiver(int pipe, Deliver&& deliver);

  Vistrel::CameraManagerCamera device_;
  std::atomic<bool> ended_{false};
  std::atomic<bool> defer_data_readers_{false};
  std::array<cInputListener*, 2> receivers_{};  // of imagers 1 and 2; under the listener's lock
};

// Makes an input for each of our USB devices, from the first Enumerate on. A device whose input has
// ended gets a new one with the next Enumerate, and so another try.
//
// The listener is called on the thread of the hot-plug notices. Destroying the manager waits for a
// running call.
class InputManagerUSB : public InputManager,
                        public Vistrel::Singleton<InputManagerUSB>,
                        private cInputManagerListener {
 public:
  ~InputManagerUSB() override;

  void Enumerate() override;
  // Also null for an input that has ended.
  cInputBase* GetInput(int index) override;
  int GetInputCount() override;
  void GetInputInfo(int index, cInputObject& info) override;
  const char* DefaultDeviceName() const override { return "USB Device"; }
  std::vector<std::string> UnavailableDevices() const override;

 private:
  void DeviceConnected() override;
  void DeviceRemoved() override;
  cInputUSB* InputAt(int index);

  std::atomic<Vistrel::cUSBCameraManager*> devices_{nullptr};
  std::mutex input_mutex_;
  std::vector<std::unique_ptr<cInputUSB>> inputs_;  // in order of creation; never shrinks
};
