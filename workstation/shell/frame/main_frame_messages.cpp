/*
 * Brings work and messages into the frame's thread and keeps work on the disk in order.
 * PostMessage queues a SendMessage, which hands the message to the bars, pages, panes or wizard.
 * DoOnDisk runs each work in a thread that first waits for the former one, and FollowDisk runs
 * what follows it in the frame's thread. While WaitUntil holds up its caller, disk_waits_ makes
 * posted work wait in after_disk_wait_; only the status passes. The lists and disk_waits_ have no
 * lock, so other threads may come in through Post and PostMessage alone.
 */
#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QTimer>
#include <chrono>
#include <system_error>
#include <thread>
#include <utility>

#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/shell/bars/status_bar.h"
#include "workstation/shell/bars/status_text_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/frame/wizard_frame.h"
#include "workstation/shell/news/help_commands.h"
#include "workstation/ui/dialogs/progress_dialog.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"

// May be called from any thread. Whether the disk is waited for is asked when the call arrives,
// not when it is posted, so disk_waits_ is read in the frame's thread only. Work that was set
// aside is posted again and so goes through the same question once more.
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
  // Each take of a project asks for it when it is loaded.
  if (message == HostMessage::kRefreshTakes && is_refresh_posted_.exchange(true)) return;
  const auto send = [=, this] { SendMessage(message, first, second); };
  // The status bar is true at any time.
  if (message != HostMessage::kStatus) return Post(send);
  QMetaObject::invokeMethod(this, send, Qt::QueuedConnection);
}

// Most of it is done before anybody could want something in between.
static constexpr std::chrono::milliseconds kQuickWork{5};
// How often the frame looks whether work on the disk is done, both for FollowDisk and in the loop
// of WaitUntil.
static constexpr std::chrono::milliseconds kLookAtDisk{10};

// Belongs in the frame's thread. What follows may run before this returns, when the work is done
// within kQuickWork, or later from FollowDisk. An exception must not leave work, because in a
// thread it would end the program.
void CMainFrame::DoOnDisk(std::function<void()> work, std::function<void()> then) {
  std::promise<void> done;
  disk_works_.push_back({done.get_future(), std::move(then)});
  try {
    // The new thread owns the former one and joins it first, so works run one after the other in
    // the order in which they were asked for.
    disk_ = std::jthread([work, done = std::move(done), former = std::move(disk_)]() mutable {
      if (former.joinable()) former.join();
      work();
      done.set_value();
    });
  } catch (const std::system_error&) {  // the system has no thread to give
    // The closure is gone by now. With it the former thread was joined, so the order holds, and
    // the promise was dropped unfulfilled, which makes its future ready too. FollowDisk only asks
    // whether it is ready and never calls get(), which would throw.
    work();
  }
  disk_look_.start(kLookAtDisk);
  // Whoever waits for a former one goes on first, but not in the middle of what is done now.
  if (disk_works_.size() > 1) return;
  disk_works_.front().is_done.wait_for(kQuickWork);
  FollowDisk();
}

void CMainFrame::FollowDisk() {
  using namespace std::chrono_literals;
  // Only the first entry is looked at, so what follows runs in the order of the works.
  while (!disk_works_.empty() &&
         disk_works_.front().is_done.wait_for(0s) == std::future_status::ready) {
    // Taken out of the list before it runs, because it may itself call DoOnDisk, which changes the
    // list and can come back here.
    const auto then = std::move(disk_works_.front().then);
    disk_works_.pop_front();
    disk_look_.start(kLookAtDisk);  // Anew: a timer doesn't tick within its own tick.
    RunGuarded(then);
  }
  if (disk_works_.empty()) disk_look_.stop();
}

// Doesn't leave its events to another loop, because it must see the work done also when the program
// is told to end.
void CMainFrame::WaitUntil(const std::function<bool()>& is_done, const std::string& what,
                           const std::function<double()>& get_share) {
  using namespace std::chrono_literals;
  // Work that is done already costs neither a dialog nor a round of events.
  if (is_done()) return;
  // A count and not a flag, because an event handled below may start another wait within this one.
  ++disk_waits_;
  ProgressDialog dialog("Please Wait", {});
  // Nobody should see a dialog flash up after every take.
  const QDeadlineTimer short_wait(500ms);
  // WaitForMoreEvents sleeps until an event comes. This timer sends one every 10 ms, so that
  // is_done is asked again even when nothing else happens.
  QTimer look;
  look.start(kLookAtDisk);
  while (!is_done()) {
    if (short_wait.hasExpired()) {
      if (!dialog.HasWindow()) dialog.OpenDialog(this);
      dialog.SetText(ToQt(what));
      // The share runs from 0 to 1 and the dialog counts to 100: 0.5 becomes 50.
      dialog.SetPosition(static_cast<int>(100 * get_share()));
    }
    // Until the dialog keeps them away, clicks and keys have to wait for their turn.
    const auto events =
        dialog.HasWindow() ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents;
    QCoreApplication::processEvents(events | QEventLoop::WaitForMoreEvents);
  }
  dialog.Close();
  // An inner wait leaves the posts to the outermost one. They are only queued here, so they run
  // after the caller is back in its event loop.
  if (--disk_waits_ > 0) return;
  for (const auto& post : std::exchange(after_disk_wait_, {})) post();
}

// Acts at once, in the caller's thread. Only the messages for the camera page have an answer; the
// others give 0.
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
      // Goes by what the call does, not by the message's name: second is for the marker set and
      // first is not used.
      assets_pane_->RenameMarkerset(second);
      break;
    case kRefreshTakes:
      // Cleared before the command runs, so that a request made during the refresh is posted anew
      // and not lost.
      is_refresh_posted_ = false;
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
  sync_command_.ShowSettings();
}

void CMainFrame::OnDeviceRecording(bool on) {
  // A device that reports the state that holds already changes nothing, so a recording isn't
  // started or stopped twice.
  if (on != Recording::Get().IsRunning()) capture_bar_.SetRecording(on);
}

int CMainFrame::OnCameraPageMessage(HostMessage message, int first, int second) {
  using Value = CameraSettingsPage::Value;
  auto* const page = dynamic_cast<CameraSettingsPage*>(FindPage(SettingsPage::kCameras));
  if (message == HostMessage::kExposureRange) {
    // Both limits travel in one int, the minimum in the low 16 bits. A maximum above 32767 makes
    // that int negative, and the mask after the shift removes the copies of its sign: 40000 << 16
    // | 10 gives 10 and 40000 again.
    const int minimum = second & 0xFFFF;
    const int maximum = (second >> 16) & 0xFFFF;
    if (page != nullptr) page->ShowExposure(first, minimum, maximum);
    if (wizard_ != nullptr) wizard_->ShowExposure(first, minimum, maximum);
    assets_pane_->UpdateAVPropertiesFrameRate();
    return 0;
  }
  if (page == nullptr) return 0;
  const Value which{first};
  // Asking for a value outside this range gives 0, and setting one is ignored, though the page is
  // still loaded again.
  const bool is_known = which >= Value::kThreshold && which <= Value::kIntensity;
  if (message == HostMessage::kGetCameraPageValue) return is_known ? page->GetValue(which) : 0;
  if (is_known) page->SetValue(which, second);
  page->Load();
  return 0;
}

// SendMessage calls this only while there is a wizard, so wizard_ isn't tested again here.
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
      // The field holds something other than value when value is beyond its range. Then the
      // comparison fails and the changed copy is dropped, not stored.
      if (ReconstructionSettings settings = GetReconstructionSettings();
          (settings.residual = value) == value) {  // or else it is beyond its range
        SetReconstructionSettings(settings);
        RefreshSettings(SettingsPage::kReconstruction);
      }
      break;
    case kWandingDone:
      // The overlay and the count are put back before the wizard hears of the end, so it finds
      // them reset.
      WandOverlayMode = WandOverlay::kOff;
      ExpectedObjectCount = -1;
      wizard_->OnWandingDone();
      break;
    default:
      break;
  }
}
