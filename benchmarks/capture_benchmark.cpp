// The whole road of a large studio, in real time: 24 cameras that see up to 200 markers each, 200
// frames a second, from the devices' datagrams to a take on the disk and to markers in the
// document.
//
// Budgets: no group lost in a minute nor left without markers, memory flat, markers within the 5 ms
// until the next frame. On a busy machine the devices are late themselves.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <memory>
#include <thread>
#include <vector>

#include "benchmarks/process_usage.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/reconstruction/testing/studio_for_tests.h"

namespace {

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr int kFrameRate = 200;

// Calibrated cameras, connected and active, and what their devices send.
class Capture {
 public:
  explicit Capture(const SyntheticStudio::Setup& setup) {
    SyntheticStudio studio(setup);
    cVistrelStartupSettings::X().EnableEthernetDevices(false);  // no search on the real network
    cVistrelStartupSettings::X().EnableUSBDevices(false);
    for (const SyntheticCamera& camera : studio.GetCameras()) {
      const int serial = 1001 + static_cast<int>(devices_.size());
      devices_.push_back(std::make_unique<MarkerDevice>(serial));
      DocActivateCamera(serial);
      DocFindCamera(serial, true)->ApplyCalibResult(camera.Result());
    }
    ApplyFrameRate(kFrameRate, false);
    DocRebuildActiveCameras();
    constexpr int kFrames = 400;
    for (int i = 0; i < kFrames; ++i) frames_.push_back(MakeFrame(*studio.MakeFrame(i)));
  }

  // Forwards and backwards, so that no marker ever jumps.
  void Send(int id) {
    const int last = static_cast<int>(frames_.size()) - 1;
    const Frame& frame = frames_[static_cast<size_t>(last - std::abs(last - id % (2 * last)))];
    for (size_t i = 0; i < devices_.size(); ++i) devices_[i]->Deliver(id, frame[i]);
  }

 private:
  using Frame = std::vector<std::vector<MarkerDevice::Point>>;  // by device

  Frame MakeFrame(const C2DPointSetArray& seen) const {
    Frame frame(devices_.size());
    for (size_t i = 0; i < frame.size(); ++i) {
      for (const s2DPoint& point : seen.GetAt(static_cast<int>(i))->points) {
        frame[i].push_back({point.x, point.y});
      }
    }
    return frame;
  }

  CMoCapDoc document_;
  std::vector<std::unique_ptr<MarkerDevice>> devices_;
  std::vector<Frame> frames_;
};

// Waits for the document's 3D frames and measures how long after its first datagram each comes.
class MarkerWatch {
 public:
  explicit MarkerWatch(int frames) : sent_(static_cast<size_t>(frames)) {}

  void Sent(int frame) { sent_[static_cast<size_t>(frame)] = Clock::now(); }
  // In milliseconds, in rising order.
  std::vector<double> Finish() {
    thread_.request_stop();
    thread_.join();
    std::sort(delays_.begin(), delays_.end());
    return delays_;
  }

 private:
  void Watch(const std::stop_token& stop) {
    C3DMarkerSetStream& frames = *CurrentDocument().Get3DFrames();
    int last = frames.GetCurrentIndex();
    uint64_t total = frames.GetTotal();
    while (!stop.stop_requested()) {
      total = frames.WaitForNewer(total, std::chrono::milliseconds(100));
      const auto now = Clock::now();
      // Several may have come.
      for (const int newest = frames.GetCurrentIndex(); last != newest;) {
        last = (last + 1) % C3DMarkerSetStream::kRingLength;
        Note(*frames.GetFrame(last), now);
      }
    }
  }

  void Note(const C3DMarkerSet& markers, Clock::time_point now) {
    const auto frame = static_cast<size_t>(std::lround(markers.GetTimeStamp() * kFrameRate));
    if (markers.GetCount() == 0 || frame < next_frame_ || frame >= sent_.size()) return;
    delays_.push_back(Milliseconds(now - sent_[frame].load()).count());
    next_frame_ = frame + 1;
  }

  std::vector<std::atomic<Clock::time_point>> sent_;
  std::vector<double> delays_;
  size_t next_frame_ = 0;  // those before it are measured
  std::jthread thread_{[this](const std::stop_token& stop) { Watch(stop); }};
};

void RecordAndReconstruct(benchmark::State& state) {
  const int count = static_cast<int>(state.range(2)) * kFrameRate;
  for (auto _ : state) {
    Capture capture({.cameras = static_cast<int>(state.range(0)),
                     .markers = static_cast<int>(state.range(1)),
                     .visible = 1,
                     .strays = 0});
    MarkerWatch watch(count);
    {
      const FrameGroupPause pause;
      StartStopAllCameras(true);
      if (!DocAdd2DTake(false)) return state.SkipWithError("nothing can be recorded");
    }
    const uint64_t made_before = CurrentDocument().Get3DFrames()->GetTotal();
    double memory_at_start = 0;
    const double processor_time_before = ProcessorSeconds();
    int sent_late = 0;
    const auto start = Clock::now();
    for (int id = 0; id < count; ++id) {
      const auto due = start + id * std::chrono::microseconds(1'000'000 / kFrameRate);
      std::this_thread::sleep_until(due);
      sent_late += Clock::now() - due > std::chrono::milliseconds(2);
      watch.Sent(id);
      capture.Send(id);
      if (id == 2 * kFrameRate) memory_at_start = PeakMegabytes();
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    const uint64_t made = CurrentDocument().Get3DFrames()->GetTotal() - made_before;
    const double processor_time = ProcessorSeconds() - processor_time_before;
    const std::vector<double> delays = watch.Finish();
    if (!DocStop2DRecording()) return state.SkipWithError("the recording broke off");
    if (delays.empty()) return state.SkipWithError("nothing was reconstructed");

    state.counters["sent_late"] = sent_late;
    const int recorded = DocGet2DTakeFrameCount(-1);
    state.counters["lost_groups"] = count - recorded;
    // Not by their times: where devices are late, those aren't what was sent.
    state.counters["frames_without_3D"] = recorded - static_cast<double>(made);
    state.counters["markers"] = CReconstruct3D::GetPointCount();
    state.counters["median_delay_ms"] = delays[delays.size() / 2];
    state.counters["99%_delay_ms"] = delays[delays.size() * 99 / 100];
    state.counters["processor_ms/group"] = 1000 * processor_time / count;
    state.counters["memory_MB"] = PeakMegabytes();
    state.counters["memory_growth_MB"] = PeakMegabytes() - memory_at_start;
    DocRemove2DTake(-1, true);  // or the document would save the recording for its user
  }
}
BENCHMARK(RecordAndReconstruct)
    ->ArgNames({"cameras", "markers", "seconds"})
    ->Args({24, 200, 60})
    ->Args({48, 300, 60})
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kSecond);

}  // namespace

BENCHMARK_MAIN();
