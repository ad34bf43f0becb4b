/*
 * Connects the synchronisation module to its dialog, which a registered maker builds in the
 * constructor; without one, the window calls return null and the notices do nothing. Incoming
 * frames just leave their time of arrival for LastFrameTime.
 */
#include "workstation/calibration-modules/sync/sync_module.h"

#include <chrono>
#include <utility>

namespace {

cModuleSynchronization::WindowMaker sync_window_maker;

}  // namespace

void cModuleSynchronization::SetWindowMaker(WindowMaker maker) {
  sync_window_maker = std::move(maker);
}

// An empty std::function throws when called, hence the test.
cModuleSynchronization::cModuleSynchronization()
    : dialog_(sync_window_maker ? sync_window_maker() : nullptr) {}

void cModuleSynchronization::IncomingFrames(double, int, int, Vistrel::Frame* const*) {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  last_frame_time_ = std::chrono::duration<double>(now).count();
}

QWidget* cModuleSynchronization::CreateModuleWindow(QWidget* parent) {
  return HasDialog() ? dialog_->GetPanel(parent) : nullptr;
}

QWidget* cModuleSynchronization::CreateDialogWindow(QWidget* parent) {
  return HasDialog() ? dialog_->GetPopup(parent) : nullptr;
}

void cModuleSynchronization::OnSettingsChanged() {
  if (HasDialog()) dialog_->Reload();
}

void cModuleSynchronization::Update() {
  if (HasDialog()) dialog_->RefreshStatus();
}
