#pragma once

#include <array>
#include <cstdint>
#include <map>

#include "workstation/cameras/lumora_camera.h"

class CArchive;

// The rate that cameras take for a wish. Those that go no faster than 100 frames a second know only
// 25, 50 and 100.
int SnapFrameRate(int wish, int fastest);

// What the "Cameras" page shows and keeps in the project file. For the user interface's thread.
class CameraPageSettings {
 public:
  struct Setup {
    CameraSettings settings;
    bool numeric_leds = true;
  };

  // The chosen camera as the functions of camera_controls.h want it.
  int GetCameraIndex() const { return selected_camera - 1; }

  // The page's values, the object filter and the switches of the scene video get their defaults.
  void Reset();
  // Gives cameras that have come what the project holds for them, then takes over the values of the
  // chosen camera, or of the first for all. Without cameras the values stay.
  void FollowCameras();

  // The block in the project file: version, length, the values here, the object filter, and the
  // setup of every camera by its serial number. That of a camera which isn't connected waits for it
  // and is stored again. A damaged block throws an ArchiveError and changes nothing.
  void Serialize(CArchive& archive);

  int selected_camera = 0;  // 0 for all, else the place among the physical ones from 1
  Setup shown;
  std::array<int, 2> block_border{2, 2};  // pixels beside and above what is masked

 private:
  void Store(CArchive& block) const;
  void Load(CArchive& block);
  void HandOverWaitingSetups();

  std::map<int32_t, Setup> waiting_;  // by serial number
};
