/*
 * Looks up a video source by a stored key and builds the view from its calibration. The key tells
 * files, cameras with an id and the active source apart; FindSource() resolves it anew at each
 * build, and FindPictures() also tests whether that source is the active one. Under key 0 the
 * camera is made from the source's own settings instead.
 */
#include "workstation/view3d/views/scene_camera_view.h"

#include <algorithm>
#include <filesystem>
#include <numbers>

#include "workstation/base/text.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/av_file.h"

namespace {

constexpr int kFileKey = -1;
constexpr int kActiveSourceKey = 0;

std::string NameOf(const CAVSource& source) {
  if (source.IsFile()) return std::filesystem::path(source.GetName()).filename();
  if (source.IsOwnCameraSource() && source.GetID() != kActiveSourceKey) {
    return Format("Lumora (%d)", source.GetID());
  }
  return source.GetName();
}

// An active source without an id is placed by hand, by its own settings.
CCameraBase HandPlacedCamera(const CAVSource& source) {
  CCameraBase camera;
  camera.pose = source.GetTransform();
  camera.view = camera.pose.Inverse();
  camera.field_of_view = static_cast<float>(source.GetFieldOfView() * std::numbers::pi / 180);
  camera.pixel_aspect = source.horizontal_factor;
  camera.skew = source.lens_scale;
  // LookThrough() skips the camera's projection for a height of 0, so a source without a size
  // counts as 1 high.
  camera.image_height = std::max(source.GetSourceSize().second, 1);
  return camera;
}

}  // namespace

CSceneCameraView::CSceneCameraView(const CAVSource& source)
    : CCameraView(0, source.GetID()),
      key_(source.IsFile() ? kFileKey : source.GetID()),
      source_name_(source.GetName()) {
  name_ = NameOf(source);
}

bool CSceneCameraView::IsOfFile() const { return key_ == kFileKey; }

bool CSceneCameraView::LooksThrough(const CAVSource& source) const {
  return source.IsFile() ? IsOfFile() && source_name_ == source.GetName() : key_ == source.GetID();
}

std::shared_ptr<CAVSource> CSceneCameraView::FindSource() const {
  if (key_ == kActiveSourceKey) return DocGetActiveSceneAVSource();
  if (key_ != kFileKey) return DocFindSceneAVCameraById(key_);
  // Files share one key, so the name decides, and the first match is taken.
  for (int i = 0; const std::shared_ptr<CAVFile> file = DocGetSceneAVFile(i); ++i) {
    if (LooksThrough(*file)) return file;
  }
  return nullptr;
}

std::shared_ptr<CAVSource> CSceneCameraView::FindPictures() const {
  const std::shared_ptr<CAVSource> source = FindSource();
  const std::shared_ptr<CAVSource> active = DocGetActiveSceneAVSource();
  // The ids decide, so the active source's object is returned even if FindSource() gave another
  // one.
  return source && active && source->GetID() == active->GetID() ? active : nullptr;
}

bool CSceneCameraView::BuildMatrices() {
  const std::shared_ptr<CAVSource> source = FindSource();
  // When the source is gone, the name and matrices of the last build stay.
  if (!source) return false;
  name_ = NameOf(*source);
  LookThrough(key_ == kActiveSourceKey ? HandPlacedCamera(*source)
                                       : source->GetCalibrationCamera());
  return true;
}
