#pragma once

#include <Eigen/Core>
#include <span>
#include <vector>

#include "workstation/tracking/solvers/rig.h"

// Draws a bone's rotation in its parent's frame towards another one.
struct JointPull {
  int bone = 0;
  CQuaternion rotation;
  float weight = 0;  // square metres of marker error that a square radian counts for
};

// Moves the root and turns the joints until the squared marker errors and the pulls are least, by
// the method of Levenberg and Marquardt. Bones keep their lengths, and a limb of which no marker
// was seen only goes along. It keeps its memory from one call to the next.
class PostureSolver {
 public:
  // Begins at the posture that it is given, which must be updated and near enough: see PlaceBone.
  void Solve(const Rig& rig, const Sightings& sightings, std::span<const JointPull> pulls,
             int iterations, Posture& posture);

 private:
  // Three for the root's position, then three for each joint, turning about the world's axes. An
  // unknown meets only those on its path from the root and those behind it, so it keeps just its
  // path's part of the normal matrix; eliminating from the tips inwards adds nothing to that.
  struct Unknown {
    int parent = kNoIndex;  // the one before it on its path
    int depth = 0;          // how many those are
    size_t row = 0;         // where its depth + 1 entries begin, the diagonal last
  };
  // What the markers of a limb ask of a joint, wherever it lies: sums over their places and errors.
  struct Load {
    double count = 0;
    Eigen::Vector3d places = Eigen::Vector3d::Zero();
    Eigen::Matrix3d products = Eigen::Matrix3d::Zero();  // of each place with itself
    Eigen::Vector3d errors = Eigen::Vector3d::Zero();
    Eigen::Vector3d moments = Eigen::Vector3d::Zero();  // places x errors
  };

  void ListUnknowns(const Rig& rig, const Sightings& sightings);
  int AddUnknowns(int parent);
  void WeighLimbs(const Rig& rig, const Sightings& sightings, const Posture& posture);
  void SetEquations(const Rig& rig, const Posture& posture);
  void AddPull(const Rig& rig, const Posture& posture, const JointPull& pull);
  void ComputeStep(double damping);
  // Returns the step's largest part.
  double ApplyStep(const Rig& rig, Posture& posture) const;

  std::vector<Unknown> unknowns_;
  std::vector<int> first_unknown_;  // by bone; kNoIndex for one that only goes along
  std::vector<double> normal_;      // the unknowns' rows
  std::vector<double> step_;        // by unknown: the right-hand side, then the solution
  std::vector<Load> loads_;         // by bone: of its limb
  std::vector<CQuaternion> rotations_before_;
};

// Of the bones between this one and the nearest above it of which a marker was seen, the one that
// is nearest to the root; the bone itself when there are none. That one's joint is known.
int FindKnownJoint(const Rig& rig, const Sightings& sightings, int bone);

// Brings a bone close to its markers from wherever it is, when the bones above it stand on theirs
// already. Does nothing when none of its markers was seen.
void PlaceBone(const Rig& rig, const Sightings& sightings, int bone, Posture& posture);

// Markers don't tell how a twist is shared between a bone that has none and the next one. Left to
// itself it would wander with every stride until a forearm is wrung like a towel. This gives each
// of the two half of it, and moves no marker and no joint.
void ShareTwists(const Rig& rig, Posture& posture);
