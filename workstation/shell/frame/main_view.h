#pragma once

#include <QWidget>
#include <optional>

#include "workstation/ui/main_window.h"

class CameraPane;
class CSplitCtrl;
class QLabel;
class ScenePane;
class WizardFrame;

// The middle of the main window: the 3D pane, and beside it the cameras' pane. It borrows both.
class CMoCapView : public QWidget {
 public:
  CMoCapView(ScenePane& scene, CameraPane& cameras);
  ~CMoCapView() override;

  // Draws one frame for this time in seconds; a wizard that is shown gets it instead. False when a
  // step has failed; the next frame begins anew.
  bool RenderFrame(float time, WizardFrame* wizard);

  void SetVideoPaneLayout(VideoPaneLayout layout);
  bool IsVideoPaneShown() const;
  // The cameras or the room for them have changed. A width that the user has chosen stays.
  void FitVideoPane();
  void ShowBackgroundColour();
  // Says in the middle of the 3D pane that this project is being opened, until the text is empty.
  // An empty scene says there what to do.
  void ShowOpening(const QString& project);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void showEvent(QShowEvent* event) override;

 private:
  void ShowHint();

  ScenePane& scene_;
  CameraPane& cameras_;
  CSplitCtrl* const splitter_;
  QLabel* const hint_;
  QString opening_;
  // What was asked for before the window had its size.
  std::optional<VideoPaneLayout> pending_layout_;
  int fifth_ = 0;         // of the width when the cameras were shown; for want of their own wish
  int fitted_width_ = 0;  // what they were given last
};
