/*
 * Turns lines of sight into pairs of vertices, origin then end, and draws them in the windows
 * whose mask asks for them. Each Update picks its source: the take's trajectories while 3D data is
 * active and there are some, otherwise the current marker frame. Both fetches fill the same two
 * lists, which Draw passes on as they are. of_trajectories_ remembers where the selected rays came
 * from, so that a new marker frame does not overwrite those of a take.
 */
#include "workstation/view3d/stage/rays.h"

#include <mutex>
#include <set>
#include <utility>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/views/view.h"

namespace {

void AppendRays(std::vector<gfx::Vertex>& ends, const CMarkerRaySet& rays) {
  for (const auto& ray : rays.GetAll()) ends.insert(ends.end(), {{ray->origin}, {ray->end}});
}

}  // namespace

bool CRORays::Update() {
  if (SelectedRaysMask == 0 && UntrackedRaysMask == 0) return true;
  // A selection that differs from the last call's makes the rays stale by itself, so selecting a
  // marker while playback stands still is enough for a new fetch.
  const std::vector<int32_t> shown = std::exchange(selected_ids_, GetSelectedMarkerIds());
  const bool stale = selected_ids_ != shown || SceneDirty;
  of_trajectories_ &= DocIs3DDataActive();
  if (DocIs3DDataActive() && (DocHas3DTracksChanged(this, 1, true) || stale)) {
    // On failure the flag is false when control falls through to the marker frame, which may then
    // supply the selected rays again.
    of_trajectories_ = FetchFromTrajectories();
    if (of_trajectories_) return true;
  }
  // With of_trajectories_ still true, a new marker frame replaces the untracked rays alone.
  const bool new_frame = DocHas3DMarkerStreamChanged(this, 1, true);
  if (new_frame || stale) FetchFromFrame(DocGet3DMarkerSet(-1).get());
  return true;
}

bool CRORays::FetchFromTrajectories() {
  const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr) return false;
  // Held until the return, because track and sample point into the take.
  const std::lock_guard guard(takes->GetLock());
  if (takes->GetTrackStream(0) == nullptr) return false;
  selected_.clear();
  untracked_.clear();
  for (const int32_t id : selected_ids_) {
    const C3DTrackStream* const track = takes->GetTrackStream(id - 1);
    const C3DTrack* const sample = track != nullptr ? track->GetCurrentTrack() : nullptr;
    if (sample == nullptr) continue;
    CVector3 camera;
    // Bit n of the mask belongs to stored position n, and the first missing position ends the
    // loop. With four positions, a mask of 0b101001 gives lines from cameras 0 and 3, while bit 5
    // is not reached.
    for (int bit = 0; bit < 32 && takes->GetCameraPosition(bit, camera); ++bit) {
      if ((sample->camera_mask >> bit & 1) == 0) continue;
      selected_.insert(selected_.end(), {{camera}, {sample->position}});
    }
  }
  return true;
}

void CRORays::FetchFromFrame(const C3DMarkerSet* frame) {
  if (!of_trajectories_) selected_.clear();
  untracked_.clear();
  // The lists were cleared first, so no rays of an earlier frame stay behind when there is none
  // now.
  if (frame == nullptr) return;
  if (const std::shared_ptr<CMarkerRaySetList> unused = frame->GetRayList()) {
    for (const auto& of_camera : unused->GetAll()) {
      if (of_camera != nullptr) AppendRays(untracked_, *of_camera);
    }
  }
  // A trajectory's id would pass for that of a marker.
  if (of_trajectories_ || selected_ids_.empty()) return;
  const std::set<int32_t> selected(selected_ids_.begin(), selected_ids_.end());
  for (const auto& marker : frame->GetAll()) {
    if (selected.contains(marker->GetId())) AppendRays(selected_, marker->rays);
  }
}

void CRORays::Draw(gfx::Canvas& canvas, const C3DView& view) {
  const int window = view.GetWindowIndex();
  if (HasWindow(UntrackedRaysMask, window)) {
    canvas.DrawLines(untracked_, {.flat = gfx::Unpack(untracked_colour_)});
  }
  if (HasWindow(SelectedRaysMask, window)) {
    canvas.DrawLines(selected_, {.flat = gfx::Unpack(selected_colour_)});
  }
}

TreeItems CRORays::AddTreeItems(int window) const {
  return {GetName(),
          {{kSelectedItem, HasWindow(SelectedRaysMask, window)},
           {kUntrackedItem, HasWindow(UntrackedRaysMask, window)}}};
}

void CRORays::SetItemChecked(int window, std::string_view item, bool checked) {
  if (item == kSelectedItem) SelectedRaysMask = WithWindow(SelectedRaysMask, window, checked);
  if (item == kUntrackedItem) UntrackedRaysMask = WithWindow(UntrackedRaysMask, window, checked);
  SceneDirty = true;  // while neither was shown, no rays were fetched
}

gfx::PackedColour CRORays::GetItemColour(std::string_view item) const {
  return item == kUntrackedItem ? untracked_colour_ : selected_colour_;
}

void CRORays::SetItemColour(std::string_view item, gfx::PackedColour colour) {
  if (item == kSelectedItem) selected_colour_ = colour & 0xFFFFFF;
  if (item == kUntrackedItem) untracked_colour_ = colour & 0xFFFFFF;
}
