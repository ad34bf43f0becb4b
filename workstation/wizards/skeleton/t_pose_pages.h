#pragma once

#include <cstdint>
#include <memory>
#include <set>

#include "workstation/wizards/shared/capture_page.h"
#include "workstation/wizards/shared/data_source_page.h"

class CLumoraCam;
class QListWidgetItem;

// Where the T-pose comes from, beside a figure that shows it.
class CSkelWizTPoseSourceDlg : public DataSourcePage {
 public:
  static constexpr int kCurrentProject = 1026;
  static constexpr int kOtherFile = 1027;
  static constexpr int kRecordNew = 1028;
  static constexpr int kFileField = 1258;

  explicit CSkelWizTPoseSourceDlg(CWizardMainDlg& frame);

  void OnEnterPage(bool forward) override;

 private:
  void BuildPage(FormRows& rows) override;
};

// Records the T-pose. Cameras whose infrared filter can be switched may film it meanwhile as scene
// cameras, which they stay until the wizard ends.
class CSkelWizTPoseDlg : public CapturePage {
 public:
  static constexpr int kSceneCameras = 1003;
  static constexpr int kFilterBox = 1294;
  static constexpr int kExposureField = 1653;
  static constexpr int kExposureSlider = 1654;

  explicit CSkelWizTPoseDlg(CWizardMainDlg& frame);

  void OnEnterPage(bool forward) override;
  void OnLeavePage(bool forward) override;
  void OnEndWizard() override;

 private:
  static constexpr int kLongestUsualExposure = 480;

  void BuildPage(FormRows& rows) override;
  void ListSceneCameras();
  void ApplySettings(CLumoraCam& camera) const;
  void ApplySettingsToAll() const;
  void OnCameraTicked(QListWidgetItem& item);
  void AddSceneCamera(int slot, CLumoraCam& camera);
  void RemoveSceneCamera(int slot, CLumoraCam& camera);
  void ArrangeWindows();

  bool ir_filter_ = false;
  int exposure_ = kLongestUsualExposure;
  std::set<int32_t> ticked_here_;  // the ids of scene cameras that weren't any before
};
