#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <vector>

#include "workstation/calibration-modules/sync/sync_choices.h"
#include "workstation/calibration-modules/sync/sync_module.h"
#include "workstation/ui/form.h"

class PropertyGrid;
class PropertyItem;

// Chooses between free run, custom synchronisation and 3D glasses, with a panel for each, and shows
// what arrives at the synchronisation device's inputs.
class cSynchronizationDialog : public Form, public SyncModuleWindow {
 public:
  static constexpr int kPanelId = 7000;
  static constexpr int kPopupId = 7005;
  enum Control {
    kDeviceGroup = 7202,
    kDetailsGroup = 7205,
    kFreeRunPanel = 7217,
    kGlassesGrid = 7218,
    kApply = 7219,
    kDefaults = 7220,
    kCustomGrid = 7221,
    kMode = 7228,
    kTakeSnapshot = 7233,
  };

  cSynchronizationDialog() : Form(kPanelId, "Synchronization") {}
  ~cSynchronizationDialog() override;

  QWidget* GetPanel(QWidget* parent) override;
  QWidget* GetPopup(QWidget* parent) override;
  void Reload() override;
  void RefreshStatus() override;

 private:
  class Popup;

  struct MonitorRow {
    PropertyItem* row;
    size_t input;
    const int* chosen_source;  // the row is dim unless that is its input
  };
  // Good while there is a window; null for what the device doesn't offer.
  struct Rows {
    PropertyItem* internal_rate = nullptr;
    PropertyItem* offset = nullptr;
    PropertyItem* input_trigger = nullptr;
    PropertyItem* usb_control = nullptr;
    PropertyItem* divider = nullptr;
    PropertyItem* multiplier = nullptr;
    PropertyItem* final_rate = nullptr;
    PropertyItem* trigger_edge = nullptr;
    PropertyItem* camera_sync = nullptr;
    std::vector<PropertyItem*> pulses;
    std::vector<MonitorRow> monitors;
  };

  void Build(FormRows& rows) override;
  void OnInitDialog() override;
  void OnLoad() override;
  void OnModeChosen();
  void OnValueChanged(const PropertyItem* row);
  void OnEditChanged();
  void Apply();
  void ShowDeviceName();
  void ShowInputs();

  // synchronization_dialog_grids.cpp
  void AddControlRows(PropertyGrid& grid);
  void AddInputRows(PropertyGrid& grid);
  void AddOutputRows(PropertyGrid& grid);
  void AddMonitorRows(PropertyItem& category, size_t first, size_t last, const int* chosen_source);
  void AddGlassesRows(PropertyGrid& grid);
  void AddGlassesSourceRows(PropertyItem& stereo);
  void AddGlassesTypeRows(PropertyItem& stereo);
  void RebuildGrids();
  void FollowRules();

  SyncChoices choices_;
  eSyncMode mode_ = eSyncMode::kDefault;
  Rows rows_;
  bool is_pending_ = false;  // something is changed and not yet applied
  bool is_applying_ = false;
  bool offers_defaults_ = false;

  QPointer<QWidget> popup_;
  std::optional<QString> device_name_;  // as it is shown
  QElapsedTimer since_inputs_;
};
