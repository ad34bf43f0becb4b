#pragma once

#include <cstdint>
#include <vector>

#include "workstation/view3d/objects/render_object.h"

class C3DMarkerSet;

// The cameras' lines of sight: those from which the selected markers were made, and those that
// found no partner. While a 3D take drives the playback, a selected marker has a line to each
// camera that saw it. The windows that show the former are in SelectedRaysMask.
class CRORays : public CRenderObject {
 public:
  static constexpr RenderType kType = RenderType::kRays;
  static constexpr char kSelectedItem[] = "Selected";
  static constexpr char kUntrackedItem[] = "Untracked";

  CRORays() : CRenderObject(kType, "Marker Rays", Layer::kFront) {}

  bool Update() override;
  void Draw(gfx::Canvas& canvas, const C3DView& view) override;

  TreeItems AddTreeItems(int window) const override;
  void SetItemChecked(int window, std::string_view item, bool checked) override;
  bool OwnsItem(std::string_view item) const override { return item != GetName(); }
  gfx::PackedColour GetItemColour(std::string_view item) const override;
  void SetItemColour(std::string_view item, gfx::PackedColour colour) override;

  // The origin and the end of each.
  const std::vector<gfx::Vertex>& GetSelectedRays() const { return selected_; }
  const std::vector<gfx::Vertex>& GetUntrackedRays() const { return untracked_; }

 private:
  // False, and nothing changes, when the current take has no trajectories.
  bool FetchFromTrajectories();
  void FetchFromFrame(const C3DMarkerSet* frame);

  std::vector<int32_t> selected_ids_;
  bool of_trajectories_ = false;  // the selected rays
  std::vector<gfx::Vertex> selected_;
  std::vector<gfx::Vertex> untracked_;
  gfx::PackedColour selected_colour_ = 0x00FF00;
  gfx::PackedColour untracked_colour_ = 0x0000FF;
};

// The windows that show the rays which no marker has used.
inline WindowMask UntrackedRaysMask = 0;
