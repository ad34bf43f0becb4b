// A character's record in a file, which docs/file-formats.md lists field by field.

#include <algorithm>
#include <mutex>

#include "workstation/doors/host.h"
#include "workstation/tracking/meshes/mesh_reader.h"
#include "workstation/tracking/meshes/skinned_mesh.h"
#include "workstation/tracking/model/record_fields.h"

// One bone as it lies in the file. The least size counts 39 fields of four bytes, 12 of them for
// the binding, and one byte for the name.
struct CSkinnedMesh::BoneRecord {
  static constexpr size_t kLeastBytes = 39 * 4 + 1;  // with an empty name

  int32_t id = 0;
  std::string name;
  int32_t parent_id = 0;
  StoredPose pose;
  BoneLimits limits;
  BoneShape shape;
  int32_t mirror_bone_id = 0;
  CMatrix4 binding;
  SegmentCode code = SegmentCode::kNone;

  // Serves both directions, as the archive loads or stores, so the order of the fields here is the
  // format itself.
  void Transfer(CArchive& archive) {
    RecordFields fields(archive);
    fields(id, name, parent_id, pose.offset, pose.rotation);
    fields(limits.first_limit, limits.lower_factor, limits.second_limit, limits.upper_factor);
    fields(shape.mesh_subset, shape.joint_subset, mirror_bone_id);
    fields(shape.position, shape.rotation, shape.scale);
    // Three numbers from each of the four rows; the fourth column isn't stored and keeps what a
    // new matrix has.
    for (auto& row : binding.m) fields(row[0], row[1], row[2]);
    fields(code);
  }
};

void CSkinnedMesh::Serialize(CArchive& archive) {
  if (archive.IsLoading()) return LoadRecord(archive);
  // By way of memory, so that the tracker never waits for the disk.
  std::vector<uint8_t> record;
  CArchive memory(&record, archive.GetFilePath());
  // The model's lock is held only inside this call and is free again before the bytes go to the
  // real archive.
  StoreRecord(memory);
  memory.Close();
  archive.WriteBytes(record.data(), record.size());
}

void CSkinnedMesh::StoreRecord(CArchive& archive) const {
  std::lock_guard guard(GetLock());
  archive.Write<int32_t>(GetId());
  archive.WriteString(GetName());
  StoreMeshAndScale(archive);
  archive.WriteCount(GetBoneCount());
  for (const auto& bone : GetBones()) {
    const auto binding = bindings_.find(bone->GetId());
    // The values stand in the order of BoneRecord's members. A root gets parent 0, which no bone
    // may have as its id.
    BoneRecord{bone->GetId(),
               bone->GetName(),
               bone->IsRoot() ? 0 : bone->GetParent()->GetId(),
               bone->reference,
               bone->limits,
               bone->shape,
               bone->mirror_bone_id,
               binding != bindings_.end() ? binding->second : CMatrix4(),
               bone->code}
        .Transfer(archive);
  }
}

// Nobody else knows the model yet, and no lock may be held while the user is asked.
void CSkinnedMesh::LoadRecord(CArchive& archive) {
  SetId(archive.Read<int32_t>());
  const std::string name = archive.ReadString();
  LoadMeshAndScale(archive);
  // All records are read before the first bone is made, so a file that ends early throws while the
  // skeleton is still empty.
  std::vector<BoneRecord> records(ReadPartCount(archive, BoneRecord::kLeastBytes));
  for (BoneRecord& record : records) record.Transfer(archive);

  const int count = static_cast<int>(records.size());
  for (int place = 0; place < count; ++place) {
    AddStoredBone(archive, records[place]);
    // A mesh beside the body may be named like a head, too.
    const bool is_head = records[place].code == SegmentCode::kHead && records[place].parent_id != 0;
    // The label goes to the bone after the head, or to the last one if none follows: a head at
    // place 4 of 21 gives 5.
    if (is_head) label_bone = std::min(place + 1, count - 1);
  }
  if (!mesh_path.empty()) LoadStoredMesh(archive.GetFilePath());
  SetName(name);
}

void CSkinnedMesh::LoadStoredMesh(const std::string& model_path) {
  const std::optional<std::string> path = FindMeshFile(mesh_path, model_path);
  if (!path) return;
  try {
    LoadMesh(*path);
  } catch (const ArchiveError& error) {
    GetHost().ShowMessage(std::string(error.what()) + " The character is shown without it.");
  }
}

// Parents must come before their children, since a parent is sought only among the bones added so
// far. Id 0, an id used twice or an unknown parent is refused.
void CSkinnedMesh::AddStoredBone(const CArchive& archive, const BoneRecord& record) {
  CBone2* const parent = GetBones().FindById(record.parent_id);
  RequireSoundModel(archive, record.id != 0 && !GetBones().FindById(record.id) &&
                                 (parent != nullptr || record.parent_id == 0));
  CBone2* const bone = AddBone(std::make_shared<CBone2>(record.id, record.name), parent);
  bone->tracked_frames = 0;
  bone->SetAllPoses(record.pose.offset, record.pose.rotation);
  bone->limits = record.limits;
  bone->shape = record.shape;
  // The record has no default scale of its own, so the stored scale serves as both.
  bone->shape.default_scale = record.shape.scale;
  bone->UpdateShapeMatrix();
  bone->mirror_bone_id = record.mirror_bone_id;
  // The code comes from the record and not from the name, whose meaning may have changed since.
  bone->SetCode(record.code);
  bindings_[record.id] = record.binding;
}
