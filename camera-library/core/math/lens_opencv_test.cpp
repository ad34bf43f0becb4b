// The lens model against OpenCV's. What is called undistorting here applies the polynomial, which
// OpenCV does when it projects points.
#include <gtest/gtest.h>

#include <opencv2/calib3d.hpp>
#include <vector>

#include "camera-library/core/math/distortion_model.h"

namespace Core {
namespace {

// The first two lenses give eight values and leave the remaining fields at their defaults; the
// third sets two more.
constexpr DistortionModel kLenses[] = {
    {true, 416, 416, 776, 776, 0.12066932022571564, -0.15053783357143402, 0.004965700209140778},
    {true, 176, 144, 425, 426, -0.37392101, 0.41904700, 0},
    {true, 320, 240, 740, 735, 0.1429, -0.1577, 0.01, 0.002, -0.003},
};

cv::Matx33d CameraMatrix(const DistortionModel& lens) {
  return {lens.fx, 0, lens.cx, 0, lens.fy, lens.cy, 0, 0, 1};
}

cv::Vec<double, 5> Coefficients(const DistortionModel& lens) {
  // OpenCV expects the third radial coefficient last, after the two tangential ones.
  return {lens.k1, lens.k2, lens.p1, lens.p2, lens.k3};
}

// A 9 by 9 grid from 0 to twice the centre. With cx = 416 the columns are 104 apart and end at
// 832; column 4 with row 4 is the centre itself, where the radius is zero.
std::vector<cv::Point2f> PointsAllOverTheImage(const DistortionModel& lens) {
  std::vector<cv::Point2f> points;
  for (int column = 0; column <= 8; ++column) {
    for (int row = 0; row <= 8; ++row) {
      points.emplace_back(lens.cx * column / 4, lens.cy * row / 4);
    }
  }
  return points;
}

TEST(LensModel, UndistortAgreesWithOpenCvProjectPoints) {
  for (const DistortionModel& lens : kLenses) {
    const auto points = PointsAllOverTheImage(lens);
    std::vector<cv::Point3d> rays;
    for (const cv::Point2f& point : points) {
      // Takes the camera matrix off again, leaving a ray at depth 1. projectPoints then applies
      // the polynomial and puts the matrix back, so its results are pixels like the input.
      rays.emplace_back((point.x - lens.cx) / lens.fx, (point.y - lens.cy) / lens.fy, 1);
    }
    std::vector<cv::Point2d> expected;
    // The zero rotation and translation keep the rays in the camera's own frame.
    cv::projectPoints(rays, cv::Vec3d(), cv::Vec3d(), CameraMatrix(lens), Coefficients(lens),
                      expected);
    for (size_t i = 0; i < points.size(); ++i) {
      // The call changes the coordinates in place, so it works on a copy and the original remains
      // for the failure message.
      cv::Point2f moved = points[i];
      Undistort2DPoint(lens, moved.x, moved.y);
      EXPECT_NEAR(moved.x, expected[i].x, 0.001) << points[i];
      EXPECT_NEAR(moved.y, expected[i].y, 0.001) << points[i];
    }
  }
}

TEST(LensModel, DistortAgreesWithOpenCvUndistortPoints) {
  // OpenCV inverts the polynomial by iteration. It stops after 200 rounds or once the error is
  // below 1e-9, whichever comes first.
  const cv::TermCriteria until_exact(cv::TermCriteria::COUNT | cv::TermCriteria::EPS, 200, 1e-9);
  for (const DistortionModel& lens : kLenses) {
    const auto points = PointsAllOverTheImage(lens);
    std::vector<cv::Point2f> expected;
    // Without the second camera matrix the results would be normalised coordinates instead of
    // pixels.
    cv::undistortPoints(points, expected, CameraMatrix(lens), Coefficients(lens), cv::noArray(),
                        CameraMatrix(lens), until_exact);
    for (size_t i = 0; i < points.size(); ++i) {
      cv::Point2f moved = points[i];
      Distort2DPoint(lens, moved.x, moved.y);
      // The margin is ten times that of the test above; the expected values here are themselves
      // the outcome of an iteration, stored as floats.
      EXPECT_NEAR(moved.x, expected[i].x, 0.01) << points[i];
      EXPECT_NEAR(moved.y, expected[i].y, 0.01) << points[i];
    }
  }
}

}  // namespace
}  // namespace Core
