#pragma once

#include <string>

#include "workstation/data/takes-2d/point_set_take.h"

// The calibration wizard's pages. After the first three the routes are
//
//   three markers:  preview, wand module,               lines, ground plane, review, save
//   one marker:     preview, wand capture, calculation, lines, ground plane, review, save
//   recorded data:                         calculation, lines, ground plane, review, save
//   floor only:     preview,                                   ground plane, review, save
namespace CalPage {
enum : int {
  kWelcome = 222,
  kDataSource = 226,
  kCaptureVolume = 410,
  kPreview = 227,
  kWandModule = 428,
  kWandCapture = 228,
  kCalculation = 229,
  kLines = 234,
  kGroundPlane = 230,
  kReview = 231,
  kSave = 232,
};
}

// The wizard's choices, for as long as the program runs.
struct CalWizSettings {
  static constexpr int kCustomWandSize = -1;

  // Recorded data is that of one marker, whatever wand is chosen.
  bool UsesThreeMarkers() const { return liveData && threeMarkerWand; }
  int GetWandMarkerCount() const { return UsesThreeMarkers() ? 3 : 1; }

  bool fullCalibration = true;  // else only the ground plane is set
  bool liveData = true;
  bool threeMarkerWand = true;
  int wandSizeMm = 0;        // 0 while none is chosen
  int dataPoints = 100;      // samples of each camera
  bool newWandData = false;  // that the calculation hasn't seen yet
  bool newResults = false;   // that the review's lines don't show yet
};
inline CalWizSettings CalibrationChoices;

// The waved marker as it was captured or chosen in this run. The pages share it, and don't ask the
// document, whose current take changes with the mode.
struct WandTake {
  C2DTakeBody body;
  bool match_frame_ids = true;
  std::string path;  // empty for a capture
};
