/*
 * Hands each kind of list to the camera manager, which overwrites it with a snapshot of the
 * matching devices.
 */
#include "camera-library/devices/camera_list.h"

#include "camera-library/devices/camera_manager.h"

namespace Vistrel {

void CameraList::Refresh() { CameraManager::X().GetCameraList(*this); }
HubList::HubList() { CameraManager::X().GetHubList(*this); }
HardwareDeviceList::HardwareDeviceList() { CameraManager::X().GetHardwareDeviceList(*this); }

}  // namespace Vistrel
