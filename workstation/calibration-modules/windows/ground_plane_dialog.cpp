/*
 * Sets the wand's ground plane at a vertical offset and shifts the capture volume along three
 * axes. Build reads the saved offset and binds the controls to the dialog's fields, so each button
 * handler first stores what the controls hold and then works from those fields. The fields are in
 * millimetres and are divided by 1000 for the wand calls. A wand call that returns false brings up
 * a task dialog.
 */
#include "workstation/calibration-modules/windows/ground_plane_dialog.h"

#include <QLineEdit>
#include <QRegularExpression>

#include "workstation/calibration-modules/modules/module_interface.h"
#include "workstation/calibration-modules/wand/ground_plane.h"
#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/calibration-modules/windows/task_dialogs.h"
#include "workstation/ui/controls/property_grid.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"

namespace {

constexpr const char* kVerticalOffsetSetting = "GroundPlaneVertOffset";

// 0 without one.
int LeadingInteger(const QString& text) {
  // Whatever follows the digits is dropped, so "55.9 mm" gives 55. A number too large for an int
  // also gives 0.
  return QRegularExpression(R"(^\s*[-+]?\d+)").match(text).captured().toInt();
}

}  // namespace

cCorvGroundPlaneDialog::cCorvGroundPlaneDialog(cModuleCorvCalibration& module)
    : Form(cModuleCorvCalibration::kGroundPlaneDialog, "Ground Plane"), module_(module) {}

void cCorvGroundPlaneDialog::Build(FormRows& rows) {
  GetModuleHost().GetSetting(kVerticalOffsetSetting, &vertical_offset_);
  offset_text_ = std::to_string(vertical_offset_);

  rows.Heading("Ground Plane", kGroundPlaneGroup);
  rows.Text(kVerticalOffset, "Vertical Offset (mm)", &offset_text_)->setAlignment(Qt::AlignRight);
  rows.Button(kSetGroundPlane, "Set Ground Plane", [this] { SetGroundPlane(); });

  rows.Heading("Capture Volume Translation", kTranslationGroup);
  auto* const grid = rows.Add(kTranslationGrid, {}, new PropertyGrid);
  grid->setAccessibleName("Capture Volume Translation");
  grid->SetHeightInRows(4);
  PropertyItem& axes = grid->AddCategory("Capture Volume Translation (mm)");
  axes.AddDecimal("X", &translation_[0]);
  axes.AddDecimal("Y", &translation_[1]);
  axes.AddDecimal("Z", &translation_[2]);
  rows.Buttons({{kUndo, "Undo", [this] { Translate(-1); }},
                {kApplyTranslation, "Apply Translation", [this] { Translate(1); }}});
}

void cCorvGroundPlaneDialog::SetGroundPlane() {
  Store();
  vertical_offset_ = LeadingInteger(ToQt(offset_text_));
  offset_text_ = std::to_string(vertical_offset_);
  // Saved before the attempt, so the setting is written even if the plane can't be set.
  GetModuleHost().SetIntSetting(kVerticalOffsetSetting, vertical_offset_);
  // The divisor is a double to keep the fraction: 55 gives 0.055, where integer division would
  // give 0.
  if (!SetWandGroundPlane(module_, vertical_offset_ / 1000.0)) {
    CDwenTaskDialog("SetCorvGroundPlaneError").DoModal();
  }
}

void cCorvGroundPlaneDialog::Translate(int direction) {
  Item<PropertyGrid>(kTranslationGrid)->Store();
  // With X at 250 this gives 0.25 for direction 1 and -0.25 for -1. Undo therefore reverses what
  // the grid holds now, not a remembered move.
  const auto metres = [&](int axis) { return direction * translation_[axis] / 1000; };
  if (!TranslateWandVolume(module_, metres(0), metres(1), metres(2))) {
    CDwenTaskDialog("SetCorvTranslateError").DoModal();
  }
}
