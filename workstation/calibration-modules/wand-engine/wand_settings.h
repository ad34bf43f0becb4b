#pragma once

#include <cstdint>
#include <mutex>

// What the operator can set for a calibration with the three-marker wand. Switches are 0 or 1, so
// that a property grid can bind to them as to every other choice.
struct CWandCalibrationSettings {
  enum Level { kLow = 0, kMedium = 1, kHigh = 2, kVeryHigh = 3 };
  enum CalibrationType { kFull = 0, kRefine = 1, kVisualizeOnly = 2 };
  enum LensOption {
    kAutoSelectLens = -2,
    kStoredLens = -1,  // that of the cameras' calibration
    kNormalLens = 0,
    kWideLens = 1,
    kNarrowLens = 2,
    kLongLens = 3,
    kVeryWideLens = 4,
  };
  enum SolverScope { kAll = 0, kExtrinsicOnly = 1, kIntrinsicOnly = 2, kExtrinsicAndFocal = 3 };
  enum WandType { kLargeWand = 0, kMediumWand = 1, kSmallWand = 2, kCustomWand = 3, kAskWand = 4 };
  enum WandConstraint { kConstraintDisabled = 0, kConstraintInitialFit = 1, kConstraintAlways = 2 };
  enum ThirdRadial { kThirdRadialNever = 0, kThirdRadialAlways = 1, kThirdRadialFinalPhase = 2 };
  enum ApplyResult { kApplyButton = 0, kContinuous = 1 };

  // The values below, and then the wand that the host remembers, if any.
  void SetDefaults();
  // Metres from the nearer end to the middle marker.
  double GetNearerOffset() const;

  bool operator==(const CWandCalibrationSettings&) const = default;

  int32_t level = kMedium;  // how many samples the solver works with
  int32_t calibrationType = kFull;
  int32_t lensOption = kAutoSelectLens;
  int32_t solverScope = kAll;
  int32_t wandType = kLargeWand;
  int32_t samplingSpeed = 80;  // 100 takes every frame group, 80 every third, 0 every eleventh
  int32_t solverPriority = 2;  // 0 normal, 1 high, 2 highest
  int32_t singleFocal = 0;     // ties the vertical focal length to the horizontal one
  int32_t wandConstraint = kConstraintAlways;  // when the wand's length enters the cost
  int32_t spreadTerm = 0;                      // adds the spread of the errors to the global cost
  int32_t thirdRadial = kThirdRadialNever;     // when the third radial coefficient is varied
  int32_t lockPrincipalPoint = 0;              // at the image's centre
  int32_t applyResult = kContinuous;

  int32_t showVisualizations = 1;
  int32_t showCameras = 1;
  int32_t showProjectionError = 1;
  int32_t showLensDistortion = 1;
  int32_t sampleSpacing = 1;    // the display shows every so-manyth frame group
  bool refreshRequest = false;  // for the display's markers; the solver clears it
  int32_t showWandingProjection = 1;
  double wandErrorScale = 8;      // millimetres
  double residualErrorScale = 6;  // millimetres
  bool restartRequest = false;    // of the global phase; the solver clears it

  int32_t minCameraCoverage = 20;  // percent of the cameras that must see the wand
  int32_t stationaryMarkers = 1;   // blocks markers that don't move
  int32_t frameChannel = 0;        // the camera group whose frames are taken
  int32_t minObjectSize = 2;       // pixels of area
  int32_t maxObjectSize = 500;     // pixels of area
  int32_t imagerBorder = 16;       // pixels
  double minRoundness = 0.8;
  int32_t maxIncidenceAngle = 40;   // degrees; of a steeper wand one camera can't tell the depth
  int32_t maxSamples = 30000;       // of each camera
  int32_t maxMarkers = 10000;       // triangulated ends that the solver keeps
  double wandLength = 0.5;          // metres between the end markers
  double wandCenterOffset = 0.175;  // metres from either end to the middle marker
  int32_t maxSelected = 500;        // samples of each camera that the solver works with
  int32_t minFeatureSize = 28;      // pixels that the wand must span
  int32_t minCameraDistance = 300;  // millimetres
};

// The settings as the user interface, the frame thread and the solver share them. Its lock is
// never held while another is taken.
class SharedWandSettings {
 public:
  SharedWandSettings();

  CWandCalibrationSettings Get() const;
  // A standard wand's type decides both its lengths, and the sampling speed stays within 0 to 100.
  void Assign(const CWandCalibrationSettings& settings);
  // Whether the request was set; it isn't afterwards.
  bool TakeRequest(bool CWandCalibrationSettings::*request);

 private:
  mutable std::mutex lock_;
  CWandCalibrationSettings settings_;  // under the lock
};
