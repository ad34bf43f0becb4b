#pragma once

#include <array>
#include <optional>
#include <vector>

#include "workstation/calibration-modules/wand-engine/camera_hierarchy.h"
#include "workstation/calibration-modules/wand-engine/wand_random.h"

// First lenses and poses, from which the search begins.

// Gives each camera the nominal lens of its model. The option counts for the models whose lens the
// solver can try out; where it isn't above 0 the chosen one stands in.
void SetInitialIntrinsics(const WandCameras& cameras, int option, int chosen_option,
                          const CWandCalibrationSettings& settings);

// One end of the wand as a camera sees it in its own frame, and where it is in the world.
struct WandPointPair {
  Core::Vector in_camera;
  Core::Vector in_world;
};

// The pose that lays a triangle of a camera's points onto the same triangle in the world.
struct CWandPoseTrial {
  // False for points in one line.
  bool Solve(const std::array<WandPointPair, 3>& triangle);

  WandPose pose;
  bool rejected = false;
};

// The mean pose of many random triangles, without those that lie far from the rest. Empty with
// fewer than three points, or when they all lie in one line.
std::optional<WandPose> EstimatePoseFromTriangles(const std::vector<WandPointPair>& points,
                                                  WandRandom& random,
                                                  std::vector<CWandPoseTrial>& trials);

// The pose that lays all a camera's points nearest to the same points in the world, but for those
// that are far off. Empty with fewer than three.
std::optional<WandPose> FitPose(std::vector<WandPointPair> points);

// Both want the samples' single-camera points in each camera's own frame, and leave a camera as it
// is that shares too few of them with its parent.
void EstimateRelativePose(const CWandCameraRecord& parent, CWandCameraRecord& child);
void BuildInitialPoses(const WandCameras& cameras, const WandHierarchy& hierarchy);

// Where the camera would stand by the triangulated markers of its selected samples alone. Its
// single-camera points are in its own frame afterwards.
std::optional<WandPose> EstimatePoseFromMarkers(CWandCameraRecord& camera,
                                                const CWandCalibrationSettings& settings,
                                                WandRandom& random,
                                                std::vector<CWandPoseTrial>& trials);
