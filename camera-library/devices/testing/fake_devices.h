/*
 * Stands in for cameras, hubs and their connections so that the camera manager can be tested
 * without hardware. AddDevice hands a FakeDevice straight to the manager, and the device records
 * calls that it gets. The other way starts at the connection: a FakeInputManager is made before
 * the camera manager, Connect adds a FakeConnection and announces it, and GetInput hands it out.
 * Lose ends it from the connection's own thread, which tells first the connection's listener and
 * then the input manager's.
 */
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/core/toolkit/queue.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/input.h"
#include "camera-library/devices/sync_settings.h"

// What a FakeDevice claims to be.
struct Traits {
  bool camera = true;
  bool hub = false;
  bool bar = false;
  bool sync_authority = false;
  bool ethernet = false;  // else USB; an Ethernet camera takes its number from the manager
};

constexpr Traits kEthernetCamera{.ethernet = true};
constexpr Traits kHub{.camera = false, .hub = true, .sync_authority = true};
constexpr Traits kSyncDevice{.camera = false, .sync_authority = true, .ethernet = true};
constexpr Traits kBar{.camera = true, .bar = true, .sync_authority = true};

// A device object of any kind that keeps what the camera manager tells it.
class FakeDevice : public Vistrel::Camera {
 public:
  explicit FakeDevice(int serial, const Traits& traits = {},
                      eCameraState state = eCameraState::kInitialized)
      : traits_(traits) {
    serial_ = serial;
    SetName("Fake " + std::to_string(serial));
    SetState(state);
  }
  // Called here and not later because the overrides and the recorded lists still exist at this
  // point.
  ~FakeDevice() override { StopActivity(); }

  using Camera::PostPoolFrame;
  using Camera::SetState;
  using Camera::TakeFreeFrame;

  bool IsCamera() const override { return traits_.camera; }
  bool IsHub() const override { return traits_.hub; }
  bool IsTBar() const override { return traits_.bar; }
  bool IsSyncAuthority() const override { return traits_.sync_authority; }
  bool IsEthernet() const override { return traits_.ethernet; }
  bool IsUSB() const override { return !traits_.ethernet; }
  bool IsCameraIDAssigned() const override { return traits_.ethernet && traits_.camera; }
  void SetCameraID(int id) override { number = id; }
  bool IsFrameRateInitialized() const override { return frame_rate_initialized; }
  Vistrel::cSyncFeatures SyncFeatures() const override {
    Vistrel::cSyncFeatures features;
    // Carries the serial number, so that a test can tell whose features it was given.
    features.outputCount = Serial();
    return features;
  }

  void Internal_PreviewSyncSettings(Vistrel::sSyncSettings& settings,
                                    const Vistrel::sSyncSettings& previous) override {
    // Recorded before the preview function runs, so the list has the settings as they came and not
    // as that function changed them.
    previewed.emplace_back(settings, previous);
    if (preview) preview(settings);
  }
  void Internal_ApplySyncSettings(const Vistrel::sSyncSettings& settings,
                                  const Vistrel::sSyncSettings& previous) override {
    // A refusal leaves `applied` as it was.
    if (!refusal.empty()) throw Vistrel::Error(refusal);
    applied.emplace_back(settings, previous);
  }
  void Internal_SoftwareTrigger(const Vistrel::sSyncSettings&) override { ++triggers; }
  void Internal_ApplicationRecordingState(bool on) override { recording_states.push_back(on); }
  void Internal_Shutdown() override {
    if (before_shutdown) before_shutdown();
    Camera::Internal_Shutdown();
  }

  // Expires when the object is deleted.
  std::weak_ptr<int> Life() const { return life_; }

  using Settings = std::pair<Vistrel::sSyncSettings, Vistrel::sSyncSettings>;  // new and previous
  std::vector<Settings> previewed, applied;
  std::vector<bool> recording_states;
  int triggers = 0;
  std::string refusal;  // what it throws in place of applying settings
  std::function<void(Vistrel::sSyncSettings&)> preview;
  std::function<void()> before_shutdown;
  std::atomic<int> number{0};
  std::atomic<bool> frame_rate_initialized{true};

 private:
  const Traits traits_;
  const std::shared_ptr<int> life_ = std::make_shared<int>();
};

// An Ethernet connection without a network. Like the real one it has a thread of its own, which
// tells of the loss and which Close waits for.
class FakeConnection : public cInputBase {
 public:
  FakeConnection(int serial, int device_type, std::function<void()> gone)
      : device_type(device_type), serial_(serial), gone_(std::move(gone)) {
    path = "Device://fake/" + std::to_string(serial);
  }
  ~FakeConnection() override { Close(); }

  void Open() override {
    opened = true;
    thread_.StartThread([this](ThreadInfo& thread) {
      // Close compares against this to notice a call from this very thread.
      own_thread_ = std::this_thread::get_id();
      while (!thread.StopRequested() && !lost_) wake_.Wait();
      // Woken by Close and not by Lose: the thread ends without telling anybody.
      if (!lost_) return;
      ToListener([](cInputListener& listener) { listener.IncomingDisconnect(); });
      gone_();
    });
  }
  void Close() override {
    // Close waits for the thread, so a call from the thread itself would be a wait for itself. The
    // flag lets a test see that it happened.
    if (own_thread_ == std::this_thread::get_id()) closed_by_own_thread = true;
    // The request has to precede the wake-up: woken first, the loop could find no reason to end
    // and wait again.
    thread_.RequestStop();
    wake_.Wake();
    thread_.StopThread();
  }
  bool IsDisconnected() const override { return false; }
  int ConnectionType() const override { return InputManager::kEthernet; }
  std::string DevicePath() const override { return path; }
  std::string DeviceSerialText() const override { return "HM" + std::to_string(serial_); }
  int DeviceRevision() const override { return 11; }
  void Suspend() override { ++suspended; }
  void Resume() override { --suspended; }

  void Lose() {
    // The same order as in Close, because the loop checks the flag once it wakes.
    lost_ = true;
    wake_.Wake();
  }

  const int device_type;
  std::string path;
  std::atomic<bool> opened{false};
  std::atomic<bool> closed_by_own_thread{false};
  std::atomic<int> suspended{0};

 private:
  const int serial_;
  const std::function<void()> gone_;
  std::atomic<bool> lost_{false};
  std::atomic<std::thread::id> own_thread_{};
  Queue<int*> wake_;
  // Last, so that it is destroyed before the members that its function uses.
  ThreadInfo thread_;
};

// Finds the connections that a test makes. There is one at a time, and every camera manager that is
// made meanwhile searches it and nothing else.
class FakeInputManager : public InputManager {
 public:
  static constexpr int kEthernetCameraType = 8;

  FakeInputManager() {
    current_ = this;
    // The function captures nothing and reads current_ at each call, which is why there can be one
    // such manager at a time.
    Hook::find_input_managers_ = [] { return std::vector<InputManager*>{current_}; };
  }
  ~FakeInputManager() override { Hook::find_input_managers_ = Hook::UsualInputManagers; }

  // What the device's appearance does, on the caller's thread in place of a discovery thread.
  FakeConnection& Connect(int serial, int device_type = kEthernetCameraType,
                          const std::string& path = {}) {
    auto connection = std::make_unique<FakeConnection>(serial, device_type, [this] {
      ToListener([](cInputManagerListener& listener) { listener.DeviceRemoved(); });
    });
    // Taken before the move. It stays valid as the vector grows, because only the pointers move.
    FakeConnection& added = *connection;
    if (!path.empty()) added.path = path;
    {
      // Released before the listeners are told, since they may call back into GetInput or
      // GetInputCount, which lock it again.
      std::lock_guard guard(mutex_);
      connections_.push_back(std::move(connection));
    }
    ToListener([](cInputManagerListener& listener) { listener.DeviceConnected(); });
    return added;
  }

  cInputBase* GetInput(int index) override {
    FakeConnection& connection = At(index);
    // A connection is handed out only while nobody listens to it and it hasn't been opened.
    // Nothing here resets `opened`, so a closed or lost one isn't offered again; it stays in the
    // list, and the other indices don't shift.
    return connection.opened || connection.Listener() != nullptr ? nullptr : &connection;
  }
  int GetInputCount() override {
    std::lock_guard guard(mutex_);
    return static_cast<int>(connections_.size());
  }
  void GetInputInfo(int index, cInputObject& info) override {
    info.deviceType = At(index).device_type;
  }
  const char* DefaultDeviceName() const override { return "Fake Device"; }

 private:
  // Derives from CameraManager to make two of its members reachable from here.
  struct Hook : Vistrel::CameraManager {
    using CameraManager::find_input_managers_;
    using CameraManager::UsualInputManagers;
  };

  FakeConnection& At(int index) {
    std::lock_guard guard(mutex_);
    return *connections_[static_cast<std::size_t>(index)];
  }

  static inline FakeInputManager* current_ = nullptr;
  std::mutex mutex_;
  std::vector<std::unique_ptr<FakeConnection>> connections_;
};

// Adds a device of the test's own to the camera manager, which owns it from then on.
inline FakeDevice& AddDevice(int serial, const Traits& traits = {},
                             eCameraState state = eCameraState::kInitialized) {
  // The reference is good until the manager deletes the device; Life() tells when that happens.
  auto* device = new FakeDevice(serial, traits, state);
  Vistrel::CameraManager::X().AddCamera(device);
  return *device;
}
