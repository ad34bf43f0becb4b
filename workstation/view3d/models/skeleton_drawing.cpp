/*
 * Draws a skeleton object into one window. Places and states come from the object's copy of the
 * model, while names are asked of the model itself. A Painter lives for one call: it notes what is
 * selected, then runs the passes that the window's masks and the display mode call for. The order
 * of the passes matters, for what is translucent and for what is drawn without the depth test. The
 * style functions each weigh selection, display mode and lost tracking in an order of their own.
 */
#include <algorithm>

#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/tracking_settings.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/models/bone_shapes.h"
#include "workstation/view3d/models/marker_sides.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/axis.h"
#include "workstation/view3d/objects/palette.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/selection/mouse_handler.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/views/view.h"

namespace {

// Entries of the palette.
constexpr int kFaintWhite = 2;
constexpr int kClearCyan = 19;

// Yellow for two frames after a bone was lost, orange for three more, then red.
int ColourOfLostBone(int32_t tracked_frames, bool translucent) {
  // The count is negative while a bone is lost: -1 and -2 give 22, -3 to -5 give 26, anything
  // lower gives 9. The translucent twin is the next entry, so -4 gives 27 in a translucent model.
  const int opaque = tracked_frames >= -2 ? 22 : tracked_frames >= -5 ? 26 : 9;
  return translucent ? opaque + 1 : opaque;
}

gfx::Style PaletteStyle(int entry) { return {.material = GetPaletteMaterial(entry)}; }

// All in one call, lit as CRenderObject::DrawLine has it.
void DrawModelLines(gfx::Canvas& canvas, std::span<const ModelCopy::Line> lines,
                    const gfx::Style& style) {
  std::vector<gfx::Vertex> ends;
  for (const auto& [from, to] : lines) {
    // The line's direction goes where a normal would. A line without length has none and is left
    // out.
    if (from != to) ends.insert(ends.end(), {{from, to - from}, {to, to - from}});
  }
  if (!ends.empty()) canvas.DrawLines(ends, style);
}

}  // namespace

// One picture of the model in one window.
class CROSkeleton::Painter {
 public:
  Painter(const CROSkeleton& object, gfx::Canvas& canvas, const C3DView& view)
      : object_(object), model_(object.copy_), canvas_(canvas), view_(view) {
    // A negative colour means that the blink is off just now. The list then stays empty and
    // Blinks() answers at once.
    if (SelectionBlinkColour < 0) return;
    for (const CSelectList::Entry& entry : GetSelectList().GetAll()) {
      blinking_.push_back(entry->GetObject());
    }
  }

  void DrawAll() {
    const Masks& masks = object_.masks;
    const bool assigning = ActiveMouseTool->GetKind() == ToolKind::kAssign;
    // The preview with side colours shows its markers whatever the mask says.
    const bool has_markers = Shows(masks.markers) || object_.side_colour_marker_count != 0;
    // What is translucent would hide the markers within it if it came first.
    const bool markers_first = object_.display_mode_ == SkeletonDisplayMode::kTranslucent;
    if (Shows(masks.shadow) && object_.mesh_ != nullptr) DrawShadow();
    if (has_markers && markers_first) DrawMarkers();
    if (Shows(masks.mesh)) DrawMesh();
    // With the mesh in view the bones are drawn without the depth test, or it would cover them.
    if (Shows(masks.bones)) DrawBones(!Shows(masks.mesh));
    if (has_markers && !markers_first) DrawMarkers();
    if (Shows(masks.lines)) DrawMarkerLines();
    // Counts and assignments appear only while the assign tool is active, on top of their masks.
    if (assigning && Shows(masks.bone_numbers)) WriteMarkerCounts();
    if (assigning && Shows(masks.markers)) DrawAssignments();
    // DrawOriginAxes takes the first bone, so there must be one.
    if (Shows(masks.origin_axes) && !model_.bones.empty()) DrawOriginAxes();
  }

 private:
  using Bone = ModelCopy::Bone;
  using Marker = ModelCopy::Marker;

  bool Shows(WindowMask mask) const { return HasWindow(mask, view_.GetWindowIndex()); }
  bool IsHidden(const Bone& bone) const { return object_.hidden_bones_.contains(bone.id); }
  // kMarkersOnTop counts as translucent too, so test for that mode first where it needs a look of
  // its own.
  bool IsTranslucent() const { return object_.display_mode_ != SkeletonDisplayMode::kNormal; }
  bool ShowsLost(const Bone& bone) const { return colour_status_ && bone.tracked_frames < 0; }
  // For a bone or a marker: it is selected, and the selection's colour is on.
  bool Blinks(const auto& copy) const {
    if (blinking_.empty()) return false;
    // Originals are compared by pointer. One that is gone gives null and doesn't blink.
    const std::shared_ptr<const CData> original = copy.original.lock();
    return original != nullptr && std::ranges::count(blinking_, original) > 0;
  }

  // --- The mesh ---

  // Calls `draw` with each subset of the bone at this place, and whether it is that of the joint.
  void ForSubsetsOf(int place, const auto& draw) const {
    // Callers make sure that there is a mesh.
    const int count = object_.mesh_->GetSubsetCount();
    // In a model of one bone the whole mesh is its body: each subset is drawn, and none is called
    // a joint.
    if (model_.bones.size() == 1) {
      for (int subset = 0; subset < count; ++subset) draw(subset, false);
      return;
    }
    const int joint = model_.bones[place].joint_subset;
    if (joint >= 0 && joint < count) draw(joint, true);
    // A negative answer means that this bone has no piece to draw.
    if (const int piece = object_.GetDrawnSubset(place); piece >= 0) draw(piece, false);
  }

  void DrawShadow() {
    // Flattened onto the floor, a triangle may show either side, so none is culled.
    const gfx::Style style{.flat = gfx::Unpack(0x323232), .cull = false};
    const CMatrix4 onto_floor = GetSceneLights().GetShadowMatrix();
    for (int place = 0; const Bone& bone : model_.bones) {
      ForSubsetsOf(place++, [&](int subset, bool) {
        canvas_.Draw(*object_.mesh_, subset, style, bone.world_from_mesh * onto_floor);
      });
    }
  }

  void DrawMesh() {
    // A character's skin is apart from mesh_, so it is drawn before the test for null.
    if (object_.skin_) object_.skin_->Draw(canvas_);
    if (object_.mesh_ == nullptr) return;
    for (int place = 0; place < std::ssize(model_.bones); ++place) {
      const Bone& bone = model_.bones[place];
      if (IsHidden(bone)) continue;
      ForSubsetsOf(place, [&](int subset, bool is_joint) {
        // The single body is asked about first, since its subsets all come with is_joint false.
        const gfx::Style style = model_.bones.size() == 1 ? StyleOfSingleBody(bone, subset)
                                 : is_joint               ? StyleOfJoint(bone)
                                                          : StyleOfPiece(bone, subset);
        canvas_.Draw(*object_.mesh_, subset, style, bone.world_from_mesh);
      });
    }
  }

  gfx::Style StyleOfJoint(const Bone& bone) const {
    if (Blinks(bone)) return PaletteStyle(SelectionBlinkColour);
    return IsTranslucent() ? PaletteStyle(kClearCyan) : gfx::Style{object_.joints_material_};
  }

  gfx::Style StyleOfPiece(const Bone& bone, int subset) const {
    // The first that applies wins. A piece with the file's own looks therefore keeps them while
    // its bone is lost, and the colours of loss are for meshes without such looks.
    if (Blinks(bone)) return PaletteStyle(SelectionBlinkColour);
    if (object_.display_mode_ == SkeletonDisplayMode::kMarkersOnTop) {
      return PaletteStyle(kFaintWhite);
    }
    if (!object_.file_looks_.empty()) return object_.file_looks_[subset].GetStyle();
    if (ShowsLost(bone))
      return PaletteStyle(ColourOfLostBone(bone.tracked_frames, IsTranslucent()));
    return IsTranslucent() ? PaletteStyle(kHalfWhite) : gfx::Style{object_.mesh_material_};
  }

  gfx::Style StyleOfSingleBody(const Bone& bone, int subset) const {
    gfx::Style style = Blinks(bone)                   ? PaletteStyle(SelectionBlinkColour)
                       : IsTranslucent()              ? PaletteStyle(kClearCyan)
                       : !object_.file_looks_.empty() ? object_.file_looks_[subset].GetStyle()
                                                      : gfx::Style{object_.mesh_material_};
    // Here loss is laid over whatever was chosen, even the blink. Just the material is replaced,
    // so the rest of the file's look stays.
    if (ShowsLost(bone)) {
      style.material = GetPaletteMaterial(ColourOfLostBone(bone.tracked_frames, false));
    }
    return style;
  }

  // --- Bones ---

  // What leads to a joint belongs to the parent, and shows how that one is tracked.
  void DrawBones(bool depth) {
    for (const Bone& bone : model_.bones) {
      if (IsHidden(bone)) continue;
      // A root stands in for its own parent, so its joint shows its own tracking. Any other joint
      // shows its parent's, like the shaft that leads to it.
      const Bone& parent = bone.parent < 0 ? bone : model_.bones[bone.parent];
      const auto draw = [&](BoneShapeSubset shape, bool blinks, const CMatrix4& world) {
        const gfx::Material material =
            blinks              ? GetPaletteMaterial(SelectionBlinkColour)
            : ShowsLost(parent) ? GetPaletteMaterial(ColourOfLostBone(parent.tracked_frames, false))
                                : object_.bones_material_;
        canvas_.Draw(GetBoneShapes(), shape, {.material = material, .depth = depth}, world);
      };
      draw(kJointShape, Blinks(bone), bone.world);
      // A root has nothing leading to it. For a hidden bone the shaft from its parent is left out
      // along with the joint.
      if (bone.parent < 0) continue;
      const BoneShaft shaft(bone.offset, parent.world);
      // With just the parent selected, its joint and this shaft blink. With both selected, the two
      // joints blink and the shaft between them doesn't.
      const bool shaft_blinks = Blinks(parent) && !Blinks(bone);
      draw(kCollarShape, shaft_blinks, shaft.world_from_collar);
      draw(kSpikeShape, shaft_blinks, shaft.world_from_spike);
    }
  }

  void WriteMarkerCounts() {
    for (const Bone& bone : model_.bones) {
      if (bone.id < 0 || bone.expected_marker_count == 0) continue;
      // The number stands halfway to the first child. A bone without children is its own tip,
      // which puts the number on its joint.
      const Bone& tip = bone.first_child < 0 ? bone : model_.bones[bone.first_child];
      DrawText3D(canvas_, view_,
                 Lerp(bone.world.GetTranslation(), tip.world.GetTranslation(), 0.5f), 0,
                 {.text = QString::number(bone.marker_count),
                  .colour = Theme::kAccentLight,
                  .shaded = true});
    }
  }

  void DrawOriginAxes() {
    const Bone& bone = model_.bones.front();
    for (const auto& [colour, turn] : GetAxisLooks()) {
      const gfx::Material material =
          GetPaletteMaterial(Blinks(bone) ? SelectionBlinkColour : colour);
      // The turn comes first, then the bone's matrix, so the arrows follow the bone. Without the
      // depth test they show through the mesh.
      canvas_.Draw(GetAxisArrow(), 0, {.material = material, .depth = false}, turn * bone.world);
    }
  }

  // --- Markers ---

  gfx::Material MaterialOfMarker(const Marker& marker) const {
    // Blinking goes before side colours, and those before the red of a face's unassigned markers.
    // Markers blink in glowing cyan, not in SelectionBlinkColour, whose sign alone matters here.
    if (SelectionBlinkColour >= 0 && (object_.highlight_all || Blinks(marker))) {
      return GetPaletteMaterial(kGlowingCyan);
    }
    if (object_.side_colour_marker_count != 0) {
      return GetPaletteMaterial(SideColourOfMarker(object_.side_colour_marker_count, marker.id));
    }
    return model_.is_face && !marker.assigned ? GetPaletteMaterial(kGlowingRed)
                                              : object_.markers_material_;
  }

  void DrawMarkers() {
    std::vector<gfx::Instance> discs;
    for (const Marker& marker : model_.markers) {
      const gfx::Material material = MaterialOfMarker(marker);
      // An instance carries a colour and a glow but no material. Full glow is recognised by
      // building the fully glowing material of the same colour and comparing.
      const bool glows = material == gfx::InitMaterial(material.diffuse, gfx::Glow::kFull);
      discs.push_back(
          {marker.position, material.diffuse, glows ? gfx::Glow::kFull : gfx::Glow::kThird});
    }
    const bool small = model_.is_face && object_.side_colour_marker_count == 0;
    const bool on_top = object_.display_mode_ == SkeletonDisplayMode::kMarkersOnTop;
    // One call draws the discs, turned by the view's orientation so that they face the viewer.
    canvas_.DrawInstances(GetBoneShapes(), small ? kSmallMarkerDisc : kMarkerDisc,
                          {.depth = !on_top}, view_.GetViewOrientation(), discs);
    const int named = object_.caption_marker_;
    // A place in the copy's list. One outside it, such as -1, gives no caption.
    if (named >= 0 && named < std::ssize(model_.markers)) WriteCaption(model_.markers[named]);
  }

  void WriteCaption(const Marker& marker) {
    const std::shared_ptr<CBoneMarker> original = marker.original.lock();
    // The object's caption goes before the marker's name, which is read only while the original
    // still exists.
    const bool by_name = object_.caption_.empty() && original != nullptr;
    DrawTaggedLabel(canvas_, view_, marker.position,
                    ToQt(by_name ? original->GetName() : object_.caption_));
  }

  void DrawMarkerLines() {
    std::vector<ModelCopy::Line> plain;
    std::vector<ModelCopy::Line> blinking;
    // Joins each pair of markers on the same bone once, so four markers give six lines. The place
    // of the bone must be valid here.
    for (auto first = model_.markers.begin(); first != model_.markers.end(); ++first) {
      auto& lines = Blinks(model_.bones[first->bone]) ? blinking : plain;
      for (auto second = first + 1; second != model_.markers.end(); ++second) {
        if (second->bone != first->bone) continue;
        // An end lies where the marker was measured, or where the model has it if nothing is
        // assigned.
        lines.push_back({first->assigned.value_or(first->position),
                         second->assigned.value_or(second->position)});
      }
    }
    // One call has one style, hence the two lists.
    DrawModelLines(canvas_, plain, {.material = object_.lines_material_, .depth = false});
    DrawModelLines(canvas_, blinking,
                   {.material = GetPaletteMaterial(kGlowingCyan), .depth = false});
  }

  void DrawAssignments() {
    // A copy, as the markers' lines are added to it and the model's copy is shared by the windows.
    std::vector<ModelCopy::Line> lines = model_.control_lines;
    for (const Marker& marker : model_.markers) {
      if (marker.assigned) lines.push_back({marker.position, *marker.assigned});
    }
    DrawModelLines(canvas_, lines, PaletteStyle(kGlowingCyan));
  }

  const CROSkeleton& object_;
  const ModelCopy& model_;
  gfx::Canvas& canvas_;
  const C3DView& view_;
  const bool colour_status_ = GetTrackingSettings().color_status;
  std::vector<std::shared_ptr<const CData>> blinking_;  // what is selected, while its colour is on
};

void CROSkeleton::Draw(gfx::Canvas& canvas, const C3DView& view) {
  Painter(*this, canvas, view).DrawAll();
}

void CROSkeleton::DrawLabels(gfx::Canvas& canvas, const C3DView& view) {
  if (!HasWindow(masks.label, view.GetWindowIndex())) return;
  // Before a model is set the copy has no bones, so this also returns before model_ is used.
  if (copy_.label_bone < 0 || copy_.label_bone >= std::ssize(copy_.bones)) return;
  DrawBoxedLabel(canvas, view, copy_.bones[copy_.label_bone].world.GetTranslation(),
                 ToQt(model_->GetName()));
}
