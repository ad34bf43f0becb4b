#pragma once

#include <QElapsedTimer>
#include <functional>

#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/ui/form.h"

class PropertyGrid;
class PropertyItem;

// The operator's panel for the three-marker wand: the settings, the buttons that lead from wanding
// to an applied result, and how far each camera has got.
class cCorvCalibrationDialog : public Form {
 public:
  enum Control {
    kWandGroup = 9000,
    kStartWanding = 9003,
    kReset = 9004,
    kOutputList = 9006,
    kEngineGroup = 9007,
    kSettingsGrid = 9008,
    kApplyResult = 9009,
    kCalculate = 9010,
    kVisualize = 9012,
    kStatusView = 9014,
    kExtend = 9025,
    kBlockVisible = 9027,
    kFoldSettings = 9028,
  };

  explicit cCorvCalibrationDialog(cModuleCorvCalibration& module);

  void ReloadSettingsGrid();
  // Ten times a second at the most. It may open one of the engine's warnings, and may be called
  // again while that is open.
  void RefreshStatus();

  // A reported result has been applied, and the ground plane comes next.
  std::function<void()> on_report_applied;

 private:
  void Build(FormRows& rows) override;
  void OnInitDialog() override;
  void OnLoad() override;

  // calibration_dialog_settings.cpp
  void AddSolverOptions(PropertyGrid& grid);
  void AddAcquisitionOptions(PropertyGrid& grid);
  void AddDisplayOptions(PropertyGrid& grid);
  void AddAdvancedOptions(PropertyGrid& grid);
  void AddWandOptions(PropertyGrid& grid);
  void FoldSettings(bool folded);
  void CopySettings();
  void OnSettingChanged(const PropertyItem* row);
  void FollowWandType();
  // Scrolls to the field for a custom wand's length, once the rows are new and can be seen.
  void LeadToLength();
  void RememberWandLengths() const;

  void StartWanding();
  // False when the operator has yet to enter the wand's measurements.
  bool ChooseWand();
  void Calculate();
  void Reset();
  void ApplyResult();
  void ReportResult(const CWandDisplayStore& result);
  void OfferObjectMode();

  // True when they have shown their warning.
  bool WarnOfCameraMode();
  bool WarnOfExtraMarkers();
  void BlockMarkers();
  void ShowStatus();

  cModuleCorvCalibration& module_;

  // What the grid's rows are bound to.
  CWandCalibrationSettings settings_;
  double wand_length_ = 0;      // millimetres
  double center_distance_ = 0;  // millimetres
  // Good while there is a window.
  PropertyItem* wand_type_row_ = nullptr;
  PropertyItem* wand_length_row_ = nullptr;
  PropertyItem* center_distance_row_ = nullptr;
  PropertyItem* camera_group_row_ = nullptr;
  PropertyItem* sample_spacing_row_ = nullptr;

  bool leads_to_length_ = false;
  bool wanding_suffices_ = false;
  bool may_wand_ = true;
  bool may_calculate_ = false;
  bool may_apply_ = false;

  QElapsedTimer since_status_;
  bool status_is_current_ = false;  // else the next refresh doesn't wait
  bool shows_engine_ = false;
  bool is_solving_ = false;
  bool mode_warning_is_open_ = false;
};
