#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <numbers>
#include <string>
#include <vector>

#include "camera-library/core/toolkit/lock_item.h"
#include "workstation/base/math3d.h"
#include "workstation/data/scene/model.h"
#include "workstation/data/scene/pose.h"
#include "workstation/tracking/model/bone_marker.h"
#include "workstation/tracking/model/segment_code.h"
#include "workstation/tracking/model/view_set.h"

class C3DMarkerSet;
class CFaceSegment;
class CSkeleton2;

// Of a bone in its parent's frame; of a root in the world.
class CBonePose : public CPose {};

// A pose that a bone remembers.
struct StoredPose {
  CVector3 offset;  // metres
  CQuaternion rotation;

  bool operator==(const StoredPose&) const = default;
};

// How far a bone may move. As they are made, they allow everything.
struct BoneLimits {
  // MaxRDist: how far a face's markers stray from their rest places, in tenths of a metre.
  float max_rest_distance = -1;
  // Radians about the bone's own axis, from the reference rotation.
  float max_twist = std::numbers::pi_v<float>;
  float min_twist = -std::numbers::pi_v<float>;
  // MaxFRot: the square of the largest turn at one go, in radians; any when it isn't above 0.
  float max_squared_turn = -1;
  // The least and the most that a face segment's length may be, over its rest length.
  float lower_factor = 1.0F;
  float upper_factor = 0.25F;
  // Only kept for templates and files.
  float first_limit = -1;
  float second_limit = -1;
  std::array<int32_t, 2> marker_indices = {-1, -1};  // MIndex

  bool operator==(const BoneLimits&) const = default;
};

// How a bone's piece of the mesh sits on it, in the bone's frame.
struct BoneShape {
  CVector3 position;
  CQuaternion rotation;
  CVector3 scale = {1, 1, 1};
  CVector3 default_scale = {1, 1, 1};
  CMatrix4 matrix;            // scale, rotation, position, as of UpdateShapeMatrix
  int32_t mesh_subset = -1;   // the piece, -1 for none
  int32_t joint_subset = -1;  // the piece of the second mesh, which covers the joint

  bool operator==(const BoneShape&) const = default;
};

// What the tools of the 3D view do to a bone.
struct BoneEditModes {
  bool polygon_edit = false;    // they move its mesh
  bool origin_edit = false;     // they move its origin and leave the markers
  bool fit = false;             // they move its joint, and the bones around it give way
  bool children_reset = false;  // a reset is meant for its children
};

// What the solver shows of its work on a bone.
struct SolverBody {
  struct ControlPoint {
    bool active = false;  // the marker was seen
    CVector3 on_bone;     // both in the world
    CVector3 measured;
  };

  int32_t tracked_frames = 0;
  std::vector<ControlPoint> control_points;  // one for each marker of the bone while it is tracked
};

// A bone of another model, which may be gone by now.
struct BoneLink {
  std::weak_ptr<CSkeleton2> skeleton;
  int32_t bone_id = 0;

  bool LeadsInto(const CSkeleton2& other) const { return skeleton.lock().get() == &other; }
};

// A rigid piece of a model. Its origin is its joint; its first child's joint is its tip.
//
//   world matrix = rotation * translation * the parent's world matrix
//
// See CSkeleton2 for the lock. Operations that move a bone refresh it with all that hangs on it.
// Solvers write `pose` of any number of bones, unchecked, and then call CSkeleton2::Refresh once.
class CBone2 : public CData, public ModelBone, public std::enable_shared_from_this<CBone2> {
 public:
  // Of a bone that was never found.
  static constexpr int32_t kInitialTrackCount = -6;

  CBone2() = default;
  // The offset and the rotation are its pose and all of its stored poses.
  CBone2(int32_t id, std::string name, const CVector3& offset = {},
         const CQuaternion& rotation = {});
  CBone2(const CBone2&) = delete;
  CBone2& operator=(const CBone2&) = delete;

  SceneItemType GetTypeCode() const override { return SceneItemType::kBone; }
  std::string GetName() const;
  void SetName(std::string name);
  // Sets the mapped code too.
  void SetCode(SegmentCode value) { code = mapped_code = value; }
  // Null for a bone that isn't, or is no longer, part of a model.
  CSkeleton2* GetOwner() const { return owner_; }
  // Holds the owner's lock; nothing without an owner.
  [[nodiscard]] std::unique_lock<LockItem> LockOwner() const;

  // --- Links ---

  bool IsRoot() const { return parent_ == nullptr; }
  // It only marks the tip of its parent and has no joint to turn. Such bones have negative ids.
  bool IsEndSite() const { return GetId() < 0; }
  CBone2* GetParent() override { return parent_; }
  const CBone2* GetParent() const { return parent_; }
  const std::vector<CBone2*>& GetChildren() const { return children_; }
  CBone2* GetFirstChild() const { return children_.empty() ? nullptr : children_.front(); }
  // Null when it has none.
  CBone2* GetMirrorBone() const;

  // Links two bones and no more; CSkeleton2::AddBone makes a bone part of a model.
  void AddChild(CBone2& child);
  // Takes all that hangs on the bone out of the model, with the markers.
  void RemoveChildren();

  // From now on a bone of another model repeats what this one does, in place of whichever it
  // followed before. Both models must be held by shared pointers, and the caller holds no lock.
  void AttachBone(CBone2& other);
  const std::vector<BoneLink>& GetAttachedBones() const { return attached_bones_; }
  // Whether it repeats a bone of another model.
  bool IsAttached() const { return !attached_to_.skeleton.expired(); }

  // --- Pose ---

  const CMatrix4& GetWorldMatrix() const { return world_; }
  CVector3 GetWorldPosition() const { return world_.GetTranslation(); }
  CQuaternion GetWorldRotation() const { return QuaternionFromMatrix(world_); }
  // The world matrix while the whole model is in its reference pose.
  CMatrix4 GetReferenceMatrix() const;
  // In the parent's frame.
  const CVector3& GetOffset() const { return pose.GetPosition(); }
  CVector3 GetPosition() const override;
  CQuaternion GetRotation() const override;
  // From its joint to its tip; 0 without a child.
  float GetLength() const;

  // The world matrix from the pose and the parent's matrix, then the markers' positions. It takes
  // no lock and tells nobody.
  void UpdateTransform(bool with_children = true);
  // The same under the lock, and the views that follow are told.
  void Refresh(bool with_children = true);

  // Whether the limits let the bone go from its present rotation to this one.
  bool AcceptsRotation(const CQuaternion& rotation) const;
  // False, and nothing changed, when the limits refuse it.
  bool SetRotation(const CQuaternion& rotation) override;
  // The same for a turn by hand: it counts towards the drag, and the model is marked as changed.
  bool ApplyRotation(const CQuaternion& rotation);
  // Turns the bone the shortest way until its tip lies towards a point of the world. False, and
  // nothing changed, when there is no such direction or the check of the limits refuses it.
  bool PointAt(const CVector3& target, bool check = true);

  // In the parent's frame.
  void SetPosePosition(const CVector3& position);
  void VisitAndRefresh(const CVector3& position) override { SetPosePosition(position); }
  // Puts the joint at a point of the world, by hand: it counts towards the drag.
  void Translate(const CVector3& point);
  // The same while a skeleton is fitted. Where the parent is a limb with no other child, the parent
  // turns and stretches to reach the point. The other side follows as the model's symmetry says.
  void MoveTo(const CVector3& point);

  // Fits the bone to its assigned markers: position and rotation with three or more, else a turn
  // about its joint. False, and nothing changed, without any or when the limits refuse the result.
  bool SolvePose();

  // --- Build ---

  // Stretches the bone: its first child moves along the bone, the others by as much. Nothing
  // happens to a bone without length. With `mirror` the other side gets the same length when the
  // model's lengths are symmetric; with `set_reference` the children keep their places for good.
  void SetLength(float length, bool mirror = true, bool set_reference = true);
  // A new offset for good; what hangs on the bone goes along. With `mirror` as for SetLength.
  void SetScaledOffset(const CVector3& offset, bool mirror);
  // These give the bone a new origin or new axes for good. Markers and children stay where they are
  // in the world.
  void SetOffset(const CVector3& offset);
  void SetBaseRotation(const CQuaternion& rotation);

  // The pose and all stored poses at once, unchecked; what hangs on the bone goes along.
  void SetAllPoses(const CVector3& offset, const CQuaternion& rotation);
  // The present pose becomes the reference and the working pose.
  void StoreReferencePose();
  // It becomes the rest pose, and the length of its offset the rest length.
  void StoreRestPose();
  void ResetToReference(bool with_children = true);

  // --- Markers ---

  const BoneMarkers& GetMarkers() const { return markers_; }
  int GetMarkerCount() const { return static_cast<int>(markers_.size()); }
  int GetAssignedCount() const;
  // Between two of its markers, by their places in GetMarkers; always up to date.
  float GetMarkerDistance(int first, int second) const;

  // Makes a marker of the bone out of each measured one, where that is now. On a face they are
  // named by FaceMarkerName, else after the bone and their number on it. Returns the bone's marker
  // count.
  int AddBoneMarkers(const C3DMarkerSet& markers);
  // From the model as well.
  void RemoveMarker(int32_t id);
  void RemoveAllMarkers();
  void ClearAssignedMarkers();
  // Farthest from the joint first. Their order in the model stays.
  void SortMarkers();
  void ComputeMarkerDistances();
  void UpdateMarkerPositions();

  // --- Faces ---

  // Gives this segment its tip: an end site at the markers' centroid, with an offset that is taken
  // along the axes of the matrix. Null for a bone without a model.
  CFaceSegment* CreateFaceSegment(const C3DMarkerSet& markers, const CMatrix4& axes);
  // On the head of a face with 33 markers, the last two markers become "LEar" and "REar".
  void NameEarMarkers();

  // --- Shape ---

  void SetShapePosition(const CVector3& world_point);
  void SetShapeRotation(const CQuaternion& rotation);  // in the bone's frame
  void SetShapeScale(const CVector3& scale);
  void ResetShapeScale() { SetShapeScale(shape.default_scale); }
  // The mesh sits on the bone as it was modelled, and the present offset is kept for good.
  void ResetShape();
  void UpdateShapeMatrix();

  // --- Solving ---

  int32_t GetSolvedCount() const override;
  void ClearSolvedCount() override;
  bool TurnsWithParent() const override { return false; }
  bool Translates() const override { return IsRoot(); }
  bool IsTracked() const { return tracked_frames > 0; }

  SegmentCode code = SegmentCode::kNone;
  SegmentCode mapped_code = SegmentCode::kNone;  // differs when it plays another part: AttachBone
  int32_t mirror_bone_id = 0;                    // of the other side's bone, 0 for none

  CBonePose pose;
  StoredPose reference;    // what a reset returns to and what files hold
  StoredPose rest;         // what exports measure from
  StoredPose working;      // the offset at scale 1, from before the bone was stretched
  float rest_length = 0;   // of the rest offset, metres
  float length_scale = 1;  // new over old length at the last SetLength

  // How far a root that repeats another was moved and turned by hand since it was attached.
  bool accumulates_drag = false;
  StoredPose drag;

  BoneLimits limits;
  BoneShape shape;
  BoneEditModes modes;
  CViewSet views;

  int32_t expected_marker_count = 0;  // what the marker layout puts on it; only for wizards
  int32_t solved_count = 0;           // above 0 when the last solve found its pose
  // Frames since it was found; -1, -2 and so on while it is lost.
  int32_t tracked_frames = kInitialTrackCount;
  float rigid_body_error = 0;  // metres
  SolverBody solver_body;

 protected:
  CMatrix4 world_;

 private:
  friend class CSkeleton2;

  // Of the same class, with nothing in it.
  virtual std::shared_ptr<CBone2> MakeEmpty() const { return std::make_shared<CBone2>(); }
  // Everything but links, markers and the solver's state.
  std::shared_ptr<CBone2> CloneAlone() const;

  // The mirror bone while the model has this kind of symmetry.
  CBone2* GetSymmetricBone(int32_t kind) const;
  CVector3 InParentFrame(const CVector3& world_point) const;
  float OwnerScale() const;
  void MarkOwnerChanged();
  void TellViews(bool with_children) const;
  void KeepOffset();         // as that of the reference and the rest pose
  void KeepOffsetForGood();  // and of the working pose
  void TakeReferencePose(bool with_children);
  std::string NextMarkerName() const;
  void MoveFrameOnly(const CVector3& offset, const CQuaternion& rotation);
  void AppendMarker(std::shared_ptr<CBoneMarker> marker);
  void Rescale(float ratio);

  std::string name_;
  CSkeleton2* owner_ = nullptr;
  CBone2* parent_ = nullptr;
  std::vector<CBone2*> children_;  // the owner keeps them alive
  std::vector<BoneLink> attached_bones_;
  BoneLink attached_to_;

  BoneMarkers markers_;
  std::vector<float> marker_distances_;  // metres: 1 to 0; 2 to 0 and 1; 3 to 0, 1 and 2; ...
};
