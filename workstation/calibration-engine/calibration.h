#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>

#include "workstation/calibration-engine/calibration_records.h"

// The exported functions of the calibration engine, callable by name from outside programs.
extern "C" {

using CalibrationOutputCallback = void (*)(int reserved, const char* text);

// Every progress and result line of all calibrations goes to the callback, on the calibrating
// thread. Null switches the output off.
void SetOutputCallback(CalibrationOutputCallback callback);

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

// The size of a result block: 8480.
int CalibrationResultSize();

// Re-bases an enciphered block on the plane of three markers P0, P1, P2 whose triangle has the
// given perimeter: P1 becomes the origin, P1 to P2 the z axis. Returns 0 and leaves the block
// untouched when it can't be read or the markers lie on one line.
int GroundPlaneCalculation(float perimeter, float height_offset, const float points[9],
                           uint8_t* block, int size);

// Accessors of an enciphered block. They leave it enciphered; an invalid block or camera gives a
// zero matrix, an unchanged configuration and a count of 0.
void GetCameraMatrix(int camera, const uint8_t* block, int size, float matrix[16]);
void GetCameraConfiguration(int camera, const uint8_t* block, int size,
                            CameraConfiguration* configuration);
void UpdateCameraConfiguration(int camera, uint8_t* block, int size,
                               const CameraConfiguration* configuration);
int GetCameraCount(const uint8_t* block, int size);
}

// What the workstation itself may add to a calibration that it runs.
struct CalibrationControl {
  std::stop_token cancel;       // a cancelled calibration returns 0 soon and writes no results
  std::optional<int32_t> seed;  // of the random numbers; without one the setting "RandSeed"
};

int CalibrateWithControl(int camera_count, const CALIB_PARAM* samples, CALIB_RESULT* results,
                         const CALIB_OPTION& options, const CalibrationControl& control);

// The result block's inner side, also used for the blocks of video headers and scene cameras.
// Forms a plain block of format 2; false when an argument is invalid (the block stays untouched).
bool FormCalibrationResult(int camera_count, const CALIB_RESULT* results,
                           const CameraConfiguration* configurations, uint8_t* block, int size);
bool EncryptCalibrationResult(uint8_t* data, int size);
bool DecryptCalibrationResult(uint8_t* data, int size);
