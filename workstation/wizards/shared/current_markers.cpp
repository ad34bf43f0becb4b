/*
 * Gives the wizard pages the markers on view and what is selected among them. GetCurrentMarkers
 * draws on one of two sources: the trajectory positions of a 3D take, or else the document's
 * current frame. The set it returns can be passed to GetSelectedMarkers, which looks the picked
 * ids up in it.
 */
#include "workstation/wizards/shared/current_markers.h"

#include <algorithm>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/doors/doc.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/selection/select_list.h"

std::shared_ptr<C3DMarkerSet> GetCurrentMarkers() {
  auto markers = std::make_shared<C3DMarkerSet>();
  if (const auto rows = GetTrajectoryPositions(); DocIs3DDataActive() && !rows.empty()) {
    for (int row = 0; row < std::ssize(rows); ++row) {
      // A row without a sample still uses up its id: with row 1 empty, rows 0 and 2 give markers 1
      // and 3.
      if (rows[row]) markers->AddMarker(std::make_shared<C3DMarker>(row + 1, *rows[row]));
    }
    return markers;
  }
  const std::shared_ptr<C3DMarkerSet> frame = DocGet3DMarkerSet(-1);
  return frame != nullptr ? frame->CloneRange() : markers;
}

std::shared_ptr<C3DMarkerSet> GetSelectedMarkers(const C3DMarkerSet& frame) {
  const auto all = frame.GetAll();
  auto selected = std::make_shared<C3DMarkerSet>();
  for (const int32_t id : GetSelectedMarkerIds()) {
    const auto marker = std::ranges::find(all, id, &C3DMarker::GetId);
    if (marker != all.end()) selected->AddMarker(*marker);
  }
  return selected;
}

std::shared_ptr<CBone2> FirstSelectedBone() {
  const auto bones = GetSelectList().GetBones();
  return bones.empty() ? nullptr : bones.front();
}
