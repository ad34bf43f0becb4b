#pragma once

#include <array>

#include "camera-library/core/toolkit/singleton.h"

namespace Core {
struct DistortionModel;
}

namespace Vistrel {
class Camera;
class Frame;
}  // namespace Vistrel

// What the synchronisation device reports of its six inputs.
struct SyncInputStatus {
  std::array<float, 6> rates{};  // Hz
  std::array<bool, 6> noSignal{};
  std::array<bool, 6> outOfRange{};
  bool camerasStopped = false;
  bool editMode = false;
};

// The host services: all that application modules know of the workstation. Modules get them from
// GetModuleHost. Services that send a message, or that touch the document's cameras, are for the
// user interface's thread.
class cModuleInterface : public Vistrel::Singleton<cModuleInterface> {
 public:
  // --- Settings and options ---
  // The workstation keeps none for its modules: GetSetting is false and leaves the value alone.

  virtual bool GetSetting(const char* /*name*/, int* /*value*/) { return false; }
  virtual bool GetSetting(const char* /*name*/, double* /*value*/) { return false; }
  virtual void SetIntSetting(const char* /*name*/, int /*value*/) {}
  virtual void SetDoubleSetting(const char* /*name*/, double /*value*/) {}
  virtual int HasOption(const char* /*name*/) { return 0; }
  virtual bool IsAdvancedMode() { return false; }

  // --- Cameras ---
  // They all form one group.

  virtual bool AreCamerasUniform() { return true; }
  virtual int CameraGroupCount() { return 1; }
  // The device of the active camera with this index; null when it has none.
  virtual Vistrel::Camera* GetGroupCamera(int group, int index);
  virtual int GetCameraExposure();
  virtual int GetCameraFrameRate();
  // Masks whatever the cameras see within half a second.
  virtual void BlockVisiblePoints();

  // The position is in metres. The columns of the orientation, which is given row by row, are the
  // camera's axes in the world: left, up and backward. False for a camera that isn't active.
  virtual bool SetCameraCalibration(Vistrel::Camera* camera, const Core::DistortionModel& lens,
                                    const std::array<float, 3>& position,
                                    const std::array<float, 9>& orientation, float residual);
  // False also when the document or the camera has no calibration.
  virtual bool GetCameraCalibration(Vistrel::Camera* camera, Core::DistortionModel& lens,
                                    std::array<double, 3>& position,
                                    std::array<double, 9>& orientation);

  // --- Wanding ---

  // The camera windows show the wand from now on, and its take may be recorded.
  virtual void StartWandRecording();
  virtual void StopCameras();
  // Starts the cameras again and ends what StartWandRecording began.
  virtual void FinishWanding();
  // In metres. True would ask the module to show a report of its result.
  virtual bool SetReconstructionResidual(float residual);

  // Hooks, which any thread may call. The workstation does nothing in them.
  virtual void TranslateCaptureVolume(double /*x*/, double /*y*/, double /*z*/, int /*flag*/) {}
  virtual void NoteGroundPlane(int /*camera_group*/) {}
  virtual void NoteGroundPlane(const char* /*result_note*/) {}
  virtual void CalibrationChanged() {}
  virtual void WandFramesAccepted(double /*time_stamp*/, int /*camera_group*/, int /*count*/,
                                  Vistrel::Frame* const* /*frames*/) {}

  // --- Synchronisation ---

  virtual bool IsSyncAuthorityPresent();
  // False until the device has reported its inputs.
  virtual bool GetSyncInputStatus(SyncInputStatus& status);
  virtual void NotifySyncSettingsChanged();
};

// The workstation's own, cModuleInterface::X(), until another is set. Null sets that one again.
cModuleInterface& GetModuleHost();
void SetModuleHost(cModuleInterface* host);
