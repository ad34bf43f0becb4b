#pragma once

#include <optional>
#include <vector>

#include "camera-library/core/toolkit/thread_info.h"
#include "workstation/calibration-modules/wand-engine/wand_markers.h"

struct WandAdjustment {
  bool succeeded = false;
  double noise = 0;  // the standard deviation of an ordinary image point along one axis, pixels
  // By how much points of the volume may be off, also where no wand was waved; metres.
  double point_error = 0;
  std::vector<SelectedWandSample*> far_off = {};  // views that don't fit the others
  std::optional<int> moved_camera = {};  // while the wand was waved, so nothing can succeed
};

// A bundle adjustment: the cameras and the wands of the selected samples are all moved at once, to
// where the image points and the wand's length are explained best. Points that are far off, like
// those of half-hidden markers, hardly pull.
//
// Starts from the cameras and markers as they are, and varies what the settings allow in this
// state. It doesn't succeed, and the cameras stay as they were, when it finds nothing better, when
// half of some camera's views don't fit or when the thread is asked to stop.
WandAdjustment AdjustTogether(const WandCameras& cameras, const std::vector<CWandMarker>& markers,
                              const CWandCalibrationSettings& settings, WandState state,
                              const ThreadInfo& thread);

// The same with the poses alone, from a start that may be metres and many degrees off. The cameras
// are then nearer to their places, but only as near as their lenses are to the nominal ones.
// Returns the samples that are far off, like those of a wand's reflection.
std::vector<SelectedWandSample*> AdjustPoses(const WandCameras& cameras,
                                             const std::vector<CWandMarker>& markers,
                                             const CWandCalibrationSettings& settings,
                                             const ThreadInfo& thread);

// The camera that no longer stands where it was found when it saw the wands of the samples selected
// now, which are the last ones. The noise is that of the adjustment.
std::optional<int> FindCameraMovedAtLast(const WandCameras& cameras,
                                         const std::vector<CWandMarker>& markers,
                                         const CWandCalibrationSettings& settings, double noise,
                                         const ThreadInfo& thread);

// Moves all cameras together to where most of them, as they stand in that world, see the markers.
// Whatever makes the cameras fit each other knows of no world, and takes it along a part of the way
// with a camera that was pushed. Those without a calibration have no say.
//
// False when no more than half of them still stand as they did, so that the world may be lost.
bool ReturnToWorld(const std::vector<WandCameraModel>& world, const WandCameras& cameras,
                   const std::vector<CWandMarker>& markers,
                   const CWandCalibrationSettings& settings);
