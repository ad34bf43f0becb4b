#pragma once

#include <QWidget>

class CCustomButton;
class FigureLabel;
class QLabel;

// Below the 3D windows: their frame rate and its cap, and the switch for the camera windows.
class C3DStatusDlg : public QWidget {
 public:
  C3DStatusDlg();

  void SetFrameRate(int frames_per_second);
  // What a tool has measured.
  void SetMessage(const QString& text);

 protected:
  void resizeEvent(QResizeEvent*) override { FollowVideoPane(); }

 private:
  void FollowVideoPane();

  FigureLabel* const rate_;
  QLabel* const message_;
  CCustomButton* const camera_windows_;
};
