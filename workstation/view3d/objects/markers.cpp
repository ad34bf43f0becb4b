/*
 * Shows 3D markers as small domes, taken either from the trajectories or from the current frame.
 * Update chooses the source and stores it in shows_trajectories_; drawing, picking and hiding all
 * follow that flag. A trajectory's id is its row plus one, while a frame's markers bring their own
 * ids, and hidden_ holds ids of both kinds. Each fetch also moves the selected markers to their
 * new positions.
 */
#include "workstation/view3d/objects/markers.h"

#include <QSpinBox>
#include <cmath>
#include <mutex>
#include <numbers>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"
#include "workstation/view3d/objects/palette.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/views/view.h"

namespace {

constexpr std::string_view kLabelsItem = "Labels";
constexpr int kIndent = 5;  // pixels between a marker or a line and its text

int marker_diameter = 22;  // millimetres

// Half a ball of radius 1, closed towards -z. Turned to the viewer it looks like a whole one.
gfx::Mesh MakeMarkerDome() {
  constexpr int kSegments = 12;
  constexpr int kRings = 3;
  constexpr float kDegree = std::numbers::pi_v<float> / 180;
  // The rings lie 30, 60 and 90 degrees from the pole. The rim's normal stops at 75 degrees, so
  // the rim is still turned partly towards the viewer and catches light.
  const auto on_ring = [](int ring, int segment) {
    constexpr float kNormalFromPole[kRings] = {32.066f, 61.162f, 75};
    const float azimuth = (120 - 30 * segment) * kDegree;
    const auto direction = [azimuth](float from_pole) {
      return CVector3{std::sin(from_pole) * std::cos(azimuth),
                      std::sin(from_pole) * std::sin(azimuth), -std::cos(from_pole)};
    };
    return gfx::Vertex{direction(30 * (ring + 1) * kDegree),
                       direction(kNormalFromPole[ring] * kDegree)};
  };

  std::vector<gfx::Vertex> vertices = {{{0, 0, -1}, {0, 0, -1}}};
  std::vector<std::uint32_t> indices;
  // Segment 12 repeats segment 0 to close the circle, so a ring has 13 vertices, and the fan has
  // 14 with the pole.
  for (int segment = 0; segment <= kSegments; ++segment) vertices.push_back(on_ring(0, segment));
  gfx::AppendFan(indices, 0, kSegments + 2);
  for (int ring = 1; ring < kRings; ++ring) {
    // The strip has to be announced before its vertices are added, because its first index is the
    // present count: 14 for the first strip, 40 for the second.
    gfx::AppendStrip(indices, std::ssize(vertices), 2 * (kSegments + 1));
    for (int segment = 0; segment <= kSegments; ++segment) {
      vertices.insert(vertices.end(), {on_ring(ring - 1, segment), on_ring(ring, segment)});
    }
  }
  gfx::Mesh dome(std::move(vertices));
  dome.AddSubset(indices);
  return dome;
}

// Metres. A little more than half the diameter, which makes up for the dome's flat faces.
float DomeRadius() { return 0.0114406f * marker_diameter / 22.5f; }

// Large ids carry a model's id in their upper half.
QString MarkerLabel(int32_t id) {
  constexpr int32_t kFirstLargeId = 174;
  // Ids from -173 to 173 appear as they are. 131077 is 2 * 65536 + 5 and appears as 5.
  return QString::number(id > -kFirstLargeId && id < kFirstLargeId ? id : id & 0xFFFF);
}

// The selected markers learn where they are now. Null stands for one that isn't there, and leaves
// its entry as it was.
void FollowSelection(const std::function<std::shared_ptr<C3DMarker>(int32_t id)>& find_marker) {
  for (const CSelectList::Entry& entry : GetSelectList().GetAll(SceneItemType::k3DMarker)) {
    if (const auto marker = find_marker(entry->GetId())) entry->FollowMarker(*marker);
  }
}

}  // namespace

void SetMarkerDiameter(int millimetres) {
  // Smaller values are ignored, so neither the drawn nor the picked radius can become zero.
  if (millimetres >= 1) marker_diameter = millimetres;
}

int GetMarkerDiameter() { return marker_diameter; }

std::vector<std::optional<CVector3>> GetTrajectoryPositions() {
  // Labelled trajectories come first, then the unlabelled ones. One without a position still takes
  // its entry, because row and id depend on the place in this list.
  std::vector<std::optional<CVector3>> positions;
  const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr) return positions;
  const auto add = [&](const C3DTrack* sample) {
    positions.push_back(sample ? std::optional(sample->position) : std::nullopt);
  };
  // Held until all streams are read, so that the positions belong together.
  const std::lock_guard guard(takes->GetLock());
  int newest_frame = 0;
  for (int i = 0; const C3DTrackStream* track = takes->GetTrackStream(i); ++i) {
    add(track->GetCurrentTrack());
    newest_frame = std::max(newest_frame, track->GetCurrentFrame());
  }
  for (int i = 0; i < takes->GetUnlabeledCount(); ++i) {
    const C3DTrackStream& track = *takes->GetUnlabeledTrack(i);
    // An unlabelled track that stopped earlier keeps its last sample. If the newest labelled frame
    // is 120 and the track is at 118, it gets an empty entry instead of a marker that stands
    // still.
    const bool has_ended = track.GetCurrentFrame() < newest_frame;
    add(has_ended ? nullptr : track.GetCurrentTrack());
  }
  return positions;
}

void CRO3DMarkerDlg::Build(FormRows& rows) {
  rows.Number(kDiameterField, "Diameter(mm)", {1, 100}, {GetMarkerDiameter, SetMarkerDiameter})
      ->setToolTip("Diameter of markers rendered in 3D view");
}

CRO3DMarkers::CRO3DMarkers() : CRenderObject(kType, "3D Markers"), dome_(MakeMarkerDome()) {
  overlay_labels_ = true;
}

bool CRO3DMarkers::Update() {
  const bool trajectories = DocIs3DDataActive();
  // When 3D data goes away while trajectories are shown, the frame must be fetched even if it
  // isn't a new one.
  const bool stale = SceneDirty || (shows_trajectories_ && !trajectories);
  if (trajectories && (DocHas3DTracksChanged(this, 1, true) || stale)) {
    FetchTrajectories();
    // If no trajectory was found, the flag is now false and the frame below gets its turn.
    if (shows_trajectories_) return true;
  }
  const bool new_frame = DocHas3DMarkerStreamChanged(this, 1, true);
  // Frames that are reconstructed meanwhile would make the trajectories flicker.
  if (trajectories && shows_trajectories_) return true;
  if (!new_frame && !stale) return true;
  shows_trajectories_ = false;
  FetchFrame();
  return true;
}

void CRO3DMarkers::FetchFrame() {
  const std::shared_ptr<C3DMarkerSet> frame = DocGet3DMarkerSet(-1);
  // Without a marker set the list stays empty, so no old frame remains on view.
  frame_.clear();
  if (frame) frame_ = frame->GetAll();
  FollowSelection([this](int32_t id) {
    const auto same = std::ranges::find(frame_, id, &C3DMarker::GetId);
    return same != frame_.end() ? *same : nullptr;
  });
}

void CRO3DMarkers::FetchTrajectories() {
  trajectory_positions_ = GetTrajectoryPositions();
  shows_trajectories_ = !trajectory_positions_.empty();
  FollowSelection([this](int32_t id) -> std::shared_ptr<C3DMarker> {
    // Id 3 reads row 2. Selected ids outside the list, such as those of a frame, stay where they
    // were.
    if (id < 1 || id > std::ssize(trajectory_positions_)) return nullptr;
    const std::optional<CVector3>& position = trajectory_positions_[id - 1];
    return position ? std::make_shared<C3DMarker>(id, *position) : nullptr;
  });
}

void CRO3DMarkers::Draw(gfx::Canvas& canvas, const C3DView& view) {
  std::vector<gfx::Instance> instances;
  const gfx::Colour colour = gfx::Unpack(colour_);
  std::vector<CVector3> selected;
  // Callers leave out hidden markers beforehand, so these don't count for the distance either. A
  // selected marker is noted before the blink test: in the phase without glow it has its usual
  // colour, but the distance line remains.
  const auto add = [&](int32_t id, const CVector3& position) {
    instances.push_back({position, colour});
    if (!IsMarkerSelected(id)) return;
    selected.push_back(position);
    if (SelectionBlinkColour == -1) return;
    instances.back() = {position, GetPaletteMaterial(kGlowingCyan).diffuse, gfx::Glow::kFull};
  };
  if (shows_trajectories_) {
    for (int row = 0; row < std::ssize(trajectory_positions_); ++row) {
      const std::optional<CVector3>& position = trajectory_positions_[row];
      if (position && !hidden_.contains(row + 1)) add(row + 1, *position);
    }
  } else if (!frame_.empty()) {
    for (const auto& marker : frame_) {
      if (hidden_.contains(marker->GetId())) continue;
      add(marker->GetId(), marker->position);
      if (!labels_) continue;
      DrawText3D(canvas, view, marker->position, kIndent,
                 {.text = MarkerLabel(marker->GetId()), .colour = Qt::red});
    }
    if (const C3DMarkerSet* path = DocGetPathMarkerSet()) {
      // Markers of the path get the common colour, without label, and neither selection nor hiding
      // applies to them. They appear together with a frame that isn't empty.
      for (const auto& marker : path->GetAll()) instances.push_back({marker->position, colour});
    }
  }
  // For 22 mm this gives 11.19 mm, where half the diameter is 11.
  const float radius = DomeRadius();
  // One call draws all domes. The view's orientation turns their closed side to the viewer, which
  // hides that the back is missing.
  canvas.DrawInstances(dome_, 0, {.depth = !MarkersOnTop},
                       CMatrix4::Scaling({radius, radius, radius}) * view.GetViewOrientation(),
                       instances);
  // With one marker, or with three and more, there is no single distance to show.
  if (selected.size() == 2) DrawDistance(canvas, view, selected[0], selected[1]);
}

// The name of the trajectory that is hovered in the track editor, in front of all bodies.
void CRO3DMarkers::DrawLabels(gfx::Canvas& canvas, const C3DView& view) {
  const std::optional<MarkerList::HoveredTrack> hovered = GetMarkerList().GetHoveredTrack();
  // The hovered row counts from 0 and hidden_ holds ids from 1, hence the step between them.
  if (!shows_trajectories_ || !hovered || hidden_.contains(hovered->row + 1)) return;
  // The track editor's list and the positions fetched last can differ in length.
  if (hovered->row >= std::ssize(trajectory_positions_)) return;
  const std::optional<CVector3>& position = trajectory_positions_[hovered->row];
  if (!position) return;
  DrawTaggedLabel(canvas, view, *position, ToQt(hovered->name));
  // Leaves the canvas with the overlay camera for whatever is drawn next.
  canvas.SetCamera(view.GetOverlayView(), view.GetOverlayProjection());
}

void CRO3DMarkers::DrawDistance(gfx::Canvas& canvas, const C3DView& view, const CVector3& a,
                                const CVector3& b) {
  // The line obeys MarkersOnTop just as the domes do. Positions are in metres, so 0.1234 reads
  // "123.4mm", at the middle of the line.
  DrawLine(canvas, {.material = GetPaletteMaterial(kGlowingWhite), .depth = !MarkersOnTop}, a, b);
  DrawText3D(canvas, view, Lerp(a, b, 0.5f), kIndent,
             {.text = QString::asprintf("%0.1fmm", Distance(a, b) * 1000), .shaded = true});
}

std::unique_ptr<CSelectObject> CRO3DMarkers::PickOnRay(const CVector3& origin,
                                                       const CVector3& direction) {
  // The setting is in centimetres: 50 rules out markers less than 0.5 m along the ray from its
  // origin.
  const float least_length = GetReconstructionSettings().minimum_ray_length * 0.01f;
  // Half the diameter, from millimetres to metres: 22 gives 0.011.
  const float radius = marker_diameter * 0.0005f;
  const CMarkerRay ray(origin, direction);
  int cursor = 0;
  // The search starts at the beginning, and the first marker in list order that passes the test is
  // taken.
  return PickFrom(cursor, [&](const CVector3& position) {
    const CVector3 nearest = ray.ClosestPointTo(position);
    return Distance(nearest, origin) >= least_length && Distance(nearest, position) < radius;
  });
}

std::unique_ptr<CSelectObject> CRO3DMarkers::PickInVolume(int& cursor, const PickVolume& volume) {
  // The cursor stays on the marker that was found. A caller who wants the next one has to advance
  // it by one, or gets the same marker again.
  return PickFrom(cursor, [&](const CVector3& position) { return volume.Contains(position); });
}

std::unique_ptr<CSelectObject> CRO3DMarkers::PickFrom(
    int& cursor, const std::function<bool(const CVector3&)>& test) {
  // The frame isn't picked behind trajectories: it can't be seen, and its ids would pass for
  // theirs.
  if (shows_trajectories_) {
    for (int row = cursor; row < std::ssize(trajectory_positions_); ++row) {
      const std::optional<CVector3>& position = trajectory_positions_[row];
      if (!position || !test(*position)) continue;
      cursor = row;
      std::unique_ptr<CSelectObject> entry = CSelectObject::OfMarker(C3DMarker(row + 1, *position));
      // The trajectory's row in the marker list is marked along with the pick, which has no
      // counterpart for markers of a frame.
      GetMarkerList().SetListItemState(row, true);
      return entry;
    }
    return nullptr;
  }
  if (cursor == 0) FetchFrame();  // a cursor goes through one frame
  for (int i = cursor; i < std::ssize(frame_); ++i) {
    if (!test(frame_[i]->position)) continue;
    cursor = i;
    return CSelectObject::OfMarker(*frame_[i]);
  }
  return nullptr;
}

TreeItems CRO3DMarkers::AddTreeItems(int) const {
  return {GetName(), {{std::string(kLabelsItem), labels_}}};
}

void CRO3DMarkers::SetItemChecked(int, std::string_view item, bool checked) {
  // One flag for all windows, which is why the window isn't looked at.
  if (item == kLabelsItem) labels_ = checked;
}

void CRO3DMarkers::SetItemColour(std::string_view item, gfx::PackedColour colour) {
  if (item == GetName()) colour_ = colour & 0xFFFFFF;
}

void CRO3DMarkers::OpenProperties(std::string_view item, QWidget* parent) {
  if (item == GetName()) dialog_.OpenDialog(parent);
}

void CRO3DMarkers::HideMarkers(const std::function<bool(const C3DMarker&)>& which) {
  if (shows_trajectories_) {
    for (int row = 0; row < std::ssize(trajectory_positions_); ++row) {
      const std::optional<CVector3>& position = trajectory_positions_[row];
      // A trajectory without a position at this moment isn't tested and stays unhidden, even if it
      // returns later. Ids that were hidden before remain so.
      if (position && which(C3DMarker(row + 1, *position))) hidden_.insert(row + 1);
    }
    return;
  }
  for (const auto& marker : frame_) {
    if (which(*marker)) hidden_.insert(marker->GetId());
  }
}

void CRO3DMarkers::HideSelectedMarkers() {
  if (frame_.empty() && !shows_trajectories_) return;
  HideMarkers([](const C3DMarker& marker) { return IsMarkerSelected(marker.GetId()); });
  // This has to come last, since the test above asks the selection. Markers that can't be seen
  // shouldn't stay selected.
  GetSelectList().RemoveAll();
}

void CRO3DMarkers::HideUnselectedMarkers() {
  HideMarkers([](const C3DMarker& marker) { return !IsMarkerSelected(marker.GetId()); });
}

void CRO3DMarkers::RemoveHiddenMarkers(C3DMarkerSet& markers) const {
  // Changes the caller's set; the frame kept here still has its hidden markers, and Draw skips
  // them.
  for (const int32_t id : hidden_) markers.RemoveById(id);
}
