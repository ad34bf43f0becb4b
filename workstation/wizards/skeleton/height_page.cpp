/*
 * Writes typed body measures straight into the wizard's skeleton and reads them back from it. Each
 * measure has three fields over one BodyMeasure; an accepted entry in one of them replaces the
 * whole measure and then applies it to the skeleton. On a forward entry the page measures the
 * skeleton and keeps its shoulder width at scale 1 for the reset. The shoulders follow the height,
 * so code that sets the height must read the shoulders again afterwards.
 */
#include "workstation/wizards/skeleton/height_page.h"

#include <QComboBox>

#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/wizards/skeleton/number_fields.h"
#include "workstation/wizards/skeleton/skeleton_run.h"

CSkelWizHeightDlg::CSkelWizHeightDlg(CWizardMainDlg& frame)
    : ModelPage(SkeletonPage::kHeight, frame, Slot::kSkeleton,
                {.next_id = SkeletonPage::kFit,
                 .step = "Height",
                 .title = "Actor's Height",
                 .subtitle = "Enter the height of the actor"}) {}

void CSkelWizHeightDlg::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(224);
  rows.Note(1248, "Enter the height and shoulder width of the actor below.");
  rows.Choice(kUnits, {}, {"Units in cm", "Units in Feet/Inch"}, &units_)
      ->setAccessibleName("Units");

  rows.Heading("Skeleton Height", kHeight.group);
  AddMeasure(rows, kHeight, height_, [this] {
    SetHeightInCentimetres(*GetModel(), height_.centimetres);
    ReadShoulders();
  });
  rows.Button(kHeight.reset, "Reset", [this] {
    ResetHeight(*GetModel());
    ReadHeight();
    ReadShoulders();
  });

  rows.Heading("Shoulder Width", kShoulders.group);
  AddMeasure(rows, kShoulders, shoulders_, [this] {
    // The skeleton takes metres: 42 cm becomes 0.42. The cast comes before the division, or
    // whole-number division would make it 0.
    SetShoulderWidth(*GetModel(), static_cast<float>(shoulders_.centimetres) / 100);
  });
  rows.Button(kShoulders.reset, "Reset", [this] {
    SetShoulderWidth(*GetModel(), first_shoulder_width_ * GetModel()->GetScale());
    ReadShoulders();
  });
  rows.Note(1389, "This is the distance between the shoulder joints, not the width of the body.");
}

void CSkelWizHeightDlg::AddMeasure(FormRows& rows, const Fields& fields, BodyMeasure& measure,
                                   const std::function<void()>& apply) {
  const auto setter = [&](BodyMeasure (*convert)(int)) {
    // The handler outlives this call, so it copies the limits and `apply`; the measure stays a
    // reference, since it is a member of the page.
    return [=, &measure](int value) {
      const BodyMeasure entered = convert(value);
      // Tested after the conversion, because the percent field has limits of its own. An entry
      // outside the centimetre limits changes neither the measure nor the skeleton.
      if (entered.centimetres < fields.least || entered.centimetres > fields.most) return;
      measure = entered;
      apply();
    };
  };
  AddLengthField(rows, fields.centimetres, fields.name, {fields.least, fields.most, "cm"},
                 {[&] { return measure.centimetres; }, setter(BodyMeasure::OfCentimetres)});
  rows.Add(fields.feet_and_inches, "Feet/Inch",
           new FeetAndInchesBox(rows, BodyMeasure::OfCentimetres(fields.least).inches,
                                BodyMeasure::OfCentimetres(fields.most).inches,
                                setter(BodyMeasure::OfInches)));
  AddLengthField(rows, fields.percent, "Scale(%)", {10, 300},
                 {[&] { return measure.percent; }, setter(BodyMeasure::OfPercent)});
}

void CSkelWizHeightDlg::OnLoadPage() {
  ShowMeasure(kHeight, height_);
  ShowMeasure(kShoulders, shoulders_);
  const bool has_shoulders = GetModel() != nullptr && GetShoulderWidth(*GetModel());
  for (const int id : {kShoulders.group, kShoulders.centimetres, kShoulders.feet_and_inches,
                       kShoulders.percent, kShoulders.reset}) {
    EnableItem(id, has_shoulders);
  }
}

void CSkelWizHeightDlg::ShowMeasure(const Fields& fields, const BodyMeasure& measure) {
  Item<QSpinBox>(fields.feet_and_inches)->setValue(measure.inches);
  ShowItem(fields.centimetres, units_ == Units::kCentimetres);
  ShowItem(fields.feet_and_inches, units_ == Units::kFeetAndInches);
  ShowItem(fields.percent, units_ == Units::kPercent);
}

void CSkelWizHeightDlg::OnEnterPage(bool forward) {
  ShowTake();
  ShowFrontView();
  if (!forward) {
    // A review has left it in any pose, and the markers are measured in this one.
    GetModel()->ResetToReference();
    GetModel()->BumpReaders();
    return;
  }
  RunTakeIn();
  FrameMarkers();
  const CSkeleton2& skeleton = *GetModel();
  // Only a skeleton not seen before is measured. Entering again with the same one keeps its first
  // width, even if the user has changed it since.
  if (measured_skeleton_.lock() != GetModel()) {
    measured_skeleton_ = GetModel();
    // Divided by the scale, so that the reset can multiply by whatever the scale is then: 0.44 m
    // at scale 1.1 is kept as 0.40 and comes back as 0.48 at 1.2.
    first_shoulder_width_ = GetShoulderWidth(skeleton).value_or(0) / skeleton.GetScale();
  }
  ReadHeight();
  ReadShoulders();
}

void CSkelWizHeightDlg::ReadHeight() {
  height_ = BodyMeasure::OfCentimetres(GetHeightInCentimetres(*GetModel()));
}

void CSkelWizHeightDlg::ReadShoulders() {
  shoulders_ =
      BodyMeasure::OfCentimetres(CutOffToWhole(100 * GetShoulderWidth(*GetModel()).value_or(0)));
  // The width just read counts as 100 percent, whatever OfCentimetres made of it.
  shoulders_.percent = 100;
}
