/*
 * Makes wand samples from cameras and a marker path that are known exactly, and measures how far a
 * calibration of them is off. The constructor of SyntheticWand places the cameras, moves the
 * marker and projects it into each camera, after which Samples() can be given to the engine.
 * CalibrationComparison triangulates the marker from the results, fits those points to the true
 * ones and carries the cameras over with the same similarity. Results must stand in the order of
 * the cameras, because the two are matched by index.
 */
#pragma once

#include <Eigen/Geometry>
#include <Eigen/LU>
#include <Eigen/SVD>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <random>
#include <vector>

#include "workstation/calibration-engine/metric/lens_model.h"
#include "workstation/calibration-engine/run/calibration_records.h"

// A test bench for calibrations: cameras on a ring watch a marker that is waved through the volume,
// and a finished calibration is compared with the truth.

struct SyntheticWandSettings {
  int cameras = 8;
  int samples = 300;
  double noise = 0.1;        // standard deviation, pixels
  double k1 = 0;             // radial lens distortion
  double p1 = 0, p2 = 0;     // tangential lens distortion
  double missing_share = 0;  // of all observations
  double outlier_share = 0;  // of all observations; they lie anywhere in the image
  int hidden_cameras = 0;    // neighbours behind the back of who waves, others for every sample
};

// The truth, in metres and in a right-handed world. Cameras look along z, y points down.
struct SyntheticCamera {
  // World to camera: a point X lies at rotation * (X - centre), so the rows are the camera's axes
  // in the world.
  Eigen::Matrix3d rotation;
  Eigen::Vector3d centre;
  LensModel lens;
};

class SyntheticWand {
 public:
  static constexpr int kWidth = 640;
  static constexpr int kHeight = 480;

  // Every step draws from the one generator, so an additional draw shifts all later ones and
  // changes the data that a seed stands for.
  SyntheticWand(const SyntheticWandSettings& settings, unsigned seed) : random_(seed) {
    for (int i = 0; i < settings.cameras; ++i) {
      cameras_.push_back(RingCamera(2 * std::numbers::pi * i / settings.cameras, settings));
    }
    WaveMarker(settings.samples);
    for (int j = 0; j < settings.samples && settings.hidden_cameras > 0; ++j) {
      first_hidden_.push_back(static_cast<int>(Uniform(0, settings.cameras)));
    }
    for (const SyntheticCamera& camera : cameras_) Observe(camera, settings);
    for (const auto& observations : observations_) {
      samples_.push_back({kWidth, kHeight, settings.samples, observations.data()});
    }
  }
  // samples_ points into the buffers of observations_, so the samples of a copy would depend on
  // the life of the original.
  SyntheticWand(const SyntheticWand&) = delete;

  const std::vector<SyntheticCamera>& Cameras() const { return cameras_; }
  const Eigen::Matrix3Xd& Marker() const { return marker_; }
  const std::vector<CALIB_PARAM>& Samples() const { return samples_; }
  // Observed, and no outlier.
  bool IsTrue(int camera, int sample) const { return true_observation_[camera][sample]; }

 private:
  double Uniform(double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(random_);
  }

  SyntheticCamera RingCamera(double angle, const SyntheticWandSettings& settings) {
    constexpr double kRadius = 4;
    constexpr double kAimSpread = 0.8;
    SyntheticCamera camera;
    camera.centre = {kRadius * std::cos(angle), kRadius * std::sin(angle), Uniform(1.5, 2.5)};
    // The aim is near the middle of the marker's volume, (0, 0, 1): up to 0.8 off in x and y and
    // up to 0.4 in z.
    const Eigen::Vector3d aim(Uniform(-kAimSpread, kAimSpread), Uniform(-kAimSpread, kAimSpread),
                              1 + Uniform(-kAimSpread, kAimSpread) / 2);
    const Eigen::Vector3d forward = (aim - camera.centre).normalized();
    // The cross product can't vanish: the camera stands 4 from the vertical axis and the aim at
    // most 1.14, so forward is never vertical. Looking along +x, right is -y and the second row,
    // forward x right, is -z, which is down.
    const Eigen::Vector3d right = forward.cross(Eigen::Vector3d::UnitZ()).normalized();
    camera.rotation << right.transpose(), forward.cross(right).transpose(), forward.transpose();
    camera.lens.focal_length.setConstant(Uniform(700, 730));
    camera.lens.principal_point = {kWidth / 2.0, kHeight / 2.0};
    // The order is k1, k2, p1, p2, as in CALIB_RESULT::distortion; k2 stays 0 because Observe
    // applies no such term.
    camera.lens.distortion.head<4>() << settings.k1, 0, settings.p1, settings.p2;
    return camera;
  }

  void WaveMarker(int samples) {
    marker_.resize(3, samples);
    Eigen::Vector3d phase, speed;
    // Each axis swings as a sine with its own phase. The factors 1, 1.37 and 1.74 keep the axes
    // out of step, so that the path spreads through the volume. It stays within -1 to 1 in x and y
    // and 0.2 to 1.8 in z.
    for (int axis = 0; axis < 3; ++axis) {
      phase[axis] = Uniform(0, 2 * std::numbers::pi);
      speed[axis] = Uniform(0.8, 1.2) * (1 + 0.37 * axis);
    }
    for (int j = 0; j < samples; ++j) {
      const Eigen::Vector3d wave = (phase + 0.9 * j * speed).array().sin();
      marker_.col(j) = Eigen::Vector3d(1.0, 1.0, 0.8).cwiseProduct(wave) + Eigen::Vector3d::UnitZ();
    }
  }

  bool IsHidden(const SyntheticCamera& camera, size_t sample,
                const SyntheticWandSettings& settings) const {
    if (first_hidden_.empty()) return false;
    // The index comes from the address, so the camera must be an element of cameras_ and not a
    // copy.
    const auto position = static_cast<int>(&camera - cameras_.data());
    // Counts round the ring from the first hidden camera. With 8 cameras, 2 of them hidden and the
    // first at 7, camera 7 gives 0 and camera 0 gives 1, both hidden, while camera 1 gives 2 and
    // sees the marker.
    const int behind = (position - first_hidden_[sample] + settings.cameras) % settings.cameras;
    return behind < settings.hidden_cameras;
  }

  void Observe(const SyntheticCamera& camera, const SyntheticWandSettings& settings) {
    std::normal_distribution<double> noise(0, 1);
    std::vector<float> observations;
    std::vector<bool> truth;
    for (const Eigen::Vector3d point : marker_.colwise()) {
      // The division by depth would also bring a point behind the camera into the image. None
      // occurs here, as the marker stays within 1.5 of the vertical axis and the cameras stand 4
      // away; other sizes would need a test.
      const Eigen::Vector2d ideal = (camera.rotation * (point - camera.centre)).hnormalized();
      const double x = ideal.x(), y = ideal.y(), r2 = ideal.squaredNorm();
      // Distortion acts on the ideal coordinates, before focal length and principal point turn
      // them into pixels.
      const Eigen::Vector2d aside(2 * settings.p1 * x * y + settings.p2 * (r2 + 2 * x * x),
                                  settings.p1 * (r2 + 2 * y * y) + 2 * settings.p2 * x * y);
      const Eigen::Vector2d distorted = ideal * (1 + settings.k1 * r2) + aside;
      Eigen::Vector2d pixel =
          distorted.cwiseProduct(camera.lens.focal_length) + camera.lens.principal_point;
      pixel += settings.noise * Eigen::Vector2d(noise(random_), noise(random_));
      bool seen = pixel.x() >= 0 && pixel.x() < kWidth && pixel.y() >= 0 && pixel.y() < kHeight;
      seen = seen && Uniform(0, 1) >= settings.missing_share;
      // One entry of truth is added per sample, so its size is the index of the current one.
      seen = seen && !IsHidden(camera, truth.size(), settings);
      const bool outlier = Uniform(0, 1) < settings.outlier_share;
      if (outlier) pixel = {Uniform(0, kWidth), Uniform(0, kHeight)};
      // This has to follow the outlier step: whether a marker is seen was decided by its real
      // pixel, and an outlier must not make an unseen one appear.
      if (!seen) pixel = {-1, -1};
      observations.push_back(static_cast<float>(pixel.x()));
      observations.push_back(static_cast<float>(pixel.y()));
      truth.push_back(seen && !outlier);
    }
    observations_.push_back(std::move(observations));
    true_observation_.push_back(std::move(truth));
  }

  std::mt19937 random_;
  std::vector<SyntheticCamera> cameras_;
  Eigen::Matrix3Xd marker_;
  std::vector<int> first_hidden_;  // per sample; empty when nothing hides cameras
  std::vector<std::vector<float>> observations_;
  std::vector<std::vector<bool>> true_observation_;
  std::vector<CALIB_PARAM> samples_;
};

// R is stored by columns, which is also Eigen's default layout, so it can be mapped without
// transposing.
inline Eigen::Matrix3d RotationOf(const CALIB_RESULT& result) {
  return Eigen::Map<const Eigen::Matrix3f>(result.R).cast<double>();
}

inline Eigen::Vector3d CentreOf(const CALIB_RESULT& result) {
  return Eigen::Map<const Eigen::Vector3f>(result.C).cast<double>();
}

// Homogeneous pixels without the lens distortion that was found.
inline Eigen::Vector3d Undistorted(const Eigen::Vector3d& observed, const CALIB_RESULT& result) {
  // A zero focal length here is taken as a result without a lens model.
  if (result.distortion_k[0] == 0) return observed;
  LensModel lens;
  // distortion_k goes by rows, unlike K: the focal lengths are at 0 and 4, the principal point at
  // 2 and 5.
  lens.focal_length = {result.distortion_k[0], result.distortion_k[4]};
  lens.principal_point = {result.distortion_k[2], result.distortion_k[5]};
  lens.distortion.head<4>() = Eigen::Map<const Eigen::Vector4f>(result.distortion).cast<double>();
  return UndistortPixels(observed, lens).Values();
}

inline Eigen::Vector3d UndistortedObservation(const SyntheticWand& wand, const CALIB_RESULT& result,
                                              int camera, int sample) {
  const float* pixel = wand.Samples()[camera].pPoints + 2 * sample;
  return Undistorted({pixel[0], pixel[1], 1}, result);
}

// The point nearest to all calibrated cameras' lines of sight to the marker. Empty when fewer than
// two cameras truly saw it.
inline std::optional<Eigen::Vector3d> Triangulate(const SyntheticWand& wand,
                                                  const std::vector<CALIB_RESULT>& results,
                                                  int sample) {
  Eigen::Matrix3d normal = Eigen::Matrix3d::Zero();
  Eigen::Vector3d right = Eigen::Vector3d::Zero();
  int seen = 0;
  for (int i = 0; i < std::ssize(results); ++i) {
    // Goes by the truth and not by the engine's own choice of inliers, so outliers can't spoil the
    // measurement.
    if (!wand.IsTrue(i, sample)) continue;
    const Eigen::Matrix3d k = Eigen::Map<const Eigen::Matrix3f>(results[i].K).cast<double>();
    // The sign of the ray doesn't matter, as only its product with itself is used below.
    const Eigen::Vector3d ray = (RotationOf(results[i]).transpose() * k.inverse() *
                                 UndistortedObservation(wand, results[i], i, sample))
                                    .normalized();
    // This matrix removes the part of a vector along the ray, so its product with X - C is as long
    // as the distance of X from the line of sight. The sum of the squared distances is least where
    // normal * X = right.
    const Eigen::Matrix3d across = Eigen::Matrix3d::Identity() - ray * ray.transpose();
    normal += across;
    right += across * CentreOf(results[i]);
    ++seen;
  }
  // A single line leaves the matrix singular, since any point along it fits equally well.
  if (seen < 2) return std::nullopt;
  return normal.inverse() * right;
}

// How far a calibration is from the truth, after the best similarity between the two.
struct CalibrationAccuracy {
  double mean_2d_error = 0;       // pixels, as the engine reports it, over all cameras
  double points_rms = 0;          // of independently triangulated marker positions, mm
  double worst_centre = 0;        // of a camera, mm
  double worst_axis = 0;          // degrees between true and found line of sight
  double worst_focal_length = 0;  // percent
  bool left_handed = false;
};

class CalibrationComparison {
 public:
  // Keeps references only, so the wand and the results must outlive the comparison.
  CalibrationComparison(const SyntheticWand& wand, const std::vector<CALIB_RESULT>& results)
      : wand_(wand), results_(results) {}

  // The order is fixed: the alignment needs the triangulated points, and everything after it needs
  // the alignment.
  CalibrationAccuracy Compare() {
    TriangulateMarker();
    AlignToTruth();
    CalibrationAccuracy accuracy;
    accuracy.left_handed = turn_.determinant() < 0;
    accuracy.points_rms =
        1000 * std::sqrt((Aligned(found_) - true_).colwise().squaredNorm().mean());
    for (size_t i = 0; i < results_.size(); ++i) {
      const CALIB_RESULT& result = results_[i];
      const SyntheticCamera& camera = wand_.Cameras()[i];
      accuracy.mean_2d_error += result.mean2Derr / static_cast<double>(results_.size());
      const Eigen::Vector3d centre = Aligned(CentreOf(result));
      accuracy.worst_centre =
          std::max(accuracy.worst_centre, 1000 * (centre - camera.centre).norm());
      // The third row of R is the camera's backward axis, hence the minus; the true cameras look
      // along their third row. A direction needs the turn alone, neither scale nor shift.
      const Eigen::Vector3d axis = turn_ * -RotationOf(result).row(2).transpose();
      // Rounding can lift the product of two unit vectors just above 1, where acos gives NaN.
      const double cosine = std::min(1.0, axis.dot(camera.rotation.row(2)));
      accuracy.worst_axis =
          std::max(accuracy.worst_axis, std::acos(cosine) * 180 / std::numbers::pi);
      // K(0,0) is negative in results, so only its size counts. 714 found for a true 700 gives
      // 0.02, which is 2 percent.
      const double focal = std::abs(result.K[0]) / camera.lens.focal_length.x() - 1;
      accuracy.worst_focal_length = std::max(accuracy.worst_focal_length, 100 * std::abs(focal));
    }
    return accuracy;
  }

 private:
  // Samples without a triangulated point are left out of both matrices, so that equal columns
  // remain the same instant.
  void TriangulateMarker() {
    std::vector<Eigen::Vector3d> found, truth;
    for (int j = 0; j < wand_.Marker().cols(); ++j) {
      const auto point = Triangulate(wand_, results_, j);
      if (!point) continue;
      found.push_back(*point);
      truth.push_back(wand_.Marker().col(j));
    }
    found_.resize(3, std::ssize(found));
    true_.resize(3, std::ssize(found));
    for (size_t j = 0; j < found.size(); ++j) {
      found_.col(static_cast<int>(j)) = found[j];
      true_.col(static_cast<int>(j)) = truth[j];
    }
  }

  // The best similarity, which may also mirror.
  void AlignToTruth() {
    found_mean_ = found_.rowwise().mean();
    true_mean_ = true_.rowwise().mean();
    const Eigen::Matrix3Xd from = found_.colwise() - found_mean_;
    const Eigen::Matrix3Xd to = true_.colwise() - true_mean_;
    const Eigen::JacobiSVD<Eigen::Matrix3d> svd(Eigen::Matrix3d(to * from.transpose()),
                                                Eigen::ComputeFullU | Eigen::ComputeFullV);
    // The sign of the determinant is left free. A mirrored reconstruction therefore still fits
    // closely and shows up as a determinant of -1, which Compare reports as left_handed.
    turn_ = svd.matrixU() * svd.matrixV().transpose();
    // The least-squares scale from found to true: a reconstruction at half size gives 2.
    scale_ = svd.singularValues().sum() / from.squaredNorm();
  }

  // Also takes camera centres, as single columns, though they had no part in the fit.
  Eigen::Matrix3Xd Aligned(const Eigen::Matrix3Xd& points) const {
    return (scale_ * turn_ * (points.colwise() - found_mean_)).colwise() + true_mean_;
  }

  const SyntheticWand& wand_;
  const std::vector<CALIB_RESULT>& results_;
  Eigen::Matrix3Xd found_;
  Eigen::Matrix3Xd true_;
  Eigen::Vector3d found_mean_;
  Eigen::Vector3d true_mean_;
  Eigen::Matrix3d turn_;
  double scale_ = 1;
};
