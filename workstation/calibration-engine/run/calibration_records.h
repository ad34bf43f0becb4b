#pragma once

#include <cstddef>
#include <cstdint>

// The records that cross the calibration engine's exported functions.

// One camera's wand samples. Sample j of every camera is the same instant.
struct CALIB_PARAM {
  int32_t iResX;         // image width, pixels
  int32_t iResY;         // image height, pixels
  int32_t iFrames;       // number of samples; the same for all cameras
  const float* pPoints;  // iFrames pairs (x, y) in pixels; x = -1 where the camera saw nothing
};

// One calibrated camera. The comments name the 4-byte slots by which stored records and other code
// address the fields. "By columns" means (0,0), (1,0), (2,0), (0,1), ...
//
// Undistort with slots 28 to 40, project with slots 4 to 27. A world point X lies at R * (X - C) in
// the camera, whose axes point left, up and backward: K(0,0) and K(1,1) are negative, K(2,2) is -1
// and the principal point is K(0,2) / K(2,2).
struct CALIB_RESULT {
  int32_t iResX;          // 0: image width, pixels
  int32_t iResY;          // 1: image height, pixels
  float std2Derr;         // 2: standard deviation of the reprojection error, pixels
  float mean2Derr;        // 3: mean reprojection error, pixels
  float K[9];             // 4-12: upper triangular intrinsic matrix, by columns
  float R[9];             // 13-21: rotation from world to camera, by columns
  float t[3];             // 22-24: -R * C
  float C[3];             // 25-27: camera centre in the world
  float distortion_k[9];  // 28-36: intrinsic matrix that belongs to the lens model, by rows
  float distortion[4];    // 37-40: k1, k2, p1, p2; they take ideal to observed coordinates
  int32_t iWandPoints;    // 41: camera 0 only: in, room in pWandPoints; out, points written
  float* pWandPoints;     // 42: camera 0 only: the caller's buffer for reconstructed (x, y, z)
};

// Stored records are the first 168 bytes of the record in memory and four bytes of 0.
constexpr size_t kStoredCalibResultSize = 172;
static_assert(offsetof(CALIB_RESULT, K) == 4 * 4 && offsetof(CALIB_RESULT, C) == 25 * 4 &&
              offsetof(CALIB_RESULT, distortion_k) == 28 * 4 &&
              offsetof(CALIB_RESULT, pWandPoints) == kStoredCalibResultSize - 4);

// Flags of CALIB_OPTION::flags: a field counts only when its flag is set.
enum : uint32_t {
  OPT_DO_BA = 0x01,
  OPT_LOOP_BA = 0x02,
  OPT_RADIAL_PARAMS = 0x04,
  OPT_RADIAL_UPDATE = 0x08,
  OPT_NUM_CAMS_FILL = 0x10,
  OPT_DATA_PATH = 0x20,
  OPT_GLOBAL_ITER_MAX = 0x40,
  OPT_INL_TOL = 0xFFFFFF80,  // any of these bits
};

struct CALIB_OPTION {
  uint32_t flags;
  int32_t do_bundle_adjustment;    // final bundle adjustment; default 1
  int32_t loop_bundle_adjustment;  // bundle adjustment in the outlier loop instead; default 0
  // Initial field of view in degrees, then switches: principal point, k1, k2, p1, p2.
  int32_t radial_parameters[6];  // default 50, 0, 1, 0, 0, 0
  // Which of those switches later iterations turn on. With neither of the two fields, the last
  // adjustment looks for the principal point, k1 and k2.
  int32_t radial_update[6];       // default 1, 0, 1, 0, 0, 0
  int32_t cameras_to_fill;        // by how many cameras a sample may be missing; default 10
  int32_t max_global_iterations;  // default 3
  int32_t inlier_tolerance;       // pixels; default 10
  char data_path[264];            // only logged; default "data\"
};
static_assert(sizeof(CALIB_OPTION) == 336 && offsetof(CALIB_OPTION, data_path) == 72);

// Carried through the result block unread.
struct CameraConfiguration {
  uint8_t bytes[180];
};

// The result block as it is before enciphering; callers and files only hold it enciphered.
struct CalibrationResult {
  static constexpr int kMaxCameras = 24;

  int32_t format;  // 2 from PerformCalibration, 1 from video sources and scene cameras
  int32_t camera_count;
  int32_t reserved;          // 3
  float reserved_values[4];  // 0.02, 0.2, 8.0, 0.157
  uint8_t results[kMaxCameras][kStoredCalibResultSize];
  CameraConfiguration configurations[kMaxCameras];
  uint8_t filler[4];
};
static_assert(sizeof(CalibrationResult) == 8480 && offsetof(CalibrationResult, results) == 28 &&
              offsetof(CalibrationResult, configurations) == 4156);
