#pragma once

#include <functional>
#include <limits>
#include <span>
#include <vector>

#include "workstation/tracking/solvers/marker_cloud.h"

// Measurements that lie to each other as the points of a pattern do. They may be its mirror image.
struct PatternMatch {
  Assignment measurements;  // by point of the pattern
  int count = 0;            // of those that were found
  float squared_error = 0;  // of all their distances, square metres
};

struct PatternQuery {
  std::span<const CVector3> pattern;
  float tolerance = 0;  // of each distance, metres
  int least_count = 3;
  // Matches are of interest that have up to so many points fewer than the fullest.
  int slack = 0;
  // Whether a point of the pattern may be this measurement at all.
  std::function<bool(int point, int measurement)> admits;
  // Looks for no fuller ones, when these have turned out to be accidents.
  int most_count = std::numeric_limits<int>::max();
};

// The fullest matches first, and among equals the best. In a cloud so dense that almost anything
// matches, it gives up with what it has.
std::vector<PatternMatch> FindPattern(const PatternQuery& query, const MarkerCloud& cloud);

// The points of a match with their measurements.
PointPairs GetMatchedPairs(std::span<const CVector3> pattern, std::span<const int> measurements,
                           const MarkerCloud& cloud);
