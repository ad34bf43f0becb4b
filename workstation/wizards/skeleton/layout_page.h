#pragma once

#include <memory>
#include <string>

#include "workstation/wizards/frame/wizard_page.h"
#include "workstation/wizards/skeleton/skeleton_run.h"

class CSkeleton2;

// Asks for the marker layout, or for a skeleton file to edit. That decides the wizard's route, and
// Next makes the wizard's skeleton, each time a fresh one.
class CSkelWizSelTypeDlg : public CWizardPageDlg {
 public:
  static constexpr int kCreateNew = 1465;
  static constexpr int kEditExisting = 1466;
  static constexpr int kFileField = 1523;
  static constexpr int kBrowse = 1524;
  static constexpr int kSkipInstructions = 1464;

  CSkelWizSelTypeDlg(CWizardMainDlg& frame, SharedSkeletonRun run);

  bool CanLeavePage(bool forward) override;
  void OnLeavePage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;
  void AddLayouts(FormRows& rows);
  void OnInitDialog() override { UpdateFlow(); }
  void OnLoadPage() override;
  void UpdateFlow();
  void Browse();
  // Throws when the file can't be read or holds something else.
  std::shared_ptr<CSkeleton2> MakeSkeleton() const;

  const SharedSkeletonRun run_;
  bool edits_existing_ = false;
  int layout_ = 36;
  bool skips_instructions_ = false;
  std::string path_;
  std::shared_ptr<CSkeleton2> skeleton_;  // from CanLeavePage to OnLeavePage
  std::string made_from_;                 // its file, when it is edited
};
