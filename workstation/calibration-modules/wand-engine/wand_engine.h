#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "camera-library/core/frames/video_mode.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "workstation/calibration-modules/wand-engine/wand_clock.h"
#include "workstation/calibration-modules/wand-engine/wand_display.h"
#include "workstation/calibration-modules/wand-engine/wand_settings.h"

class CWandCameraRecord;
class WandSolver;
struct WandSession;

namespace Vistrel {
class Frame;
}

// x and y in pixels of end A, the middle marker and end B.
using WandImagePoints = std::array<float, 6>;

// The wand as one camera found it in one frame group.
struct WandObservation {
  int32_t groupIndex = 0;
  WandImagePoints points{};
};

// One calibration with the three-marker wand. It begins by wanding: AddFrames collects what each
// camera sees of the wand. StartSolver then computes all cameras' poses and lenses on a thread of
// its own, and improves them until it is stopped.
//
// Its callers take turns, under the holder's lock. The solver never takes that lock, and shows its
// progress only through GetState and GetDisplay.
class CWandCalibrationEngine {
 public:
  static constexpr int kMaxCameras = 256;

  // Settings that are assigned later take effect at once. Null is the real clock.
  explicit CWandCalibrationEngine(SharedWandSettings& settings,
                                  std::shared_ptr<WandClock> clock = nullptr);
  ~CWandCalibrationEngine();

  WandState GetState() const;
  const char* StateName() const { return WandStateName(GetState()); }
  WandError GetErrorCode() const;
  std::string ErrorText() const;
  CWandDisplayStore GetDisplay() const;
  // Of a grade; see GradeColour.
  WandColour LevelColour(int index, int shade) const;

  // --- Wanding ---

  // One frame of each camera, all of one instant. Ignored unless it is wanding and the channel is
  // that of the settings.
  void AddFrames(int channel, int count, Vistrel::Frame* const* frames, double time_stamp);
  // Pauses the wanding or resumes it; does nothing once the solver has begun.
  void ToggleWanding();

  // By serial number. The count includes the groups in which that camera didn't find the wand.
  int GetSampleCount(int serial) const;
  // The n-th one that was found; below 0 that of the newest group, if it was found there.
  std::optional<WandObservation> GetWandSample(int serial, int n) const;
  std::optional<WandImagePoints> GetWandSampleOfGroup(int serial, int group_index) const;
  // The newest first.
  std::vector<WandObservation> GetRecentWandSamples(int serial, int max_count) const;

  // Cameras of revision 21 wand in precision mode, but track best in object mode.
  bool NeedsObjectMode() const;
  void SetRevision21VideoType(eVideoMode type);

  // --- Solving ---

  // Stops the cameras and ends the wanding; for the user interface's thread. A solver that was
  // stopped goes on in its phase.
  void StartSolver();
  // Returns when its thread has ended.
  void StopSolver();
  bool IsSolverRunning() const { return solver_thread_.IsThreadRunning(); }
  // Seconds, of all runs together.
  double GetSolveTime() const;
  // Stops the solver for good: the operator has accepted its result.
  void Complete();
  bool IsAccepted() const { return is_accepted_ && GetState() == WandState::kComplete; }
  // Drops the solution, accepted or not, and keeps the samples: the solver begins anew with them.
  // Does nothing while it is wanding, or after an error.
  void WithdrawSolution();

  // Both do nothing while the solver runs.
  // Publishes how closely the rays of all samples meet.
  void ComputeWandingQuality();
  // Takes over the calibration that the workstation's cameras have now.
  void ReloadCameraCalibrations();

  // Gives the published solution to the workstation's cameras. False, and none gets anything, when
  // there is none in finite numbers.
  bool ApplyToCameras(float residual);
  // The same at most once a second while it solves, when the settings ask for that. Returns whether
  // it did.
  bool ApplyPeriodically();
  // The ground plane is set: the solver no longer moves the origin into the middle of the wanding.
  void LockOrigin();

  // --- What the intake tells the operator ---

  // Frames were refused, because a camera isn't in the requested mode.
  bool refused = false;
  eVideoMode requestedVideoMode = eVideoMode::kSegment;
  // The operator knows of that; from now on frames of any mode are taken.
  bool modeCheckDone = false;
  // A camera saw more than three markers in the first group. Cleared by whoever warns of it.
  bool manyObjectsAtStart = false;
  bool mostCamerasSeeOneObject = false;
  // For seconds most have seen three markers, but none of them this wand.
  bool mostCamerasSeeAnotherWand = false;

 private:
  using Frames = std::span<Vistrel::Frame* const>;

  bool RefuseWrongMode(Frames frames);
  bool IsPlayedAgain(Frames frames, double time_stamp) const;
  bool SkipGroupOutOfStep(Frames frames);
  void BeginAnewForLateCamera(Frames frames);
  WandError AdmitCameras(Frames frames, const CWandCalibrationSettings& settings);
  void AddCamera(const Vistrel::Frame& frame, const CWandCalibrationSettings& settings);
  void TakeSamples(Frames frames, double time_stamp, const CWandCalibrationSettings& settings);
  void PublishWanding(const CWandCalibrationSettings& settings);
  void ShowCoverage(size_t camera);
  CWandCameraRecord* FindCamera(int serial) const;
  void SolverThreadEntry();

  const std::unique_ptr<WandSession> session_;
  std::unique_ptr<WandSolver> solver_;
  bool is_accepted_ = false;

  int32_t groups_seen_ = 0;
  int32_t groups_accepted_ = 0;
  int32_t groups_out_of_step_ = 0;            // since all cameras last had one frame ID
  std::optional<double> last_accepted_time_;  // seconds
  int display_updates_ = 0;
  size_t next_displayed_camera_ = 0;
  double grade_time_;  // by the clock, of the last grading
  double apply_time_;  // and of the last periodic application

  mutable std::mutex solver_lock_;
  double total_solve_time_ = 0;        // seconds, under the lock
  std::optional<double> solve_start_;  // by the clock while the solver runs, under the lock
  ThreadInfo solver_thread_;
};
