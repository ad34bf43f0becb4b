#pragma once

#include <array>
#include <memory>
#include <vector>

#include "workstation/cameras/lumora_camera.h"
#include "workstation/data/scene/camera_base.h"

namespace Vistrel {
struct sSyncSettings;
}

// The settings of the active cameras, as pages and wizards change them. A camera is given by its
// place among the physical ones, -1 for all of them. Everything here is for the user interface's
// thread.

// The active cameras that track markers.
int GetPhysicalCameraCount();
std::shared_ptr<CCameraBase> GetPhysicalCamera(int camera);
// Those of them that have a device.
std::vector<std::shared_ptr<CLumoraCam>> GetBoundCameras(int camera = -1);

// Those of the first physical camera that has a device, as pages and modules show them for all; the
// usual ones when there is none.
CameraSettings GetCommonCameraSettings();

void SetCameraThreshold(int camera, int value);
// CLumoraCam::kDefault gives each what suits it. All cameras get the exposure when the
// synchronisation asks for that. The frame rate is that of the cameras, for the synchronisation.
void SetCameraExposure(int camera, int exposure, int frame_rate);
void SetCameraIntensity(int camera, int value);
// The main window then gives the rate to all cameras, because frames belong together only at one
// rate; see ApplyFrameRate. Neither does anything unless MayChangeFrameRate.
void SetCameraFrameRate(int camera, int frames_per_second);
// Where a device refuses the settings, those before stay in force, and the caller gets the refusal.
void ChangeSynchronisation(const Vistrel::sSyncSettings& settings);
void SetCameraLEDMode(int camera, bool on, bool strobed);
void SetCameraNumericLEDs(int camera, bool on);
void SetCameraIRFilter(int camera, bool on);
void SetCameraHighPower(int camera, bool on);
void SetCameraVideoType(int camera, int type);

// Gives every bound camera the rate and, if asked, an exposure that is possible with it. Also those
// that aren't in use: whoever joins the others later keeps pace with them.
void ApplyFrameRate(int frames_per_second, bool fit_exposures);

// Masks a rectangle of the image in pixels or, without one, whatever the cameras see within half a
// second, with a margin of so many pixels beside and above it. Does nothing unless MayMaskCameras.
void BlockVisiblePoints(int camera, const BlockingRectangle* rectangle, std::array<int, 2> margins);
void ClearCameraBlocking(int camera);

bool AnyCameraHasFilterSwitch(int camera);
bool AnyCameraHasHighPowerMode(int camera);
// From the lowest minimum to the highest maximum. Both return the number of cameras that were
// asked; without any the range stays as it was.
int GetCamerasExposureRange(int& minimum, int& maximum);
int GetCamerasFrameRateRange(int& minimum, int& maximum);

// Frames belong together by their numbers: no two active cameras have the same one on their
// displays.
bool AreCamerasSynchronised();
