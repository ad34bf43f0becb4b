#pragma once

#include <string>

class CCameraBase;
class CMoCapDoc;
struct StoredCalibResult;
namespace simulated_cameras {
struct CameraModel;
}

// Gives the document's active cameras the calibrations of a ".cal" file, or those of a scene of
// simulated cameras, which is JSON. Throws an ArchiveError when there is none for any of them.
void UseCalibration(CMoCapDoc& document, const std::string& path);

// Gives a camera of the scene the true calibration of a simulated one.
void Calibrate(CCameraBase& camera, const simulated_cameras::CameraModel& model);

// With which a simulated video camera's picture lies exactly behind the scene.
StoredCalibResult CalibrationOfVideoCamera(const simulated_cameras::CameraModel& model);

// Loads a ".pt2" take and gives its cameras this calibration; with an empty path they keep the
// take's own. Throws an ArchiveError when either can't be read, or the cameras are left without
// one.
void LoadCalibratedTake(CMoCapDoc& document, const std::string& take_path,
                        const std::string& calibration_path);
