#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "camera-library/core/math/distortion_model.h"
#include "camera-library/core/math/marker.h"
#include "workstation/calibration-modules/wand-engine/wand_geometry.h"
#include "workstation/calibration-modules/wand-engine/wand_texts.h"

namespace Vistrel {
class Camera;
}

// One of the samples that the solver works with; everything for end A, then for end B.
struct WandSampleDisplay {
  std::array<WandPixel, 2> corrected;
  std::array<WandPixel, 2> projected;  // of the triangulated ends
  std::array<Marker, 2> singleCamera;  // where this camera alone puts them
};

// A camera's calibration as the workstation's cameras take it.
struct WandCalibrationParts {
  Core::DistortionModel lens;
  std::array<float, 3> position;
  std::array<float, 9> orientation;
};

struct CWandCameraDisplay {
  static constexpr int kMaxSamples = 500;

  WandCalibrationParts GetParts() const;

  // From the wanding.
  int32_t serial = 0;
  int32_t cameraId = 0;     // on its own display
  int32_t sampleCount = 0;  // in which it found the wand
  float coverage = 0;       // 0 to 1
  int32_t doubleCount = 0;  // of the frames in which it saw several wands, like a reflected one

  // From the solver.
  bool solved = false;
  float meanReprojectionError = 0;  // pixels
  float reprojectionDeviation = 0;  // pixels
  float focalLengthX = 0;           // millimetres
  float focalLengthY = 0;
  Vistrel::Camera* camera = nullptr;  // lives as long as the engine
  WandCameraModel model;
  std::vector<Marker> trialPositions;  // of its last seating, relative to its position
  std::vector<WandSampleDisplay> samples;

  WandColour colour = 0;
  bool highlight = false;
};

// How closely the rays of all samples meet; all in metres.
struct WandingQuality {
  double suggestedResidual = 0;  // for the reconstruction
  double deviation = 0;
  double mean = 0;
  double largest = 0;
};

// The triangulated wand of one frame group; all in metres.
struct WandMarkerDisplay {
  std::array<Marker, 2> ends;
  float lengthError = 0;
  std::array<float, 2> rayDistances{};  // mean, between two cameras' rays
};

// What the engine publishes of its progress.
struct CWandDisplayStore {
  static constexpr int kMaxMarkers = 30000;

  // The solution is good enough to be used.
  bool IsReadyToApply() const;
  // The former calibration takes the wand for one of another size.
  bool IsWandInDoubt() const;
  // It is a former calibration's, refined: what else has that one still fits.
  bool KeepsWorld() const { return formerWandLengthMm > 0 && !IsWandInDoubt() && !isWorldLost; }
  // There are cameras, and each has a solution in finite numbers.
  bool HasSolution() const;

  std::vector<CWandCameraDisplay> cameras;  // by camera number
  double meanError = 0;                     // pixels
  double errorSpread = 0;                   // pixels
  double meanWandErrorMm = 0;
  double wandErrorDeviation = 0;  // millimetres
  // By how much points of the volume may be off, also where no wand was waved; 0 while that isn't
  // known.
  double pointErrorMm = 0;
  // Of a calibration that is refined or only shown.
  double wandLengthMm = 0;        // as it was chosen
  double formerWandLengthMm = 0;  // by the former calibration; 0 without one
  bool isWorldLost = false;       // too few cameras still stand as they did
  // The outer and the inner one of the worst camera's error, and two that stay grey.
  std::array<WandColour, 4> colours{};
  int level = 0;
  WandState state = WandState::kReady;  // when the solver last published
  WandingQuality wandingQuality;
  int grade = kGradeBeginWanding;
  std::vector<WandMarkerDisplay> markers;
};
