/*
 * Checks the epipolar functions against values that can be worked out by hand, and the robust
 * search and the pair validation against synthetic data. PairOf turns the first two sample sets of
 * a synthetic wand into a pair matrix, which one test then spoils in known columns. The random
 * generator is tested as well, since fixed seeds and replayed files are what make the searches
 * repeatable.
 */
#include "workstation/calibration-engine/projective/epipolar_kernels.h"

#include <gtest/gtest.h>

#include <Eigen/LU>
#include <fstream>
#include <vector>

#include "workstation/base/testing/test_folder.h"
#include "workstation/calibration-engine/matrices/matrix_toolbox.h"
#include "workstation/calibration-engine/projective/pairwise_validation.h"
#include "workstation/calibration-engine/run/calibration_failure.h"
#include "workstation/calibration-engine/testing/synthetic_wand.h"

namespace {

// Two cameras' homogeneous image points, relative to the centres of the images.
RMatrix PairOf(const SyntheticWand& wand) {
  std::vector<double> elements;
  for (int j = 0; j < wand.Marker().cols(); ++j) {
    const float* first = wand.Samples()[0].pPoints + 2 * j;
    const float* second = wand.Samples()[1].pPoints + 2 * j;
    // An x of -1 marks a marker that the camera did not see; a pair needs both views. Six numbers
    // are appended per pair, which the column-major map below turns into one column.
    if (first[0] == -1 || second[0] == -1) continue;
    for (const float* point : {first, second}) {
      elements.insert(elements.end(), {point[0] - 320.0, point[1] - 240.0, 1});
    }
  }
  return Eigen::Map<const Eigen::MatrixXd>(elements.data(), 6, std::ssize(elements) / 6);
}

TEST(CubicRealRoots, FindsOneOrThree) {
  // These are the coefficients of (x - 1)(x - 2)(x - 3). Here q = -1/3 and r = 0, so u is 30
  // degrees and the formulas yield 3, 1 and 2. The test fixes that order too.
  const RMatrix three = CubicRealRoots(Eigen::Vector4d(1, -6, 11, -6));
  ASSERT_EQ(three.Count(), 3);
  EXPECT_NEAR(three.At(0), 3, 1e-9);
  EXPECT_NEAR(three.At(1), 1, 1e-9);
  EXPECT_NEAR(three.At(2), 2, 1e-9);
  const RMatrix one = CubicRealRoots(Eigen::Vector4d(1, 0, 1, 1));
  ASSERT_EQ(one.Count(), 1);
  EXPECT_NEAR(one.At(0), -0.6823278, 1e-7);
}

TEST(SevenPointCubic, IsTheDeterminantOfTheMixture) {
  Eigen::Matrix3d f1, f2;
  f1 << 1, 2, 3, 0, 4, 1, 2, 1, 1;
  f2 << 2, 0, 1, 1, 1, 0, 3, 2, 5;
  const RMatrix c = SevenPointCubic(f1, f2);
  // At 0 and 1 the mixture is f2 and f1 alone; the other two values lie outside that interval,
  // where the identity must hold as well.
  for (double x : {0.0, 1.0, -0.7, 2.5}) {
    const double cubic = ((c.At(0) * x + c.At(1)) * x + c.At(2)) * x + c.At(3);
    EXPECT_NEAR(cubic, (x * f1 + (1 - x) * f2).determinant(), 1e-9);
  }
}

TEST(RansacTrialCount, FallsWithTheShareOfInliers) {
  EXPECT_EQ(RansacTrialCount(50, 50, 7, 0.99), 1);
  EXPECT_NEAR(RansacTrialCount(500, 1000, 7, 0.99), 600, 20);
  // Only 8 of the 99,884,400 possible samples hold nothing but inliers, which asks for about 57
  // million trials.
  EXPECT_GT(RansacTrialCount(8, 50, 7, 0.99), 1e6);
}

TEST(RansacFundamental, SeparatesOutliersFromTruePairs) {
  const SyntheticWand wand({.cameras = 8, .samples = 80}, 3);
  RMatrix pairs = PairOf(wand);
  const int outliers = pairs.Cols() / 3;
  // Row 4 is y in the second image. The alternating sign keeps the outliers from agreeing on one
  // common shift, and as they fill the first columns, the counts below can tell them apart by
  // index.
  for (int j = 0; j < outliers; ++j) pairs.At(4, j) += j % 2 == 0 ? 60 : -60;
  CalibrationRun run{UniformRandom(1), {}};
  const FundamentalModel model = RansacFundamental(pairs, 4, 4, 0.99, run);
  ASSERT_EQ(model.inliers.Count(), pairs.Cols());
  int kept_outliers = 0, kept_inliers = 0;
  for (int j = 0; j < pairs.Cols(); ++j) {
    (j < outliers ? kept_outliers : kept_inliers) += model.inliers.At(j) != 0;
  }
  EXPECT_LE(kept_outliers, 2);  // an epipolar line may happen to run along the error
  EXPECT_EQ(kept_inliers, pairs.Cols() - outliers);
  EXPECT_LT(Mean(SampsonDistances(
                     FitFundamental(SelectCols(pairs, 0, 5, Range(outliers, pairs.Cols() - 1))),
                     SelectCols(pairs, 0, 5, Range(outliers, pairs.Cols() - 1))))
                .At(0),
            0.05);
}

TEST(ValidateByPairs, NamesACameraWithoutEnoughSharedSamples) {
  RMatrix visibility = Ones(2, 10);
  // Camera 1 loses four of the ten samples. The failure is expected to name camera 0, so cameras
  // count from 0 here.
  for (int j = 0; j < 4; ++j) visibility.At(1, j) = 0;  // six shared
  CalibrationRun run{UniformRandom(1), {}};
  try {
    ValidateByPairs(Ones(6, 10), visibility, 10, run);
    ADD_FAILURE();
  } catch (const CalibrationFailure& failure) {
    EXPECT_EQ(failure.GetCameras(), std::vector{0});
  }
}

TEST(UniformRandom, GivesTheSameNumbersForTheSameSeed) {
  UniformRandom random(1);  // 41 and 18467 of 32768
  // Dividing by a power of two is exact in a double, so the values can be compared without a
  // tolerance.
  EXPECT_EQ(random(), 41 / 32768.0);
  EXPECT_EQ(random(), 18467 / 32768.0);
}

TEST(UniformRandom, ReplaysAFileFromItsStartAndRefusesABadOne) {
  const TestFolder folder;
  const std::string path = folder / "r.bin";
  std::vector<double> numbers(UniformRandom::kReplayCount, 0.25);
  // The first number differs from the rest so that the wrap-around after the last one can be
  // recognised.
  numbers.front() = 0.5;
  const auto write = [&](size_t count) {
    // The temporary stream closes at the end of the statement, so the file is complete before it
    // is read.
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(numbers.data()),
               static_cast<std::streamsize>(count * sizeof(double)));
  };
  UniformRandom random(1);
  write(numbers.size() - 1);
  EXPECT_FALSE(random.ReplayFrom(path));
  write(numbers.size());
  ASSERT_TRUE(random.ReplayFrom(path));
  for (size_t i = 0; i < numbers.size(); ++i) EXPECT_EQ(random(), numbers[i]);
  EXPECT_EQ(random(), 0.5);
  // A 1 lies outside the accepted range, so one such number at the very end must make the whole
  // file fail.
  numbers.back() = 1;
  write(numbers.size());
  EXPECT_FALSE(random.ReplayFrom(path));
}

}  // namespace
