#pragma once

#include <optional>
#include <vector>

#include "camera-library/core/toolkit/thread_info.h"
#include "workstation/calibration-modules/wand-engine/camera_hierarchy.h"
#include "workstation/calibration-modules/wand-engine/ray_error.h"
#include "workstation/calibration-modules/wand-engine/wand_markers.h"
#include "workstation/calibration-modules/wand-engine/wand_random.h"

// From the samples of a wanding to every camera's pose and lens:
//
//   Initial Position         each camera is placed relative to one that it shares many views with,
//                            and then all are adjusted to each other
//   Refine Initial Solution  each pose alone is fitted to the triangulated ends of the wand
//   Global Optimization      the same with the lenses, until that stalls; then, without end, one
//                            camera after the other against the errors of all
//
// The wand's length gives the scale.
class WandSolver {
 public:
  explicit WandSolver(WandSession& session) : session_(session) {}

  // Goes on from the session's state until the thread is asked to stop, or there is nothing to
  // search for, or it fails.
  void Solve(ThreadInfo& thread);

 private:
  using Solution = std::vector<WandCameraModel>;

  bool IsAt(WandState first, WandState last) const;
  bool Refines() const;
  void EnterState(WandState state);
  Solution GetSolution() const;
  void SetSolution(const Solution& solution);
  int CountCameras() const { return static_cast<int>(cameras_.size()); }

  void RunInitialPhase();
  void PlaceCameras(const WandHierarchy& hierarchy);
  void PlaceWithLens(const WandHierarchy& hierarchy, int option);
  void PlaceNewCameras(const WandHierarchy& hierarchy);
  void JoinCameras();
  void ResetPoses();
  void EstimateSingleCameraPoses();
  bool SelectForLevel();

  void RunRefinement();
  void ReseatCameras();
  void ReseatCamera(int index);

  void RunGlobalRound(bool is_first);
  void RefreshDisplayWhenDue();
  void ReselectSamples();
  void AdjustAll();
  std::optional<int> FindCameraMovedAtLast(double noise);
  void BeginGlobalPhase();
  void MonitorGlobalPhase();

  std::vector<int> ListParameters(WandState state) const;
  void SearchSweep(bool with_focal);
  void SearchCameraAlone(CWandCameraRecord& camera, const std::vector<int>& parameters);
  void UpdateRayError(CWandCameraRecord& camera, bool with_length);
  void SearchCameraGlobally(int index, const std::vector<int>& parameters);
  void FinalSweep();
  void EvaluateWith(int index, const WandCameraModel& model);
  double GlobalCost(double spread_weight, double wand_spread_weight) const;
  double CameraCost() const { return GlobalCost(1e6, 1000); }
  double FinalCost() const { return GlobalCost(1000, 0); }
  void EndSweep(WandState state);

  void Recentre();
  void PublishMarkers();
  void PublishResults();

  WandSession& session_;
  const WandCameras& cameras_ = session_.cameras;
  ThreadInfo* thread_ = nullptr;
  CWandCalibrationSettings settings_;  // as they were when this round began
  WandMarkers markers_{cameras_, settings_};
  Solution world_;  // the cameras as they stood in the world that is to be kept; none without one
  bool is_world_lost_ = false;
  double former_wand_length_ = 0;  // metres, by the calibration that is refined
  RayError ray_error_;
  WandRandom random_;

  int chosen_level_ = 0;
  int chosen_lens_option_ = 0;
  int phase_iteration_ = 0;
  int sweep_counter_ = 0;
  // Those that all cameras were adjusted by; empty when that didn't succeed.
  std::vector<int> adjusted_parameters_;
  double point_error_ = 0;   // metres, by that adjustment
  int final_camera_ = 0;     // whose turn it is in the final phase
  double display_time_ = 0;  // by the clock, when the display last got markers

  // Of the global phase; mean errors in pixels.
  double best_error_ = 0;
  double smoothed_error_ = 0;
  double reference_error_ = 0;  // the best one at reference_time_
  double reference_time_ = 0;
  Solution best_solution_;
};
