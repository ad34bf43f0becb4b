#pragma once

#include <memory>
#include <span>

class CLumoraCam;

// A camera bar is calibrated in the factory and keeps the result in its storage. This gives it to
// those imagers of the bars among the cameras that have no calibration yet, and waits for the
// devices meanwhile. Where that fails they stay uncalibrated, and the log says why.
void UseBarCalibrations(std::span<const std::shared_ptr<CLumoraCam>> cameras);
