// What the road from the network or from USB to the frame groups costs: 24 cameras that see 200
// markers each, from the datagrams or blocks through decoding, modules and grouping to a consumer
// that reads every marker. One thread does it all, so the time per iteration is the processor time
// of one group.

#include <benchmark/benchmark.h>

#include <array>
#include <atomic>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <new>
#include <thread>
#include <vector>

#include "benchmarks/budget.h"
#include "camera-library/core/frames/frame.h"
#include "camera-library/core/modules/frame_group.h"
#include "camera-library/core/modules/module_sync.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/ethernet/ethernet_camera.h"
#include "camera-library/devices/ethernet/wire.h"
#include "camera-library/devices/startup_settings.h"
#include "camera-library/devices/testing/usb_packets.h"
#include "tools/simulated-cameras/usb/usb_encoder.h"

namespace {

std::atomic<std::int64_t> allocations{0};

void* Allocate(std::size_t size, std::size_t alignment) {
  ++allocations;
  const std::size_t whole_blocks = (size + alignment - 1) / alignment * alignment;
  if (void* memory = std::aligned_alloc(alignment, whole_blocks)) return memory;
  throw std::bad_alloc();
}

}  // namespace

// The library's allocations come here as well.
void* operator new(std::size_t size) { return Allocate(size, alignof(std::max_align_t)); }
void* operator new(std::size_t size, std::align_val_t alignment) {
  return Allocate(size, static_cast<std::size_t>(alignment));
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
void operator delete(void* memory, std::align_val_t) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t, std::align_val_t) noexcept { std::free(memory); }

namespace {

constexpr int kCameras = 24;
// Of those that send JPEG images. One thread has to decode a group within a tenth of a second, as
// what arrives further apart belongs to different instants, and a busy machine takes long.
constexpr int kJpegCameras = 4;
constexpr int kMarkers = 200;
constexpr int kFrameRate = 250;

// Nobody waits for the frames of a camera that is stopped.
void StartAndWait(Vistrel::Camera& camera) {
  camera.Start();
  while (!camera.IsCameraRunning()) std::this_thread::yield();
}

// A camera without a device, and the datagrams that its device would send for a frame.
class MarkerCamera {
 public:
  explicit MarkerCamera(int serial)
      : camera_(Vistrel::CameraManager::CameraFactory(11, true, serial)) {
    camera_->SetFrameRate(kFrameRate);
    camera_->SetVideoType(eVideoMode::kObject);
    StartAndWait(*camera_);
    MakeFragments();
  }

  Vistrel::Camera& camera() { return *camera_; }

  void Deliver(std::int32_t frame_id) {
    for (std::vector<std::uint8_t>& fragment : fragments_) {
      WriteLittle(std::span(fragment), wire::kFrameIDOffset, frame_id);
      camera_->IncomingData(fragment);
    }
  }

 private:
  void MakeFragments() {
    constexpr std::size_t kRecordSize = 20;
    constexpr std::size_t kFragmentPayload = 1448;
    std::vector<std::uint8_t> payload(kMarkers * kRecordSize);
    for (int i = 0; i < kMarkers; ++i) {
      const auto record = std::span(payload).subspan(i * kRecordSize, kRecordSize);
      WriteLittle(record, 0, 20.25f + 3.9f * static_cast<float>(i));               // x
      WriteLittle(record, 4, 416 + 390 * std::sin(0.1f * static_cast<float>(i)));  // y
      WriteLittle(record, 8, 1.0f);                                                // roundness
      WriteLittle(record, 12, std::int32_t{12 * 255});                             // area
    }
    for (std::size_t start = 0; start < payload.size(); start += kFragmentPayload) {
      const std::size_t size = std::min(kFragmentPayload, payload.size() - start);
      std::vector<std::uint8_t> fragment(wire::kFragmentHeaderSize);
      WriteLittle(std::span(fragment), 0, std::uint16_t{wire::kObjectFrame});
      const bool last = start + size == payload.size();
      WriteLittle(std::span(fragment), wire::kFragmentWordOffset,
                  static_cast<std::uint16_t>(fragments_.size() | (last ? wire::kLastFragment : 0)));
      fragment.insert(fragment.end(), payload.begin() + start, payload.begin() + start + size);
      fragments_.push_back(std::move(fragment));
    }
  }

  Vistrel::OwnedCamera camera_;
  std::vector<std::vector<std::uint8_t>> fragments_;
};

// The same for a USB camera, with the block that a simulated one makes of spots 6 pixels across.
class UsbMarkerCamera {
 public:
  UsbMarkerCamera(int serial, int revision, simulated_cameras::UsbVideo video)
      : camera_(Vistrel::CameraManager::CameraFactory(revision, true, serial)) {
    camera_->ResetWindow();
    StartAndWait(*camera_);

    const auto& model = simulated_cameras::UsbModelOf(static_cast<std::uint8_t>(revision));
    std::vector<simulated_cameras::Sighting> spots;
    for (int i = 0; i < kMarkers; ++i) {
      spots.push_back(
          {{(i % 20 + 1.01) * model.width / 21, (i / 20 + 1.02) * model.height / 11}, 28});
    }
    const simulated_cameras::UsbFormat format{.video = static_cast<int>(video),
                                              .window = {0, 0, model.width - 1, model.height - 1}};
    block_ = simulated_cameras::UsbEncoder(model, 1).Encode(format, 0, spots).front();
  }

  Vistrel::Camera& camera() { return *camera_; }

  void Deliver(std::int32_t frame_id) {
    usb_packets::SetKestrelCounter(block_, frame_id);
    camera_->IncomingData(block_);
  }

 private:
  Vistrel::OwnedCamera camera_;
  std::vector<std::uint8_t> block_;
};

// Reads every marker once, as whoever consumes the group must. Returns their number.
int Consume(Vistrel::FrameGroup& group) {
  int markers = 0;
  float sum = 0;
  for (int i = 0; i < group.Count(); ++i) {
    Vistrel::Frame* frame = group.GetFrame(i);
    markers += frame->ObjectCount();
    for (int k = 0; k < frame->ObjectCount(); ++k) {
      sum += frame->Object(k)->X() + frame->Object(k)->Y();
    }
    frame->Release();
  }
  benchmark::DoNotOptimize(sum);
  group.Release();
  return markers;
}

template <typename Source, typename... Model>
void BringGroups(benchmark::State& state, int camera_count, int markers, Model... model) {
  cVistrelStartupSettings::X().EnableEthernetDevices(false);  // no search on the real network
  cVistrelStartupSettings::X().EnableUSBDevices(false);
  // Otherwise an Osprey isn't waited for while this one thread decodes the others' images.
  Vistrel::CameraManager::X().ApplySyncSettings({.mode = eSyncMode::kCustom});
  std::vector<std::unique_ptr<Source>> cameras;
  Vistrel::cModuleSync synchroniser;
  synchroniser.SetAllowIncompleteGroups(true);
  synchroniser.SetTimeStampMode(Vistrel::cModuleSync::kFromFrameID);
  for (int i = 0; i < camera_count; ++i) {
    cameras.push_back(std::make_unique<Source>(1001 + i, model...));
    synchroniser.AddCamera(&cameras.back()->camera(), i);
  }

  int frame_id = 0;
  const auto bring_one_group = [&] {
    ++frame_id;
    for (const auto& camera : cameras) camera->Deliver(frame_id);
    Vistrel::FrameGroup* group = synchroniser.GetFrameGroup();
    if (group == nullptr) return false;
    const bool is_whole = group->Count() == camera_count;
    return Consume(*group) == camera_count * markers && is_whole;
  };
  constexpr int kWarmUp = 30;  // groups; every frame of the pools is used by then
  for (int i = 0; i < kWarmUp; ++i) bring_one_group();

  const std::int64_t allocations_before = allocations;
  const auto start = std::chrono::steady_clock::now();
  for (auto _ : state) {
    if (!bring_one_group()) {
      state.SkipWithError("a group is missing or incomplete");
      break;
    }
  }
  const std::int64_t allocated = allocations - allocations_before;
  state.counters["groups/s"] =
      benchmark::Counter(static_cast<double>(state.iterations()), benchmark::Counter::kIsRate);
  if (markers > 0) ReportMeanAtMost(state, start, 1);
  ReportAtMost(state, "allocations", static_cast<double>(allocated), 0);
  synchroniser.RemoveAllCameras();
}

void CameraRoad(benchmark::State& state) { BringGroups<MarkerCamera>(state, kCameras, kMarkers); }
BENCHMARK(CameraRoad)->Unit(benchmark::kMicrosecond);

using simulated_cameras::UsbVideo;

void UsbRoad(benchmark::State& state, int revision, UsbVideo video) {
  const bool sends_jpeg = video == UsbVideo::kOspreyMjpeg;
  BringGroups<UsbMarkerCamera>(state, sends_jpeg ? kJpegCameras : kCameras,
                               sends_jpeg ? 0 : kMarkers, revision, video);
}
BENCHMARK_CAPTURE(UsbRoad, KestrelObjects, 12, UsbVideo::kObjects)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(UsbRoad, KestrelSegments, 12, UsbVideo::kSegments)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(UsbRoad, OspreyMJPEG, 21, UsbVideo::kOspreyMjpeg)->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
