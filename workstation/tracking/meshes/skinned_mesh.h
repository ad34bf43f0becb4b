#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "workstation/tracking/meshes/mesh_file.h"
#include "workstation/tracking/meshes/skinning.h"
#include "workstation/tracking/model/skeleton.h"

// A character from a modelling tool: a skeleton made from the frames of a ".x" file, whose mesh
// follows the bones. It wears no markers, and moves by hand or by repeating another model.
//
//   auto character = std::make_shared<CSkinnedMesh>();
//   character->LoadFromFile(path);
//   ...
//   const FramePose pose = character->UpdateFrames();
//   for (const MeshPart& part : character->GetMesh()->parts) SkinPart(part, pose, vertices);
class CSkinnedMesh : public CSkeleton2 {
 public:
  static constexpr float kHeight = 1.8F;  // metres, of a new one

  SceneItemType GetTypeCode() const override { return SceneItemType::kSkinnedMesh; }

  // Gives a new model its mesh, its bones and the file's name. Throws an ArchiveError, and then the
  // model is as it was.
  void LoadFromFile(const std::string& path);
  // Null for a stored character whose mesh is gone. It doesn't change once the model is loaded.
  const MeshFile* GetMesh() const { return mesh_.get(); }

  // Where the mesh's frames are while the bones stand as they do.
  FramePose UpdateFrames() const { return PoseFrames(true); }

  void CaptureReferencePose() override;
  // Loading is for a new model. It looks for the mesh, and may ask the user; without it the
  // character keeps all that is stored.
  void Serialize(CArchive& archive) override;

 protected:
  float GetAnkleHeight() const override;
  void OnShapeChanged() override { ankle_height_.reset(); }

 private:
  struct BoneRecord;

  void LoadMesh(const std::string& path);
  void StandAtFullHeight();
  void BuildBones(const std::vector<SegmentCode>& codes);
  void BindFrames(const std::vector<SegmentCode>& codes);
  CBone2* FindBoneThatMoves(int32_t frame) const;
  // From the mesh's units to metres.
  CMatrix4 GetWholeScale() const;
  FramePose PoseFrames(bool with_shapes, bool in_reference = false) const;
  float MeasureAnkleHeight() const;

  void StoreRecord(CArchive& archive) const;
  void LoadRecord(CArchive& archive);
  void LoadStoredMesh(const std::string& model_path);
  void AddStoredBone(const CArchive& archive, const BoneRecord& record);

  std::unique_ptr<const MeshFile> mesh_;
  // From the height of the first mesh alone, to kHeight. Stored characters count on that, so what
  // their frames and other meshes add to it is in the model's own scale.
  float mesh_scale_ = 1;
  mutable std::optional<float> ankle_height_;  // at scale 1, once somebody has asked
  std::vector<int32_t> frame_bone_ids_;        // for each frame; 0 where it has no bone
  std::map<int32_t, CMatrix4> bindings_;       // by a bone's id: its frame in the reference pose
};
