#pragma once

#include "workstation/ui/form.h"

// Adds video cameras to the scene: webcams, or marker cameras, which then film it. Run it with
// DoModal.
class CSelectSceneAVCamera : public Form {
 public:
  enum class Mode : int { kVideoDevices = 0, kMarkerCameras = 1 };
  static constexpr int kList = 1173;
  static constexpr int kNote = 1174;

  explicit CSelectSceneAVCamera(Mode mode) : Form(394, "Add SceneAV Camera"), mode_(mode) {}

 private:
  void Build(FormRows& rows) override;
  void OnInitDialog() override;
  void OnLoad() override;
  bool OnOK() override;

  const Mode mode_;
};
