// A crowded stage in real time, from 3D frames through the tracking thread and the server to a
// client's socket: five persons and ten rigid bodies among 250 markers, 200 frames a second.
//
// Budgets: every frame arrives for a minute, memory flat. It uses the stream's default ports.

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "benchmarks/crowd.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/streaming/streaming.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"
#include "workstation/tracking/tracker.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr int kFrameRate = 200;
constexpr int kPersons = 5;
constexpr int kBodies = 10;
// With 36 markers to a person and 4 to a body, these strays complete the 250: 5 * 36 + 10 * 4 +
// 30.
constexpr int kStrays = 30;

// Listens to the stream's multicast group.
class FrameReceiver {
 public:
  // The delays get their full size now, so that the thread needn't allocate while it receives. If
  // the port can't be bound no thread starts, Finish returns an empty list and the benchmark
  // reports that nothing was received.
  explicit FrameReceiver(size_t frames) : delays_(frames) {
    const int on = 1;
    // recv gives up after 100 ms, so that the thread notices a request to stop even when no
    // packets come.
    const timeval patience{.tv_sec = 0, .tv_usec = 100'000};
    const ip_mreq group{{inet_addr(SkyvelServer::kDefaultMulticastAddress)},
                        {inet_addr(StreamingConnection::kThisComputer)}};
    const sockaddr_in address{
        AF_INET, htons(SkyvelServer::kDefaultDataPort), group.imr_multiaddr, {}};
    setsockopt(socket_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    setsockopt(socket_, IPPROTO_IP, IP_ADD_MEMBERSHIP, &group, sizeof group);
    if (bind(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return;
    thread_ = std::jthread([this](const std::stop_token& stop) { Receive(stop); });
  }
  ~FrameReceiver() {
    // Assigning an empty jthread requests the stop and joins. This must precede close, or the
    // thread could still be reading from the closed socket.
    thread_ = {};
    close(socket_);
  }

  void FrameIsMade() { last_made_ = Clock::now(); }
  // For each packet the milliseconds since the latest 3D frame, in rising order.
  std::vector<double> Finish() {
    // Joins the thread first, since delays_ and count_ have no lock of their own. Then the unused
    // rest is cut off, as its zeros would pass for perfect delays.
    thread_ = {};
    delays_.resize(count_);
    std::ranges::sort(delays_);
    return delays_;
  }

 private:
  void Receive(const std::stop_token& stop) {
    std::array<char, 65536> packet;
    while (!stop.stop_requested() && count_ < delays_.size()) {
      if (recv(socket_, packet.data(), packet.size(), 0) <= 0) continue;
      const std::chrono::duration<double, std::milli> delay = Clock::now() - last_made_.load();
      delays_[count_++] = delay.count();
    }
  }

  const int socket_ = socket(AF_INET, SOCK_DGRAM, 0);
  // Written by the thread that makes the frames and read by the receiving one, hence atomic.
  std::atomic<Clock::time_point> last_made_;
  std::vector<double> delays_;
  size_t count_ = 0;
  // Declared last, so that it is destroyed before the members its thread uses.
  std::jthread thread_;
};

double HeapKilobytes() {
  const auto heap = mallinfo2();
  // Blocks from the heap's arenas plus the large ones that malloc maps separately.
  return static_cast<double>(heap.uordblks + heap.hblkhd) / 1000;
}

void TrackAndStream(benchmark::State& state) {
  // 60 seconds make 12,000 frames.
  const int count = static_cast<int>(state.range(0)) * kFrameRate;
  for (auto _ : state) {
    CMoCapDoc document;
    const StreamingLifetime streaming;
    Stage stage;
    AddCrowd(stage, kPersons, kBodies);
    stage.ScatterStrays(kStrays);
    for (const auto& model : stage.GetModels()) DocAddSkeleton(model);
    const std::string problem = StartLocalStream(SkyvelServer::kMulticast);
    if (!problem.empty()) return state.SkipWithError(problem.c_str());
    // Listens before the tracker starts, so that the first frame can't be missed.
    FrameReceiver receiver(count);
    GetTracker().Start();

    double early_heap = 0;
    const auto start = Clock::now();
    for (int i = 0; i < count; ++i) {
      const float time = static_cast<float>(i) / kFrameRate;
      MoveCrowd(stage, kPersons, time);
      std::shared_ptr<C3DMarkerSet> frame = stage.MakeFrame(time);
      frame->arrival = Clock::now();
      // Waits for a time counted from the start, not from the last frame, so that small delays
      // don't add up: frame 200 is due after exactly one second. Making the frame comes before the
      // wait and so uses the pause.
      std::this_thread::sleep_until(start + i * std::chrono::microseconds(1'000'000 / kFrameRate));
      receiver.FrameIsMade();
      DocAdd3DFrame(std::move(frame));
      // Taken after two seconds, at frame 400, so that buffers filled at the start don't count as
      // growth.
      if (i == 2 * kFrameRate) early_heap = HeapKilobytes();
    }
    state.counters["heap_growth_kB"] = HeapKilobytes() - early_heap;
    // Time for the last packets to arrive before the receiver is stopped.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    const std::vector<double> delays = receiver.Finish();
    GetTracker().Stop();
    if (delays.empty()) return state.SkipWithError("nothing was received");

    state.counters["frames_left_out"] = count - static_cast<double>(delays.size());
    state.counters["median_delay_ms"] = delays[delays.size() / 2];
    state.counters["99%_delay_ms"] = delays[delays.size() * 99 / 100];
    for (const StageActor& actor : stage.actors) {
      state.counters["right_labels_at_end"].value += actor.CountRightLabels();
    }
  }
}
BENCHMARK(TrackAndStream)
    ->ArgName("seconds")
    ->Arg(60)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kSecond);

}  // namespace

BENCHMARK_MAIN();
