/*
 * Builds one wizard frame for four kinds of wizard: a table pairs the page and command functions
 * of a kind, and MakeWizards applies the first through a callback and the second in a loop.
 */
#include "workstation/wizards/wizards.h"

#include "workstation/shell/frame/main_frame.h"
#include "workstation/wizards/calibration/calibration_wizard.h"
#include "workstation/wizards/face/face_wizard.h"
#include "workstation/wizards/rigid-body/rigid_body_wizard.h"
#include "workstation/wizards/skeleton/skeleton_wizard.h"

namespace {

struct WizardKind {
  void (*add_pages)(CWizardMainDlg& frame, WizardPages& pages);
  void (*handle_commands)(CWizardMainDlg& frame, CommandHub& commands);
};

// A row added here reaches both loops in MakeWizards, which follow this order.
constexpr WizardKind kWizardKinds[] = {
    {AddCalibrationPages, HandleCalibrationCommands},
    {AddFacePages, HandleFaceCommands},
    {AddRigidBodyPages, HandleRigidBodyCommands},
    {AddSkeletonPages, HandleSkeletonCommands},
};

}  // namespace

std::unique_ptr<CWizardMainDlg> MakeWizards(CMainFrame& main_frame) {
  auto wizards =
      std::make_unique<CWizardMainDlg>(main_frame, [](CWizardMainDlg& frame, WizardPages& pages) {
        // The frame comes as an argument because `wizards` has no value until make_unique returns.
        for (const WizardKind& kind : kWizardKinds) kind.add_pages(frame, pages);
      });
  // Needs the constructed frame, which the handlers take by reference.
  for (const WizardKind& kind : kWizardKinds) {
    kind.handle_commands(*wizards, main_frame.GetCommands());
  }
  return wizards;
}
