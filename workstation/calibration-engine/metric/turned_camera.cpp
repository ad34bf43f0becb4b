#include "workstation/calibration-engine/metric/turned_camera.h"

#include <Eigen/Geometry>
#include <algorithm>

#include "workstation/calibration-engine/metric/bundle_equations.h"

namespace {

// What this share of the distances between the two doesn't exceed.
double DistanceBetween(const Eigen::Matrix3Xd& a, const Eigen::Matrix3Xd& b, double share) {
  Eigen::VectorXd distances = (a - b).colwise().norm();
  const auto place = distances.begin() + static_cast<Eigen::Index>(share * distances.size());
  std::nth_element(distances.begin(), place, distances.end());
  return *place;
}

constexpr double kMost = 0.7;  // of what was seen; a camera may also see something else

// The turn that brings most of the expected directions to where they were seen. It stays small
// where they are closer together than the spread.
Eigen::Matrix3d FitTurn(const Eigen::Matrix3Xd& expected, const Eigen::Matrix3Xd& seen,
                        double least_distance, double spread) {
  constexpr int kRounds = 20;
  Eigen::Matrix3d turn = Eigen::Matrix3d::Identity();
  for (int round = 0; round < kRounds; ++round) {
    const Eigen::Matrix3Xd turned = turn * expected;
    const RobustWeight weight(std::max(DistanceBetween(turned, seen, 0.5), least_distance));
    Eigen::Matrix3d normal = Eigen::Matrix3d::Zero();
    Eigen::Vector3d right = Eigen::Vector3d::Zero();
    double unsure = 0;
    for (int j = 0; j < seen.cols(); ++j) {
      const Eigen::Vector3d from = turned.col(j), to = seen.col(j);
      const double counts = weight.Of((to - from).squaredNorm());
      normal += counts * (Eigen::Matrix3d::Identity() - from * from.transpose());
      right += counts * from.cross(to);
      unsure += counts * spread * spread;
    }
    const Eigen::AngleAxisd so_far(turn);
    normal.diagonal().array() += unsure;
    right -= unsure * so_far.angle() * so_far.axis();
    const Eigen::Vector3d rest = normal.ldlt().solve(right);
    if (!(rest.norm() > least_distance / kRounds)) break;
    turn = (Eigen::AngleAxisd(rest.norm(), rest.normalized()).matrix() * turn).eval();
  }
  return turn;
}

// Directions that lie close together hardly tell a turn about them: a half-hidden marker of a wand
// that was held still would turn the whole image. So a small turn is preferred if it fits.
Eigen::Matrix3d FindTurn(const Eigen::Matrix3Xd& expected, const Eigen::Matrix3Xd& seen,
                         double fitting) {
  constexpr double kSpread = 0.1;  // radians
  const Eigen::Matrix3d small = FitTurn(expected, seen, fitting, kSpread);
  return DistanceBetween(small * expected, seen, kMost) < fitting
             ? small
             : FitTurn(expected, seen, fitting, 0);
}

// Whether the first and the last part of what was seen, each of so many points, contradict each
// other by so much, and the last one also what is expected: otherwise that is where the camera
// stands now.
bool HaveTurned(const Eigen::Matrix3Xd& from, const Eigen::Matrix3Xd& to, Eigen::Index some,
                double noticeable, double unexpected, double fitting) {
  const Eigen::Matrix3Xd first = from.leftCols(some), last = from.rightCols(some);
  const Eigen::Matrix3Xd first_seen = to.leftCols(some), last_seen = to.rightCols(some);
  const Eigen::Matrix3d turn_at_first = FindTurn(first, first_seen, fitting);
  const Eigen::Matrix3d turn_at_last = FindTurn(last, last_seen, fitting);
  return DistanceBetween(turn_at_first * first, first_seen, kMost) < fitting &&
         DistanceBetween(turn_at_last * last, last_seen, kMost) < fitting &&
         DistanceBetween(last, turn_at_last * last, 1 - kMost) > unexpected &&
         DistanceBetween(turn_at_first * last, turn_at_last * last, 1 - kMost) > noticeable;
}

}  // namespace

bool WasTurnedMeanwhile(const Eigen::Matrix2Xd& expected, const Eigen::Matrix2Xd& seen,
                        double focal_length, double noise) {
  constexpr Eigen::Index kFewest = 8;
  constexpr double kOrdinary = 4;  // times the noise
  // Also the limit of what fits: a truss sways, and cameras warm up.
  const double pixel = std::max(1.0, kOrdinary * noise) / focal_length;
  const Eigen::Index few = std::max(kFewest, seen.cols() / 20), many = seen.cols() / 3;
  if (seen.cols() < 2 * few) return false;

  const Eigen::Matrix3Xd from = expected.colwise().homogeneous().colwise().normalized();
  const Eigen::Matrix3Xd to = seen.colwise().homogeneous().colwise().normalized();
  // Few points tell of a touch at any time, many of a small one in the middle.
  return HaveTurned(from, to, few, 3 * pixel, pixel, pixel) ||
         (many > 2 * kFewest && HaveTurned(from, to, many, 1.5 * pixel, pixel / 2, pixel));
}
