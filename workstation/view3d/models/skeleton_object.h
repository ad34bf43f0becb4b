#pragma once

#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "workstation/view3d/models/character_skin.h"
#include "workstation/view3d/models/model_copy.h"
#include "workstation/view3d/objects/render_object.h"
#include "workstation/view3d/objects/scene_mesh.h"

enum class SkeletonDisplayMode : int {
  kNormal = 0,
  kTranslucent = 1,   // the markers show through the mesh
  kMarkersOnTop = 2,  // and through everything else
};

// Draws one skeleton, rigid body, face template or character: its mesh and that one's shadow, its
// bones, its markers with the lines between them, and its name. It draws and picks from a copy,
// which Update renews whenever the model has reported a change. See model_scene.h.
class CROSkeleton : public CRenderObject {
 public:
  // The items of the "Display" page. Bones and origin are the same thing under two names.
  static constexpr char kLabelItem[] = "Label";
  static constexpr char kBonesItem[] = "Bones";
  static constexpr char kOriginItem[] = "Origin";
  static constexpr char kMarkersItem[] = "Marker Set";
  static constexpr char kMeshItem[] = "Mesh";
  static constexpr char kSecondMeshItem[] = "Mesh2";  // the joints; only a colour
  static constexpr char kLinesItem[] = "Lines";
  static constexpr char kShadowItem[] = "Shadow";

  struct Masks {
    WindowMask label = -1;
    WindowMask bones = 0;
    WindowMask markers = -1;
    WindowMask mesh = -1;
    WindowMask lines = 0;
    WindowMask shadow = 0;
    WindowMask origin_axes = 0;
    WindowMask bone_numbers = -1;  // how many markers each has; only with the assignment tool
  };

  CROSkeleton();

  using CRenderObject::Create;
  // Takes the colours and options of the model's kind. False when its mesh can't be read: the user
  // is told, and all else is drawn.
  bool Create(std::shared_ptr<CSkeleton2> model);
  // Null before Create.
  const std::shared_ptr<CSkeleton2>& GetModel() const { return model_; }

  // Also reads the mesh when the model names another one by now.
  bool Update() override;
  void Draw(gfx::Canvas& canvas, const C3DView& view) override;
  void DrawLabels(gfx::Canvas& canvas, const C3DView& view) override;

  // What is tried first wins: origin axes, markers, a face's lines, bones, the mesh. Hidden bones
  // are picked too.
  std::unique_ptr<CSelectObject> PickOnRay(const CVector3& origin,
                                           const CVector3& direction) override;
  // Bone markers, and only for the assignment and the measuring tool.
  std::unique_ptr<CSelectObject> PickInVolume(int& cursor, const PickVolume& volume) override;
  // The place of the first bone that has this piece of the mesh, or -1.
  int FindBoneBySubset(int subset) const;

  TreeItems AddTreeItems(int window) const override;
  void SetItemChecked(int window, std::string_view item, bool checked) override;
  bool OwnsItem(std::string_view item) const override { return FindMaterial(item) != nullptr; }
  gfx::PackedColour GetItemColour(std::string_view item) const override;
  void SetItemColour(std::string_view item, gfx::PackedColour colour) override;

  // A bone of the model, with its pieces of the mesh. Null shows all bones again, and the mesh in
  // all windows or in none.
  void SetBoneMeshVisible(const CBone2* bone, bool visible);
  // Hides all its other bones; those of other models don't count.
  void ShowOnlyBones(std::span<const std::shared_ptr<CBone2>> bones);
  // Only the markers of the bones at these places, until the model changes.
  void ShowOnlyMarkersOf(std::span<const int> bones);

  // Scales the first bone's shape until the mesh's diagonal is so many metres long, unless it is
  // between a tenth and three times that already. False without a mesh or a bone.
  bool FitMeshScale(float size);

  // The marker at this place carries a caption: the text, or without one its name. -1 for none.
  void SetHighlightedMarker(int place, std::string caption = {}) {
    caption_marker_ = place;
    caption_ = std::move(caption);
  }
  void SetDisplayMode(SkeletonDisplayMode mode) { display_mode_ = mode; }
  SkeletonDisplayMode GetDisplayMode() const { return display_mode_; }

  Masks masks;
  bool highlight_all = false;  // every marker blinks as if it were selected
  // With the number of a body's markers they are blue and red, see marker_sides.h.
  int side_colour_marker_count = 0;

 private:
  class Painter;
  struct MeshName {
    int32_t id = 0;
    std::string path;

    bool operator==(const MeshName&) const = default;
  };

  // Under the model's lock.
  MeshName GetWantedMesh() const;
  bool LoadMesh(const MeshName& name);
  void TakeLookOfKind();
  const gfx::Material* FindMaterial(std::string_view item) const;
  // Which piece of the mesh the bone at this place shows, or -1.
  int GetDrawnSubset(int bone) const;

  // These return the place of a bone or a marker, or -1.
  int PickOriginAxis(const CVector3& origin, const CVector3& direction) const;
  int PickMarker(const CVector3& origin, const CVector3& direction) const;
  int PickFaceLine(const CVector3& origin, const CVector3& direction) const;
  int PickBoneShape(const CVector3& origin, const CVector3& direction) const;
  int PickMesh(const CVector3& origin, const CVector3& direction) const;

  std::shared_ptr<CSkeleton2> model_;
  ModelCopy copy_;
  std::set<int32_t> hidden_bones_;  // ids
  SkeletonDisplayMode display_mode_ = SkeletonDisplayMode::kNormal;
  int caption_marker_ = -1;
  std::string caption_;

  MeshName mesh_name_;               // as last tried
  const gfx::Mesh* mesh_ = nullptr;  // a built-in one or the file's
  gfx::Mesh file_mesh_;
  std::vector<SubsetLook> file_looks_;
  std::optional<CharacterSkin> skin_;  // a character's, in place of all these

  gfx::Material bones_material_;
  gfx::Material markers_material_;
  gfx::Material mesh_material_;
  gfx::Material joints_material_;
  gfx::Material lines_material_;
};
