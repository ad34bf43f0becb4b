/*
 * Takes a mesh to an archive and back, and checks that it holds together. Serialize hands its
 * lists to MeshFields, which stores or loads by the archive's mode, so the order in which fields
 * are named there is the format. After loading, IsSound looks at the frames' parents first, since
 * GetFileFromFrames relies on them, then at materials and parts. Damage ends in an
 * ArchiveDataError.
 */
#include "workstation/tracking/meshes/mesh_file.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <type_traits>

#include "workstation/base/archive.h"

namespace {

// Stores values or loads them, so that what a mesh consists of is listed only once. Plain values
// travel as they lie in memory.
class MeshFields {
 public:
  explicit MeshFields(CArchive& archive) : archive_(archive) {}

  // The fold runs from left to right, so the values lie in the archive in the order of the
  // arguments.
  void operator()(auto&... values) { (Transfer(values), ...); }

 private:
  void TransferBytes(void* bytes, size_t length) {
    archive_.IsStoring() ? archive_.WriteBytes(bytes, length) : archive_.ReadBytes(bytes, length);
  }
  template <typename Value>
  requires std::is_trivially_copyable_v<Value>
  void Transfer(Value& value) { TransferBytes(&value, sizeof value); }
  template <typename Item>
  void Transfer(std::vector<Item>& items) {
    if (archive_.IsStoring()) {
      archive_.WriteCount(items.size());
    } else {
      items.resize(archive_.ReadCount(sizeof(int32_t)));
    }
    // Plain items go as one block: six indices are 24 bytes at once. Others hold strings or lists
    // and go one by one, each through its own overload.
    if constexpr (std::is_trivially_copyable_v<Item>) {
      if (!items.empty()) TransferBytes(items.data(), items.size() * sizeof(Item));
    } else {
      for (Item& item : items) Transfer(item);
    }
  }
  void Transfer(std::string& text) {
    archive_.IsStoring() ? archive_.WriteString(text) : void(text = archive_.ReadString());
  }
  void Transfer(MeshFrame& frame) { (*this)(frame.name, frame.parent, frame.parent_from_frame); }
  void Transfer(MeshMaterial& look) { (*this)(look.diffuse, look.emissive, look.texture); }
  void Transfer(SkinBone& bone) { (*this)(bone.frame, bone.frame_from_mesh, bone.weights); }
  void Transfer(MeshPart& part) {
    (*this)(part.name, part.frame, part.subset, part.vertices, part.indices, part.skin);
  }

  CArchive& archive_;
};

// For a value that consists of floats alone.
template <typename Floats>
bool HasFiniteFloats(const Floats& value) {
  float numbers[sizeof value / sizeof(float)];
  std::memcpy(numbers, &value, sizeof value);
  return std::ranges::all_of(numbers, [](float number) { return std::isfinite(number); });
}

bool IsSoundPart(const MeshPart& part, const MeshFile& file) {
  const auto is_vertex = [&](uint32_t index) { return index < part.vertices.size(); };
  const auto is_sound_bone = [&](const SkinBone& bone) {
    // A part may hang on no frame, as -1, but a bone must have one.
    return bone.frame >= 0 && bone.frame < std::ssize(file.frames) &&
           HasFiniteFloats(bone.frame_from_mesh) &&
           std::ranges::all_of(bone.weights, [&](const SkinBone::Weight& weight) {
             return is_vertex(weight.vertex) && std::isfinite(weight.weight);
           });
  };
  return part.frame >= -1 && part.frame < std::ssize(file.frames) && part.subset >= 0 &&
         part.subset < std::ssize(file.materials) && part.indices.size() % 3 == 0 &&
         std::ranges::all_of(part.indices, is_vertex) &&
         std::ranges::all_of(part.vertices, HasFiniteFloats<MeshVertex>) &&
         std::ranges::all_of(part.skin, is_sound_bone);
}

}  // namespace

std::vector<CMatrix4> MeshFile::GetFileFromFrames() const {
  std::vector<CMatrix4> matrices;
  for (const MeshFrame& frame : frames) {
    // Parents come first, so theirs is already in the list. With row vectors the frame's own
    // matrix stands on the left: in a chain of frames 0, 1 and 2 the last gets m2 * m1 * m0.
    matrices.push_back(frame.parent < 0 ? frame.parent_from_frame
                                        : frame.parent_from_frame * matrices[frame.parent]);
  }
  return matrices;
}

void MeshFile::Serialize(CArchive& archive) {
  // As a number, because an odd byte loaded straight into a bool would be undefined.
  int32_t normals = has_normals;
  MeshFields{archive}(frames, materials, parts, normals);
  has_normals = normals != 0;
  if (archive.IsLoading() && !IsSound()) throw ArchiveDataError("The mesh is damaged.");
}

bool MeshFile::IsSound() const {
  for (int32_t place = 0; const MeshFrame& frame : frames) {
    // Compares with the frame's own place: frame 0 can only have -1, frame 2 has -1, 0 or 1.
    if (frame.parent < -1 || frame.parent >= place++) return false;
  }
  const auto is_sound_material = [](const MeshMaterial& material) {
    return HasFiniteFloats(material.diffuse) && HasFiniteFloats(material.emissive);
  };
  // The products are checked, not the single matrices: two nested scales of 1e30 are finite but
  // give 1e60, more than a float holds.
  return std::ranges::all_of(GetFileFromFrames(), HasFiniteFloats<CMatrix4>) &&
         std::ranges::all_of(materials, is_sound_material) &&
         std::ranges::all_of(parts, [&](const MeshPart& part) { return IsSoundPart(part, *this); });
}
