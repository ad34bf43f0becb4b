#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "workstation/calibration-engine/files/calibration_profile.h"

class CArchive;
class CCameraBase;
class CLumoraCam;

// How the cameras, their settings and their calibrations stand in files: as a calibration file, and
// as the same block behind a 2D take. The settings of the reconstruction go along.

using CameraList = std::span<const std::shared_ptr<CCameraBase>>;

// With the ids of those that the user has left out. Throws an ArchiveDataError when there are no
// cameras.
void StoreCalibrationFile(CArchive& archive, CameraList cameras, const SettingsRecord& settings,
                          std::vector<int32_t> left_out = {});
// The same with the calibration that the cameras are shown with, be it a take's.
void StoreShownCalibration(CArchive& archive, CameraList cameras, const SettingsRecord& settings);
// Writes nothing when there are no cameras.
void StoreTakeCameras(CArchive& archive, CameraList cameras, const SettingsRecord& settings);

// Reads either of them. Nothing at the end of the file, as older takes have no cameras there.
// Throws an ArchiveDataError for what is damaged, too old or something else.
std::optional<CalibrationProfile> LoadCalibrationProfile(CArchive& archive);

enum class ProfileUse {
  kCalibrationOnly,  // as for a take that is played: the cameras themselves stay as they are set
  kEverything,
};
// Gives each camera what the profile says of the one with its id. A camera whose images have
// another size is left as it is. True when a camera has got a calibration.
bool ApplyCalibrationProfile(const CalibrationProfile& profile, CameraList cameras, ProfileUse use);

// All but the calibration: the exposure, what is masked and so on.
void ApplyCameraSettings(const CameraRecord& record, CLumoraCam& camera);

// The cameras of a calibration file that were in use. False when it can't be read.
bool ReadCameraIdsFromProfile(CArchive& archive, std::vector<int32_t>& ids);
