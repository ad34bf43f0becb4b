/*
 * Hands the samples of one waved marker to the calibration engine and turns the outcome into
 * stored results, report lines and a WandFailure. CalibrateFromWand first checks that there are
 * enough samples, then RunEngine converts them for the engine and its results back. The engine's
 * exceptions end here: a failure is reported with the cameras it blames, a cancellation returns
 * silently. The samples are judged afterwards, whether or not there is a result, since a
 * successful one may still deserve warnings.
 */
#include "workstation/calibration-modules/wand_calibration.h"

#include <algorithm>
#include <bit>
#include <ranges>

#include "workstation/base/text.h"
#include "workstation/calibration-engine/files/result_block.h"
#include "workstation/calibration-engine/run/calibration_failure.h"
#include "workstation/calibration-engine/run/calibration_run.h"

namespace {

// The limit itself is still too few: it takes 21. It holds for the instants in all and, when
// reporting, for the usable samples of a single camera.
constexpr int kTooFewSamples = 20;
// Two cameras are related by eight points that both have seen.
constexpr int kFewestUsableSamples = 8;

// The first camera speaks for all, because ChooseWandSamples gives them equally many entries, with
// -1 where a camera saw no single marker. The list must not be empty.
bool HasEnoughSamples(const std::vector<WandCamera>& cameras) {
  return cameras[0].GetSampleCount() > kTooFewSamples;
}

// A camera with 8 to 20 usable samples passes, so it can be calibrated and still get a warning:
// with 12, for example.
bool CanBeCalibrated(const std::vector<WandCamera>& cameras) {
  return HasEnoughSamples(cameras) && std::ranges::all_of(cameras, [](const WandCamera& camera) {
           return camera.CountUsableSamples() >= kFewestUsableSamples;
         });
}

// Throws a CalibrationFailure, or CalibrationCancelled.
std::vector<StoredCalibResult> RunEngine(const std::vector<WandCamera>& cameras,
                                         int minimum_cameras, const CalibrationControl& control) {
  const int count = static_cast<int>(cameras.size());
  std::vector<CALIB_PARAM> samples;
  CalibrationControl with_last = control;
  for (const WandCamera& camera : cameras) {
    // These are pointers into the cameras' own buffers, which the caller keeps alive during the
    // run.
    samples.push_back({camera.width, camera.height, camera.GetSampleCount(), camera.points.data()});
    // A point takes two floats, x and y, hence the half: 200 floats are 100 instants.
    with_last.last.push_back({camera.width, camera.height,
                              static_cast<int32_t>(camera.last_points.size() / 2),
                              camera.last_points.data()});
  }
  CALIB_OPTION options{};
  options.flags = OPT_NUM_CAMS_FILL;  // all others as the engine has them
  // So many cameras may lack the marker at an instant: one, if there are 5 and at least 4 must see
  // it.
  options.cameras_to_fill = count - minimum_cameras;
  std::vector<CALIB_RESULT> results(samples.size());
  CalibrateOrThrow(count, samples.data(), results.data(), options, with_last);

  std::vector<StoredCalibResult> calibrations;
  for (const CALIB_RESULT& result : results) {
    StoredCalibration stored;
    ToStored(result, stored);
    // This compiles only while both types have the same size and are trivially copyable, so they
    // have to change together.
    calibrations.push_back(std::bit_cast<StoredCalibResult>(stored));
  }
  return calibrations;
}

// Blames the most frequent kind of useless sighting. Seeing nothing must outnumber both others;
// several spots win a tie with a resting one. With none 40, several 40 and resting 10 the answer
// is several spots.
const char* LikelyReason(const WandSightings& seen) {
  if (seen.none > std::max(seen.several, seen.resting)) {
    return "It mostly saw nothing: aim it at the volume, or wave the marker where it looks.";
  }
  if (seen.several >= seen.resting) {
    return "It mostly saw several spots, probably a reflection beside the marker: remove or block "
           "it.";
  }
  return "It mostly saw one spot that didn't move, probably a reflection: remove or block it.";
}

// With hardly any instants no camera has enough samples. Then those are to blame that saw much less
// of the marker than the best one. Returns their numbers.
std::vector<uint32_t> ReportStarvedCameras(const std::vector<WandCamera>& cameras,
                                           const char* severity) {
  int most_seen = 0;
  for (const WandCamera& camera : cameras) most_seen = std::max(most_seen, camera.sightings.moving);
  std::vector<uint32_t> starved;
  for (const WandCamera& camera : cameras) {
    const int usable = camera.CountUsableSamples();
    if (usable > kTooFewSamples) continue;
    // If the best camera saw the marker move 100 times, one with 51 is spared and one with 50 is
    // blamed. If none saw it move, all are blamed.
    if (!HasEnoughSamples(cameras) && 2 * camera.sightings.moving > most_seen) continue;
    ReportLine("[%s] Camera %u (serial %u) has only %d usable samples. %s\n", severity,
               camera.number, camera.serial, usable, LikelyReason(camera.sightings));
    starved.push_back(camera.number);
  }
  return starved;
}

// Wands are counted among the several spots too, so they aren't added to the sum again. It takes
// more than half, 51 of 100, and without any sightings the answer is no.
bool MostlyShowThreeMarkers(const std::vector<WandCamera>& cameras) {
  int sightings = 0, of_wands = 0;
  for (const auto& [none, several, wands, resting, moving] :
       cameras | std::views::transform(&WandCamera::sightings)) {
    sightings += several + resting + moving;
    of_wands += wands;
  }
  return 2 * of_wands > sightings;
}

WandFailure ReportFailure(const CalibrationFailure& failure,
                          const std::vector<WandCamera>& cameras) {
  WandFailure told{.reason = failure.what()};
  std::string names;
  // The engine names cameras by their position in the list; the operator gets their numbers and
  // serials.
  for (const int position : failure.GetCameras()) {
    const WandCamera& camera = cameras[position];
    told.cameras.push_back(camera.number);
    names += Format("Camera %u (serial %u): ", camera.number, camera.serial);
  }
  ReportLine("[ERROR] %s%s\n", names.c_str(), failure.what());
  return told;
}

}  // namespace

std::vector<StoredCalibResult> CalibrateFromWand(const std::vector<WandCamera>& cameras,
                                                 int minimum_cameras,
                                                 const CalibrationControl& control,
                                                 WandFailure* failure) {
  if (cameras.empty()) return {};
  std::vector<StoredCalibResult> calibrations;
  // This reason stays if the engine isn't even started.
  WandFailure told{.reason = "too few usable samples"};
  try {
    if (CanBeCalibrated(cameras)) calibrations = RunEngine(cameras, minimum_cameras, control);
  } catch (const CalibrationCancelled&) {
    // Leaves `failure` as it was, and nothing is reported about the samples.
    return {};
  } catch (const CalibrationFailure& why) {
    told = ReportFailure(why, cameras);
    told.needs_new_samples = dynamic_cast<const CamerasMoved*>(&why) != nullptr;
  }

  const int samples = cameras[0].GetSampleCount();
  if (!HasEnoughSamples(cameras)) {
    ReportLine("[ERROR] There are only %d instants at which %d cameras see one moving marker.\n",
               samples, minimum_cameras);
  } else if (!calibrations.empty() && samples < kReliableWandSamples) {
    ReportLine(
        "[WARNING] Only %d samples: with fewer than %d the cameras can be centimetres off, however "
        "good their grades are.\n",
        samples, kReliableWandSamples);
  }
  // Known before the cameras are judged, because three markers count as several spots and would be
  // put down to reflections.
  told.shows_three_markers = calibrations.empty() && MostlyShowThreeMarkers(cameras);
  if (told.shows_three_markers) {
    ReportLine("[ERROR] The cameras mostly saw three markers, as a wand has them, and not one.\n");
  } else {
    const auto starved = ReportStarvedCameras(cameras, calibrations.empty() ? "ERROR" : "WARNING");
    // Cameras that the engine has blamed take precedence over those that merely have few samples.
    if (told.cameras.empty()) told.cameras = starved;
  }
  if (calibrations.empty() && failure != nullptr) *failure = told;
  return calibrations;
}
