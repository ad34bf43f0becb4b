#pragma once

#include <vector>

class cInputBase;

// Which class stands for which device.
namespace Vistrel {

class Camera;

// The device objects for one input, by the type that its input manager gives it, in the order in
// which they are to be listed: one, or the cameras of a bar. They are attached to the input. Empty
// for a type without a class.
std::vector<Camera*> NewDevicesOfType(int device_type, bool alternate_firmware, cInputBase& input,
                                      const char* default_name);

// A device object without an input, by hardware revision; null for those that can't stand alone.
Camera* NewCameraOfRevision(int revision);

}  // namespace Vistrel
