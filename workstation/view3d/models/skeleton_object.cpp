/*
 * Keeps a drawable copy of one model, with its mesh or skin, and answers for its lines in the
 * tree: ticks, colours and hidden bones. Create sets the model, loads its mesh, takes the first
 * copy through Update and picks colours from that copy. Later calls of Update return at once while
 * nothing has changed. Copying is done under the model's lock, while loading and skinning wait
 * until it is released.
 */
#include "workstation/view3d/models/skeleton_object.h"

#include <algorithm>
#include <mutex>

#include "workstation/base/archive.h"
#include "workstation/base/text.h"
#include "workstation/doors/host.h"
#include "workstation/tracking/meshes/mesh_reader.h"
#include "workstation/tracking/meshes/skinned_mesh.h"

namespace {

// One table serves both for listing the items and for ticking them. The bones and the origin share
// a mask, as a tree lists at most one of the two: bones for a jointed model, the origin for a
// single body.
struct MaskedItem {
  std::string_view text;
  WindowMask CROSkeleton::Masks::*mask;
};
// In the order of the tree.
constexpr MaskedItem kMaskedItems[] = {{CROSkeleton::kLabelItem, &CROSkeleton::Masks::label},
                                       {CROSkeleton::kBonesItem, &CROSkeleton::Masks::bones},
                                       {CROSkeleton::kOriginItem, &CROSkeleton::Masks::bones},
                                       {CROSkeleton::kMarkersItem, &CROSkeleton::Masks::markers},
                                       {CROSkeleton::kMeshItem, &CROSkeleton::Masks::mesh},
                                       {CROSkeleton::kLinesItem, &CROSkeleton::Masks::lines},
                                       {CROSkeleton::kShadowItem, &CROSkeleton::Masks::shadow}};

const CSkinnedMesh* AsCharacter(const CSkeleton2& model) {
  return dynamic_cast<const CSkinnedMesh*>(&model);
}

}  // namespace

CROSkeleton::CROSkeleton() : CRenderObject(RenderType::kSkeleton, "Skeleton") {
  overlay_labels_ = true;
  CROSkeleton::SetItemColour(kMarkersItem, 0x505050);
  CROSkeleton::SetItemColour(kMeshItem, 0xFFFFFF);
  CROSkeleton::SetItemColour(kSecondMeshItem, 0xFAD25A);
  CROSkeleton::SetItemColour(kLinesItem, 0xFFFFFF);
}

// --- Following the model ---

bool CROSkeleton::Create(std::shared_ptr<CSkeleton2> model) {
  // The skin refers to the mesh file of the old model, so it goes before that model is let go.
  skin_.reset();
  model_ = std::move(model);
  const CSkinnedMesh* const character = AsCharacter(*model_);
  if (character != nullptr && character->GetMesh() != nullptr) skin_.emplace(*character->GetMesh());

  std::unique_lock guard(model_->GetLock());
  const MeshName wanted = GetWantedMesh();
  // Reading a file or showing a message under the lock would hold up the tracking thread.
  guard.unlock();
  const bool has_its_mesh = LoadMesh(wanted);
  // Marks the model as changed, so that Update makes the first copy.
  model_->BumpReaders();
  Update();
  // Looks at the copy, so it must follow Update.
  TakeLookOfKind();
  return has_its_mesh;
}

CROSkeleton::MeshName CROSkeleton::GetWantedMesh() const {
  // A character is drawn by its skin and asks for no other mesh.
  if (AsCharacter(*model_) != nullptr) return {};
  return {model_->mesh_id < 0 ? kBodyMeshId : model_->mesh_id, model_->mesh_path};
}

bool CROSkeleton::LoadMesh(const MeshName& name) {
  // Noted even if loading fails. Otherwise Update would find a difference at each change, try
  // again and repeat the message.
  mesh_name_ = name;
  // It may point at file_mesh_, which is replaced next.
  mesh_ = nullptr;
  file_mesh_ = {};
  file_looks_.clear();
  try {
    // A path goes before an id. With neither, having no mesh counts as success.
    if (!name.path.empty()) {
      const MeshFile file = ReadMeshFile(name.path);
      file_mesh_ = MakeSceneMesh(file);
      file_looks_ = MakeSubsetLooks(file);
      // Set last, so that a file which fails halfway leaves it null.
      mesh_ = &file_mesh_;
    } else if (name.id != 0) {
      mesh_ = GetBuiltInMesh(name.id);
      if (mesh_ == nullptr) throw ArchiveDataError(Format("There is no mesh %d.", name.id));
    }
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(
        Format("%s \"%s\" is shown without it.", error.what(), model_->GetName().c_str()));
    return false;
  }
  return true;
}

void CROSkeleton::TakeLookOfKind() {
  const bool is_jointed = copy_.bones.size() > 1;
  SetItemColour(kBonesItem, 0x7F7F7F);  // red only while it isn't seen
  if (is_jointed && copy_.is_face) {
    SetItemColour(kMeshItem, 0x646464);
    // 0 clears a mask for each window, -1 sets all its bits.
    masks.bones = masks.label = 0;
    masks.markers = masks.lines = -1;
  }
  // Comes after the faces, so for a character these settings win.
  if (AsCharacter(*model_) != nullptr) {
    SetItemColour(kBonesItem, 0x00FFFF);
    masks.bones = -1;
    masks.bone_numbers = 0;
  }
  display_mode_ = SkeletonDisplayMode::kNormal;
}

bool CROSkeleton::Update() {
  if (model_ == nullptr || !model_->GetChanges().HasChanges(this, 1, true)) return true;
  std::unique_lock guard(model_->GetLock());
  copy_.CopyFrom(*model_);
  const MeshName wanted = GetWantedMesh();
  // The pose is worked out under the lock, but the vertices are moved after it.
  const FramePose pose = skin_ ? AsCharacter(*model_)->UpdateFrames() : FramePose();
  guard.unlock();

  if (skin_) skin_->Pose(pose);
  if (wanted != mesh_name_) LoadMesh(wanted);
  return true;
}

int CROSkeleton::GetDrawnSubset(int bone) const {
  const int subset = copy_.bones[bone].mesh_subset;
  // With three subsets, 2 is drawn as it is and -4 becomes -1. A 5 is out of range: the first bone
  // falls back to subset 0, the others draw nothing. The mesh must not be null.
  if (subset < mesh_->GetSubsetCount()) return std::max(subset, -1);
  return bone == 0 ? 0 : -1;
}

bool CROSkeleton::FitMeshScale(float size) {
  if (mesh_ == nullptr) return false;
  const float diagonal = Distance(mesh_->GetBounds().least, mesh_->GetBounds().most);
  std::lock_guard guard(model_->GetLock());
  CBone2* const bone = model_->GetRootBone();
  // A mesh without extent would lead to a division by zero.
  if (bone == nullptr || diagonal == 0) return false;
  // For a size of 2, diagonals between 0.2 and 6 are left alone. One of 100 gets the scale 0.02,
  // which brings it to 2.
  if (diagonal < 3 * size && diagonal > size / 10) return true;
  bone->SetShapeScale(CVector3{1, 1, 1} * (size / diagonal));
  model_->BumpReaders();
  return true;
}

// --- Hiding ---

void CROSkeleton::SetBoneMeshVisible(const CBone2* bone, bool visible) {
  // No bone means the whole mesh, in all windows. That also forgets the bones hidden one by one.
  if (bone == nullptr) return SetItemChecked(kAllWindows, kMeshItem, visible);
  if (visible) {
    hidden_bones_.erase(bone->GetId());
  } else {
    hidden_bones_.insert(bone->GetId());
  }
}

void CROSkeleton::ShowOnlyBones(std::span<const std::shared_ptr<CBone2>> bones) {
  // Hiding goes by id and apart from the copy, so it outlasts the next Update.
  hidden_bones_.clear();
  for (const ModelCopy::Bone& bone : copy_.bones) {
    if (std::ranges::count(bones, bone.original.lock()) == 0) hidden_bones_.insert(bone.id);
  }
}

void CROSkeleton::ShowOnlyMarkersOf(std::span<const int> bones) {
  if (model_ == nullptr) return;
  // Forces a fresh copy, as an earlier call may have erased markers that are wanted now. `bones`
  // holds places in the list, not ids. The choice lasts until the model is copied again.
  model_->BumpReaders();
  Update();
  std::erase_if(copy_.markers, [bones](const ModelCopy::Marker& marker) {
    return std::ranges::count(bones, marker.bone) == 0;
  });
}

// --- The "Display" page ---

TreeItems CROSkeleton::AddTreeItems(int window) const {
  if (model_ == nullptr) return {GetName()};
  const bool is_jointed = copy_.bones.size() > 1;
  TreeItems items{model_->GetName()};
  for (const auto& [text, mask] : kMaskedItems) {
    // Faces list neither bones nor origin.
    if (text == kBonesItem && (copy_.is_face || !is_jointed)) continue;
    if (text == kOriginItem && (copy_.is_face || is_jointed)) continue;
    items.parts.push_back({std::string(text), HasWindow(masks.*mask, window)});
  }
  return items;
}

void CROSkeleton::SetItemChecked(int window, std::string_view item, bool checked) {
  for (const auto& [text, mask] : kMaskedItems) {
    if (text == item) masks.*mask = WithWindow(masks.*mask, window, checked);
  }
  // Ticking or unticking the mesh both bring back the bones that were hidden singly.
  if (item == kMeshItem) hidden_bones_.clear();
}

const gfx::Material* CROSkeleton::FindMaterial(std::string_view item) const {
  if (item == kBonesItem || item == kOriginItem) return &bones_material_;
  if (item == kMarkersItem) return &markers_material_;
  if (item == kMeshItem) return &mesh_material_;
  if (item == kSecondMeshItem) return &joints_material_;
  if (item == kLinesItem) return &lines_material_;
  // Null for an item without a colour of its own, such as the shadow; GetItemColour then answers
  // white.
  return item == kLabelItem ? &material_ : nullptr;
}

gfx::PackedColour CROSkeleton::GetItemColour(std::string_view item) const {
  const gfx::Material* const material = FindMaterial(item);
  return material != nullptr ? gfx::Pack(material->diffuse) : 0xFFFFFF;
}

void CROSkeleton::SetItemColour(std::string_view item, gfx::PackedColour colour) {
  const gfx::Material glowing = gfx::InitMaterial(gfx::Unpack(colour), gfx::Glow::kFull);
  // Takes just the diffuse and ambient parts, which leaves out the glow.
  const gfx::Material matt{glowing.diffuse, glowing.ambient};
  if (item == kBonesItem || item == kOriginItem) {
    bones_material_ = gfx::InitMaterial(gfx::Unpack(colour));
  } else if (item == kMarkersItem) {
    markers_material_ = glowing;
  } else if (item == kMeshItem) {
    mesh_material_ = matt;
  } else if (item == kSecondMeshItem) {
    joints_material_ = matt;
  } else if (item == kLinesItem) {
    lines_material_ = glowing;
  } else if (item == kLabelItem) {
    material_ = gfx::InitMaterial(gfx::Unpack(colour, 0.4f), gfx::Glow::kFull);
  }
}
