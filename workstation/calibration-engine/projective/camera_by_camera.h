#pragma once

#include "workstation/calibration-engine/projective/fill_and_bundle.h"

// Reconstructs two cameras, then one after the other by the points that are known already. That
// needs no points that most cameras see, only enough between each camera and those before it, so it
// also joins cameras that look at different parts of a room.
//
// The measurements are as FillMeasurementMatrix takes them. The result is adjusted to them.
FilledBundle ReconstructCameraByCamera(const RMatrix& measurements,
                                       const std::vector<Eigen::Vector2d>& image_scales,
                                       const FillOptions& options, CalibrationRun& run);
