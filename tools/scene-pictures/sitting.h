#pragma once

#include <QDialog>
#include <QString>
#include <chrono>
#include <functional>
#include <string>

#include "workstation/program/window_parts.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/view3d/pane/pane.h"

// The running program, posing for pictures.
class Sitting {
 public:
  // With the project's cameras running, as large as the screen.
  Sitting(const std::string& project, QString folder);
  ~Sitting() { application_.ExitInstance(); }

  C3DPane& GetPane() { return static_cast<C3DPane&>(*parts_.scene_pane); }
  // One 3D window in its User view, the display settings' defaults, and nothing selected.
  void Reset();
  // The first 3D window's User view.
  void LookFrom(const CVector3& eye, const CVector3& target);
  // Brings a page of the settings panel to the front.
  void ShowPage(const QString& title);
  void RunFor(std::chrono::milliseconds time);
  // As NAME-1280x800.png, once the windows have been drawn. Without a widget, the whole screen.
  void Save(const QString& name, QWidget* widget = nullptr);
  // The same from within a modal dialog.
  void SaveAtOnce(const QString& name, QWidget* widget);
  bool HasSavedAll() const { return has_saved_all_; }

 private:
  CMoCapApp application_;
  WindowParts parts_ = MakeWindowParts();
  const QString folder_;
  bool has_saved_all_ = true;
};

// For the modal dialog that the next command brings up.
void InComingDialog(std::function<void(QDialog&)> act);

// The topics. Each begins after a Reset.

// This one removes the project's video camera.
void PictureSceneVideo(Sitting& sitting);
void PictureCameras(Sitting& sitting);
void PictureRays(Sitting& sitting);
void PictureCaptureVolume(Sitting& sitting);
void PictureBackground(Sitting& sitting);
void PictureCalibrationLines(Sitting& sitting);
void PictureCameraImage(Sitting& sitting);
void PictureMannequin(Sitting& sitting);
void PictureStride(Sitting& sitting);
void PictureFace(Sitting& sitting);
void PictureProps(Sitting& sitting);
void PictureCharacter(Sitting& sitting);
void PicturePreview(Sitting& sitting);
void PictureGizmos(Sitting& sitting);
// This one leaves the cameras stopped.
void PictureAssets(Sitting& sitting);
// With the cameras stopped.
void PictureVideoSources(Sitting& sitting);
// Of the takes that PictureAssets has left.
void PictureExports(Sitting& sitting);
// Of such a take too, which it damages.
void PictureTrackEditor(Sitting& sitting);
// This one leaves a made-up synchronisation device connected.
void PictureModules(Sitting& sitting);
