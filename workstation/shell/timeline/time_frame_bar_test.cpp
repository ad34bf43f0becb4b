#include "workstation/shell/timeline/time_frame_bar.h"

#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QLabel>
#include <QSpinBox>

#include "workstation/base/app_mode.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/timeline_values.h"
#include "workstation/data/testing/command_output_for_tests.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/reference-video/unseen_window.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/testing/parts_for_tests.h"
#include "workstation/ui/controls/custom_slider.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

// 239 frames at 120 are 199.17 hundredths and show as 01:99; 900,000 at 100 are 9000 seconds,
// which stay 150 minutes.
TEST(TimelineTime, IsExactInHundredths) {
  const std::tuple<int, int, const char*> cases[] = {{0, 100, "00:00:00:00"},
                                                     {53, 100, "00:00:00:53"},
                                                     {9050, 100, "00:01:30:50"},
                                                     {239, 120, "00:00:01:99"},
                                                     {900'000, 100, "00:150:00:00"}};
  for (const auto& [frame, rate, text] : cases) EXPECT_EQ(FormatTimelineTime(frame, rate), text);
}

class TimelineTest : public testing::Test {
 protected:
  // The numbers must match the ids given in the bar's layout. kEditor is a button elsewhere in the
  // main window.
  enum Control {
    kTrajectorize = 1033,
    kForward = 1035,
    kBackward = 1036,
    kFrame = 1044,
    kToEnd = 1069,
    kStart = 1073,
    kEnd = 1074,
    kTime = 1081,
    kSpeed = 1089,
    kLoop = 1123,
    kLoopVisible = 1124,
    kEditor = 1402,
  };

  TimelineTest() {
    document_.SetPathName(folder_ / "project.mcp");
    frame_.show();
    SetAppMode(AppMode::kEdit);
  }
  // The mode outlives the fixture, so the next test must find it as it was.
  ~TimelineTest() override { SetAppMode(AppMode::kCapture); }

  // Makes a take of one still marker, with frame i at i / rate seconds, and makes it the
  // timeline's source. The 2D data has to be inactive for that, because an active 2D take comes
  // first.
  void Make3DTake(int frames, int rate) {
    C3DTrackStreamArray& tracks = *document_.Get3DTakes();
    tracks.ProcessTake(true);
    tracks.SetFrameRate(rate);
    for (int i = 0; i < frames; ++i) {
      C3DMarkerSet markers;
      markers.AddMarker(std::make_shared<C3DMarker>(1, CVector3{0, 1, 0}));
      DocAdd3DUnlabeledFrame(i, static_cast<float>(i) / rate, markers, 0.1F, true);
    }
    tracks.ProcessTake(false);
    DocSet2DDataActive(false);
    DocSet3DDataActive(true);
    frame_.RefreshTimeline();
  }

  template <typename Widget = QAbstractButton>
  Widget* Find(Control id) {
    QWidget* const parent = id == kEditor ? static_cast<QWidget*>(&frame_) : &bar_;
    return parent->findChild<Widget*>(QString::number(id));
  }
  void Enter(Control id, int value) { EnterInto(Find<QSpinBox>(id), QString::number(value)); }
  // Each call also checks that the slider and the shared values agree.
  std::pair<int, int> Range() {
    const auto [start, end] = bar_.GetSlider().GetRange();
    EXPECT_EQ(std::pair(start, end), std::pair(RangeStart.load(), RangeEnd.load()));
    return {start, end};
  }
  // The cast relies on MakeQuietParts having supplied this kind of editor.
  NotingTimelineEditor& Editor() { return static_cast<NotingTimelineEditor&>(*bar_.GetEditor()); }
  // Asks the take, not CurrentFrame, so it proves that the seek has reached the data.
  int ShownFrame() { return document_.Get3DTakes()->GetCurrentFrame(); }

  // The order matters: frame_ is built from parts_, and bar_ refers into frame_. Destruction runs
  // backwards, so the document goes before the window.
  ScriptedPrompt prompt_;
  TestFolder folder_;
  WindowParts parts_ = MakeQuietParts();
  CMainFrame frame_{parts_, nullptr};
  CTimeFrameBar& bar_ = frame_.GetTimeline();
  CMoCapDoc document_;
};

TEST_F(TimelineTest, IsAsLongAsAVideoThatIsThereAlone) {
  const std::string path = folder_ / "alone.avi";
  CommandOutput("ffmpeg -v error -f lavfi -i color=size=64x48:rate=25:duration=3 " + path);
  CAVFile& video = *DocGetSceneAVFile(DocAddSceneAVFile(path));
  UnseenWindow window;
  ASSERT_TRUE(video.Initialize(&window) && video.Open(path, 0));
  document_.GetSceneAVSources()->selected_file = 0;
  frame_.RefreshTimeline();
  // Three seconds count as 300 hundredths, whatever the video's own 25 frames per second.
  EXPECT_EQ(Range(), std::pair(0, 300));
  // The video was given the local window, so it lets go before that is destroyed.
  video.Uninitialize();
}

TEST_F(TimelineTest, PlaysTheTakeToTheEndOfItsRangeOrRoundAndRound) {
  Make3DTake(200, 100);
  Enter(kStart, 40);
  Enter(kEnd, 53);
  // A restart turns looping on, so this click turns it off and the playback ends at frame 53.
  Find(kLoop)->click();
  frame_.GetCommands().Run(Command::kPlayForward);
  EXPECT_TRUE(Find(kForward)->isChecked());
  ASSERT_TRUE(WorkUntil([&] { return !Find(kForward)->isChecked(); }));
  EXPECT_FALSE(Timeline::Get().IsPlaying());
  EXPECT_EQ(ShownFrame(), 53);
  EXPECT_EQ(Find<QLabel>(kFrame)->text(), "53");
  EXPECT_EQ(Find<QLabel>(kTime)->text(), "00:00:00:53");

  Find(kLoop)->click();
  Find(kForward)->click();
  // Playing forward from the last frame, only a jump back to the start gets below 53.
  ASSERT_TRUE(WorkUntil([&] { return CurrentFrame < 53; }));
  // There is one timer for both directions: playing backward replaces playing forward without a
  // stop in between.
  Find(kBackward)->click();
  EXPECT_FALSE(Find(kForward)->isChecked());
  EXPECT_TRUE(Timeline::Get().IsPlaying());
  GetHost().StopPlayback();
  EXPECT_FALSE(Timeline::Get().IsPlaying() || Find(kBackward)->isChecked());
}

TEST_F(TimelineTest, StepsAndPlaysByTheArrowKeysOnlyInEditMode) {
  Make3DTake(50, 100);
  Find(kForward)->click();
  PressKey(Find<QSpinBox>(kSpeed), Qt::Key_Right);
  EXPECT_FALSE(Timeline::Get().IsPlaying());
  PressKey(&frame_.GetModeBar(), Qt::Key_Right);
  SteerTimeline(QKeyEvent(QEvent::KeyPress, Qt::Key_Right, {}));
  // Three presses by three ways, from a field of the bar, the mode bar and SteerTimeline, lead to
  // frame 3.
  EXPECT_EQ(ShownFrame(), 3);
  SteerTimeline(QKeyEvent(QEvent::KeyRelease, Qt::Key_Up, {}));
  EXPECT_TRUE(Find(kBackward)->isChecked());

  // Backward playback is still on here; leaving edit mode has to end it, and the command must not
  // start another.
  SetAppMode(AppMode::kCapture);
  frame_.GetCommands().Run(Command::kPlayForward);
  EXPECT_FALSE(Timeline::Get().IsPlaying());
}

TEST_F(TimelineTest, BeginsAnewWithEveryTake) {
  Make3DTake(600, 120);
  EXPECT_EQ(Range(), std::pair(0, 600));
  EXPECT_EQ(PlaybackSpeed, 120);
  for (const auto& [typed, speed] : {std::pair(0, 1), std::pair(300, 250)}) {
    Enter(kSpeed, typed);
    EXPECT_EQ(PlaybackSpeed, speed);
  }

  // Moves the take behind the timeline's back: CurrentFrame is still 0, so the refresh must seek
  // even though its frame doesn't change.
  document_.Get3DTakes()->SeekTime(2);
  const int reloads = Editor().reloads;
  frame_.RefreshTimeline();
  EXPECT_EQ(ShownFrame(), 0) << "although the timeline stood there before";
  EXPECT_EQ(Editor().reloads, reloads + 1);

  Make3DTake(4, 100);
  // Four frames are too few for a range, which grows to the least span of 10, while the total
  // grows to 100. The grown range isn't written to the take as marks.
  EXPECT_EQ(Range(), std::pair(0, 10));
  EXPECT_EQ(Find<QSpinBox>(kEnd)->maximum(), 100);
  int start = 0;
  int end = 0;
  EXPECT_FALSE(DocGet3DTakeRange(-1, &start, &end)) << "nobody has entered one";
}

TEST_F(TimelineTest, KeepsAnAcceptedRangeWithThe3DTakeInHundredths) {
  Make3DTake(600, 120);
  const auto marks = [] {
    std::pair<int, int> range;
    DocGet3DTakeRange(-1, &range.first, &range.second);
    return range;
  };
  Enter(kEnd, 240);
  // Only 5 frames would be left before 240, so the range and the marks stay, though the field
  // keeps what was typed.
  Enter(kStart, 235);
  EXPECT_EQ(Find<QSpinBox>(kStart)->value(), 235);
  EXPECT_EQ(Range(), std::pair(0, 240));
  EXPECT_EQ(marks(), std::pair(0, 200));
  Enter(kStart, 120);
  // At 120 frames per second, frames 120 and 240 are 1 and 2 seconds, thus 100 and 200 hundredths.
  // The refresh below turns them back into frames.
  EXPECT_EQ(marks(), std::pair(100, 200));

  frame_.RefreshTimeline();
  EXPECT_EQ(Range(), std::pair(120, 240));
  EXPECT_EQ(ShownFrame(), 120);
}

TEST_F(TimelineTest, PlaysA2DTakeAndKeepsItsRangeAsFirstFrameAndCount) {
  SetAppMode(AppMode::kCapture);
  DocAdd2DCamera(CCameraBase(1));
  ASSERT_TRUE(DocAdd2DTake(false));
  FrameGroupMaker groups;
  // 151 groups from 0 to 1.5 seconds make a range that ends at frame 150.
  for (int i = 0; i <= 150; ++i) {
    groups.Begin(i / 100.0).AddCamera(0, i, {{1, 2, 10}});
    DocOnFrameGroup(groups.Get());
  }
  ASSERT_TRUE(DocStop2DRecording());
  SetAppMode(AppMode::kEdit);
  EXPECT_EQ(Range(), std::pair(0, 150));
  EXPECT_FALSE(Find(kTrajectorize)->isEnabled()) << "there is no model";

  Enter(kStart, 30);
  Enter(kEnd, 80);
  Find(kToEnd)->click();
  EXPECT_NEAR(DocGet2DCurrentFrame()->GetTimeStamp(), 0.8, 1e-5);
  std::pair<int, int> marks;
  DocGet2DTakeRange(-1, &marks.first, &marks.second);
  // A 2D take keeps the first frame and a count, 80 - 30 = 50, where a 3D take keeps two times.
  EXPECT_EQ(marks, std::pair(30, 50));
  frame_.RefreshTimeline();
  EXPECT_EQ(Range(), std::pair(30, 80));
}

TEST_F(TimelineTest, LetsGoOfATakeThatIsDeletedWhileItPlays) {
  Make3DTake(300, 120);
  document_.Get3DTakes()->SaveTake(-1, folder_ / "walk.pt3");
  Find(kForward)->click();
  frame_.GetCommands().Run(Command::kDelete3DData);
  EXPECT_EQ(Range(), std::pair(0, 300)) << "the answer was No";

  prompt_.answers = {Answer::kYes};
  frame_.GetCommands().Run(Command::kDelete3DData);
  EXPECT_EQ(DocGet3DTakeCount(false), 0);
  EXPECT_FALSE(Timeline::Get().IsPlaying());
  // With no take left, the source is the hundred empty frames.
  EXPECT_EQ(Range(), std::pair(0, 100));
}

TEST_F(TimelineTest, ShowsTheSameInASecondBar) {
  Make3DTake(300, 100);
  bar_.GetSlider().SetPos(200, true);
  {
    CTimeFrameBar second;
    EXPECT_EQ(second.GetSlider().GetPos(), 200);
    Enter(kEnd, 150);
    second.OnStepBackward();
    // The new end of 150 pulls the frame back from 200, and the step in the second bar leads to
    // 149 in both.
    EXPECT_EQ(bar_.GetSlider().GetPos(), 149);
    second.TogglePlayback(PlayDirection::kForward);
    EXPECT_TRUE(Find(kForward)->isChecked());
  }
  // The second bar began this playback and is gone, so its step must not be called any more.
  EXPECT_FALSE(Timeline::Get().IsPlaying());
}

TEST_F(TimelineTest, NarrowsItsViewWhileTheEditorIsOpen) {
  Make3DTake(20, 100);
  // Set directly, which spares the test from making 10,000 frames.
  Timeline::Get().SetFrameRange(10'000, 0, 10'000);
  for (const auto& [frame, first] :
       {std::pair(100, 0), std::pair(9900, 9500), std::pair(5000, 4750)}) {
    bar_.GetSlider().SetPos(frame, true);
    Find(kEditor)->click();
    EXPECT_EQ(Editor().view, std::pair(first, first + 500));
    EXPECT_EQ(Editor().frame, frame);
    Find(kEditor)->click();
    EXPECT_EQ(Editor().view, std::pair(0, 10'000));
  }

  const int closed_height = frame_.GetModeBar().height();
  Find(kEditor)->click();
  EXPECT_TRUE(WorkUntil([&] { return Editor().graph->height() > closed_height / 2; }));
  // The ends may come in either order. A step forward from 5020, the last visible frame, then goes
  // round to 4990.
  EXPECT_TRUE(bar_.SetViewRange(5020, 4990, true));
  Find(kLoopVisible)->click();
  bar_.GetSlider().SetPos(5020, false);
  bar_.OnStepForward();
  EXPECT_EQ(CurrentFrame, 4990);

  SetAppMode(AppMode::kCapture);
  EXPECT_FALSE(bar_.IsEditorShown() || LoopVisibleFrames || Find(kEditor)->isChecked());
}

}  // namespace
