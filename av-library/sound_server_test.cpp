// Recording and playing while a real sound server comes and goes.
#include "av-library/testing/sound_server.h"

#include <set>

#include "av-library/testing/video_fixture.h"

namespace {

// Runs the device against a private PulseAudio server that the tests kill, restart or freeze, and
// checks that pictures keep coming meanwhile. SetUp starts the server before each test body, which
// then judges by the window's notes and by what ffmpeg decodes from the recorded take. The server
// belongs to the derived fixture, so its process is gone before the base class destroys the device
// and the window.
class SoundServer : public VideoFixture {
 protected:
  void SetUp() override {
    if (!TestSoundServer::IsInstalled()) GTEST_SKIP() << "pulseaudio isn't installed";
    ASSERT_TRUE(server.Start());
  }
  // Counts from the moment of the call, so sound noted earlier doesn't help: more than 9000 new
  // values must arrive before WaitUntil gives up.
  bool HearsMore() {
    const size_t before = window.Read().sound.size();
    return window.WaitUntil([&](const Notes& notes) { return notes.sound.size() > before + 9000; });
  }

  TestSoundServer server;
};

TEST_F(SoundServer, CostsNoPictureWhenItDiesAndIsHeardAgainWhenItIsBack) {
  const std::string output = Path("take.avi");
  OpenCamera(device, "HD Webcam", output);
  device.EnableAudioSampleGrabber(true);
  ASSERT_TRUE(device.SetAudioSource("Mic")) << Log();
  ASSERT_TRUE(device.Play(0, 0, 0) && HearsMore());
  const struct {
    const char* what;
    // The first runs ahead of Record, the second while the take is being filmed.
    std::function<void()> before, during;
    bool has_sound;
  } kTakes[] = {
      {"it restarts in the take", [] {}, [&] { server.Start(), HearsMore(); }, true},
      {"it has restarted between the takes", [&] { server.Start(), HearsMore(); }, [] {}, true},
      {"it is away", [&] { server.Kill(); }, [] {}, false},
  };
  for (const auto& take : kTakes) {
    SCOPED_TRACE(take.what);
    take.before();
    ASSERT_TRUE(device.Record()) << Log();
    // On a busy machine the first to come were filmed before.
    ASSERT_TRUE(window.WaitForMoreFrames(25));
    take.during();
    ASSERT_TRUE(window.WaitForMoreFrames(15));
    ASSERT_TRUE(device.Stop() && device.Play(0, 0, 0)) << Log();
    const std::vector<int> numbers = DecodedVideo(output).numbers;
    // The set counts a repeated picture once, so a take that froze on one frame fails however long
    // it is.
    EXPECT_GE(std::set(numbers.begin(), numbers.end()).size(), 25U);
    const std::string sound = OutputOf("ffmpeg -v error -i " + output + " -f s8 -");
    // As s8 each value is one byte, and only those that aren't zero count. A take without the
    // server may still hold up to 4410 of them.
    EXPECT_EQ(std::ranges::count_if(sound, [](char c) { return c != 0; }) > 4410, take.has_sound);
  }
}

TEST_F(SoundServer, LetsAPausedFilePlayOnWithoutIt) {
  const std::string video = Path("tone.avi");
  // 300 frames at 30 a second last ten seconds, as long as the tone.
  MakeNumberedVideo(video, 300, 160, 48, "-f lavfi -i sine=d=10 -c:v mjpeg -c:a pcm_s16le", "30");
  ASSERT_TRUE(device.SetSource(video.c_str())) << Log();
  for (int round = 0; round < 3; ++round) {
    ASSERT_TRUE(device.Play(0, 0, 0) && window.WaitForMoreFrames(10));
    ASSERT_TRUE(device.Pause());
    server.Kill();
    ASSERT_TRUE(device.Play(-1, 0, 0)) << Log();
    ASSERT_TRUE(window.WaitForMoreFrames(10) && device.Pause());
    ASSERT_TRUE(server.Start());
  }
  EXPECT_TRUE(device.Uninitialize());
}

TEST_F(SoundServer, HoldsNobodyUpWhileItHangs) {
  constexpr double kLongest = 8;  // seconds; it would be half a minute for each call
  const std::string output = Path("take.avi");
  OpenCamera(device, "HD Webcam", output);
  ASSERT_TRUE(device.SetAudioSource("Mic") && device.Play(0, 0, 0)) << Log();
  // Only now, so that the device is already playing when the server stops answering.
  server.Hang();
  const struct {
    const char* what;
    std::function<bool()> call;
  } kCalls[] = {
      {"recording", [&] { return device.Record(); }},
      {"ending a take", [&] { return window.WaitForMoreFrames(40) && device.Stop(); }},
      {"opening the camera", [&] { return device.SetSource("HD Webcam"); }},
      {"its microphone", [&] { return device.AwaitAudioSource("Mic"); }},
      {"playing", [&] { return device.Play(0, 0, 0) && window.WaitForMoreFrames(10); }},
      {"listing microphones",
       [&] { return NamesFrom(AVHelper::EnumerateAudioCaptureDevices).empty(); }},
      {"closing", [&] { return device.Uninitialize(); }},
  };
  // The order matters, as the calls build on each other: the second ends the take that the first
  // began, and closing comes last. EXPECT lets the later ones run after a failure.
  for (const auto& [what, call] : kCalls) {
    EXPECT_LT(SecondsOf([&] { EXPECT_TRUE(call()) << what << '\n' << Log(); }), kLongest) << what;
  }
  EXPECT_GE(DecodedVideo(output).numbers.size(), 25U);
}

}  // namespace
