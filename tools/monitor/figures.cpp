/*
 * Add and AddBones sum up what arrives, and Report turns the sums into text and clears them. The
 * sums are kept in two parts: period_ for groups, cameras and models, and marker_period_ for what
 * is compared with the scene. The second can thus be dropped alone when the scene changes.
 */
#include "tools/monitor/figures.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "camera-library/core/modules/frame_group.h"
#include "camera-library/core/toolkit/library_clock.h"
#include "tools/common/scene_file.h"
#include "tools/monitor/seen_group.h"
#include "workstation/base/text.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/doors/doc.h"

namespace {

std::string NameOf(int serial) {
  const auto camera = DocFindCamera(serial, true);
  return camera != nullptr ? camera->name : Format("%d", serial);
}

// Infinity when there are no markers to compare with.
float DistanceToNearest(const CVector3& point, std::span<const simulated_cameras::Marker> markers) {
  float nearest = std::numeric_limits<float>::infinity();
  for (const simulated_cameras::Marker& marker : markers) {
    nearest = std::min(nearest, Distance(point, ToWorkstation(marker.position)));
  }
  return nearest;
}

// Changes the order of the values.
double Median(std::vector<double>& values) {
  if (values.empty()) return 0;
  // With an even count this is the upper of the two middle values: of four, the third smallest.
  // Partial sorting is enough to find it.
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

}  // namespace

void Figures::ChangeScene(simulated_cameras::Scene scene) {
  scene_ = std::move(scene);
  marker_period_ = {};
}

void Figures::Add(const SeenGroup& group, const FrameMarkers::Answer& answer) {
  // Markers that the monitor had to find itself are left out, as their delay says nothing about
  // the document's reconstruction. Being first, the call takes the time before the other sums are
  // made.
  if (answer.published) AddMarkers(group, *answer.markers);
  ++period_.groups;
  if (group.mode == Vistrel::FrameGroup::kHardware) ++period_.groups_in_step;
  period_.largest_spread = std::max(period_.largest_spread, group.spread);
  for (const auto& [serial, slot] : group.cameras) {
    // Cameras that share a name share a line in the report.
    Camera& camera = period_.cameras[NameOf(serial)];
    ++camera.frames;
    // A camera without points still counts as having delivered a frame, which lowers its average
    // of objects.
    const CS2DPointSet* const points = group.frame != nullptr ? group.frame->GetAt(slot) : nullptr;
    if (points != nullptr) camera.blobs += points->GetCount();
  }
}

void Figures::AddMarkers(const SeenGroup& group, const C3DMarkerSet& markers) {
  marker_period_.latencies.push_back(Vistrel::LibraryTime() - group.last_arrival);
  ++marker_period_.frames;
  marker_period_.markers += markers.GetCount();
  if (!scene_) return;
  const auto truth = scene_->MarkersAt(static_cast<std::uint32_t>(group.frame_id));
  marker_period_.markers_of_scene += static_cast<int>(truth.size());
  // Measured from each found marker to the scene. A scene marker that wasn't found adds no error;
  // it shows in the count instead: 36 and 35 found of 36 read as "35.5 markers of 36.0".
  for (const auto& marker : markers.GetAll()) {
    marker_period_.errors.push_back(DistanceToNearest(marker->position, truth));
  }
}

// Must run before Report clears the sums. Finding the medians reorders the lists, which does no
// harm as they are dropped right after.
std::string Figures::ReportMarkers() {
  if (marker_period_.frames == 0) return "";
  const double frames = marker_period_.frames;
  std::string text = Format("%.1f markers", marker_period_.markers / frames);
  if (scene_) {
    text += Format(" of %.1f, %.3f mm off", marker_period_.markers_of_scene / frames,
                   1000 * Median(marker_period_.errors));
  }
  return text + Format(", %.1f ms after the last camera's frame\n",
                       1000 * Median(marker_period_.latencies));
}

std::string Figures::Report(double seconds) {
  // Whole-number division rounds the percentage down, so 119 of 120 groups in step show as 99%. A
  // period without groups shows 0 instead of dividing by it.
  std::string text =
      Format("%.1f groups/s, %d%% in step, time spread up to %.1f ms\n", period_.groups / seconds,
             period_.groups == 0 ? 0 : 100 * period_.groups_in_step / period_.groups,
             period_.largest_spread * 1000);
  text += ReportMarkers() + period_.models.Report();
  // An entry comes into being together with its first frame, so the division by frames is never by
  // zero.
  for (const auto& [name, camera] : period_.cameras) {
    text += Format("  %-24s %6.1f frames/s %6.1f objects\n", name.c_str(), camera.frames / seconds,
                   static_cast<double>(camera.blobs) / camera.frames);
  }
  period_ = {};
  marker_period_ = {};
  return text;
}
