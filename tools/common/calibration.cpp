/*
 * Gives cameras their calibration, from a calibration file or from the cameras of a simulated
 * scene. UseCalibration goes by the kind of file: the document loads a calibration itself, while a
 * scene's cameras are matched to the document's by serial number. Both they and simulated video
 * cameras go through Calibrate, which converts axes and lens. A take has to be loaded before its
 * calibration is applied, because the take brings the cameras.
 */
#include "tools/common/calibration.h"

#include <array>

#include "camera-library/core/math/distortion_model.h"
#include "tools/common/scene_file.h"
#include "workstation/base/archive.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/reconstruction/point_cloud_engine.h"

namespace {

using simulated_cameras::CameraModel;
using simulated_cameras::Lens;
using simulated_cameras::Vector3;

}  // namespace

void Calibrate(CCameraBase& camera, const CameraModel& model) {
  const Lens& lens = model.lens;
  const Core::DistortionModel distortion{.enabled = true,
                                         .cx = lens.cx,
                                         .cy = lens.cy,
                                         .fx = lens.fx,
                                         .fy = lens.fy,
                                         .k1 = lens.k1,
                                         .k2 = lens.k2,
                                         .k3 = lens.k3};
  // Left, up and backward, an axis in each column.
  const Vector3 axes[3] = {-1 * model.right, model.up, -1 * model.forward};
  // Stored row by row, so axis i fills the places i, 3 + i and 6 + i: up, with i = 1, goes to 1, 4
  // and 7.
  std::array<float, 9> orientation;
  for (int i = 0; i < 3; ++i) {
    const CVector3 axis = ToWorkstation(axes[i]);
    orientation[i] = axis.x;
    orientation[3 + i] = axis.y;
    orientation[6 + i] = axis.z;
  }
  camera.SetCalibrationFromParts(lens.width, lens.height, distortion, ToWorkstation(model.position),
                                 orientation);
}

namespace {

// A camera whose image width is 0 fits any lens. Otherwise both sizes must agree, since focal
// length and centre are in pixels of that image.
bool HasOtherImages(const CCameraBase& camera, const Lens& lens) {
  return camera.image_width > 0 &&
         (camera.image_width != lens.width || camera.image_height != lens.height);
}

void UseSceneCameras(CMoCapDoc& document, const std::string& path) {
  std::vector<int32_t> calibrated;
  for (const simulated_cameras::SceneCamera& entry : ReadSceneFile(path).cameras) {
    const auto camera = document.FindCamera(static_cast<int32_t>(entry.serial), true);
    // Cameras that the document lacks, or that have images of another size, are passed over. One
    // match is enough for the scene to be of use.
    if (camera == nullptr || HasOtherImages(camera->Shown(), entry.model.lens)) continue;
    Calibrate(*camera, entry.model);
    calibrated.push_back(camera->GetId());
  }
  if (calibrated.empty())
    throw ArchiveDataError("\"" + path + "\" holds no calibration for the present cameras.");
  document.TakeOverCalibration(calibrated);
  document.RebuildActiveCameras();  // which also starts the reconstruction
}

}  // namespace

void UseCalibration(CMoCapDoc& document, const std::string& path) {
  const DataKind kind = DataKindOf(path);
  if (kind == DataKind::kCalibration) return document.LoadFile(path);
  // A file of another known kind is refused here by name, before anything tries to read it as
  // JSON.
  if (kind != DataKind::kAny) {
    throw ArchiveDataError("\"" + path + "\" is no calibration (.cal) or scene (JSON).");
  }
  UseSceneCameras(document, path);
}

StoredCalibResult CalibrationOfVideoCamera(const CameraModel& model) {
  // A picture begins at its first pixel's edge, while the scene counts from that pixel's middle.
  CameraModel from_edge = model;
  // The centre of a picture 1280 pixels wide is 639.5 when counted from the first pixel's middle,
  // and 640 from its edge.
  from_edge.lens.cx += 0.5;
  from_edge.lens.cy += 0.5;
  CCameraBase camera;
  Calibrate(camera, from_edge);
  return camera.calib_result;
}

void LoadCalibratedTake(CMoCapDoc& document, const std::string& take_path,
                        const std::string& calibration_path) {
  document.LoadFile(take_path);
  if (!calibration_path.empty()) UseCalibration(document, calibration_path);
  // This engine only answers whether any active camera is calibrated, be it by the take itself or
  // by the file just applied.
  PointCloudEngine engine;
  engine.SetCameras(GetActiveCameraParams());
  if (!engine.HasCalibratedCameras()) {
    throw ArchiveDataError("\"" + take_path +
                           "\" has no calibration; name one with --calibration.");
  }
}
