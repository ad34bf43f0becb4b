/*
 * Runs the whole calibration on synthetic wand pictures whose true cameras and points are known,
 * and checks the results, the return value or the reported text. The fixture hands a wand's
 * samples to the engine together with its own options, result records and point buffer, and a
 * comparison then measures the results against the wand. These members are refilled by the
 * fixture's next run, so a test has to check one run before it starts another. Options, by
 * contrast, stay as a test set them until it changes them.
 */
#include "workstation/calibration-engine/calibration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <optional>
#include <random>
#include <string>
#include <vector>

#include "workstation/calibration-engine/testing/synthetic_wand.h"

namespace {

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::HasSubstr;
using ::testing::Le;
using ::testing::Lt;

// Lives outside the fixture because the callback lambda captures nothing and can reach only such a
// variable. Lines add up over the runs of one test, so a match may stem from an earlier run.
std::vector<std::string> reported_lines;

// GoogleTest builds a new fixture for each test, so options set by one test never reach the next.
class CalibrationTest : public testing::Test {
 protected:
  CalibrationTest() {
    reported_lines.clear();
    SetOutputCallback([](int, const char* text) { reported_lines.emplace_back(text); });
  }
  ~CalibrationTest() override { SetOutputCallback(nullptr); }

  // What a camera saw, with so many percent of it anywhere in the image instead.
  static std::vector<float> Spoil(const SyntheticWand& wand, int camera, int percent) {
    // iFrames counts samples, and each takes two floats, x and then y.
    const CALIB_PARAM& seen = wand.Samples()[camera];
    std::vector<float> points(seen.pPoints, seen.pPoints + 2 * seen.iFrames);
    // The fixed seed makes the same samples wrong on each call.
    std::mt19937 random(1);
    for (size_t i = 0; i < points.size(); i += 2) {
      // With 0 percent every sample is skipped and a plain copy comes back; with 100 none is. A
      // sample that the camera missed can be replaced too, and then looks like a sighting.
      if (static_cast<int>(random() % 100) >= percent) continue;
      points[i] = static_cast<float>(random() % SyntheticWand::kWidth);
      points[i + 1] = static_cast<float>(random() % SyntheticWand::kHeight);
    }
    return points;
  }

  // Holds only a reference, so the vector has to outlive the run. It must have two floats for each
  // sample of the camera, because the sample count is left as it was.
  struct Replacement {
    int camera;
    const std::vector<float>& points;
  };
  int Calibrate(const SyntheticWand& wand, int seed,
                const std::optional<Replacement>& replacement = {}) {
    std::vector<CALIB_PARAM> samples = wand.Samples();
    // Only the local copy is redirected; the wand keeps its own pictures for the comparison.
    if (replacement) samples[replacement->camera].pPoints = replacement->points.data();
    results_.assign(wand.Samples().size(), {});
    // Three floats for each wand sample. The buffer is sized before its address is handed out,
    // since a later resize could move it.
    points_.assign(3 * wand.Marker().cols(), 0);
    results_[0].iWandPoints = static_cast<int>(wand.Marker().cols());
    results_[0].pWandPoints = points_.data();
    return CalibrateWithControl(static_cast<int>(results_.size()), samples.data(), results_.data(),
                                options_, {.cancel = {}, .seed = seed});
  }

  void FillUpTo(int cameras) {
    // Without the flag the engine would ignore the number and keep its default of 10.
    options_.flags |= OPT_NUM_CAMS_FILL;
    options_.cameras_to_fill = cameras;
  }

  CALIB_OPTION options_ = {};
  std::vector<CALIB_RESULT> results_;
  std::vector<float> points_;
};

// The wand stays the same, so only the engine's own random choices differ between the two runs.
TEST_F(CalibrationTest, FindsTheCamerasWhateverTheSeed) {
  const SyntheticWand wand({.cameras = 6, .samples = 100}, 2);
  for (int seed : {1, 2}) {
    ASSERT_EQ(Calibrate(wand, seed), 1);
    const CalibrationAccuracy accuracy = CalibrationComparison(wand, results_).Compare();
    EXPECT_LT(accuracy.mean_2d_error, 0.12);
    EXPECT_LT(accuracy.points_rms, 2);
    EXPECT_LT(accuracy.worst_centre, 37);
    EXPECT_LT(accuracy.worst_axis, 0.5);
    EXPECT_LT(accuracy.worst_focal_length, 0.8);
    EXPECT_TRUE(accuracy.left_handed);
  }
}

// Slots 4 to 27 and the points belong together, in the promised frame.
TEST_F(CalibrationTest, ResultsHangTogether) {
  const SyntheticWand wand({.cameras = 5, .samples = 60}, 6);
  ASSERT_EQ(Calibrate(wand, 1), 1);
  ASSERT_EQ(results_[0].iWandPoints, 60);
  // One column for each point; a mean of zero puts the origin at the centre of the wand points.
  Eigen::Vector3f mean_point = Eigen::Map<Eigen::Matrix3Xf>(points_.data(), 3, 60).rowwise().mean();
  EXPECT_LT(mean_point.norm(), 1e-5);
  double distance = 0, error = 0;
  int observations = 0;
  for (size_t i = 0; i < results_.size(); ++i) {
    const CALIB_RESULT& result = results_[i];
    const Eigen::Map<const Eigen::Matrix3f> k(result.K), r(result.R);
    const Eigen::Map<const Eigen::Vector3f> t(result.t), centre(result.C);
    EXPECT_EQ(result.iResX, 640);
    EXPECT_EQ(result.iResY, 480);
    // K comes with its sign turned, so K(2,2) is -1 and the focal lengths are negative. The
    // quotient below removes the sign: -320 / -1 gives 320. In the projection the division by the
    // third coordinate does the same.
    EXPECT_LT(k(0, 0), 0);
    EXPECT_LT(k(1, 1), 0);
    EXPECT_NEAR(k(2, 2), -1, 1e-5);
    EXPECT_NEAR(k(0, 2) / k(2, 2), 320, 20);
    // The translation is -R * C, so adding R * C must leave nothing.
    EXPECT_LT((t + r * centre).norm(), 1e-5);
    distance += centre.norm() / static_cast<double>(results_.size());
    for (int j = 0; j < 60; ++j) {
      const float* pixel = wand.Samples()[i].pPoints + 2 * j;
      // An x of -1 marks a sample that the camera did not see.
      if (pixel[0] == -1) continue;
      const Eigen::Vector3f point(points_.data() + 3 * j);
      const Eigen::Vector2f projected = (k * (r * point + t)).hnormalized();
      error += (projected - Eigen::Vector2f(pixel[0], pixel[1])).norm();
      ++observations;
    }
  }
  // Pictures alone do not tell the size of the scene, so the scale is fixed by a mean camera
  // distance of 2 from the origin.
  EXPECT_NEAR(distance, 2, 1e-4);
  EXPECT_LT(error / observations, 0.3);
}

TEST_F(CalibrationTest, TakesTheLensDistortionOut) {
  // In wand 71 noise pulls strongly at the principal points.
  for (unsigned wand_seed : {2, 71}) {
    const SyntheticWand wand({.cameras = 6, .samples = 100, .k1 = -0.1}, wand_seed);
    ASSERT_EQ(Calibrate(wand, 1), 1);
    const CalibrationAccuracy accuracy = CalibrationComparison(wand, results_).Compare();
    EXPECT_LT(accuracy.mean_2d_error, 0.18);
    EXPECT_LT(accuracy.points_rms, 2);
    // The distortion grows with r² * (k1 + r² * k2), so k1 and k2 can make up for each other. Only
    // their sum at r² = 0.16 is checked: k1 = -0.12 with k2 = 0.125 gives -0.12 + 0.02 = -0.1 and
    // passes.
    for (const CALIB_RESULT& result : results_) {  // by how much it bends near the edge
      constexpr float kSquare = 0.16F;
      EXPECT_NEAR(result.distortion[0] + kSquare * result.distortion[1], -0.1, 0.01);
    }
  }
}

TEST_F(CalibrationTest, LooksOnlyForTheLensTermsThatAreSwitchedOn) {
  const SyntheticWand wand(
      {.cameras = 6, .samples = 200, .noise = 0.05, .k1 = -0.1, .p1 = 0.006, .p2 = -0.004}, 2);
  // The second flag makes the zeroed update switches count. With the defaults, later iterations
  // would turn on the principal point, even where a case wants it off.
  options_.flags = OPT_RADIAL_PARAMS | OPT_RADIAL_UPDATE;
  options_.radial_parameters[0] = 50;
  for (const int switches : {0b00001, 0b11000, 0b11001, 0b11110}) {  // p2, p1, k2, k1, centre
    SCOPED_TRACE(switches);
    const auto is_on = [&](int term) { return (switches >> term & 1) != 0; };
    // Bit 0 goes to entry 1, the principal point, and bit 4 to entry 5, p2; entry 0 is the field
    // of view. 0b11001 thus asks for the centre, p1 and p2.
    for (int term = 0; term < 5; ++term) options_.radial_parameters[1 + term] = is_on(term);
    // k1 is on in all four cases, whatever its bit says, because the wand's lenses have it.
    options_.radial_parameters[2] = 1;
    ASSERT_EQ(Calibrate(wand, 1), 1);
    for (const CALIB_RESULT& result : results_) {
      // 319.5 is the middle of pixels 0 to 639. It must come back exactly if the principal point
      // is not looked for.
      EXPECT_EQ(result.distortion_k[2] != 319.5F, is_on(0));
      EXPECT_EQ(result.distortion[1] != 0, is_on(2));
      // A tolerance of 0 demands exactly 0 from a term that is off.
      EXPECT_NEAR(result.distortion[2], is_on(3) ? 0.006 : 0, is_on(3) ? 0.002 : 0);
      EXPECT_NEAR(result.distortion[3], is_on(4) ? -0.004 : 0, is_on(4) ? 0.002 : 0);
    }
    // 0b00001 leaves the wand's tangential distortion uncorrected, so the camera centres are not
    // held to the limit there.
    if (!is_on(3)) continue;
    EXPECT_LT(CalibrationComparison(wand, results_).Compare().worst_centre, 6);
  }
}

TEST_F(CalibrationTest, CalibratesFromNoisyPicturesButCallsThatPoor) {
  for (const unsigned wand_seed : {1, 2, 3}) {
    const SyntheticWand wand({.cameras = 8, .samples = 300, .noise = 1.5}, wand_seed);
    ASSERT_EQ(Calibrate(wand, 1), 1);
    // A poor fit still returns 1; only the reported rating tells it from a good one.
    EXPECT_THAT(reported_lines, Contains(HasSubstr("(Poor)")));
    EXPECT_LT(CalibrationComparison(wand, results_).Compare().worst_centre, 100);
  }
}

TEST_F(CalibrationTest, StandsMissingAndWrongObservations) {
  const SyntheticWand wand(
      {.cameras = 7, .samples = 120, .missing_share = 0.3, .outlier_share = 0.04}, 3);
  FillUpTo(4);
  ASSERT_EQ(Calibrate(wand, 1), 1);
  const CalibrationAccuracy accuracy = CalibrationComparison(wand, results_).Compare();
  EXPECT_LT(accuracy.mean_2d_error, 0.14);
  EXPECT_LT(accuracy.points_rms, 3);
}

TEST_F(CalibrationTest, StandsThatHalfTheCamerasAreHiddenAtAnyTime) {
  for (unsigned wand_seed : {1, 2, 3}) {
    const SyntheticWand wand({.cameras = 8, .samples = 200, .hidden_cameras = 4}, wand_seed);
    ASSERT_EQ(Calibrate(wand, 1), 1);
    EXPECT_LT(CalibrationComparison(wand, results_).Compare().points_rms, 2);
  }
}

// A watch or a flickering reflection, while the marker is hidden from that camera.
TEST_F(CalibrationTest, StandsACameraThatOftenSeesSomethingElse) {
  for (unsigned wand_seed : {1, 2, 3}) {
    const SyntheticWand wand({.cameras = 8, .samples = 300}, wand_seed);
    const std::vector<float> spoilt = Spoil(wand, 2, 40);
    ASSERT_EQ(Calibrate(wand, 1, Replacement{2, spoilt}), 1);
    // Random pixels are often hundreds of pixels off, so even a few of them in the mean would
    // break this limit. The spoilt camera can meet it only if they are left out.
    for (const CALIB_RESULT& result : results_) EXPECT_LT(result.mean2Derr, 0.15);
    EXPECT_LT(CalibrationComparison(wand, results_).Compare().worst_centre, 10);
  }
}

TEST_F(CalibrationTest, NamesTheCameraThatFitsNoOther) {
  const SyntheticWand wand({.cameras = 6, .samples = 200}, 1);
  const std::vector<float> spoilt = Spoil(wand, 4, 100);
  EXPECT_EQ(Calibrate(wand, 1, Replacement{4, spoilt}), 0);
  // Reports count cameras from one, so index 4 is Camera5.
  EXPECT_THAT(reported_lines, Contains(HasSubstr("[ERROR] Camera5: ")));
}

// Most of what it saw still fits, but the place where it points now is another.
TEST_F(CalibrationTest, NamesTheCameraThatWasTurnedMeanwhile) {
  const SyntheticWand wand({.cameras = 6, .samples = 300}, 1);
  const LensModel& lens = wand.Cameras()[2].lens;
  const Eigen::Matrix3d k = lens.IntrinsicMatrix();
  // For a camera that turns about its own centre, K * R * K⁻¹ maps old pixels to new ones whatever
  // the depth. At a focal length of 500 pixels, 0.03 radians shift the image centre by about 15
  // pixels.
  const Eigen::Matrix3d turned_from_pixel =
      k * Eigen::AngleAxisd(0.03, Eigen::Vector3d::UnitY()) * k.inverse();
  std::vector<float> points = Spoil(wand, 2, 0);
  // Samples 220 to 299 are turned, the last 80 of 300; the first 220 keep their place.
  for (size_t i = 2 * 220; i < points.size(); i += 2) {
    // The mark for an unseen sample must stay -1, or the turn would make a sighting of it.
    if (points[i] == -1) continue;
    const Eigen::Vector3d pixel(points[i], points[i + 1], 1);
    const Eigen::Vector2d turned = (turned_from_pixel * pixel).hnormalized();
    points[i] = static_cast<float>(turned.x());
    points[i + 1] = static_cast<float>(turned.y());
  }
  EXPECT_EQ(Calibrate(wand, 1, Replacement{2, points}), 0);
  EXPECT_THAT(reported_lines, Contains(HasSubstr("Camera3: moved while the marker was waved")));

  // A lamp that it saw instead at the end is no turn.
  points = Spoil(wand, 2, 0);
  // The last 30 samples all become pixel (400, 200), even those in which the camera saw nothing.
  for (size_t i = 2 * 270; i < points.size(); ++i) points[i] = i % 2 == 0 ? 400.0F : 200.0F;
  EXPECT_EQ(Calibrate(wand, 1, Replacement{2, points}), 1);
}

TEST_F(CalibrationTest, SaysWhyTooFewSamplesFail) {
  const SyntheticWand wand({.cameras = 4, .samples = 19}, 1);
  EXPECT_EQ(Calibrate(wand, 1), 0);
  // The image size is filled in although the calibration failed.
  EXPECT_EQ(results_[3].iResX, 640);
  EXPECT_THAT(reported_lines, Contains(HasSubstr("[ERROR] Not enough cameras or images\n")));
  EXPECT_THAT(reported_lines,
              Contains(AllOf(HasSubstr("Only "),
                             HasSubstr("points survived validation and packing: probably not "
                                       "enough points for reliable selfcalibration\n"))));
  EXPECT_THAT(reported_lines, Contains(HasSubstr("Matrix Error\n")));
}

TEST_F(CalibrationTest, FailsWithoutACrashOnHopelessInput) {
  const SyntheticWand wand({.cameras = 2, .samples = 40}, 1);
  EXPECT_EQ(Calibrate(wand, 1), 0);
  EXPECT_EQ(CalibrateWithControl(0, nullptr, nullptr, options_, {}), 0);
  // The leading :: picks the engine's function, which the fixture's method of the same name would
  // otherwise hide.
  EXPECT_EQ(::Calibrate(2, wand.Samples().data(), results_.data(), nullptr), 0);

  // One camera that sees nothing, and one with fewer samples than the first.
  const SyntheticWand more({.cameras = 4, .samples = 40}, 1);
  const std::vector<float> blind(80, -1);
  std::vector<CALIB_PARAM> samples = more.Samples();
  // The flag makes the zero in the options count instead of the default of 3 iterations.
  options_.flags = OPT_GLOBAL_ITER_MAX;  // of 0
  EXPECT_EQ(Calibrate(more, 1), 0);
  // Put back, so that the next failures come from the samples and not from the iteration limit.
  options_ = {};
  samples[1].pPoints = blind.data();
  samples[2].iFrames = 3;
  // Clears the point buffer's address as well, so these runs pass none.
  results_.assign(4, {});
  const auto calibrate = [&] {
    return CalibrateWithControl(4, samples.data(), results_.data(), options_,
                                {.cancel = {}, .seed = 1});
  };
  EXPECT_EQ(calibrate(), 0);
  for (CALIB_PARAM& camera : samples) camera.iFrames = 0;
  EXPECT_EQ(calibrate(), 0);
}

// The figures that the engine has to reach over many seeds. Every seed is fixed, so it always does
// the same work: a quarter of a minute in the release build, the only one in which it is run.
TEST_F(CalibrationTest, AccuracyOverManySeeds) {
  constexpr int kSeeds = 10;
  struct Case {
    const char* name;
    SyntheticWandSettings settings;
    int cameras_to_fill;
    double error_2d, points, centre, axis, focal_length;
  };
  // A limit so high that the figure is in effect not checked for that case.
  constexpr double kAny = 1e9;
  const std::vector<Case> cases = {
      {"8 cameras, 300 samples", {.cameras = 8, .samples = 300}, 10, 0.13, 1.2, 20, 0.3, 0.5},
      {"6 cameras, 100 samples", {.cameras = 6, .samples = 100}, 10, 0.12, 2, kAny, kAny, kAny},
      {"k1 = -0.1", {.k1 = -0.1}, 10, 0.18, 2, kAny, kAny, kAny},
      {"no noise", {.noise = 0}, 10, 0.01, 0.2, 5, 0.1, 0.1},
      {"35 % missing", {.missing_share = 0.35}, 4, 0.13, 2, kAny, kAny, kAny},
      {"5 % outliers", {.outlier_share = 0.05}, 10, 0.13, 2, kAny, kAny, kAny},
  };
  for (const Case& c : cases) {
    // Set for each case, because the 4 of one case would otherwise carry over to the next.
    FillUpTo(c.cameras_to_fill);
    int accurate_points = 0;
    for (int seed = 1; seed <= kSeeds; ++seed) {
      SCOPED_TRACE(std::string(c.name) + ", seed " + std::to_string(seed));
      // The seed changes both the scene and the engine's random choices.
      const SyntheticWand wand(c.settings, static_cast<unsigned>(seed));
      ASSERT_EQ(Calibrate(wand, seed), 1);
      const CalibrationAccuracy accuracy = CalibrationComparison(wand, results_).Compare();
      EXPECT_THAT(accuracy.mean_2d_error, Le(c.error_2d));
      EXPECT_THAT(accuracy.worst_centre, Lt(c.centre));
      EXPECT_THAT(accuracy.worst_axis, Lt(c.axis));
      EXPECT_THAT(accuracy.worst_focal_length, Lt(c.focal_length));
      EXPECT_TRUE(accuracy.left_handed);
      // Adds 1 if the points are close enough. Unlike the other limits, which each seed must meet,
      // this one may be missed by 2 seeds of 10.
      accurate_points += accuracy.points_rms <= c.points;
    }
    EXPECT_GE(accurate_points, kSeeds * 8 / 10) << c.name;
  }
}

}  // namespace
