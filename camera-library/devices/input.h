#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/core/toolkit/lock_item.h"
#include "camera-library/devices/usb/usb_ids.h"

namespace Vistrel {
class Frame;
}

// What a device object needs to know when no device answers its questions.
struct cVirtualConfigurationData {
  std::string name;
  int width = 0;   // pixels
  int height = 0;  // pixels
  int frameRate = 0;
  int revision = 0;
  int serial = 0;
  int cameraID = 0;  // 0: none
};

// The receiving side of an input. Every operation runs on the input's own thread.
class cInputListener {
 public:
  virtual ~cInputListener() = default;
  virtual void IncomingData(Bytes /*data*/) {}  // a block of frame data
  // Whether the next block had better wait where it is.
  virtual bool ShouldDataWait() { return false; }
  virtual void IncomingComm(Bytes /*data*/) {}  // a reply to a command
  // A frame that the input built itself.
  virtual void IncomingFrame(const Vistrel::Frame& /*frame*/) {}
  virtual void IncomingDebugMsg(std::string_view /*text*/) {}
  virtual void IncomingDisconnect() {}  // the device is gone
  virtual void CommandsArrived() {}     // the device has got everything that was written
  virtual void SendVirtualConfigurationData(const cVirtualConfigurationData& /*data*/) {}
  virtual void IncomingXACTError() {}  // the host controller failed a transaction
  virtual void IncomingTelemetryFanSpeed(float /*speed*/) {}
  virtual void IncomingTelemetryCameraTemp(float /*celsius*/) {}
  virtual void IncomingTelemetryMasterMAC(std::string_view /*mac*/, bool /*master*/) {}
};

// The USB hub that a device is plugged into.
struct cParentDevice {
  Vistrel::UsbID id;   // 0 when there is none
  std::string serial;  // empty when it can't be read
};

// One connection to one physical device: it writes what the device object sends, and hands
// everything that the device returns to its listener.
//
// Some managers share their inputs with the device objects that use them; the others keep them for
// good.
class cInputBase : public std::enable_shared_from_this<cInputBase> {
 public:
  virtual ~cInputBase() = default;

  // Binds the device object; null unbinds it. Returns only when no call into the previous listener
  // is running any more, unless that call is the caller's own.
  void SetListener(cInputListener* listener) {
    std::lock_guard guard(listener_lock_);
    listener_ = listener;
  }
  cInputListener* Listener() const {
    std::lock_guard guard(listener_lock_);
    return listener_;
  }

  virtual void Open() {}
  // Stops the input's threads; nothing reaches the listener afterwards.
  virtual void Close() {}
  // Queues or writes a command; returns the number of bytes taken.
  virtual int Write(Bytes data) { return static_cast<int>(data.size()); }
  // Sends at once, past any queue.
  virtual int WriteDirect(Bytes data) { return static_cast<int>(data.size()); }
  // Whether the device may not have got all of that yet; the listener is told when it has.
  virtual bool HasCommandsOnTheWay() { return false; }
  virtual bool IsDisconnected() const = 0;
  // For the listener, while it is given data: when that reached this computer, in the library's
  // time. Nothing where the transport doesn't tell.
  virtual std::optional<double> ArrivalTime() { return std::nullopt; }
  // Whether data has reached this computer that the listener hasn't been given yet, or that the
  // receiver of a bar's imager 1 or 2 hasn't. For any thread.
  virtual bool HasWaitingData(int /*imager*/) { return false; }
  virtual void StopReading() {}
  virtual void StartReading() {}
  virtual void SetOpenOption(bool /*option*/) {}
  virtual void StartDataReaders(bool /*large*/) {}
  virtual int ConnectionType() const { return 0; }  // InputManager::ConnectionTypes
  virtual std::string DevicePath() const { return {}; }
  virtual void Suspend() {}
  virtual void Resume() {}
  virtual int DeviceRevision() const { return 0; }
  virtual int DeviceSubModel() const { return 0; }
  virtual bool DeviceFlag() const { return false; }
  // Two characters, then the serial number in decimal.
  virtual std::string DeviceSerialText() const { return {}; }
  virtual int DeviceAddressInfo() const { return 0; }
  virtual cParentDevice ParentDevice() const { return {}; }
  // Who gets the blocks of a camera bar's imager 1 or 2 in place of the listener. Like SetListener
  // it waits for a running call.
  virtual void SetImagerReceiver(int /*imager*/, cInputListener* /*receiver*/) {}

 protected:
  // Calls `deliver` with the listener, if there is one, and keeps it bound meanwhile.
  template <typename Deliver>
  void ToListener(Deliver&& deliver) {
    std::lock_guard guard(listener_lock_);
    if (listener_ != nullptr) deliver(*listener_);
  }

  mutable LockItem listener_lock_;

 private:
  cInputListener* listener_ = nullptr;
};

// Device objects outlive the input managers, at the end of the program too. So a manager that
// doesn't share its inputs leaves here every one that was ever theirs, when it ends.
void KeepForGood(std::unique_ptr<cInputBase> input);

// Is told when a scan for devices is worth while.
class cInputManagerListener {
 public:
  virtual ~cInputManagerListener() = default;
  virtual void DeviceConnected() {}
  virtual void DeviceRemoved() {}
  virtual void DeviceExpected() {}  // no scan yet: one is there that will be connected in seconds
};

// What a manager tells of an input before a device object exists for it.
struct cInputObject {
  int deviceType = 0;  // Vistrel::CameraManager chooses the device class by it
};

// Finds the devices of one transport. The inputs belong to their manager.
class InputManager {
 public:
  enum ConnectionTypes : int { kNone = 0, kUSB = 1, kEthernet = 4 };

  virtual ~InputManager() = default;

  virtual void Enumerate() {}
  // Null when the index is out of range or the input is bound already.
  virtual cInputBase* GetInput(int /*index*/) { return nullptr; }
  virtual int GetInputCount() { return 0; }
  virtual void GetInputInfo(int /*index*/, cInputObject& /*info*/) {}
  virtual const char* DefaultDeviceName() const { return "Input Manager Base Device"; }
  // One sentence for each device that was found but can't be opened.
  virtual std::vector<std::string> UnavailableDevices() const { return {}; }

  // Binds the listener; null unbinds it, and returns only when no call into it is running any more.
  void Attach(cInputManagerListener* listener) {
    std::lock_guard guard(listener_lock_);
    listener_ = listener;
  }

 protected:
  template <typename Notify>
  void ToListener(Notify&& notify) {
    std::lock_guard guard(listener_lock_);
    if (listener_ != nullptr) notify(*listener_);
  }

 private:
  LockItem listener_lock_;
  cInputManagerListener* listener_ = nullptr;
};
