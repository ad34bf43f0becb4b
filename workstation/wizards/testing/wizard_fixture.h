#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QPushButton>
#include <optional>

#include "workstation/calibration-modules/windows/module_windows.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/cameras/windows/camera_page.h"
#include "workstation/cameras/windows/capture_bar.h"
#include "workstation/cameras/windows/video_pane.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/testing/parts_for_tests.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/pane/pane.h"
#include "workstation/wizards/wizards.h"

// The real main window with its panes and wizards, a new project, devices without a network, and a
// user who answers by a script.
class WizardTest : public testing::Test {
 protected:
  using enum CWizardMainDlg::Button;

  WizardTest() {
    cVistrelStartupSettings::X().EnableEthernetDevices(false);
    PlugInModuleWindows();
    parts_.scene_pane = std::make_unique<C3DPane>();
    parts_.camera_pane = std::make_unique<CVideoPane>();
    parts_.capture_bar = std::make_unique<CCameraControlDlg>();
    parts_.pages.back() = std::make_unique<CLMCamParamPageDlg>();
    parts_.make_wizards = MakeWizards;
    main_.emplace(parts_, nullptr);
    document_.emplace();
    document_->OnNewDocument();
    document_->SetPathName(folder_ / "project.mcp", false);
  }
  ~WizardTest() override {
    main_->AbandonWizard();
    SetCaptureSpace(CaptureSpace::kFullBody);
    document_.reset();
    main_.reset();
    CurrentAppMode = AppMode::kCapture;
    SetReconstructionSettings({});
    SetCaptureVolumeLimits({});
    Vistrel::CameraManager::DestroyInstance();
  }

  CWizardMainDlg& Wizard() { return static_cast<CWizardMainDlg&>(main_->GetWizards()); }
  bool Run(Command command) { return main_->GetCommands().Run(command); }
  // 0 while no wizard runs.
  int PageId() { return Wizard().GetWindow() != nullptr ? Wizard().GetCurrentPage()->GetId() : 0; }

  // Of the current page, also within what it has borrowed; else of the frame.
  template <typename Control = QWidget>
  Control* Find(int id) {
    const QString name = QString::number(id);
    auto* const control = Wizard().GetCurrentPage()->GetWindow()->findChild<Control*>(name);
    return control != nullptr ? control : Wizard().GetWindow()->findChild<Control*>(name);
  }
  bool CanPress(int id) {
    const auto* const button = Find<QAbstractButton>(id);
    return button != nullptr && button->isEnabled() && button->isVisible();
  }
  void Press(int id) {
    ASSERT_TRUE(CanPress(id)) << id << " on page " << PageId();
    Find<QAbstractButton>(id)->click();
  }
  // The text of the only blue button in sight, as the user is to press it next; several are joined.
  std::string BlueButton() {
    std::string texts;
    for (const auto* const button : Wizard().GetWindow()->findChildren<QPushButton*>()) {
      const bool is_blue = button->property("next").toBool() && button->isEnabled();
      if (is_blue && button->isVisible()) texts += button->text().remove('&').toStdString();
    }
    return texts;
  }
  // By the close box, which works whatever the buttons do.
  void ExitWizard() {
    prompt_.answers = {Answer::kYes};
    Wizard().GetWindow()->close();
  }

  TestFolder folder_;
  ScriptedPrompt prompt_;
  WindowParts parts_ = MakeQuietParts();
  std::optional<CMainFrame> main_;
  std::optional<CMoCapDoc> document_;
  std::vector<std::unique_ptr<MarkerDevice>> devices_;
};
