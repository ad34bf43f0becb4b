#include "workstation/tracking/solvers/posture_solver.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

// Square metres per square radian. Without pulls it is all that keeps a joint still which the
// markers say nothing about; with them it must stay well below the weakest.
constexpr double kDampingWithoutPulls = 1e-4;
constexpr double kDampingWithPulls = 1e-7;
constexpr double kDampingAfterFailure = 1e-3;
// Radians or metres.
constexpr double kNegligibleStep = 1e-4;

double GetPostureCost(const Sightings& sightings, std::span<const JointPull> pulls,
                      const Posture& posture) {
  double cost = GetSquaredErrors(sightings, posture);
  for (const JointPull& pull : pulls) {
    cost += pull.weight * TurnBetween(posture.rotations[pull.bone], pull.rotation).SquaredLength();
  }
  return cost;
}

// Positions are rounded to a micrometre, which hides the gain of the last small steps.
bool IsCostAcceptable(double cost, double before) { return cost <= before * 1.001 + 1e-10; }

CQuaternion GetParentRotation(const Rig& rig, const Posture& posture, int bone) {
  return bone == 0 ? CQuaternion{} : posture.bones[rig.GetParent(bone)].rotation;
}

// Radians about an axis of length 1.
float GetTwist(const CQuaternion& turn, const CVector3& axis) {
  return 2 * std::atan2(Dot({turn.x, turn.y, turn.z}, axis), turn.w);
}

}  // namespace

void PostureSolver::Solve(const Rig& rig, const Sightings& sightings,
                          std::span<const JointPull> pulls, int iterations, Posture& posture) {
  ListUnknowns(rig, sightings);
  if (unknowns_.empty()) return;
  const double least_damping = pulls.empty() ? kDampingWithoutPulls : kDampingWithPulls;
  double damping = least_damping;
  double cost = GetPostureCost(sightings, pulls, posture);

  for (int iteration = 0; iteration < iterations; ++iteration) {
    normal_.assign(unknowns_.back().row + unknowns_.back().depth + 1, 0);
    step_.assign(unknowns_.size(), 0);
    for (int marker = 0; marker < rig.GetMarkerCount(); ++marker) {
      if (sightings[marker]) AddMarker(rig, posture, marker, *sightings[marker]);
    }
    for (const JointPull& pull : pulls) AddPull(rig, posture, pull);
    ComputeStep(damping);

    const CVector3 position_before = posture.root_position;
    rotations_before_ = posture.rotations;
    const double step = ApplyStep(rig, posture);
    const double new_cost = GetPostureCost(sightings, pulls, posture);
    if (IsCostAcceptable(new_cost, cost)) {
      if (step < kNegligibleStep) return;
      cost = new_cost;
      damping = std::max(damping / 10, least_damping);
    } else {
      posture.root_position = position_before;
      posture.rotations = rotations_before_;
      posture.Update(rig);
      damping = std::max(damping * 10, kDampingAfterFailure);
    }
  }
}

void PostureSolver::ListUnknowns(const Rig& rig, const Sightings& sightings) {
  constexpr int kWanted = 0;
  unknowns_.clear();
  first_unknown_.assign(rig.GetBoneCount(), kNoIndex);
  for (int marker = 0; marker < rig.GetMarkerCount(); ++marker) {
    if (!sightings[marker]) continue;
    for (int bone = rig.GetMarkers()[marker].bone;
         bone != kNoIndex && first_unknown_[bone] == kNoIndex; bone = rig.GetParent(bone)) {
      first_unknown_[bone] = kWanted;
    }
  }
  if (first_unknown_[0] == kNoIndex) return;

  const int position = AddUnknowns(kNoIndex);
  for (int bone = 0; bone < rig.GetBoneCount(); ++bone) {
    if (first_unknown_[bone] == kNoIndex) continue;
    const int before = bone == 0 ? position : first_unknown_[rig.GetParent(bone)];
    first_unknown_[bone] = AddUnknowns(before + 2);
  }
  columns_.resize(unknowns_.size());
  columns_[0] = {1, 0, 0};
  columns_[1] = {0, 1, 0};
  columns_[2] = {0, 0, 1};
}

// Three of them. Returns the first.
int PostureSolver::AddUnknowns(int parent) {
  const int first = static_cast<int>(unknowns_.size());
  for (int i = first; i < first + 3; parent = i++) {
    const int depth = parent == kNoIndex ? 0 : unknowns_[parent].depth + 1;
    const size_t row = i == 0 ? 0 : unknowns_.back().row + unknowns_.back().depth + 1;
    unknowns_.push_back({parent, depth, row});
  }
  return first;
}

void PostureSolver::AddMarker(const Rig& rig, const Posture& posture, int marker,
                              const CVector3& seen) {
  const int carrier = rig.GetMarkers()[marker].bone;
  const CVector3& place = posture.markers[marker];
  Column* const columns = columns_.data();
  for (int bone = carrier; bone != kNoIndex; bone = rig.GetParent(bone)) {
    const CVector3 lever = place - posture.bones[bone].position;
    Column* const turns = columns + unknowns_[first_unknown_[bone]].depth;
    turns[0] = {0, -lever.z, lever.y};
    turns[1] = {lever.z, 0, -lever.x};
    turns[2] = {-lever.y, lever.x, 0};
  }

  const CVector3 error = seen - place;
  for (int i = first_unknown_[carrier] + 2; i != kNoIndex; i = unknowns_[i].parent) {
    const int depth = unknowns_[i].depth;
    const Column own = columns[depth];
    double* const row = &normal_[unknowns_[i].row];
    for (int d = 0; d <= depth; ++d) {
      row[d] += own.x * columns[d].x + own.y * columns[d].y + own.z * columns[d].z;
    }
    step_[i] += own.x * error.x + own.y * error.y + own.z * error.z;
  }
}

void PostureSolver::AddPull(const Rig& rig, const Posture& posture, const JointPull& pull) {
  const int first = first_unknown_[pull.bone];
  if (first == kNoIndex) return;
  const CVector3 turn = Rotated(TurnBetween(posture.rotations[pull.bone], pull.rotation),
                                GetParentRotation(rig, posture, pull.bone));
  const float parts[] = {turn.x, turn.y, turn.z};
  for (int axis = 0; axis < 3; ++axis) {
    const Unknown& unknown = unknowns_[first + axis];
    normal_[unknown.row + unknown.depth] += pull.weight;
    step_[first + axis] += pull.weight * parts[axis];
  }
}

// Gauss's elimination, in place.
void PostureSolver::ComputeStep(double damping) {
  const int count = static_cast<int>(unknowns_.size());
  for (int i = count - 1; i >= 0; --i) {
    double* const row = &normal_[unknowns_[i].row];
    const double inverse_pivot = 1 / (row[unknowns_[i].depth] + damping);
    for (int before = unknowns_[i].parent; before != kNoIndex; before = unknowns_[before].parent) {
      const int depth = unknowns_[before].depth;
      const double factor = row[depth] * inverse_pivot;
      double* const other = &normal_[unknowns_[before].row];
      for (int d = 0; d <= depth; ++d) other[d] -= factor * row[d];
      step_[before] -= factor * step_[i];
      row[depth] = factor;
    }
    step_[i] *= inverse_pivot;
  }
  for (int i = 0; i < count; ++i) {
    const double* const row = &normal_[unknowns_[i].row];
    for (int before = unknowns_[i].parent; before != kNoIndex; before = unknowns_[before].parent) {
      step_[i] -= row[unknowns_[before].depth] * step_[before];
    }
  }
}

double PostureSolver::ApplyStep(const Rig& rig, Posture& posture) const {
  const auto step_at = [&](int first) {
    return CVector3{static_cast<float>(step_[first]), static_cast<float>(step_[first + 1]),
                    static_cast<float>(step_[first + 2])};
  };
  posture.root_position += step_at(0);
  float largest = step_at(0).Length();
  for (int bone = 0; bone < rig.GetBoneCount(); ++bone) {
    if (first_unknown_[bone] == kNoIndex) continue;
    const CVector3 turn =
        Rotated(step_at(first_unknown_[bone]), GetParentRotation(rig, posture, bone).Conjugate());
    const float angle = turn.Length();
    CQuaternion& rotation = posture.rotations[bone];
    rotation = QuaternionProduct(rotation, QuaternionFromAxis(turn, angle));
    rotation.Normalize();
    largest = std::max(largest, angle);
  }
  posture.Update(rig);
  return largest;
}

int FindKnownJoint(const Rig& rig, const Sightings& sightings, int bone) {
  while (rig.GetParent(bone) > 0 && rig.CountSeen(rig.GetParent(bone), sightings) == 0) {
    bone = rig.GetParent(bone);
  }
  return bone;
}

void PlaceBone(const Rig& rig, const Sightings& sightings, int bone, Posture& posture) {
  const PointPairs pairs = rig.GetPairs(bone, sightings);
  if (pairs.empty()) return;
  const bool is_rigid = pairs.size() >= 3;
  const RigidPose fit =
      is_rigid ? FitRigid(pairs) : FitPosition(pairs, posture.bones[bone].rotation);
  if (bone == 0) return posture.SetRoot(rig, fit);

  // Of the hidden bones above it, the first that carries markers turns: an upper arm swings, a
  // collar bone hardly does.
  const int known = FindKnownJoint(rig, sightings, bone);
  int loose = known;
  for (int above = bone; above != known;) {
    above = rig.GetParent(above);
    if (!rig.GetMarkersOf(above).empty()) loose = above;
  }
  if (loose != bone) {
    const RigidPose present = posture.bones[loose];
    const PointPair joint{present.ToLocal(posture.bones[bone].position), fit.position};
    posture.SetWorldRotation(rig, loose, FitRotation({&joint, 1}, present).rotation);
  }
  posture.SetWorldRotation(
      rig, bone, is_rigid ? fit.rotation : FitRotation(pairs, posture.bones[bone]).rotation);
}

void ShareTwists(const Rig& rig, Posture& posture) {
  for (int bone = 1; bone + 1 < rig.GetBoneCount(); ++bone) {
    const int child = bone + 1;
    const bool is_only_child =
        rig.GetParent(child) == bone && rig.GetLimbEnd(child) == rig.GetLimbEnd(bone);
    if (!is_only_child || !rig.GetMarkersOf(bone).empty() || rig.GetGuide(bone) == kNoIndex)
      continue;

    // All in the bone's frame.
    const CVector3 axis = Normalized(rig.GetBones()[child].offset);
    CQuaternion& upper = posture.rotations[bone];
    CQuaternion& lower = posture.rotations[child];
    const float upper_twist =
        GetTwist(QuaternionProduct(upper, rig.GetBones()[bone].reference.Conjugate()), axis);
    const float lower_twist =
        GetTwist(QuaternionProduct(rig.GetBones()[child].reference.Conjugate(), lower), axis);
    const float twist = std::remainder(upper_twist + lower_twist, 2 * std::numbers::pi_v<float>);
    const CQuaternion shift = QuaternionFromAxis(axis, twist / 2 - upper_twist);
    upper = QuaternionProduct(shift, upper);
    lower = QuaternionProduct(lower, shift.Conjugate());
  }
  posture.Update(rig);
}
