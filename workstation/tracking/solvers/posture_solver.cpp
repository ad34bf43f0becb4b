/*
 * Fits a posture to seen markers by repeated linear steps. Each round of Solve sums places and
 * errors by limb, turns the sums into normal equations, adds the pulls, solves them and tries the
 * step, which is undone if the cost grows. The equations, the step and the lists of unknowns are
 * members that the stages hand on to each other, so their order matters. PlaceBone gives a start
 * that is near enough, one bone at a time from fitted poses, and ShareTwists evens out what the
 * markers leave open.
 */
#include "workstation/tracking/solvers/posture_solver.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

Eigen::Vector3d ToEigen(const CVector3& vector) { return {vector.x, vector.y, vector.z}; }

// Square metres per square radian. Without pulls it is all that keeps a joint still which the
// markers say nothing about; with them it must stay well below the weakest.
constexpr double kDampingWithoutPulls = 1e-4;
constexpr double kDampingWithPulls = 1e-7;
constexpr double kDampingAfterFailure = 1e-3;
// Radians or metres.
constexpr double kNegligibleStep = 1e-4;

// This must stay the same sum that SetEquations and AddPull bring down. A term in only one of them
// would have good steps rejected or bad ones kept.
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
  // A quaternion holds half the angle, hence the 2. The same turn with all signs reversed comes
  // out a full turn away, so the caller has to wrap the result.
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
    // ComputeStep overwrites the equations, so they are built again even after a rejected step,
    // when only the damping has changed.
    WeighLimbs(rig, sightings, posture);
    SetEquations(rig, posture);
    for (const JointPull& pull : pulls) AddPull(rig, posture, pull);
    ComputeStep(damping);

    const CVector3 position_before = posture.root_position;
    rotations_before_ = posture.rotations;
    const double step = ApplyStep(rig, posture);
    const double new_cost = GetPostureCost(sightings, pulls, posture);
    // A cost that is NaN fails this comparison too, and so the step is undone.
    if (IsCostAcceptable(new_cost, cost)) {
      if (step < kNegligibleStep) return;
      cost = new_cost;
      damping = std::max(damping / 10, least_damping);
    } else {
      posture.root_position = position_before;
      posture.rotations = rotations_before_;
      // The next round reads bones and markers, which have to agree with the restored rotations.
      posture.Update(rig);
      // Without pulls the damping goes from 1e-4 to 1e-3 at the first failure and to 1e-2 at the
      // second. With pulls it leaps from 1e-7 straight to 1e-3 instead of creeping up through
      // useless rounds.
      damping = std::max(damping * 10, kDampingAfterFailure);
    }
  }
}

void PostureSolver::ListUnknowns(const Rig& rig, const Sightings& sightings) {
  // Just a mark that differs from kNoIndex. The second loop replaces it by the real index.
  constexpr int kWanted = 0;
  unknowns_.clear();
  first_unknown_.assign(rig.GetBoneCount(), kNoIndex);
  for (int marker = 0; marker < rig.GetMarkerCount(); ++marker) {
    if (!sightings[marker]) continue;
    // The climb may stop at a bone that is marked already, because whoever marked it went on to
    // the root.
    for (int bone = rig.GetMarkers()[marker].bone;
         bone != kNoIndex && first_unknown_[bone] == kNoIndex; bone = rig.GetParent(bone)) {
      first_unknown_[bone] = kWanted;
    }
  }
  // The root is on every path, so when it is unmarked no marker was seen. Then unknowns_ stays
  // empty and Solve leaves the posture alone.
  if (first_unknown_[0] == kNoIndex) return;

  const int position = AddUnknowns(kNoIndex);
  for (int bone = 0; bone < rig.GetBoneCount(); ++bone) {
    if (first_unknown_[bone] == kNoIndex) continue;
    // The path goes on from the last of the parent's three unknowns. The position has 0 to 2 and
    // the root's joint 3 to 5; two children of the root get 6 to 8 and 9 to 11, and both 6 and 9
    // follow 5. A parent must come before its children in the rig, or its entry would still be the
    // mark.
    const int before = bone == 0 ? position : first_unknown_[rig.GetParent(bone)];
    first_unknown_[bone] = AddUnknowns(before + 2);
  }
  normal_.resize(unknowns_.back().row + unknowns_.back().depth + 1);
  step_.resize(unknowns_.size());
}

// Three of them. Returns the first.
int PostureSolver::AddUnknowns(int parent) {
  const int first = static_cast<int>(unknowns_.size());
  for (int i = first; i < first + 3; parent = i++) {
    const int depth = parent == kNoIndex ? 0 : unknowns_[parent].depth + 1;
    // Rows lie end to end, each depth + 1 long: those of unknowns 0 to 3 begin at 0, 1, 3 and 6.
    // In the example of two children, unknown 9 has depth 6 and begins at 45.
    const size_t row = i == 0 ? 0 : unknowns_.back().row + unknowns_.back().depth + 1;
    unknowns_.push_back({parent, depth, row});
  }
  return first;
}

void PostureSolver::WeighLimbs(const Rig& rig, const Sightings& sightings, const Posture& posture) {
  loads_.assign(rig.GetBoneCount(), {});
  for (int marker = 0; marker < rig.GetMarkerCount(); ++marker) {
    if (!sightings[marker]) continue;
    const Eigen::Vector3d place = ToEigen(posture.markers[marker]);
    const Eigen::Vector3d error = ToEigen(*sightings[marker] - posture.markers[marker]);
    Load& load = loads_[rig.GetMarkers()[marker].bone];
    load.count += 1;
    load.places += place;
    load.products += place * place.transpose();
    load.errors += error;
    load.moments += place.cross(error);
  }
  // Children come after their parents, so going backwards each load is complete before it is
  // passed on. The sums are taken about the world's origin and not about a joint, which is why
  // they can simply be added.
  for (int bone = rig.GetBoneCount() - 1; bone > 0; --bone) {
    const Load& load = loads_[bone];
    Load& parent = loads_[rig.GetParent(bone)];
    parent.count += load.count;
    parent.places += load.places;
    parent.products += load.products;
    parent.errors += load.errors;
    parent.moments += load.moments;
  }
}

// A joint moves each marker of its limb at a right angle to the lever between the two. A pair of
// joints meets in the markers of the lower one, by the products of both levers.
void PostureSolver::SetEquations(const Rig& rig, const Posture& posture) {
  // A row ends with its diagonal, and so within the last block.
  const auto set = [&](int first, int first_above, const Eigen::Matrix3d& block) {
    for (int row = 0; row < 3; ++row) {
      const Unknown& unknown = unknowns_[first + row];
      const int depth = unknowns_[first_above].depth;
      // A block on the diagonal gives its rows 1, 2 and 3 entries, the lower triangle; any other
      // block gives all three. Together the blocks assign every entry of normal_, so it needs no
      // clearing, but AddPull has to come afterwards.
      for (int column = 0; column < std::min(3, unknown.depth - depth + 1); ++column) {
        normal_[unknown.row + depth + column] = block(row, column);
      }
    }
  };
  set(0, 0, loads_[0].count * Eigen::Matrix3d::Identity());
  Eigen::Vector3d::Map(step_.data()) = loads_[0].errors;

  for (int bone = 0; bone < rig.GetBoneCount(); ++bone) {
    const int first = first_unknown_[bone];
    if (first == kNoIndex) continue;
    const Load& load = loads_[bone];
    const Eigen::Vector3d joint = ToEigen(posture.bones[bone].position);
    // The sum of place - joint over the limb's markers, without visiting them again.
    const Eigen::Vector3d levers = load.places - load.count * joint;
    const Eigen::Matrix3d products = load.products - joint * load.places.transpose();
    for (int above = bone; above != kNoIndex; above = rig.GetParent(above)) {
      const Eigen::Vector3d other = ToEigen(posture.bones[above].position);
      // The sum of (place - joint) * (place - other)^T. For one marker at (1, 0, 0) and both
      // joints at the origin it is diag(1, 0, 0), and the block becomes diag(0, 1, 1): turning
      // about x doesn't move that marker.
      const Eigen::Matrix3d both = products - levers * other.transpose();
      set(first, first_unknown_[above],
          both.trace() * Eigen::Matrix3d::Identity() - both.transpose());
    }
    Eigen::Matrix3d shift;
    shift << 0, -levers.z(), levers.y(), levers.z(), 0, -levers.x(), -levers.y(), levers.x(), 0;
    set(first, 0, shift);
    // The sum of (place - joint) x error, moved from the origin to the joint.
    Eigen::Vector3d::Map(&step_[first]) = load.moments - joint.cross(load.errors);
  }
}

void PostureSolver::AddPull(const Rig& rig, const Posture& posture, const JointPull& pull) {
  const int first = first_unknown_[pull.bone];
  if (first == kNoIndex) return;
  // The turn is found in the parent's frame, but the unknowns turn about the world's axes. A
  // joint's rotation in its parent's frame doesn't change when the joints above it turn, so only
  // its own diagonal entries are touched.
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
    // The damping keeps the pivot above zero where the markers leave an axis open, as with the
    // single marker in SetEquations.
    const double inverse_pivot = 1 / (row[unknowns_[i].depth] + damping);
    for (int before = unknowns_[i].parent; before != kNoIndex; before = unknowns_[before].parent) {
      const int depth = unknowns_[before].depth;
      const double factor = row[depth] * inverse_pivot;
      double* const other = &normal_[unknowns_[before].row];
      // An ancestor's path is the beginning of this one, so equal depths mean equal unknowns in
      // both rows. Going up from the nearest ancestor, the entries read here haven't been replaced
      // by factors yet.
      for (int d = 0; d <= depth; ++d) other[d] -= factor * row[d];
      step_[before] -= factor * step_[i];
      row[depth] = factor;
    }
    step_[i] *= inverse_pivot;
  }
  // Back from the root outwards, as each unknown needs the final values of those before it.
  // Without damping, rows {4} and {2, 2} with right-hand sides 6 and 4 give a factor of 1, then 1
  // for the first unknown and 2 - 1 * 1 = 1 for the second.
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
    // The parents' rotations must still be those for which the equations were set up, so the
    // posture is updated only after the loop.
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
  // If only bones 2 and 5 of the chain 2, 3, 4, 5 were seen, 5 leads to 3. The climb ends below
  // the root even when none of the root's markers was seen.
  while (rig.GetParent(bone) > 0 && rig.CountSeen(rig.GetParent(bone), sightings) == 0) {
    bone = rig.GetParent(bone);
  }
  return bone;
}

void PlaceBone(const Rig& rig, const Sightings& sightings, int bone, Posture& posture) {
  const PointPairs pairs = rig.GetPairs(bone, sightings);
  if (pairs.empty()) return;
  // One or two points leave a turn open, so the position is then fitted with the rotation that the
  // bone has now.
  const bool is_rigid = pairs.size() >= 3;
  const RigidPose fit =
      is_rigid ? FitRigid(pairs) : FitPosition(pairs, posture.bones[bone].rotation);
  if (bone == 0) return posture.SetRoot(rig, fit);

  // Of the hidden bones above it, the first that carries markers turns: an upper arm swings, a
  // collar bone hardly does.
  const int known = FindKnownJoint(rig, sightings, bone);
  int loose = known;
  // Later finds replace earlier ones, so the one nearest to the root wins. When none carries
  // markers, the known one turns.
  for (int above = bone; above != known;) {
    above = rig.GetParent(above);
    if (!rig.GetMarkersOf(above).empty()) loose = above;
  }
  if (loose != bone) {
    const RigidPose present = posture.bones[loose];
    // A single pair, the joint as the loose bone carries it and where the fit wants it. Turning
    // can only point the one towards the other; a difference in distance remains.
    const PointPair joint{present.ToLocal(posture.bones[bone].position), fit.position};
    posture.SetWorldRotation(rig, loose, FitRotation({&joint, 1}, present).rotation);
  }
  posture.SetWorldRotation(
      rig, bone, is_rigid ? fit.rotation : FitRotation(pairs, posture.bones[bone]).rotation);
}

void ShareTwists(const Rig& rig, Posture& posture) {
  for (int bone = 1; bone + 1 < rig.GetBoneCount(); ++bone) {
    const int child = bone + 1;
    // With the same limb end, the bone's limb holds nothing but itself and the child's limb, so no
    // other branch would be twisted along.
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
    // Twists of 170 and 30 degrees add up to 200, which wraps to -160, so each gets -80. The shift
    // is -80 - 170 = -250 degrees, and the lower one ends at 30 + 250 = 280, which is -80 again.
    const float twist = std::remainder(upper_twist + lower_twist, 2 * std::numbers::pi_v<float>);
    const CQuaternion shift = QuaternionFromAxis(axis, twist / 2 - upper_twist);
    upper = QuaternionProduct(shift, upper);
    // The opposite shift cancels the upper one, so the child keeps its rotation in the world. Its
    // joint lies on the axis and stays in place.
    lower = QuaternionProduct(lower, shift.Conjugate());
  }
  posture.Update(rig);
}
