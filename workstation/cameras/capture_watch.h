#pragma once

#include <optional>

namespace Vistrel {
class DeviceSnapshot;
}

// Keeps the capture whole, and says truly how it is. For the user interface's thread.

// Active cameras that have fallen out and are back get their places again, with their settings and
// their masks, also in a running take. So do the devices that pace them.
void TakeBackReturnedCameras();

// The UID of the device with this serial number; nothing while it isn't ready.
std::optional<int> FindReadyDevice(const Vistrel::DeviceSnapshot& present, int serial);

// Shows in the status bar what the cameras do. The state of StatusPane::kCameras also counts, in
// steps of kMissingCamera, the running cameras that don't deliver, up to 255. When it is one, its
// number follows in steps of kMissingNumber. When those are all, kNothingComes is added, and
// nothing can be reconstructed or tracked. With none missing, the number is that of a camera whose
// frames come too late for their instants.
inline constexpr int kMissingCamera = 0x100;
inline constexpr int kMissingNumber = 0x10000;
inline constexpr int kNothingComes = 0x40000000;
void ShowCameraStatus();

// To be called often while the cameras run: takes returned cameras back and keeps the status bar
// true.
void WatchCapture();
