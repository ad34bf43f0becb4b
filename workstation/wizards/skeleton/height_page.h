#pragma once

#include <functional>
#include <memory>

#include "workstation/wizards/shared/model_page.h"
#include "workstation/wizards/skeleton/body_measures.h"

// Gives the wizard's skeleton the performer's height and shoulder width as they are typed.
class CSkelWizHeightDlg : public ModelPage {
 public:
  // The controls of one of the two measures; of its three fields that of the chosen unit is shown.
  struct Fields {
    const char* name;
    int group;
    int centimetres;
    int feet_and_inches;
    int percent;
    int reset;
    int least;  // centimetres
    int most;
  };
  static constexpr Fields kHeight{"Height", 1378, 1252, 1258, 1254, 1266, 50, 300};
  static constexpr Fields kShoulders{"Width", 1379, 1257, 1261, 1263, 1267, 10, 100};
  static constexpr int kUnits = 1359;

  explicit CSkelWizHeightDlg(CWizardMainDlg& frame);

  void OnEnterPage(bool forward) override;

 private:
  enum class Units : int { kCentimetres, kFeetAndInches, kPercent /* not offered */ };

  void BuildPage(FormRows& rows) override;
  void AddMeasure(FormRows& rows, const Fields& fields, BodyMeasure& measure,
                  const std::function<void()>& apply);
  void OnLoadPage() override;
  void OnTick() override {}
  void ShowMeasure(const Fields& fields, const BodyMeasure& measure);
  void ReadHeight();
  void ReadShoulders();

  Units units_ = Units::kCentimetres;
  BodyMeasure height_ = BodyMeasure::OfCentimetres(180);
  BodyMeasure shoulders_;
  // What the skeleton came with, in metres at scale 1.
  std::weak_ptr<CSkeleton2> measured_skeleton_;
  float first_shoulder_width_ = 0;
};
