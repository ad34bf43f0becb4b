/*
 * Runs the timer on a clock that the tests set by hand, with a delay of 2 and a length of 5
 * seconds, while one simulated camera delivers frames. RecordsAt moves the time, ticks once and
 * reports whether a take is running.
 */
#include "workstation/cameras/take_timer.h"

#include "workstation/cameras/recording.h"
#include "workstation/cameras/scene_video.h"
#include "workstation/cameras/testing/capture_for_tests.h"

namespace {

class TimedTakes : public CaptureTest {
 protected:
  TimedTakes() {
    AddActiveCamera(1);
    StartStopAllCameras(true);
    timer_.start_delay = 2;
    timer_.length = 5;
  }

  // Whether a take is being recorded then.
  bool RecordsAt(double seconds) {
    // Takes consist of frames, so each step in time brings one, delivered before the clock moves
    // on.
    DeliverFrame([](size_t) { return std::vector<MarkerDevice::Point>{{100, 50}}; });
    now_ = seconds;
    timer_.Tick();
    return Recording::Get().IsRunning();
  }

  double now_ = 0;
  TakeTimer timer_{[this] { return now_; }};
};

TEST_F(TimedTakes, BeginAfterTheDelayAndAreSavedAfterTheirLength) {
  timer_.Record(true);
  EXPECT_FALSE(RecordsAt(1.5));
  EXPECT_EQ(timer_.GetCountdown(), 0.5);
  EXPECT_TRUE(RecordsAt(2));
  EXPECT_TRUE(RecordsAt(6.9));
  EXPECT_FALSE(RecordsAt(7));
  EXPECT_EQ(CountTakeFiles(), 1);
}

TEST_F(TimedTakes, HaveTheirWholeLengthHoweverLongAWebcamIsWaitedFor) {
  struct SlowWebcam : SceneVideo {
    explicit SlowWebcam(double& time) : now(time) { Recording::Get().SetVideo(this); }
    ~SlowWebcam() override { Recording::Get().SetVideo(nullptr); }
    // Getting ready costs 10 seconds on the clock, so the take has to end at 10 + 5 = 15 and not
    // at 5.
    void GetReady() override { now += 10; }
    void Play(bool) override {}
    void StartRecording(const std::string&) override {}
    void FollowTake(std::optional<double>) override {}
    void GiveWay() override {}
    void StopRecording() override {}
    std::string KeepRecordings(const std::string&) override { return {}; }
    void DropRecordings() override {}
    double& now;
  } const webcam(now_);
  timer_.RecordAtOnce(true);
  EXPECT_TRUE(RecordsAt(14.9));
  EXPECT_FALSE(RecordsAt(15));
}

TEST_F(TimedTakes, ACountdownEndsWhenItIsCancelledOrTheCamerasStop) {
  timer_.Record(true);
  timer_.Record(false);
  EXPECT_FALSE(RecordsAt(3));

  timer_.Record(true);
  StartStopAllCameras(false);
  // Only a tick notices that the cameras have stopped. Without one before they start again, the
  // countdown would go on and be due at 3 + 2 = 5, before the check at 6.
  timer_.Tick();
  StartStopAllCameras(true);
  EXPECT_FALSE(RecordsAt(6));
}

TEST_F(TimedTakes, NeverCutATakeThatOthersTime) {
  // Begun past the timer, so no end is set and ticks leave the take alone.
  ASSERT_TRUE(SetRecordingState(true));
  EXPECT_TRUE(RecordsAt(100));
  SetRecordingState(false);

  timer_.timed_by_device = true;
  // Begins without the delay and gets no end, although both are set.
  timer_.Record(true);
  EXPECT_TRUE(RecordsAt(100));
  EXPECT_TRUE(RecordsAt(200));
}

}  // namespace
