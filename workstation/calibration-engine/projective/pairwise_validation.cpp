/*
 * Checks which samples of each camera agree with the epipolar geometry shared with other cameras.
 * ValidateByPairs takes the cameras in descending order of their sample counts and replaces each
 * visibility row by its validated part, so later cameras are compared with rows already reduced.
 * For one camera, ValidateCamera picks partners and runs RansacFundamental on the shared samples.
 * That loop draws seven pairs, solves for up to three candidate matrices and hands them to
 * RansacSearch, which keeps the best one and lowers the number of trials still required.
 */
#include "workstation/calibration-engine/projective/pairwise_validation.h"

#include <cmath>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "workstation/calibration-engine/matrices/matrix_decompositions.h"
#include "workstation/calibration-engine/matrices/matrix_toolbox.h"
#include "workstation/calibration-engine/projective/epipolar_kernels.h"
#include "workstation/calibration-engine/run/calibration_failure.h"

namespace {

constexpr int kSampleSize = 7;
constexpr int kLeastInliers = 8;  // a model must have more
constexpr double kMostTrials = 100000;
constexpr double kRefitConfidence = 0.95;

// The search for the best model: the outputs and the bookkeeping that decides when to stop.
class RansacSearch {
 public:
  RansacSearch(const RMatrix& pairs, double threshold, double refit_threshold, double confidence)
      : pairs_(pairs),
        threshold_(threshold),
        refit_threshold_(refit_threshold),
        confidence_(confidence) {
    // If no model is ever accepted, this all-zero mask is the result and no pair counts as an
    // inlier.
    best_.inliers = Zeros(1, pairs.Cols());
  }

  bool NeedsMoreThan(int trials) const { return required_ > trials; }

  void Consider(const RMatrix& candidate) {
    const RMatrix distances = SampsonDistances(candidate, pairs_);
    KeepIfBetter(candidate, distances < threshold_, confidence_);

    const RMatrix tight = distances < refit_threshold_;
    // The tight set must reach halfway from 8 to the best count: for 28 inliers, (28 - 8) * 0.5 +
    // 8 = 18. The best count may just have been raised by this same candidate.
    if (CountOf(tight) < (best_count_ - kLeastInliers) * 0.5 + kLeastInliers) return;
    const RMatrix refit = FitFundamental(SelectCols(pairs_, 0, 5, Find(tight)));
    // Scored over all pairs with the ordinary threshold, so that the refit's count is comparable
    // with that of the other models.
    KeepIfBetter(refit, SampsonDistances(refit, pairs_) < threshold_, kRefitConfidence);
  }

  const FundamentalModel& Best() const { return best_; }

 private:
  static int CountOf(const RMatrix& mask) { return static_cast<int>(mask.Values().sum()); }

  void KeepIfBetter(const RMatrix& f, const RMatrix& inliers, double confidence) {
    const int count = CountOf(inliers);
    // The count starts at 8, so the first model kept has at least 9 inliers. On a tie the earlier
    // model stays.
    if (count <= best_count_) return;
    best_ = {f, inliers};
    best_count_ = count;
    // The minimum lets the limit fall but never rise again.
    required_ =
        std::min(required_, RansacTrialCount(count, pairs_.Cols(), kSampleSize, confidence));
  }

  const RMatrix& pairs_;
  const double threshold_;
  const double refit_threshold_;
  const double confidence_;
  FundamentalModel best_;
  int best_count_ = kLeastInliers;
  double required_ = kMostTrials;
};

// Moves a random choice of columns to the front of the pool.
void DrawSample(std::vector<int>& pool, UniformRandom& random) {
  const int n = static_cast<int>(pool.size());
  for (int i = 1; i <= kSampleSize; ++i) {
    // Position j lies between i - 1 and n - 1, so columns already drawn stay in front and the
    // seven are distinct. With n = 10, i = 1 and a random value of 0.35, ceil(3.15) + 0 gives 4.
    // The pool needs at least seven entries.
    const int j = static_cast<int>(std::ceil(random() * (n - i))) + i - 1;
    std::swap(pool[i - 1], pool[j]);
  }
}

RMatrix SampleColumns(const RMatrix& pairs, const std::vector<int>& pool) {
  RMatrix sample(6, kSampleSize);
  for (int i = 0; i < kSampleSize; ++i) sample.Values().col(i) = pairs.Values().col(pool[i]);
  return sample;
}

int LargestOf(const RMatrix& row) {
  Eigen::Index largest;
  row.Values().row(0).maxCoeff(&largest);
  return static_cast<int>(largest);
}

// The camera that sees most of the marked samples. None when no camera sees any.
std::optional<int> PartnerFor(const Eigen::RowVectorXd& samples, const RMatrix& visibility) {
  Eigen::Index partner;
  // The product counts for every camera how many of the marked samples it sees.
  const double most = (visibility.Values() * samples.transpose()).maxCoeff(&partner);
  return most > 0 ? std::optional(static_cast<int>(partner)) : std::nullopt;
}

RMatrix PairMatrix(const RMatrix& measurements, int first, int second, const RMatrix& samples) {
  RMatrix pairs(6, samples.Count());
  for (int i = 0; i < samples.Count(); ++i) {
    const auto column = measurements.Values().col(static_cast<int>(samples.At(i)));
    // Column i belongs to samples[i], which lets ValidateCamera map the inlier mask back to sample
    // numbers.
    pairs.Values().col(i) << column.segment<3>(3 * first), column.segment<3>(3 * second);
  }
  return pairs;
}

// The samples of a camera that fit those of the others, whose visibility is given. Most are checked
// against the first partner; what that one didn't see, further ones may have.
Eigen::RowVectorXd ValidateCamera(const RMatrix& measurements, int camera,
                                  const Eigen::RowVectorXd& seen, const RMatrix& others,
                                  double tolerance, CalibrationRun& run) {
  constexpr int kLeastForFurther = 20;  // fewer could keep the search busy in vain
  Eigen::RowVectorXd trusted = Eigen::RowVectorXd::Zero(seen.size());
  Eigen::RowVectorXd unchecked = seen;
  // The first partner needs enough shared samples for one RANSAC draw; after that the higher limit
  // applies.
  int least_shared = kSampleSize;
  // Ends because a partner sees at least one unchecked sample, and every shared sample is checked
  // off in its round.
  while (const std::optional<int> partner = PartnerFor(unchecked, others)) {
    // Built from seen rather than unchecked: samples judged earlier still support the model, but
    // keep their first verdict below.
    const RMatrix shared = Find(seen.cwiseProduct(others.Values().row(*partner)));
    if (shared.Count() < least_shared) break;
    least_shared = kLeastForFurther;
    const RMatrix pairs = PairMatrix(measurements, camera, *partner, shared);
    const RMatrix inliers = RansacFundamental(pairs, tolerance, tolerance, 0.99, run).inliers;
    for (int i = 0; i < shared.Count(); ++i) {
      const int sample = static_cast<int>(shared.At(i));
      if (unchecked[sample] != 0) trusted[sample] = inliers.At(i);
      unchecked[sample] = 0;
    }
  }
  // Unchanged means that no partner shared enough samples; a camera that saw nothing ends here
  // too. Samples still unchecked after a successful round stay at 0 and are dropped.
  if (unchecked == seen) {
    throw CalibrationFailure("no other camera has seen enough of the same samples", {camera});
  }
  return trusted;
}

}  // namespace

RMatrix MarkProcessed(const RMatrix& row, int i) {
  RMatrix marked = row;
  // Sample counts are not negative, so -1 ranks below all of them: 5, 9, 7 becomes 5, -1, 7, and
  // camera 2 is next.
  marked.At(i) = -1;
  return marked;
}

int SevenPointSolutions(const RMatrix& sample, RMatrix out[3]) {
  const RMatrix null_space = Null(EpipolarDesignMatrix(sample));
  if (null_space.Cols() != 2) return 0;  // more dimensions: the points do not fix a pencil
  const RMatrix f1 = Reshape(SubMatrix(null_space, 0, 8, 0, 0), 3, 3);
  const RMatrix f2 = Reshape(SubMatrix(null_space, 0, 8, 1, 1), 3, 3);
  const RMatrix roots = CubicRealRoots(SevenPointCubic(f1, f2));
  // Any mix t * f1 + (1 - t) * f2 satisfies the seven pairs; the cubic's roots select the singular
  // ones, as a fundamental matrix must be. A cubic has at most three real roots, which fits the
  // size of out.
  for (int i = 0; i < roots.Count(); ++i) out[i] = f1 * roots.At(i) + f2 * (1 - roots.At(i));
  return roots.Count();
}

FundamentalModel RansacFundamental(const RMatrix& pairs, double threshold, double refit_threshold,
                                   double confidence, CalibrationRun& run) {
  RansacSearch search(pairs, threshold, refit_threshold, confidence);
  std::vector<int> pool(pairs.Cols());
  std::iota(pool.begin(), pool.end(), 0);
  for (int trials = 0; search.NeedsMoreThan(trials);) {
    run.ThrowIfCancelled();
    DrawSample(pool, run.random);
    // Samples without a solution count as well, so the loop ends after 100000 draws at the latest.
    ++trials;
    RMatrix candidates[3];
    const int count = SevenPointSolutions(SampleColumns(pairs, pool), candidates);
    for (int i = 0; i < count; ++i) search.Consider(candidates[i]);
  }
  return search.Best();
}

RMatrix ValidateByPairs(const RMatrix& measurements, const RMatrix& visibility, double tolerance,
                        CalibrationRun& run) {
  RMatrix validated = visibility;
  RMatrix remaining = visibility.Values().rowwise().sum().transpose();
  for (int processed = 0; processed < visibility.Rows(); ++processed) {
    const int camera = LargestOf(remaining);
    remaining = MarkProcessed(remaining, camera);
    const Eigen::RowVectorXd seen = validated.Values().row(camera);
    // The row is copied first, then cleared, so that the camera can't be chosen as its own
    // partner.
    validated.Values().row(camera).setZero();
    validated.Values().row(camera) =
        ValidateCamera(measurements, camera, seen, validated, tolerance, run);
  }
  return validated;
}
