#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/marker_3d.h"
#include "workstation/data/scene/model.h"

class CBone2;

// The place on a bone where a marker is worn. Its `position` is where that is in the world, as of
// the bone's last refresh. See CSkeleton2 for the lock.
class CBoneMarker : public C3DMarker, public ModelMarker {
 public:
  static constexpr float kDefaultTolerance = 0.01F;

  CBoneMarker() = default;
  // The offset is in the bone's frame. The marker is the bone's only after CSkeleton2::AddMarker.
  CBoneMarker(std::string name, CBone2* bone, const CVector3& offset);

  int32_t GetId() const override { return CData::GetId(); }
  SceneItemType GetTypeCode() const override { return SceneItemType::kBoneMarker; }
  std::string GetName() const override;
  void SetName(std::string name);
  // Null once the marker has been taken off its bone.
  CBone2* GetBone() const { return bone_; }

  // A copy that names the same bone without being one of its markers; it is good while that lasts.
  std::shared_ptr<CBoneMarker> CloneBoneMarker() const;
  std::shared_ptr<C3DMarker> Clone() const override { return CloneBoneMarker(); }

  // --- Its place ---

  // Metres, in the bone's frame.
  const CVector3& GetLocalPosition() const { return offset_; }
  void SetLocalPosition(const CVector3& offset);
  // Where it was put first, for the user to go back to.
  const CVector3& GetInitialLocalPosition() const { return initial_offset_; }
  void SetInitialLocalPosition(const CVector3& offset) { initial_offset_ = offset; }
  void ResetLocalPosition() { SetLocalPosition(initial_offset_); }

  CVector3 GetWorldPosition() const override;
  void SetWorldPosition(const CVector3& point);
  // The place where the marker is in the world becomes its offset and its initial offset.
  void CaptureWorldPosition();
  // Swings the marker about the bone's joint to where its initial place would be if the bone had
  // this rotation in the world.
  void UpdateForRotation(const CQuaternion& rotation);

  // --- What was measured ---

  // The marker of the present frame that was found to be this one, or null.
  const C3DMarker* GetAssignedMarker() const override {
    return is_assigned_ ? &assigned_ : nullptr;
  }
  // Keeps a copy of the measured marker's id, position and cameras; null takes it away. This alone
  // neither locks nor allocates. With `solve` the result is that of the bone's SolvePose; with
  // `check` as well, the bone is left alone and the result is false when the distances to its other
  // assigned markers are off by more than their tolerances. The marker is assigned in any case.
  bool AssignMarker(const C3DMarker* marker, bool solve = false, bool check = false);

  // The solver's entry below, as long as the bone's solved count is above 0.
  bool GetSolvedPosition(CVector3& solved) const override;

  // Where the solver places the marker; empty when too little of its bone was seen to say.
  std::optional<CVector3> solved_position;
  float tolerance = kDefaultTolerance;  // metres

 private:
  friend class CBone2;
  friend class CSkeleton2;

  bool FitsOtherAssignedMarkers() const;

  std::string name_;
  CBone2* bone_ = nullptr;
  CVector3 offset_;
  CVector3 initial_offset_;
  C3DMarker assigned_;
  bool is_assigned_ = false;
};

using BoneMarkers = std::vector<std::shared_ptr<CBoneMarker>>;
