#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "workstation/tracking/solvers/rig.h"

class C3DMarker;
class CBone2;
class CBoneMarker;
class CSkeleton2;
class Follower;

// Between a model and the solvers: makes its rig, and writes back what was solved. The caller holds
// the model's lock.
class RiggedModel {
 public:
  // Whether there is anything for a solver to do.
  static bool CanBeSolved(const CSkeleton2& model);

  // Of a model that can be solved: its first root with all that hangs on it.
  explicit RiggedModel(CSkeleton2& model);

  // False once the model has been edited. Nothing else may be called then.
  bool IsCurrent() const;

  const Rig& GetRig() const { return rig_; }
  // It is neither a rigid body nor a face.
  bool IsJointed() const;
  // The place of one of the rig's markers in the model's list.
  int GetModelIndex(int marker) const { return model_indices_[marker]; }
  std::unique_ptr<Follower> MakeFollower() const;

  // One frame: assigned markers, poses, counters and control points. `measured` has an entry for
  // each of the rig's markers, null for one that wasn't seen. Without a posture the bones stay.
  // Returns the number of tracked bones, end sites apart.
  int Write(const Posture* posture, std::span<const C3DMarker* const> measured);
  // The segments of a face go back to rest; they stay as they are while none of their markers
  // shows.
  void RelaxFace();

 private:
  Rig MakeRig();
  void AddLimb(CBone2& bone, int parent, std::vector<Rig::Bone>& bones);
  Rig::Bone Describe(const CBone2& bone, int parent) const;
  void WritePosture(const Posture& posture);
  void PoseFaceSegment(int segment, const Posture& posture, const Sightings& sightings);
  void WriteFindings(int index, bool is_found, const Sightings& sightings);

  CSkeleton2& model_;
  const uint64_t structure_version_;
  const bool is_face_;
  // In the rig's order.
  std::vector<CBone2*> bones_;
  std::vector<CBoneMarker*> markers_;
  std::vector<int> model_indices_;
  const Rig rig_;
};
