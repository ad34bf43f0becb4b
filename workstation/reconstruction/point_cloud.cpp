/*
 * Gathers points camera by camera and has the solver make markers of them. A change of cameras
 * only sets a flag, and the next Reconstruct hands the whole list over before it solves. A set
 * counts for one frame: EndCameraInput marks it, and Reconstruct takes the mark away.
 */
#include "workstation/reconstruction/point_cloud.h"

#include <algorithm>
#include <utility>

#include "workstation/reconstruction/set_selection.h"

const CPointCloud::Camera* CPointCloud::Find(int32_t id) const {
  const auto found =
      std::ranges::find_if(cameras_, [&](const Camera& camera) { return camera.param.id == id; });
  return found != cameras_.end() ? &*found : nullptr;
}

int CPointCloud::AddCamera(const CCameraParam& camera) {
  if (Find(camera.id) != nullptr) return -1;
  cameras_.push_back({.param = camera, .points = {}});
  cameras_changed_ = true;
  return static_cast<int>(cameras_.size());
}

const CCameraParam* CPointCloud::GetCameraParam(int32_t camera) const {
  const Camera* found = Find(camera);
  return found != nullptr ? &found->param : nullptr;
}

bool CPointCloud::UpdateCameraParam(const CCameraParam& camera) {
  Camera* found = Find(camera.id);
  if (found == nullptr) return false;
  found->param = camera;
  cameras_changed_ = true;
  return true;
}

void CPointCloud::Reset() {
  for (Camera& camera : cameras_) camera.has_input = false;
  solver_.Solve({}, settings, {});
  frame_count_ = 0;
}

C2DPointSet* CPointCloud::BeginCameraInput(int32_t camera, int point_count) {
  Camera* found = Find(camera);
  if (found == nullptr) return nullptr;
  // A Reconstruct before EndCameraInput passes null for this camera instead of a half-filled set.
  found->has_input = false;
  found->points.points.clear();
  found->points.AddPoints(point_count);
  // The pointer leads into cameras_, so a later AddCamera may invalidate it.
  return &found->points;
}

int CPointCloud::EndCameraInput(int32_t camera) {
  if (Camera* found = Find(camera)) found->has_input = true;
  return frame_count_;
}

void CPointCloud::Reconstruct() {
  if (std::exchange(cameras_changed_, false)) {
    std::vector<CCameraParam> params;
    for (const Camera& camera : cameras_) params.push_back(camera.param);
    solver_.SetCameras(params);
  }
  std::vector<const C2DPointSet*> sets;
  for (Camera& camera : cameras_) {
    // A set's position tells the solver its camera, so one without input gets a null and isn't
    // left out.
    sets.push_back(std::exchange(camera.has_input, false) ? &camera.points : nullptr);
  }
  KeepSynchronousSets(sets, settings);
  solver_.Solve(sets, settings, {});
  ++frame_count_;
}
