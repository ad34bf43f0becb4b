/*
 * Lets tests run the real capture without hardware, network or main window. MarkerDevice turns
 * points into datagrams for a camera of the library, and from there frames take their usual way
 * through the listener until they come back to CaptureTest as frame groups. CaptureTest is
 * document and host at once: it holds the cameras and takes, and notes what the program wants to
 * show or post. Frame groups may arrive on another thread, so tests wait for them by a counter.
 */
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/ethernet/wire.h"
#include "camera-library/devices/startup_settings.h"
#include "camera-library/devices/testing/eventually.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/cameras/camera_array.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

// An Ethernet camera without a network: the camera manager has it, and it gets the datagrams that
// its device would send.
class MarkerDevice {
 public:
  struct Point {
    float x;
    float y;
  };

  // The manager must have the camera before anybody can bind to it by UID.
  explicit MarkerDevice(int serial)
      : camera_(Vistrel::CameraManager::CameraFactory(11, true, serial)) {
    Vistrel::CameraManager::X().AddCamera(camera_);
  }

  Vistrel::Camera& GetCamera() { return *camera_; }

  void Deliver(int32_t frame_id, std::span<const Point> points) {
    Deliver(*camera_, frame_id, points);
  }
  // Builds the whole frame as one datagram: a header, then 20 bytes per point, with x at 0, y at
  // 4, roundness at 8 and area at 12; the rest stays zero. The second of two points thus begins 20
  // bytes after the header. Without points only the header goes out, which is a frame in which
  // nothing is seen. This form also serves cameras that don't belong to a MarkerDevice.
  static void Deliver(Vistrel::Camera& camera, int32_t frame_id, std::span<const Point> points) {
    constexpr size_t kRecordSize = 20;
    std::vector<uint8_t> datagram(wire::kFragmentHeaderSize + points.size() * kRecordSize);
    WriteLittle(std::span(datagram), 0, uint16_t{wire::kObjectFrame});
    // The first fragment is the last one too, so the camera has no more to wait for.
    WriteLittle(std::span(datagram), wire::kFragmentWordOffset, uint16_t{wire::kLastFragment});
    WriteLittle(std::span(datagram), wire::kFrameIDOffset, frame_id);
    for (size_t i = 0; i < points.size(); ++i) {
      const auto record =
          std::span(datagram).subspan(wire::kFragmentHeaderSize + i * kRecordSize, kRecordSize);
      WriteLittle(record, 0, points[i].x);
      WriteLittle(record, 4, points[i].y);
      WriteLittle(record, 8, 1.0F);                // roundness
      WriteLittle(record, 12, int32_t{12 * 255});  // area
    }
    camera.IncomingData(datagram);
    // As the input's thread does, when whoever takes the frames was held up.
    while (camera.ShouldDataWait()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

 private:
  Vistrel::Camera* const camera_;  // the camera manager's
};

// A document and a host that know no more than the capture needs of them.
class CaptureTest : public testing::Test, public DocumentAccess, public Host {
 protected:
  CaptureTest() {
    // Keeps cached files of the code under test inside the test's own folder. This must be set
    // before anything asks for the cache.
    setenv("XDG_CACHE_HOME", folder_.path().c_str(), 1);
    std::filesystem::create_directory(folder_ / "project");
    cVistrelStartupSettings::X().EnableEthernetDevices(false);  // no search on the real network
    cVistrelStartupSettings::X().EnableUSBDevices(false);
    // Done in the constructor, so that constructors of derived fixtures can already add and start
    // cameras.
    SetCurrentDocument(this);
    SetHost(this);
  }
  // Nothing may reach a test any more that is being destroyed.
  void TearDown() override {
    // The order matters: the take ends while its cameras and the document still exist, then the
    // cameras stop, leave the listener and give back their devices. The document goes last,
    // because the earlier steps may still ask for it.
    SetRecordingState(false);
    StartStopAllCameras(false);
    CCameraFrameListener::Get().RemoveAllCameras();
    for (const auto& camera : known_.GetAll()) {
      if (auto* const bound = dynamic_cast<CLumoraCam*>(camera.get())) bound->Release();
    }
    RemoveAllLibraryCameras();
    ResetNextTakeTitle();
    SetCurrentDocument(nullptr);
  }
  ~CaptureTest() override {
    // The host outlasts TearDown, so members of derived fixtures can still reach it while they are
    // destroyed. The manager goes only after TearDown has released the cameras bound to its
    // devices.
    SetHost(nullptr);
    Vistrel::CameraManager::DestroyInstance();
    unsetenv("XDG_CACHE_HOME");
  }

  MarkerDevice& AddDevice(int serial) {
    // Held by pointer, so the reference stays valid when more devices are added. The place in this
    // list is the number that a Scene gets.
    return *devices_.emplace_back(std::make_unique<MarkerDevice>(serial));
  }
  // A device with a camera that is active and delivers frames.
  CLumoraCam& AddActiveCamera(int serial) {
    auto camera = std::make_shared<CLumoraCam>();
    // The same order as in the program: bind, initialise, then join the document and the listener.
    EXPECT_TRUE(camera->Bind(AddDevice(serial).GetCamera().UID()));
    camera->Initialize();
    AddCamera(camera);
    CCameraFrameListener::Get().AddCamera(*camera);
    return *camera;
  }

  // What every device sees in the next frame, by its position. Returns when the document has it.
  using Scene = std::function<std::vector<MarkerDevice::Point>(size_t device)>;
  void DeliverFrame(const Scene& scene) {
    // Read before sending, because the group may arrive while SendFrame is still at work; a later
    // reading could already include it, and the wait would be in vain.
    const int before = groups_;
    SendFrame(scene);
    EXPECT_TRUE(Eventually([&] { return groups_ > before; }));
  }
  void SendFrame(const Scene& scene) {
    // All devices send the same frame number, by which their frames belong together in one group.
    ++frame_id_;
    for (size_t i = 0; i < devices_.size(); ++i) devices_[i]->Deliver(frame_id_, scene(i));
  }

  // The document.
  std::shared_ptr<CCameraBase> GetCamera(int n, SceneItemType kind, bool active) override {
    std::lock_guard guard(camera_lock_);
    for (const auto& camera : (active ? active_ : known_).GetAll()) {
      // n counts down only at cameras of the right kind, since the kind is checked first. For n =
      // 1, the first match lowers it to 0 and the second is returned; with too few matches the
      // result is null.
      if ((kind == kAnyCamera || camera->GetTypeCode() == kind) && n-- == 0) return camera;
    }
    return nullptr;
  }
  // Mustn't hold camera_lock_ itself: GetCamera locks it on each call, and a std::mutex can't be
  // locked twice by one thread.
  int GetCameraCount(SceneItemType kind, bool active) override {
    int count = 0;
    while (GetCamera(count, kind, active) != nullptr) ++count;
    return count;
  }
  std::shared_ptr<CCameraBase> FindCamera(int32_t id, bool active) override {
    std::lock_guard guard(camera_lock_);
    return (active ? active_ : known_).Find(id);
  }
  void AddCamera(std::shared_ptr<CCameraBase> camera) override {
    std::lock_guard guard(camera_lock_);
    known_.Add(camera);
    active_.Add(std::move(camera));
  }
  void ActivateCamera(int32_t serial) override {
    std::lock_guard guard(camera_lock_);
    active_.Add(known_.Find(serial));
  }
  void RemoveActiveCameraAt(int /*index*/) override {
    std::lock_guard guard(camera_lock_);
    active_.RemoveAll();
  }
  void AddLibraryCamera(Vistrel::Camera* camera) override { sync_devices_.push_back(camera); }
  void RemoveAllLibraryCameras() override {
    for (Vistrel::Camera* const camera : sync_devices_) camera->Release();
    sync_devices_.clear();
  }
  // The counter goes up last, so whoever sees it change finds the group in both streams already.
  void OnFrameGroup(const Vistrel::FrameGroup& group) override {
    if (on_group_) on_group_(group);
    takes_.AddFrameGroup(group);
    images_.AddFrameGroup(group);
    ++groups_;
  }
  C2DStreamManager* Get2DTakes() override { return &takes_; }
  CGrayscaleStreamManager* GetGrayscaleTakes() override { return &images_; }
  std::string GetProjectFolder() override { return folder_ / "project"; }

  // The host.
  void ShowMessage(const std::string& text) override { shown_.push_back(text); }
  bool MayEndTake() override { return may_end_take_; }
  void PostMessage(HostMessage message, int first, int second) override {
    posted_.emplace_back(message, first, second);
  }
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>&,
                                              std::string_view) override {
    return {};
  }
  void EnableFileButtons(bool enabled) override { files_enabled_ = enabled; }
  // Unless the disk is slow, the work and what follows it are both done before this returns, on
  // the caller's thread. Otherwise they queue up until FinishWork is called, which does one of
  // them at a time, oldest first.
  void DoOnDisk(std::function<void()> work, std::function<void()> then) override {
    works_.emplace_back(std::move(work), std::move(then));
    while (!is_disk_slow_ && FinishWork()) {
    }
  }
  // What a slow disk has to do is done when the test says so. False when there is nothing.
  bool FinishWork() {
    if (works_.empty()) return false;
    const auto [work, then] = std::move(works_.front());
    // Taken off the queue before it runs: if it asks for more work on the disk, the nested call
    // must not find it there again.
    works_.pop_front();
    work();
    then();
    return true;
  }

  // Counts whatever lies in the project folder, which begins empty.
  int CountTakeFiles() const {
    return static_cast<int>(
        std::distance(std::filesystem::directory_iterator(folder_ / "project"), {}));
  }

  // Declared first and so destroyed last, after the streams that may use files in it.
  TestFolder folder_;
  std::vector<std::unique_ptr<MarkerDevice>> devices_;
  int32_t frame_id_ = 0;

  std::mutex camera_lock_;
  CCameraArray known_;
  CCameraArray active_;
  std::vector<Vistrel::Camera*> sync_devices_;
  C2DStreamManager takes_;
  CGrayscaleStreamManager images_;
  std::atomic<int> groups_{0};
  std::function<void(const Vistrel::FrameGroup&)> on_group_;  // on the thread that delivers them

  std::vector<std::string> shown_;
  // Messages are only noted here; a test that needs their effect has to bring it about itself.
  std::vector<std::tuple<HostMessage, int, int>> posted_;
  bool is_disk_slow_ = false;
  std::deque<std::pair<std::function<void()>, std::function<void()>>> works_;
  bool files_enabled_ = true;
  bool may_end_take_ = true;
};
