/*
 * Builds a projective reconstruction from two cameras and adds the others one at a time. The
 * pair's fundamental matrix gives the first two cameras, these locate points, and the points place
 * the next camera, after which everything so far is located again and adjusted. Inside, image
 * coordinates are divided by a unit per camera; they return to pixels for the adjustment, the
 * errors and the result. Several starting pairs are tried, and the one with the least median error
 * wins.
 */
#include "workstation/calibration-engine/projective/camera_by_camera.h"

#include <Eigen/Eigenvalues>
#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>

#include "workstation/calibration-engine/projective/measurement_matrix.h"
#include "workstation/calibration-engine/projective/projective_factorisation.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

using Camera = Eigen::Matrix<double, 3, 4>;

// The unit vector x that makes x'ax least. The solver sorts eigenvalues in ascending order, so it
// is the first column; its sign is arbitrary.
template <int kSize>
Eigen::Matrix<double, kSize, 1> SmallestDirection(const Eigen::Matrix<double, kSize, kSize>& a) {
  return Eigen::SelfAdjointEigenSolver<Eigen::Matrix<double, kSize, kSize>>(a).eigenvectors().col(
      0);
}

// A point of the world and where a camera sees it, in image coordinates of about the size of 1.
struct Sighting {
  Eigen::Vector4d point;
  Eigen::Vector2d image;
};

// The camera that sees the points there, by linear equations; at least six are needed.
Camera Resect(const std::vector<Sighting>& sightings) {
  constexpr int kRounds = 3;  // the first one weighs the points by their unknown depths
  Camera camera = Camera::Zero();
  for (int round = 0; round < kRounds; ++round) {
    Eigen::Matrix<double, 12, 12> normal = Eigen::Matrix<double, 12, 12>::Zero();
    for (const auto& [point, image] : sightings) {
      const double depth = round > 0 ? camera.row(2).dot(point) : 1;
      // Dividing by the depth from the round before turns the algebraic error into one in the
      // image. Depths near zero are replaced so that the division stays finite.
      const Eigen::Vector4d weighted = point / (std::abs(depth) > 1e-9 ? depth : 1e-9);
      Eigen::Matrix<double, 2, 12> rows = Eigen::Matrix<double, 2, 12>::Zero();
      for (int i = 0; i < 2; ++i) {
        // Each row states that the camera's row i times the point equals the image coordinate
        // times its third row, which holds for a camera of any scale.
        rows.block<1, 4>(i, 4 * i) = weighted.transpose();
        rows.block<1, 4>(i, 8) = -image[i] * weighted.transpose();
      }
      normal += rows.transpose() * rows;
    }
    const Eigen::Matrix<double, 12, 1> p = SmallestDirection<12>(normal);
    camera << p.segment<4>(0).transpose(), p.segment<4>(4).transpose(), p.segment<4>(8).transpose();
  }
  return camera;
}

// An empty entry in cameras_ or points_ is one that isn't placed yet. Run clears both, so one
// object serves several starts. GetResult reads every camera and may only follow a Run that
// returned a finite error.
class CameraByCamera {
 public:
  CameraByCamera(const RMatrix& measurements, const std::vector<Eigen::Vector2d>& image_scales,
                 const FillOptions& options, CalibrationRun& run)
      : measurements_(measurements),
        image_scales_(image_scales),
        options_(options),
        run_(run),
        used_(KnownEntries(measurements).Values().array() != 0),
        cameras_(used_.rows()),
        points_(used_.cols()) {
    // One unit for both axes keeps the proportions of the image: scales of 640 and 480 give 560.
    for (const Eigen::Vector2d& scale : image_scales) units_.push_back(scale.mean());
  }

  // Returns the mean error of what is used, in pixels; infinite when not all cameras are placed.
  double Run(int first, int second) {
    constexpr int kStepsBetween = 3, kLastSteps = 10;
    std::ranges::fill(cameras_, std::nullopt);
    std::ranges::fill(points_, std::nullopt);
    if (!Start(first, second)) return std::numeric_limits<double>::infinity();
    // Start has placed two. With four cameras this adjusts by 3 steps after the third and by 10
    // after the last.
    for (int placed = 2; placed < std::ssize(cameras_); ++placed) {
      run_.ThrowIfCancelled();
      if (!PlaceNext()) return std::numeric_limits<double>::infinity();
      // The new camera may be the second one to see some points, which can only now be located and
      // take part in the adjustment.
      LocatePoints();
      Adjust(placed + 1 < std::ssize(cameras_) ? kStepsBetween : kLastSteps);
    }
    return MedianError();
  }

  FilledBundle GetResult() const {
    FilledBundle result;
    std::vector<int> points;
    for (int j = 0; j < std::ssize(points_); ++j) {
      if (points_[j]) {
        points.push_back(j);
      } else {
        // Fewer than two cameras see these. The result still counts as complete, since all cameras
        // are placed.
        result.missing_points.push_back(j);
      }
    }
    result.reconstruction = Collect(AllIndices(static_cast<int>(cameras_.size())), points);
    result.complete = true;
    return result;
  }

 private:
  Eigen::Vector2d ImageOf(int camera, int point) const {
    return measurements_.Values().col(point).segment<2>(3 * camera) / units_[camera];
  }

  std::vector<int> PlacedCameras() const {
    std::vector<int> placed;
    for (int i = 0; i < std::ssize(cameras_); ++i) {
      if (cameras_[i]) placed.push_back(i);
    }
    return placed;
  }

  bool Start(int first, int second) {
    RMatrix pair = measurements_.Values().middleRows<3>(3 * first);
    pair.AppendRows(measurements_.Values().middleRows<3>(3 * second));
    for (int j = 0; j < pair.Cols(); ++j) {
      for (const auto& [camera, row] : {std::pair(first, 0), std::pair(second, 3)}) {
        // The mark of an unseen point must keep its value; scaled, it would pass for a coordinate.
        if (pair.At(row, j) == MATRIX_NAN) continue;
        pair.Values().col(j).segment<2>(row) /= units_[camera];
      }
    }
    const RMatrix f = EstimateFundamental(pair);
    if (f.IsEmpty()) return false;
    const Eigen::Matrix3d fundamental = f.Values();
    // The direction that the transposed fundamental matrix maps to zero, which is the epipole in
    // the first image.
    const Eigen::Vector3d epipole = SmallestDirection<3>(fundamental * fundamental.transpose());
    Eigen::Matrix3d cross;
    cross << 0, -epipole.z(), epipole.y(), epipole.z(), 0, -epipole.x(), -epipole.y(), epipole.x(),
        0;
    Camera a, b;
    // This pair agrees with the matrix if first' * F * second is 0 for matching points. The order
    // in which the rows were joined above therefore decides which camera gets the identity.
    a << cross * fundamental, epipole;
    b << Eigen::Matrix3d::Identity(), Eigen::Vector3d::Zero();
    cameras_[first] = a.normalized();
    cameras_[second] = b.normalized();
    LocatePoints();
    return true;
  }

  // By the cameras that see them; a point needs two.
  void LocatePoints() {
    // Starts afresh from the cameras and overwrites adjusted points too.
    const std::vector<int> placed = PlacedCameras();
    for (int j = 0; j < std::ssize(points_); ++j) {
      std::vector<int> seers;
      for (const int i : placed) {
        if (used_(i, j)) seers.push_back(i);
      }
      if (seers.size() < 2) {
        points_[j].reset();
        continue;
      }
      Eigen::Vector4d point;
      for (int round = 0; round < 3; ++round) {
        Eigen::Matrix4d normal = Eigen::Matrix4d::Zero();
        for (const int i : seers) {
          const Camera& camera = *cameras_[i];
          // The point has no value in the first round, so its depth may only be asked for from the
          // second one on.
          const double depth = round > 0 ? camera.row(2).dot(point) : 1;
          const Eigen::Vector2d image = ImageOf(i, j);
          for (int k = 0; k < 2; ++k) {
            const Eigen::RowVector4d row = (image[k] * camera.row(2) - camera.row(k)) /
                                           (std::abs(depth) > 1e-9 ? depth : 1e-9);
            normal += row.transpose() * row;
          }
        }
        point = SmallestDirection<4>(normal);
      }
      points_[j] = point;
    }
  }

  // Places the camera that sees most of the points so far.
  bool PlaceNext() {
    constexpr int kFewestPoints = 8;
    int next = -1;
    std::vector<Sighting> most;
    for (int i = 0; i < std::ssize(cameras_); ++i) {
      if (cameras_[i]) continue;
      std::vector<Sighting> sightings;
      for (int j = 0; j < std::ssize(points_); ++j) {
        if (points_[j] && used_(i, j)) sightings.push_back({*points_[j], ImageOf(i, j)});
      }
      // With equal counts the camera of lower index stays. If no camera sees any point, next
      // remains -1, and the check below returns before it is used as an index.
      if (sightings.size() <= most.size()) continue;
      most = std::move(sightings);
      next = i;
    }
    if (std::ssize(most) < kFewestPoints) return false;
    cameras_[next] = ResectRobustly(most, next);
    return true;
  }

  // The camera of the random six points that explains most of the others, fitted to those.
  Camera ResectRobustly(const std::vector<Sighting>& sightings, int index) {
    constexpr int kTrials = 60;
    constexpr size_t kMinimalSample = 6;
    const auto errors_of = [&](const Camera& camera) {
      std::vector<double> errors;
      for (const auto& [point, image] : sightings) {
        // Back in pixels, so that the medians can be compared with MedianError.
        errors.push_back(((camera * point).hnormalized() - image).norm() * units_[index]);
      }
      return errors;
    };
    // Takes a copy because nth_element reorders it, while the refit below needs the errors in the
    // order of the sightings.
    const auto median_of = [](std::vector<double> errors) {
      const auto middle = errors.begin() + std::ssize(errors) / 2;
      std::ranges::nth_element(errors, middle);
      return *middle;
    };
    // The fit to all sightings is the one to beat; it stays if no trial does better.
    Camera best = Resect(sightings);
    double least = median_of(errors_of(best));
    for (int trial = 0; trial < kTrials; ++trial) {
      std::vector<Sighting> sample;
      while (sample.size() < kMinimalSample + 2) {
        // Draws eight, and the same sighting may come up repeatedly. The random number has to lie
        // below 1, or the index would run past the end.
        sample.push_back(sightings[static_cast<size_t>(run_.random() * sightings.size())]);
      }
      const Camera camera = Resect(sample);
      const double median = median_of(errors_of(camera));
      // Written this way round, a median that isn't a number is rejected too.
      if (!(median < least)) continue;
      least = median;
      best = camera;
    }
    for (int round = 0; round < 3; ++round) {
      const std::vector<double> errors = errors_of(best);
      // With a median of 0.5 pixels, sightings up to 2 pixels off are kept. A refit counts only if
      // it lowers the median over all sightings, not just over the kept ones.
      const double limit = 4 * median_of(errors);
      std::vector<Sighting> good;
      for (size_t i = 0; i < errors.size(); ++i) {
        if (errors[i] <= limit) good.push_back(sightings[i]);
      }
      const Camera refit = Resect(good);
      const double median = median_of(errors_of(refit));
      if (!(median < least)) break;
      least = median;
      best = refit;
    }
    return best;
  }

  // Puts the listed cameras and points together in the order of the lists, which Adjust relies on
  // to write them back. All of them must have been placed.
  ProjectiveReconstruction Collect(const std::vector<int>& cameras,
                                   const std::vector<int>& points) const {
    ProjectiveReconstruction part{RMatrix(3 * static_cast<int>(cameras.size()), 4),
                                  RMatrix(4, static_cast<int>(points.size()))};
    for (size_t i = 0; i < cameras.size(); ++i) {
      auto camera = part.p.Values().middleRows<3>(3 * static_cast<int>(i));
      camera = *cameras_[cameras[i]];
      camera.topRows<2>() *= units_[cameras[i]];  // back to pixels
    }
    for (size_t j = 0; j < points.size(); ++j) {
      part.x.Values().col(static_cast<int>(j)) = *points_[points[j]];
    }
    return part;
  }

  // Refines all placed cameras and located points together. The measurements, scales and
  // reconstruction passed on share the numbering of the two lists, not that of the members.
  void Adjust(int steps) {
    const std::vector<int> cameras = PlacedCameras();
    std::vector<int> points;
    for (int j = 0; j < std::ssize(points_); ++j) {
      if (points_[j]) points.push_back(j);
    }
    RMatrix measured = SelectBlock(measurements_, ExpandImageRows(cameras, 3), points);
    std::vector<Eigen::Vector2d> scales;
    for (size_t i = 0; i < cameras.size(); ++i) {
      scales.push_back(image_scales_[cameras[i]]);
      for (size_t j = 0; j < points.size(); ++j) {
        if (!used_(cameras[i], points[j])) {
          measured.Values()
              .col(static_cast<int>(j))
              .segment<3>(3 * static_cast<int>(i))
              .setConstant(MATRIX_NAN);
        }
      }
    }
    FillOptions options = options_;
    // Changed in a copy, since the caller's options serve every call.
    options.bundle_steps = steps;
    const ProjectiveReconstruction adjusted =
        BundleAdjustProjective(Collect(cameras, points), EuclideanMeasurements(measured, RMatrix()),
                               scales, options, run_);
    // Keeps the state from before the adjustment if it diverged.
    if (!adjusted.p.Values().allFinite() || !adjusted.x.Values().allFinite()) return;
    for (size_t i = 0; i < cameras.size(); ++i) {
      Camera camera = adjusted.p.Values().middleRows<3>(3 * static_cast<int>(i));
      // Undoes the scaling by Collect. The overall scale of a camera or point means nothing here,
      // so each is brought to length 1 and can't grow or shrink from step to step.
      camera.topRows<2>() /= units_[cameras[i]];
      cameras_[cameras[i]] = camera.normalized();
    }
    for (size_t j = 0; j < points.size(); ++j) {
      points_[points[j]] = adjusted.x.Values().col(static_cast<int>(j)).normalized();
    }
  }

  // The median over every sighting of the located points, in pixels, so a minority of wrong ones
  // hardly matters. It reads all cameras unchecked and needs each of them placed.
  double MedianError() const {
    std::vector<double> errors;
    for (int j = 0; j < std::ssize(points_); ++j) {
      for (int i = 0; points_[j] && i < std::ssize(cameras_); ++i) {
        if (!used_(i, j)) continue;
        errors.push_back(((*cameras_[i] * *points_[j]).hnormalized() - ImageOf(i, j)).norm() *
                         units_[i]);
      }
    }
    if (errors.empty()) return std::numeric_limits<double>::infinity();
    const auto middle = errors.begin() + std::ssize(errors) / 2;
    std::ranges::nth_element(errors, middle);
    return *middle;
  }

  const RMatrix& measurements_;  // pixels
  const std::vector<Eigen::Vector2d>& image_scales_;
  const FillOptions& options_;
  CalibrationRun& run_;
  // Has to be declared before cameras_ and points_, whose sizes are taken from it during
  // construction.
  Eigen::Array<bool, Eigen::Dynamic, Eigen::Dynamic> used_;
  std::vector<double> units_;  // of the image coordinates in which it works, pixels
  std::vector<std::optional<Camera>> cameras_;
  std::vector<std::optional<Eigen::Vector4d>> points_;
};

}  // namespace

FilledBundle ReconstructCameraByCamera(const RMatrix& measurements,
                                       const std::vector<Eigen::Vector2d>& image_scales,
                                       const FillOptions& options, CalibrationRun& run) {
  const Eigen::MatrixXd known = KnownEntries(measurements).Values();
  // Entries are 1 where a camera sees a point and 0 elsewhere, so each product counts the points
  // two cameras share: 1 1 0 1 and 0 1 1 1 give 2.
  const Eigen::MatrixXd shared = known * known.transpose();
  struct Pair {
    double shared;
    int first, second;
  };
  std::vector<Pair> pairs;
  for (int i = 0; i < shared.rows(); ++i) {
    for (int j = i + 1; j < shared.rows(); ++j) pairs.push_back({shared(i, j), i, j});
  }
  std::ranges::sort(pairs, std::greater(), &Pair::shared);
  constexpr int kStarts = 3;
  FilledBundle best;
  // Stands if every start fails: all cameras are reported missing.
  best.missing_cameras = AllIndices(static_cast<int>(shared.rows()));
  double least = std::numeric_limits<double>::infinity();
  CameraByCamera builder(measurements, image_scales, options, run);
  for (int start = 0; start < std::min<int>(kStarts, std::ssize(pairs)); ++start) {
    const double error = builder.Run(pairs[start].first, pairs[start].second);
    LogLine("camera by camera from %d and %d: median error %f\n", pairs[start].first + 1,
            pairs[start].second + 1, error);
    // A failed start has an infinite error, which isn't less than the initial one, so GetResult is
    // never called for it.
    if (!(error < least)) continue;
    least = error;
    best = builder.GetResult();
    // Below one pixel the remaining pairs aren't tried.
    if (least < 1) break;
  }
  return best;
}
