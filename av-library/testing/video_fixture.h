// A device with the simulated cameras, a window that takes notes, and ffmpeg as the second opinion.
#pragma once

#include <gmock/gmock.h>

#include <condition_variable>
#include <mutex>
#include <numeric>
#include <sstream>
#include <utility>

#include "av-library/av_device.h"
#include "tools/simulated-video/testing/simulated_video.h"

// Lets tests judge a device twice: by what its callbacks deliver and by what ffmpeg decodes from
// its files. The link between the two is the frame number, drawn as bars by MakeNumberedVideo and
// read back with ReadBars from decoded files and delivered frames alike. NotingWindow keeps its
// notes under one mutex and wakes waiting tests at every change. VideoFixture joins the simulated
// machine, the window and the device, and relies on the order of its members for their teardown.
inline constexpr char kOwnCodec[] = "Corvane MJPEG Codec";

// What a shell command prints.
inline std::string OutputOf(const std::string& command) {
  // The command goes through the shell, so paths in it need quoting. If it fails, the test is
  // marked as failed, but the caller still gets what was printed.
  FILE* pipe = popen(command.c_str(), "r");
  std::string output;
  char block[65536];
  while (const size_t size = fread(block, 1, sizeof block, pipe)) output.append(block, size);
  EXPECT_EQ(pclose(pipe), 0) << command;
  return output;
}

inline std::string ContentsOf(const std::string& path) {
  // A file that can't be opened gives an empty string, not a failure.
  return (std::ostringstream() << std::ifstream(path, std::ios::binary).rdbuf()).str();
}

// The path itself must hold no single quote.
inline std::string Quoted(const std::string& path) { return "'" + path + "'"; }

// Both ends are included: Numbers(3, 6) gives 3, 4, 5, 6.
inline std::vector<int> Numbers(int first, int last) {
  std::vector<int> numbers(last - first + 1);
  std::iota(numbers.begin(), numbers.end(), first);
  return numbers;
}

// What one of the functions that fill an array of names gives.
inline std::vector<std::string> NamesFrom(const std::function<int(char**)>& enumerate) {
  // The function writes into memory of the caller, so there is a full-sized buffer for each name
  // it could give. Only the first ones, as many as it returns, become strings, each up to its
  // terminating zero.
  std::vector<std::vector<char>> buffers(kAVMaxNames, std::vector<char>(kAVNameSize));
  std::vector<char*> names;
  for (auto& buffer : buffers) names.push_back(buffer.data());
  const int count = enumerate(names.data());
  return {names.begin(), names.begin() + count};
}

inline double SecondsOf(const std::function<void()>& action) {
  const auto start = std::chrono::steady_clock::now();
  action();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// A file by ffmpeg: the frames' numbers as bars in the upper half, grey below.
inline void MakeNumberedVideo(const std::string& path, int frames, int width = 160, int height = 48,
                              const std::string& options = "-c:v mjpeg -q:v 3",
                              const std::string& rate = "30000/1001") {
  const std::string command = "ffmpeg -v error -y -f rawvideo -pix_fmt gray -r " + rate + " -s " +
                              std::to_string(width) + "x" + std::to_string(height) + " -i - " +
                              options + " " + Quoted(path);
  FILE* pipe = popen(command.c_str(), "w");
  std::string row(width, 0);
  const std::string grey(width, 100);
  for (int frame = 0; frame < frames; ++frame) {
    // Sixteen bars, the highest bit on the left; -1 is the byte 255, white. At a width of 160 a
    // bar has 10 pixels, so frame 5, with bits 2 and 0, is white in columns 130 to 139 and 150 to
    // 159.
    for (int x = 0; x < width; ++x) row[x] = frame >> (15 - x * 16 / width) & 1 ? -1 : 0;
    for (int y = 0; y < height; ++y) fwrite((y < height / 2 ? row : grey).data(), 1, width, pipe);
  }
  // pclose also waits until ffmpeg has finished the file. A failed ASSERT leaves only this
  // function, not the test that called it.
  ASSERT_EQ(pclose(pipe), 0);
}

// A file's frames as ffmpeg decodes them, made small.
struct DecodedVideo {
  static constexpr int kWidth = 64, kHeight = 8, kFrameBytes = kWidth * kHeight * 3;

  // Passthrough neither doubles nor drops frames to even out the rate, so the numbers show what is
  // in the file. Scaling by the nearest neighbour keeps the bars' edges hard; at 64 pixels each
  // has four.
  explicit DecodedVideo(const std::string& path)
      : rgb(OutputOf("ffmpeg -v fatal -i " + Quoted(path) +
                     " -an -vsync passthrough -s 64x8 -sws_flags neighbor+accurate_rnd+"
                     "full_chroma_int -f rawvideo -pix_fmt rgb24 -")) {
    // The division leaves out an incomplete last frame. Row 1 of 8 lies in the upper half, where
    // the bars are.
    for (size_t frame = 0; frame < rgb.size() / kFrameBytes; ++frame) {
      numbers.push_back(ReadBars(Pixel(frame, 0, 1), kWidth, 3));
    }
  }
  const uint8_t* Pixel(int frame, int x, int y) const {
    // Pixel(2, 10, 1) begins at byte 2 * 1536 + (64 + 10) * 3 = 3294. Beyond the decoded frames,
    // at throws instead of reading stray memory.
    return reinterpret_cast<const uint8_t*>(&rgb.at(frame * kFrameBytes + (y * kWidth + x) * 3));
  }
  // Red, green and blue in the first frame.
  std::vector<int> Colour(int x, int y) const { return {Pixel(0, x, y), Pixel(0, x, y) + 3}; }

  std::string rgb;
  std::vector<int> numbers;
};

inline std::string ProbeOf(const std::string& path, const std::string& stream,
                           const std::string& entries) {
  return OutputOf("ffprobe -v error -count_frames -of csv=p=0 -select_streams " + stream +
                  " -show_entries stream=" + entries + " " + Quoted(path));
}

// Keeps whatever a device says and delivers.
class NotingWindow : public AVWindow {
 public:
  struct Notes {
    std::string log;
    int graph_events = 0;
    int step_events = 0;
    std::vector<int> frames;  // their numbers
    std::vector<double> times;
    std::vector<uint8_t> last_frame;
    int width = 0, height = 0;
    std::vector<int16_t> sound;
    std::vector<int> sound_format;
  };

  uintptr_t GetNativeHandle() override { return handle; }
  AVRect GetClientRect() override { return client; }
  void PostMessage(AVMessage message) override {
    Change([&] {
      if (message.id == AVMessageId::kLogText) notes_.log += message.text + "\n";
      notes_.graph_events += message.id == AVMessageId::kGraphEvent;
      notes_.step_events += message.id == AVMessageId::kStepEvent;
    });
  }
  void ShowPropertyPages(const std::string&, std::vector<AVProperty> properties) override {
    // A test that gets here must have set on_properties, as calling an empty std::function throws.
    on_properties(properties);
  }

  // The device keeps this window's address for its callbacks, so the window must outlive it.
  void Attach(AVDevice& device) {
    ASSERT_TRUE(device.Initialize(this));
    device.SetFrameCallback(OnFrame, this);
    device.SetAudioFrameCallback(OnSound, this);
    device.EnableSampleGrabber(true);
  }
  // A copy, so the caller can look at it at leisure while callbacks go on adding notes.
  Notes Read() {
    std::lock_guard lock(mutex_);
    return notes_;
  }
  // Frames and times are emptied together, because entries at the same index belong to the same
  // frame.
  std::vector<int> TakeFrames() {
    std::lock_guard lock(mutex_);
    notes_.times.clear();
    return std::exchange(notes_.frames, {});
  }
  // The condition runs with the mutex held, so it must not call Read or another method that locks.
  // After 60 seconds without success the result is false.
  bool WaitUntil(const std::function<bool(const Notes&)>& condition) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::seconds(60), [&] { return condition(notes_); });
  }
  // The goal is a total: with 12 frames noted, a count of 10 waits for 22. TakeFrames must not
  // empty the list meanwhile.
  bool WaitForMoreFrames(size_t count) {
    count += Read().frames.size();
    return WaitUntil([&](const Notes& notes) { return notes.frames.size() >= count; });
  }
  bool WaitForLog(const std::string& text) {
    return WaitUntil([&](const Notes& notes) { return notes.log.find(text) != text.npos; });
  }

  uintptr_t handle = 0;
  AVRect client{0, 0, 400, 400};
  std::function<void(std::vector<AVProperty>&)> on_properties;
  std::function<void(uint8_t* frame, long size)> draw;

 private:
  void Change(const std::function<void()>& change) {
    std::lock_guard lock(mutex_);
    change();
    changed_.notify_all();
  }
  static void OnFrame(double time, unsigned char* data, long size, int width, int height,
                      void* user) {
    auto& window = *static_cast<NotingWindow*>(user);
    window.Change([&, &notes = window.notes_] {
      // The last row but one is, in a picture stored from the bottom up, the second from the top,
      // where the bars are. Rows are taken to be width * 3 bytes without padding.
      notes.frames.push_back(ReadBars(data + (height - 2) * width * 3, width, 3));
      notes.times.push_back(time);
      notes.last_frame.assign(data, data + size);
      notes.width = width;
      notes.height = height;
    });
    // After the notes and outside the lock: last_frame keeps the picture as delivered, and draw
    // may itself call Read.
    if (window.draw) window.draw(data, size);
  }
  static void OnSound(double, unsigned char* data, long size, int channels, int bits, int rate,
                      int block, void* user) {
    auto& window = *static_cast<NotingWindow*>(user);
    const auto* samples = reinterpret_cast<int16_t*>(data);
    window.Change([&, &notes = window.notes_] {
      // The size is in bytes and a sample has two. Channels stay interleaved, so in stereo 9000
      // values are 4500 moments.
      notes.sound.insert(notes.sound.end(), samples, samples + size / 2);
      notes.sound_format = {channels, bits, rate, block};
    });
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  Notes notes_;
};

class VideoFixture : public ::testing::Test {
 protected:
  using Notes = NotingWindow::Notes;

  VideoFixture() {
    // Has to be set before Attach initialises the device.
    setenv("XDG_STATE_HOME", Path("state").c_str(), 1);
    AVHelper::SetMessageBox([this](const std::string&, const std::string& text) { boxes += text; });
    window.Attach(device);
  }
  // The handler holds a pointer to this fixture and must not outlive it.
  ~VideoFixture() override { AVHelper::SetMessageBox({}); }

  std::string Path(const std::string& name) const { return machine.Path(name); }
  std::string Log() { return window.Read().log; }
  void UseOwnDecoder() { device.AddFilter("Corvane MJPEG Decoder", "Corvane MJPEG Decoder-1", 1); }

  // Ready to record, with the own codec and without stills.
  static void OpenCamera(AVDevice& camera, const char* name, const std::string& output) {
    camera.SetCompressor(kOwnCodec);
    ASSERT_TRUE(camera.SetOutputFilename(output.c_str()));
    ASSERT_TRUE(camera.SetSource(name));
    if (name == std::string("HD Webcam")) {
      ASSERT_TRUE(camera.SetFormat(2));  // small enough for a busy machine
    }
    const bool stills = false;
    ASSERT_TRUE(camera.SetKSProperty("Compressor", 33, &stills, 1));
  }
  // The order is that of the directory, which is unspecified, so callers must not rely on it.
  std::vector<std::string> CaptureFiles() const {
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(Path(""))) {
      if (entry.path().filename().string().starts_with("dv")) files.push_back(entry.path());
    }
    return files;
  }

  // Declared first, so it is there before the device and outlasts it. The device is last and so
  // destroyed first, while the window it reports to still exists.
  SimulatedVideo machine;
  std::string boxes;
  NotingWindow window;
  AVDevice device;
};
