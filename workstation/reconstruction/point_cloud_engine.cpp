/*
 * Turns one 2D frame after another into 3D markers with ids, plus the rays that are left over.
 * Reconstruct picks a set for each camera, lets the identities say where markers are expected,
 * solves, and has the identities name what was found. MakeFrame then copies the solver's answers
 * into objects of their own, which must happen before the next Solve, as the answers don't last
 * longer.
 */
#include "workstation/reconstruction/point_cloud_engine.h"

#include <algorithm>
#include <utility>

#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/reconstruction/set_selection.h"

namespace {

// A ray's camera is its position among the active ones, from 1.
int32_t NumberOf(int camera) { return camera + 1; }

std::shared_ptr<CMarkerRay> MakeRay(std::span<const CameraRays> cameras, RayIndex index) {
  const CameraRays& camera = cameras[index.camera];
  const CameraRays::Ray& ray = camera.GetRays()[index.ray];
  auto result = std::make_shared<CMarkerRay>(camera.GetOrigin(), ray.direction);
  result->SetId(ray.point_id);
  result->camera = NumberOf(index.camera);
  return result;
}

std::shared_ptr<C3DMarker> MakeMarker(const MarkerSolver& solver,
                                      const MarkerSolver::Marker& marker, int32_t id,
                                      bool with_rays) {
  const std::span<const RayIndex> rays = solver.GetRaysOf(marker);
  uint32_t mask = 0;
  // Bit 0 is the first camera. The mask has 32 bits, so positions that are 32 apart share one: 1
  // and 33 both set bit 1.
  for (const RayIndex& ray : rays) mask |= 1U << (ray.camera & 31);
  auto result = std::make_shared<C3DMarker>(id, marker.position, mask);
  if (!with_rays) return result;
  for (const RayIndex& index : rays) {
    auto ray = MakeRay(solver.GetCameras(), index);
    // Rays pass by the marker at a small distance, so each one ends at its own nearest point and
    // keeps its direction.
    ray->end = ray->ClosestPointTo(marker.position);
    // AddRay would move the marker to a less accurate place.
    result->rays.Add(std::move(ray));
  }
  return result;
}

// The rays that no marker used, a set for each camera.
std::shared_ptr<CMarkerRaySetList> ListUnusedRays(std::span<const CameraRays> cameras,
                                                  float length) {
  auto list = std::make_shared<CMarkerRaySetList>();
  for (int camera = 0; camera < static_cast<int>(cameras.size()); ++camera) {
    // A camera whose rays are all used still gets a set, an empty one, so that a set's position in
    // the list is its camera's.
    auto set = std::make_shared<CMarkerRaySet>();
    const auto& rays = cameras[camera].GetRays();
    for (int i = 0; i < static_cast<int>(rays.size()); ++i) {
      if (rays[i].is_used) continue;
      auto ray = MakeRay(cameras, {camera, i});
      ray->end = ray->origin + ray->direction * length;
      set->Add(std::move(ray));
    }
    list->Add(std::move(set));
  }
  return list;
}

}  // namespace

void PointCloudEngine::SetCameras(std::vector<CCameraParam> cameras) {
  cameras_ = std::move(cameras);
  if (cameras_.size() > kMaxCameras) cameras_.resize(kMaxCameras);
  solver_.SetCameras(cameras_);
  // What was known came from the old cameras, and its ids must not pass to what the new ones find.
  identities_.Forget();
}

std::vector<CCameraParam> GetActiveCameraParams() {
  std::vector<CCameraParam> cameras;
  for (int i = 0; i < DocGetCameraCount(); ++i) {
    const std::shared_ptr<CCameraBase> camera = DocGetCamera(i);
    if (camera == nullptr) break;  // the list has just become shorter
    cameras.emplace_back(camera->Shown());
  }
  return cameras;
}

const CCameraParam* PointCloudEngine::FindCamera(int32_t id) const {
  const auto found =
      std::ranges::find_if(cameras_, [&](const CCameraParam& camera) { return camera.id == id; });
  return found != cameras_.end() ? &*found : nullptr;
}

// One calibrated camera is enough; without cameras the answer is false.
bool PointCloudEngine::HasCalibratedCameras() const {
  return std::ranges::any_of(cameras_,
                             [](const CCameraParam& camera) { return camera.calibrated; });
}

std::shared_ptr<C3DMarkerSet> PointCloudEngine::Reconstruct(const C2DPointSetArray& frame) {
  // A copy, so that the whole frame is made with the same settings even if somebody changes them
  // meanwhile.
  const PointCloudSettings settings = GetPointCloudSettings();
  sets_.clear();
  for (int i = 0; i < static_cast<int>(cameras_.size()); ++i) {
    // Runs parallel to cameras_, nulls included, because the solver matches sets and cameras by
    // position.
    sets_.push_back(frame.GetOf(static_cast<uint32_t>(cameras_[i].id), i));
  }
  KeepSynchronousSets(sets_, settings);
  solver_.Solve(sets_, settings, identities_.Expect(frame.GetTimeStamp()));
  auto result = MakeFrame(identities_.Identify(solver_.GetMarkers()), settings);
  result->SetTimeStamp(frame.GetTimeStamp());
  result->arrival = frame.GetArrival();
  result->timecode = frame.GetTimecode();
  return result;
}

// Needs one id for each of the solver's markers, in their order, as ids[i] goes to found[i]. The
// markers' own rays are made just while they are wanted, but the unused ones are listed in any
// case.
std::shared_ptr<C3DMarkerSet> PointCloudEngine::MakeFrame(
    std::span<const int32_t> ids, const PointCloudSettings& settings) const {
  const bool with_rays = AreMarkerRaysWanted();
  const std::span<const MarkerSolver::Marker> found = solver_.GetMarkers();
  std::vector<std::shared_ptr<C3DMarker>> markers;
  markers.reserve(found.size());
  for (size_t i = 0; i < found.size(); ++i) {
    markers.push_back(MakeMarker(solver_, found[i], ids[i], with_rays));
  }
  auto frame = std::make_shared<C3DMarkerSet>();
  frame->SetAll(std::move(markers));
  frame->SetRayList(ListUnusedRays(solver_.GetCameras(), settings.maximum_ray_length));
  return frame;
}
