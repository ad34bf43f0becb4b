/*
 * Photographs the things on the stage, from the cameras and their rays to the calibration lines
 * and a camera's image. A topic points the view, turns on the display items it wants through
 * ShowWithItems, and has the sitting save the result. The settings and scene objects belong to the
 * whole program, so several topics change them for a picture and put them back once it is saved.
 */
#include <QDialog>
#include <cmath>

#include "tools/scene-pictures/sitting.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/ui/main_window.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/stage/calibration_lines.h"
#include "workstation/view3d/stage/capture_volume.h"

namespace {

constexpr CVector3 kAboveTheStudio{5, 6.5f, -13};
constexpr CVector3 kMiddleOfTheStudio{0, 1, 0};
constexpr Command kFirstCameraView{50600};
constexpr Command kFirstGrayscaleView{50900};

// As on the "Display" page.
void ShowWithItems(RenderType type, std::initializer_list<const char*> items) {
  ShowRenderObjectType(type, true);
  for (const char* item : items) GetRenderObject(type)->SetItemChecked(kAllWindows, item, true);
  NoteChange(Change::kModels);
}

// A spiral that rises through the room.
std::vector<CVector3> MakeWandPath() {
  // At 0.05 radians a step this makes some 600 points and nearly five turns. The radius swings
  // between 0.7 and 1.7, while the height climbs from 0.3 to about 2.06, since 30 / 17 is 1.76.
  std::vector<CVector3> path;
  for (float turn = 0; turn < 30; turn += 0.05f) {
    const float radius = 1.2f + 0.5f * std::sin(2.3f * turn);
    path.push_back({radius * std::cos(turn), 0.3f + turn / 17, radius * std::sin(turn)});
  }
  return path;
}

// Through the camera's lens, whose polynomial is undone in one step.
std::vector<ImagePoint> AsSeenBy(const CCameraBase& camera, const std::vector<CVector3>& path) {
  const auto& m = camera.lens.m;
  const RadialLens lens{{m[0][2], m[1][2]}, {m[0][0], m[1][1]}, m[3][0], m[3][1], m[3][2]};
  std::vector<ImagePoint> seen;
  for (const CVector3& point : path) {
    const CVector3 at = TransformPoint(point, camera.view);
    // The view has y upwards and the image has it downwards, hence the minus. With m[0][0] = 800,
    // a point at x = 1 and z = 4 lands 200 pixels to the right of the centre m[0][2].
    const ImagePoint ideal{m[0][2] + m[0][0] * at.x / at.z, m[1][2] - m[1][1] * at.y / at.z};
    seen.push_back(UndistortPoint(ideal, lens, true, true));
  }
  return seen;
}

}  // namespace

void PictureCameras(Sitting& sitting) {
  sitting.ShowPage("Display");
  sitting.LookFrom(kAboveTheStudio, kMiddleOfTheStudio);
  sitting.Save("scene-cameras");
  const CMatrix4 pose = DocGetCamera(4)->Shown().pose;
  // The pose takes points from the camera's own space, where z runs along its line of sight, to
  // the room. So z = -0.6 is behind the camera, looking past it, and z = 0.8 below is in front of
  // it, looking back.
  sitting.LookFrom(TransformPoint({0.25f, 0.15f, -0.6f}, pose), TransformPoint({0, 0, 0.5f}, pose));
  sitting.Save("scene-camera-from-behind");
  sitting.LookFrom(TransformPoint({0.25f, 0.15f, 0.8f}, pose), pose.GetTranslation());
  sitting.Save("scene-camera-from-the-front");
}

void PictureRays(Sitting& sitting) {
  sitting.LookFrom(kAboveTheStudio, kMiddleOfTheStudio);
  ShowWithItems(RenderType::kRays, {"Selected", "Untracked"});
  // Too strict, so that some rays find no partners.
  const ReconstructionSettings usual = GetReconstructionSettings();
  ReconstructionSettings strict = usual;
  strict.minimum_ray_count = 6;
  SetReconstructionSettings(strict);
  // The stricter count shows only in frames reconstructed from now on, so the program has to run
  // for a moment. The usual settings must wait until the picture is saved.
  sitting.RunFor(std::chrono::milliseconds(300));
  const auto frame = DocGet3DMarkerSet(-1);
  // Without a selected marker the item "Selected" would have nothing to show. When no frame or no
  // marker is there, the picture is taken all the same.
  if (frame != nullptr && frame->GetCount() > 0) GetSelectList().AddNew(*frame->GetAt(0));
  sitting.Save("scene-rays");
  SetReconstructionSettings(usual);
}

void PictureCaptureVolume(Sitting& sitting) {
  sitting.LookFrom(kAboveTheStudio, kMiddleOfTheStudio);
  const CaptureVolumeLimits usual = GetCaptureVolumeLimits();
  SetCaptureVolumeLimits(CaptureVolumeLimits::Defaults(CaptureSpace::kFullBody));
  GetSelectList().AddNew(*DocGetCamera(0));
  ShowWithItems(RenderType::kCaptureVolume, {"Limit", "FOV"});
  sitting.Save("scene-limits-and-field-of-view");
  SetCaptureVolumeLimits(usual);

  sitting.Reset();
  sitting.LookFrom(kAboveTheStudio, kMiddleOfTheStudio);
  VolumeDisplay.coverage_camera_count = 2;
  // The coverage has to be worked out anew for the changed camera count.
  VolumeDisplay.RequestRebuild();
  ShowWithItems(RenderType::kCaptureVolume, {"Preview"});
  GetRenderObject<CROCaptureVolume>()->OpenProperties("Preview", GetMainWindow());
  // The dialog is found by its title among the window's children. If none matches, no picture of
  // the coverage is saved.
  for (QDialog* const dialog : GetMainWindow()->findChildren<QDialog*>()) {
    if (dialog->windowTitle() != "Capture Volume") continue;
    // Aside by a sixth of the window, which is 320 pixels of 1920, to uncover more of the scene.
    dialog->move(dialog->x() + GetMainWindow()->width() / 6, dialog->y());
    sitting.Save("scene-coverage");
    dialog->close();
  }
}

void PictureBackground(Sitting& sitting) {
  GetRenderObject(RenderType::kBackground)->SetItemColour("Background", PackColour({16, 22, 36}));
  ShowWithItems(RenderType::kBackground, {"Gradient"});
  ShowWithItems(RenderType::kLogo, {"Lumora", "Kinetra"});
  sitting.Save("scene-gradient-and-logos");
}

void PictureCalibrationLines(Sitting& sitting) {
  const CCameraBase camera = DocGetCamera(0)->Shown();
  const CROCalibLines::CameraImage image{camera.image_width, camera.image_height, camera.lens};
  const std::vector<CVector3> path = MakeWandPath();
  CROCalibLines& lines = *GetRenderObject<CROCalibLines>();
  lines.Create(DocGetCameraCount(), 1030);
  lines.wand_mode = 1;
  lines.Set3DLine(0, path);
  // The 2D line gets only the first half of the path, about 300 points, while the 3D line has all
  // of it.
  lines.Set2DLine(0, AsSeenBy(camera, {path.begin(), path.begin() + path.size() / 2}), image, true);
  lines.SetDistortionGrid(0, image);
  lines.line_3d_mask = 1;
  lines.show_2d_line = lines.show_distortion = true;
  ShowRenderObjectType(CROCalibLines::kType, true);
  sitting.GetPane().RunViewCommand(kFirstCameraView);
  sitting.Save("scene-calibration-lines");
  ShowRenderObjectType(CROCalibLines::kType, false);
}

void PictureCameraImage(Sitting& sitting) {
  SetCameraImageMode(1, true);
  sitting.GetPane().SetLayout(ScenePane::Layout::kTwoHorizontal);
  // Gives the images time to arrive after the mode is switched on.
  sitting.RunFor(std::chrono::seconds(1));
  for (const int window : {0, 2}) {
    sitting.GetPane().GetWindow(window).GetCommands().Run(kFirstGrayscaleView);
  }
  sitting.Save("scene-camera-image");
  SetCameraImageMode(1, false);
}
