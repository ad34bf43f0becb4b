/*
 * Gives the cameras nominal lenses and estimates their first poses from pairs of points, each seen
 * in a camera's own frame and known in the world. Along the hierarchy the known points come from
 * the parent's pose, and one rigid fit over all of them places the child. For a camera with
 * triangulated markers the known points are those markers, and the pose is the mean of many random
 * triangles after the stray ones are rejected. Either way, too few points give no pose.
 */
#include "workstation/calibration-modules/wand-engine/initial_estimate.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <utility>

#include "camera-library/core/frames/camera_traits.h"
#include "camera-library/core/math/matrix.h"
#include "camera-library/core/math/quaternion.h"
#include "camera-library/devices/camera.h"

namespace {

constexpr int kPoseTrials = 500;
constexpr int kRejectionRounds = 3;
constexpr size_t kMostPosePoints = 2 * 150;  // both ends of so many groups

// Coefficients that a lens doesn't name stay as they are.
struct NominalLens {
  double focal;  // pixels
  std::optional<double> k1 = {}, k2 = {}, k3 = {};
};

NominalLens LensOfLaterModels(int option) {
  if (option == CWandCalibrationSettings::kWideLens) return {605, 0.09, 0.05, -0.209};
  if (option == CWandCalibrationSettings::kNarrowLens) return {960};
  if (option == CWandCalibrationSettings::kVeryWideLens) return {373, 0.3, 0.3};
  return {740};
}

NominalLens LensOfEarlierModels(int option) {
  if (option == CWandCalibrationSettings::kWideLens) return {600};
  if (option == CWandCalibrationSettings::kNarrowLens) return {960};
  return {770};
}

NominalLens LensOrStandard(int option, const Vistrel::CameraTraits::Lens& standard) {
  // The 0 is a value like the others and overwrites the camera's k3; a lens that leaves it out
  // keeps what the camera has.
  if (option == CWandCalibrationSettings::kLongLens) return {1054, 0.128, -0.158, 0};
  if (option == CWandCalibrationSettings::kVeryWideLens) return {405};
  return {standard.fx, standard.k1, standard.k2, standard.k3};
}

void FitLens(const NominalLens& nominal, WandLens& lens) {
  lens.fx = lens.fy = nominal.focal;
  lens.k1 = nominal.k1.value_or(lens.k1);
  lens.k2 = nominal.k2.value_or(lens.k2);
  lens.k3 = nominal.k3.value_or(lens.k3);
}

Core::Vector VectorAt(const Marker& point) { return {point.x, point.y, point.z}; }

// Draws three different indices below count, by drawing again on a repeat. With a count under 3 it
// would never end.
std::array<int, 3> DrawTriangle(int count, WandRandom& random) {
  std::array<int, 3> corners{random.Below(count), random.Below(count), random.Below(count)};
  while (corners[1] == corners[0]) corners[1] = random.Below(count);
  while (corners[2] == corners[0] || corners[2] == corners[1]) corners[2] = random.Below(count);
  return corners;
}

std::array<double, 3> CoordinatesOf(const CWandPoseTrial& trial) {
  return {trial.pose.position.X(), trial.pose.position.Y(), trial.pose.position.Z()};
}

// Rejects those that lie far from the mean on any axis, unless that would leave none.
void RejectFarTrials(std::vector<CWandPoseTrial>& trials) {
  std::vector<CWandPoseTrial*> left;
  for (CWandPoseTrial& trial : trials) {
    if (!trial.rejected) left.push_back(&trial);
  }
  // The list is fixed before the axes are gone through, so a trial rejected on x still counts in
  // the means of y and z, and the order of the axes doesn't matter.
  const auto count = static_cast<double>(left.size());
  for (int axis = 0; axis < 3; ++axis) {
    double mean = 0, squares = 0;
    for (const CWandPoseTrial* trial : left) mean += CoordinatesOf(*trial)[axis] / count;
    const auto square = [&](const CWandPoseTrial* trial) {
      const double offset = CoordinatesOf(*trial)[axis] - mean;
      return offset * offset;
    };
    for (const CWandPoseTrial* trial : left) squares += square(trial);
    // Rejects what is further from the mean than the square root of 2 times the standard
    // deviation. For 0, 0, 0 and 10 the mean is 2.5 and squares is 75; the last one gives 56.25 *
    // 3 = 168.75, more than 150, and goes, while the others give 18.75 and stay. One or two trials
    // are never rejected.
    for (CWandPoseTrial* trial : left) trial->rejected |= square(trial) * (count - 1) > 2 * squares;
  }
  // At least one trial has to be left, because MeanPoseOfTrials divides by their number.
  if (std::ranges::all_of(left, &CWandPoseTrial::rejected)) {
    for (CWandPoseTrial* trial : left) trial->rejected = false;
  }
}

WandPose MeanPoseOfTrials(const std::vector<CWandPoseTrial>& trials) {
  WandPose mean;
  Core::Quaternion sum;
  std::optional<Core::Quaternion> first;
  int count = 0;
  for (const CWandPoseTrial& trial : trials) {
    if (trial.rejected) continue;
    const auto q = Core::Quaternion::FromOrienationMatrix(trial.pose.rotation.data());
    // The first trial that is kept sets the sign to which the later quaternions are turned.
    if (!first) first = q;
    // A quaternion and its negative are the same rotation, but would cancel out.
    const double sign =
        q.x * first->x + q.y * first->y + q.z * first->z + q.w * first->w < 0 ? -1 : 1;
    sum = {sum.x + sign * q.x, sum.y + sign * q.y, sum.z + sign * q.z, sum.w + sign * q.w};
    mean.position += trial.pose.position;
    ++count;
  }
  mean.position /= count;
  sum.ToOrientationMatrix(mean.rotation.data());
  return mean;
}

}  // namespace

void SetInitialIntrinsics(const WandCameras& cameras, int option, int chosen_option,
                          const CWandCalibrationSettings& settings) {
  // A stored lens is kept only while no option is being tried; an option above 0 goes on to the
  // loop below.
  if (option <= 0 && settings.lensOption == CWandCalibrationSettings::kStoredLens) return;
  for (const auto& camera : cameras) {
    using enum Vistrel::CameraTraits::WandLenses;
    const Vistrel::CameraTraits& traits = Vistrel::TraitsOf(camera->camera.Revision());
    // Earlier models go by the setting alone; the option that is tried out doesn't reach them.
    if (traits.wand_lenses == kEarlier)
      FitLens(LensOfEarlierModels(settings.lensOption), camera->lens);
    // The lenses of later models are for images of 640 pixels. An Ethernet camera has its own.
    if (traits.wand_lenses == kLater && traits.is_ethernet && traits.lens) {
      const auto& [fx, fy, k1, k2, k3] = *traits.lens;
      FitLens({fx, k1, k2, k3}, camera->lens);
    } else if (traits.wand_lenses == kLater) {
      FitLens(LensOfLaterModels(option > 0 ? option : chosen_option), camera->lens);
    }
    // Comes last, so that a camera with a wand lens of its own ends up with this one whatever was
    // fitted above.
    if (traits.wand_lens) {
      FitLens(LensOrStandard(settings.lensOption, *traits.wand_lens), camera->lens);
    }
  }
}

bool CWandPoseTrial::Solve(const std::array<WandPointPair, 3>& triangle) {
  const auto& [a, b, c] = triangle;
  Core::Matrix world_from_camera;
  world_from_camera.CombineOrthogonalMatricies(a.in_camera, b.in_camera, c.in_camera, a.in_world,
                                               b.in_world, c.in_world);
  for (int i = 0; i < 9; ++i) pose.rotation[i] = world_from_camera[i];
  Core::Vector turned;
  pose.position = {};
  for (const WandPointPair& corner : triangle) {
    turned += corner.in_camera;
    pose.position += corner.in_world;
  }
  turned *= world_from_camera;
  // The position is the sum of the world points less the turned sum of the camera's points,
  // divided by 3, which lays the two centroids on each other. With no turn and sums of 6 and 3 on
  // x, the camera stands at x = 1.
  pose.position -= turned;
  pose.position /= 3;
  return IsFinite(pose.position);
}

std::optional<WandPose> EstimatePoseFromTriangles(const std::vector<WandPointPair>& points,
                                                  WandRandom& random,
                                                  std::vector<CWandPoseTrial>& trials) {
  trials.clear();
  // Only the first 300 points can be drawn, so those that the caller puts first decide the pose
  // when there are more.
  const auto count = static_cast<int>(std::min(points.size(), kMostPosePoints));
  if (count < 3) return {};
  for (int i = 0; i < kPoseTrials; ++i) {
    const auto [a, b, c] = DrawTriangle(count, random);
    CWandPoseTrial trial;
    if (trial.Solve({points[a], points[b], points[c]})) trials.push_back(trial);
  }
  if (trials.empty()) return {};
  // Each round takes its mean and spread from the trials still left, so that strays hidden by
  // worse ones are found in a later round. The trials stay with the caller, with their rejected
  // flags.
  for (int round = 0; round < kRejectionRounds; ++round) RejectFarTrials(trials);
  return MeanPoseOfTrials(trials);
}

// From a distance a wand's depth is decimetres off, and triangles would turn the camera anywhere.
// All points together don't.
std::optional<WandPose> FitPose(std::vector<WandPointPair> points) {
  constexpr int kRounds = 3;
  constexpr double kFarOff = 2.5;  // times the median
  std::optional<WandPose> pose;
  // Each round fits the points that the last one left. When fewer than three remain, or a fit
  // isn't finite, the pose of the round before stands; it is empty only if the first round already
  // fails.
  for (int round = 0; round < kRounds && points.size() >= 3; ++round) {
    Eigen::Matrix3Xd in_camera(3, points.size()), in_world = in_camera;
    for (size_t i = 0; i < points.size(); ++i) {
      const auto& [own, known] = points[i];
      in_camera.col(i) << own.X(), own.Y(), own.Z();
      in_world.col(i) << known.X(), known.Y(), known.Z();
    }
    // Least squares over all pairs; false keeps the scale at 1, since both sides are in the same
    // unit and a pose can't hold a scale.
    const Eigen::Matrix4d fit = Eigen::umeyama(in_camera, in_world, false);
    if (!fit.allFinite()) break;
    pose.emplace().position = {fit(0, 3), fit(1, 3), fit(2, 3)};
    // The rotation is stored row by row: entry 5 is row 1, column 2.
    for (int i = 0; i < 9; ++i) pose->rotation[i] = fit(i / 3, i % 3);

    const WandCameraModel camera{{}, *pose};
    std::vector<double> distances;
    for (const auto& [own, known] : points) {
      distances.push_back(camera.CameraToWorld(own).Distance(known));
    }
    const auto middle = distances.begin() + std::ssize(distances) / 2;
    std::ranges::nth_element(distances, middle);
    // With a median of 0.04 m, points more than 0.1 m off are dropped. The limit is worked out
    // once, before the erasing. Over half of the points always stay, as those up to the median are
    // within it, even when it is 0.
    std::erase_if(points, [&, limit = kFarOff * *middle](const WandPointPair& point) {
      return camera.CameraToWorld(point.in_camera).Distance(point.in_world) > limit;
    });
  }
  return pose;
}

// Pairs the samples of both cameras by index, so entry i of each has to be of the same group, and
// the parent's pose has to be settled first.
void EstimateRelativePose(const CWandCameraRecord& parent, CWandCameraRecord& child) {
  constexpr size_t kMostGroups = 300;
  std::vector<size_t> groups;
  for (size_t group = 0; group < parent.samples.size(); ++group) {
    const CWandSample &known = parent.samples[group], &own = child.samples[group];
    if (known.found && known.singlePoseValid && own.found && own.singlePoseValid) {
      groups.push_back(group);
    }
  }
  std::vector<WandPointPair> points;
  // Spreads the choice over the whole recording and takes at most 300 groups: 299 are all used,
  // 301 give a step of 2 and 151 groups, 900 a step of 4 and 225.
  for (size_t i = 0; i < groups.size(); i += 1 + groups.size() / kMostGroups) {
    for (const int end : {kEndA, kEndB}) {
      points.push_back(
          {VectorAt(child.samples[groups[i]].singleCamera[end]),
           parent.CameraToWorld(VectorAt(parent.samples[groups[i]].singleCamera[end]))});
    }
  }
  child.pose = FitPose(std::move(points)).value_or(child.pose);
}

// A child is placed by its parent's pose, so the links have to name a camera as a child before
// they name it as a parent.
void BuildInitialPoses(const WandCameras& cameras, const WandHierarchy& hierarchy) {
  for (const auto& [parent, child] : hierarchy.links) {
    EstimateRelativePose(*cameras[parent], *cameras[child]);
  }
}

std::optional<WandPose> EstimatePoseFromMarkers(CWandCameraRecord& camera,
                                                const CWandCalibrationSettings& settings,
                                                WandRandom& random,
                                                std::vector<CWandPoseTrial>& trials) {
  // ComputeSamplePoses places its points by the camera's pose. With a default pose in its place
  // they stay in the camera's own frame, as the triangles need them; the real pose is put back
  // right after.
  const WandPose pose = std::exchange(camera.pose, {});
  camera.ComputeSamplePoses(settings);
  camera.pose = pose;
  std::vector<WandPointPair> points;
  for (const SelectedWandSample& sample : camera.selected) {
    // Markers are set only in measured samples; the others would pair the camera's points with
    // defaults.
    if (!sample.IsMeasured() || !sample.singlePoseValid) continue;
    for (const int end : {kEndA, kEndB}) {
      points.push_back({VectorAt(sample.singleCamera[end]), sample.markers[end]});
    }
  }
  return EstimatePoseFromTriangles(points, random, trials);
}
