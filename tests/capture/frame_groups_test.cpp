#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <map>
#include <set>
#include <thread>

#include "camera-library/devices/startup_settings.h"
#include "tests/capture/testing/capture_bench.h"
#include "tools/simulated-cameras/simulation.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"

namespace {

using Serials = std::set<std::uint32_t>;

// The frames that have reached this computer, whatever became of them.
class ArrivedFrames final : public Vistrel::cCameraModule {
 public:
  void PrePostFrame(Vistrel::FrameCamera* camera, Vistrel::Frame* frame) override {
    std::lock_guard guard(mutex_);
    ids_[static_cast<std::uint32_t>(camera->Serial())].insert(frame->FrameID());
  }
  // From the first to the last of these IDs.
  std::set<int> Of(std::uint32_t serial, int first, int last) {
    std::lock_guard guard(mutex_);
    const std::set<int>& all = ids_[serial];
    return {all.lower_bound(first), all.upper_bound(last)};
  }

  std::size_t Count(std::uint32_t serial) {
    std::lock_guard guard(mutex_);
    return ids_[serial].size();
  }

 private:
  std::mutex mutex_;
  std::map<std::uint32_t, std::set<int>> ids_;
};

// Takes before Ethernet cameras, one or some of which make trouble.
class TroubledCapture : public CaptureBench {
 protected:
  ~TroubledCapture() override {
    CloseDocument();
    Vistrel::CameraManager::DestroyInstance();
    eventfd_write(stop_, 1);
    if (player_.joinable()) player_.join();
    close(stop_);
  }

  void Connect(const std::string& scene) {
    scene_ = ShippedScene(scene);
    simulation_.emplace(scene_, sim::kUsualBroadcastAddress, Reporter());
    player_ = std::thread([this] { simulation_->Run(-1, stop_); });
    setenv("VISTREL_NETWORK_ADAPTERS", "127.13.0.1/24", 1);
    cVistrelStartupSettings::X().EnableEthernetDevices(true);
    Vistrel::CameraManager::X();
    ConnectSceneCameras();
  }

  // As the dialog does it.
  static void Choose(const std::vector<std::int32_t>& serials) {
    CameraChoices list;
    FillCameraList(list, SceneItemType::kLumoraCam);
    SelectCameraListItems(list, SceneItemType::kLumoraCam, &serials);
    ASSERT_TRUE(ApplyCameraListSelection(list));
  }

  static CLumoraCam& Camera(std::int32_t serial) {
    return static_cast<CLumoraCam&>(*DocFindCamera(serial, false));
  }
  static void SetRates(int frames_per_second) {
    for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
      camera->SetFrameRate(frames_per_second);
    }
  }
  static void Tell(const std::string& order) {
    EXPECT_EQ(sim::SendOrder(order, sim::kUsualBroadcastAddress), "") << order;
  }

  // As the window does it, which looks after the cameras all the while.
  static bool Watch(const std::function<bool()>& until) {
    return Eventually([&] {
      WatchCapture();
      return until();
    });
  }
  static void Watch(double seconds) {
    const cPrecisionTimeBase clock;
    Watch([&] { return clock.Elapsed() >= seconds; });
  }

  // Until so many more frames of the camera have come, which takes a busy machine longer. Not for
  // one that has come back: that is another device.
  bool WatchFrames(std::uint32_t serial, std::size_t count) {
    const std::size_t end = arrived_.Count(serial) + count;
    return Watch([&] { return arrived_.Count(serial) >= end; });
  }

  // Records as long as `meanwhile` takes, and loads what was saved.
  void Record(const std::function<void()>& meanwhile) {
    StartStopAllCameras(true);
    Watch(1);
    std::vector<std::shared_ptr<Vistrel::Camera>> devices;
    for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
      devices.push_back(static_cast<CLumoraCam&>(*camera).GetDevice());
      devices.back()->AttachModule(&arrived_);
    }
    ASSERT_TRUE(SetRecordingState(true));
    meanwhile();
    StartStopAllCameras(false);
    for (const auto& device : devices) device->RemoveModule(&arrived_);
    devices.clear();
    const std::string path = TakeFilePath(DocGet2DTakeFilePath(-1));
    document_->OnNewDocument();
    document_->LoadFile(path);
  }

  // The take has one frame for each instant of which anything arrived, and in it everything that
  // the cameras without trouble saw. A busy machine may keep the simulated cameras from sending.
  void ExpectWhole(int rate, const Serials& troubled = {}) {
    const auto& stream = document_->Get2DTakes()->GetTakeStream();
    const auto frames = stream.GetAll();
    ASSERT_GT(frames.size(), 100u);
    std::map<std::uint32_t, std::set<int>> recorded;
    for (const auto& frame : frames) {
      for (int slot = 0; const C2DCamera& entry : stream.GetCameras()) {
        const CS2DPointSet* const seen = frame->GetAt(slot++);
        if (seen == nullptr || troubled.contains(entry.serial)) continue;
        EXPECT_TRUE(recorded[entry.serial].insert(seen->frame_id).second) << "recorded twice";
        EXPECT_EQ(seen->GetCount(), CountSpots(entry.serial, *seen)) << seen->frame_id;
      }
    }
    std::set<int> instants;
    for (const auto& [serial, ids] : recorded) {
      const std::set<int> arrived = arrived_.Of(serial, *ids.begin(), *ids.rbegin());
      EXPECT_GE(ids.size(), 0.99 * arrived.size()) << serial;
      instants.insert(arrived.begin(), arrived.end());
    }
    EXPECT_NEAR(frames.size(), instants.size(), 0.01 * instants.size());
    // A troubled camera may be alone in the first and the last frames. And after frames that came
    // late for a second, the take's clock doesn't believe in those that the cameras then leave out.
    const int count = *instants.rbegin() - *instants.begin();
    const double left_out = count + 1 - std::ssize(instants);
    const double seconds = frames.back()->GetTimeStamp() - frames.front()->GetTimeStamp();
    EXPECT_NEAR(count, rate * seconds, 0.01 * rate * seconds + 4 + left_out);
  }
  // In how many of the take's frames the camera has points.
  int CountFrames(std::uint32_t serial) {
    const auto& stream = document_->Get2DTakes()->GetTakeStream();
    const auto cameras = stream.GetCameras();
    const auto slot = std::ranges::find(cameras, serial, &C2DCamera::serial) - cameras.begin();
    return static_cast<int>(std::ranges::count_if(stream.GetAll(), [&](const auto& frame) {
      return frame->GetAt(static_cast<int>(slot)) != nullptr;
    }));
  }
  // How many of the take's frames show an instant at which a camera takes one that takes only every
  // so many. A busy machine leaves more out of some than of others.
  int CountEvery(int step) {
    const auto& stream = document_->Get2DTakes()->GetTakeStream();
    const auto cameras = stream.GetCameras();
    return static_cast<int>(std::ranges::count_if(stream.GetAll(), [&](const auto& frame) {
      for (int slot = 0; const C2DCamera& entry : cameras) {
        const CS2DPointSet* const seen = frame->GetAt(slot++);
        if (entry.serial > 1004 && seen != nullptr) return seen->frame_id % step == 0;
      }
      return false;
    }));
  }
  int CountFrames() { return document_->Get2DTakes()->GetTakeStream().GetCount(); }

  void PostMessage(HostMessage message, int first, int second) override {
    if (message != HostMessage::kStatus) return;
    std::lock_guard guard(status_mutex_);
    status_[StatusPane{first}] = second;
  }
  bool IsShown(StatusPane pane, int state) {
    std::lock_guard guard(status_mutex_);
    return status_.contains(pane) && status_[pane] == state;
  }

 private:
  int CountSpots(std::uint32_t serial, const CS2DPointSet& seen) {
    const auto camera = std::ranges::find(scene_.cameras, serial, &sim::SceneCamera::serial);
    return static_cast<int>(TrueSpots(scene_, *camera, seen.frame_id).size());
  }

  ArrivedFrames arrived_;
  const int stop_ = eventfd(0, EFD_CLOEXEC);
  std::optional<sim::Simulation> simulation_;
  std::thread player_;
  std::mutex status_mutex_;
  std::map<StatusPane, int> status_;
};

TEST_F(TroubledCapture, ACameraThatNobodyUsesPacesNobody) {
  Connect("studio");
  Choose({1002, 1003, 1004, 1005, 1006, 1007, 1008});  // 1001 stays at 100
  SetRates(50);
  Record([] { Watch(4); });
  ExpectWhole(50);
}

TEST_F(TroubledCapture, TheSynchronisationDeviceFollowsTheCamerasThatCapture) {
  Connect("sync");
  Choose({1001, 1002, 1003});
  SetRates(60);
  Record([] { Watch(4); });
  ExpectWhole(60);
}

TEST_F(TroubledCapture, ASynchronisationDeviceThatComesBackJoinsTheRunningTake) {
  Connect("sync");
  SetRates(60);
  const auto has_timecode = [](const auto& frame) {
    return frame != nullptr && frame->GetTimecode().valid;
  };
  const auto shows_timecode = [&] { return has_timecode(DocGet2DCurrentFrame()); };
  Record([&] {
    Tell("timecode 2001 01:02:03:04");
    EXPECT_TRUE(Watch(shows_timecode));
    Tell("mute 2001");
    EXPECT_TRUE(Watch([&] { return !shows_timecode(); }));
    EXPECT_TRUE(Watch([] { return Vistrel::CameraManager::X().SyncDeviceName().empty(); }));
    Tell("unmute 2001");
    EXPECT_TRUE(Watch(shows_timecode));
    EXPECT_TRUE(WatchFrames(1001, 60));
  });
  ExpectWhole(60);
  const auto frames = document_->Get2DTakes()->GetTakeStream().GetAll();
  EXPECT_TRUE(std::all_of(frames.end() - 50, frames.end(), has_timecode));
}

TEST_F(TroubledCapture, ASynchronisationDeviceThatIsSwitchedOnLastIsInUseToo) {
  Connect("sync");
  Tell("mute 2001");
  ASSERT_TRUE(Eventually([] { return Vistrel::CameraManager::X().SyncDeviceName().empty(); }));
  Choose({1001, 1002, 1003});
  StartStopAllCameras(true);
  Tell("timecode 2001 01:02:03:04");
  Tell("unmute 2001");
  EXPECT_TRUE(Watch([] {
    const auto frame = DocGet2DCurrentFrame();
    return frame != nullptr && frame->GetTimecode().valid;
  }));
}

// With a step that the low byte of the count isn't a multiple of.
TEST_F(TroubledCapture, ACameraAtAThirdOfTheRateLosesNoGroupWhenTheLowByteTurns) {
  Connect("studio");
  SetRates(240);
  Camera(1001).SetFrameRate(80);
  Camera(1005).SetFrameRate(80);
  Record([] { Watch(5); });
  ExpectWhole(240, {1001, 1005});
  const int frames = CountFrames();
  EXPECT_NEAR(CountFrames(1001), CountEvery(3), 0.01 * frames);
  EXPECT_NEAR(CountFrames(1005), CountEvery(3), 0.01 * frames);
}

// Also when it counts its frames otherwise than the camera library expects.
TEST_F(TroubledCapture, ASlowerCameraJoinsEveryKthGroup) {
  Connect("studio");
  SetRates(120);
  Camera(1001).SetFrameRate(60);
  Camera(1002).SetFrameRate(40);
  Camera(1003).SetFrameRate(30);
  Camera(1004).SetFrameRate(100);
  Tell("count-alone 1003 on");
  Tell("count-alone 1004 on");
  Record([] { Watch(4); });
  ExpectWhole(120, {1001, 1002, 1003, 1004});
  const int frames = CountFrames();
  EXPECT_NEAR(CountFrames(1001), CountEvery(2), 0.01 * frames);
  EXPECT_NEAR(CountFrames(1002), CountEvery(3), 0.01 * frames);
  // Where only the arrival tells, one that a busy machine has held up may miss its group.
  EXPECT_NEAR(CountFrames(1003), frames / 4, 0.1 * frames);
  EXPECT_NEAR(CountFrames(1004), frames * 100 / 120, 0.1 * frames);
}

TEST_F(TroubledCapture, ASwitchThatLosesDatagramsCostsOnlyTheFramesInThem) {
  Connect("studio");
  SetRates(120);
  Record([] {
    Tell("lose-datagrams 1001 5");
    Tell("lose-datagrams 1002 5");
    Tell("lose-datagrams 1003 1");
    Watch(5);
  });
  ExpectWhole(120, {1001, 1002, 1003});
  const int frames = CountFrames();
  EXPECT_LT(CountFrames(1001), 0.97 * frames);
  EXPECT_GT(CountFrames(1001), 0.85 * frames);
  EXPECT_GT(CountFrames(1003), 0.96 * frames);
}

TEST_F(TroubledCapture, TheStatusBarClaimsNothingWhenNothingComes) {
  constexpr auto kSync = StatusPane::kSynchronisation;
  Connect("small");
  StartStopAllCameras(true);
  EXPECT_TRUE(
      Watch([&] { return IsShown(kSync, 1) && IsShown(StatusPane::kCameras, kCamerasStarted); }));
  for (const sim::SceneCamera& camera : scene_.cameras) {
    Tell("mute " + std::to_string(camera.serial));
  }
  const int all_missing =
      kCamerasStarted + kMissingCamera * static_cast<int>(scene_.cameras.size()) + kNothingComes;
  EXPECT_TRUE(
      Watch([&] { return IsShown(kSync, 0) && IsShown(StatusPane::kCameras, all_missing); }));
}

TEST_F(TroubledCapture, ACameraThatComesBackJoinsTheRunningTake) {
  Connect("studio");
  SetRates(60);
  CLumoraCam& camera = Camera(1003);
  camera.SetThreshold(99);
  const BlockingRectangle left_half{0, 0, 415, 831};
  camera.AddBlockingRectangles({&left_half, 1});
  Record([&] {
    Watch(1);
    Tell("mute 1003");
    EXPECT_TRUE(Watch([&] { return camera.GetDevice()->IsDisconnected(); }));
    const int is_missing = kCamerasRecording + kMissingCamera + kMissingNumber * camera.number;
    EXPECT_TRUE(Watch([&] { return IsShown(StatusPane::kCameras, is_missing); }));
    Tell("unmute 1003");
    EXPECT_TRUE(Watch([&] { return !camera.GetDevice()->IsDisconnected(); }));
    EXPECT_TRUE(Watch([&] { return camera.GetDevice()->Threshold() == 99; }));
    EXPECT_TRUE(Watch([] {
      const auto frame = DocGet2DCurrentFrame();
      return frame != nullptr && frame->GetAt(2) != nullptr;
    }));
    EXPECT_TRUE(WatchFrames(1001, 180));
    EXPECT_TRUE(IsShown(StatusPane::kCameras, kCamerasRecording));
  });
  ExpectWhole(60, {1003});

  const auto& stream = document_->Get2DTakes()->GetTakeStream();
  const auto frames = stream.GetAll();
  int frames_at_the_end = 0;
  for (std::size_t i = frames.size() - 100; i < frames.size(); ++i) {
    const CS2DPointSet* const seen = frames[i]->GetAt(2);
    if (seen == nullptr) continue;
    ++frames_at_the_end;
    for (const s2DPoint& point : seen->points) ASSERT_GT(point.x, 415) << "the mask is gone";
  }
  EXPECT_GE(frames_at_the_end, 99);
}

}  // namespace
