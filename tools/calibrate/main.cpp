// Calibrates cameras without a window, from a take in which one marker or a wand of three was
// waved.
#include <cstdio>
#include <memory>
#include <vector>

#include "tools/calibrate/options.h"
#include "tools/calibrate/scene_cameras.h"
#include "tools/common/output_file.h"
#include "tools/common/tool_main.h"
#include "workstation/base/log.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/safe_file.h"
#include "workstation/calibration-modules/wand/take_calibration.h"
#include "workstation/calibration-modules/wand/wand_status.h"
#include "workstation/calibration-modules/wand_calibration.h"
#include "workstation/cameras/camera_profile.h"
#include "workstation/data/takes-2d/point_set_take.h"
#include "workstation/reconstruction/reconstruction_settings.h"

namespace {

using Cameras = std::vector<std::shared_ptr<CCameraBase>>;

// The recorded points and, from the take's header, whether frames are to be matched by their ids.
// Only the calibration with one marker uses the latter.
struct Take {
  bool match_frame_ids = false;
  C2DTakeBody body;
};

// The header comes before the body in the archive, so it has to be read first even though one flag
// is all that is kept. A take without cameras ends here, and later steps can count on at least
// one.
Take LoadTake(const std::string& path) {
  CMoCapArchive archive(path, CArchive::load);
  const C2DTakeHeader header = Read2DTakeHeader(archive);
  Take take{header.sync_flag != 0, Read2DTakeBody(archive)};
  if (take.body.cameras.empty()) throw ArchiveDataError("\"" + path + "\" has no cameras.");
  return take;
}

// Damage is reported but doesn't stop the tool: the frames that were read may still be enough.
void DescribeTake(const Take& take, const std::string& path) {
  if (!take.body.complete) {
    std::fprintf(stderr, "\"%s\" is damaged. What is in front of the damage is used.\n",
                 path.c_str());
  }
  std::fprintf(stderr, "%zu cameras, %d frames\n", take.body.cameras.size(),
               take.body.GetFrameCount());
}

// Empty when the calibration fails.
std::vector<StoredCalibResult> CalibrateCameras(const Take& take, const Options& options) {
  const int camera_count = static_cast<int>(take.body.cameras.size());
  // Without --min-cameras one camera may miss the marker: of 8 cameras, 7 have to see it.
  const int minimum_cameras = options.minimum_cameras.value_or(camera_count - 1);
  const std::vector<WandCamera> samples =
      ChooseWandSamples(take.body, {options.samples, minimum_cameras, take.match_frame_ids});
  std::fprintf(stderr, "Calibrating from %d instants at which at least %d cameras see the marker\n",
               samples[0].GetSampleCount(), minimum_cameras);
  // Set before the calibration starts, because the engine's own messages name the causes to which
  // the text about a failure refers.
  SetOutputCallback([](int, const char* text) { std::fputs(text, stderr); });
  WandFailure failure;
  std::vector<StoredCalibResult> calibrations =
      CalibrateFromWand(samples, minimum_cameras, {}, &failure);
  // Three markers in the take suggest a wand, for which other sample options wouldn't help, so
  // that case gets its own advice.
  if (calibrations.empty()) {
    std::fputs(
        failure.shows_three_markers
            ? "Calibration has failed. Give the size of the wand with --wand.\n"
            : "Calibration has failed. Mend what is named above, try more --samples or fewer "
              "--min-cameras, or wave the marker again.\n",
        stderr);
  } else if (samples[0].GetSampleCount() < kReliableWandSamples) {
    // A warning only: the calibration is still returned, though it rests on fewer than
    // kReliableWandSamples instants.
    std::fputs("For more samples lower --min-cameras, raise --samples or wave the marker longer.\n",
               stderr);
  }
  return calibrations;
}

// Entry i gets calibration i, so both lists must have the same order, and there must be a
// calibration for every entry.
Cameras MakeCameras(const std::vector<C2DCamera>& entries,
                    const std::vector<StoredCalibResult>& calibrations) {
  Cameras cameras;
  for (size_t i = 0; i < entries.size(); ++i) {
    // The serial number becomes a signed id here. AsScene turns it back into an unsigned number
    // for the JSON.
    auto camera = std::make_shared<CCameraBase>(static_cast<int32_t>(entries[i].serial));
    camera->ApplyCalibResult(calibrations[i]);
    cameras.push_back(std::move(camera));
  }
  return cameras;
}

// Signals are held from before the file is opened until after it is closed, since `held` is
// declared first and so destroyed last. The commit comes once everything has been stored.
void Save(const Cameras& cameras, const std::string& path) {
  const SignalsHeld held;
  SafeFile file(path);
  CArchive archive(file);
  StoreCalibrationFile(archive, cameras, StoreReconstructionSettings());
  file.Commit();
}

// Empty when it fails.
Cameras CalibrateWithMarker(const Take& take, const Options& options) {
  DescribeTake(take, options.take);
  const std::vector<StoredCalibResult> calibrations = CalibrateCameras(take, options);
  if (calibrations.empty()) return {};
  std::fputs("One marker gives neither scale nor floor: lengths aren't metres, and y isn't up.\n",
             stderr);
  return MakeCameras(take.body.cameras, calibrations);
}

// The focal length shown is the mean of both directions: 8.0 and 8.2 mm are printed as 8.100 mm.
void ReportWandResult(const CWandDisplayStore& figures) {
  for (const CWandCameraDisplay& camera : figures.cameras) {
    std::fprintf(stderr,
                 "Camera %d (serial %d): %d samples, focal length %.3f mm, mean error %.3f px\n",
                 camera.cameraId, camera.serial, camera.sampleCount,
                 (camera.focalLengthX + camera.focalLengthY) / 2, camera.meanReprojectionError);
  }
  std::fprintf(stderr, "Mean error %.3f px (%s), wand error %.3f mm (%s)\n", figures.meanError,
               WandErrorRating(figures.meanError), figures.meanWandErrorMm,
               WandLengthRating(figures.meanWandErrorMm));
  if (const std::string advice = AdviseOnResult(figures); !advice.empty()) {
    std::fprintf(stderr, "%s\n", advice.c_str());
  }
  std::fputs("Lengths are metres, but there is no floor yet: y isn't up.\n", stderr);
}

// Empty when it fails.
Cameras CalibrateWithWand(const Take& take, const Options& options) {
  // Tells the handler below whether DescribeTake has already spoken of damage. The constructor may
  // throw before that, and then the user wouldn't know that the take is cut short.
  bool is_described = false;
  try {
    WandTakeCalibration calibration(take.body, *options.wand, [](WandState state) {
      std::fprintf(stderr, "%s\n", WandStateName(state));
    });
    DescribeTake(take, options.take);
    is_described = true;
    const WandTakeCalibration::Result result = calibration.Solve();
    ReportWandResult(result.figures);
    return result.cameras;
  } catch (const WandCalibrationError& error) {
    // The error's own text suffices for a complete take, or when the damage has been reported.
    // Otherwise the damage is the likelier cause and is named instead.
    if (is_described || take.body.complete) {
      std::fprintf(stderr, "%s\n", error.what());
    } else {
      std::fprintf(stderr, "\"%s\" is damaged, and what is in front of the damage isn't enough.\n",
                   options.take.c_str());
    }
    return {};
  }
}

// False when it failed.
bool Run(const Options& options) {
  // Asked before the work begins, so that a long calibration isn't lost to a path that can't be
  // written.
  CheckThatFileCanBeSaved(options.out);
  if (options.wand) SetLogLevel(LogLevel::kError);  // of damage it tells in its own words
  const Take take = LoadTake(options.take);
  const Cameras cameras =
      options.wand ? CalibrateWithWand(take, options) : CalibrateWithMarker(take, options);
  // The reason has been printed by then. Returning here means that Save is never called with an
  // empty list.
  if (cameras.empty()) return false;
  Save(cameras, options.out);
  std::fprintf(stderr, "Saved %s\n", options.out.c_str());
  // The JSON alone goes to standard output, while the messages here go to standard error, so the
  // output can be piped into a file or another program.
  if (options.json) std::puts(CamerasAsScene(cameras).dump(2).c_str());
  return true;
}

}  // namespace

// Run's result tells RunTool whether there is a calibration.
int main(int argc, char** argv) { return RunTool(argc, argv, kUsage, ReadOptions, Run); }
