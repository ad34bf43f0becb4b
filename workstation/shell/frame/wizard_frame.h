#pragma once

// What the main window asks of the wizards' window while that exists.
class WizardFrame {
 public:
  virtual ~WizardFrame() = default;

  // Ends the wizard and takes back what it has done; false when the user would rather stay in it.
  virtual bool Exit() = 0;
  // The same without the question.
  virtual void Abandon() = 0;

  // While it is shown, it is drawn in place of the main window's panes. Seconds.
  virtual bool IsShown() const = 0;
  virtual void RenderFrame(float time) = 0;

  // See Host.
  virtual void RefreshViews() = 0;
  virtual void RefreshCameraViews() = 0;
  virtual void RefreshCameraButtons(bool cameras_present) = 0;
  virtual void FollowCaptureSpace() = 0;

  // For the messages of the calibration's modules.
  virtual bool UsesLiveCameras() const = 0;
  virtual bool IsWanding() const = 0;
  // Begins or ends a take, if the user has asked for one.
  virtual void RecordWandData(bool on) = 0;
  virtual void ShowExposure(int exposure, int minimum, int maximum) = 0;
  // Its camera windows begin anew.
  virtual void OnWandingDone() = 0;
};
