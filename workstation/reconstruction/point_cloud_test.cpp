/*
 * Five synthetic cameras project known markers into a point cloud, which must return the markers
 * within a tenth of a millimetre. Show hands over one camera's points at a time, and Reconstruct
 * then works on what has been handed over since the last call. The fixture's constructor registers
 * the cameras, so a test begins with a cloud that knows five ids.
 */
#include "workstation/reconstruction/point_cloud.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "workstation/data/testing/cameras_for_tests.h"

namespace {

// As the review of a calibration uses it: a wand's markers, one frame after the other.
class PointCloudTest : public testing::Test {
 protected:
  // Show passes neither a time nor a frame number, so the cameras' points can only be matched as
  // the last ones seen.
  PointCloudTest() {
    cloud_.settings = {.residual = 0.01F,
                       .minimum_ray_count = 3,
                       .minimum_angle = 0,
                       .minimum_ray_length = 0.1F,
                       .maximum_ray_length = 100,
                       .edge_width = 0,
                       .limits = {},
                       .synchronisation = Synchronisation::kLast,
                       .synchronisation_difference = 0.01F};
    for (int i = 0; i < 5; ++i) {
      // In radians, so the cameras stand one radian apart on a circle with a radius of three
      // metres.
      const auto angle = static_cast<float>(i);
      cameras_.emplace_back(CVector3{3 * std::cos(angle), 2, 3 * std::sin(angle)},
                            CVector3{0, 1, 0}, SyntheticCamera::Optics{.k1 = -0.1});
      CCameraParam param;
      param.SetFromCalibResult(IdOf(i), cameras_[i].Result());
      EXPECT_EQ(cloud_.AddCamera(param), i + 1);
    }
  }

  // Ids run 70, 73, 76, 79, 82 and thus differ from the indices, which shows up code that takes
  // one for the other.
  static int IdOf(int camera) { return 70 + 3 * camera; }

  // A failed ASSERT leaves only this function, and the calling test goes on.
  void Show(int camera, const std::vector<CVector3>& markers) {
    C2DPointSet* points = cloud_.BeginCameraInput(IdOf(camera), static_cast<int>(markers.size()));
    ASSERT_NE(points, nullptr);
    for (int i = 0; i < static_cast<int>(markers.size()); ++i) {
      const auto [x, y] = cameras_[camera].Project(markers[i]);
      EXPECT_TRUE(points->SetPoint(i, i, static_cast<float>(x), static_cast<float>(y), 0));
    }
    cloud_.EndCameraInput(IdOf(camera));
  }

  std::vector<SyntheticCamera> cameras_;
  CPointCloud cloud_;
};

TEST_F(PointCloudTest, ReconstructsEachFrameByItself) {
  const std::vector<CVector3> wand = {{0, 1, 0}, {0.2F, 1.1F, 0.1F}, {0.5F, 1.25F, 0.25F}};
  for (int camera = 0; camera < 5; ++camera) Show(camera, wand);
  cloud_.Reconstruct();
  ASSERT_EQ(cloud_.GetMarkers().size(), wand.size());
  for (const CVector3& marker : wand) {
    EXPECT_TRUE(std::ranges::any_of(cloud_.GetMarkers(), [&](const auto& found) {
      return Distance(found.position, marker) < 1e-4F;
    }));
  }

  // Only two cameras see the next one; what the others saw before doesn't count any more.
  for (int camera = 0; camera < 2; ++camera) Show(camera, wand);
  // Two rays for a marker are below the minimum of three, whereas points left over from the first
  // round would bring them back to five.
  cloud_.Reconstruct();
  EXPECT_TRUE(cloud_.GetMarkers().empty());
}

TEST_F(PointCloudTest, KnowsItsCamerasById) {
  EXPECT_EQ(cloud_.BeginCameraInput(1, 1), nullptr);
  const CCameraParam* first = cloud_.GetCameraParam(IdOf(0));
  ASSERT_NE(first, nullptr);
  CCameraParam param = *first;
  // An id that is already taken is refused with -1, and an update of an unknown id adds nothing.
  EXPECT_EQ(cloud_.AddCamera(param), -1);
  param.calibrated = false;
  EXPECT_TRUE(cloud_.UpdateCameraParam(param));
  EXPECT_FALSE(cloud_.GetCameraParam(IdOf(0))->calibrated);
  param.id = 1;
  EXPECT_FALSE(cloud_.UpdateCameraParam(param));
}

}  // namespace
