#include "workstation/tracking/meshes/skinned_mesh.h"

#include <algorithm>
#include <filesystem>
#include <limits>
#include <mutex>
#include <ranges>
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

struct Reach {
  float lowest = std::numeric_limits<float>::max();
  float highest = std::numeric_limits<float>::lowest();

  float GetHeight() const { return highest - lowest; }
  void Add(const MeshVertex& vertex) {
    lowest = std::min(lowest, vertex.position.y);
    highest = std::max(highest, vertex.position.y);
  }
};

// As it lies in the file, with all its materials.
float HeightOfFirstMesh(const MeshFile& file) {
  const MeshPart& first = FindFrameMesh(file);
  Reach reach;
  for (const MeshPart& part : file.parts) {
    if (part.frame != first.frame || part.name != first.name) continue;
    for (const MeshVertex& vertex : part.vertices) reach.Add(vertex);
  }
  return reach.GetHeight();
}

// Of what the frames that count move, where the pose puts it.
Reach MeasureReach(const MeshFile& file, const FramePose& pose, const auto& counts) {
  Reach reach;
  std::vector<MeshVertex> posed;
  for (const MeshPart& part : file.parts) {
    SkinPart(part, pose, posed);
    if (part.skin.empty() && counts(part.frame)) {
      for (const MeshVertex& vertex : posed) reach.Add(vertex);
    }
    for (const SkinBone& bone : part.skin) {
      if (!counts(bone.frame)) continue;
      for (const SkinBone::Weight& moved : bone.weights) reach.Add(posed[moved.vertex]);
    }
  }
  return reach;
}

// For each frame that of the uppermost bone above it, or itself.
std::vector<size_t> FindTops(const MeshFile& file, const std::vector<SegmentCode>& codes) {
  std::vector<size_t> tops(codes.size());
  for (size_t i = 0; i < codes.size(); ++i) {
    const int32_t parent = file.frames[i].parent;
    const bool hangs = parent >= 0 && codes[tops[parent]] != SegmentCode::kNone;
    tops[i] = hangs ? tops[parent] : i;
  }
  return tops;
}

// The trees whose bones bend a skin, with all that hangs on them; without a skin all frames.
std::vector<bool> FindFramesOfFigure(const MeshFile& file) {
  std::vector<SegmentCode> codes = RecogniseSegments(file.frames);
  for (const MeshPart& part : file.parts) {
    if (part.skin.empty()) continue;
    // What holds the skin itself may hold walls, too, and is a bone only if its name says so.
    for (int32_t i = part.frame; i >= 0; i = file.frames[i].parent) {
      if (codes[i] == SegmentCode::kUnknown) codes[i] = SegmentCode::kNone;
    }
  }
  const std::vector<size_t> tops = FindTops(file, codes);
  std::vector<bool> found(file.frames.size());
  for (const MeshPart& part : file.parts) {
    for (const SkinBone& bone : part.skin) found[tops[bone.frame]] = true;
  }
  if (std::ranges::count(found, true) == 0) found.flip();
  for (size_t i = 0; i < found.size(); ++i) {
    const int32_t parent = file.frames[i].parent;
    if (parent >= 0 && found[parent]) found[i] = true;
  }
  return found;
}

// A hand, its fingers or what it holds.
bool IsOfHand(const CBone2* bone) {
  for (; bone != nullptr; bone = bone->GetParent()) {
    if (bone->code == SegmentCode::kLeftHand || bone->code == SegmentCode::kRightHand) return true;
  }
  return false;
}

// All frames, and first those of the body: of the uppermost bone that has most others below it.
// What stands before it in the file, as a mesh or a hat, may be named like a part of it, too.
std::vector<size_t> SortBodyFirst(const MeshFile& file, const std::vector<SegmentCode>& codes) {
  const std::vector<size_t> tops = FindTops(file, codes);
  std::vector<size_t> order(codes.size());
  std::vector<int> bone_counts(codes.size());
  for (size_t i = 0; i < codes.size(); ++i) {
    order[i] = i;
    bone_counts[tops[i]] += codes[i] != SegmentCode::kNone;
  }
  const size_t body = std::ranges::max_element(bone_counts) - bone_counts.begin();
  std::ranges::stable_partition(order, [&](size_t i) { return tops[i] == body; });
  return order;
}

}  // namespace

void CSkinnedMesh::LoadFromFile(const std::string& path) {
  LoadMesh(path);
  StandAtFullHeight();
}

// The frames may turn the mesh's axes, or bring it to other units, and the first of several meshes
// may be no more than an eye. Walls, and what he holds, may be taller than he is.
void CSkinnedMesh::StandAtFullHeight() {
  constexpr float kFlat = 1e-5F;  // metres, of what lies on the floor
  const FramePose pose = PoseFrames(true);
  const std::vector<bool> is_of_figure = FindFramesOfFigure(*mesh_);
  const auto is_of_body = [&](int32_t frame) {
    const CBone2* const bone = FindBoneThatMoves(frame);
    return bone != nullptr && is_of_figure[frame] && !IsOfHand(bone);
  };
  float height = MeasureReach(*mesh_, pose, is_of_body).GetHeight();
  if (height <= kFlat) {  // no bone moves anything
    height = MeasureReach(*mesh_, pose, [](int32_t) { return true; }).GetHeight();
  }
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
  const float scale = kHeight / HeightOfFirstMesh(*file);
  mesh_scale_ = std::isnormal(scale) ? scale : 1;
  mesh_ = std::move(file);
  GetBoneCount() == 0 ? BuildBones(codes) : BindFrames(codes);
}

// Ids follow the order of the frames, by which stored bones find theirs also where names are alike.
void CSkinnedMesh::BuildBones(const std::vector<SegmentCode>& codes) {
  const std::vector<CMatrix4> bindings = mesh_->GetFileFromFrames();
  frame_bone_ids_.assign(codes.size(), 0);
  int32_t last_id = 0;
  for (size_t i = 0; i < codes.size(); ++i) {
    if (codes[i] != SegmentCode::kNone) frame_bone_ids_[i] = ++last_id;
  }
  for (const size_t i : SortBodyFirst(*mesh_, codes)) {
    if (frame_bone_ids_[i] == 0) continue;
    const MeshFrame& frame = mesh_->frames[i];
    CBone2* const parent = FindBoneThatMoves(frame.parent);
    const auto bone = std::make_shared<CBone2>(frame_bone_ids_[i], frame.name);
    bone->SetCode(codes[i]);
    bone->tracked_frames = 0;  // it is never searched for, and so never lost
    AddBone(bone, parent);
    // No bone is turned; the turns of the frames stay in their bindings.
    const CVector3 joint = TransformPoint(bindings[i].GetTranslation(), GetWholeScale());
    bone->SetAllPoses(parent != nullptr ? joint - parent->GetWorldPosition() : joint, {});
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
    for (const int32_t id : std::views::keys(bindings_)) {
      if (std::ranges::count(frame_bone_ids_, id) > 0) continue;
      const CBone2& bone = *GetBones().FindById(id);
      size_t i = 0;
      while (i < codes.size() && (frame_bone_ids_[i] != 0 || !is_of(i, bone))) ++i;
      if (i < codes.size()) frame_bone_ids_[i] = id;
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
  // The scale may hold the mesh's units.
  const float usual = kAnkleHeight / kLegLength * GetLegLength();
  if (mesh_ == nullptr) return usual;
  const auto is_of_foot = [&](int32_t frame) {
    const CBone2* const bone = FindBoneThatMoves(frame);
    return bone != nullptr && (bone->code == kLeftFoot || bone->code == kLeftToes);
  };
  const float ankle = GetBones().FindByCode(kLeftFoot)->GetReferenceMatrix().GetTranslation().y;
  const float sole = MeasureReach(*mesh_, PoseFrames(true, true), is_of_foot).lowest;
  return sole < ankle ? ankle - sole : usual;
}
