#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QThread>
#include <QTimer>
#include <atomic>
#include <chrono>
#include <future>
#include <thread>
#include <utility>

#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/shell/bars/status_bar.h"
#include "workstation/shell/bars/status_text_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/frame/wizard_frame.h"
#include "workstation/shell/news/help_commands.h"
#include "workstation/ui/dialogs/progress_dialog.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"

void CMainFrame::Post(const std::function<void()>& work) {
  const auto handle = [=, this] {
    // In the middle of what somebody does to the document.
    if (disk_waits_ > 0) {
      after_disk_wait_.push_back([=, this] { Post(work); });
    } else {
      RunGuarded(work);
    }
  };
  QMetaObject::invokeMethod(this, handle, Qt::QueuedConnection);
}

void CMainFrame::PostMessage(HostMessage message, int first, int second) {
  const auto send = [=, this] { SendMessage(message, first, second); };
  // The status bar is true at any time.
  if (message != HostMessage::kStatus) return Post(send);
  QMetaObject::invokeMethod(this, send, Qt::QueuedConnection);
}

// Most of it is done before anybody could want something in between.
static constexpr std::chrono::milliseconds kQuickWork{5};

void CMainFrame::Do(DiskWork work) {
  struct Shared {
    DiskWork work;
    std::promise<void> done;
    std::atomic<bool> is_told = false;
  };
  const auto shared = std::make_shared<Shared>();
  shared->work = std::move(work);
  const auto tell = [=, this] {
    if (shared->is_told.exchange(true)) return;
    --disk_works_;
    RunGuarded(shared->work.then);
  };
  ++disk_works_;
  disk_ = std::jthread([=, this, former = std::move(disk_)]() mutable {
    if (former.joinable()) former.join();
    shared->work.work();
    shared->done.set_value();
    QMetaObject::invokeMethod(this, tell, Qt::QueuedConnection);
  });
  if (shared->done.get_future().wait_for(kQuickWork) == std::future_status::ready) tell();
}

// Doesn't leave its events to another loop, because it must see the work done also when the program
// is told to end.
void CMainFrame::WaitForDisk(const std::string& what, const std::function<void()>& work,
                             const std::function<double()>& get_share) {
  using namespace std::chrono_literals;
  if (QThread::currentThread() != thread()) return work();  // on the disk's thread already
  std::packaged_task<void()> task(work);
  std::future<void> result = task.get_future();
  const std::jthread worker(std::move(task));
  if (result.wait_for(kQuickWork) == std::future_status::ready) return result.get();

  ++disk_waits_;
  ProgressDialog dialog("Please Wait", {});
  // Nobody should see a dialog flash up after every take.
  const QDeadlineTimer short_wait(500ms);
  QTimer look;
  look.start(10ms);
  while (result.wait_for(0s) != std::future_status::ready) {
    if (short_wait.hasExpired()) {
      if (!dialog.HasWindow()) dialog.OpenDialog(this);
      dialog.SetText(ToQt(what));
      dialog.SetPosition(static_cast<int>(100 * get_share()));
    }
    // Until the dialog keeps them away, clicks and keys have to wait for their turn.
    const auto events =
        dialog.HasWindow() ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents;
    QCoreApplication::processEvents(events | QEventLoop::WaitForMoreEvents);
  }
  dialog.Close();
  if (--disk_waits_ == 0) {
    for (const auto& post : std::exchange(after_disk_wait_, {})) post();
  }
  result.get();
}

int CMainFrame::SendMessage(HostMessage message, int first, int second) {
  using enum HostMessage;
  switch (message) {
    case kStatus:
      status_->SetState(StatusPane{first}, second);
      break;
    case kSynchronised:
      SetSynchronisationState(first);
      RefreshSettings(SettingsPage::kReconstruction);
      status_->SetState(StatusPane::kSynchronisation, first);
      break;
    case kSyncSettingsChanged:
      OnSyncSettingsChanged();
      break;
    case kDeviceRecording:
      OnDeviceRecording(first != 0);
      break;
    case kFrameRate:
      ApplyFrameRate(first, second != 0);
      if (second != 0) {
        RefreshSettings(SettingsPage::kCameras);
      } else {
        assets_pane_->UpdateAVPropertiesFrameRate();
      }
      break;
    case kGetCameraPageValue:
    case kCameraPageValue:
    case kExposureRange:
      return OnCameraPageMessage(message, first, second);
    case kStatusText:
      status_text_->ShowStatusText();
      break;
    case kNewsAvailable:
      help_->OnNewsAvailable(first);
      break;
    case kUpdateAvailable:
      help_->OnUpdateAvailable();
      break;
    case kUpdateAssets:
      RefreshAssets(AssetGroup{first});
      break;
    case kResetCameraWindow:
      assets_pane_->RenameMarkerset(second);
      break;
    case kRefreshTakes:
      commands_.Run(Command::kRefreshTakes);
      break;
    default:
      if (wizard_ != nullptr) OnWizardMessage(message, first);
  }
  return 0;
}

void CMainFrame::OnSyncSettingsChanged() {
  capture_bar_.SetRecordingInputActive(TriggerTimesTakes());
  FollowSyncSettings();
}

void CMainFrame::OnDeviceRecording(bool on) {
  if (on != TakeBeingRecorded) capture_bar_.SetRecording(on);
}

int CMainFrame::OnCameraPageMessage(HostMessage message, int first, int second) {
  using Value = CameraSettingsPage::Value;
  auto* const page = dynamic_cast<CameraSettingsPage*>(FindPage(SettingsPage::kCameras));
  if (message == HostMessage::kExposureRange) {
    const int minimum = second & 0xFFFF;
    const int maximum = (second >> 16) & 0xFFFF;
    if (page != nullptr) page->ShowExposure(first, minimum, maximum);
    if (wizard_ != nullptr) wizard_->ShowExposure(first, minimum, maximum);
    assets_pane_->UpdateAVPropertiesFrameRate();
    return 0;
  }
  if (page == nullptr) return 0;
  const Value which{first};
  const bool is_known = which >= Value::kThreshold && which <= Value::kIntensity;
  if (message == HostMessage::kGetCameraPageValue) return is_known ? page->GetValue(which) : 0;
  if (is_known) page->SetValue(which, second);
  page->Load();
  return 0;
}

void CMainFrame::OnWizardMessage(HostMessage message, int value) {
  using enum HostMessage;
  switch (message) {
    case kStartStopCameras:
      if (wizard_->UsesLiveCameras()) StartStopAllCameras(value != 0);
      break;
    case kRecordWandData:
      if (wizard_->UsesLiveCameras()) wizard_->RecordWandData(value != 0);
      break;
    case kRecordWandDataIfWanding:
      if (wizard_->IsWanding()) wizard_->RecordWandData(value != 0);
      break;
    case kSetResidual:
      if (ReconstructionSettings settings = GetReconstructionSettings();
          (settings.residual = value) == value) {  // or else it is beyond its range
        SetReconstructionSettings(settings);
        RefreshSettings(SettingsPage::kReconstruction);
      }
      break;
    case kWandingDone:
      WandOverlayMode = WandOverlay::kOff;
      ExpectedObjectCount = -1;
      wizard_->OnWandingDone();
      break;
    default:
      break;
  }
}
