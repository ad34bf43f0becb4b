#include "workstation/tracking/solvers/pattern_search.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace {

// Depth first: each point takes a measurement that keeps its distances to all that were chosen
// before it, or goes without.
class PatternWalk {
 public:
  PatternWalk(const PatternQuery& query, const MarkerCloud& cloud)
      : query_(query),
        cloud_(cloud),
        size_(static_cast<int>(query.pattern.size())),
        most_count_(std::min(size_, query.most_count)) {
    match_.measurements.assign(size_, kNoIndex);
  }

  std::vector<PatternMatch> Run() {
    // The many ways to leave points of a large pattern out would use up all steps.
    if (size_ > kSmallPattern) {
      fullest_ = most_count_;
      Choose(0, kNoIndex);
    }
    if (found_.empty()) {
      fullest_ = steps_ = 0;
      Choose(0, kNoIndex);
    }
    std::erase_if(found_, [&](const PatternMatch& match) { return match.count < WantedCount(); });
    std::sort(found_.begin(), found_.end(), [](const PatternMatch& a, const PatternMatch& b) {
      return a.count != b.count ? a.count > b.count : a.squared_error < b.squared_error;
    });
    return std::move(found_);
  }

 private:
  // Keeps a search to a few milliseconds.
  static constexpr int kMostSteps = 20'000;
  static constexpr int kSmallPattern = 6;

  int WantedCount() const { return std::max(query_.least_count, fullest_ - query_.slack); }

  // The anchor is the first point that has a measurement.
  void Choose(int point, int anchor) {
    if (match_.count + size_ - point < WantedCount() || ++steps_ > kMostSteps) return;
    if (point == size_) {
      fullest_ = std::max(fullest_, match_.count);
      found_.push_back(match_);
      return;
    }
    bool has_fit = false;
    if (match_.count == most_count_) {
      // It goes without the others.
    } else if (anchor == kNoIndex) {
      cloud_.ForEach([&](int measurement) { Try(point, measurement, point); });
    } else {
      const float distance = Distance(query_.pattern[point], query_.pattern[anchor]);
      const float least = std::max(distance - query_.tolerance, 0.0F);
      cloud_.ForEachNear(cloud_.GetPosition(match_.measurements[anchor]),
                         distance + query_.tolerance, [&](int measurement, float squared) {
                           if (squared >= least * least) has_fit |= Try(point, measurement, anchor);
                         });
    }
    // What keeps its distances to three others is hardly an accident.
    if (!has_fit || match_.count < 3 || most_count_ < size_) Choose(point + 1, anchor);
  }

  bool Try(int point, int measurement, int anchor) {
    if (!query_.admits(point, measurement)) return false;
    const std::optional<float> added = GetSquaredError(point, measurement);
    if (!added) return false;
    const float error_before = match_.squared_error;
    match_.measurements[point] = measurement;
    match_.squared_error += *added;
    ++match_.count;
    Choose(point + 1, anchor);
    --match_.count;
    match_.squared_error = error_before;
    match_.measurements[point] = kNoIndex;
    return true;
  }

  // Empty when it doesn't fit.
  std::optional<float> GetSquaredError(int point, int measurement) const {
    float sum = 0;
    for (int other = 0; other < point; ++other) {
      const int chosen = match_.measurements[other];
      if (chosen == kNoIndex) continue;
      const float error = Distance(cloud_.GetPosition(measurement), cloud_.GetPosition(chosen)) -
                          Distance(query_.pattern[point], query_.pattern[other]);
      if (chosen == measurement || !(std::abs(error) <= query_.tolerance)) return {};
      sum += error * error;
    }
    return sum;
  }

  const PatternQuery& query_;
  const MarkerCloud& cloud_;
  const int size_;
  const int most_count_;
  PatternMatch match_;  // as far as it has got
  std::vector<PatternMatch> found_;
  int fullest_ = 0;
  int steps_ = 0;
};

}  // namespace

std::vector<PatternMatch> FindPattern(const PatternQuery& query, const MarkerCloud& cloud) {
  return PatternWalk(query, cloud).Run();
}

PointPairs GetMatchedPairs(std::span<const CVector3> pattern, std::span<const int> measurements,
                           const MarkerCloud& cloud) {
  PointPairs pairs;
  pairs.reserve(pattern.size());
  for (size_t i = 0; i < pattern.size(); ++i) {
    if (measurements[i] != kNoIndex) {
      pairs.push_back({pattern[i], cloud.GetPosition(measurements[i])});
    }
  }
  return pairs;
}
