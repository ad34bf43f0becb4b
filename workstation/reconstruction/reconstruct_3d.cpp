#include "workstation/reconstruction/reconstruct_3d.h"

#include <array>
#include <atomic>
#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "camera-library/core/toolkit/thread_info.h"
#include "workstation/base/app_mode.h"
#include "workstation/base/event.h"
#include "workstation/base/frame_rate.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/scene/reconstruction_input.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/played_points.h"
#include "workstation/reconstruction/point_cloud_engine.h"
#include "workstation/reconstruction/reconstruction_settings.h"

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kLongestSilence{2000};
// How often a frame that stands still is compared with the settings.
constexpr milliseconds kSettingsWatch{50};

// What the markers of a frame depend on besides the cameras.
struct Wishes {
  ReconstructionSettings settings = GetReconstructionSettings();
  CaptureVolumeLimits limits = GetCaptureVolumeLimits();
  bool with_rays = AreMarkerRaysWanted();

  bool operator==(const Wishes&) const = default;
};

class Driver {
 public:
  Driver() { SetReconstructionInput(played_points_); }
  ~Driver() { StopThread(); }

  void Start() {
    StopThread();
    C2DStreamManager* const takes = CurrentDocument().Get2DTakes();
    if (takes == nullptr) return;
    TakeNewCameras();  // which are older than these
    ChangeCameras(GetActiveCameraParams());
    takes->GetNewFrames().Clear();
    stop_event_.Reset();
    wake_event_.Reset();
    // A take may stand still, and its markers belong to this frame. A live frame is old by now.
    if (CurrentAppMode == AppMode::kEdit) wake_event_.Set();
    running_ = thread_.StartThread([this, takes](ThreadInfo& thread) {
      thread.SetHighPropriority();  // whoever records frames comes first
      Run(*takes);
    });
    ShowStatus(StatusPane::kReconstruction, running_ ? 1 : 0);
  }
  void Stop() {
    StopThread();
    ShowStatus(StatusPane::kReconstruction, 0);
  }
  void ReloadCameras() {
    std::optional cameras = GetActiveCameraParams();
    std::lock_guard guard(new_cameras_lock_);
    new_cameras_.swap(cameras);
    wake_event_.Set();
  }
  bool IsRunning() const { return running_; }
  int GetFrameRate() const { return frame_rate_.Get(); }

 private:
  void StopThread() {
    thread_.RequestStop();
    stop_event_.Set();
    thread_.StopThread();
    running_ = false;
  }

  std::optional<std::vector<CCameraParam>> TakeNewCameras() {
    std::lock_guard guard(new_cameras_lock_);
    return std::exchange(new_cameras_, {});
  }

  void ChangeCameras(std::vector<CCameraParam> cameras) {
    std::map<int32_t, int> slots;
    for (size_t i = 0; i < cameras.size(); ++i) slots.emplace(cameras[i].id, static_cast<int>(i));
    played_points_->SetSlots(std::move(slots));
    engine_.SetCameras(std::move(cameras));
    ReconstructionCalibrated = engine_.HasCalibratedCameras();
  }

  void Run(C2DStreamManager& takes) {
    CEvent& played_event = played_points_->GetNewPointsEvent();
    const auto [live_event, take_event] = DocGet2DStreamEvents();
    const std::array events = {&stop_event_, &wake_event_, &played_event, live_event, take_event};
    std::shared_ptr<C2DPointSetArray> last;
    while (!thread_.StopRequested()) {
      const bool live = CamerasRunning;
      const std::optional<size_t> signalled =
          WaitForAny(events, live ? kLongestSilence : kSettingsWatch);
      if (!signalled) {
        // What they saw last before they were stopped stays.
        if (live && CamerasRunning) ForgetOldMarkers();
        // People tune the settings on the frame at which a take is paused.
        if (!live && last != nullptr && last == takes.GetCurrentFrame() && wishes_ != Wishes()) {
          Reconstruct(*last);
        }
        continue;
      }
      const CEvent* event = events[*signalled];
      if (event == &stop_event_) return;
      if (event == &played_event) {
        // The cameras' points come one after the other.
        while (!thread_.StopRequested() && played_event.Wait(milliseconds(1))) {
        }
        Reconstruct(*played_points_->MakeFrame());
        continue;
      }
      std::shared_ptr<C2DPointSetArray> frame = takes.GetNewFrames().Take();
      if (event == &wake_event_) {
        if (auto cameras = TakeNewCameras()) ChangeCameras(*std::move(cameras));
        if (frame == nullptr) frame = takes.GetCurrentFrame();
      }
      if (frame == nullptr) continue;
      // A live frame that came while the cameras were changed has been the current one already.
      if (!live || event == &wake_event_ || frame != last) Reconstruct(*frame);
      last = std::move(frame);
      live_event->Set();  // Others may wait, but cameras that have changed come first.
    }
  }

  // While any camera is left, its frames tell when nothing is seen.
  void ForgetOldMarkers() {
    const std::shared_ptr<C3DMarkerSet> old = DocGet3DMarkerSet(-1);
    if (old == nullptr || old->GetCount() == 0) return;
    C2DPointSetArray nothing;
    nothing.SetTimeStamp(old->GetTimeStamp() +
                         std::chrono::duration<double>(kLongestSilence).count());
    Reconstruct(nothing);
  }

  void Reconstruct(const C2DPointSetArray& frame) {
    if (!engine_.HasCalibratedCameras()) return;
    wishes_ = {};
    std::shared_ptr<C3DMarkerSet> markers = engine_.Reconstruct(frame);
    // A wizard's take keeps its frames as they came, and they aren't live when it is played.
    if (!CamerasRunning) markers->arrival.reset();
    if (ReconstructionRateCounting != 0) frame_rate_.CountFrame();
    DocAdd3DFrame(std::move(markers));
  }

  // The thread's own while it runs.
  PointCloudEngine engine_;
  Wishes wishes_;  // with which the last frame was made
  const std::shared_ptr<PlayedPoints> played_points_ = std::make_shared<PlayedPoints>();
  FrameRate frame_rate_;

  // Cameras change on another thread, so this one only gets copies.
  std::mutex new_cameras_lock_;
  std::optional<std::vector<CCameraParam>> new_cameras_;  // under the lock

  std::atomic<bool> running_{false};
  CEvent stop_event_;
  CEvent wake_event_;
  ThreadInfo thread_;
};

Driver& GetDriver() {
  static Driver driver;
  return driver;
}

}  // namespace

void CReconstruct3D::Start() { GetDriver().Start(); }
void CReconstruct3D::Stop() { GetDriver().Stop(); }
void CReconstruct3D::ReloadCameras() { GetDriver().ReloadCameras(); }
bool CReconstruct3D::IsRunning() { return GetDriver().IsRunning(); }
int CReconstruct3D::GetFrameRate() { return GetDriver().GetFrameRate(); }
int CReconstruct3D::GetPointCount() {
  const std::shared_ptr<C3DMarkerSet> markers = DocGet3DMarkerSet(-1);
  return markers != nullptr ? markers->GetCount() : 0;
}
