/*
 * Runs calibrations for the callers and turns their outcome into result records. Calibrate hands
 * over to CalibrateWithControl, which turns exceptions into return values, and that to
 * CalibrateOrThrow, which prepares the random numbers, runs the driver and stores its outcome even
 * after a CalibrationFailure. MATRIX_ERROR is set to 0 before each run, as the driver takes
 * anything else for a fault in its matrices.
 */
#include "workstation/calibration-engine/calibration.h"

#include <algorithm>
#include <string>
#include <vector>

#include "workstation/base/settings.h"
#include "workstation/base/text.h"
#include "workstation/calibration-engine/calibration_driver.h"
#include "workstation/calibration-engine/run/calibration_failure.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

// A file of this name in the working directory holds the random numbers themselves.
constexpr const char* kReplayFile = "r.bin";

int SeedFromSettings() {
  Settings& settings = GetSettings();
  // Without the setting the seed is -1, which is then written back and used like any other.
  const int seed = settings.GetInt("RandSeed", -1);
  settings.SetInt("RandSeed", seed);  // so that people find it
  return seed;
}

void ReportInput(const std::vector<CALIB_PARAM>& cameras, const CALIB_OPTION& options) {
  for (size_t i = 0; i < cameras.size(); ++i) {
    const CALIB_PARAM& camera = cameras[i];
    LogLine("PARAM [%zu]\n", i);
    LogLine("pPrm->iResX = [%d]\n", camera.iResX);
    LogLine("pPrm->iResY = [%d]\n", camera.iResY);
    LogLine("pPrm->iFrames = [%d]\n", camera.iFrames);
    ReportLine("Camera #%zu\n", i);
    ReportLine("  PixelWidth : %d\n", camera.iResX);
    ReportLine("  PixelHeight: %d\n", camera.iResY);
    ReportLine("  FrameCount : %d\n", camera.iFrames);
  }
  // A field of the options counts only when its flag is set, here as in EngineConfiguration::From.
  if (options.flags & OPT_DO_BA) LogLine("OPT_DO_BA = [%d]\n", options.do_bundle_adjustment);
  if (options.flags & OPT_NUM_CAMS_FILL) {
    LogLine("OPT_NUM_CAMS_FILL = [%d]\n", options.cameras_to_fill);
  }
  if (options.flags & OPT_DATA_PATH) {
    // The path may lack a terminating zero, so at most 258 characters are read.
    std::string path(options.data_path, strnlen(options.data_path, 258));
    if (!path.ends_with('\\')) path += '\\';
    LogLine("OPT_DATA_PATH = [%s]\n", path.c_str());
  }
  if (options.flags & OPT_GLOBAL_ITER_MAX) {
    LogLine("OPT_GLOBAL_ITER_MAX = [%d]\n", options.max_global_iterations);
  }
  if (options.flags & OPT_INL_TOL) LogLine("OPT_INL_TOL = [%d]\n", options.inlier_tolerance);
}

// Writes column after column, the order of reshaped(), so whoever needs rows transposes first. The
// slots must have room for every element.
template <class Matrix>
void Store(const Matrix& values, float* slots) {
  std::ranges::copy(values.template cast<float>().eval().reshaped(), slots);
}

void StoreCamera(const CalibratedCamera& camera, CALIB_RESULT& result) {
  result.std2Derr = static_cast<float>(camera.std2Derr);
  result.mean2Derr = static_cast<float>(camera.mean2Derr);
  Store(camera.k, result.K);
  Store(camera.r, result.R);
  // The translation follows from the centre as t = -R C: with R the identity and the centre at (1,
  // 2, 3) it is (-1, -2, -3).
  Store(Eigen::Vector3d(-camera.r * camera.centre), result.t);
  Store(camera.centre, result.C);
  // Without a lens the slots for the distortion keep what the caller had in them.
  if (!camera.has_lens) return;
  Store(Eigen::Matrix3d(camera.lens.IntrinsicMatrix().transpose()), result.distortion_k);
  Store(Eigen::Vector4d(camera.lens.distortion.head<4>()), result.distortion);
}

// iWandPoints comes in as the room at pWandPoints, in points of three floats, and goes out as the
// number written. With room for 100 and 250 points the first 100 are stored; without a buffer it
// becomes 0.
void StorePoints(const RMatrix& points, CALIB_RESULT& first) {
  const int room = first.pWandPoints ? std::max(first.iWandPoints, 0) : 0;
  first.iWandPoints = std::min(room, points.Cols());
  if (first.iWandPoints > 0) {
    Store(Eigen::MatrixXd(points.Values().leftCols(first.iWandPoints)), first.pWandPoints);
  }
}

void StoreOutcome(const CalibrationOutcome& outcome, const std::vector<CALIB_PARAM>& cameras,
                  CALIB_RESULT* results) {
  for (size_t i = 0; i < cameras.size(); ++i) {
    results[i].iResX = cameras[i].iResX;
    results[i].iResY = cameras[i].iResY;
    // Without points there is no stored reconstruction, so that only the resolutions are filled
    // in.
    if (!outcome.wand_points.IsEmpty()) StoreCamera(outcome.cameras[i], results[i]);
  }
  StorePoints(outcome.wand_points, results[0]);
}

}  // namespace

// Relies on at least one camera and on valid pointers, which CalibrateWithControl checks.
void CalibrateOrThrow(int camera_count, const CALIB_PARAM* samples, CALIB_RESULT* results,
                      const CALIB_OPTION& options, const CalibrationControl& control) {
  MATRIX_ERROR = 0;
  const int seed = control.seed ? *control.seed : SeedFromSettings();
  LogLine("Seed the random number [%d]\n", seed);
  CalibrationRun run{UniformRandom(seed), control.cancel};
  run.random.ReplayFrom(kReplayFile);

  const std::vector<CALIB_PARAM> cameras(samples, samples + camera_count);
  ReportInput(cameras, options);
  CalibrationDriver driver(cameras, control.last, EngineConfiguration::From(options), run);
  const auto store = [&] {
    LogLine("MATRIX_ERROR = %d, invalid accesses to the matrix buffer\n", MATRIX_ERROR);
    StoreOutcome(driver.GetOutcome(), cameras, results);
  };
  // CalibrationCancelled passes by this handler, so a cancelled run leaves the results unwritten.
  try {
    driver.Run();
  } catch (const CalibrationFailure&) {
    store();
    throw;
  }
  store();
  LogLine("Calibration complete\n");
  ReportLine("Calibration complete\n");
}

int CalibrateWithControl(int camera_count, const CALIB_PARAM* samples, CALIB_RESULT* results,
                         const CALIB_OPTION& options, const CalibrationControl& control) {
  if (camera_count < 1 || !samples || !results) return 0;
  try {
    CalibrateOrThrow(camera_count, samples, results, options, control);
    return 1;
  } catch (const CalibrationCancelled&) {
    return 0;
  } catch (const CalibrationFailure& failure) {
    std::string cameras;
    // Cameras count from 0 in the engine and from 1 in messages: 0 and 2 give "Camera1: Camera3:
    // ".
    for (const int camera : failure.GetCameras()) cameras += Format("Camera%d: ", camera + 1);
    ReportLine("[ERROR] %s%s\n", cameras.c_str(), failure.what());
    ReportLine("Matrix Error\n");
    return 0;
  }
}

int Calibrate(int camera_count, const CALIB_PARAM* samples, CALIB_RESULT* results,
              const CALIB_OPTION* options) {
  // Options are required: without them nothing runs and the answer is 0.
  return options ? CalibrateWithControl(camera_count, samples, results, *options, {}) : 0;
}

int PerformCalibrationTest(int, const CALIB_PARAM*, CALIB_RESULT*, const CameraConfiguration*,
                           uint8_t* block, int block_size, const CALIB_OPTION*) {
  // The cast wraps, so block[256] is 0 again. A null block or a size below 1 writes nothing.
  for (int i = 0; block && i < block_size; ++i) block[i] = static_cast<uint8_t>(i);
  return 1;
}
