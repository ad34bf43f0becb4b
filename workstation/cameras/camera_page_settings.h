#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "camera-library/devices/sync_settings.h"
#include "workstation/cameras/camera_pace.h"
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

    bool operator==(const Setup&) const = default;
  };

  // The chosen camera as the functions of camera_controls.h want it. While that one isn't in use or
  // films the scene, it is none of the cameras: nobody else gets what was meant for it.
  int GetCameraIndex() const;
  void ChooseCamera(int index);

  // The page's values, the object filter and the switches of the scene video get their defaults.
  // No camera waits to film any more.
  void Reset();
  // Gives cameras that have come what the project holds for them, then takes over the values of the
  // chosen camera, or of the first for all. Without cameras the values stay.
  void FollowCameras();
  // Whether they still have these values. Others come back when one has shown its image.
  bool IsUpToDate() const { return GetChosenSetups() == chosen_; }
  // Whether there were any then.
  bool HasCameras() const { return !chosen_.empty(); }
  // Of the chosen camera, or else the first of all, as it is now; nothing without cameras.
  std::optional<CameraPace> GetPace() const;
  // Whether the chosen cameras had different values then. The function returns one of a Setup.
  template <typename ValueOf>
  bool Differ(ValueOf value_of) const {
    return std::ranges::any_of(
        chosen_, [&](const Setup& setup) { return value_of(setup) != value_of(chosen_.front()); });
  }

  // The block in the project file: version, length, the values here, the object filter, the setup
  // of every camera by its serial number, the synchronisation, how cameras film the scene, and the
  // masks that the calibration file hasn't: it has those of the calibrated cameras in use. What
  // belongs to a device that isn't connected waits for it and is stored again. A damaged block
  // throws an ArchiveError and changes nothing.
  void Serialize(CArchive& archive);
  // Gives a synchronisation device that has come what the project holds for it.
  void HandOverSynchronisation();
  // While a wizard tries out other setups and masks, projects get all that is here as it is now.
  void KeepSetups(bool keep);

  Setup shown;
  static constexpr int kWidestBorder = 100;
  std::array<int, 2> block_border{2, 2};  // pixels beside and above what is masked

 private:
  CameraPageSettings Collect() const;
  void HandOverWaitingSetups();
  std::vector<Setup> GetChosenSetups() const;

  std::optional<int32_t> camera_;     // the chosen one's serial number; empty for all
  std::vector<Setup> chosen_;         // of each chosen camera
  std::map<int32_t, Setup> waiting_;  // by serial number
  std::multimap<int32_t, BlockingRectangle> waiting_masks_;
  std::shared_ptr<const CameraPageSettings> kept_;
  std::optional<Vistrel::sSyncSettings> waiting_sync_;
};
