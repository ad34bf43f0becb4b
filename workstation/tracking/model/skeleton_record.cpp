// A model's record in a file, which docs/file-formats.md lists field by field.

#include <filesystem>
#include <mutex>

#include "workstation/base/archive.h"
#include "workstation/base/text.h"
#include "workstation/tracking/model/face_segment.h"
#include "workstation/tracking/model/record_fields.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

// The least that each takes in a file, with an empty name.
constexpr size_t kLeastBoneBytes = 34 * 4 + 1;
// Two ids and two vectors make eight numbers of 4 bytes; the name adds at least one byte.
constexpr size_t kLeastMarkerBytes = 8 * 4 + 1;
// Two ids and the 16 numbers of the matrix.
constexpr size_t kLeastViewBytes = 18 * 4 + 1;

void TransferSettings(CArchive& archive, CSkeleton2& model) {
  RecordFields{archive}(model.marker_layout, model.face_kind, model.face_settings[0],
                        model.face_settings[1], model.symmetry, model.label_bone);
}

// The order of the calls is the order in the file, for both directions. parent_id is handed in
// when storing and comes out when loading, because only the caller can turn it into a bone. Id and
// name pass through locals, as the bone gives them out by getters and takes them by setters.
void TransferBone(CArchive& archive, CBone2& bone, int32_t& parent_id) {
  int32_t id = bone.GetId();
  std::string name = bone.GetName();
  BoneLimits& limits = bone.limits;
  BoneShape& shape = bone.shape;
  RecordFields fields(archive);
  fields(id, name, parent_id, bone.reference.offset, bone.reference.rotation);
  fields(limits.first_limit, limits.lower_factor, limits.second_limit, limits.upper_factor);
  fields(shape.mesh_subset, shape.joint_subset, bone.mirror_bone_id);
  fields(shape.position, shape.rotation, shape.scale, bone.code);
  fields(limits.max_rest_distance, limits.max_twist, limits.min_twist, limits.max_squared_turn);
  fields(limits.marker_indices[0], limits.marker_indices[1], bone.expected_marker_count);
  if (archive.IsStoring()) return;
  bone.SetId(id);
  bone.SetName(std::move(name));
}

// Holds a marker's fields until its bone has been found by id, since the marker is built with that
// bone.
struct MarkerRecord {
  int32_t id = 0;
  std::string name;
  int32_t bone_id = 0;
  CVector3 offset;
  CVector3 initial_offset;

  void Transfer(CArchive& archive) {
    RecordFields{archive}(id, name, bone_id, offset, initial_offset);
  }
};

void TransferView(CArchive& archive, AttachedView& view) {
  RecordFields{archive}(view.name, view.id, view.bone_id, view.bone_from_view);
}

void LoadBone(CArchive& archive, CSkeleton2& model) {
  const std::shared_ptr<CBone2> bone =
      model.IsFaceTemplate() ? std::make_shared<CFaceSegment>() : std::make_shared<CBone2>();
  int32_t parent_id = 0;
  TransferBone(archive, *bone, parent_id);
  // Works because parents are stored before their children. The new bone isn't in the list yet, so
  // one that names itself as its parent is refused below.
  CBone2* parent = model.GetBones().FindById(parent_id);
  // Id 0 stands for "no parent" and can't belong to a bone. A duplicate must be refused here,
  // because AddBone would quietly give it another id and markers that name it would land on the
  // wrong bone.
  RequireSoundModel(archive, bone->GetId() != 0 && !model.GetBones().FindById(bone->GetId()) &&
                                 (parent != nullptr || parent_id == 0));
  model.AddBone(bone, parent);
  // A copy, so that the values read from the file stay as they are while the poses are being set.
  const StoredPose stored = bone->reference;
  bone->SetAllPoses(stored.offset, stored.rotation);
  bone->SetCode(bone->code);
  bone->shape.default_scale = bone->shape.scale;
  bone->UpdateShapeMatrix();
}

void LoadMarker(CArchive& archive, CSkeleton2& model) {
  MarkerRecord record;
  record.Transfer(archive);
  CBone2* bone = model.GetBones().FindById(record.bone_id);
  // AddMarker would renumber a marker with id 0 or a taken one, and trajectories know their
  // markers by id.
  RequireSoundModel(archive, bone != nullptr && record.id > 0 &&
                                 record.id <= CSkeleton2::kHighestMarkerId &&
                                 !model.FindMarkerById(record.id));
  auto marker = std::make_shared<CBoneMarker>(record.name, bone, record.offset);
  marker->SetId(record.id);
  marker->SetInitialLocalPosition(record.initial_offset);
  model.AddMarker(std::move(marker), bone);
}

}  // namespace

void CSkeleton2::Serialize(CArchive& archive) {
  if (archive.IsLoading()) return Load(archive);
  // By way of memory, so that the tracker never waits for the disk.
  std::vector<uint8_t> record;
  // Gets the real path because a failed check names it in its message, even when storing. If Store
  // throws, nothing of this model has reached the file.
  CArchive memory(&record, archive.GetFilePath());
  Store(memory);
  // Closed before the vector is read, so that the record is complete. The model's lock is already
  // free by then.
  memory.Close();
  archive.WriteBytes(record.data(), record.size());
}

void CSkeleton2::Store(CArchive& archive) {
  std::lock_guard guard(lock_);
  archive.Write<int32_t>(GetId());
  archive.WriteString(name_);
  StoreMeshAndScale(archive);
  TransferSettings(archive, *this);

  archive.WriteCount(bones_.GetCount());
  for (const auto& bone : bones_) {
    // Not const, because the same function reads into it when loading.
    int32_t parent_id = bone->IsRoot() ? 0 : bone->GetParent()->GetId();
    TransferBone(archive, *bone, parent_id);
  }
  archive.WriteCount(markers_.size());
  for (const auto& marker : markers_) {
    MarkerRecord{marker->GetId(), marker->GetName(), marker->GetBone()->GetId(),
                 marker->GetLocalPosition(), marker->GetInitialLocalPosition()}
        .Transfer(archive);
  }
  archive.WriteCount(attached_views.size());
  for (AttachedView& view : attached_views) TransferView(archive, view);
}

void CSkeleton2::Load(CArchive& archive) {
  std::lock_guard guard(lock_);
  RemoveAllBones();
  SetId(archive.Read<int32_t>());
  name_ = archive.ReadString();
  LoadMeshAndScale(archive);
  TransferSettings(archive, *this);
  // Any number is cast to the enumeration when read. This has to be settled before the bones,
  // whose class depends on it.
  RequireSoundModel(archive, face_kind >= FaceKind::kNone && face_kind <= FaceKind::kCustom);

  for (size_t n = ReadPartCount(archive, kLeastBoneBytes); n > 0; --n) LoadBone(archive, *this);
  // Can only be checked once the bones are there. It also refuses a model without bones, for which
  // even place 0 is empty.
  RequireSoundModel(archive, GetBone(label_bone) != nullptr);
  for (size_t n = ReadPartCount(archive, kLeastMarkerBytes); n > 0; --n) LoadMarker(archive, *this);
  attached_views.resize(archive.ReadCount(kLeastViewBytes));
  for (AttachedView& view : attached_views) TransferView(archive, view);
  // Waits until all segments are loaded, as the rest tips are worked out for the model as a whole.
  UpdateFaceSegments();
}

void CSkeleton2::StoreMeshAndScale(CArchive& archive) const {
  // One text serves for both: mesh 3 is stored as "3", a mesh file as its path, and the usual body
  // as an empty text.
  archive.WriteString(mesh_id < 0 ? mesh_path : std::to_string(mesh_id));
  // The matrix is a pure scaling, so its diagonal is all there is to keep. The three numbers are
  // read back as one vector.
  for (int axis = 0; axis < 3; ++axis) archive.Write<float>(scale_.m[axis][axis]);
}

void CSkeleton2::LoadMeshAndScale(CArchive& archive) {
  std::string mesh;
  CVector3 scale;
  RecordFields{archive}(mesh, scale);
  // A scale of 0 would later be a divisor in SetScale.
  RequireSoundModel(archive, scale.x > 0 && scale.y > 0 && scale.z > 0);
  const bool is_file = CaselessStringEqual(std::filesystem::path(mesh).extension().string(), ".x");
  // Text that isn't a number gives -1. A path is kept only with the extension ".x" in either case;
  // other text falls back to the usual body.
  mesh_id = ParseInt(mesh).value_or(-1);
  mesh_path = is_file ? mesh : "";
  scale_ = loaded_scale = CMatrix4::Scaling(scale);
}
