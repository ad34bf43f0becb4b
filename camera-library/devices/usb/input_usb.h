#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "camera-library/core/toolkit/singleton.h"
#include "camera-library/devices/input.h"
#include "camera-library/devices/usb/usb_camera_manager.h"
#include "camera-library/devices/usb/usb_layer.h"
#include "camera-library/devices/usb/usb_reader.h"

// The connection to one USB device. It is opened once: whoever tries the device again makes another
// one. The input manager has one for each device that is plugged in, and the device objects that
// use it keep it beyond that.
//
// Blocks of all pipes reach the device objects one at a time. They may write then, but must do
// nothing else here.
class cInputUSB : public cInputBase, private cUSBListener {
 public:
  enum class State {  // each may follow those above it
    kFree,            // nobody has opened it yet
    kOpen,
    kFailed,  // or closed; the device is still there and may be tried again
    kGone,    // unplugged
  };

  explicit cInputUSB(const Vistrel::UsbDevice& device);
  ~cInputUSB() override { Close(); }

  State GetState() const { return state_; }
  // Why it couldn't be opened, as a sentence for the user; else empty.
  std::string Problem() const;
  // Of a failed one: whether another connection to its device can be opened now. The problem is the
  // present one afterwards.
  bool IsWorthAnotherTry(const Vistrel::UsbDevice& device);
  void Unplug();

  void Open() override;
  // Lets go of libusb, too.
  void Close() override { End(State::kFailed); }
  // The number of bytes written: all, or 0. The device object hears of a failure on the reply
  // pipe's thread, since a writer may hold locks that the readers need.
  int Write(Bytes data) override;
  // The device object hears of a loss through IncomingDisconnect.
  bool IsDisconnected() const override { return false; }
  bool HasWaitingData(int imager) override;
  // These two concern the data pipe alone.
  void StopReading() override;
  void StartReading() override;
  // True: Open leaves the data pipes to StartDataReaders.
  void SetOpenOption(bool option) override { defer_data_readers_ = option; }
  void StartDataReaders(bool large) override;
  int ConnectionType() const override { return InputManager::kUSB; }
  std::string DevicePath() const override { return path_; }
  cParentDevice ParentDevice() const override;
  void SetImagerReceiver(int imager, cInputListener* receiver) override;

 private:
  // Addresses; 0 where the device has no such pipe.
  struct Endpoints {
    int writer = 0;
    int reply = 0;
    int data = 0;
    std::array<int, 2> extra{};  // the further imagers of a bar
  };
  static Endpoints AssignEndpoints(const std::vector<int>& all);

  void IncomingData(int pipe, Bytes data) override;
  bool ShouldDataWait(int pipe) override;
  void Disconnect() override;
  void XACTError() override;
  // Whoever gets the blocks of this pipe.
  template <typename Deliver>
  void ToReceiver(int pipe, Deliver&& deliver);

  // False when it isn't open afterwards.
  bool OpenPipes(bool defer_data_readers);
  std::optional<Vistrel::UsbFailure> StartReadersLocked(bool defer_data_readers);
  std::optional<Vistrel::UsbFailure> StartDataReadersLocked();
  void Advance(State state);
  void End(State state);
  void EndLocked(State state);

  const std::string path_;
  std::atomic<State> state_{State::kFree};
  std::atomic<bool> defer_data_readers_{false};
  std::array<cInputListener*, 2> receivers_{};  // of imagers 1 and 2; under the listener's lock

  mutable std::mutex problem_mutex_;
  std::string problem_;

  mutable std::mutex control_mutex_;  // one opening, starting or stopping at a time; taken first
  std::optional<Vistrel::UsbDevice> device_;  // until the end
  std::size_t largest_data_block_ = 0;  // bytes; settled by the first start of the data readers
  Endpoints endpoints_;                 // settled before the first block arrives

  std::mutex write_mutex_;  // held while the handle is written to
  Vistrel::UsbHandle handle_;
  Vistrel::CameraUSBIOReader reply_reader_;
  Vistrel::CameraUSBIOReader data_reader_;
  std::array<Vistrel::CameraUSBIOReader, 2> extra_readers_;
};

// Has an input for each of our USB devices that is plugged in, from the first Enumerate on. A
// device whose input has failed gets a new one with the next Enumerate, if it can be opened by
// then.
//
// The listener is called on the thread of the hot-plug notices. Destroying the manager waits for a
// running call.
class InputManagerUSB : public InputManager,
                        public Vistrel::Singleton<InputManagerUSB>,
                        private cInputManagerListener {
 public:
  ~InputManagerUSB() override;

  void Enumerate() override;
  // Also null for an input that has been opened or has ended. Only device objects may keep it
  // beyond the next Enumerate.
  cInputBase* GetInput(int index) override;
  int GetInputCount() override;
  void GetInputInfo(int index, cInputObject& info) override;
  const char* DefaultDeviceName() const override { return "USB Device"; }
  std::vector<std::string> UnavailableDevices() const override;

 private:
  struct PluggedIn {
    Vistrel::UsbDevice device;
    std::shared_ptr<cInputUSB> input;
  };

  void DeviceConnected() override;
  void DeviceRemoved() override;
  std::vector<PluggedIn> CopyInputs() const;
  std::shared_ptr<cInputUSB> InputAt(int index) const;

  std::atomic<Vistrel::cUSBCameraManager*> devices_{nullptr};
  mutable std::mutex input_mutex_;  // held for a moment only
  std::vector<PluggedIn> inputs_;   // in order of discovery; only Enumerate changes it
};
