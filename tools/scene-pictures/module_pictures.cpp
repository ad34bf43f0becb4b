// The windows of the wand module and the synchronisation module, and the grid that they are made
// of.

#include <QAbstractButton>
#include <QTabWidget>

#include "tools/scene-pictures/sitting.h"
#include "workstation/calibration-modules/testing/fake_sync_device.h"
#include "workstation/calibration-modules/testing/live_rig.h"
#include "workstation/calibration-modules/windows/calibration_dialog.h"
#include "workstation/calibration-modules/windows/synchronization_dialog.h"
#include "workstation/calibration-modules/windows/task_dialogs.h"
#include "workstation/calibration-modules/windows/wand_status_view.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/testing/grid_user.h"
#include "workstation/ui/theme.h"

namespace {

// The modules pose before made-up cameras and signals, and leave the program's alone.
class PosingModuleHost : public cModuleInterface {
 public:
  // The modules find their host through this one pointer, so the host has to outlive each module
  // that is pictured, and the destructor takes the pointer back.
  PosingModuleHost() { SetModuleHost(this); }
  ~PosingModuleHost() override { SetModuleHost(nullptr); }

  void StartWandRecording() override {}
  // Reports success without touching a camera, so a module can go on as if its calibration had
  // been applied.
  bool SetCameraCalibration(Vistrel::Camera*, const Core::DistortionModel&,
                            const std::array<float, 3>&, const std::array<float, 9>&,
                            float) override {
    return true;
  }
  bool GetSyncInputStatus(SyncInputStatus& status) override {
    status.rates = {0, 59.94F, 100, 1500, 0, 0};
    return true;
  }
};

// Returns the report about the result.
WandReport PictureWandPanel(Sitting& sitting, int cameras) {
  LiveRig live(WandRig::Ring(cameras, 1));
  live.step = 2;
  cModuleCorvCalibration module;
  // Has no parent, so this pointer owns the window. Being declared after the module and the rig,
  // it is destroyed before both.
  const std::unique_ptr<QWidget> tabs(module.CreateModuleWindow(nullptr));
  tabs->resize(360, 740);
  tabs->show();
  // The controls carry their ids, written as decimal numbers, as object names.
  const auto find = [&](int id) { return tabs->findChild<QWidget*>(QString::number(id)); };
  const auto click = [&](int id) { static_cast<QAbstractButton*>(find(id))->click(); };
  // A reference to the view's own status, so the conditions below see what each Update() has
  // changed.
  const WandStatus& status =
      static_cast<WandStatusView*>(find(cCorvCalibrationDialog::kStatusView))->GetStatus();
  // Drives the module by hand until the condition holds. Each round moves the wand if the module
  // is collecting, then updates the module and only then tests. The number of cameras is part of
  // the name, as in "wand-8-ready", which keeps the pictures of two runs apart.
  const auto save_when = [&](const QString& name, const std::function<bool()>& condition) {
    WorkUntil([&] {
      if (module.IsWanding()) live.Wand(*module.GetEngine(), 2);
      module.Update();
      return condition();
    });
    sitting.Save(QString("wand-%1-%2").arg(cameras).arg(name), tabs.get());
  };

  // Holds at once, but one Update() has run by then and has filled the panel.
  save_when("ready", [] { return true; });
  click(cCorvCalibrationDialog::kStartWanding);
  save_when("wanding", [&] { return status.wanding_suffices; });
  click(cCorvCalibrationDialog::kCalculate);
  save_when("solving", [&] { return status.ready_to_apply; });
  // Ends the solving and takes its result before the engine is discarded. If there is none, the
  // report describes an empty store.
  const WandReport report = DescribeWandResult(module.StopForResult().value_or(CWandDisplayStore()),
                                               module.GetSettings().level);
  module.DiscardEngine();
  module.Update();
  // With this ID changed, the next wanding is expected to end in the error state that save_when()
  // waits for.
  live.devices[1]->SetCameraID(1);
  click(cCorvCalibrationDialog::kStartWanding);
  save_when("failed", [&] { return status.title == WandStateName(WandState::kError); });
  static_cast<QTabWidget*>(tabs.get())->setCurrentIndex(1);
  sitting.Save("wand-ground-plane", tabs.get());
  return report;
}

// Pictures each of the task dialogs by its name. The report fills those that have no text of their
// own.
void PictureTaskDialogs(Sitting& sitting, const WandReport& report) {
  for (const std::string_view name : CDwenTaskDialog::GetNames()) {
    CDwenTaskDialog dialog(name);
    if (dialog.instruction.empty()) {
      dialog.instruction = report.instruction;
      dialog.content = report.content;
      dialog.footer = report.footer;
    }
    // Needed anew in every round, since one call deals with one dialog. DoModal() returns once the
    // window is rejected.
    InComingDialog([&](QDialog& window) {
      sitting.SaveAtOnce("wand-dialog-" + ToQt(name), &window);
      window.reject();
    });
    dialog.DoModal();
  }
}

void PictureSynchronisation(Sitting& sitting) {
  using Dialog = cSynchronizationDialog;
  FakeSyncDevice& device = FakeSyncDevice::Connect();
  // Both features are on before the dialog exists, so it finds them whenever it looks.
  device.features.goggleSync = device.features.goggleSyncWithSource = true;
  Dialog dialog;
  QWidget* const window = dialog.GetPopup(nullptr);
  window->show();
  GridUser(dialog.Item<PropertyGrid>(Dialog::kCustomGrid)).Choose("Source", "Lo-Z");
  // The names stand in the order of the combo box: mode 0 is the free run, 1 the custom mode and 2
  // the glasses.
  for (int mode = 0; const char* const name : {"sync-free-run", "sync-custom", "sync-glasses"}) {
    dialog.Item<QComboBox>(Dialog::kMode)->setCurrentIndex(mode++);
    dialog.RefreshStatus();
    sitting.Save(name, window);
  }
}

// Shows a row of each kind in a grid that belongs to no module, first at rest and then with a
// slider open.
void PicturePropertyGrid(Sitting& sitting) {
  PropertyGrid grid;
  PropertyItem& rows = grid.AddCategory("Every Kind of Row");
  rows.AddText("Text", "Left wall");
  rows.AddInteger("Integer", 16);
  rows.AddDecimal("Decimal", 0.8, "%.2f");
  rows.AddInteger("With a Slider", 80).SetSlider(10, 100).SetDescription("From 10 to 100.");
  rows.AddSpin("Spin", 0.5, "%0.3f").SetDescription("Ten clicks up from 0.500.");
  rows.AddCheck("Check", true);
  rows.AddButton("Button", "Reset");
  PropertyItem& choice = rows.AddChoice("Choice", 1, {{"Show", 1}, {"Hide", 0}});
  // These two rows are children of the choice and show only because it is expanded below.
  choice.AddDecimal("Read-only", 175).SetReadOnly();
  choice.AddText("Dim", "----").SetReadOnly().SetDim();
  choice.SetExpanded();
  // SetExpanded() hands back the category, so the text row goes inside it and stays hidden.
  grid.AddCategory("Collapsed").SetExpanded(false).AddText("Unseen");
  grid.setContentsMargins(QMargins() + Theme::kPanelMargin);
  grid.resize(360, 380);
  grid.show();

  const GridUser user(&grid);
  // Presses the editor's own button, so the picture shows a value that was reached by real steps.
  for (int i = 0; i < 10; ++i) user.Open<QAbstractButton>("Spin", "up")->click();
  sitting.Save("property-grid", &grid);
  // Comes after the first picture, which shows the same row with its slider closed.
  user.Open<QWidget>("With a Slider");
  sitting.Save("property-grid-slider", &grid);
}

}  // namespace

void PictureModules(Sitting& sitting) {
  // Declared first, so it is still the host when the last module is destroyed.
  const PosingModuleHost host;
  PicturePropertyGrid(sitting);
  PictureWandPanel(sitting, 24);
  // The run with 8 cameras is finished before the first dialog opens, because it is an argument.
  // The report of the run with 24 isn't used.
  PictureTaskDialogs(sitting, PictureWandPanel(sitting, 8));
  PictureSynchronisation(sitting);
}
