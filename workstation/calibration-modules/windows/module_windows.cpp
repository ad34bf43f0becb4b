/*
 * Gives the synchronisation and wand modules functions that make their windows. For the wand
 * module, one object owns both dialogs and hands them out either as pages of a shared tab view or
 * singly, opening each window on first request and returning the same one afterwards.
 */
#include "workstation/calibration-modules/windows/module_windows.h"

#include <QTabWidget>

#include "workstation/calibration-modules/windows/calibration_dialog.h"
#include "workstation/calibration-modules/windows/ground_plane_dialog.h"
#include "workstation/calibration-modules/windows/synchronization_dialog.h"

namespace {

class WandWindows : public WandModuleWindows {
 public:
  explicit WandWindows(cModuleCorvCalibration& module)
      : calibration_(module), ground_plane_(module) {
    calibration_.on_report_applied = [this] {
      // The dialogs can also be opened without the tab view, and then there is no page to switch
      // to.
      if (tabs_ != nullptr) tabs_->setCurrentWidget(ground_plane_.GetWindow());
    };
  }
  // Deleted here, while both dialogs still exist, because their windows can be its pages. If a Qt
  // parent has already deleted the tab view, the QPointer is null and this does nothing.
  ~WandWindows() override { delete tabs_; }

  QWidget* GetTabView(QWidget* parent) override {
    if (tabs_ != nullptr) return tabs_;
    tabs_ = new QTabWidget(parent);
    tabs_->addTab(WindowOf(calibration_, tabs_), calibration_.GetTitle());
    tabs_->addTab(WindowOf(ground_plane_, tabs_), ground_plane_.GetTitle());
    return tabs_;
  }
  QWidget* GetCalibrationDialog(QWidget* parent) override { return WindowOf(calibration_, parent); }
  QWidget* GetGroundPlaneDialog(QWidget* parent) override {
    return WindowOf(ground_plane_, parent);
  }

  void ReloadSettingsGrid() override { calibration_.ReloadSettingsGrid(); }
  void RefreshStatus() override { calibration_.RefreshStatus(); }

 private:
  // The parent counts only when the window is first opened; later calls ignore it.
  static QWidget* WindowOf(Form& dialog, QWidget* parent) {
    return dialog.HasWindow() ? dialog.GetWindow() : dialog.Open(parent);
  }

  cCorvCalibrationDialog calibration_;
  cCorvGroundPlaneDialog ground_plane_;
  QPointer<QTabWidget> tabs_;
};

}  // namespace

void PlugInModuleWindows() {
  cModuleSynchronization::SetWindowMaker([] { return std::make_unique<cSynchronizationDialog>(); });
  cModuleCorvCalibration::SetWindowMaker(
      [](cModuleCorvCalibration& module) { return std::make_unique<WandWindows>(module); });
}
