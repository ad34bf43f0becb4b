/*
 * Turns the engine's state and figures into the texts, table rows and colours that the operator
 * sees. DescribeWandStatus picks the live view by state: progress while wanding, a rated table
 * while solving, or the error alone. DescribeWandResult writes the longer report on one finished
 * result. Both rest on the same quality words and on AdviseOnResult, so that the grade and the
 * advice follow the same figures. Nothing is kept between calls; each live view works on its own
 * copy of the engine's display.
 */
#include "workstation/calibration-modules/wand/wand_status.h"

#include <algorithm>
#include <string_view>

#include "workstation/base/text.h"
#include "workstation/calibration-modules/wand-engine/wand_engine.h"

namespace {

// The first of equals; one without figures when there are no cameras.
const CWandCameraDisplay& WorstWandCamera(const CWandDisplayStore& display) {
  // Static because a reference to it is returned. Otherwise the reference points into the display,
  // which must outlive its use.
  static const CWandCameraDisplay none;
  const auto worst =
      std::ranges::max_element(display.cameras, {}, &CWandCameraDisplay::meanReprojectionError);
  return worst != display.cameras.end() ? *worst : none;
}

const char* MeanErrorWord(const CWandDisplayStore& display) {
  return ReprojectionQualityWord(static_cast<float>(display.meanError));
}

const char* WandErrorWord(const CWandDisplayStore& display) {
  return WandQualityWord(static_cast<float>(display.meanWandErrorMm));
}

const char* WorstCameraWord(const CWandDisplayStore& display) {
  return ReprojectionQualityWord(WorstWandCamera(display).meanReprojectionError);
}

// Rated on the millimetre scale of the wand error, as both are lengths.
const char* PointErrorWord(const CWandDisplayStore& display) {
  return WandQualityWord(static_cast<float>(display.pointErrorMm));
}

// Ranks by place in the list, best first, and equal words are not worse: "Fair" is worse than
// "Good" (4 against 3) but not than "Fair". A word that isn't listed ranks behind "Poor", so a new
// rating word has to be added here in its proper place.
bool IsWorse(std::string_view word, std::string_view than) {
  constexpr std::string_view kWords[] = {"Exceptional", "Excellent", "Great",
                                         "Good",        "Fair",      "Poor"};
  return std::ranges::find(kWords, word) > std::ranges::find(kWords, than);
}

// Which cameras don't fit the others: those that are much worse than most. Only a reflected wand
// leads most of them astray; then those are to blame that saw it.
std::string DescribeMisfits(const CWandDisplayStore& result) {
  constexpr int kSeldom = 10;  // samples for each instant with several wands
  constexpr float kMuchWorse = 2;
  std::vector<float> errors;
  for (const CWandCameraDisplay& camera : result.cameras) {
    errors.push_back(camera.meanReprojectionError);
  }
  // The lower of the two middle places when the count is even: index 1 of 4 cameras, index 2 of 5.
  // A few bad cameras therefore don't raise the measure that they are held against.
  const auto middle = errors.begin() + (std::ssize(errors) - 1) / 2;
  // Reorders the errors, which then no longer match the cameras by index; the loop below reads
  // each camera's own figure again.
  std::ranges::nth_element(errors, middle);
  // If the lower middle is worse than "Fair", so is more than half of the cameras: at least 3 of
  // 4, or 3 of 5.
  const bool are_most_astray = IsWorse(ReprojectionQualityWord(*middle), "Fair");

  std::string reflected, worse;
  const auto add = [](std::string& list, const CWandCameraDisplay& camera) {
    list += (list.empty() ? "" : ", ") + std::to_string(camera.cameraId);
  };
  for (const CWandCameraDisplay& camera : result.cameras) {
    // More than one sample in ten must have shown several wands: of 100 samples, 11 are enough and
    // 10 are not. Multiplying avoids a division by a sample count of zero.
    if (are_most_astray && kSeldom * camera.doubleCount > camera.sampleCount) {
      add(reflected, camera);
    }
    // With errors of 0.2, 0.3, 0.4 and 1.0 the middle is 0.3 and the limit 0.6, so only the last
    // camera is named.
    if (camera.meanReprojectionError > kMuchWorse * *middle) add(worse, camera);
  }
  // Reflections come first, because when most cameras are astray, a comparison with the middle
  // says little. If all are about equally bad, neither list has an entry and the general sentence
  // remains.
  if (!reflected.empty()) return "Cameras that often saw several wands: " + reflected + ".";
  if (!worse.empty()) return "Cameras that don't fit the others: " + worse + ".";
  return "What the cameras saw doesn't fit together.";
}

// What makes a refined calibration wrong however well the cameras fit each other; else empty.
std::string DescribeDoubt(const CWandDisplayStore& result) {
  // If the wand's size and the world are both in question, only the wand is mentioned.
  // OverallQualityWord takes any text from here as a reason for "Poor", so a mere hint must not be
  // added.
  if (result.IsWandInDoubt()) {
    return Format(
        "By the cameras' former calibration the wand measures %.0f mm in place of %.0f. Under "
        "\"Settings\" choose the size of the wand that was waved or, if that is right, the "
        "calibration type \"Full\".",
        result.formerWandLengthMm, result.wandLengthMm);
  }
  if (!result.isWorldLost) return {};
  return "Cameras were moved, and too few still stand as they did to tell where the floor was. "
         "Under \"Settings\" choose the calibration type \"Full\", and then set the ground plane.";
}

std::string DescribeGrade(int grade) {
  // Grades from 0 up are wand levels and have a name; lower ones only say how far the wanding has
  // come.
  if (grade >= 0) return Format("Sufficient for Quality: %s", WandLevelName(grade));
  return grade == kGradeBeginWanding ? "Begin Wanding" : "Continue Wanding";
}

WandStatus DescribeWanding(const CWandCalibrationEngine& engine, WandState state) {
  // One copy for the whole description, so that the grade, the colours and the rows belong to the
  // same moment.
  const CWandDisplayStore display = engine.GetDisplay();
  // The message about a single object replaces the grade in the summary only; whether the wanding
  // suffices still follows the grade. Both wanding states share the title and differ in
  // on_standby.
  WandStatus status{.title = "Wanding",
                    .summary = engine.mostCamerasSeeOneObject ? "Expecting 3-Marker Wand"
                                                              : DescribeGrade(display.grade),
                    .advice = engine.mostCamerasSeeAnotherWand
                                  ? "Three markers are seen, but not as they stand on this wand: "
                                    "correct its measurements under \"Settings\", or come nearer."
                                  : "",
                    .wanding_suffices = display.grade >= 0,
                    .on_standby = state == WandState::kWandingComplete,
                    .columns = {"Camera", "Samples", "Spread"},
                    .outer = engine.LevelColour(display.grade, kOuterShade),
                    .inner = engine.LevelColour(display.grade, kInnerShade)};
  for (const CWandCameraDisplay& camera : display.cameras) {
    status.rows.push_back({{std::to_string(camera.cameraId)},
                           {std::to_string(camera.sampleCount)},
                           {Format("%.3f", camera.coverage)}});
  }
  return status;
}

WandStatus DescribeResults(const CWandCalibrationEngine& engine, WandState state) {
  constexpr WandColour kHighlight = 0xD0D0D0;
  const CWandDisplayStore display = engine.GetDisplay();
  // Goes by the state that was copied along with the figures, not by the one that the caller read
  // earlier, since a running solver may have moved on in between. Until the global stage the words
  // would mislead, while the numbers are shown all the same.
  const auto rated = [&](const char* word) {
    return display.state < WandState::kGlobalInitial ? "Estimating" : word;
  };
  // An accepted result counts as applied, and then neither as ready to apply nor as on standby, so
  // these never ask the operator to apply it twice.
  WandStatus status{
      .title = WandStateName(state),
      .summary = Format("Overall Result: %s", rated(OverallQualityWord(display))),
      .detail = Format("Overall Quality: %s", WandLevelName(display.level)),
      .advice = AdviseOnResult(display),
      .ready_to_apply = display.IsReadyToApply() && !engine.IsAccepted(),
      .applied = engine.IsAccepted(),
      .on_standby = !engine.IsSolverRunning() && !engine.IsAccepted(),
      .columns = {"Cam", "Samp", "Quality", "Focal", "StdD", "MeanEr"},
      .units = "Errors are in pixels, those of \"Wand\" and focal lengths in millimetres.",
      .elapsed = "Elapsed Time:   " + FormatSolveTime(engine.GetSolveTime()),
      .outer = display.colours[0],
      .inner = display.colours[1]};
  // Fills the six columns in order and leaves samples and focal length blank, as a total has
  // neither.
  const auto add_total = [&](const char* name, const char* word, double spread, double mean) {
    status.rows.push_back(
        {{name}, {}, {rated(word)}, {}, {Format("%.2f", spread)}, {Format("%.3f", mean)}});
  };
  add_total("Ave", MeanErrorWord(display), display.errorSpread, display.meanError);
  add_total("Wand", WandErrorWord(display), display.wandErrorDeviation, display.meanWandErrorMm);
  for (const CWandCameraDisplay& camera : display.cameras) {
    // The focal length shown is the mean of the horizontal and the vertical one. The colour
    // belongs to the mean error's cell; a highlight goes to the camera's number instead, so both
    // can be seen at once.
    status.rows.push_back({{std::to_string(camera.cameraId)},
                           {std::to_string(camera.sampleCount)},
                           {rated(ReprojectionQualityWord(camera.meanReprojectionError))},
                           {Format("%.3f", (camera.focalLengthX + camera.focalLengthY) / 2)},
                           {Format("%.2f", camera.reprojectionDeviation)},
                           {Format("%.3f", camera.meanReprojectionError), camera.colour}});
    if (camera.highlight) status.rows.back().front().colour = kHighlight;
  }
  return status;
}

std::string DescribeEachCamera(const CWandDisplayStore& result, int level) {
  constexpr double kImprovableError = 0.12;  // pixels
  std::string text;
  // Below the highest level, going on is recommended whatever the error. At the highest it is only
  // suggested above the limit: 0.13 pixels brings the second text, 0.12 brings none.
  if (level != CWandCalibrationSettings::kVeryHigh) {
    text =
        "The best calibration results are achieved by allowing the calibration calculation to "
        "continue.\nSelect Apply and Refine to continue calculating at a higher quality "
        "setting.\n\n";
  } else if (result.meanError > kImprovableError) {
    text =
        "Allowing the calculation to continue may yield additional result improvements.  "
        "Select\nApply and Refine to continue calculating.\n\n";
  }
  text += "Camera Calibration Result Summary\n\n";
  for (const CWandCameraDisplay& camera : result.cameras) {
    text += Format("       Camera #%d:  Std Dev:%.3f pixels  Mean 2D Error:%.3f pixels (%s)\n",
                   camera.cameraId, camera.reprojectionDeviation, camera.meanReprojectionError,
                   ReprojectionQualityWord(camera.meanReprojectionError));
  }
  const std::string advice = AdviseOnResult(result);
  // The advice brings its own line breaks, so that no gap is left when there is none.
  return text + (advice.empty() ? "" : "\n" + advice + "\n") +
         "\nAll results are in the context of the wanding data.  Ensure even and comprehensive "
         "wanding\nthrough the entire volume and the calibration wand is in good working order.";
}

}  // namespace

// Relies on the order of WandState: everything up to kWandingComplete is wanding, and whatever
// else isn't kError is described as solving. A new state has to be placed accordingly.
WandStatus DescribeWandStatus(const CWandCalibrationEngine& engine) {
  // Red is in the lowest byte, so 0xFF is full red and 0xE6E6FF a pale tint of it.
  constexpr WandColour kRed = 0xFF, kPaleRed = 0xE6E6FF;
  const WandState state = engine.GetState();
  if (state <= WandState::kWandingComplete) return DescribeWanding(engine, state);
  if (state != WandState::kError) return DescribeResults(engine, state);
  return {.title = WandStateName(state),
          .summary = engine.ErrorText(),
          .outer = kRed,
          .inner = kPaleRed};
}

// The quality named in the report is the one stored in the result; the level passed in only
// decides how the footer begins.
WandReport DescribeWandResult(const CWandDisplayStore& result, int level) {
  const CWandCameraDisplay& worst = WorstWandCamera(result);
  const char* const overall_word = OverallQualityWord(result);
  // Kept in metres and shown in millimetres, hence the factor of 1000 below: 0.005 becomes 5.0 mm.
  const WandingQuality& rays = result.wandingQuality;
  const std::string content =
      Format("Calibration Quality: %s\n\n", WandLevelName(result.level)) +
      Format("Overall Reprojection       Std Dev: %.3f pixels  Mean Error: %.3f pixels (%s)\n",
             result.errorSpread, result.meanError, MeanErrorWord(result)) +
      Format("Overall Wand Error         Std Dev: %.3f mm      Mean Error: %.3f mm     (%s)\n",
             result.wandErrorDeviation, result.meanWandErrorMm, WandErrorWord(result)) +
      Format("Worst Camera                 Std Dev: %.3f pixels  Mean Error: %.3f pixels (%s)\n",
             worst.reprojectionDeviation, worst.meanReprojectionError, WorstCameraWord(result)) +
      Format("Triangulation Residual     Std Dev: %.3f mm  Mean: %.1f mm  Suggested: %.1f mm",
             1000 * rays.deviation, 1000 * rays.mean, 1000 * rays.suggestedResidual);
  // A shorter note stays whole, as substr stops at the end of the text.
  constexpr size_t kLongestNote = 127;
  return {.instruction = Format("Calibration Result: %s", overall_word),
          .content = content,
          .footer = DescribeEachCamera(result, level),
          .note = Format("%s Quality %s (MeanErr %.3f)", WandLevelName(result.level), overall_word,
                         result.meanError)
                      .substr(0, kLongestNote)};
}

// The worse of two ratings, so that one weak side can't hide behind the other: "Great" for the
// worst camera and "Fair" for the points give "Fair". A doubt overrides both, since cameras can
// fit each other well and still be wrong as a whole.
const char* OverallQualityWord(const CWandDisplayStore& result) {
  if (!DescribeDoubt(result).empty()) return "Poor";
  const char* const of_camera = WorstCameraWord(result);
  const char* const of_points = PointErrorWord(result);
  return IsWorse(of_points, of_camera) ? of_points : of_camera;
}

// Gives one piece of advice at most, and the order decides which: first a doubt about the whole,
// then points outside the waved space, then cameras that don't fit. Empty when there is nothing to
// say or the solver hasn't reached the global stage.
std::string AdviseOnResult(const CWandDisplayStore& result) {
  if (result.state < WandState::kGlobalInitial) return {};
  if (std::string doubt = DescribeDoubt(result); !doubt.empty()) return doubt;
  const char *const of_camera = WorstCameraWord(result), *const of_points = PointErrorWord(result);
  // Waving elsewhere is advised only where the points are the weaker side: with "Excellent"
  // cameras, "Good" points bring this text but "Great" ones don't. If both are "Poor", the cameras
  // are dealt with below.
  if (IsWorse(of_points, of_camera) && IsWorse(of_points, "Great")) {
    return Format(
        "Where no wand was waved, points may be %.1f mm off. Wave it also near the floor, above "
        "your head and at the edges.",
        result.pointErrorMm);
  }
  if (!IsWorse(of_camera, "Fair")) return {};
  return DescribeMisfits(result) +
         " Cover what reflects the wand, ensure that all cameras are fastened and synchronized, "
         "and wave again.";
}

const char* ReprojectionQualityWord(float pixels) {
  return pixels < 0.15F ? "Exceptional" : WandErrorRating(pixels);
}

const char* WandQualityWord(float millimetres) {
  return millimetres < 0.5F ? "Exceptional" : WandLengthRating(millimetres);
}

// Fractions of a second are cut off, and hours appear only once there are some: 75.9 seconds give
// "1:15", 3725 give "1:02:05".
std::string FormatSolveTime(double seconds) {
  const int whole = static_cast<int>(seconds);
  const int hours = whole / 3600 % 60, minutes = whole / 60 % 60;
  return hours > 0 ? Format("%d:%02d:%02d", hours, minutes, whole % 60)
                   : Format("%d:%02d", minutes, whole % 60);
}
