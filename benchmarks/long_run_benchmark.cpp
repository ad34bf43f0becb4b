// The whole program for half an hour, or for as many minutes as its argument says, in front of 24
// simulated cameras, five people and ten rigid bodies. It draws, streams to a client, and records a
// take every other minute. Run it from the project's root, with half a gigabyte of disk for each
// take:
//
//   tools/build/in-test-network tools/build/on-test-display build/release/bin/long-run-benchmark 30
//
// With "slow" behind the minutes, the client's link carries 1 Mbit/s, and the disk is one that
// sleeps before it makes a file and needs seconds before data has reached it.
//
// Memory, threads and open files, which it prints after every take, should be flat after the first
// one. The delay is from the last camera's datagram to the packet on the wire.

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <numbers>
#include <set>
#include <string_view>
#include <thread>

#include "benchmarks/budget.h"
#include "benchmarks/running_window.h"
#include "camera-library/core/frames/frame.h"
#include "camera-library/core/modules/camera_module.h"
#include "camera-library/devices/camera.h"
#include "camera-library/devices/camera_manager.h"
#include "tools/common/calibration.h"
#include "tools/common/scene_file.h"
#include "tools/simulated-cameras/camera_protocol.h"
#include "workstation/base/testing/slow_disk_for_tests.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_selection.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/recording.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/streaming/frame_builder.h"
#include "workstation/streaming/streaming.h"
#include "workstation/tracking/setup/model_setup.h"
#include "workstation/tracking/tracker.h"

namespace {

using nlohmann::json;

constexpr int kPeople = 5;
constexpr int kBodies = 10;
constexpr const char* kListener = "benchmarks/stream_listener.py";

int minutes = 30;
bool is_slow = false;

// Only for the stream: the cameras share the link. False without the right to it.
bool SlowDownStream() {
  const std::string port = std::to_string(SkyvelServer::kDefaultDataPort);
  return std::system(("PATH=$PATH:/usr/sbin:/sbin; tc qdisc add dev lo root handle 1: htb &&"
                      " tc class add dev lo parent 1: classid 1:1 htb rate 1mbit burst 30kb &&"
                      " tc filter add dev lo parent 1: protocol ip u32 match ip dport " +
                      port + " 0xffff flowid 1:1")
                         .c_str()) == 0;
}

// Between two turns of its event loop.
class LongestWait {
 public:
  LongestWait() {
    QObject::connect(&timer_, &QTimer::timeout, [this] { Count(); });
  }
  void Begin() {
    clock_.start();
    timer_.start(5ms);
  }
  // Also when the loop has ended: a wait at its end was longer than the time that was left.
  void Count() { longest_ms = std::max(longest_ms, clock_.restart()); }

  qint64 longest_ms = 0;

 private:
  QElapsedTimer clock_;
  QTimer timer_;
};

// The studio's cameras thrice, each time turned on by 15°.
json MakeCameras(const json& studio) {
  json cameras;
  for (int turn = 0; turn < 3; ++turn) {
    const double angle = turn * std::numbers::pi / 12;
    for (json camera : studio) {
      camera["serial"] = camera["serial"].get<int>() + 8 * turn;
      for (const char* vector : {"position", "right", "up", "forward"}) {
        const double x = camera[vector][0], z = camera[vector][2];
        camera[vector][0] = std::cos(angle) * x + std::sin(angle) * z;
        camera[vector][2] = std::cos(angle) * z - std::sin(angle) * x;
      }
      cameras.push_back(camera);
    }
  }
  return cameras;
}

// Everybody walks in a circle of their own, and the bodies tumble above their heads. No two are of
// one size.
json MakeItems() {
  json items;
  for (int i = 0; i < kPeople; ++i) {
    const double x = i == 0 ? 0 : i % 2 == 0 ? 1.5 : -1.5, z = i == 0 ? 0 : i <= 2 ? 1.5 : -1.5;
    json person = {{"name", "person-" + std::to_string(i)}, {"height", 1.9 - 0.07 * i}};
    items.push_back(person);
    items.back().update({{"person", "walk"},
                         {"centre", {x, 0, z}},
                         {"circle", 0.5},
                         {"laps", 16},
                         {"strides", 56}});
    person["name"] = "pose-" + std::to_string(i);
    person.update({{"person", "t-pose"}, {"hidden", true}});
    items.push_back(person);
  }
  for (int i = 0; i < kBodies; ++i) {
    const double size = 0.6 + 0.1 * i, angle = 2 * std::numbers::pi * i / kBodies;
    items.push_back({{"name", "body-" + std::to_string(i)},
                     {"markers",
                      {{0, 0, 0},
                       {0.12 * size, 0, 0},
                       {0, 0.02 * size, 0.17 * size},
                       {-0.06 * size, 0.09 * size, 0.05 * size}}},
                     {"centre", {1.4 * std::cos(angle), 2.3, 1.4 * std::sin(angle)}},
                     {"reach", {0.1, 0.1, 0.1}},
                     {"cycles", {12, 20, 16}},
                     {"turns", {0, 4 + i, 0}}});
  }
  return items;
}

std::string WriteScene(const QTemporaryDir& folder) {
  json scene = json::parse(std::ifstream("tools/simulated-cameras/scenes/studio.json"));
  scene["cameras"] = MakeCameras(scene["cameras"]);
  scene["items"] = MakeItems();
  const std::string path = folder.filePath("crowd.json").toStdString();
  std::ofstream(path) << scene;
  return path;
}

// False when one can't be made.
bool AddModels(const simulated_cameras::Scene& scene) {
  for (const simulated_cameras::SceneItem& item : scene.items) {
    const auto* const person = std::get_if<simulated_cameras::Person>(&item.shape);
    if (person != nullptr && !item.hidden) continue;
    C3DMarkerSet frame;
    for (const auto& position : person != nullptr
                                    ? person->MarkersAt(0)
                                    : std::get<simulated_cameras::Body>(item.shape).markers) {
      frame.AddMarker(std::make_shared<C3DMarker>(frame.GetCount() + 1, ToWorkstation(position)));
    }
    const auto make = person != nullptr ? MakeSkeleton : MakeRigidBody;
    const auto model = make(item.name, frame).model;
    if (model == nullptr) return false;
    DocAddSkeleton(model);
  }
  return true;
}

// Sends what the program would send, and measures when it has.
class TimedSender final : public FrameSender {
 public:
  void SendStreamingFrame(float latency, const C3DMarkerSet* markers,
                          int trajectory_frame) override {
    builder_.SendStreamingFrame(latency, markers, trajectory_frame);
    if (markers == nullptr || !markers->arrival) return;
    const std::chrono::duration<float, std::milli> delay =
        std::chrono::steady_clock::now() - *markers->arrival;
    delays_.push_back(delay.count());
    if (!first_sent_) first_sent_ = std::chrono::steady_clock::now();
    last_sent_ = std::chrono::steady_clock::now();
    tracked_segments_ += GetTracker().GetTrackedSegmentCount();
  }

  // When no frame comes any more.
  void Report(benchmark::State& state) {
    if (delays_.empty()) return state.SkipWithError("nothing was streamed");
    std::ranges::sort(delays_);
    ReportAtMost(state, "median_delay_ms", delays_[delays_.size() / 2], 4);
    ReportAtMost(state, "99%_delay_ms", delays_[delays_.size() * 99 / 100], 8);
    state.counters["sent_frames"] = static_cast<double>(delays_.size());
    const std::chrono::duration<double> time = last_sent_ - *first_sent_;
    state.counters["tracked_frames/s"] = static_cast<double>(delays_.size()) / time.count();
    state.counters["tracked_segments"] = tracked_segments_ / static_cast<double>(delays_.size());
  }

 private:
  FrameBuilder builder_;
  std::vector<float> delays_;
  std::optional<std::chrono::steady_clock::time_point> first_sent_;
  std::chrono::steady_clock::time_point last_sent_;
  double tracked_segments_ = 0;
};

// The IDs of the frames that have come from a camera during the takes. On a busy machine the
// simulated cameras are late themselves, and then leave out frames.
class ReceivedFrames final : public Vistrel::cCameraModule {
 public:
  bool PostFrame(Vistrel::FrameCamera* /*camera*/, Vistrel::Frame* frame) override {
    if (last_id_ && Recording::Get().IsRunning()) {
      ids.push_back(frame->FrameID());
      never_sent += frame->FrameID() - *last_id_ - 1;
    }
    last_id_ = frame->FrameID();
    return false;
  }

  std::vector<int> ids;  // rising
  int never_sent = 0;

 private:
  std::optional<int> last_id_;
};

int CountEntries(const char* folder) {
  return static_cast<int>(std::distance(std::filesystem::directory_iterator(folder), {}));
}

void PrintUsage(const std::string& when) {
  std::printf("%s: %.0f MB, %d threads, %d open files\n", when.c_str(), ResidentMegabytes(),
              CountEntries("/proc/self/task"), CountEntries("/proc/self/fd"));
  std::fflush(stdout);
}

// Of the cameras that have seen anything, in rising order; several where instants were mixed up.
std::set<int> FrameIDsOf(int frame, int cameras, int& seeing) {
  std::set<int> ids;
  for (int camera = 0; camera < cameras; ++camera) {
    const auto set = DocGet2DCameraPointSet(frame, camera);
    if (set == nullptr || set->points.empty()) continue;
    ++seeing;
    ids.insert(set->frame_id);
  }
  return ids;
}

void CheckTakes(benchmark::State& state, int cameras, const std::vector<int>& received) {
  int recorded = 0, lost = 0, partial = 0, mixed = 0;
  for (int take = 0; take < DocGet2DTakeCount(); ++take) {
    DocSelect2DTake(take, true);
    const int frames = DocGet2DTakeFrameCount(-1);
    recorded += frames;
    std::set<int> take_ids;
    for (int frame = 0; frame < frames; ++frame) {
      int seeing = 0;
      std::set<int> ids = FrameIDsOf(frame, cameras, seeing);
      partial += seeing < cameras;
      mixed += ids.size() > 1;
      take_ids.merge(ids);
    }
    if (take_ids.empty()) continue;
    const auto is_lost = [&](int id) {
      return id > *take_ids.begin() && id < *take_ids.rbegin() && !take_ids.contains(id);
    };
    lost += static_cast<int>(std::ranges::count_if(received, is_lost));
  }
  state.counters["takes"] = DocGet2DTakeCount();
  state.counters["recorded_groups"] = recorded;
  ReportAtMost(state, "lost_groups", lost, 0);
  ReportAtMost(state, "groups_without_a_camera", partial, 0);
  ReportAtMost(state, "groups_of_several_instants", mixed, 0);
}

void ADayInTheStudio(benchmark::State& state) {
  const QTemporaryDir folder;
  const std::string path = WriteScene(folder);
  const simulated_cameras::Scene scene = ReadSceneFile(path);
  const int camera_count = static_cast<int>(scene.cameras.size());
  for (auto _ : state) {
    QProcess cameras;
    cameras.setStandardOutputFile(QProcess::nullDevice());
    cameras.start(QCoreApplication::applicationDirPath() + "/simulated-cameras",
                  {"--scene", QString::fromStdString(path)});
    cameras.waitForStarted();
    Workstation workstation;
    for (int i = 0; i < 30 && DocGetCameraCount() < camera_count; ++i) {
      workstation.RunFor(1s);
      ConnectCameras();
    }
    if (DocGetCameraCount() < camera_count) return state.SkipWithError("cameras are missing");
    ApplyFrameRate(static_cast<int>(simulated_cameras::Stream().rate), true);
    UseCalibration(static_cast<CMoCapDoc&>(CurrentDocument()), path);
    if (!AddModels(scene)) return state.SkipWithError("a model can't be made");
    GetTracker().Start();
    if (!StartLocalStream(SkyvelServer::kMulticast).empty()) {
      return state.SkipWithError("nothing can be streamed");
    }
    const auto sender = std::make_shared<TimedSender>();
    ReceivedFrames received;
    Vistrel::Camera* const first_camera =
        Vistrel::CameraManager::X().GetCameraBySerial(static_cast<int>(scene.cameras[0].serial));
    first_camera->AttachModule(&received);
    StartStopAllCameras(true);
    workstation.RunFor(kWarmUp);
    GetTracker().SetFrameSender(sender);
    QProcess listener;
    listener.start("python3", {kListener});

    if (is_slow && !SlowDownStream()) return state.SkipWithError("the link can't be throttled");
    std::optional<SlowDisk> disk;
    if (is_slow) {
      disk.emplace([] { std::this_thread::sleep_for(1500ms); },
                   [] { std::this_thread::sleep_for(2s); });
    }
    workstation.GetPane().frames = 0;
    LongestWait wait;
    PrintUsage("before the first take");
    for (int minute = 0; minute < minutes; ++minute) {
      const bool records = minute % 2 == 0;
      // As the buttons do it, from inside the loop.
      if (records) QTimer::singleShot(0, [] { SetRecordingState(true); });
      wait.Begin();
      workstation.RunFor(1min);
      wait.Count();
      if (!records) continue;
      QTimer::singleShot(0, [] { SetRecordingState(false); });
      workstation.RunFor(1s);
      wait.Count();
      PrintUsage("after take " + std::to_string(minute / 2 + 1));
    }
    ReportAtMost(state, "longest_wait_ms", static_cast<double>(wait.longest_ms), 100);
    state.counters["drawn_frames/s"] = workstation.GetPane().frames / (60.0 * minutes);
    GetTracker().SetFrameSender(nullptr);
    listener.closeWriteChannel();
    listener.waitForFinished();
    StartStopAllCameras(false);
    const QList<QByteArray> heard = listener.readAllStandardOutput().trimmed().split(' ');
    if (heard.size() != 2) return state.SkipWithError("the client has heard nothing");
    state.counters["received_packets"] = heard[0].toInt();
    state.counters["missed_packets"] = heard[1].toInt();
    first_camera->RemoveModule(&received);
    state.counters["groups_never_sent"] = received.never_sent;
    sender->Report(state);
    CheckTakes(state, camera_count, received.ids);
    cameras.terminate();
    cameras.waitForFinished();
  }
}
BENCHMARK(ADayInTheStudio)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1 && std::atoi(argv[1]) > 0) minutes = std::atoi(argv[1]);
  is_slow = argc > 2 && std::string_view(argv[2]) == "slow";
  return RunWindowBenchmarks(argc, argv);
}
