/*
 * Fills the settings grid and carries values between its rows, the dialog's own copy and the
 * module. Rows are bound by pointer to settings_ and to the two lengths in millimetres, so
 * CopySettings has to bring these up to date before rows are built or loaded. An edit arrives in
 * OnSettingChanged, goes to the module and is read back from there. Rebuilding the grid replaces
 * the rows, so the kept row pointers are good only until the next rebuild.
 */
#include <algorithm>
#include <utility>

#include "camera-library/core/frames/camera_traits.h"
#include "camera-library/devices/camera.h"
#include "workstation/calibration-modules/modules/module_interface.h"
#include "workstation/calibration-modules/windows/calibration_dialog.h"
#include "workstation/ui/controls/property_grid.h"

// The settings grid of the calibration dialog.

namespace {

using WandSettings = CWandCalibrationSettings;

constexpr double kWandMillimetres = 1000;  // in a metre

PropertyChoices LensChoicesFor(const Vistrel::Camera* camera) {
  using enum WandSettings::LensOption;
  // A group without a camera gives null here and gets the longer list. kNarrowLens is in both
  // lists, under different labels.
  if (camera != nullptr &&
      (camera->IsEthernet() || Vistrel::TraitsOf(camera->Revision()).wand_lens)) {
    return {
        {"Auto Select", kAutoSelectLens}, {"5.5mm (Standard)", kNarrowLens}, {"8.0mm", kLongLens}};
  }
  return {{"Auto Select", kAutoSelectLens},
          {"5.5mm (Narrow)", kNarrowLens},
          {"4.5mm", kNormalLens},
          {"3.5mm (Wide)", kWideLens},
          {"2.1mm (Very Wide)", kVeryWideLens}};
}

}  // namespace

void cCorvCalibrationDialog::CopySettings() {
  // Overwrites whatever in settings_ has not gone to the module yet.
  settings_ = module_.GetSettings();
  // The settings hold metres and the grid shows millimetres: 0.6125 becomes 612.5.
  wand_length_ = settings_.wandLength * kWandMillimetres;
  center_distance_ = settings_.wandCenterOffset * kWandMillimetres;
}

void cCorvCalibrationDialog::ReloadSettingsGrid() {
  auto* const grid = Item<PropertyGrid>(kSettingsGrid);
  // There is no grid without a window; the rows are then made when the dialog is initialised.
  if (grid == nullptr) return;
  CopySettings();
  // The order of the calls is that of the categories, but it matters for the values, too:
  // AddAcquisitionOptions brings the camera group into range before AddAdvancedOptions looks up a
  // camera of that group.
  grid->Rebuild([&] {
    AddSolverOptions(*grid);
    AddAcquisitionOptions(*grid);
    AddDisplayOptions(*grid);
    AddAdvancedOptions(*grid);
    AddWandOptions(*grid);
  });
  FollowWandType();
  // Only noted here, because the grid may not be visible yet. The next refresh with a visible
  // window does the scrolling, and a reload with another wand type calls it off.
  leads_to_length_ = settings_.wandType == WandSettings::kCustomWand;
}

void cCorvCalibrationDialog::LeadToLength() {
  // Taking the flag makes this happen once per reload, so the selection doesn't jump back at each
  // refresh.
  if (!std::exchange(leads_to_length_, false)) return;
  FoldSettings(false);
  auto* const grid = Item<PropertyGrid>(kSettingsGrid);
  grid->Select(center_distance_row_);  // so that it comes into sight, too
  // Selected last, so that the length is the row left selected.
  grid->Select(wand_length_row_);
}

void cCorvCalibrationDialog::AddSolverOptions(PropertyGrid& grid) {
  PropertyItem& options = grid.AddCategory("Solver Options");
  options.AddChoice("Quality", &settings_.level,
                    {{"Low (faster)", WandSettings::kLow},
                     {"Medium", WandSettings::kMedium},
                     {"High", WandSettings::kHigh},
                     {"Very High (slower)", WandSettings::kVeryHigh}});
  options.AddChoice("Calibration Type", &settings_.calibrationType,
                    {{"Full", WandSettings::kFull},
                     {"Refine", WandSettings::kRefine},
                     {"Visualize Only", WandSettings::kVisualizeOnly}});
  options.AddChoice("Solver Scope", &settings_.solverScope,
                    {{"All", WandSettings::kAll},
                     {"Extrinisc + Focal", WandSettings::kExtrinsicAndFocal},
                     {"Extrinsic Only", WandSettings::kExtrinsicOnly},
                     {"Intrinsic Only", WandSettings::kIntrinsicOnly}});
  // Kept because a change of this row is handled differently, and because the two lengths below
  // are its children: folding it hides them.
  wand_type_row_ = &options.AddChoice("Quellin", &settings_.wandType,
                                      {{"Large (500mm)", WandSettings::kLargeWand},
                                       {"Medium (400mm)", WandSettings::kMediumWand},
                                       {"Small (250mm)", WandSettings::kSmallWand},
                                       {"Custom", WandSettings::kCustomWand}});
  // Bound to the dialog's millimetre values and not to settings_, so OnSettingChanged must convert
  // them back.
  wand_length_row_ = &wand_type_row_->AddDecimal("Wand Length (mm)", &wand_length_);
  center_distance_row_ = &wand_type_row_->AddDecimal("Center Distance (mm)", &center_distance_);
}

void cCorvCalibrationDialog::AddAcquisitionOptions(PropertyGrid& grid) {
  PropertyItem& options = grid.AddCategory("Data Acquisition");
  options.AddInteger("Sampling Speed %", &settings_.samplingSpeed).SetSlider(10, 100);
  options.AddInteger("Min Camera Coverage %", &settings_.minCameraCoverage).SetSlider(1, 100);
  options.AddChoice("Stationary Markers", &settings_.stationaryMarkers,
                    {{"Block", 1}, {"Unblocked", 0}});

  const int count = GetModuleHost().CameraGroupCount();
  // Brings a group that no longer exists into range: group 3 with two groups left becomes 1. With
  // no groups, count - 1 is -1 and the outer max makes it 0. The module learns of this only with
  // the next change of a setting.
  settings_.frameChannel = std::max(0, std::min(settings_.frameChannel, count - 1));
  PropertyChoices groups;
  // The label counts from 1, the stored value from 0.
  for (int i = 0; i < count; ++i) groups.push_back({QString("Group #%1").arg(i + 1), i});
  camera_group_row_ = &options.AddChoice("Camera Group", &settings_.frameChannel, groups);
}

void cCorvCalibrationDialog::AddDisplayOptions(PropertyGrid& grid) {
  const PropertyChoices shown = {{"Show", 1}, {"Hide", 0}};
  PropertyItem& options = grid.AddCategory("Display Options");
  options.AddChoice("Solver Visualizations", &settings_.showVisualizations, shown);
  options.AddChoice("Lens Distortion", &settings_.showLensDistortion, shown);
  options.AddChoice("Cameras", &settings_.showCameras, shown);
  options.AddChoice("Wanding Projection", &settings_.showWandingProjection, shown);
  PropertyItem& error =
      options.AddChoice("Projection Error", &settings_.showProjectionError, shown);
  error.AddDecimal("Residual Error (mm)", &settings_.residualErrorScale, "%.2f");
  error.AddDecimal("Wand Error (mm)", &settings_.wandErrorScale, "%.2f");
  // Kept so that OnSettingChanged can recognise the one row that asks for a refresh.
  sample_spacing_row_ =
      &error.AddInteger("Sample Spacing", &settings_.sampleSpacing).SetSlider(1, 10);
  error.SetExpanded();
}

void cCorvCalibrationDialog::AddAdvancedOptions(PropertyGrid& grid) {
  const PropertyChoices truth = {{"True", 1}, {"False", 0}};
  PropertyItem& options = grid.AddCategory("Advanced Options").SetExpanded(false);
  // The first camera of the chosen group decides which lenses are offered, which is why a change
  // of group rebuilds the grid.
  options.AddChoice("Lens Type", &settings_.lensOption,
                    LensChoicesFor(GetModuleHost().GetGroupCamera(settings_.frameChannel, 0)));
  options.AddChoice("Single Focal", &settings_.singleFocal, truth);
  options.AddChoice("Lock Principal Point", &settings_.lockPrincipalPoint, truth);
  options.AddChoice("Wand Constraint", &settings_.wandConstraint,
                    {{"Disabled", WandSettings::kConstraintDisabled},
                     {"Initial Fit", WandSettings::kConstraintInitialFit},
                     {"Always", WandSettings::kConstraintAlways}});
  options.AddChoice("3rd Order Intrinsics", &settings_.thirdRadial,
                    {{"Final Phase", WandSettings::kThirdRadialFinalPhase},
                     {"Always", WandSettings::kThirdRadialAlways},
                     {"False", WandSettings::kThirdRadialNever}});
  options.AddChoice("Solver Thread", &settings_.solverPriority,
                    {{"Highest Priority", 2}, {"High Priority", 1}, {"Normal Priority", 0}});
  options.AddChoice(
      "Apply Result", &settings_.applyResult,
      {{"Continuous", WandSettings::kContinuous}, {"Apply Button", WandSettings::kApplyButton}});
}

void cCorvCalibrationDialog::AddWandOptions(PropertyGrid& grid) {
  PropertyItem& options = grid.AddCategory("Wand Acquisition").SetExpanded(false);
  options.AddInteger("Imager Border (pixels)", &settings_.imagerBorder);
  options.AddInteger("Min Object Size (pixels)", &settings_.minObjectSize);
  options.AddInteger("Max Object Size (pixels)", &settings_.maxObjectSize);
  options.AddInteger("Min Feature Size (pixels)", &settings_.minFeatureSize);
  options.AddInteger("Min Camera Distance (mm)", &settings_.minCameraDistance);
  options.AddDecimal("Min Object Roundness", &settings_.minRoundness, "%.2f");
}

// Takes over an edit, or a change made by code if `row` is null. The whole copy goes to the
// module, so settings_ must hold current values in all its other fields as well.
void cCorvCalibrationDialog::OnSettingChanged(const PropertyItem* row) {
  if (!HasWindow()) return;
  if (row == wand_type_row_) GetModuleHost().SetIntSetting("QuellinType", settings_.wandType);
  // Comes before the module sees the change. When the wand type was changed, these are therefore
  // still the lengths of the former wand.
  RememberWandLengths();
  settings_.wandLength = wand_length_ / kWandMillimetres;
  settings_.wandCenterOffset = center_distance_ / kWandMillimetres;
  settings_.restartRequest = true;
  // A request that is still pending in the module is kept; writing plain false would cancel it.
  settings_.refreshRequest = row == sample_spacing_row_ || module_.GetSettings().refreshRequest;
  module_.SetSettings(settings_);

  // A new group can change the lens choices, and a new wand type brings its own lengths. The
  // rebuild replaces the rows, so `row` must not be used after it.
  if (row == camera_group_row_ || row == wand_type_row_) return ReloadSettingsGrid();
  // Shows what the module made of the settings, which need not be what was sent.
  CopySettings();
  Item<PropertyGrid>(kSettingsGrid)->Load();
  FollowWandType();
}

void cCorvCalibrationDialog::FollowWandType() {
  const bool is_custom = settings_.wandType == WandSettings::kCustomWand;
  // The lengths can be seen and edited for a custom wand only; for the others they are given by
  // the type.
  wand_type_row_->SetExpanded(is_custom);
  wand_length_row_->SetReadOnly(!is_custom);
  center_distance_row_->SetReadOnly(!is_custom);
}

void cCorvCalibrationDialog::RememberWandLengths() const {
  // The host's stored lengths are in metres, like those in the module's settings.
  GetModuleHost().SetDoubleSetting("QuellinLength", wand_length_ / kWandMillimetres);
  GetModuleHost().SetDoubleSetting("QuellinCenterOffset", center_distance_ / kWandMillimetres);
}
