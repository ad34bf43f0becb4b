#include "tools/make-model/model_of_take.h"

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <ranges>

#include "workstation/base/text.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/point_cloud_engine.h"

namespace {

// False for the first frames of cameras that have just started: they are grouped as they arrive,
// and show a moving body bent.
bool IsOfOneInstant(const C2DPointSetArray& frame, int camera_count) {
  std::optional<int> id;
  for (int slot = 0; slot < camera_count; ++slot) {
    const CS2DPointSet* const points = frame.GetAt(slot);
    if (points == nullptr || points->GetCount() == 0) continue;
    if (id && *id != points->frame_id) return false;
    id = points->frame_id;
  }
  return true;
}

// Calls `visit` with the markers of each frame, until it returns false.
template <class Visit>
void VisitFrames(Visit visit) {
  PointCloudEngine engine;
  engine.SetCameras(GetActiveCameraParams());
  const auto frames = CurrentDocument().Get2DTakes()->GetTakeStream().GetAll();
  const auto is_of_one_instant = [&](const auto& frame) {
    return IsOfOneInstant(*frame, static_cast<int>(engine.GetCameras().size()));
  };
  // Cameras without a common clock never agree.
  const bool are_in_step =
      2 * std::ranges::count_if(frames, is_of_one_instant) > std::ssize(frames);
  for (const auto& frame : frames) {
    if (are_in_step && !is_of_one_instant(frame)) continue;
    if (!visit(engine.Reconstruct(*frame))) return;
  }
}

}  // namespace

MadeModel MakeSkeletonOfTake(const std::string& name) {
  constexpr int kMarkers = 36;
  MadeModel made;
  int most_markers = 0;
  std::map<std::string, int> problems;  // with the numbers of their frames
  VisitFrames([&](const std::shared_ptr<C3DMarkerSet>& markers) {
    most_markers = std::max(most_markers, markers->GetCount());
    if (markers->GetCount() != kMarkers) return true;
    made = MakeSkeleton(name, *markers);
    if (made.model == nullptr) ++problems[made.problem];
    return made.model == nullptr;
  });
  if (made.model != nullptr) return made;
  const auto commonest =
      std::ranges::max_element(problems, {}, [](const auto& problem) { return problem.second; });
  if (commonest != problems.end()) return {nullptr, commonest->first};
  return {nullptr, Format("The take shows no T-pose: that needs a frame with exactly 36 markers, "
                          "and its frames have up to %d.",
                          most_markers)};
}

MadeModel MakeRigidBodyOfTake(const std::string& name) {
  struct Frames {
    int count = 0;
    std::shared_ptr<C3DMarkerSet> first;
  };
  std::map<int, Frames> by_marker_count;
  VisitFrames([&](const std::shared_ptr<C3DMarkerSet>& markers) {
    if (markers->GetCount() == 0) return true;
    Frames& frames = by_marker_count[markers->GetCount()];
    if (frames.count++ == 0) frames.first = markers;
    return true;
  });
  // A marker may be hidden for long, but what shows in a few frames only is a reflection.
  constexpr int kMostRarity = 10;  // against the commonest number of markers
  int commonest = 0;
  for (const Frames& frames : by_marker_count | std::views::values) {
    commonest = std::max(commonest, frames.count);
  }
  for (const Frames& frames : by_marker_count | std::views::values | std::views::reverse) {
    if (frames.count * kMostRarity >= commonest) return MakeRigidBody(name, *frames.first);
  }
  return MakeRigidBody(name, C3DMarkerSet());
}
