/*
 * Finds the pose of a model in a single frame by letting a private tracker follow a clone through
 * repeats of that frame. Only when the clone's root bone is tracked is its pose copied to the
 * model, under the model's lock, so a failure leaves the model untouched.
 */
#include "workstation/tracking/model_placing.h"

#include <algorithm>
#include <mutex>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/model_tracker.h"

namespace {

bool StandsInMarkers(const CSkeleton2& model, const C3DMarkerSet& frame) {
  constexpr float kNear = 0.002f;  // metres
  const std::lock_guard guard(model.GetLock());
  // A root bone without markers passes too, since there is none that could be away from its place.
  return std::ranges::all_of(model.GetRootBone(0)->GetMarkers(), [&](const auto& marker) {
    return frame.DistanceToNearest(marker->position) <= kNear;
  });
}

}  // namespace

bool PutOntoMarkers(CSkeleton2& model, const C3DMarkerSet& frame) {
  if (StandsInMarkers(model, frame)) return true;
  const std::shared_ptr<CSkeleton2> seeker = model.Clone();
  CBone2& found = *seeker->GetRootBone();
  ModelTracker tracker({seeker});
  const std::shared_ptr<C3DMarkerSet> markers = frame.CloneRange();
  constexpr int kFrames = 100;  // a second: what may be an accident has to last
  for (int i = 0; i < kFrames && !found.IsTracked(); ++i) {
    // The repeats are 0.01 s apart, so time passes for the tracker although nothing moves.
    markers->SetTimeStamp(static_cast<float>(i) / kFrames);
    tracker.Track(*markers);
  }
  if (!found.IsTracked()) return false;

  const std::lock_guard guard(model.GetLock());
  CBone2& root = *model.GetRootBone();
  root.pose.SetPosition(found.GetPosition());
  root.pose.SetRotation(found.GetRotation());
  model.Refresh();
  model.BumpReaders();
  return true;
}
