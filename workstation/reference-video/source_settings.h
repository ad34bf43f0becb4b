#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"

class CAVSource;

// What the user sets on a video source beyond its plain fields. For the user interface's thread.

// The scene's cameras, then its files.
std::vector<std::shared_ptr<CAVSource>> ListVideoSources();

// The numbered properties of the video cameras by the makers of the marker cameras.
enum class DeviceProperty : int {
  kIRFilter = 39,
  kFrameRate = 44,
  kExposure = 46,
  kVideoType = 48,
  kLedIntensity = 50,
  kFrameDecimation = 52,
  kSizeDecimation = 77,
};

// Takes over what such a camera is set to; what it doesn't tell stays. Returns its frames per
// second: 25, 50 or 100, and 25 when it doesn't say one of them.
int ReadDeviceSettings(CAVSource& source);
// What is set while the source is closed waits for it to be opened.
void SetDeviceProperty(CAVSource& source, DeviceProperty property, int32_t value);
// The source goes on playing. An empty name takes the microphone away.
void SetAudioSource(CAVSource& source, const std::string& name);
// For a source that has just been opened. Its device has forgotten the microphone, which may be
// away now.
void RestoreDeviceSettings(CAVSource& source);
std::vector<std::string> ListAudioSources();

// A video camera, in metres; it looks where it did.
void MoveSource(CAVSource& source, const CVector3& position);

// The webcams that the scene doesn't have yet.
std::vector<std::string> ListNewVideoDevices();
// By the user, who is told in one sentence when it can't be opened.
void SelectVideoDevice(int index);
// With a project, which had it in use; -1 for none. The user is told when it can't be opened.
void UseVideoDeviceAgain(int index);
// Each is selected, which leaves the last one active.
void AddVideoDevices(const std::vector<std::string>& names);
