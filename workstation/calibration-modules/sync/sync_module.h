#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "workstation/calibration-modules/modules/application_module.h"

// The dialog of the synchronisation module. It has one window at a time, which is made when it is
// first asked for.
class SyncModuleWindow {
 public:
  virtual ~SyncModuleWindow() = default;

  // For a layout of the parent's.
  virtual QWidget* GetPanel(QWidget* parent) = 0;
  // A window of its own, which is hidden when the user closes it.
  virtual QWidget* GetPopup(QWidget* parent) = 0;

  // They do nothing while there is no window.
  virtual void Reload() = 0;
  virtual void RefreshStatus() = 0;
};

// Lets the operator choose how the cameras are synchronised, and set up the device that does it.
class cModuleSynchronization : public cApplicationModule {
 public:
  using WindowMaker = std::function<std::unique_ptr<SyncModuleWindow>()>;
  // For the modules that are made afterwards. Until it is set they have no dialog.
  static void SetWindowMaker(WindowMaker maker);

  cModuleSynchronization();

  const char* Name() const override { return "Synchronization"; }
  int ModuleType() const override { return 6; }
  int WidthHint() const override { return 240; }
  bool ReservedQueryA() const override { return true; }

  void IncomingFrames(double time_stamp, int camera_group, int count,
                      Vistrel::Frame* const* frames) override;
  // When frames came last, in seconds of the steady clock.
  double LastFrameTime() const override { return last_frame_time_; }

  bool HasDialog() const { return dialog_ != nullptr; }
  QWidget* CreateModuleWindow(QWidget* parent) override;
  // The main window's way to the dialog: a window of its own, not yet shown.
  QWidget* CreateDialogWindow(QWidget* parent);
  void OnSettingsChanged() override;
  void ReservedNoticeA() override { OnSettingsChanged(); }
  void ReservedNoticeB() override { OnSettingsChanged(); }
  // The device's name and its inputs, once a second at the most.
  void Update() override;

 private:
  std::atomic<double> last_frame_time_{0};
  const std::unique_ptr<SyncModuleWindow> dialog_;
};
