#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "workstation/data/scene/camera_base.h"

// How connected cameras get into the document. For the user interface's thread, which waits while
// cameras are still coming up.

// Makes all connected cameras the active ones.
void ConnectCameras();
// Makes these the active ones, or, while a take is played, those that will be live again.
void UseCameras(const std::vector<std::shared_ptr<CCameraBase>>& cameras);
// Of the active ones or, while a take is played, of those that will be live again.
std::vector<int32_t> SerialsInUse();

// Whether it is ready or not. Never waits.
bool IsAnyDeviceFound();

// Cameras that are connected take some seconds to answer. Only then may a window say that there are
// none.
class CameraSearch {
 public:
  bool IsUnderWay() const;

 private:
  std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
};

// A sentence for each device that is found but can't be opened, with its name and the reason.
std::vector<std::string> DescribeUnavailableDevices();

// What the user chooses cameras from.
struct CameraChoice {
  std::shared_ptr<CCameraBase> camera;
  int number = 0;  // that the camera gets when it is chosen; until then it keeps its own
  bool checked = false;
};
using CameraChoices = std::vector<CameraChoice>;

// Adds all connected cameras in the order of their numbers: as cameras that are bound to their
// devices, or as plain ones.
void FillCameraList(CameraChoices& list, SceneItemType kind);
// Checks the cameras of this kind that have one of the ids; all of the kind without ids.
void SelectCameraListItems(CameraChoices& list, SceneItemType kind,
                           const std::vector<int32_t>* ids = nullptr);
// Makes the checked cameras the active ones. False, and nothing happens, when none is checked.
bool ApplyCameraListSelection(const CameraChoices& list);
// Fills the list anew when another number of cameras is connected. Whether it did. To be called
// again and again: devices that have failed get another try each time.
bool RefreshCameraListIfChanged(CameraChoices& list);
// By their numbers, which the cameras' own displays then no longer show.
void SortCameraList(CameraChoices& list);
// One of them, or all for an index below 0.
void ClearCameraList(CameraChoices& list, int index = -1);
