// Recording and playing while a real sound server comes and goes.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <set>

#include "av-library/testing/video_fixture.h"

namespace {

// A PulseAudio server of the test's own, with a microphone that hears 1 kHz, and a loudspeaker.
class SoundServer : public VideoFixture {
 protected:
  void SetUp() override {
    if (system("command -v pulseaudio >/dev/null") != 0)
      GTEST_SKIP() << "pulseaudio isn't installed";
    Start();
  }
  ~SoundServer() override { Kill(); }

  void Start() {
    const std::string socket = Path("no-server");  // where this process looks for one
    std::filesystem::remove(socket);
    const std::string listen = "module-native-protocol-unix auth-anonymous=1 socket=" + socket;
    const char* const arguments[] = {"pulseaudio",
                                     "-n",
                                     "--daemonize=no",
                                     "--exit-idle-time=-1",
                                     "--use-pid-file=no",
                                     "--disable-shm=yes",
                                     "--realtime=no",
                                     "--high-priority=no",
                                     "--log-target=null",
                                     "-L",
                                     listen.c_str(),
                                     "-L",
                                     "module-null-sink sink_name=speaker",
                                     "-L",
                                     "module-null-sink sink_name=room",
                                     "-L",
                                     "module-sine sink=room frequency=1000",
                                     "-L",
                                     "module-remap-source master=room.monitor source_name=mic "
                                     "source_properties=device.description=Mic",
                                     nullptr};
    server_ = fork();
    if (server_ == 0) {
      setenv("HOME", Path("").c_str(), 1);
      setenv("PULSE_RUNTIME_PATH", Path("pulse").c_str(), 1);
      execvp(arguments[0], const_cast<char**>(arguments));
      _exit(127);
    }
    for (int i = 0; i < 1000 && !std::filesystem::exists(socket); ++i) usleep(10'000);
    ASSERT_TRUE(std::filesystem::exists(socket));
  }
  void Kill() {
    if (server_ <= 0) return;
    kill(server_, SIGKILL);
    waitpid(server_, nullptr, 0);
    server_ = -1;
  }
  bool HearsMore() {
    const size_t before = window.Read().sound.size();
    return window.WaitUntil([&](const Notes& notes) { return notes.sound.size() > before + 9000; });
  }

  pid_t server_ = -1;
};

TEST_F(SoundServer, CostsNoPictureWhenItDiesAndIsHeardAgainWhenItIsBack) {
  const std::string output = Path("take.avi");
  OpenCamera(device, "HD Webcam", output);
  device.EnableAudioSampleGrabber(true);
  ASSERT_TRUE(device.SetAudioSource("Mic")) << Log();
  ASSERT_TRUE(device.Play(0, 0, 0) && HearsMore());
  const struct {
    const char* what;
    std::function<void()> before, during;
  } kTakes[] = {
      {"it dies and comes back in the take", [] {}, [&] { Kill(), Start(), HearsMore(); }},
      {"it has restarted between the takes", [&] { Kill(), Start(), HearsMore(); }, [] {}},
      {"it is away", [&] { Kill(); }, [] {}},
  };
  for (const auto& take : kTakes) {
    SCOPED_TRACE(take.what);
    take.before();
    const bool is_there = server_ > 0;
    ASSERT_TRUE(device.Record()) << Log();
    ASSERT_TRUE(window.WaitForMoreFrames(15));
    take.during();
    ASSERT_TRUE(window.WaitForMoreFrames(15));
    ASSERT_TRUE(device.Stop() && device.Play(0, 0, 0)) << Log();
    const std::vector<int> numbers = DecodedVideo(output).numbers;
    EXPECT_GE(std::set(numbers.begin(), numbers.end()).size(), 25U);
    const std::string sound = OutputOf("ffmpeg -v error -i " + output + " -f s8 -");
    EXPECT_EQ(std::ranges::count_if(sound, [](char c) { return c != 0; }) > 4410, is_there);
  }
}

TEST_F(SoundServer, LetsAPausedFilePlayOnWithoutIt) {
  const std::string video = Path("tone.avi");
  MakeNumberedVideo(video, 300, 160, 48, "-f lavfi -i sine=d=10 -c:v mjpeg -c:a pcm_s16le", "30");
  ASSERT_TRUE(device.SetSource(video.c_str())) << Log();
  for (int round = 0; round < 3; ++round) {
    ASSERT_TRUE(device.Play(0, 0, 0) && window.WaitForMoreFrames(10));
    ASSERT_TRUE(device.Pause());
    Kill();
    ASSERT_TRUE(device.Play(-1, 0, 0)) << Log();
    ASSERT_TRUE(window.WaitForMoreFrames(10) && device.Pause());
    Start();
  }
  EXPECT_TRUE(device.Uninitialize());
}

}  // namespace
