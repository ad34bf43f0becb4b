/*
 * Turns the wand engine's states, error codes, levels and measured errors into fixed English
 * texts, and its coverage and grades into display colours. The state, error and level texts come
 * from tables read by number, so the order of a table must follow the values in the header. The
 * two ratings share one ladder of words with different limits, and the coverage colours come from
 * one linear blend. Nothing here keeps state, and the returned texts are literals that stay valid
 * for the whole run.
 */
#include "workstation/calibration-modules/wand-engine/wand_texts.h"

#include <array>
#include <cmath>
#include <span>

namespace {

constexpr WandColour kNeutralGrey = 0xDCDCDC;

// An index outside the table, a negative one included, gives the fallback, so a number cast from
// elsewhere can't read past the ends.
const char* TextAt(std::span<const char* const> texts, int index, const char* otherwise) {
  return index >= 0 && index < std::ssize(texts) ? texts[index] : otherwise;
}

// The limits are those that the four better ratings stay below.
const char* RateError(double error, const std::array<double, 4>& limits) {
  constexpr const char* kRatings[] = {"Excellent", "Great", "Good", "Fair"};
  for (size_t i = 0; i < limits.size(); ++i) {
    // The comparison is strict: with the pixel limits, exactly 0.2 is "Great" and no longer
    // "Excellent". NaN is below no limit and ends as "Poor".
    if (error < limits[i]) return kRatings[i];
  }
  return "Poor";
}

// Blue and red take the shade while green stays full: 0xDC gives 0xDCFFDC. A shade outside 0 to
// 255 would spill into other channels.
WandColour ShadedGreen(int shade) { return shade << 16 | 0xFF00 | shade; }
WandColour ShadedYellow(int shade) { return shade << 16 | 0xFFFF; }

}  // namespace

const char* WandStateName(WandState state) {
  constexpr const char* kNames[] = {"Ready",
                                    "Wanding",
                                    "Wanding Complete",
                                    "Initial Position",
                                    "Refine Initial Solution",
                                    "Global Optimization: Initial",
                                    "Global Optimization: Phase 2",
                                    "Global Optimization: Final",
                                    "Calibration Complete",
                                    "Calibration Error"};
  return TextAt(kNames, static_cast<int>(state), "");
}

const char* WandErrorText(WandError error) {
  constexpr const char* kTexts[] = {
      "Hardware camera synchronization required.  Ensure all cameras are synchronized and active.",
      "All cameras must have a unique identifier.  Ensure all cameras are synchronized and have a "
      "unique identifier.",
      "Insufficient data for calculation.  Ensure all cameras receive sufficient wanding data.",
      "Insufficient data for calculation.",
      "Camera identifier changed during wanding process.  Ensure all cameras are properly "
      "synchronized.",
      "Frame data time stamps must be increasing in time.",
      "Unable to find camera overlap hierarchy.",
      "TBar devices are pre-calibrated.  Calibration is performed at the factory and recalibration "
      "is not permitted.",
      "No cameras to calibrate.",
      "Moved during the wanding process.  Ensure it is fastened, and wave the wand again."};
  // kNone has no entry, so the codes are shifted by one: kNotSynchronised is 1 and reads entry 0,
  // while kNone becomes -1 and gets the fallback.
  return TextAt(kTexts, static_cast<int>(error) - 1, "No error");
}

const char* WandLevelName(int level) {
  constexpr const char* kNames[] = {"Low", "Medium", "High", "Very High"};
  return TextAt(kNames, level, "");
}

const char* WandErrorRating(double pixels) { return RateError(pixels, {0.2, 0.3, 0.4, 0.5}); }

const char* WandLengthRating(double millimetres) { return RateError(millimetres, {1, 1.5, 2, 5}); }

WandColour BlendColour(double value, double low, double high, WandColour to, WandColour from) {
  // An empty range would divide by zero below.
  if (low == high) return from;
  const double t = (value - low) / (high - low);
  if (t <= 0) return from;
  // Negated so that NaN leaves here too and doesn't reach the rounding.
  if (!(t < 1)) return to;
  WandColour blend = 0;
  for (const int shift : {0, 8, 16}) {
    const double first = from >> shift & 0xFF, last = to >> shift & 0xFF;
    // Each channel is mixed by itself, so nothing carries into its neighbour. From 220 to 255 at a
    // quarter of the way gives 228.75, stored as 229.
    blend |= static_cast<WandColour>(std::lround(first + (last - first) * t)) << shift;
  }
  return blend;
}

WandColour CoverageColour(double value, int shade) {
  // Without this test, 0 would come out as the green of the best coverage.
  if (value == 0) return kNeutralGrey;
  // Both ranges meet in the same yellow at 0.4, so the colour doesn't jump there.
  if (value < 0.4) return BlendColour(value, 0.2, 0.4, ShadedYellow(shade), ShadedGreen(shade));
  return BlendColour(value, 0.4, 1, kNeutralGrey, ShadedYellow(shade));
}

WandColour GradeColour(int grade, int wanted_level, int shade) {
  // Tested first, so that the two negative grades stay grey whatever level is wanted.
  if (grade < 0) return kNeutralGrey;
  return grade >= wanted_level ? ShadedGreen(shade) : ShadedYellow(shade);
}
