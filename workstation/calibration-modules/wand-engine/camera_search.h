#pragma once

#include <array>
#include <vector>

#include "camera-library/core/toolkit/thread_info.h"
#include "workstation/calibration-modules/wand-engine/wand_geometry.h"
#include "workstation/calibration-modules/wand-engine/wand_settings.h"
#include "workstation/calibration-modules/wand-engine/wand_texts.h"

// The coordinate search: one parameter of one camera at a time.

// A camera as the search varies it.
class CWandCameraPose {
 public:
  enum Parameter {
    kQuaternion = 0,  // x, y, z, w
    kPosition = 4,    // x, y, z
    kFocalX = 7,
    kFocalY = 8,
    kK1 = 9,
    kK2 = 10,
    kCentreX = 11,
    kCentreY = 12,
    kK3 = 13,
    kParameterCount = 14,
  };

  // What the settings rule out in this state is taken from the camera: its third coefficient, its
  // principal point, its second focal length.
  CWandCameraPose(const WandCameraModel& camera, const CWandCalibrationSettings& settings,
                  WandState state);

  static bool ChangesPose(int parameter) { return parameter <= kFocalY; }
  static bool ChangesLens(int parameter) { return parameter >= kFocalX; }

  double Get(int parameter) const { return values_[parameter]; }
  // A focal length takes the camera along, away from the origin or towards it, so that what stands
  // there keeps its size in the image.
  void Set(int parameter, double value);
  // The camera stays where it is.
  void SetFocalLengths(double fx, double fy);
  const WandCameraModel& GetModel() const { return model_; }

 private:
  void StoreRotation();
  void StorePositionAndLens();

  std::array<double, kParameterCount> values_;
  WandCameraModel model_;
  bool single_focal_;
};

// Those that are varied in a state, in the order in which they are.
std::vector<int> BuildParameterList(WandState state, const CWandCalibrationSettings& settings);

struct LineSearchSteps {
  double first;
  double divisor;   // when neither direction is better any more
  double smallest;  // is no longer tried
  int most_counts;  // of moves and divisions together
};

// Walks one parameter downhill, in ever smaller steps. The cost is a function of a WandCameraModel.
// However it ends, the camera is left at the best value found; returns the cost there.
template <typename Cost>
double SearchLine(CWandCameraPose& camera, int parameter, const LineSearchSteps& steps,
                  const ThreadInfo& thread, Cost cost) {
  double least = cost(camera.GetModel());
  int count = 0;
  const auto walk = [&](double step) {
    const int before = count;
    CWandCameraPose trial = camera;
    double value = camera.Get(parameter);
    while (count <= steps.most_counts && !thread.StopRequested()) {
      trial.Set(parameter, value + step);
      const double trial_cost = cost(trial.GetModel());
      if (!(trial_cost < least)) break;
      least = trial_cost;
      value += step;
      ++count;
    }
    if (count > before) camera.Set(parameter, value);
    return count > before;
  };
  for (double step = steps.first; step > steps.smallest && count <= steps.most_counts;
       step /= steps.divisor, ++count) {
    if (!walk(step)) walk(-step);
  }
  return least;
}
