#pragma once

#include "workstation/cameras/camera_page_settings.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/panes.h"

// The "Cameras" page: what one camera or all of them are set to, their masks and the object filter.
class CLMCamParamPageDlg : public CameraSettingsPage {
 public:
  enum ControlId : int {
    kSegments = 1026,
    kHardwareObjects = 1027,
    kPrecisionGreyscale = 1028,
    kCameraChoice = 1110,
    kThresholdSlider = 1111,
    kThresholdNumber = 1112,
    kBorderWidth = 1113,
    kBorderHeight = 1114,
    kExposureSlider = 1115,
    kExposureNumber = 1116,
    kIntensitySlider = 1117,
    kIntensityNumber = 1118,
    kBlockVisible = 1119,
    kRemoveBlocking = 1120,
    kLeastSize = 1121,
    kMostSize = 1122,
    kScenePreview = 1291,
    kSceneRecording = 1292,
    kNumericLEDs = 1293,
    kIRFilter = 1294,
    kHighPower = 1295,
    kSizeSwitch = 1296,
    kRoundnessSwitch = 1297,
    kFrameRateNumber = 1391,
    kRoundness = 1662,
    kLEDsStrobed = 1672,
    kLEDsContinuous = 1673,
    kLEDsOff = 1674,
  };

  // Before its window is made: for a wizard, where blocking is the main work.
  void PutBlockingFirst() { blocking_first_ = true; }

  void UpdatePage(bool reset) override;
  void SerializePage(CMoCapArchive& archive) override;

  int GetValue(Value which) const override;
  void SetValue(Value which, int value) override;
  // It may have been another camera's: the chosen ones tell their own.
  void ShowExposure(int, int, int) override { UpdatePage(false); }

  // For the wizard's page, which takes the values over and gives them back.
  CameraPageSettings& GetValues() { return values_; }
  // Shows the values as they are, without asking the cameras.
  void UpdateDataAndRefresh() { Load(); }

 private:
  void Build(FormRows& rows) override;
  void BuildImageRows(FormRows& rows);
  void BuildLightRows(FormRows& rows);
  void BuildProcessingRows(FormRows& rows);
  void BuildBlockingRows(FormRows& rows);
  void BuildFilterRows(FormRows& rows);
  void OnInitDialog() override { UpdatePage(false); }
  void OnLoad() override;

  // A value of the chosen cameras.
  template <typename T>
  Binding<T> Shared(T& shown, std::function<T(const CameraPageSettings::Setup&)> value_of);
  Binding<int> Setting(int CameraSettings::*member);
  Binding<bool> Setting(bool CameraSettings::*member);
  // What an external signal makes of it, else what the cameras do.
  int GetFrameRate() const;

  void ShowCamerasAndRanges();
  // A handler that gives something to the chosen cameras, and then shows what they made of it.
  std::function<void()> ForChosen(std::function<void(int camera)> apply);
  void BlockAllVisiblePoints();
  void WatchCapture();
  void EnableWhatCounts();

  CameraPageSettings values_;
  // Frames per second.
  int fastest_rate_ = 100;  // that can be chosen
  int shown_rate_ = 0;
  bool blocking_first_ = false;
};
