#pragma once

#include <string>
#include <vector>

#include "workstation/calibration-engine/matrices/dense_matrix.h"

// How the holes of the measurement matrix are filled and the result is adjusted.
struct FillOptions {
  bool report_errors = true;
  bool skip_bundle_adjustment = false;

  // -2: every camera as the central one; -1: these and the reference sequence; 0: the reference
  // sequence; k > 0: only camera k, counted from 1, as the central one.
  int strategy = -1;
  bool skip_joint_factorisation = false;

  int trials_per_point = 1;            // random samples in the search for the rank-4 basis
  double null_space_threshold = 0.01;  // singular values up to it count as zero
  double rank_tolerance = 1e-6;        // of the rows and columns that the basis is extended to

  double bundle_step_scale = 1;  // a step changing the residuals by less than tolerance / scale
  double bundle_tolerance = 2.22044604925e-14;  // ends the bundle adjustment
  int bundle_steps = 10;                        // most accepted steps
};

// Percentages that describe one chosen strategy.
struct StrategyStatistics {
  int score;    // entries to fill per known entry
  int missing;  // of the sub-problem's entries
  int share;    // of all known entries
};

// How the search for the rank-4 basis went.
struct NullSpaceStats {
  int tried = 0;
  double tried_percent = 0;  // of all sets of four columns
  int used = 0;
  double used_percent = 0;  // of those tried
  int failed = 0;           // columns without a common camera
  int elements = 0;         // of the null-space matrix
};

// What the filling tells about itself.
struct FillInfo {
  std::string strategy;    // "seq" or "cent", as last chosen
  int central_camera = 0;  // counted from 1; 0 for "seq"
  std::vector<StrategyStatistics> strategies;
  std::vector<NullSpaceStats> null_spaces;
  double error_before_factorisation = 0;  // mean image distance of the last merge, pixels
};
