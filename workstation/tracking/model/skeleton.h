#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "camera-library/core/toolkit/lock_item.h"
#include "workstation/base/math3d.h"
#include "workstation/data/scene/map_status.h"
#include "workstation/data/scene/model.h"
#include "workstation/tracking/model/bone.h"
#include "workstation/tracking/model/bone_marker.h"
#include "workstation/tracking/model/bone_set.h"

class CArchive;

// Which markers a face template was made for. Files hold these numbers.
enum class FaceKind : int32_t {
  kNone = 0,  // a skeleton or a rigid body
  k23Markers = 1,
  k37Markers = 2,
  k50Markers = 3,
  k33Markers = 4,
  kCustom = 5,
};

// A view of the user's own that rides on a bone and is saved with the model.
struct AttachedView {
  std::string name;
  int32_t id = 0;
  int32_t bone_id = 0;
  CMatrix4 bone_from_view;

  bool operator==(const AttachedView&) const = default;
};

// A model that markers are worn on: a skeleton, a rigid body (one bone) or a face template. In its
// reference pose a skeleton faces +z with its right side towards +x.
//
//   std::shared_ptr<CSkeleton2> body = LoadSkeletonTemplate(SkeletonTemplate::kRigidBody);
//   CBone2& bone = *body->GetRootBone();
//   bone.SetPosePosition(markers.GetCentroid());
//   bone.AddBoneMarkers(markers);
//   DocAddSkeleton(body);
//
// One recursive lock guards a model with its bones and markers; the tracking thread holds it while
// it solves a frame. Operations that change something take it themselves, and so do those that
// answer with a copy from CModel, ModelBone and ModelMarker. Public fields, references, pointers
// and whatever must agree are for those who hold it, or have the model to themselves. Nobody holds
// the locks of two models, nor asks the document for anything while holding one.
class CSkeleton2 : public CData, public CModel, public std::enable_shared_from_this<CSkeleton2> {
 public:
  // Of the model that a wizard is working on; no model of the document has it.
  static constexpr int32_t kWizardId = 10001;
  static constexpr int32_t kHighestMarkerId = 0xFFFF;  // a trajectory's key has 16 bits for it
  // Edits of one side are repeated on the other.
  static constexpr int32_t kSymmetricLengths = 1;
  static constexpr int32_t kSymmetricOrientation = 2;

  CSkeleton2() = default;
  ~CSkeleton2() override;
  CSkeleton2(const CSkeleton2&) = delete;
  CSkeleton2& operator=(const CSkeleton2&) = delete;

  LockItem& GetLock() const { return lock_; }

  int32_t GetId() const override { return CData::GetId(); }  // 0 until the document gives it one
  SceneItemType GetTypeCode() const override { return SceneItemType::kSkeleton; }
  std::string GetName() const override;
  void SetName(std::string name);
  // Whether it is tracked, recorded and streamed. Any thread may ask and change it.
  bool IsEnabled() const override { return enabled_; }
  void SetEnabled(bool enabled) { enabled_ = enabled; }

  bool IsFaceTemplate() const { return face_kind != FaceKind::kNone; }
  bool IsRigidBody() const {
    return GetTypeCode() == SceneItemType::kSkeleton && !IsFaceTemplate() && GetBoneCount() <= 1;
  }
  ModelRecordingOptions GetRecordingOptions() const override;

  // With bones, markers, pose and settings of its own. It repeats no other model, none repeats it
  // and no view follows it.
  std::shared_ptr<CSkeleton2> Clone() const;
  // The model's record in a file, with the bones in their reference pose. Loading replaces all that
  // the model holds; when it throws an ArchiveError, the model is of no further use.
  virtual void Serialize(CArchive& archive);

  // --- Changes ---

  // For those who show the model; whoever changes it tells them by BumpReaders.
  CMapStatus& GetChanges() { return changes_; }
  void BumpReaders() override { changes_.IncrementAll(); }
  // Another number whenever bones or markers have come, gone or changed places, for those who keep
  // indices or pointers between frames.
  uint64_t GetStructureVersion() const { return structure_version_; }

  // --- Bones ---

  // Parents stand before their children.
  const CBoneSet& GetBones() const { return bones_; }
  int GetBoneCount() const { return bones_.GetCount(); }
  // Null outside the list.
  CBone2* GetBone(int index) const { return bones_.GetAt(index); }
  // The first bone, or the n-th further one without a parent; null when there is none.
  CBone2* GetRootBone() override { return GetBone(0); }
  CBone2* GetRootBone(int n) const;
  CMatrix4 GetRootMatrix() const override;
  CVector3 GetRootPosition() const override;

  // Behind all others, under a bone of this model or as a root. When its id is 0 or taken, it gets
  // a free one. Returns the bone.
  CBone2* AddBone(std::shared_ptr<CBone2> bone, CBone2* parent);
  // With all that hangs on it. Nothing happens when there is no such bone.
  void RemoveBoneById(int32_t id);
  // Pairs the bones of the arms and of the legs by their codes.
  void SetMirrorBones();
  // Makes this the marker layout, named by its number of markers, and tells each bone how many of
  // them it carries: none for another layout than 28, 34, 36, 38, 40 and 45.
  void SetBoneLevels(int layout);
  // Of every bone. Returns the number of bones.
  int SetTrackCount(int32_t count);
  void SetFitMode(bool on) { SetMode(&BoneEditModes::fit, on); }
  void SetOriginEditMode(bool on) { SetMode(&BoneEditModes::origin_edit, on); }
  void SetPolygonEditMode(bool on) { SetMode(&BoneEditModes::polygon_edit, on); }
  // After segments of a face template have been added or moved; nothing for other models.
  void UpdateFaceSegments();

  // --- Markers ---

  // In the order of the model's trajectories.
  const BoneMarkers& GetMarkers() const { return markers_; }
  int GetMarkerCount() const override;
  // Null outside the list.
  CBoneMarker* GetMarker(int index) override;
  CBone2* GetMarkerBone(int index) override;
  CBoneMarker* FindMarkerById(int32_t id) const;
  // For a marker that joins others. Trajectories know their markers by id, so it is none that a
  // deleted marker has had since the model was loaded. 0 when there is no such id left.
  int32_t FindUnusedMarkerId() const;

  // Puts the marker on a bone of this model, at its local offset. When its id is 0 or taken, it
  // gets the smallest free one. Returns the marker.
  CBoneMarker* AddMarker(std::shared_ptr<CBoneMarker> marker, CBone2* bone,
                         bool mark_changed = true);
  // The same at a place in the model's list; the end when it lies beyond.
  CBoneMarker* InsertMarker(int index, std::shared_ptr<CBoneMarker> marker, CBone2* bone);
  void ClearAssignedMarkers() override;
  // Takes all markers off, with what was assigned to them.
  void ReleaseMarkers();

  // --- Pose and size ---

  // The world matrices and marker positions of all bones from their poses; the views that follow
  // are told. It doesn't allocate.
  void Refresh();
  // At the present scale.
  void ResetToReference();
  void ResetRootToReference() override;
  // The joints as they stand now become the reference pose, in which no bone is turned.
  virtual void CaptureReferencePose();

  // 1 for a template of 180 cm. Offsets are always real metres: the scale is in them already, and
  // its matrix is only for the mesh.
  float GetScale() const { return scale_.m[0][0]; }
  const CMatrix4& GetScaleRef() const { return scale_; }
  // Bones and marker offsets grow by the same ratio. A factor that isn't above 0 changes nothing.
  virtual void SetScale(float factor);
  // From the neck over the hip to the ankle in the reference pose, to compare skeletons by; 0 for
  // other models.
  float GetReferenceSize() const;
  // From the hip to the ankle in the reference pose; 0 for a model without legs.
  float GetLegLength() const;
  // Of a bone's joint above the soles in the reference pose; 0 for a model without feet.
  float GetStandingHeight(const CBone2& bone) const;
  // Nothing happens unless both sizes are above 0.
  void ScaleToReferenceSize(float size);

  // --- Retargeting: see CBone2::AttachBone ---

  // Whether any bone of the other model repeats one of this.
  bool IsLinkedTo(const CSkeleton2& other) const;
  // Its bones repeat none of this model's any more.
  void StopLeading(const CSkeleton2& other);
  // This model follows its own markers again, and none of the other one's bones.
  void StopRepeating(const CSkeleton2& other);
  // Drops all links to a model that is being deleted.
  void ForgetSkeleton(const CSkeleton2& other);
  // Whether this model was brought to the size of the one that it repeats.
  bool IsRetargetScaled() const { return retarget_scaled_; }
  void SetRetargetScaled(bool scaled) { retarget_scaled_ = scaled; }

  std::string file_name;      // as a template gives it
  int32_t marker_layout = 0;  // see SetBoneLevels
  FaceKind face_kind = FaceKind::kNone;
  std::array<int32_t, 2> face_settings = {2, 10};

  // Above 0 a built-in mesh, 0 none. Below 0 the file at the path, or without one the usual body.
  int32_t mesh_id = -1;
  std::string mesh_path;
  CMatrix4 loaded_scale;  // the scale matrix as its template or file had it

  int32_t symmetry = 0;        // kSymmetricLengths, kSymmetricOrientation
  int32_t label_bone = 0;      // the place of the bone that the name is shown at
  bool editing = false;        // in a wizard, where single bones can be deleted
  bool marker_driven = false;  // from its first marker until its last goes or it repeats another
  ModelRecordingOptions recording;
  std::vector<AttachedView> attached_views;

 protected:
  // Of all templates at scale 1, in metres: an ankle above the soles, and a leg.
  static constexpr float kAnkleHeight = 0.076F;
  static constexpr float kLegLength = 0.86F;

  // Above the soles in the reference pose, for a model with feet.
  virtual float GetAnkleHeight() const { return kAnkleHeight * GetScale(); }
  // A bone's piece of the mesh sits on it in another way.
  virtual void OnShapeChanged() {}

  // The parts of the record that a mesh's record has too.
  void StoreMeshAndScale(CArchive& archive) const;
  void LoadMeshAndScale(CArchive& archive);

 private:
  friend class CBone2;

  void Store(CArchive& archive);
  void Load(CArchive& archive);
  void LinkBone(const std::shared_ptr<CBone2>& bone, CBone2* parent);
  void RemoveBone(CBone2& bone);
  void ForgetMarker(CBoneMarker& marker);
  void RemoveAllBones();
  void SetMode(bool BoneEditModes::*mode, bool on);
  void UpdateRestTips();

  mutable LockItem lock_;
  std::string name_;
  std::atomic<bool> enabled_{true};
  std::atomic<bool> retarget_scaled_{false};
  CBoneSet bones_;
  BoneMarkers markers_;
  int32_t highest_marker_id_ = 0;  // that any marker has had, since there were none
  CMatrix4 scale_;
  uint64_t structure_version_ = 0;
  CMapStatus changes_;
};
