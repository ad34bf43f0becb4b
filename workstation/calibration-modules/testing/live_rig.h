#pragma once

// For tests and benchmarks: a rig's frames as the engine gets them from live cameras.

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "workstation/calibration-modules/testing/wand_rig.h"
#include "workstation/calibration-modules/wand/recorded_camera.h"
#include "workstation/calibration-modules/wand/take_calibration.h"

class RigDevice : public RecordedCamera {
 public:
  explicit RigDevice(const C2DCamera& entry) : RecordedCamera(entry, GetModel()) {
    video_type_ = eVideoMode::kPrecision;
  }
  ~RigDevice() override { StopActivity(); }

  bool IsTBar() const override { return is_bar; }
  bool IsCamera() const override { return !only_synchronises; }
  bool IsSyncAuthority() const override { return only_synchronises; }
  void SetCameraID(int id) override { camera_id_ = id; }
  void SetVideoType(eVideoMode mode) override { video_type_ = mode; }
  void SetRevision(int revision) { revision_ = revision; }
  using RecordedCamera::SetState;

  bool is_bar = false;
  bool only_synchronises = false;

 private:
  static const RecordedCameraModel& GetModel() {
    static const RecordedCameraModel model =
        *RecordedCameraModel::OfSize(RigCamera::kPixels, RigCamera::kPixels);
    return model;
  }
};

// It must outlive every engine that gets its frames.
class LiveRig {
 public:
  using Frames = std::vector<Vistrel::Frame*>;

  explicit LiveRig(const WandRig& filmed) : rig(filmed) {
    for (int slot = 0; slot < std::ssize(rig.cameras); ++slot) {
      devices.push_back(std::make_unique<RigDevice>(rig.GetEntry(slot)));
    }
  }

  // Of the next instant; good until the next call.
  Frames NextFrames() {
    const auto instant = rig.Film(frame += step);
    if (retouch) retouch(*instant);
    Frames frames;
    for (int slot = 0; slot < std::ssize(devices); ++slot) {
      frames.push_back(devices[slot]->MakeFrame(instant->GetAt(slot), frame, GetTime()));
    }
    if (tamper) tamper(frames);
    return frames;
  }
  double GetTime() const { return static_cast<double>(frame) / WandRig::kFrameRate; }

  void Wand(CWandCalibrationEngine& engine, int groups) {
    while (groups-- > 0) {
      const Frames frames = NextFrames();
      engine.AddFrames(0, static_cast<int>(frames.size()), frames.data(), GetTime());
    }
  }

  WandRig rig;
  std::vector<std::unique_ptr<RigDevice>> devices;
  int frame = 0;  // the last one
  int step = 1;   // frames from one group to the next
  std::function<void(C2DPointSetArray&)> retouch;
  std::function<void(Frames&)> tamper;
};

// Counts sweeps as the tool's does; a test can also move it on, and end the solver earlier.
class TestWandClock : public SweepClock {
 public:
  using SweepClock::SweepClock;

  double Now() const override { return SweepClock::Now() + skipped; }
  bool Tick(const WandSweep& sweep) override {
    ++sweeps;
    return SweepClock::Tick(sweep) && !(ends && ends(sweep));
  }

  std::atomic<double> skipped{0};  // seconds
  std::atomic<int> sweeps{0};
  std::function<bool(const WandSweep&)> ends;  // on the solver's thread
};

// Until the clock ends it, or it ends by itself.
inline void RunWandSolver(CWandCalibrationEngine& engine) {
  engine.StartSolver();
  while (engine.IsSolverRunning()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// An engine with the default settings before a rig.
struct RigWanding {
  explicit RigWanding(const WandRig& rig)
      : live(rig), clock(std::make_shared<TestWandClock>(static_cast<int>(rig.cameras.size()))) {}

  void Set(int32_t CWandCalibrationSettings::*field, int value) {
    CWandCalibrationSettings changed = settings.Get();
    changed.*field = value;
    settings.Assign(changed);
  }
  void Wand(int groups) { live.Wand(engine, groups); }
  // So many instants from all over a long wanding, without filming those between them.
  void WandThoroughly(int groups = 300) {
    Set(&CWandCalibrationSettings::samplingSpeed, 100);
    live.step = 10;
    Wand(groups);
  }
  void SolveFor(int sweeps) {
    clock->ends = [this, last = clock->sweeps + sweeps](const WandSweep&) {
      return clock->sweeps >= last;
    };
    RunWandSolver(engine);
  }
  int CountFound(int slot) const {
    return static_cast<int>(
        engine.GetRecentWandSamples(WandRig::kFirstSerial + slot, 100000).size());
  }

  LiveRig live;
  SharedWandSettings settings;
  const std::shared_ptr<TestWandClock> clock;
  CWandCalibrationEngine engine{settings, clock};
};
