#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <vector>

#include "workstation/calibration-engine/files/result_block.h"
#include "workstation/calibration-engine/files/result_cipher.h"
#include "workstation/calibration-engine/run/calibration_records.h"
#include "workstation/calibration-engine/run/engine_output.h"

// The exported functions of the calibration engine, callable by name from outside programs. The
// output callback and the accessors of a result block come with the headers above.
extern "C" {

// Calibrates all cameras from the samples of one marker waved through the volume. Returns 1, or 0
// when the samples do not give a calibration; the results then hold whatever was reached.
int Calibrate(int camera_count, const CALIB_PARAM* samples, CALIB_RESULT* results,
              const CALIB_OPTION* options);

// The same, and stores results and configurations enciphered in the block when one is given. The
// block stays untouched without configurations, with more cameras than it holds or when it is
// smaller than CalibrationResultSize(); such a call returns 0 and still fills the results.
int PerformCalibration(int camera_count, const CALIB_PARAM* samples, CALIB_RESULT* results,
                       const CameraConfiguration* configurations, uint8_t* block, int block_size,
                       const CALIB_OPTION* options);

// Calibrates nothing; fills the block with the byte values 0, 1, ..., 255, 0, ... and returns 1.
int PerformCalibrationTest(int camera_count, const CALIB_PARAM* samples, CALIB_RESULT* results,
                           const CameraConfiguration* configurations, uint8_t* block,
                           int block_size, const CALIB_OPTION* options);

// Re-bases an enciphered block on the plane of three markers P0, P1, P2 whose triangle has the
// given perimeter: P1 becomes the origin, P1 to P2 the z axis. Returns 0 and leaves the block
// untouched when it can't be read or the markers lie on one line.
int GroundPlaneCalculation(float perimeter, float height_offset, const float points[9],
                           uint8_t* block, int size);
}

// What the workstation itself may add to a calibration that it runs.
struct CalibrationControl {
  std::stop_token cancel;       // a cancelled calibration returns 0 soon and writes no results
  std::optional<int32_t> seed;  // of the random numbers; without one the setting "RandSeed"
  // What the cameras saw at the very end. The calibration fails if one no longer stood there.
  std::vector<CALIB_PARAM> last = {};
};

int CalibrateWithControl(int camera_count, const CALIB_PARAM* samples, CALIB_RESULT* results,
                         const CALIB_OPTION& options, const CalibrationControl& control);

// The same for who wants to know why it fails: throws a CalibrationFailure, after which the results
// hold whatever was reached, or CalibrationCancelled. There must be samples and room for results.
void CalibrateOrThrow(int camera_count, const CALIB_PARAM* samples, CALIB_RESULT* results,
                      const CALIB_OPTION& options, const CalibrationControl& control);
