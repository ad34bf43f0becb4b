#include "workstation/tracking/meshes/skinned_mesh.h"

#include <algorithm>
#include <filesystem>
#include <limits>
#include <mutex>
#include <utility>

#include "workstation/base/text.h"
#include "workstation/tracking/meshes/bone_names.h"
#include "workstation/tracking/meshes/mesh_reader.h"
#include "workstation/tracking/model/record_fields.h"

namespace {

// The first part that a search meets which goes from a frame to its later siblings, with all that
// hangs on them, and only then to its own children.
const MeshPart& FindFrameMesh(const MeshFile& file) {
  const int count = static_cast<int>(file.frames.size());
  std::vector<int> first_child(count + 1, -1);  // of frame i at i + 1
  std::vector<int> next_sibling(count, -1);
  for (int i = count - 1; i >= 0; --i) {
    next_sibling[i] = std::exchange(first_child[file.frames[i].parent + 1], i);
  }
  std::vector<int> ranks(count + 1);
  std::vector<int> waiting = {first_child[0]};
  for (int rank = 1; !waiting.empty();) {
    const int frame = waiting.back();
    waiting.pop_back();
    if (frame < 0) continue;
    ranks[frame + 1] = rank++;
    waiting.insert(waiting.end(), {first_child[frame + 1], next_sibling[frame]});
  }
  return *std::ranges::min_element(file.parts, {},
                                   [&](const MeshPart& part) { return ranks[part.frame + 1]; });
}

// Of the first mesh, with all its materials: as it lies in the file, or where a pose puts it.
float HeightOfCharacter(const MeshFile& file, const FramePose* pose = nullptr) {
  const MeshPart& first = FindFrameMesh(file);
  float lowest = std::numeric_limits<float>::max();
  float highest = std::numeric_limits<float>::lowest();
  std::vector<MeshVertex> posed;
  for (const MeshPart& part : file.parts) {
    if (part.frame != first.frame || part.name != first.name) continue;
    if (pose != nullptr) SkinPart(part, *pose, posed);
    for (const MeshVertex& vertex : pose != nullptr ? posed : part.vertices) {
      lowest = std::min(lowest, vertex.position.y);
      highest = std::max(highest, vertex.position.y);
    }
  }
  return highest - lowest;
}

}  // namespace

void CSkinnedMesh::LoadFromFile(const std::string& path) {
  LoadMesh(path);
  StandAtFullHeight();
}

// The frames may turn the mesh's axes, or bring it to other units.
void CSkinnedMesh::StandAtFullHeight() {
  constexpr float kFlat = 1e-5F;  // metres, of what lies on the floor
  const FramePose pose = PoseFrames(true);
  const float height = HeightOfCharacter(*mesh_, &pose);
  if (height > kFlat) SetScale(GetScale() * kHeight / height);
}

void CSkinnedMesh::LoadMesh(const std::string& path) {
  auto file = std::make_unique<const MeshFile>(ReadMeshFile(path));
  if (!file->has_normals) {
    throw ArchiveDataError(Format("The mesh \"%s\" has no normals.", path.c_str()));
  }
  const std::vector<SegmentCode> codes = RecogniseSegments(file->frames);
  if (codes.size() - std::ranges::count(codes, SegmentCode::kNone) > kMostBonesOrMarkers) {
    throw ArchiveDataError(
        Format("The mesh \"%s\" has more than %zu bones.", path.c_str(), kMostBonesOrMarkers));
  }

  std::lock_guard guard(GetLock());
  SetName(std::filesystem::path(path).stem());
  mesh_path = std::filesystem::absolute(path).lexically_normal();
  const float scale = kHeight / HeightOfCharacter(*file);
  mesh_scale_ = std::isnormal(scale) ? scale : 1;
  mesh_ = std::move(file);
  GetBoneCount() == 0 ? BuildBones(codes) : BindFrames(codes);
}

void CSkinnedMesh::BuildBones(const std::vector<SegmentCode>& codes) {
  const std::vector<CMatrix4> bindings = mesh_->GetFileFromFrames();
  frame_bone_ids_.assign(codes.size(), 0);
  for (size_t i = 0; i < codes.size(); ++i) {
    if (codes[i] == SegmentCode::kNone) continue;
    const MeshFrame& frame = mesh_->frames[i];
    CBone2* const parent = FindBoneThatMoves(frame.parent);
    const auto bone = std::make_shared<CBone2>(GetBoneCount() + 1, frame.name);
    bone->SetCode(codes[i]);
    bone->tracked_frames = 0;  // it is never searched for, and so never lost
    AddBone(bone, parent);
    // No bone is turned; the turns of the frames stay in their bindings.
    const CVector3 joint = TransformPoint(bindings[i].GetTranslation(), GetWholeScale());
    bone->SetAllPoses(parent != nullptr ? joint - parent->GetWorldPosition() : joint, {});
    frame_bone_ids_[i] = bone->GetId();
    bindings_[bone->GetId()] = bindings[i];
  }
  SetMirrorBones();
}

// Its own, or else that of the nearest frame above.
CBone2* CSkinnedMesh::FindBoneThatMoves(int32_t frame) const {
  while (frame >= 0 && frame_bone_ids_[frame] == 0) frame = mesh_->frames[frame].parent;
  return frame < 0 ? nullptr : GetBones().FindById(frame_bone_ids_[frame]);
}

// Stored bones move the frames that they were made of, whatever names would make a bone today. In a
// mesh that has got other names since, they move the same parts of the body.
void CSkinnedMesh::BindFrames(const std::vector<SegmentCode>& codes) {
  frame_bone_ids_.assign(codes.size(), 0);
  const auto bind = [&](const auto& is_of) {
    for (const auto& bone : GetBones()) {
      if (std::ranges::count(frame_bone_ids_, bone->GetId()) > 0) continue;
      size_t i = 0;
      while (i < codes.size() && (frame_bone_ids_[i] != 0 || !is_of(i, *bone))) ++i;
      if (i < codes.size()) frame_bone_ids_[i] = bone->GetId();
    }
  };
  bind([&](size_t i, const CBone2& bone) { return mesh_->frames[i].name == bone.GetName(); });
  bind([&](size_t i, const CBone2& bone) { return codes[i] == bone.code; });
}

CMatrix4 CSkinnedMesh::GetWholeScale() const {
  return GetScaleRef() * CMatrix4::Scaling({mesh_scale_, mesh_scale_, mesh_scale_});
}

FramePose CSkinnedMesh::PoseFrames(bool with_shapes, bool in_reference) const {
  std::lock_guard guard(GetLock());
  FramePose pose{{}, GetWholeScale()};
  for (size_t i = 0; i < frame_bone_ids_.size(); ++i) {
    const MeshFrame& frame = mesh_->frames[i];
    const CBone2* const bone = GetBones().FindById(frame_bone_ids_[i]);
    if (bone == nullptr) {
      pose.world_from_frames.push_back(frame.parent_from_frame * pose.Of(frame.parent));
      continue;
    }
    CMatrix4 turn = bindings_.at(bone->GetId());
    turn.SetTranslation({});
    pose.world_from_frames.push_back(
        (with_shapes ? bone->shape.matrix : CMatrix4()) * pose.world_from_file * turn *
        (in_reference ? bone->GetReferenceMatrix() : bone->GetWorldMatrix()));
  }
  return pose;
}

// The bones are about to lose their turns, so the bindings take them over. The shapes stay out of
// that, or they would count twice from now on.
void CSkinnedMesh::CaptureReferencePose() {
  std::lock_guard guard(GetLock());
  const FramePose pose = PoseFrames(false);
  const CMatrix4 file_from_world = pose.world_from_file.Inverse();
  for (size_t i = 0; i < frame_bone_ids_.size(); ++i) {
    if (frame_bone_ids_[i] == 0) continue;
    bindings_[frame_bone_ids_[i]] = pose.world_from_frames[i] * file_from_world;
  }
  CSkeleton2::CaptureReferencePose();
  ankle_height_.reset();
}

float CSkinnedMesh::GetAnkleHeight() const {
  if (!ankle_height_) ankle_height_ = MeasureAnkleHeight() / GetScale();
  return *ankle_height_ * GetScale();
}

// What hangs lower than the shoes, as a cape may, doesn't count.
float CSkinnedMesh::MeasureAnkleHeight() const {
  using enum SegmentCode;
  const float usual = 0.089F * GetReferenceSize();  // the scale may hold the mesh's units
  if (mesh_ == nullptr) return usual;
  const auto is_of_foot = [&](int32_t frame) {
    const CBone2* const bone = FindBoneThatMoves(frame);
    return bone != nullptr && (bone->code == kLeftFoot || bone->code == kLeftToes);
  };

  const float ankle = GetBones().FindByCode(kLeftFoot)->GetReferenceMatrix().GetTranslation().y;
  float sole = ankle;
  const FramePose pose = PoseFrames(true, true);
  std::vector<MeshVertex> skinned;
  for (const MeshPart& part : mesh_->parts) {
    SkinPart(part, pose, skinned);
    if (part.skin.empty() && is_of_foot(part.frame)) {
      for (const MeshVertex& vertex : skinned) sole = std::min(sole, vertex.position.y);
    }
    for (const SkinBone& bone : part.skin) {
      if (!is_of_foot(bone.frame)) continue;
      for (const SkinBone::Weight& moved : bone.weights) {
        sole = std::min(sole, skinned[moved.vertex].position.y);
      }
    }
  }
  return sole < ankle ? ankle - sole : usual;
}
