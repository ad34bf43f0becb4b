#include "tools/monitor/frame_markers.h"

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/doors/doc.h"

using std::chrono::milliseconds;
using std::chrono::steady_clock;

FrameMarkers::FrameMarkers() { engine_.SetCameras(GetActiveCameraParams()); }

FrameMarkers::Answer FrameMarkers::Of(const C2DPointSetArray* frame) {
  if (frame == nullptr) return {std::make_shared<C3DMarkerSet>()};
  constexpr milliseconds kPatience{500};
  const auto limit = steady_clock::now() + kPatience;
  CEvent& new_frame = CurrentDocument().Get3DFrames()->GetNewFrameEvent();
  Markers own;
  for (;;) {
    Search search = FindPublished(frame->GetTimeStamp());
    if (search.found != nullptr) return Keep(std::move(search.found), true);
    const auto left = std::chrono::ceil<milliseconds>(limit - steady_clock::now());
    if (search.is_past || left <= milliseconds(0) || !new_frame.Wait(left)) break;
    // The event without the frame: nothing was found in it, or the event was an older one's.
    if (own == nullptr) own = engine_.Reconstruct(*frame);
    if (own->GetCount() == 0) return Keep(std::move(own), true);
  }
  return FindAnew(*frame);
}

FrameMarkers::Answer FrameMarkers::FindAnew(const C2DPointSetArray& frame) {
  constexpr float kNear = 0.05F;  // metres
  Markers markers = engine_.Reconstruct(frame);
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
FrameMarkers::Search FrameMarkers::FindPublished(float time) {
  C3DMarkerSetStream& stream = *CurrentDocument().Get3DFrames();
  constexpr int kRing = C3DMarkerSetStream::kRingLength;
  const int newest = stream.GetCurrentIndex();
  bool is_past = false;
  for (int age = 0; age < kRing; ++age) {
    const Markers frame = stream.GetFrame((newest + kRing - age) % kRing);
    if (frame == nullptr) break;
    if (frame->GetTimeStamp() == time) return {frame};
    if (frame->GetTimeStamp() < time) break;
    is_past = true;
  }
  return {nullptr, is_past};
}
