#pragma once

#include <array>
#include <functional>
#include <memory>

#include "workstation/wizards/shared/model_page.h"

class CBone2;
class CBoneMarker;

// The two pages on which an existing skeleton is corrected. They follow the selection and show
// millimetres; an edit changes only the one value that it is about.

inline constexpr int kOffsetGroup = 1380;
inline constexpr std::array<int, 3> kOffsetFields = {1267, 1274, 1280};  // x, y, z

// The length of the selected bone, and for a thigh its offset from the hip.
class CSkelWizBoneEditDlg : public ModelPage {
 public:
  static constexpr int kSymmetrical = 1257;
  static constexpr int kLength = 1260;
  static constexpr int kReset = 1525;

  explicit CSkelWizBoneEditDlg(CWizardMainDlg& frame);

  void OnEnterPage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;
  void OnLoadPage() override;
  void OnTick() override;
  void ApplySymmetry();
  // Nothing happens once another bone is selected than the one that is shown.
  void EditBone(const std::function<void(CBone2&)>& edit);

  std::shared_ptr<CBone2> bone_;  // null for none
  bool symmetrical_ = true;
};

// The place of the selected marker on its bone.
class CSkelWizMarkerEditDlg : public ModelPage {
 public:
  static constexpr int kReset = 1526;

  explicit CSkelWizMarkerEditDlg(CWizardMainDlg& frame);

  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;
  void OnLoadPage() override;
  void OnTick() override;
  // Null unless it is one of the wizard's skeleton.
  std::shared_ptr<CBoneMarker> FindSelectedMarker() const;
  // Nothing happens once another marker is selected than the one that is shown.
  void EditMarker(const std::function<void(CBoneMarker&)>& edit);

  std::shared_ptr<CBoneMarker> marker_;  // null for none
};
