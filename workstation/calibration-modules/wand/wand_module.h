#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "workstation/calibration-modules/modules/application_module.h"
#include "workstation/calibration-modules/wand-engine/wand_holder.h"
#include "workstation/data/scene/kept_calibrations.h"

namespace Vistrel {
class FrameGroup;
}

// The windows of the wand module. Each is made when it is first asked for, and again when its
// parent has taken it along; those that are left end with this object.
class WandModuleWindows {
 public:
  virtual ~WandModuleWindows() = default;

  // Both dialogs as the tabs "Calibration" and "Ground Plane".
  virtual QWidget* GetTabView(QWidget* parent) = 0;
  virtual QWidget* GetCalibrationDialog(QWidget* parent) = 0;
  virtual QWidget* GetGroundPlaneDialog(QWidget* parent) = 0;

  // Of the calibration dialog; they do nothing while there is none.
  virtual void ReloadSettingsGrid() = 0;
  virtual void RefreshStatus() = 0;
};

// The calibration with the three-marker wand, as the document holds it: it feeds the engine with
// the document's frame groups and gives its results to the document's cameras.
//
// What the cameras get while the solver runs is provisional. Unless a result is applied, they get
// back what they had when the engine is discarded or fails.
//
// Frames come on the thread that delivers them, which never waits here. The queries are for any
// thread, all the rest for the user interface's.
class cModuleCorvCalibration : public cApplicationModule {
 public:
  static constexpr int kCalibrationDialog = 9001;
  static constexpr int kGroundPlaneDialog = 9015;

  using WindowMaker = std::function<std::unique_ptr<WandModuleWindows>(cModuleCorvCalibration&)>;
  // For all modules of the process. Until it is set they have no windows.
  static void SetWindowMaker(WindowMaker maker);

  ~cModuleCorvCalibration() override;

  const char* Name() const override { return "3-Marker Calibration"; }
  int ModuleType() const override { return 7; }
  int WidthHint() const override { return 318; }
  int HeightHint() const override { return 400; }
  bool ReservedQueryA() const override { return true; }
  bool ReservedQueryB() const override { return true; }

  // --- Frames ---

  void IncomingFrames(double time_stamp, int camera_group, int count,
                      Vistrel::Frame* const* frames) override;
  // Leaves out the frames of devices that only synchronise.
  void OnFrameGroup(int camera_group, const Vistrel::FrameGroup& group);

  // --- Windows ---

  QWidget* CreateModuleWindow(QWidget* parent) override;
  // One of the two dialogs by its id; null for any other.
  QWidget* GetDialogForPage(int id, QWidget* parent);
  void OnSettingsChanged() override;
  // Also gives the cameras the solver's progress, or takes it back when the solver has failed.
  void Update() override;
  void ReservedNoticeB() override;
  void ReservedNoticeC() override { ReservedNoticeB(); }

  // --- What the operator does ---

  CWandCalibrationSettings GetSettings() const { return holder_.GetSettings(); }
  // A solution for a wand of other lengths or of another calibration type is withdrawn, also from
  // the cameras, and a solver that was at work begins anew. Only a full calibration that was
  // applied stands whatever type comes next.
  void SetSettings(const CWandCalibrationSettings& settings);

  // "Start Wanding": begins, pauses or resumes it. The clock is for a new engine.
  void StartWanding(std::shared_ptr<WandClock> clock = nullptr);
  // "Calculate": starts the solver, or pauses one that runs.
  void Calculate();
  // For a dialog that is left: pauses the wanding and stops the solver, and the cameras get back
  // what they had before it.
  void Pause();
  // For a dialog that is shown again: drops an engine that has failed, since only the cameras could
  // mend that, and starts a solver that has no solution yet.
  void Resume();
  // Whether StopForResult would return something.
  bool HasResult() const;
  // Whether the cameras' calibration is this wanding's: a result was applied, and still counts.
  bool IsResultApplied() const;
  // The beginning of "Apply Result": stops the solver and returns the result, with its wanding
  // quality. Empty, and nothing happens, unless the solver has a solution and is still at it.
  std::optional<CWandDisplayStore> StopForResult();
  // Gives the solution to the cameras for good; the document is calibrated then. False when there
  // is none.
  bool ApplyResult(float residual);
  // "Reset": also starts the cameras again.
  void Reset();
  void DiscardEngine();

  // --- Queries ---

  LockedWandEngine GetEngine() const { return holder_.GetEngine(); }
  bool IsWanding() const;
  // See the engine; nothing without one.
  int SampleCount(int serial) const;
  std::optional<WandObservation> GetSample(int serial, int n) const;
  std::optional<WandImagePoints> GetSampleOfGroup(int serial, int group_index) const;
  std::vector<WandObservation> GetRecentSamples(int serial, int max_count) const;

  // These only wait until nobody uses the engine.
  void CameraNotice(Vistrel::Camera*, int32_t) override { GetEngine(); }
  void ReservedCallE(int32_t) override { GetEngine(); }
  void ReservedCallF() override { GetEngine(); }
  void ReservedCallG(int32_t, int32_t, int32_t) override { GetEngine(); }
  void ReservedCallH(int32_t, int32_t) override { GetEngine(); }

  // The calibration dialog warns when the wanding begins with more than three markers in view.
  bool warnOfExtraMarkers = true;
  // Its "Camera Settings"; whoever shows the dialog beside them sets it.
  std::function<void()> openCameraSettings;
  // The quality of the result that was applied, for the ground plane dialog to pass on.
  std::string resultNote;

 private:
  // Null when the program has none.
  WandModuleWindows* GetWindows();
  // The cameras get back what they had before the solver gave them anything.
  void RestoreCameras();
  void ApplyProgress();
  static bool HasResult(const CWandCalibrationEngine& engine);

  CWandCalibrationHolder holder_;
  std::optional<KeptCalibrations> before_;  // while the cameras have something provisional
  std::unique_ptr<WandModuleWindows> windows_;
};
