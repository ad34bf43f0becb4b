// The audio/video library. Budgets at 640 x 480, at the median: coding a frame 3 ms, a seek 10 ms.
// A minute of 1280 x 720 loses no frame, and memory stays flat, also over many short recordings.
#include <benchmark/benchmark.h>

#include <atomic>
#include <random>
#include <thread>

#include "av-library/av_device.h"
#include "av-library/filters/mjpeg_codec.h"
#include "benchmarks/median.h"
#include "benchmarks/process_usage.h"
#include "tools/simulated-video/testing/simulated_video.h"

namespace {

using namespace std::chrono_literals;

// Built before main starts and shared by all the benchmarks: its folder holds the library's state
// and the one file into which every Recorder writes its take.
const SimulatedVideo machine;

// Window, device and frame callback in one object. The callback reads a number from the bars in
// each picture that the device shows, so a seek can be checked by what arrived and not by what was
// asked for.
struct Recorder : AVWindow {
  explicit Recorder(const char* source) {
    // Set before Initialize, so that whatever the device looks up in the state folder from then on
    // comes from the simulated machine. The 1 replaces a value that the shell has set.
    setenv("XDG_STATE_HOME", machine.Path("state").c_str(), 1);
    device.Initialize(this);
    device.SetCompressor("Corvane MJPEG Codec");
    device.SetOutputFilename(output.c_str());
    device.AddFilter("Corvane MJPEG Decoder", "Decoder", 1);
    device.SetFrameCallback(OnFrame, this);
    device.EnableSampleGrabber(true);
    device.SetSource(source);
  }
  uintptr_t GetNativeHandle() override { return 0; }
  AVRect GetClientRect() override { return {0, 0, 640, 480}; }
  void PostMessage(AVMessage) override {}
  void ShowPropertyPages(const std::string&, std::vector<AVProperty>) override {}

  static void OnFrame(double, unsigned char* data, long, int width, int height, void* recorder) {
    // The bars are read from the row that is last in memory, at three bytes per pixel and without
    // padding: for 640 x 480 it starts at byte 479 * 640 * 3 = 919,680.
    static_cast<Recorder*>(recorder)->shown = ReadBars(data + (height - 1) * width * 3, width, 3);
  }
  bool Record() {
    const bool stills = false;
    return device.SetKSProperty("Compressor", 33, &stills, 1) && device.Record();
  }
  // Relies on the callback having run by the time SetCurrentFrame returns; otherwise this is still
  // the number of the picture before, or -1 when there was none.
  int NumberOfFrame(long frame) {
    device.SetCurrentFrame(frame);
    return shown;
  }

  const std::string output = machine.Path("take.avi");
  // The device comes after what its callback writes to. Members are destroyed in reverse order, so
  // a frame that arrives while the device closes still finds this one alive.
  std::atomic<int> shown = -1;
  AVDevice device;
};

// Gradients with a sensor's noise; the cameras' flat picture would flatter the codec.
void CodeFrame(benchmark::State& state) {
  std::vector<uint8_t> picture(640 * 480 * 3);
  std::mt19937 random;
  // A row has 1920 bytes, so the first term climbs from 0 to 119 across it and the second from 0
  // to 119 down the picture, a step every four rows. With noise of at most 15 the sum stays at 253
  // or less and never wraps in its byte.
  for (size_t i = 0; i < picture.size(); ++i) picture[i] = i % 1920 / 16 + i / 7680 + random() % 16;
  mediaweave::MJPEGEncoderCore encoder;
  encoder.stills = false;
  encoder.Initialize({640, 480});
  ReportMedian(state, [&] { benchmark::DoNotOptimize(encoder.Encode(picture)); });
}
BENCHMARK(CodeFrame)->Iterations(400)->Unit(benchmark::kMillisecond);

void Seek(benchmark::State& state) {
  Recorder recorder("Lumora Camera");
  recorder.device.SetFormat(1);
  recorder.Record();
  std::this_thread::sleep_for(4s);
  // The recording has to be stopped first, because the same device then opens the file it has just
  // written as its source.
  if (!recorder.device.Stop() || !recorder.device.SetSource(recorder.output.c_str())) {
    return state.SkipWithError("There is no recording to seek in.");
  }
  std::mt19937 random;
  ReportMedian(state, [&] { recorder.NumberOfFrame(random() % recorder.device.GetFrameCount()); });
}
BENCHMARK(Seek)->Iterations(400)->UseRealTime()->Unit(benchmark::kMillisecond);

void RecordAMinute(benchmark::State& state) {
  Recorder recorder("HD Webcam");
  for (auto _ : state) {
    recorder.Record();
    std::this_thread::sleep_for(10s);
    state.counters["MB_at_10s"] = ResidentMegabytes();
    std::this_thread::sleep_for(50s);
    state.counters["MB_at_60s"] = ResidentMegabytes();
    if (!recorder.device.Stop()) return state.SkipWithError("The recording failed.");
  }
  recorder.device.SetSource(recorder.output.c_str());
  const long frames = recorder.device.GetFrameCount();
  int out_of_step = 0;
  // The simulated pictures carry running numbers. 7, 8, 10, 11 counts one break and so does 7, 8,
  // 8, 9; a gap of several frames also counts once, as the comparison goes on from the number that
  // was found.
  for (long frame = 1, before = recorder.NumberOfFrame(0); frame < frames; ++frame) {
    const int number = recorder.NumberOfFrame(frame);
    out_of_step += number != before + 1;
    before = number;
  }
  state.counters["frames"] = frames;
  state.counters["lost_or_repeated"] = out_of_step;
}
BENCHMARK(RecordAMinute)->Iterations(1)->UseRealTime()->Unit(benchmark::kSecond);

void OpenRecordClose(benchmark::State& state) {
  int round = 0;
  for (auto _ : state) {
    {
      // The inner block ends the recorder's life before the memory is read, so the figure holds
      // what closing leaves behind and not an open device.
      Recorder recorder("HD Webcam");
      if (!recorder.Record()) return state.SkipWithError("The recording didn't start.");
      std::this_thread::sleep_for(70ms);
      if (!recorder.device.Stop()) return state.SkipWithError("The recording failed.");
    }
    if (++round % 50 == 0)
      state.counters["MB_after_" + std::to_string(round)] = ResidentMegabytes();
  }
}
BENCHMARK(OpenRecordClose)->Iterations(200)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
