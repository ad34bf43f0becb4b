#include "workstation/calibration-engine/metric/moved_camera.h"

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

// By how much a camera stands beside where it is expected.
struct Move {
  // The directions in which it then sees the places.
  Eigen::Matrix3Xd See(const Eigen::Matrix3Xd& places) const {
    return ((turn * places).colwise() + shift).colwise().normalized();
  }

  Eigen::Matrix3d turn = Eigen::Matrix3d::Identity();
  Eigen::Vector3d shift = Eigen::Vector3d::Zero();
};

// The move that brings most of the places to where they were seen. It stays small where they are
// closer together than the spread.
Move FitMove(const Eigen::Matrix3Xd& places, const Eigen::Matrix3Xd& seen, double least_distance,
             double spread) {
  using Vector6 = Eigen::Matrix<double, 6, 1>;
  constexpr int kRounds = 20;
  Move move;
  for (int round = 0; round < kRounds; ++round) {
    const Eigen::Matrix3Xd expected = move.See(places);
    const RobustWeight weight(std::max(DistanceBetween(expected, seen, 0.5), least_distance));
    Eigen::Matrix<double, 6, 6> normal = Eigen::Matrix<double, 6, 6>::Zero();
    Vector6 right = Vector6::Zero();
    double unsure = 0;
    for (int j = 0; j < seen.cols(); ++j) {
      const Eigen::Vector3d along = expected.col(j), error = seen.col(j) - along;
      const double counts = weight.Of(error.squaredNorm());
      const double distance = (move.turn * places.col(j) + move.shift).norm();
      Eigen::Matrix<double, 3, 6> by_move;
      by_move.leftCols<3>() << 0, along.z(), -along.y(), -along.z(), 0, along.x(), along.y(),
          -along.x(), 0;
      by_move.rightCols<3>() = (Eigen::Matrix3d::Identity() - along * along.transpose()) / distance;
      normal += counts * by_move.transpose() * by_move;
      right += counts * by_move.transpose() * error;
      unsure += counts * spread * spread;
    }
    const Eigen::AngleAxisd so_far(move.turn);
    normal.diagonal().array() += unsure;
    right.head<3>() -= unsure * so_far.angle() * so_far.axis();
    right.tail<3>() -= unsure * move.shift;
    const Vector6 rest = normal.ldlt().solve(right);
    if (!(rest.norm() > least_distance / kRounds)) break;
    const Eigen::Vector3d axis = rest.head<3>();
    const Eigen::Matrix3d turn = Eigen::AngleAxisd(axis.norm(), axis.normalized()).matrix();
    move.turn = (turn * move.turn).eval();
    move.shift = turn * move.shift + rest.tail<3>();
  }
  return move;
}

// Places that lie close together hardly tell a move: a half-hidden marker of a wand that was held
// still would turn the whole image. So a small move is preferred if it fits.
Move FindMove(const Eigen::Matrix3Xd& places, const Eigen::Matrix3Xd& seen, double fitting) {
  constexpr double kSpread = 0.1, kLeastSpread = 0.01;  // radians
  const Move small = FitMove(places, seen, fitting, kSpread);
  return DistanceBetween(small.See(places), seen, kMost) < fitting
             ? small
             : FitMove(places, seen, fitting, kLeastSpread);
}

// Whether the first and the last part of what was seen, each of so many points, contradict each
// other by so much, and the last one also what is expected: otherwise that is where the camera
// stands now.
bool HaveMoved(const Eigen::Matrix3Xd& places, const Eigen::Matrix3Xd& seen, Eigen::Index some,
               double noticeable, double unexpected, double fitting) {
  const Eigen::Matrix3Xd first = places.leftCols(some), last = places.rightCols(some);
  const Eigen::Matrix3Xd first_seen = seen.leftCols(some), last_seen = seen.rightCols(some);
  const Move at_first = FindMove(first, first_seen, fitting);
  const Move at_last = FindMove(last, last_seen, fitting);
  return DistanceBetween(at_first.See(first), first_seen, kMost) < fitting &&
         DistanceBetween(at_last.See(last), last_seen, kMost) < fitting &&
         DistanceBetween(Move().See(last), at_last.See(last), 0.5) > unexpected &&
         DistanceBetween(at_first.See(last), at_last.See(last), 0.5) > noticeable;
}

constexpr Eigen::Index kFewest = 8;

// In focal lengths; also the limit of what fits: a truss sways, and cameras warm up.
double PixelFor(double focal_length, double noise) {
  constexpr double kOrdinary = 4;  // times the noise
  return std::max(1.0, kOrdinary * noise) / focal_length;
}

Eigen::Matrix3Xd InDistances(const Eigen::Matrix3Xd& places) {
  return places / places.colwise().norm().mean();
}

Eigen::Matrix3Xd DirectionsOf(const Eigen::Matrix2Xd& seen) {
  return seen.colwise().homogeneous().colwise().normalized();
}

}  // namespace

bool WasMovedMeanwhile(const Eigen::Matrix3Xd& places, const Eigen::Matrix2Xd& seen,
                       double focal_length, double noise) {
  const double pixel = PixelFor(focal_length, noise);
  const Eigen::Index few = std::max(kFewest, seen.cols() / 20), many = seen.cols() / 3;
  if (seen.cols() < 2 * few) return false;

  const Eigen::Matrix3Xd in_distances = InDistances(places), directions = DirectionsOf(seen);
  // Few points tell of a touch at any time, many of a small one in the middle.
  return HaveMoved(in_distances, directions, few, 3 * pixel, pixel, pixel) ||
         (many > 2 * kFewest &&
          HaveMoved(in_distances, directions, many, 1.5 * pixel, pixel / 2, pixel));
}

double MeasureLastMove(const Eigen::Matrix3Xd& places, const Eigen::Matrix2Xd& seen,
                       double focal_length, double noise) {
  const double pixel = PixelFor(focal_length, noise);
  // It may have been touched in the middle of them.
  for (Eigen::Index some = seen.cols(); some >= kFewest; some /= 2) {
    const Eigen::Matrix3Xd last = InDistances(places.rightCols(some)),
                           last_seen = DirectionsOf(seen.rightCols(some));
    const Move now = FindMove(last, last_seen, pixel);
    const double beside = DistanceBetween(Move().See(last), now.See(last), 0.5);
    if (DistanceBetween(now.See(last), last_seen, kMost) < pixel && beside > 3 * pixel) {
      return beside;
    }
  }
  return 0;
}
