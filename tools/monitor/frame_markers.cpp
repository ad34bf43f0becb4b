/*
 * Of first waits for the document's reconstruction, then searches its recent frames, and as a last
 * resort reconstructs the frame itself. Frames are matched by exact time stamp. Whichever way the
 * markers come, Keep stores them in last_, from which the next frame found here takes its ids; so
 * frames should be passed in the order of time.
 */
#include "tools/monitor/frame_markers.h"

#include <chrono>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruct_3d.h"

FrameMarkers::FrameMarkers() { engine_.SetCameras(GetActiveCameraParams()); }

FrameMarkers::Answer FrameMarkers::Of(const C2DPointSetArray* frame) {
  if (frame == nullptr) return {std::make_shared<C3DMarkerSet>()};
  const double time = frame->GetTimeStamp();
  Markers markers = WaitForReconstruction(time);
  // The document may already be past this frame, which can still be among its recent ones.
  if (markers != nullptr && markers->GetTimeStamp() != time) markers = FindPublished(time);
  return markers != nullptr ? Keep(std::move(markers), true) : FindAnew(*frame);
}

// The latest markers as soon as they are of this time or a later one. Null when they don't come.
FrameMarkers::Markers FrameMarkers::WaitForReconstruction(double time) {
  constexpr std::chrono::milliseconds kPatience{500};
  const C3DMarkerSetStream& stream = *CurrentDocument().Get3DFrames();
  // The count is read before the latest markers are. A set that arrives in between makes the count
  // out of date, so the wait below doesn't miss it.
  for (uint64_t total = stream.GetTotal();;) {
    const Markers latest = DocGet3DMarkerSet(-1);
    if (latest != nullptr && latest->GetTimeStamp() >= time) return latest;
    if (waited_in_vain_at_ == total) return nullptr;
    const uint64_t seen = std::exchange(total, stream.WaitForNewer(total, kPatience));
    // An unchanged count means the wait timed out. If it stays at 57, the loop looks once more and
    // gives up, and later calls don't wait either until it reaches 58.
    if (total == seen) waited_in_vain_at_ = seen;
  }
}

FrameMarkers::Answer FrameMarkers::FindAnew(const C2DPointSetArray& frame) {
  constexpr float kNear = 0.05F;  // metres
  Markers markers = engine_.Reconstruct(frame);
  // Clears the engine's own ids, so that a marker without a predecessor within 5 cm keeps 0.
  for (const auto& marker : markers->GetAll()) marker->SetId(0);
  if (last_ != nullptr) {
    for (const auto& before : last_->GetAll()) {
      const auto now = markers->FindNearest(before->position, kNear);
      if (now != nullptr) now->SetId(before->GetId());
    }
  }
  return Keep(std::move(markers), false);
}

FrameMarkers::Answer FrameMarkers::Keep(Markers markers, bool published) {
  last_ = markers;
  return {std::move(markers), published};
}

// Among the latest frames, newest first.
FrameMarkers::Markers FrameMarkers::FindPublished(double time) {
  C3DMarkerSetStream& stream = *CurrentDocument().Get3DFrames();
  constexpr int kRing = C3DMarkerSetStream::kRingLength;
  const int newest = stream.GetCurrentIndex();
  for (int age = 0; age < kRing; ++age) {
    // Adding the ring's length keeps the index from going negative: in a ring of 10, age 2 from
    // index 1 is index 9.
    const Markers frame = stream.GetFrame((newest + kRing - age) % kRing);
    // Going back, the times only get earlier, so the search can end here.
    if (frame == nullptr || frame->GetTimeStamp() < time) break;
    if (frame->GetTimeStamp() == time) return frame;
  }
  return nullptr;
}
