/*
 * Checks the solver's steps one at a time, mostly on three cameras that have their true poses and
 * lenses to begin with. WandAndSelect fills their records from simulated frames, selects samples
 * and triangulates the markers, while Share makes up bare samples for tests where it only matters
 * who saw the wand. A test then spoils a camera, a sample or a setting and looks at what the step
 * makes of it. The tests without the fixture call their functions directly.
 */
#include <gtest/gtest.h>

#include "camera-library/core/math/geometry.h"
#include "workstation/calibration-modules/testing/live_rig.h"
#include "workstation/calibration-modules/wand-engine/camera_search.h"
#include "workstation/calibration-modules/wand-engine/initial_estimate.h"
#include "workstation/calibration-modules/wand-engine/ray_error.h"
#include "workstation/calibration-modules/wand-engine/sample_selection.h"
#include "workstation/calibration-modules/wand-engine/wand_adjustment.h"
#include "workstation/calibration-modules/wand-engine/wand_markers.h"

// The solver's steps, each by itself.

namespace {

// Records with the true poses and lenses of a ring of cameras.
class WandSteps : public testing::Test {
 protected:
  static constexpr int kCameras = 3;

  WandSteps() {
    for (int i = 0; i < kCameras; ++i) {
      const auto& [p, r, u, f] = std::tie(live_.rig.cameras[i].position, live_.rig.cameras[i].right,
                                          live_.rig.cameras[i].up, live_.rig.cameras[i].forward);
      cameras_.push_back(std::make_unique<CWandCameraRecord>(*live_.devices[i], settings_));
      // The rotation goes row by row, with minus right, up and minus forward as its columns. The
      // lenses aren't set here: they are true only as long as a new record starts with the lens
      // that this rig gives its cameras.
      cameras_[i]->pose = {{p.x, p.y, p.z}, {-r.x, u.x, -f.x, -r.y, u.y, -f.y, -r.z, u.z, -f.z}};
    }
  }

  void WandAndSelect(double noise) {
    live_.rig.noise = noise;
    live_.step = 17;
    for (int group = 0; group < 100; ++group) {
      const LiveRig::Frames frames = live_.NextFrames();
      for (int i = 0; i < kCameras; ++i) {
        cameras_[i]->AppendSample(cameras_[i]->DetectWand(*frames[i], group, 0, settings_), 1000);
      }
    }
    ASSERT_TRUE(SelectSamples(cameras_, 30, 500, random_));
    markers_.Triangulate();
  }

  // So many groups in which only these two have found the wand.
  void Share(int first, int second, int groups, bool gives_pose = true) {
    for (CWandSample sample; groups-- > 0;) {
      // Goes on where the last call ended: after 40 groups the next has the index 40. That works
      // because every camera gets a sample for each group, found or not, so their lists stay
      // equally long.
      sample.groupIndex = static_cast<int>(cameras_[0]->samples.size());
      sample.singlePoseValid = gives_pose;
      for (int i = 0; i < kCameras; ++i) {
        sample.found = i == first || i == second;
        cameras_[i]->AppendSample(sample, 1000);
      }
    }
  }

  LiveRig live_{WandRig::Ring(kCameras, 1, 0)};
  CWandCalibrationSettings settings_;
  WandCameras cameras_;
  WandMarkers markers_{cameras_, settings_};
  WandRandom random_;
};

TEST_F(WandSteps, TrueCamerasHaveNoErrorsAndTheWrongLengthShows) {
  WandAndSelect(0);
  EXPECT_GE(cameras_[0]->selected.size(), 30U);
  EXPECT_LT(markers_.GetStatistics().meanError, 1e-3);
  EXPECT_LT(markers_.GetStatistics().meanWandErrorMm, 0.01);
  // The markers still stand 500 mm apart and only the expected length is 502 now, so each wand is
  // off by 2 mm and the square is 4. No new triangulation is needed, as no camera has moved.
  settings_.wandLength = 0.502;
  markers_.Evaluate();
  EXPECT_NEAR(markers_.GetStatistics().meanWandErrorMm, 2, 0.01);
  EXPECT_NEAR(markers_.GetStatistics().meanSquareWandErrorMm2, 4, 0.04);
}

TEST_F(WandSteps, EvaluatingOneCameraGivesWhatEvaluatingAllGives) {
  WandAndSelect(0.3);
  cameras_[2]->pose.position += {0.02, 0, 0};
  // The other cameras have to be in their final state before this call, so camera 2 is displaced
  // above it and only camera 1 below. The errors are made large so that the two ways don't merely
  // agree on zero.
  markers_.Isolate(1);
  cameras_[1]->pose.position += {0, 0.01, 0};
  cameras_[1]->lens.k1 += 0.05;
  markers_.EvaluateIsolated();
  const WandStatistics isolated = markers_.GetStatistics();
  markers_.Evaluate();
  EXPECT_GT(isolated.meanError, 0.5);
  EXPECT_NEAR(isolated.meanSquareError, markers_.GetStatistics().meanSquareError, 1e-9);
  EXPECT_NEAR(isolated.meanWandErrorMm, markers_.GetStatistics().meanWandErrorMm, 1e-9);
}

TEST_F(WandSteps, TheRayErrorAgreesWithTheLibrarysLineFunctions) {
  WandAndSelect(0.5);
  CWandCameraRecord& camera = *cameras_[0];
  camera.lens.fy += 9;
  double distances = 0, lengths = 0, count = 0;
  for (const SelectedWandSample& sample : camera.selected) {
    if (!sample.IsMeasured()) continue;
    std::array<Core::Vector, 2> feet;
    for (const int end : {kEndA, kEndB}) {
      const Core::Vector along = camera.RayPoint(sample.ends[end]);
      feet[end] = Core::IntersectPointLine(sample.markers[end], camera.pose.position, along);
      distances += std::pow(feet[end].Distance(sample.markers[end]), 2);
      ++count;
    }
    // The length adds the squared deviation of the distance between the two feet from 0.5. The sum
    // is divided by the number of ends, two to a sample, and not by the number of samples.
    lengths += std::pow(feet[kEndA].Distance(feet[kEndB]) - 0.5, 2);
  }
  RayError error;
  error.Load(camera, false, 0.5);
  EXPECT_NEAR(error.Get() / (distances / count), 1, 1e-9);
  error.Load(camera, true, 0.5);
  EXPECT_NEAR(error.Get() / ((distances + lengths) / count), 1, 1e-9);
}

TEST_F(WandSteps, ParallelRaysAreLeftOut) {
  WandAndSelect(0);
  cameras_[1]->SetModel(*cameras_[0]);
  cameras_[1]->selected = cameras_[0]->selected;
  markers_.Triangulate();
  EXPECT_FALSE(markers_.GetMarkers().empty());
  EXPECT_LT(markers_.GetStatistics().meanError, 1e-3);
}

TEST_F(WandSteps, RejectsOnlyTheSampleThatIsFarOff) {
  WandAndSelect(0.1);
  CWandCameraRecord& camera = *cameras_[0];
  const auto count_found = [&] {
    return std::ranges::count_if(camera.selected, &SelectedWandSample::IsMeasured);
  };
  const auto before = count_found();
  SelectedWandSample& spoilt =
      *std::ranges::find_if(camera.selected, &SelectedWandSample::IsMeasured);
  spoilt.ends[kEndB].y += 20;
  markers_.Triangulate();
  markers_.RejectOutliers();
  EXPECT_FALSE(spoilt.found);
  EXPECT_EQ(count_found(), before - 1);
}

TEST_F(WandSteps, ARejectedViewNoLongerPullsOnTheMarkers) {
  WandAndSelect(0);
  std::ranges::find_if(cameras_[0]->selected, &SelectedWandSample::IsMeasured)->ends[kEndB].y += 20;
  markers_.Triangulate();
  EXPECT_GT(markers_.GetStatistics().meanError, 0.1);
  markers_.RejectOutliers();
  // The test doesn't triangulate again itself, so the markers must be rid of the bad view by the
  // end of this call. Without noise, the views that remain agree.
  markers_.Evaluate();
  EXPECT_LT(markers_.GetStatistics().meanError, 1e-3);
}

TEST_F(WandSteps, AdjustingAllAtOnceFindsTheCamerasBesideHalfHiddenMarkers) {
  WandAndSelect(0.1);
  EnrichSelection(cameras_, 60, 500);
  for (int i = 0; i < kCameras; ++i) {
    CWandCameraRecord& camera = *cameras_[i];
    // One sample in twenty gets its end A moved by 3 pixels, starting at another group for each
    // camera. A plain root mean square over x would be about sqrt(0.01 + 9 / 40) = 0.48, so a
    // noise near 0.1 shows that these ends hardly count.
    for (size_t group = i; group < camera.selected.size(); group += 20) {
      camera.selected[group].ends[kEndA].x += 3;
    }
    camera.lens.fx = camera.lens.fy = camera.lens.fx * (1 + 0.02 * (i - 1));
    camera.pose.position += {0.05 * i, -0.03, 0.02};
  }
  markers_.Triangulate();
  EXPECT_GT(markers_.GetStatistics().meanError, 2);
  const ThreadInfo thread;
  const WandAdjustment adjustment =
      AdjustTogether(cameras_, markers_.GetMarkers(), settings_, WandState::kGlobalInitial, thread);
  EXPECT_TRUE(adjustment.succeeded);
  EXPECT_NEAR(adjustment.noise, 0.1, 0.02);
  for (int i = 0; i < kCameras; ++i) {
    EXPECT_NEAR(cameras_[i]->lens.fx, live_.rig.cameras[i].fx, 3) << i;
  }
}

TEST_F(WandSteps, ASelectionIsEnrichedForTheCamerasThatHaveFewViews) {
  Share(0, 1, 200);
  Share(1, 2, 30);
  const auto count_views = [&](int camera) {
    return std::ranges::count(cameras_[camera]->selected, true, &CWandSample::found);
  };
  SelectSamples(cameras_, 10, 500, random_);
  EnrichSelection(cameras_, 60, 500);
  EXPECT_EQ(count_views(0), 60);
  EXPECT_EQ(count_views(2), 30);  // It has no more.
  // So far 60 groups of cameras 0 and 1 and 30 of cameras 1 and 2 are selected, 90 in all. The 200
  // views asked for would take more, but the last number limits the selection to 100 groups.
  EnrichSelection(cameras_, 200, 100);
  EXPECT_EQ(cameras_[1]->selected.size(), 100U);
}

TEST_F(WandSteps, CamerasAreLinkedByMoreThanTenGroupsUnderTheBestConnectedOne) {
  Share(0, 1, 40);
  Share(1, 2, 10);
  EXPECT_FALSE(BuildHierarchy(WandCovisibility(cameras_), 0));
  // The eleventh common group makes the link. Camera 1 now shares 40 + 11 = 51 groups with the
  // others, against 40 for camera 0 and 11 for camera 2.
  Share(1, 2, 1);
  const WandCovisibility covisibility(cameras_);
  EXPECT_EQ(FindRootCamera(covisibility), 1);
  const auto from_the_end = BuildHierarchy(covisibility, 0);
  ASSERT_TRUE(from_the_end);
  EXPECT_EQ(from_the_end->links.at(1).parent, 1);
  EXPECT_EQ(from_the_end->links.at(1).child, 2);
}

TEST_F(WandSteps, APairGetsGroupsThatGiveAPoseHoweverRareTheyAre) {
  Share(0, 1, 55, false);
  Share(0, 1, 3);
  Share(0, 1, 42, false);
  SelectPairSamples(cameras_, {{{0, 1}}}, 500, random_);
  EXPECT_EQ(std::ranges::count(cameras_[1]->selected, true, &CWandSample::singlePoseValid), 3);
  EXPECT_EQ(std::ranges::count(cameras_[2]->selected, true, &CWandSample::found), 0);
}

TEST_F(WandSteps, NominalLensesGoByRevisionAndOption) {
  const struct {
    int revision, lens_option, option;
    double focal, k1;
  } cases[] = {
      {21, -2, 1, 1206, 0.148853},  {21, 4, -1, 405, 0.3},  {11, 3, -1, 1054, 0.128},
      {11, -2, 2, 776, 0.12066932}, {12, -2, 1, 605, 0.09}, {12, -2, -1, 740, 7},
      {9, 2, -1, 960, 7},           {12, -1, -1, 1, 7},     {26, -2, 1, 1910, 0.12066932022571564}};
  for (const auto& [revision, lens_option, option, focal, k1] : cases) {
    live_.devices[0]->SetRevision(revision);
    settings_.lensOption = lens_option;
    // None of the nominal lenses below has these values, so they show what wasn't written.
    // Revision 12 with -2 and -1 sets 740 but leaves k1 at 7, and with -1 and -1 the focal length
    // stays at 1 too.
    cameras_[0]->lens = {.fx = 1, .fy = 1, .k1 = 7};
    SetInitialIntrinsics(cameras_, option, lens_option, settings_);
    EXPECT_EQ(cameras_[0]->lens.fy, focal) << revision << " " << lens_option;
    EXPECT_EQ(cameras_[0]->lens.k1, k1) << revision << " " << lens_option;
  }
}

// A quaternion and its negative are the same rotation, and at half a turn the real part is near
// zero and can't settle the sign. (0, 0.7, -0.7, 0) and (0, -0.7, 0.7, 0) would add up to nothing,
// so an average has to align the signs first.
TEST(WandPoseFromTriangles, AveragesRotationsWhoseQuaternionsDifferInSign) {
  // Half a turn about (1, -1, 0), where either of two components may be taken as the positive one.
  WandRig noise(1);
  std::vector<WandPointPair> points;
  for (int i = 0; i < 20; ++i) {
    const double x = noise.Draw(), y = noise.Draw(), z = noise.Draw();
    points.push_back({{x, y, z}, {3 - y + 0.001 * noise.Draw(), -x + 0.001 * noise.Draw(), -z}});
  }
  WandRandom random;
  std::vector<CWandPoseTrial> trials;
  const auto pose = EstimatePoseFromTriangles(points, random, trials);
  ASSERT_TRUE(pose);
  EXPECT_LT(pose->position.Distance({3, 0, 0}), 0.001);
  const std::array<double, 9> truth{0, -1, 0, -1, 0, 0, 0, 0, -1};
  for (int i = 0; i < 9; ++i) EXPECT_NEAR(pose->rotation[i], truth[i], 0.001);

  // Now all points lie on one line. No three of them form a triangle, and the turn about that line
  // can't be determined, so there must be no pose.
  for (int i = 0; i < 20; ++i) points[i] = {{1.0 * i, 0, 0}, {0, 1.0 * i, 0}};
  EXPECT_FALSE(EstimatePoseFromTriangles(points, random, trials));
}

TEST(WandLineSearch, AStopLeavesTheBestValueAndThePlaceThatGoesWithIt) {
  const WandCameraModel start{.lens = {.fx = 700, .fy = 700}, .pose = {.position = {7, 0, 0}}};
  for (const int trials : {2, 5, 6, 100000}) {
    CWandCameraPose camera(start, {}, WandState::kGlobalInitial);
    ThreadInfo thread;
    int count = 0;
    double best = 1e9;
    const auto miss = [](const WandCameraModel& model) { return std::abs(model.lens.fx - 696.75); };
    SearchLine(camera, CWandCameraPose::kFocalX, {1, 100, 1e-10, 1000}, thread,
               [&](const WandCameraModel& model) {
                 if (++count == trials) thread.RequestStop();
                 best = std::min(best, miss(model));
                 return miss(model);
               });
    EXPECT_EQ(miss(camera.GetModel()), best) << trials;
    // The search moves the camera in proportion to its focal length: it starts at 7 / 700, so
    // 696.75 goes with 6.9675. A stop must not leave the best focal length with the position of
    // another trial.
    EXPECT_NEAR(camera.GetModel().pose.position.X(), camera.GetModel().lens.fx / 100, 1e-12);
    EXPECT_EQ(best < 1e-8, !thread.StopRequested());
  }
}

TEST(WandParameters, DependOnPhaseAndScope) {
  using S = CWandCalibrationSettings;
  // By these lists 0 to 6 belong to the pose and 7 and 8 to the focal lengths. A single focal
  // length drops 8, the locked principal point drops 11 and 12, and 13, the third radial term,
  // joins only in the final phase.
  const struct {
    WandState state;
    S settings;
    std::vector<int> parameters;
  } cases[] = {
      {WandState::kRefineInitialSolution, {}, {0, 1, 2, 3, 4, 5, 6}},
      {WandState::kGlobalInitial, {.solverScope = S::kExtrinsicOnly}, {0, 1, 2, 3, 4, 5, 6}},
      {WandState::kGlobalInitial,
       {.solverScope = S::kExtrinsicAndFocal},
       {0, 1, 2, 3, 4, 5, 6, 7, 8}},
      {WandState::kGlobalInitial,
       {.solverScope = S::kIntrinsicOnly, .thirdRadial = S::kThirdRadialFinalPhase},
       {7, 8, 9, 10, 11, 12}},
      {WandState::kGlobalFinal,
       {.solverScope = S::kIntrinsicOnly,
        .singleFocal = 1,
        .thirdRadial = S::kThirdRadialFinalPhase,
        .lockPrincipalPoint = 1},
       {7, 9, 10, 13}},
  };
  for (const auto& [state, settings, parameters] : cases) {
    EXPECT_EQ(BuildParameterList(state, settings), parameters);
  }
}

TEST(WandFigures, RatingsAndColoursChangeAtTheirLimits) {
  EXPECT_STREQ(WandErrorRating(0.199), "Excellent");
  EXPECT_STREQ(WandErrorRating(0.2), "Great");
  EXPECT_STREQ(WandErrorRating(std::nan("")), "Poor");
  EXPECT_STREQ(WandLengthRating(4.9), "Fair");
  EXPECT_STREQ(WandLengthRating(5), "Poor");
  EXPECT_STREQ(WandLevelName(-1), "");
  EXPECT_STREQ(WandErrorText(WandError::kNone), "No error");
  for (const auto& [error, colour] : {std::pair{0.0, 0xDCDCDCU},
                                      {0.1, 0xAAFFAA},
                                      {0.25, 0xAAFFBF},
                                      {0.4, 0xAAFFFF},
                                      {3, 0xDCDCDC}}) {
    // At 0.25 the lowest byte is 0xBF, which is 21 above 0xAA and a quarter of the way to 0xFF.
    // Errors of 0 and 3 get a grey without the given shade of 0xAA.
    EXPECT_EQ(CoverageColour(error, 0xAA), colour) << error;
  }
  EXPECT_EQ(GradeColour(0, 1, 0xDC), 0xDCFFFFU);
  EXPECT_EQ(GradeColour(1, 1, 0xDC), 0xDCFFDCU);
}

}  // namespace
