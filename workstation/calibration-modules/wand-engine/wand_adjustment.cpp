#include "workstation/calibration-modules/wand-engine/wand_adjustment.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <tuple>
#include <utility>

#include "workstation/calibration-engine/metric/bundle_equations.h"
#include "workstation/calibration-engine/metric/moved_camera.h"
#include "workstation/calibration-engine/metric/point_error.h"
#include "workstation/calibration-modules/wand-engine/camera_search.h"

namespace {

// A camera's parameters: a turn about its own axes, its position, its lens.
enum CameraParameter { kTurn = 0, kPlace = 3, kFx = 6, kFy, kCx, kCy, kK1, kK2, kK3, kCameraSize };
constexpr int kWandSize = 6;  // both ends

using Rotation = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;
using Equations = BundleEquations<kCameraSize, kWandSize>;
using WandEnds = std::array<Eigen::Vector3d, 2>;

struct Solution {
  std::vector<WandCameraModel> cameras;
  std::vector<WandEnds> wands;
};

// What one camera saw of one wand.
struct View {
  int camera;
  SelectedWandSample* sample;
};

// How far an image point is from where it should be, in pixels.
struct PointError {
  Eigen::Vector2d error;
  Eigen::Matrix<double, 2, kCameraSize> by_camera;
  Eigen::Matrix<double, 2, 3> by_point;
};

std::array<bool, kCameraSize> VariedParameters(WandState state,
                                               const CWandCalibrationSettings& settings) {
  // By the search's parameters, whose turn has four numbers.
  constexpr std::array<int, CWandCameraPose::kParameterCount> kSameHere{
      kTurn, kTurn + 1, kTurn + 2, kTurn + 2, kPlace, kPlace + 1, kPlace + 2,
      kFx,   kFy,       kK1,       kK2,       kCx,    kCy,        kK3};
  std::array<bool, kCameraSize> varied{};
  for (const int parameter : BuildParameterList(state, settings)) {
    varied[kSameHere[parameter]] = true;
  }
  return varied;
}

WandCameraModel MovedCamera(WandCameraModel camera, const Equations::CameraStep& step,
                            bool single_focal) {
  Eigen::Map<Rotation> rotation(camera.pose.rotation.data());
  const Eigen::Vector3d turn = step.segment<3>(kTurn);
  const double angle = turn.norm();
  if (angle > 0) rotation = (rotation * Eigen::AngleAxisd(angle, turn / angle)).eval();
  camera.pose.position += {step[kPlace], step[kPlace + 1], step[kPlace + 2]};
  WandLens& lens = camera.lens;
  lens.fx += step[kFx];
  lens.fy = single_focal ? lens.fx : lens.fy + step[kFy];
  lens.cx += step[kCx];
  lens.cy += step[kCy];
  lens.k1 += step[kK1];
  lens.k2 += step[kK2];
  lens.k3 += step[kK3];
  return camera;
}

class Adjustment {
 public:
  Adjustment(const WandCameras& cameras, const std::vector<CWandMarker>& markers,
             const CWandCalibrationSettings& settings, WandState state)
      : varied_(VariedParameters(state, settings)),
        single_focal_(settings.singleFocal == 1),
        is_rough_(state <= WandState::kRefineInitialSolution),
        with_length_(settings.wandConstraint >=
                     (is_rough_ ? CWandCalibrationSettings::kConstraintInitialFit
                                : CWandCalibrationSettings::kConstraintAlways)),
        wand_length_(settings.wandLength) {
    for (const auto& camera : cameras) {
      nominal_.push_back(camera->initialLens);
      solution_.cameras.push_back(*camera);
      units_.push_back((camera->lens.fx + camera->lens.fy) / 2);
    }
    for (const CWandMarker& marker : markers) {
      WandEnds& ends = solution_.wands.emplace_back();
      for (const int end : {kEndA, kEndB}) {
        const Core::Vector& point = marker.positions[end];
        ends[end] = {point.X(), point.Y(), point.Z()};
      }
      std::vector<View>& views = views_.emplace_back();
      for (int i = 0; i < std::ssize(cameras); ++i) {
        SelectedWandSample& sample = cameras[i]->selected[marker.group];
        if (sample.IsMeasured()) views.push_back({i, &sample});
      }
    }
  }

  const Solution& GetSolution() const { return solution_; }

  // By the median, so that it is that of the ordinary image points.
  double MeasureNoise() const {
    std::vector<double> errors;
    ForEachPoint([&](size_t wand, const View& view, int end) {
      errors.push_back(ErrorOf(solution_, wand, view, end).norm());
    });
    if (errors.empty()) return kLeastNoise;
    // The more is varied, the closer it comes to whatever errors there are.
    const auto numbers = 2 * static_cast<double>(errors.size());
    const auto varied = static_cast<double>(std::ranges::count(varied_, true) * units_.size() +
                                            (kWandSize - with_length_) * views_.size());
    const double freedom = std::max(numbers - varied, 0.1 * numbers);
    return std::max(DeviationOfLengths(errors) * std::sqrt(numbers / freedom), kLeastNoise);
  }

  // Those with an end that is so far off.
  std::vector<View> FindViewsBeyond(double limit) const {
    std::vector<View> views;
    ForEachPoint([&](size_t wand, const View& view, int end) {
      if (ErrorOf(solution_, wand, view, end).norm() <= limit) return;
      if (views.empty() || views.back().sample != view.sample) views.push_back(view);
    });
    return views;
  }

  // From now on only the wands are moved, to where the other cameras see them.
  void HoldCameras(int ignored) {
    varied_.fill(false);
    ignored_ = ignored;
  }

  // One that was touched while the wand was waved.
  std::optional<int> FindMovedCamera(double noise) const {
    for (int i = 0; i < std::ssize(solution_.cameras); ++i) {
      const auto [places, seen] = GetSightings(i, 0);
      if (WasMovedMeanwhile(places, seen, units_[i], noise)) return i;
    }
    return {};
  }

  // How far the ignored one sees the wands beside where they are, in focal lengths; 0 when it
  // wasn't moved.
  double MeasureMoveOfIgnored(double noise) const {
    const auto [places, seen] = GetSightings(ignored_, 2);
    return MeasureLastMove(places, seen, units_[ignored_], noise);
  }

  // How far points of the volume may be off; metres.
  double ExpectPointError(double noise) const {
    constexpr double kReach = 1;           // metres: as low and high as somebody gets
    constexpr double kNearestReach = 0.5;  // of the distance to cameras that are near
    Eigen::Matrix3Xd waved(3, 2 * solution_.wands.size());
    for (size_t w = 0; w < solution_.wands.size(); ++w) {
      for (const int end : {kEndA, kEndB}) waved.col(2 * w + end) = solution_.wands[w][end];
    }
    double distances = 0;
    int views = 0;
    ForEachPoint([&](size_t wand, const View& view, int end) {
      distances += (solution_.wands[wand][end] - PlaceOf(solution_.cameras[view.camera])).norm();
      ++views;
    });
    std::vector<VolumePoint> points =
        SpreadOverVolume(waved, std::min(kReach, kNearestReach * distances / views));
    for (auto& [place, sights] : points) {
      for (int i = 0; i < std::ssize(solution_.cameras); ++i) {
        const auto seen = See(solution_.cameras[i], place);
        if (!seen) continue;
        const PointError sight = Derive(solution_.cameras[i], *seen, place);
        sights.push_back({i, sight.by_point, sight.by_camera});
      }
    }
    return ::ExpectPointError(Linearize(solution_), noise, points, !with_length_);
  }

  // From this idea of the noise to that which is left.
  double Descend(double noise, const ThreadInfo& thread) {
    constexpr int kMostRounds = 6, kMostSteps = 50;
    constexpr double kSettled = 0.95;  // of the noise before
    for (int round = 0; round < kMostRounds; ++round) {
      noise_ = noise;
      solution_ =
          DescendInSteps(solution_, *this, kMostSteps, [&] { return thread.StopRequested(); });
      noise = MeasureNoise();
      if (!(noise < kSettled * noise_)) break;
    }
    return noise;
  }

  // The motion that takes the wands to where most of these cameras see them. Only those count that
  // are known there.
  Eigen::Isometry3d FindWayInto(const std::vector<WandCameraModel>& world,
                                const std::vector<int>& known) const {
    constexpr int kMostSteps = 20;
    constexpr double kSettled = 1e-6;            // metres and radians
    using Motion = Eigen::Matrix<double, 6, 1>;  // a turn about the origin, then a shift
    struct Sight {
      Eigen::Vector2d error;
      Eigen::Matrix<double, 2, 6> by_motion;
    };
    Eigen::Isometry3d way = FindWayOfMost(world, known);
    Motion step = Motion::Ones();
    for (int i = 0; i < kMostSteps && step.norm() > kSettled; ++i) {
      std::vector<Sight> sights;
      std::vector<double> errors;
      ForEachPoint([&](size_t wand, const View& view, int end) {
        if (!std::ranges::binary_search(known, view.camera)) return;
        const Eigen::Vector3d place = way * solution_.wands[wand][end];
        const PointError point = Derive(world[view.camera], view.sample->ends[end], place);
        Eigen::Matrix3d by_turn;
        by_turn << 0, place.z(), -place.y(), -place.z(), 0, place.x(), place.y(), -place.x(), 0;
        Eigen::Matrix<double, 2, 6> by_motion;
        by_motion << point.by_point * by_turn, point.by_point;
        sights.push_back({point.error, by_motion});
        errors.push_back(point.error.norm());
      });
      if (errors.empty()) break;
      const RobustWeight weight(std::max(DeviationOfLengths(errors), kLeastNoise));
      Eigen::Matrix<double, 6, 6> normal = Eigen::Matrix<double, 6, 6>::Zero();
      Motion slope = Motion::Zero();
      for (const auto& [error, by_motion] : sights) {
        const double share = weight.Of(error.squaredNorm());
        normal += share * by_motion.transpose() * by_motion;
        slope += share * by_motion.transpose() * error;
      }
      step = -normal.ldlt().solve(slope);
      const Eigen::Vector3d turn = step.head<3>();
      way = Eigen::Translation3d(step.tail<3>()) *
            Eigen::AngleAxisd(turn.norm(), turn.stableNormalized()) * way;
    }
    return way;
  }

  // How many of those cameras see the wands, moved that way, where they would see them from there.
  int CountStanding(const std::vector<WandCameraModel>& world, const std::vector<int>& known,
                    const Eigen::Isometry3d& way) const {
    // Radians; a truss sways, and cameras warm up. Two share the error of the one that was pushed.
    const double standing = known.size() > 2 ? 0.0013 : 0.00065;
    std::vector<std::vector<double>> errors(world.size());
    ForEachPoint([&](size_t wand, const View& view, int end) {
      const Eigen::Vector3d place = way * solution_.wands[wand][end];
      const WandCameraModel& camera = world[view.camera];
      errors[view.camera].push_back(ErrorOf(camera, view.sample->ends[end], place).norm() /
                                    camera.lens.fx);
    });
    return static_cast<int>(std::ranges::count_if(known, [&](int i) {
      return !errors[i].empty() && DeviationOfLengths(errors[i]) < standing;
    }));
  }

  double CostOf(const Solution& solution) const {
    const RobustWeight weight(noise_);
    double cost = 0;
    for (size_t i = 0; i < solution.cameras.size(); ++i) {
      cost += noise_ * noise_ * ExpectationsOf(solution.cameras[i].lens, i).squaredNorm();
    }
    for (const auto& [a, b] : solution.wands) {
      cost += LengthWeight() * std::pow((a - b).norm() - wand_length_, 2);
    }
    ForEachPoint([&](size_t wand, const View& view, int end) {
      cost += weight.Cost(ErrorOf(solution, wand, view, end).squaredNorm());
    });
    return cost;
  }

  Equations Linearize(const Solution& solution) const {
    const RobustWeight weight(noise_);
    Equations equations(solution.cameras.size(), solution.wands.size());
    for (int i = 0; i < std::ssize(solution.cameras); ++i) {
      equations.AddToCamera<kExpectations>(
          i, noise_ * noise_, ExpectationsOf(solution.cameras[i].lens, i), ExpectationsByCamera(i));
    }
    for (size_t w = 0; w < solution.wands.size(); ++w) {
      const auto& [a, b] = solution.wands[w];
      Eigen::Matrix<double, 1, kWandSize> length_by_ends;
      length_by_ends << (a - b).normalized().transpose(), (b - a).normalized().transpose();
      equations.AddToGroup<1>(w, LengthWeight(),
                              Eigen::Matrix<double, 1, 1>((a - b).norm() - wand_length_),
                              length_by_ends);
    }
    ForEachPoint([&](size_t wand, const View& view, int end) {
      const PointError point =
          Derive(solution.cameras[view.camera], view.sample->ends[end], solution.wands[wand][end]);
      Eigen::Matrix<double, 2, kWandSize> by_ends = Eigen::Matrix<double, 2, kWandSize>::Zero();
      by_ends.middleCols<3>(3 * end) = point.by_point;
      equations.Add<2>(view.camera, wand, weight.Of(point.error.squaredNorm()), point.error,
                       point.by_camera, by_ends);
    });
    return equations;
  }

  Solution Moved(Solution solution, const Equations::Steps& steps) const {
    for (size_t i = 0; i < solution.cameras.size(); ++i) {
      solution.cameras[i] = MovedCamera(solution.cameras[i], steps.cameras[i], single_focal_);
    }
    for (size_t w = 0; w < solution.wands.size(); ++w) {
      solution.wands[w][kEndA] += steps.groups[w].head<3>();
      solution.wands[w][kEndB] += steps.groups[w].tail<3>();
    }
    return solution;
  }

 private:
  static constexpr double kLeastNoise = 0.01;  // pixels; without any, all errors would be far off

  // By how much a wand's length may differ from one instant to the next; metres.
  static constexpr double kLengthDeviation = 0.0002;

  // Of a lens that the samples tell little of, because the wand was waved at one height or only in
  // the middle: equal focal lengths, the image's centre and the usual distortion.
  static constexpr int kExpectations = 5;
  static constexpr double kRadialSpread = 0.05;

  Eigen::Matrix<double, kExpectations, 1> ExpectationsOf(const WandLens& lens, size_t i) const {
    const WandLens& nominal = nominal_[i];
    const double size = nominal.imageWidth + nominal.imageHeight;
    Eigen::Matrix<double, kExpectations, 1> expectations;
    expectations << (lens.fx - lens.fy) / (LensSpread::kAspect * units_[i]),
        (lens.cx - nominal.imageWidth / 2) / (LensSpread::kCentre * size),
        (lens.cy - nominal.imageHeight / 2) / (LensSpread::kCentre * size),
        (lens.k1 - nominal.k1) / kRadialSpread, (lens.k2 - nominal.k2) / kRadialSpread;
    return expectations;
  }

  Eigen::Matrix<double, kExpectations, kCameraSize> ExpectationsByCamera(size_t i) const {
    const double size = nominal_[i].imageWidth + nominal_[i].imageHeight;
    Eigen::Matrix<double, kExpectations, kCameraSize> by_camera =
        Eigen::Matrix<double, kExpectations, kCameraSize>::Zero();
    if (!single_focal_) {
      by_camera(0, kFx) = 1 / (LensSpread::kAspect * units_[i]);
      by_camera(0, kFy) = -by_camera(0, kFx);
    }
    by_camera(1, kCx) = by_camera(2, kCy) = 1 / (LensSpread::kCentre * size);
    by_camera(3, kK1) = by_camera(4, kK2) = 1 / kRadialSpread;
    for (int parameter = 0; parameter < kCameraSize; ++parameter) {
      if (!varied_[parameter]) by_camera.col(parameter).setZero();
    }
    return by_camera;
  }

  // In the order of time.
  struct Sightings {
    Eigen::Matrix3Xd places;  // of the wands' ends, in the camera's space
    Eigen::Matrix2Xd seen;    // in focal lengths
  };

  // Of the wands that so many other cameras see, too.
  Sightings GetSightings(int i, size_t others) const {
    const WandCameraModel& camera = solution_.cameras[i];
    const WandLens& lens = camera.lens;
    const Eigen::Map<const Rotation> rotation(camera.pose.rotation.data());
    std::multimap<int32_t, std::pair<Eigen::Vector3d, Eigen::Vector2d>> by_time;
    for (size_t w = 0; w < views_.size(); ++w) {
      const auto view = std::ranges::find(views_[w], i, &View::camera);
      if (view == views_[w].end() || views_[w].size() <= others) continue;
      for (const int end : {kEndA, kEndB}) {
        const WandPixel ideal = camera.CorrectLens(view->sample->ends[end]);
        by_time.insert({view->sample->groupIndex,
                        {rotation.transpose() * (PlaceOf(camera) - solution_.wands[w][end]),
                         {(ideal.x - lens.cx) / lens.fx, (ideal.y - lens.cy) / lens.fy}}});
      }
    }
    Sightings sightings{Eigen::Matrix3Xd(3, by_time.size()), Eigen::Matrix2Xd(2, by_time.size())};
    for (int j = 0; const auto& [time, sighting] : by_time) {
      sightings.places.col(j) = sighting.first;
      sightings.seen.col(j++) = sighting.second;
    }
    return sightings;
  }

  template <typename Action>
  void ForEachPoint(Action action) const {
    for (size_t w = 0; w < views_.size(); ++w) {
      for (const View& view : views_[w]) {
        if (view.camera == ignored_) continue;
        for (const int end : {kEndA, kEndB}) action(w, view, end);
      }
    }
  }

  Eigen::Vector2d ErrorOf(const Solution& solution, size_t wand, const View& view, int end) const {
    return ErrorOf(solution.cameras[view.camera], view.sample->ends[end],
                   solution.wands[wand][end]);
  }

  // In pixels of the image, where the noise doesn't depend on the lens. In all others a longer lens
  // would seem to explain it better.
  static Eigen::Vector2d ErrorOf(const WandCameraModel& camera, const WandPixel& seen,
                                 const Eigen::Vector3d& point) {
    const WandPixel corrected = camera.CorrectLens(seen);
    const WandPixel expected = camera.Project({point.x(), point.y(), point.z()});
    const WandLens& lens = camera.lens;
    return CorrectionByObserved(lens, seen).inverse() *
           Eigen::Vector2d((corrected.x - expected.x) / lens.fx,
                           (corrected.y - expected.y) / lens.fy);
  }

  // How the corrected image point, in focal lengths, changes with the observed one in pixels.
  static Eigen::Matrix2d CorrectionByObserved(const WandLens& lens, const WandPixel& seen) {
    const double x = (seen.x - lens.cx) / lens.fx, y = (seen.y - lens.cy) / lens.fy,
                 r2 = x * x + y * y;
    const double growth = 1 + r2 * (lens.k1 + r2 * (lens.k2 + r2 * lens.k3));
    const double slope = 2 * (lens.k1 + r2 * (2 * lens.k2 + r2 * 3 * lens.k3));
    Eigen::Matrix2d by_observed;
    by_observed << (growth + x * x * slope) / lens.fx, x * y * slope / lens.fy,
        x * y * slope / lens.fx, (growth + y * y * slope) / lens.fy;
    return by_observed;
  }

  // Where the camera sees a point of the volume. Empty outside the image.
  static std::optional<WandPixel> See(const WandCameraModel& camera, const Eigen::Vector3d& point) {
    constexpr int kSteps = 10;
    constexpr double kFound = 0.1;  // pixels
    const WandLens& lens = camera.lens;
    const Eigen::Map<const Rotation> rotation(camera.pose.rotation.data());
    if (!((point - PlaceOf(camera)).dot(rotation.col(2)) < 0)) return {};
    WandPixel seen{lens.cx, lens.cy};
    Eigen::Vector2d error;
    for (int step = 0; step < kSteps; ++step) {
      error = ErrorOf(camera, seen, point);
      seen = {seen.x - error.x(), seen.y - error.y()};
    }
    const bool is_in_image = seen.x > 0 && seen.x < lens.imageWidth && seen.y > 0 &&
                             seen.y < lens.imageHeight && error.norm() < kFound;
    return is_in_image ? std::optional(seen) : std::nullopt;
  }

  static Eigen::Vector3d PlaceOf(const WandCameraModel& camera) {
    const Core::Vector& place = camera.pose.position;
    return {place.X(), place.Y(), place.Z()};
  }

  static Eigen::Isometry3d FrameOf(const WandCameraModel& camera) {
    const Eigen::Map<const Rotation> rotation(camera.pose.rotation.data());
    return Eigen::Translation3d(PlaceOf(camera)) * Eigen::Quaterniond(rotation);
  }

  // That of the camera which takes most others along to where they were, too. Among few, a pushed
  // one would else keep a part of its say.
  Eigen::Isometry3d FindWayOfMost(const std::vector<WandCameraModel>& world,
                                  const std::vector<int>& known) const {
    Eigen::Isometry3d best = Eigen::Isometry3d::Identity();
    double least = std::numeric_limits<double>::max();
    for (const int candidate : known) {
      const Eigen::Isometry3d way =
          FrameOf(world[candidate]) * FrameOf(solution_.cameras[candidate]).inverse();
      std::vector<double> distances;
      for (const int i : known) {
        distances.push_back((way * PlaceOf(solution_.cameras[i]) - PlaceOf(world[i])).norm());
      }
      const auto middle = distances.begin() + std::ssize(distances) / 2;
      std::ranges::nth_element(distances, middle);
      if (*middle < least) std::tie(least, best) = std::tie(*middle, way);
    }
    return best;
  }

  PointError Derive(const WandCameraModel& camera, const WandPixel& seen,
                    const Eigen::Vector3d& point) const {
    const WandLens& lens = camera.lens;
    const Eigen::Map<const Rotation> rotation(camera.pose.rotation.data());
    const Eigen::Vector3d local = rotation.transpose() * (point - PlaceOf(camera));
    const double a = local.x() / local.z(), b = local.y() / local.z();
    Eigen::Matrix<double, 2, 3> by_local;
    by_local << 1, 0, -a, 0, 1, -b;
    by_local *= -1 / local.z();

    PointError result;
    result.error = ErrorOf(camera, seen, point);
    // Where it is expected: the noise of what was seen mustn't speak for any lens.
    const WandPixel expected{seen.x - result.error.x(), seen.y - result.error.y()};
    const Eigen::Vector2d along((expected.x - lens.cx) / lens.fx, (expected.y - lens.cy) / lens.fy);
    const double r2 = along.squaredNorm();
    const Eigen::Matrix2d by_observed = CorrectionByObserved(lens, expected);
    result.by_point = by_local * rotation.transpose();
    Eigen::Matrix3d cross;
    cross << 0, -local.z(), local.y(), local.z(), 0, -local.x(), -local.y(), local.x(), 0;
    result.by_camera.middleCols<3>(kTurn) = by_local * cross;
    result.by_camera.middleCols<3>(kPlace) = -result.by_point;
    result.by_camera.col(kFx) = by_observed.col(0) * -along.x();
    result.by_camera.col(kFy) = by_observed.col(1) * -along.y();
    if (single_focal_) result.by_camera.col(kFx) += result.by_camera.col(kFy);
    result.by_camera.middleCols<2>(kCx) = -by_observed;
    result.by_camera.col(kK1) = along * r2;
    result.by_camera.col(kK2) = along * r2 * r2;
    result.by_camera.col(kK3) = along * r2 * r2 * r2;
    for (int i = 0; i < kCameraSize; ++i) {
      if (!varied_[i]) result.by_camera.col(i).setZero();
    }
    const Eigen::Matrix2d observed_by_corrected = by_observed.inverse();
    result.by_point = (observed_by_corrected * result.by_point).eval();
    result.by_camera = (observed_by_corrected * result.by_camera).eval();
    return result;
  }

  double LengthWeight() const {
    // While points are many pixels off, wands that had to keep their length would bar the way.
    constexpr double kRoughNoise = 0.1;
    const double noise = is_rough_ ? kRoughNoise : noise_;
    return with_length_ ? std::pow(noise / kLengthDeviation, 2) : 0;
  }

  std::array<bool, kCameraSize> varied_;
  const bool single_focal_;
  const bool is_rough_;  // far from the solution, and only the poses are varied
  const bool with_length_;
  const double wand_length_;              // metres
  std::vector<double> units_;             // of each camera, pixels in a focal length
  std::vector<WandLens> nominal_;         // of each camera
  std::vector<std::vector<View>> views_;  // of each wand
  Solution solution_;
  double noise_ = 0;  // pixels
  int ignored_ = -1;  // the camera whose views don't count
};

constexpr double kFarOff = 6;     // times the noise
constexpr double kMostNoise = 1;  // pixels; what is worse isn't one wand, but its reflections

// Whether half of some camera's views are far off. Those are no accidents.
bool IsAnyCameraInDoubt(const WandCameras& cameras, const std::vector<View>& far_off) {
  for (int i = 0; i < std::ssize(cameras); ++i) {
    const auto measured =
        std::ranges::count_if(cameras[i]->selected, &SelectedWandSample::IsMeasured);
    if (2 * std::ranges::count(far_off, i, &View::camera) > measured) return true;
  }
  return false;
}

}  // namespace

WandAdjustment AdjustTogether(const WandCameras& cameras, const std::vector<CWandMarker>& markers,
                              const CWandCalibrationSettings& settings, WandState state,
                              const ThreadInfo& thread) {
  Adjustment adjustment(cameras, markers, settings, state);
  const double before = adjustment.MeasureNoise();
  WandAdjustment result{.noise = adjustment.Descend(before, thread)};
  if (!thread.StopRequested() && result.noise <= kMostNoise) {
    result.moved_camera = adjustment.FindMovedCamera(result.noise);
  }
  const std::vector<View> far_off = adjustment.FindViewsBeyond(kFarOff * result.noise);
  const std::vector<WandCameraModel>& found = adjustment.GetSolution().cameras;
  result.succeeded = !thread.StopRequested() && !result.moved_camera && result.noise <= before &&
                     std::ranges::all_of(found, &WandCameraModel::IsUsable) &&
                     !IsAnyCameraInDoubt(cameras, far_off);
  if (!result.succeeded) return result;
  result.point_error = adjustment.ExpectPointError(result.noise);
  for (const View& view : far_off) result.far_off.push_back(view.sample);
  for (size_t i = 0; i < cameras.size(); ++i) cameras[i]->SetModel(found[i]);
  return result;
}

std::optional<int> FindCameraMovedAtLast(const WandCameras& cameras,
                                         const std::vector<CWandMarker>& markers,
                                         const CWandCalibrationSettings& settings, double noise,
                                         const ThreadInfo& thread) {
  if (noise > kMostNoise) return {};
  // Where a single one is left beside the camera that was moved, those two don't.
  const double agreeing = std::max(0.5, 3 * noise);  // pixels
  std::optional<int> moved;
  double farthest = 0;
  for (int i = 0; i < std::ssize(cameras); ++i) {
    Adjustment adjustment(cameras, markers, settings, WandState::kGlobalInitial);
    adjustment.HoldCameras(i);
    const double noise_of_others = adjustment.Descend(adjustment.MeasureNoise(), thread);
    if (thread.StopRequested()) return {};
    const double move = noise_of_others < agreeing ? adjustment.MeasureMoveOfIgnored(noise) : 0;
    if (move <= farthest) continue;
    farthest = move;
    moved = i;
  }
  return moved;
}

bool ReturnToWorld(const std::vector<WandCameraModel>& world, const WandCameras& cameras,
                   const std::vector<CWandMarker>& markers,
                   const CWandCalibrationSettings& settings) {
  std::vector<int> known;
  for (int i = 0; i < std::ssize(cameras); ++i) {
    if (cameras[i]->isCalibrated) known.push_back(i);
  }
  const Adjustment adjustment(cameras, markers, settings, WandState::kGlobalInitial);
  const Eigen::Isometry3d way = adjustment.FindWayInto(world, known);
  if (!way.matrix().allFinite()) return false;
  for (const auto& camera : cameras) {
    Core::Vector& position = camera->pose.position;
    const Eigen::Vector3d place = way * Eigen::Vector3d(position.X(), position.Y(), position.Z());
    position = {place.x(), place.y(), place.z()};
    Eigen::Map<Rotation> rotation(camera->pose.rotation.data());
    rotation = (way.linear() * rotation).eval();
  }
  return 2 * adjustment.CountStanding(world, known, way) > std::ssize(known);
}

std::vector<SelectedWandSample*> AdjustPoses(const WandCameras& cameras,
                                             const std::vector<CWandMarker>& markers,
                                             const CWandCalibrationSettings& settings,
                                             const ThreadInfo& thread) {
  Adjustment adjustment(cameras, markers, settings, WandState::kInitialPosition);
  const double before = adjustment.MeasureNoise();
  const double after = adjustment.Descend(before, thread);
  const std::vector<WandCameraModel>& found = adjustment.GetSolution().cameras;
  if (!(after < before) || !std::ranges::all_of(found, &WandCameraModel::IsUsable)) return {};
  for (size_t i = 0; i < cameras.size(); ++i) cameras[i]->SetModel(found[i]);
  const std::vector<View> far_off = adjustment.FindViewsBeyond(kFarOff * after);
  std::vector<SelectedWandSample*> samples;
  if (IsAnyCameraInDoubt(cameras, far_off)) return samples;
  for (const View& view : far_off) samples.push_back(view.sample);
  return samples;
}
