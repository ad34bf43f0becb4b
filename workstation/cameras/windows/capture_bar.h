#pragma once

#include <QString>
#include <QTimer>

#include "workstation/cameras/recording.h"
#include "workstation/cameras/take_timer.h"
#include "workstation/ui/panes.h"

// The bar that starts the cameras and records takes. There may be several: each shows what is going
// on, whoever began it, and times only the takes that it began itself.
class CCameraControlDlg : public CaptureBar {
 public:
  static constexpr int kTitleField = 1027;
  static constexpr int kDelayField = 1028;
  static constexpr int kLengthField = 1030;
  static constexpr int kTimeLabel = 1032;
  static constexpr int kDisconnectedLabel = 1040;

  CCameraControlDlg();

  // The handlers of the two check buttons.
  void OnStartStopCameras();
  void OnStartStopRecording();

  // Which of Start and Record can be pressed. Record also needs running cameras.
  void SetButtonStates(bool start_enabled, bool record_enabled);
  void RefreshButtons(bool cameras_present) override { SetButtonStates(cameras_present, true); }
  void SetRecording(bool on) override;
  void SetRecordingInputActive(bool active) override;

  // For a wizard's bar.
  void HideTakeTitle();
  void RecordScratchTakes() { take_timer_.scratch = true; }
  void SetRecordingLength(int seconds);

 private:
  void Build(FormRows& rows) override;
  void OnLoad() override;
  void OnTick();
  void EnableRecordButton(bool enabled);
  void ShowTime();
  void ShowDisconnected();

  TakeTimer take_timer_;
  std::pair<Recording::State, bool> shown_state_;  // and whether it counted down
  QTimer ticks_;
  bool awaits_focus_ = false;  // the button that was disabled under somebody's hands
  bool start_enabled_ = false;
  bool record_enabled_ = false;
  bool shows_title_ = true;
};
