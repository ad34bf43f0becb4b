#include "workstation/view3d/objects/markers.h"

#include <QSpinBox>
#include <cmath>
#include <mutex>
#include <numbers>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/ui/form_rows.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/views/view.h"

namespace {

constexpr std::string_view kLabelsItem = "Labels";

int marker_diameter = 22;  // millimetres

// Half a ball of radius 1, closed towards -z. Turned to the viewer it looks like a whole one.
gfx::Mesh MakeMarkerDome() {
  constexpr int kSegments = 12;
  constexpr int kRings = 3;
  constexpr float kDegree = std::numbers::pi_v<float> / 180;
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
  for (int segment = 0; segment <= kSegments; ++segment) vertices.push_back(on_ring(0, segment));
  gfx::AppendFan(indices, 0, kSegments + 2);
  for (int ring = 1; ring < kRings; ++ring) {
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
  return QString::number(id > -kFirstLargeId && id < kFirstLargeId ? id : id & 0xFFFF);
}

// The document drops frames without markers, so its last one would stay on the screen.
bool AreAllMarkersGone() {
  const auto latest = CReconstruct3D::GetLatest().markers;
  return CReconstruct3D::IsRunning() && latest != nullptr && latest->GetCount() == 0;
}

}  // namespace

void SetMarkerDiameter(int millimetres) {
  if (millimetres >= 1) marker_diameter = millimetres;
}

int GetMarkerDiameter() { return marker_diameter; }

void CRO3DMarkerDlg::Build(FormRows& rows) {
  rows.Number(kDiameterField, "Diameter(mm)", {1, 100}, {GetMarkerDiameter, SetMarkerDiameter})
      ->setToolTip("Diameter of markers rendered in 3D view");
}

CRO3DMarkers::CRO3DMarkers() : CRenderObject(kType, "3D Markers"), dome_(MakeMarkerDome()) {}

bool CRO3DMarkers::Update() {
  const bool trajectories = DocIs3DDataActive();
  const bool stale = SceneDirty || (shows_trajectories_ && !trajectories);
  if (trajectories && (DocHas3DTracksChanged(this, 1, true) || stale)) {
    FetchTrajectories();
    if (shows_trajectories_) return true;
  }
  const bool new_frame = DocHas3DMarkerStreamChanged(this, 1, true);
  // Frames that are reconstructed meanwhile would make the trajectories flicker.
  if (trajectories && shows_trajectories_) return true;
  const bool is_empty = AreAllMarkersGone();
  if (!new_frame && !stale && !is_empty) return true;
  shows_trajectories_ = false;
  const std::shared_ptr<C3DMarkerSet> frame = is_empty ? nullptr : DocGet3DMarkerSet(-1);
  frame_.clear();
  if (frame) frame_ = frame->GetAll();
  return true;
}

void CRO3DMarkers::FetchTrajectories() {
  trajectory_positions_.clear();
  shows_trajectories_ = false;
  const C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr) return;
  const auto add = [this](const C3DTrackStream& track) {
    if (const C3DTrack* sample = track.GetCurrentTrack()) {
      trajectory_positions_.push_back(sample->position);
    }
  };
  const std::lock_guard guard(takes->GetLock());
  int newest_frame = 0;
  for (int i = 0; const C3DTrackStream* track = takes->GetTrackStream(i); ++i) {
    add(*track);
    newest_frame = std::max(newest_frame, track->GetCurrentFrame());
  }
  for (int i = 0; i < takes->GetUnlabeledCount(); ++i) {
    const C3DTrackStream& track = *takes->GetUnlabeledTrack(i);
    if (track.GetCurrentFrame() >= newest_frame) add(track);  // else it has ended before
  }
  shows_trajectories_ = takes->GetTrackStream(0) != nullptr || takes->GetUnlabeledCount() > 0;
}

void CRO3DMarkers::Draw(gfx::Canvas& canvas, const C3DView& view) {
  std::vector<gfx::Instance> instances;
  const gfx::Colour colour = gfx::Unpack(colour_);
  if (shows_trajectories_) {
    for (const CVector3& position : trajectory_positions_) instances.push_back({position, colour});
  } else if (!frame_.empty()) {
    for (int i = 0; i < std::ssize(frame_); ++i) {
      if (hidden_.contains(i)) continue;
      const C3DMarker& marker = *frame_[i];
      instances.push_back({marker.position, colour});
      if (!labels_) continue;
      DrawText3D(canvas, gfx::TextSize::k15, marker.position, view, Qt::red,
                 MarkerLabel(marker.GetId()), true);
    }
    if (const C3DMarkerSet* path = DocGetPathMarkerSet()) {
      for (const auto& marker : path->GetAll()) instances.push_back({marker->position, colour});
    }
  }
  const float radius = DomeRadius();
  canvas.DrawInstances(dome_, 0, {.depth = !MarkersOnTop},
                       CMatrix4::Scaling({radius, radius, radius}) * view.GetViewOrientation(),
                       instances);
}

TreeItems CRO3DMarkers::AddTreeItems(int) const {
  return {GetName(), {{std::string(kLabelsItem), labels_}}};
}

void CRO3DMarkers::SetItemChecked(int, std::string_view item, bool checked) {
  if (item == kLabelsItem) labels_ = checked;
}

void CRO3DMarkers::SetItemColour(std::string_view item, gfx::PackedColour colour) {
  if (item == GetName()) colour_ = colour & 0xFFFFFF;
}

void CRO3DMarkers::OpenProperties(std::string_view item, QWidget* parent) {
  if (item == GetName()) dialog_.OpenDialog(parent);
}

void CRO3DMarkers::HideMarkers(const std::function<bool(const C3DMarker&)>& which) {
  for (int i = 0; i < std::ssize(frame_); ++i) {
    if (which(*frame_[i])) hidden_.insert(i);
  }
}

void CRO3DMarkers::RemoveHiddenMarkers(C3DMarkerSet& markers) const {
  for (auto index = hidden_.rbegin(); index != hidden_.rend(); ++index) {
    if (*index < markers.GetCount()) markers.RemoveAt(*index);
  }
}
