#pragma once

#include <cstdint>
#include <map>

#include "workstation/cameras/lumora_camera.h"

// Marker cameras that film the scene for a while: they send images, which are shown and recorded
// with takes, and find no markers meanwhile. For the user interface's thread.

// The slot is the camera's place among the active cameras. Both do nothing and return false when
// there is no camera with a device. Projects don't keep it when a wizard has the camera on loan.
bool MakeSceneCamera(int slot, bool on_loan = false);
// It gets back what was set for markers, but keeps pace with the other cameras.
bool RevertSceneCamera(int slot);

// How a camera films.
struct SceneCameraSetup {
  CameraSettings settings;
  int gain = 0;  // of the imager, as in CLumoraCam
  // See GrayscaleCamera; 0 for what suits the camera.
  int image_divisor = 0;
  int frame_interval = 0;
  bool is_recorded = true;
};
using SceneCameras = std::map<int32_t, SceneCameraSetup>;  // by serial number

// Those that film, and those that will do so as soon as they can.
SceneCameras GetSceneCameras();
// From now on these are the ones that will.
void SetWaitingSceneCameras(SceneCameras cameras);
// Lets those film that are in use by now.
void LetWaitingSceneCamerasFilm();
// For as long as the cameras are calibrated, all of them find markers.
void PauseSceneCameras(bool pause);

// Whether the camera's images aren't compressed and would have to share a USB controller with
// another active camera.
bool WouldCrowdUsbController(int slot);

// --- What is set on a scene camera ---

// The oldest models know only 25, 50 and 100 frames per second.
bool HasFixedFrameRates(const CLumoraCam& camera);
// All cameras follow, because frames belong together only at one rate; those with fixed rates are
// left to the user.
void SetSceneCameraFrameRate(CLumoraCam& camera, int frames_per_second);
// Brings the exposure into the range that the frame rate leaves.
void FitSceneCameraExposure(CLumoraCam& camera);
// Images of 1 / size of the width and height.
void SetSceneCameraSizeDecimation(CLumoraCam& camera, int size);
