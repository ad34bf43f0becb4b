#include <cstring>

#include "workstation/calibration-engine/calibration.h"

namespace {

// What stands in every block of ours between the number of cameras and the cameras.
void WriteReservedValues(uint8_t* block) {
  CalibrationResult plain;
  std::memcpy(&plain, block, sizeof(plain));
  plain.reserved = 3;
  plain.reserved_values[0] = 0.02F;
  plain.reserved_values[1] = 0.2F;
  plain.reserved_values[2] = 8.0F;
  plain.reserved_values[3] = 0.157F;
  std::memcpy(block, &plain, sizeof(plain));
}

}  // namespace

int PerformCalibration(int camera_count, const CALIB_PARAM* samples, CALIB_RESULT* results,
                       const CameraConfiguration* configurations, uint8_t* block, int block_size,
                       const CALIB_OPTION* options) {
  const int success = Calibrate(camera_count, samples, results, options);
  if (!block) return success;
  if (!FormCalibrationResult(camera_count, results, configurations, block, block_size)) return 0;
  WriteReservedValues(block);
  // The cipher only takes whole groups of 8 bytes; what exceeds them is noise.
  EncryptCalibrationResult(block, block_size / 8 * 8);
  return success;
}
