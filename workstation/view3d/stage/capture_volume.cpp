/*
 * Keeps the meshes for three overlays of the capture volume and draws them in the windows whose
 * bits are set in the shared VolumeDisplay. A change of cameras or settings only raises a rebuild
 * flag there; Update clears the flags and computes the meshes, and Draw uses what it finds. So
 * Update has to run between a change and the drawing that should show it. The limits need no flag,
 * as they are read afresh at every drawing.
 */
#include "workstation/view3d/stage/capture_volume.h"

#include <QSpinBox>
#include <algorithm>
#include <utility>

#include "workstation/data/scene/camera_base.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/ui/form_rows.h"
#include "workstation/view3d/objects/palette.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/stage/coverage.h"
#include "workstation/view3d/views/view.h"

namespace {

constexpr float kFarthestSight = 4;  // metres

// Of a box from -1 to 1. The outlines of the first four make all its edges.
struct LimitFace {
  CVector3 normal;
  CVector3 corners[4];
};
constexpr LimitFace kLimitFaces[] = {
    {{0, 1, 0}, {{-1, 1, 1}, {1, 1, 1}, {1, 1, -1}, {-1, 1, -1}}},
    {{1, 0, 0}, {{1, 1, 1}, {1, -1, 1}, {1, -1, -1}, {1, 1, -1}}},
    {{0, -1, 0}, {{1, -1, 1}, {-1, -1, 1}, {-1, -1, -1}, {1, -1, -1}}},
    {{-1, 0, 0}, {{-1, -1, 1}, {-1, 1, 1}, {-1, 1, -1}, {-1, -1, -1}}},
    {{0, 0, -1}, {{-1, -1, 1}, {1, -1, 1}, {1, 1, 1}, {-1, 1, 1}}},
    {{0, 0, 1}, {{-1, 1, -1}, {1, 1, -1}, {1, -1, -1}, {-1, -1, -1}}},
};

gfx::Mesh MakeLimitBox() {
  std::vector<gfx::Vertex> vertices;
  std::vector<std::uint32_t> indices;
  for (const LimitFace& face : kLimitFaces) {
    gfx::AppendFan(indices, std::ssize(vertices), 4);
    for (const CVector3& corner : face.corners) vertices.push_back({corner, face.normal});
  }
  gfx::Mesh box(std::move(vertices));
  box.AddSubset(indices);
  return box;
}

// Along an axis without limits the box is as large as the floor's grid.
CMatrix4 WorldFromLimitBox(const CaptureVolumeLimits& limits) {
  // Half the extent and the middle of an axis, turned from centimetres to metres: limits of 300
  // and -100 give a reach of 2 and a centre of 1, so the box runs from -1 to 3. Equal or reversed
  // limits count as none and give -2.5 to 2.5.
  const auto reach = [](int upper, int lower) {
    return upper > lower ? (upper - lower) / 200.0f : 2.5f;
  };
  const auto centre = [](int upper, int lower) {
    return upper > lower ? (upper + lower) / 200.0f : 0;
  };
  const auto along_axes = [&limits](const auto& measure) {
    return CVector3{measure(limits.x_upper, limits.x_lower),
                    measure(limits.y_upper, limits.y_lower),
                    measure(limits.z_upper, limits.z_lower)};
  };
  return CMatrix4::Scaling(along_axes(reach)) * CMatrix4::Translation(along_axes(centre));
}

// Four triangles, each from the apex to the ends of two neighbouring edges, so 12 vertices and no
// base. The edges have length 1, which makes the length a distance along them rather than a depth.
gfx::Mesh MakeSightPyramid(const ViewPyramid& pyramid, float length) {
  std::vector<gfx::Vertex> vertices;
  for (int edge = 0; edge < 4; ++edge) {
    for (const CVector3& away : {CVector3{}, pyramid.edges[edge], pyramid.edges[(edge + 1) % 4]}) {
      vertices.push_back({pyramid.apex + away * length, pyramid.GetSideNormal(edge)});
    }
  }
  std::vector<std::uint32_t> indices;
  gfx::AppendTriangles(indices, 0, std::ssize(vertices));
  gfx::Mesh sides(std::move(vertices));
  sides.AddSubset(indices);
  return sides;
}

// -1 for any other text.
int VolumePartOf(std::string_view item) {
  // Compares the texts, not the pointers. The position found serves as a Part, so kItems and the
  // enum have to keep the same order.
  const auto& items = CROCaptureVolume::kItems;
  const auto found = std::find(items.begin(), items.end(), item);
  return found == items.end() ? -1 : static_cast<int>(found - items.begin());
}

}  // namespace

void CCaptureVolumeFOVDlg::Build(FormRows& rows) {
  rows.Number(kCameraCountField, "Cameras", &VolumeDisplay.coverage_camera_count, {},
              [] { VolumeDisplay.rebuild_coverage = true; })
      ->setToolTip("Estimate volume with coverage by at least this many cameras");
}

CROCaptureVolume::CROCaptureVolume()
    : CRenderObject(kType, "Capture Volume", Layer::kFront), box_(MakeLimitBox()) {
  // VolumeDisplay outlives this object, so its flags may have been cleared by an earlier one,
  // while the meshes here are still empty.
  VolumeDisplay.RequestRebuild();
}

bool CROCaptureVolume::Update() {
  // Reads and clears the flag in one step, so many requests between two updates cost one rebuild.
  if (std::exchange(VolumeDisplay.rebuild_coverage, false)) RebuildCoverage();
  if (std::exchange(VolumeDisplay.rebuild_pyramids, false)) RebuildPyramids();
  return true;
}

void CROCaptureVolume::RebuildCoverage() {
  std::vector<ViewPyramid> cameras;
  for (int i = 0; const std::shared_ptr<CCameraBase> camera = DocGetCamera(i); ++i) {
    if (camera->Shown().calibrated) cameras.emplace_back(camera->Shown());
  }
  // From centimetres to metres. A setting of 700 gives 7 and is then cut to 4; 250 stays 2.5.
  const float longest_ray = GetReconstructionSettings().maximum_ray_length / 100.0f;
  const Coverage coverage(cameras, VolumeDisplay.coverage_camera_count,
                          std::min(longest_ray, kFarthestSight), CurrentCaptureSpace);
  // The surface is in the grid's space, so it and its matrix have to be replaced together.
  coverage_ = coverage.MakeSurface();
  world_from_grid_ = coverage.GetWorldFromGrid();
}

void CROCaptureVolume::RebuildPyramids() {
  const float length = CurrentCaptureSpace == CaptureSpace::kFacial ? 1 : kFarthestSight;
  // Cameras that are gone or no longer calibrated must not keep a pyramid.
  pyramids_.clear();
  for (int i = 0; const std::shared_ptr<CCameraBase> camera = DocGetCamera(i); ++i) {
    if (!camera->Shown().calibrated) continue;
    pyramids_[camera->GetId()] = MakeSightPyramid(ViewPyramid(camera->Shown()), length);
  }
}

// Colours are read at each drawing, so a new one needs no rebuild. Pyramids are drawn without
// culling because they are open at the far end and their sides can be seen from within.
gfx::Style CROCaptureVolume::StyleOf(Part part) const {
  const float alpha = part == kPreview ? 0.5f : 0.2f;
  return {.material = gfx::InitMaterial(gfx::Unpack(colours_[part], alpha)),
          .depth = false,
          .cull = part != kFieldOfView};
}

// Nothing here tests depth, so the order of the calls decides what lies on top: the pyramids come
// last.
void CROCaptureVolume::Draw(gfx::Canvas& canvas, const C3DView& view) {
  const int window = view.GetWindowIndex();
  if (HasWindow(VolumeDisplay.limit_mask, window)) DrawLimits(canvas);
  if (HasWindow(VolumeDisplay.preview_mask, window)) {
    canvas.Draw(coverage_, 0, StyleOf(kPreview), world_from_grid_);
  }
  if (HasWindow(VolumeDisplay.fov_mask, window)) DrawPyramids(canvas);
}

void CROCaptureVolume::DrawLimits(gfx::Canvas& canvas) const {
  const CaptureVolumeLimits limits = GetCaptureVolumeLimits();
  if (!limits.HasAnyAxis()) return;
  const CMatrix4 world = WorldFromLimitBox(limits);
  std::vector<gfx::Vertex> edges;
  // Four outlines of four lines each: 16 lines for the 12 edges, as the four along z belong to two
  // of these faces.
  for (const LimitFace& face : std::span(kLimitFaces).first(4)) {
    for (int i = 0; i < 4; ++i) {
      edges.insert(edges.end(), {{face.corners[i]}, {face.corners[(i + 1) % 4]}});
    }
  }
  canvas.DrawLines(edges, {.material = GetPaletteMaterial(kHalfWhite), .depth = false}, world);
  canvas.Draw(box_, 0, StyleOf(kLimit), world);
}

void CROCaptureVolume::DrawPyramids(gfx::Canvas& canvas) const {
  const gfx::Style edges{
      .material = GetPaletteMaterial(kPlainWhite), .depth = false, .cull = false, .wire = true};
  for (const CSelectList::Entry& entry : GetSelectList().GetAll()) {
    const SceneItemType type = entry->GetType();
    // The map knows only ids, not kinds of item, so anything but a camera is dropped before the
    // search.
    if (type != SceneItemType::kCameraBase && type != SceneItemType::kLumoraCam) continue;
    const auto pyramid = pyramids_.find(entry->GetId());
    if (pyramid == pyramids_.end()) continue;
    canvas.Draw(pyramid->second, 0, edges);
    canvas.Draw(pyramid->second, 0, StyleOf(kFieldOfView));
  }
}

std::array<WindowMask*, 3> CROCaptureVolume::GetMasks() {
  return {&VolumeDisplay.limit_mask, &VolumeDisplay.preview_mask, &VolumeDisplay.fov_mask};
}

TreeItems CROCaptureVolume::AddTreeItems(int window) const {
  TreeItems items{GetName()};
  for (const Part part : {kLimit, kPreview, kFieldOfView}) {
    items.parts.push_back({kItems[part], HasWindow(*GetMasks()[part], window)});
  }
  return items;
}

void CROCaptureVolume::SetItemChecked(int window, std::string_view item, bool checked) {
  const int part = VolumePartOf(item);
  if (part < 0) return;
  WindowMask& mask = *GetMasks()[part];
  mask = WithWindow(mask, window, checked);
  // Even unticking one window rebuilds while another still shows the pyramids; once the mask is 0
  // there is nothing to prepare.
  if (part == kFieldOfView && mask != 0) VolumeDisplay.rebuild_pyramids = true;
}

gfx::PackedColour CROCaptureVolume::GetItemColour(std::string_view item) const {
  const int part = VolumePartOf(item);
  return part < 0 ? 0xFFFFFF : colours_[part];
}

void CROCaptureVolume::SetItemColour(std::string_view item, gfx::PackedColour colour) {
  // Keeps the three colour bytes only; the opacity comes from StyleOf.
  if (const int part = VolumePartOf(item); part >= 0) colours_[part] = colour & 0xFFFFFF;
}

void CROCaptureVolume::OpenProperties(std::string_view item, QWidget* parent) {
  if (item == kItems[kPreview]) dialog_.OpenDialog(parent);
}
