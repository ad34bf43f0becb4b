/*
 * Refines cameras, lenses and sample positions together until the pixel errors hardly shrink. Each
 * round of AdjustMetric locates the samples anew with a SampleLocator, turns the sightings that
 * agree into observations and minimises the cost that Adjustment defines for them. The noise left
 * over sets the limit for what agrees in the next round. See, Normalize and Derive describe one
 * and the same projection, so a change to one needs its counterpart in the others. Afterwards
 * WasMoved and FindMovedSince judge sightings against the cameras and the noise of the result.
 */
#include "workstation/calibration-engine/metric/metric_adjustment.h"

#include <Eigen/Geometry>
#include <cmath>
#include <optional>

#include "workstation/calibration-engine/metric/bundle_equations.h"
#include "workstation/calibration-engine/metric/moved_camera.h"
#include "workstation/calibration-engine/metric/point_error.h"

namespace {

// A turn about the camera's own axes, its position, its lens.
enum CameraParameter {
  // These are column offsets into a camera's step and derivatives: turn 0 to 2, place 3 to 5,
  // focal lengths 6 and 7, centre 8 and 9, then k1, k2, p1, p2 at 10 to 13, which makes 14. Code
  // that takes whole segments relies on this order.
  kTurn = 0,
  kPlace = 3,
  kFx = 6,
  kFy,
  kCx,
  kCy,
  kDistortion,
  kCameraSize = kDistortion + 4
};
using Equations = BundleEquations<kCameraSize, 3>;

constexpr double kFirstLimit = 10;  // pixels

// How far off an image point may be that still fits.
double LimitFor(double noise) {
  constexpr double kFarOff = 6;  // times the noise
  // A noise of 0.5 pixels gives a limit of 3; from about 1.67 pixels on, the cap of 10 holds.
  return std::min(kFirstLimit, kFarOff * noise);
}

struct Solution {
  std::vector<AdjustedCamera> cameras;
  Eigen::Matrix3Xd points;
};

struct Observation {
  int camera;
  // A column of Solution::points, not the number of the sample; MetricAdjustment::samples
  // translates between the two.
  int point;
  Eigen::Vector2d pixel;
};

// Where most of the lines of sight to one sample meet.
class SampleLocator {
 public:
  // Keeps references to both vectors and computes the directions just once, so the cameras must
  // neither change nor go away while the locator is in use.
  SampleLocator(const std::vector<AdjustedCamera>& cameras,
                const std::vector<CameraSightings>& sightings)
      : cameras_(cameras), sightings_(sightings) {
    for (size_t i = 0; i < cameras.size(); ++i) {
      const Eigen::Matrix2Xd ideal = cameras[i].Normalize(sightings[i].pixels);
      // The transposed rotation takes the rays into the world. They point away from what is seen,
      // since that has a negative z in the camera, but Intersect uses the lines without regard to
      // their sense.
      directions_.push_back(
          (cameras[i].rotation.transpose() * ideal.colwise().homogeneous()).colwise().normalized());
    }
  }

  struct Place {
    Eigen::Vector3d point;
    std::vector<int> cameras;  // that see it there
  };

  // Empty unless three cameras agree within the limit, in pixels.
  std::optional<Place> Locate(int sample, double limit) const {
    return LocateBy(GetSeers(sample), 3, sample, limit);
  }

  // By the other cameras, of which two must agree.
  std::optional<Place> LocateWithout(int camera, int sample, double limit) const {
    std::vector<int> others = GetSeers(sample);
    // Its own sighting must not pull the place towards itself, or a moved camera would partly hide
    // its move.
    std::erase(others, camera);
    return LocateBy(others, 2, sample, limit);
  }

 private:
  std::vector<int> GetSeers(int sample) const {
    std::vector<int> seers;
    for (int i = 0; i < std::ssize(cameras_); ++i) {
      if (sightings_[i].seen[sample]) seers.push_back(i);
    }
    return seers;
  }

  std::optional<Place> LocateBy(const std::vector<int>& seers, size_t fewest, int sample,
                                double limit) const {
    // Tries each pair of lines and keeps the place that most cameras confirm, so a wrong sighting
    // spoils just the pairs it is part of. Five cameras make at most 10 pairs. With fewer than two
    // seers no pair is tried, and the empty list of cameras leads to an empty result.
    Place best;
    for (size_t a = 0; a < seers.size(); ++a) {
      for (size_t b = a + 1; b < seers.size(); ++b) {
        Place place = PlaceAt(Intersect(sample, {seers[a], seers[b]}), sample, seers, limit);
        if (place.cameras.size() > best.cameras.size()) best = std::move(place);
        if (best.cameras.size() == seers.size()) break;
      }
      if (best.cameras.size() == seers.size()) break;
    }
    if (best.cameras.size() < fewest) return {};
    // Two lines alone give a shaky place, so it is computed again from all cameras that agreed. If
    // that loses some of them, the place found by the pair stays.
    Place refined = PlaceAt(Intersect(sample, best.cameras), sample, seers, limit);
    return refined.cameras.size() >= best.cameras.size() ? refined : best;
  }

  Eigen::Vector3d Intersect(int sample, const std::vector<int>& cameras) const {
    Eigen::Matrix3d normal = Eigen::Matrix3d::Zero();
    Eigen::Vector3d right = Eigen::Vector3d::Zero();
    for (const int i : cameras) {
      const Eigen::Vector3d along = directions_[i].col(sample);
      // Removes the part of a vector that runs along the line, so the sums form the normal
      // equations for the point with the least squared distance to all lines. They have no unique
      // solution if the lines are parallel.
      const Eigen::Matrix3d across = Eigen::Matrix3d::Identity() - along * along.transpose();
      normal += across;
      right += across * cameras_[i].centre;
    }
    return normal.inverse() * right;
  }

  Place PlaceAt(const Eigen::Vector3d& point, int sample, const std::vector<int>& seers,
                double limit) const {
    Place place{point, {}};
    for (const int i : seers) {
      const double error = (cameras_[i].See(point) - sightings_[i].pixels.col(sample)).norm();
      // A NaN error fails this comparison too, so a place that could not be computed gets no
      // camera.
      if (error <= limit) place.cameras.push_back(i);
    }
    return place;
  }

  const std::vector<AdjustedCamera>& cameras_;
  const std::vector<CameraSightings>& sightings_;
  std::vector<Eigen::Matrix3Xd> directions_;  // of each camera, by sample
};

// The cost of a solution and its linear form. CostOf and Linearize must add up the same terms with
// the same weights, and Moved must apply a step just as Derive differentiates by it. The sightings
// and terms are referenced and have to outlive it.
class Adjustment {
 public:
  Adjustment(const std::vector<CameraSightings>& sightings, const LensTerms& terms,
             std::vector<Observation> observations, double noise)
      : sightings_(sightings),
        terms_(terms),
        observations_(std::move(observations)),
        noise_(noise) {}

  double CostOf(const Solution& solution) const {
    const RobustWeight weight(noise_);
    double cost = 0;
    for (size_t i = 0; i < solution.cameras.size(); ++i) {
      // The expectations come in units of their spread; the squared noise turns them into squared
      // pixels. At a noise of 0.5, a value one spread off adds 0.25.
      cost += noise_ * noise_ * ExpectationsOf(solution.cameras[i], i).squaredNorm();
    }
    for (const auto& [camera, point, pixel] : observations_) {
      cost += weight.Cost(
          (solution.cameras[camera].See(solution.points.col(point)) - pixel).squaredNorm());
    }
    return cost;
  }

  Equations Linearize(const Solution& solution) const {
    const RobustWeight weight(noise_);
    Equations equations(solution.cameras.size(), solution.points.cols());
    for (int i = 0; i < std::ssize(solution.cameras); ++i) {
      equations.AddToCamera<kExpectations>(
          i, noise_ * noise_, ExpectationsOf(solution.cameras[i], i), ExpectationsByCamera(i));
    }
    for (const auto& [camera, point, pixel] : observations_) {
      Eigen::Matrix<double, 2, kCameraSize> by_camera;
      Eigen::Matrix<double, 2, 3> by_point;
      // Seen minus measured would flip the sign: the derivatives are those of the predicted pixel,
      // so the error has to be prediction minus measurement, as in ExpectationsOf.
      const Eigen::Vector2d error =
          Derive(solution.cameras[camera], solution.points.col(point), by_camera, by_point) - pixel;
      equations.Add<2>(camera, point, weight.Of(error.squaredNorm()), error, by_camera, by_point);
    }
    return equations;
  }

  // How far points of the volume may be off, as a share of the distance from which the cameras look
  // at it.
  double ExpectPointError(const Solution& solution) const {
    constexpr double kReach = 0.3;  // of that distance: as low and high as somebody gets
    double distance = 0;
    for (const auto& [camera, point, pixel] : observations_) {
      // Adds up to the mean over all observations. AdjustMetric doesn't get here without a point,
      // so the distance has something to average.
      distance += (solution.points.col(point) - solution.cameras[camera].centre).norm() /
                  static_cast<double>(observations_.size());
    }
    std::vector<VolumePoint> points = SpreadOverVolume(solution.points, kReach * distance);
    for (auto& [place, sights] : points) {
      for (int i = 0; i < std::ssize(solution.cameras); ++i) {
        // A camera adds to the accuracy at a place only if the place would show up in its image.
        if (!IsInSight(solution.cameras[i], place, sightings_[i].image_centre)) continue;
        Eigen::Matrix<double, 2, kCameraSize> by_camera;
        Eigen::Matrix<double, 2, 3> by_place;
        Derive(solution.cameras[i], place, by_camera, by_place);
        sights.push_back({i, by_place, by_camera});
      }
    }
    // The colons are needed because the member of the same name hides the free function. Dividing
    // by the distance makes the result independent of the unknown scale.
    return ::ExpectPointError(Linearize(solution), noise_, points, true) / distance;
  }

  Solution Moved(Solution solution, const Equations::Steps& steps) const {
    for (size_t i = 0; i < solution.cameras.size(); ++i) {
      const Equations::CameraStep& step = steps.cameras[i];
      AdjustedCamera& camera = solution.cameras[i];
      const Eigen::Vector3d turn = step.segment<3>(kTurn);
      if (turn.norm() > 0) {
        // Multiplied from the left, the turn is about the camera's own axes and leaves its centre
        // in place, which is what by_turn in Derive assumes. A zero turn has no axis and is
        // skipped.
        camera.rotation = Eigen::AngleAxisd(turn.norm(), turn.normalized()) * camera.rotation;
      }
      camera.centre += step.segment<3>(kPlace);
      const Eigen::Vector2d aside = step.segment<2>(kCx);
      if (terms_.centre) {
        camera.lens.principal_point += aside;
      } else {
        // The step is in pixels and the offset in focal lengths: 20 pixels at a focal length of
        // 1000 add 0.02. This has to come before the focal lengths change, since Derive converts
        // with the old ones.
        camera.offset += aside.cwiseQuotient(camera.lens.focal_length);
      }
      camera.lens.focal_length += step.segment<2>(kFx);
      camera.lens.distortion.head<4>() += step.segment<4>(kDistortion);
    }
    for (size_t j = 0; j < steps.groups.size(); ++j) {
      solution.points.col(static_cast<int>(j)) += steps.groups[j];
    }
    return solution;
  }

 private:
  static constexpr int kExpectations = 7;

  // Seven residuals that hold the lens near a plain one where the sightings say little: equal
  // focal lengths, a principal point in the middle of the image and no distortion. Lengths are
  // measured against the sum of the centre's coordinates, 1500 for a centre at (960, 540), so they
  // don't depend on the resolution.
  Eigen::Matrix<double, kExpectations, 1> ExpectationsOf(const AdjustedCamera& camera,
                                                         size_t i) const {
    const Eigen::Vector2d& middle = sightings_[i].image_centre;
    const LensModel& lens = camera.lens;
    Eigen::Matrix<double, kExpectations, 1> expectations;
    expectations << (lens.focal_length.x() - lens.focal_length.y()) /
                        (LensSpread::kAspect * middle.sum()),
        (camera.GetPrincipalPoint() - middle) / (LensSpread::kCentre * middle.sum()),
        lens.distortion.head<2>() / LensSpread::kRadial,
        lens.distortion.segment<2>(2) / LensSpread::kTangential;
    return expectations;
  }

  Eigen::Matrix<double, kExpectations, kCameraSize> ExpectationsByCamera(size_t i) const {
    const double size = sightings_[i].image_centre.sum();
    Eigen::Matrix<double, kExpectations, kCameraSize> by_camera =
        Eigen::Matrix<double, kExpectations, kCameraSize>::Zero();
    by_camera(0, kFx) = 1 / (LensSpread::kAspect * size);
    by_camera(0, kFy) = -by_camera(0, kFx);
    // At given focal lengths, one pixel of kCx or kCy shifts GetPrincipalPoint by one pixel,
    // whether Moved puts it into the principal point or the offset, so one entry serves both.
    by_camera(1, kCx) = by_camera(2, kCy) = 1 / (LensSpread::kCentre * size);
    for (int term = 0; term < 4; ++term) {
      // A term that isn't looked for keeps a zero column here, as it does in Derive.
      if (!terms_.distortion[term]) continue;
      by_camera(3 + term, kDistortion + term) =
          1 / (term < 2 ? LensSpread::kRadial : LensSpread::kTangential);
    }
    return by_camera;
  }

  static bool IsInSight(const AdjustedCamera& camera, const Eigen::Vector3d& place,
                        const Eigen::Vector2d& image_centre) {
    const Eigen::Vector3d local = camera.rotation * (place - camera.centre);
    // The range test below is the slope of r * (1 + k1 * r^2 + k2 * r^4), which must stay
    // positive. With k1 = -0.2 and k2 = 0 it reaches zero at r2 = 1.67, so a point farther out
    // would seem to lie nearer the middle again.
    const double r2 = (local.hnormalized() + camera.offset).squaredNorm();
    const Eigen::Vector4d& distortion = camera.lens.distortion.head<4>();
    // Beyond that the lens model turns back into the image.
    const bool is_in_range = 1 + r2 * (3 * distortion[0] + r2 * 5 * distortion[1]) > 0;
    const Eigen::Vector2d from_centre = camera.See(place) - image_centre;
    // Visible points have a negative z. The sign needs its own test because the division by z
    // projects points on the other side just as well. The image reaches as far as its centre on
    // either side, so a centre x of 960 means a width of 1920.
    return local.z() < 0 && is_in_range &&
           (from_centre.cwiseAbs().array() < image_centre.array()).all();
  }

  // Returns the pixel.
  Eigen::Vector2d Derive(const AdjustedCamera& camera, const Eigen::Vector3d& point,
                         Eigen::Matrix<double, 2, kCameraSize>& by_camera,
                         Eigen::Matrix<double, 2, 3>& by_point) const {
    // Follows the chain rule along the steps of See: from the camera's coordinates to the plane at
    // distance 1, through the distortion, then to pixels.
    const LensModel& lens = camera.lens;
    const double k1 = lens.distortion[0], k2 = lens.distortion[1], p1 = lens.distortion[2],
                 p2 = lens.distortion[3];
    const Eigen::Vector3d local = camera.rotation * (point - camera.centre);
    const Eigen::Vector2d ideal = local.hnormalized();
    const Eigen::Vector2d bent = ideal + camera.offset;
    const double x = bent.x(), y = bent.y(), r2 = bent.squaredNorm();
    const Eigen::DiagonalMatrix<double, 2> focal(lens.focal_length);

    Eigen::Matrix<double, 2, 3> by_local;
    // The derivative of x / z and y / z, with the common factor 1 / z applied in the next
    // statement.
    by_local << 1, 0, -ideal.x(), 0, 1, -ideal.y();
    by_local /= local.z();
    Eigen::Matrix2d by_ideal;
    // The tangential part; its two mixed derivatives are equal. The radial part is added below:
    // the factor itself on the diagonal, plus the change of the factor with r2 along the bent
    // direction.
    by_ideal << 2 * p1 * y + 6 * p2 * x, 2 * p1 * x + 2 * p2 * y, 2 * p1 * x + 2 * p2 * y,
        6 * p1 * y + 2 * p2 * x;
    by_ideal += (1 + r2 * (k1 + r2 * k2)) * Eigen::Matrix2d::Identity() +
                2 * (k1 + 2 * k2 * r2) * bent * bent.transpose();
    // From here on by_local leads from the camera's coordinates all the way to pixels, and the
    // turn, the place and the point share it.
    by_local = (focal * by_ideal * by_local).eval();
    by_point = by_local * camera.rotation;
    Eigen::Matrix3d by_turn;
    // A small turn t moves the local point by t x local; this is that cross product written as a
    // matrix acting on t.
    by_turn << 0, local.z(), -local.y(), -local.z(), 0, local.x(), local.y(), -local.x(), 0;
    const Eigen::Vector2d pixel = camera.See(point);
    by_camera.middleCols<3>(kTurn) = by_local * by_turn;
    // Only the difference of point and centre matters, so moving the camera acts like moving the
    // point the other way.
    by_camera.middleCols<3>(kPlace) = -by_point;
    // The distorted coordinates before scaling, which is how far the pixel shifts per unit of
    // focal length.
    by_camera.middleCols<2>(kFx) =
        (pixel - lens.principal_point).cwiseQuotient(lens.focal_length).asDiagonal();
    if (terms_.centre) {
      by_camera.middleCols<2>(kCx).setIdentity();
    } else {
      // The offset acts before the distortion, unlike the principal point. The inverse turns the
      // step's pixels into focal lengths, and the rest takes them through the distortion back to
      // pixels.
      by_camera.middleCols<2>(kCx) = focal * by_ideal * focal.inverse();
    }
    by_camera.middleCols<4>(kDistortion) << r2 * x, r2 * r2 * x, 2 * x * y, r2 + 2 * x * x,  //
        r2 * y, r2 * r2 * y, r2 + 2 * y * y, 2 * x * y;
    by_camera.middleCols<4>(kDistortion) = focal * by_camera.middleCols<4>(kDistortion).eval();
    // A zero column means that the sightings have no say about this term.
    for (int term = 0; term < 4; ++term) {
      if (!terms_.distortion[term]) by_camera.col(kDistortion + term).setZero();
    }
    return pixel;
  }

  const std::vector<CameraSightings>& sightings_;
  const LensTerms& terms_;
  const std::vector<Observation> observations_;
  const double noise_;  // pixels
};

}  // namespace

AdjustedCamera AdjustedCamera::From(const CalibratedCamera& camera) {
  const Eigen::Matrix3d& k = camera.k;
  AdjustedCamera adjusted{camera.r, camera.centre, {}};
  // Store writes the matrix with its sign reversed, so the focal lengths may arrive negative. The
  // principal point needs no such care, as its division cancels the sign.
  adjusted.lens.focal_length = {std::abs(k(0, 0)), std::abs(k(1, 1))};
  adjusted.lens.principal_point = k.col(2).hnormalized();
  // The fifth coefficient stays zero: See and Derive leave it out, whereas Normalize would apply
  // it.
  adjusted.lens.distortion.head<4>() = camera.lens.distortion.head<4>();
  return adjusted;
}

Eigen::Vector2d AdjustedCamera::GetPrincipalPoint() const {
  return lens.principal_point + offset.cwiseProduct(lens.focal_length);
}

void AdjustedCamera::CentreDistortionAt(const Eigen::Vector2d& pixel) {
  // Must be computed before the principal point is overwritten. With a principal point at 1000, a
  // pixel at 960 and a focal length of 2000 the offset becomes 0.02, and 960 + 0.02 * 2000 still
  // gives 1000.
  offset = (GetPrincipalPoint() - pixel).cwiseQuotient(lens.focal_length);
  lens.principal_point = pixel;
}

void AdjustedCamera::Store(CalibratedCamera& camera) const {
  // Points in front have a negative z, so the reversed sign gives them a positive third
  // coordinate. The matrix then gets the line of sight as its principal point, while the stored
  // lens keeps the centre of the distortion.
  camera.k = -lens.IntrinsicMatrix();
  camera.k.col(2) = -GetPrincipalPoint().homogeneous();
  camera.r = rotation;
  camera.centre = centre;
  camera.lens = lens;
  camera.has_lens = true;
}

RMatrix MetricAdjustment::MeasureErrors(int camera, const CameraSightings& seen) const {
  std::vector<double> errors;
  for (size_t j = 0; j < samples.size(); ++j) {
    // The trusted flags go by the number of the sample, the points by its position among the
    // located ones.
    if (!trusted[camera][samples[j]]) continue;
    const Eigen::Vector2d expected = cameras[camera].See(points.col(static_cast<int>(j)));
    errors.push_back((expected - seen.pixels.col(samples[j])).norm());
  }
  return Eigen::Map<const Eigen::RowVectorXd>(errors.data(), std::ssize(errors));
}

bool MetricAdjustment::WasMoved(int camera, const CameraSightings& seen) const {
  const AdjustedCamera& adjusted = cameras[camera];
  std::vector<int> located, of_camera;
  for (int j = 0; j < std::ssize(samples); ++j) {
    // Takes all that the camera saw, not just what it is trusted with: sightings after a touch may
    // no longer fit, and leaving them out would hide it. The order of the samples is kept, since
    // the first and last ones get compared.
    if (!seen.seen[samples[j]]) continue;
    located.push_back(j);
    of_camera.push_back(samples[j]);
  }
  const Eigen::Matrix3Xd located_points = points(Eigen::all, located);
  // The minus sign brings the places to positive z, the side on which the normalized sightings
  // lie.
  return WasMovedMeanwhile(-adjusted.rotation * (located_points.colwise() - adjusted.centre),
                           adjusted.Normalize(seen.pixels(Eigen::all, of_camera)),
                           adjusted.lens.focal_length.mean(), noise);
}

std::optional<int> MetricAdjustment::FindMovedSince(
    const std::vector<CameraSightings>& last) const {
  const SampleLocator locator(cameras, last);
  std::optional<int> moved;
  double farthest = 0;  // where few cameras see it, the others are led astray a little
  for (int i = 0; i < std::ssize(cameras); ++i) {
    const AdjustedCamera& camera = cameras[i];
    std::vector<Eigen::Vector3d> places;
    std::vector<int> seen;
    for (int j = 0; j < last[i].pixels.cols(); ++j) {
      if (!last[i].seen[j]) continue;
      const auto place = locator.LocateWithout(i, j, LimitFor(noise));
      if (!place) continue;
      places.emplace_back(-camera.rotation * (place->point - camera.centre));
      seen.push_back(j);
    }
    Eigen::Matrix3Xd expected(3, places.size());
    for (size_t j = 0; j < places.size(); ++j) expected.col(static_cast<int>(j)) = places[j];
    const double move =
        MeasureLastMove(expected, camera.Normalize(last[i].pixels(Eigen::all, seen)),
                        camera.lens.focal_length.mean(), noise);
    // The largest move wins. A camera without a noticeable move yields 0 and is never reported,
    // nor is one with too few places to tell.
    if (move <= farthest) continue;
    farthest = move;
    moved = i;
  }
  return moved;
}

Eigen::Vector2d AdjustedCamera::See(const Eigen::Vector3d& point) const {
  // The offset comes before the distortion, so the lens bends around its own centre and not around
  // the line of sight.
  const Eigen::Vector2d bent = (rotation * (point - centre)).hnormalized() + offset;
  const double x = bent.x(), y = bent.y(), r2 = bent.squaredNorm();
  const double p1 = lens.distortion[2], p2 = lens.distortion[3];
  const double radial = 1 + r2 * (lens.distortion[0] + r2 * lens.distortion[1]);
  const Eigen::Vector2d aside(2 * p1 * x * y + p2 * (r2 + 2 * x * x),
                              p1 * (r2 + 2 * y * y) + 2 * p2 * x * y);
  return (radial * bent + aside).cwiseProduct(lens.focal_length) + lens.principal_point;
}

Eigen::Matrix2Xd AdjustedCamera::Normalize(const Eigen::Matrix2Xd& pixels) const {
  if (pixels.cols() == 0) return pixels;  // an RMatrix without columns has no rows either
  // Undoes See in reverse order: the pixel scale and the distortion first, the offset last.
  return NormalizePixels(RMatrix(Eigen::MatrixXd(pixels)), lens).Values().colwise() - offset;
}

// Expects at least one camera, as many sightings as cameras in the same order, and the same number
// of samples for each, since the first one's count is used for all.
MetricAdjustment AdjustMetric(std::vector<AdjustedCamera> start,
                              const std::vector<CameraSightings>& sightings, const LensTerms& terms,
                              const CalibrationRun& run) {
  constexpr int kMostRounds = 8;
  constexpr int kMostSteps = 50;  // the way is long where lenses and heights are hard to tell apart
  constexpr double kLeastNoise = 0.01;
  constexpr double kSettled = 0.95;  // of the noise before
  MetricAdjustment result;
  result.cameras = std::move(start);
  for (size_t i = 0; i < sightings.size() && !terms.centre; ++i) {
    // A centre of (960, 540) becomes (959.5, 539.5), the middle if whole coordinates lie at the
    // centres of pixels. Later steps leave the principal point alone in this mode and change the
    // offset instead.
    result.cameras[i].CentreDistortionAt(sightings[i].image_centre - Eigen::Vector2d(0.5, 0.5));
  }
  double limit = kFirstLimit;
  result.noise = kFirstLimit;
  for (int round = 0; round < kMostRounds; ++round) {
    const SampleLocator locator(result.cameras, sightings);
    result.samples.clear();
    result.trusted.assign(sightings.size(), std::vector<bool>(sightings[0].seen.size()));
    std::vector<Observation> observations;
    std::vector<Eigen::Vector3d> points;
    std::vector<double> errors;
    for (int j = 0; j < sightings[0].pixels.cols(); ++j) {
      run.ThrowIfCancelled();
      const auto place = locator.Locate(j, limit);
      // Left out for this round only; better cameras may locate the sample in the next one.
      if (!place) continue;
      for (const int i : place->cameras) {
        const Eigen::Vector2d pixel = sightings[i].pixels.col(j);
        observations.push_back({i, static_cast<int>(points.size()), pixel});
        errors.push_back((result.cameras[i].See(place->point) - pixel).norm());
        result.trusted[i][j] = true;
      }
      points.push_back(place->point);
      result.samples.push_back(j);
    }
    if (points.empty()) return result;
    Solution solution{result.cameras, Eigen::Matrix3Xd(3, points.size())};
    for (size_t j = 0; j < points.size(); ++j) solution.points.col(static_cast<int>(j)) = points[j];
    // The lower bound keeps the scale of the robust weight above zero even if everything fits
    // perfectly.
    const double noise = std::max(DeviationOfLengths(errors), kLeastNoise);
    const Adjustment adjustment(sightings, terms, observations, noise);
    solution = DescendInSteps(solution, adjustment, kMostSteps, [&] {
      run.ThrowIfCancelled();
      return false;
    });
    errors.clear();
    for (const auto& [camera, point, pixel] : observations) {
      errors.push_back((solution.cameras[camera].See(solution.points.col(point)) - pixel).norm());
    }
    result.cameras = solution.cameras;
    result.points = solution.points;
    const double left = std::max(DeviationOfLengths(errors), kLeastNoise);
    // Compares with the round before, so it must precede the update of the noise. Going from 0.40
    // to 0.39 settles it, since 0.39 isn't below 0.38. The first two rounds never count, as the
    // limit is still coming down from its wide start, and the negation lets a NaN end the search.
    const bool has_settled = !(left < kSettled * result.noise) && round > 1;
    result.noise = left;
    limit = LimitFor(left);
    if (has_settled || round + 1 == kMostRounds) {
      result.point_error = adjustment.ExpectPointError(solution);
      break;
    }
  }
  return result;
}
