/*
 * Runs the synchronisation dialog, either as a panel in a given parent or inside a popup of its
 * own. Edits go into choices_ and mode_ and only mark the dialog as pending; Apply hands them on,
 * and Reload replaces them with what the camera manager has. OnLoad derives from that state which
 * panel is visible and which buttons are enabled. Apart from this, RefreshStatus is meant to be
 * called repeatedly and updates the device name and the input readings.
 */
#include "workstation/calibration-modules/windows/synchronization_dialog.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QDialog>
#include <QPushButton>
#include <QShowEvent>

#include "camera-library/devices/camera_manager.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/ui/controls/property_grid.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"

namespace {

void TellSyncError(const SyncError& error) {
  TaskDialog dialog{.title = error.caption,
                    .icon = TaskDialog::Icon::kError,
                    .content = error.text,
                    .buttons = {{TaskDialog::kOk, "OK"}},
                    .default_button = TaskDialog::kOk};
  GetPrompt().RunTaskDialog(dialog);
}

}  // namespace

class cSynchronizationDialog::Popup : public QDialog {
 public:
  Popup(cSynchronizationDialog& dialog, QWidget* parent) : QDialog(parent), dialog_(dialog) {
    setObjectName(QString::number(kPopupId));
    setWindowTitle(dialog.GetTitle());
    auto* const layout = new QVBoxLayout(this);
    layout->setContentsMargins(QMargins() + Theme::kStep);
    layout->addWidget(dialog.Open());
    resize(440, 720);
  }

 private:
  // A spontaneous show event comes from the window system, for example when a minimised window is
  // restored, and must not reload. Edits not yet applied also survive closing and reopening.
  void showEvent(QShowEvent* event) override {
    // Another device may have come while it was closed.
    if (!event->spontaneous() && !dialog_.is_pending_) dialog_.Reload();
    QDialog::showEvent(event);
  }

  cSynchronizationDialog& dialog_;
};

// The popup holds the form's window and a reference to this dialog, so it goes first. The QPointer
// is null if a parent has already deleted it.
cSynchronizationDialog::~cSynchronizationDialog() { delete popup_; }

// Once the form lives in the popup, a request for the panel gets the popup too, since there is one
// window for both.
QWidget* cSynchronizationDialog::GetPanel(QWidget* parent) {
  if (popup_ != nullptr) return popup_;
  return HasWindow() ? GetWindow() : Open(parent);
}

// If the panel was opened earlier, no popup is made and the panel's window is returned.
QWidget* cSynchronizationDialog::GetPopup(QWidget* parent) {
  if (!HasWindow()) {
    popup_ = new Popup(*this, parent);
    // The popup's constructor has opened the form, so the heading exists by now. This text stays
    // until ShowDeviceName first replaces it.
    SetItemText(kDeviceGroup, "Junctra Sync Control");
  }
  return GetPanel(parent);
}

void cSynchronizationDialog::Build(FormRows& rows) {
  rows.Heading("Synchronization Control", kDeviceGroup);
  FormRows line(*this, rows.Add(0, {}, new QWidget), Flow::kLine);
  line.Choice(kMode, {},
              {"Default - Free Run", "Custom Synchronization", "3D Glasses Synchronization"},
              &mode_, [this] { OnModeChosen(); })
      ->setAccessibleName("Synchronization Mode");
  line.Stretch();
  line.Button(kDefaults, "Defaults", [this] {
    mode_ = eSyncMode::kDefault;
    FollowRules();
    is_pending_ = offers_defaults_ = false;
  });
  line.Button(kApply, "Apply", [this] { Apply(); })
      ->setToolTip("Not during a take, which has one rate from its first frame to its last");

  rows.Heading("Details", kDetailsGroup);
  auto* const details = rows.Add(0, {}, new QWidget, true);
  FormRows panels(*this, details, Flow::kLine);
  panels.Add(kFreeRunPanel, {}, MakeEmptyHint("Set Frame Rate in Camera Properties."), true);
  for (const int id : {kGlassesGrid, kCustomGrid}) {
    auto* const grid = panels.Add(id, {}, new PropertyGrid, true);
    grid->setAccessibleName("Details");
    QObject::connect(grid, &PropertyGrid::ValueChanged,
                     [this](PropertyItem* row) { OnValueChanged(row); });
    QObject::connect(grid, &PropertyGrid::EditChanged, [this] { OnEditChanged(); });
  }
  rows.Button(kTakeSnapshot, "Take Snapshot",
              [] { Vistrel::CameraManager::X().SoftwareTrigger(); });
}

void cSynchronizationDialog::OnInitDialog() {
  Item<QPushButton>(kApply)->setDefault(true);
  ShowItem(kDefaults, false);
  offers_defaults_ = false;
  // With no name recorded, the next ShowDeviceName writes the heading even if the device name is
  // empty.
  device_name_.reset();
  Reload();
}

void cSynchronizationDialog::Reload() {
  // What is applied here is shown already, beside what was chosen for the other modes.
  if (!HasWindow() || is_applying_) return;
  // This comes before RebuildGrids, which picks its rows by the features held in choices_. Edits
  // not yet applied are lost here.
  choices_.FollowCameraManager();
  mode_ = choices_.custom.mode;
  is_pending_ = false;
  RebuildGrids();
  Load();
}

void cSynchronizationDialog::OnLoad() {
  // Any mode other than the two with a grid falls back to this panel, so exactly one of the three
  // is shown.
  ShowItem(kFreeRunPanel, mode_ != eSyncMode::kCustom && mode_ != eSyncMode::kGoggles);
  ShowItem(kGlassesGrid, mode_ == eSyncMode::kGoggles);
  ShowItem(kCustomGrid, mode_ == eSyncMode::kCustom);
  ShowItem(kTakeSnapshot, mode_ == eSyncMode::kCustom);
  EnableItem(kTakeSnapshot, choices_.custom.inputSource == kUsbSync);
  EnableItem(kApply, is_pending_ && MayChangeFrameRate());
  EnableItem(kDefaults, offers_defaults_);
}

// --- What the user does ---

void cSynchronizationDialog::OnModeChosen() {
  FollowRules();
  is_pending_ = true;
}

// Limits the edited value first, then updates the dependent rows and the buttons. The message
// comes last, so that the dialog already shows the outcome behind it.
void cSynchronizationDialog::OnValueChanged(const PropertyItem* row) {
  std::optional<SyncError> error;
  if (row == rows_.internal_rate) error = choices_.LimitInternalRate();
  if (row == rows_.offset) error = choices_.LimitSyncOffset();
  if (row != rows_.camera_sync) FollowRules();
  OnEditChanged();
  if (error) TellSyncError(*error);
}

void cSynchronizationDialog::OnEditChanged() {
  is_pending_ = offers_defaults_ = true;
  Load();
}

void cSynchronizationDialog::Apply() {
  // Takes over what the grids still hold, so that Apply works with the latest entries.
  for (const int id : {kGlassesGrid, kCustomGrid}) Item<PropertyGrid>(id)->Store();
  // Makes a Reload that is called from within choices_.Apply return at once; it would otherwise
  // overwrite the choices being applied.
  is_applying_ = true;
  const std::optional<SyncError> error = choices_.Apply(mode_);
  is_applying_ = false;
  if (error) TellSyncError(*error);
  // An error of this kind leaves the entries and the pending mark in place, so the user can
  // correct them and apply again.
  if (error && error->keeps_pending) return;
  if (error) return Reload();  // to what is in force
  is_pending_ = false;
  offers_defaults_ = mode_ != eSyncMode::kDefault;
}

// --- The device ---

void cSynchronizationDialog::RefreshStatus() {
  constexpr int kIntervalMs = 1000;
  if (!HasWindow() || !GetWindow()->isVisible()) return;
  EnableItem(kApply, is_pending_ && MayChangeFrameRate());
  // Inputs are read at most once a second: with calls every 300 ms, a reading at 0 is followed by
  // the next at 1200. The Apply button is updated above this check, as its state may change
  // between readings.
  if (since_inputs_.isValid() && since_inputs_.elapsed() < kIntervalMs) return;
  ShowDeviceName();
  // Free run shows no inputs. The timer isn't restarted here, so a change to another mode needn't
  // wait for a fresh interval.
  if (Item(kFreeRunPanel)->isVisible()) return;
  since_inputs_.start();
  ShowInputs();
}

void cSynchronizationDialog::ShowDeviceName() {
  constexpr int kLongestName = 127;
  const QString name = ToQt(Vistrel::CameraManager::X().SyncDeviceName()).left(kLongestName);
  // Skips rewriting the heading when the name is the same but for upper and lower case.
  if (device_name_ && device_name_->compare(name, Qt::CaseInsensitive) == 0) return;
  device_name_ = name;
  SetItemText(kDeviceGroup,
              "Synchronization: " + (name.isEmpty() ? "No sync device connected" : name));
}

void cSynchronizationDialog::ShowInputs() {
  // Starts with a value for the host to fill in, and is emptied if there is no reading. Needs
  // device_name_ to be set, which is why RefreshStatus calls ShowDeviceName first.
  std::optional<SyncInputStatus> status(std::in_place);
  // Of a device that has gone, the host still has the last signals.
  if (device_name_->isEmpty() || !GetModuleHost().GetSyncInputStatus(*status)) status.reset();
  if (rows_.final_rate != nullptr) {
    rows_.final_rate->SetText(ToQt(choices_.DescribeFinalRate(status)));
  }
  for (const MonitorRow& monitor : rows_.monitors) {
    monitor.row->SetText(ToQt(DescribeSyncInput(status, monitor.input)));
  }
}
