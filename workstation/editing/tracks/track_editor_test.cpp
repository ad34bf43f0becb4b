// The tool windows, as an operator uses them.
#include <gmock/gmock.h>

#include <QLabel>
#include <QPushButton>
#include <QSpinBox>
#include <QTest>
#include <random>

#include "workstation/base/text.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/testing/take_files_for_tests.h"
#include "workstation/document/tracks/track_lists.h"
#include "workstation/document/undo_action.h"
#include "workstation/editing/testing/track_editor_for_tests.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Gaps = CFillGapDlg;
using Swaps = CFixSwapDlg;

// One id serves all five windows: SayWhatTheyLack looks up the Undo button of each with it.
constexpr int kToolUndo = 1502;

// The Open helpers press the tool's command, also when its window is open already. It then keeps
// what was entered, so tests call them again and again just to get hold of the window.
class TrackTools : public TrackEditorTest {
 protected:
  QDialog* OpenGapFill() { return OpenTool(Command::kFillGaps, "Gap Fill"); }
  QDialog* OpenSwapFix() { return OpenTool(Command::kFixSwaps, "Swap Fix"); }
  QDialog* OpenSmoothing() { return OpenTool(Command::kSmoothTracks, "Smoothing"); }
  QDialog* OpenLabel() { return OpenTool(Command::kLabelTracks, "Label Track"); }
  QDialog* OpenDraw() { return OpenTool(Command::kDrawTracks, "Draw Track"); }

  // A level line of x.
  void DrawAt(double metres, int first, int last) {
    // The scale gives fractions of a pixel. Rounding x up keeps it from landing left of its frame,
    // and thus on the frame before. The height is rounded to a pixel too, so tests compare drawn
    // values with a tolerance.
    const GraphScale& scale = graph_.GetScale();
    const double y = scale.YOfValue(Axis::kX, metres);
    DragAlong({QPointF(std::ceil(scale.XOfFrame(first)), y).toPoint(),
               QPointF(std::ceil(scale.XOfFrame(last)), y).toPoint()});
  }
  void OpenTwoTakeFiles() {
    for (const std::string title : {"a", "b"}) {
      document_.LoadFile(Write3DTakeFile(folder_ / title + ".pt3", title, 200));
    }
    SetCurrentTake(DataKind::k3DTake, 0);
  }
  // Clears what was asked before, so user_.asked holds just the questions of this press
  // afterwards.
  void Smooth(QDialog* window, std::deque<Answer> answers) {
    user_.answers = std::move(answers);
    user_.asked.clear();
    Press(window, CSmoothDlg::kSmooth);
  }
  void GoTo(int frame) { bar_.GetSlider().SetPosition(frame, false); }
  std::string ExportToC3d() {
    // The file of an earlier export goes first; otherwise an export that wrote nothing would
    // return the old content and look like a success.
    const std::string path = folder_ / "a.c3d";
    std::filesystem::remove(path);
    user_.files = {path};
    frame_.ExportData(DataKind::kC3d, 0);
    return ContentOf(path);
  }
  // As take_3d_format_for_tests.py shows them, from the number of frames on.
  static std::vector<std::string> TextsOfTracks() {
    // A track of 200 frames without samples from 40 to 49 begins with "|200 gaps 40+10", followed
    // by one line for each of the 190 samples that are left.
    std::vector<std::string> texts;
    for (int i = 0; i < std::ssize(ListTracks()); ++i) {
      const C3DTrackStream& track = TrackAt(i);
      std::string& text = texts.emplace_back(Format("|%d gaps", track.GetCount()));
      for (const TrackGap& gap : track.GetSegments())
        text += Format(" %d+%d", gap.start, gap.length);
      text += '\n';
      for (int frame = 0; frame < track.GetCount(); ++frame) {
        if (!track.HasTrack(frame)) continue;
        const auto [at, time, cameras] = *track.GetTrack(frame);
        text += Format("%d: %.6g %.6g,%.6g,%.6g %d\n", frame, time, at.x, at.y, at.z, cameras);
      }
    }
    return texts;
  }
};

// Two edits, deleting and filling, are taken back in turn, the first by the window's Undo button
// and the second by Ctrl+Z in the window. The gap count follows with a delay, which is why it is
// awaited instead of read at once.
TEST_F(TrackTools, DeleteFindAndFillAGapAndTakeBothBack) {
  ShowRamp(200);
  const std::vector<TrackBits> before = BitsOfTracks();
  QDialog* const window = OpenGapFill();
  const auto count_becomes = [&](const char* text) {
    return WorkUntil([&] { return Item<QLabel>(window, Gaps::kGapCount)->text() == text; });
  };
  DragBandOver(40, 49);
  DeleteSelected();
  ASSERT_TRUE(count_becomes("1 Gaps"));
  EXPECT_EQ(Item<QComboBox>(window, Gaps::kGapList)->currentText(),
            "M1 at frame 40 for 10 frame(s)");
  // "Linear" and "Cubic". "Angle" is missing as long as there is no model.
  EXPECT_EQ(Item<QComboBox>(window, Gaps::kInterpolation)->count(), 2);

  // The gap buttons go to the last frame before a gap: 39 for the one from 40 to 49, from either
  // side. The second press of the next button finds no further gap and has to stay there.
  GoTo(50);
  Press(window, Gaps::kPreviousGap);
  EXPECT_EQ(CurrentFrame, 39);
  GoTo(0);
  Press(window, Gaps::kNextGap);
  Press(window, Gaps::kNextGap);
  EXPECT_EQ(CurrentFrame, 39);
  Choose(window, Gaps::kInterpolation, "Linear");
  Press(window, Gaps::kFillGap);
  ASSERT_TRUE(count_becomes("0 Gaps"));
  // Between 0.39 at frame 39 and 0.50 at frame 50, frame 44 is 5 of 11 steps along: 0.39 + 0.11 *
  // 5 / 11 = 0.44.
  EXPECT_NEAR(TrackAt(0).GetTrack(44)->position.x, 0.44, 1e-6);

  Press(window, kToolUndo);
  EXPECT_THAT(TrackAt(0).GetSegments(), ElementsAre(TrackGap{40, 10}));
  ASSERT_TRUE(count_becomes("1 Gaps"));
  // Qt lets shortcuts work in the active window, so Ctrl+Z has to wait until the tool window is
  // that.
  window->activateWindow();
  ASSERT_TRUE(WorkUntil([&] { return QApplication::activeWindow() == window; }));
  QTest::keyClick(window, Qt::Key_Z, Qt::ControlModifier);
  EXPECT_TRUE(BitsOfTracks() == before);
  EXPECT_TRUE(count_becomes("0 Gaps"));

  // By default a QDialog closes on Escape, and Return presses its default button. Neither may end
  // a tool window.
  for (const int key : {Qt::Key_Escape, Qt::Key_Return}) PressKey(window, key);
  EXPECT_TRUE(window->isVisible());
}

// The lists of the open windows are filled again when a model comes or goes. What was chosen in
// them, and the track that is checked, has to survive that.
TEST_F(TrackTools, FollowModelsThatComeAndGo) {
  ShowRamp(200);
  const auto* const ways = Item<QComboBox>(OpenGapFill(), Gaps::kInterpolation);
  Press(OpenLabel(), CLabelTrackDlg::kExcludeInvisible);
  Choose(OpenLabel(), CLabelTrackDlg::kTarget, "Last selection");
  for (const int count : {3, 2}) {  // "Angle" needs a model
    count == 3 ? void(DocAddSkeleton(SampleRigidBody())) : DocDeleteSkeleton(0);
    QApplication::processEvents();
    EXPECT_EQ(ways->count(), count);
    EXPECT_EQ(Item<QComboBox>(OpenLabel(), CLabelTrackDlg::kTarget)->currentText(),
              "Last selection");
    EXPECT_TRUE(list_.IsChecked(0));
  }
}

// Follows one gap of 29 frames through the reasons that keep the fill buttons disabled: too long,
// not at a gap, no track shown, none of the shown tracks has one.
TEST_F(TrackTools, SayWhyAGapCantBeFilled) {
  ShowRamp(200);
  QDialog* const window = OpenGapFill();
  const auto enabled = [&](std::initializer_list<int> buttons) {
    return std::ranges::all_of(
        buttons, [&](int id) { return Item<QAbstractButton>(window, id)->isEnabled(); });
  };
  const auto note = [&] { return Item<QLabel>(window, Gaps::kFillNote)->text(); };
  // Each button is tested by itself: one call with all four would already be false with a single
  // one disabled.
  for (const int id : {Gaps::kFillGap, Gaps::kFillAllGaps, Gaps::kNextGap, Gaps::kPreviousGap}) {
    EXPECT_FALSE(enabled({id})) << id;
  }

  // Frames 60 to 88, both included, are 29, so the gap exceeds the limit of 10 and the next button
  // leads to frame 59.
  DragBandOver(60, 88);
  DeleteSelected();
  ASSERT_TRUE(WorkUntil([&] { return enabled({Gaps::kNextGap}); }));
  EXPECT_EQ(note(), "The shortest gap has 29 frames; Max. Gap Size is 10.");
  Press(window, Gaps::kNextGap);
  EXPECT_EQ(CurrentFrame, 59);
  // The current frame is already at the only gap, so there is nothing further to go to.
  EXPECT_FALSE(enabled({Gaps::kNextGap}));
  EXPECT_FALSE(enabled({Gaps::kFillGap}));
  EXPECT_FALSE(enabled({Gaps::kFillAllGaps}));
  EXPECT_EQ(note(), "This gap has 29 frames; Max. Gap Size is 10.");

  // What is typed counts at once: the next click is on the button.
  TypeInto(Item(window, Gaps::kLongestGap), "29");
  // The limit is inclusive: a gap of 29 frames can be filled at a limit of 29.
  ASSERT_TRUE(enabled({Gaps::kFillGap, Gaps::kFillAllGaps}));
  GoTo(0);
  EXPECT_FALSE(enabled({Gaps::kFillGap}));
  EXPECT_EQ(note(), "Go to a gap to fill it.");
  Press(window, Gaps::kNextGap);
  // The frame is still 59, beside the gap, so it is now the missing check mark alone that disables
  // the button.
  list_.SetListItemState(0, false);
  EXPECT_FALSE(enabled({Gaps::kFillGap}));
  EXPECT_EQ(note(), "No track is shown.");
  list_.SetListItemState(1, true);
  EXPECT_EQ(note(), "The shown tracks have no gaps.");
  const auto* const gaps = Item<QComboBox>(window, Gaps::kGapList);
  QTest::qWait(100);  // the list would follow meanwhile
  EXPECT_EQ(gaps->currentText(), "M1 at frame 60 for 29 frame(s)");
  list_.SetListItemState(1, false);
  // With all tracks chosen the check marks no longer matter: the gap of M1 is filled though no
  // track is shown.
  Press(window, Gaps::kAllTracks);
  Press(window, Gaps::kFillGap);
  EXPECT_THAT(TrackAt(0).GetSegments(), IsEmpty());

  // One that begins with the take isn't listed.
  CutGaps(0, {{5, 30}});
  GoTo(0);
  list_.SetListItemState(0, true);
  ASSERT_TRUE(WorkUntil([&] { return gaps->count() == 0; }));
  Press(window, Gaps::kNextGap);
  EXPECT_EQ(CurrentFrame, 4);
}

TEST_F(TrackTools, OpenBesideTheGraphAndEachOther) {
  ShowRamp(200);
  // The windows and the graph have different parents, so their places can be compared in global
  // coordinates only.
  const auto place_of = [](const QWidget& widget) {
    return QRect(widget.mapToGlobal(QPoint()), widget.size());
  };
  std::vector<QRect> places;
  for (const QDialog* const window : {OpenGapFill(), OpenSwapFix(), OpenSmoothing()}) {
    const QRect place = place_of(*window);
    EXPECT_FALSE(place.intersects(place_of(graph_)));
    EXPECT_FALSE(place.intersects(place_of(list_)));
    EXPECT_TRUE(place_of(frame_).contains(place));
    for (const QRect& other : places) EXPECT_FALSE(place.intersects(other));
    places.push_back(place);
  }
}

// Makes 200 random steps for each seed and then undoes until nothing is left. The take and the
// model must be written byte for byte as before, so an edit that restores its samples only nearly,
// or forgets the model, shows up here.
TEST_F(TrackTools, LeaveEveryFileAsItWasOnceTwoHundredStepsAreUndone) {
  DamagedTake damaged;
  damaged.Add();
  const std::string path = folder_ / "a.pt3";
  const std::string model_path = folder_ / "box.rgb";
  const auto save = [&] {
    takes_.SaveTake(-1, path);
    document_.SaveFile(model_path, 0);
    return ContentOf(path) + ContentOf(model_path);
  };
  const std::string files = save();
  ShowTake({0, 1, 2, 3, damaged.kShortTrack});
  const auto ctrl_z = [&] { return frame_.GetCommands().Run(Command::kUndo); };

  for (const unsigned seed : {1U, 2U, 3U}) {
    SCOPED_TRACE(seed);
    // The seed fixes the sequence, and the trace names it in a failure. The standard leaves the
    // algorithm of uniform_int_distribution open, so another library may take other steps.
    std::mt19937 random{seed};
    // Both ends are included: up_to(2) gives 0, 1 or 2. An index therefore needs the size minus
    // one, as in the choice of the step below.
    const auto up_to = [&](int most) { return std::uniform_int_distribution(0, most)(random); };
    const auto frame = [&] { return up_to(damaged.kFrames - 1); };
    const auto select = [&] {
      // The band covers 1 to 13 frames and may reach beyond the end of the take.
      const int first = frame();
      DragBandOver(first, first + up_to(12));
    };
    // One of eleven is picked each time. Undo is in the list twice, so about 2 of 11 steps take
    // something back, and new edits also follow on undone ones.
    const std::function<void()> steps[] = {
        [&] {
          Item<QComboBox>(OpenGapFill(), Gaps::kInterpolation)->setCurrentIndex(up_to(2));
          Press(OpenGapFill(), Gaps::kFillAllGaps);
        },
        [&] {
          Press(OpenGapFill(), Gaps::kNextGap);
          Press(OpenGapFill(), Gaps::kFillGap);
        },
        [&] {
          Item<QComboBox>(OpenSwapFix(), Swaps::kTrack1)->setCurrentIndex(up_to(4));
          Item<QComboBox>(OpenSwapFix(), Swaps::kTrack2)->setCurrentIndex(up_to(4));
          select();
          Press(OpenSwapFix(), Swaps::kApplySwap);
        },
        [&] {
          select();
          Press(OpenLabel(), CLabelTrackDlg::kFromGraph);
          Item<QComboBox>(OpenLabel(), CLabelTrackDlg::kTarget)->setCurrentIndex(up_to(6));
          Press(OpenLabel(), CLabelTrackDlg::kLabel);
        },
        [&] {
          select();
          DeleteSelected();
        },
        [&] {
          // The selection comes first, because a drag in move mode moves samples instead of
          // selecting them.
          select();
          PressTool(Command::kMoveTracks);
          const int track = up_to(3);
          const int grip = frame();
          // The random frame may lie in a gap, where there is no sample to grip.
          if (TrackAt(track).HasTrack(grip)) {
            const QPoint from = PointOf(track, grip);
            DragAlong({from, from - QPoint(0, 10), from - QPoint(0, 25)});
          }
          // The command is a switch. Pressing it here as well leaves move mode off for the next
          // step, whether or not anything was dragged.
          PressTool(Command::kMoveTracks);
        },
        [&] {
          GoTo(frame());
          OpenDraw();
          DragAlong({{100 + up_to(200), 40}, {400 + up_to(200), 90}});
          // Closing ends drawing; otherwise the bands of the following steps would draw into the
          // track.
          OpenDraw()->close();
        },
        [&] { Smooth(OpenSmoothing(), {Answer::kYes}); },
        // As the tools of the 3D windows do.
        [&] { DocPushUndo(std::make_unique<CUndoAction>("Turning")); },
        [&] { ctrl_z(); },
        [&] { ctrl_z(); },
    };
    // Counts the steps that really changed a sample. Without the lower limit the test would also
    // pass if most steps did nothing.
    int edits = 0;
    for (int step = 0; step < 200; ++step) {
      const auto before = BitsOfTracks();
      steps[up_to(std::size(steps) - 1)]();
      edits += BitsOfTracks() != before;
    }
    EXPECT_GT(edits, 80);
    // Run returns false once nothing is left to undo, so this goes back over all that the 200
    // steps have left.
    while (ctrl_z()) {
    }
    // Asked before save() writes the take again, which could itself change the answer.
    EXPECT_FALSE(takes_.IsModified());
    EXPECT_TRUE(save() == files);
  }
}

// Frame 68,000 is beyond 65,535: kept in 16 bits it would become 68,000 - 65,536 = 2,464, and the
// edit would hit other samples.
TEST_F(TrackTools, HitTheirFramesFarIntoALongTake) {
  ShowRamp(70'000);
  TrackBits expected = BitsOfTracks()[0];
  // Only 101 of the 70,000 frames are in view, so that each is wide enough for a drag to select
  // exactly five.
  bar_.SetViewRange(67'950, 68'050, false);
  DragBandOver(68'000, 68'004);
  DeleteSelected();
  EXPECT_THAT(TrackAt(0).GetSegments(), ElementsAre(TrackGap{68'000, 5}));
  Press(OpenGapFill(), Gaps::kFillAllGaps);
  const TrackBits filled = BitsOfTracks()[0];
  // The interpolated sample differs in its bits from the one deleted, which shows that the gap was
  // filled anew.
  EXPECT_NE(filled[68'001], expected[68'001]);
  // Takes over just the five filled samples. The comparison after it then demands that all other
  // frames have kept their bits.
  std::copy_n(filled.begin() + 68'000, 5, expected.begin() + 68'000);
  EXPECT_TRUE(filled == expected);
  EXPECT_THAT(TrackAt(0).GetSegments(), IsEmpty());
}

// Swaps two tracks by hand, first for 100 frames and then for one, and lets the tool find both
// ends and repair it. Its result must equal the samples from before the swap in every bit.
TEST_F(TrackTools, FindBothEndsOfASwapAndUndoIt) {
  const auto person = MakeStagePerson();
  DocAddSkeleton(person);
  AddDancingTake("dance", person, 160, 100);
  // The marker that stays farthest from the first one on every axis.
  const auto clearance = [](int track) {
    float least = INFINITY;
    // The frames on both sides of each jump. A swap of 100 frames covers 30 to 129 and jumps at 30
    // and 130; one of a single frame jumps at 30 and 31.
    for (const int frame : {29, 30, 31, 129, 130}) {
      const auto [x, y, z] =
          TrackAt(track).GetTrack(frame)->position - TrackAt(0).GetTrack(frame)->position;
      least = std::min({least, std::abs(x), std::abs(y), std::abs(z)});
    }
    return least;
  };
  // Track 0 is the partner, so the search begins with 1. The farther apart the two are on their
  // closest axis, the clearer the jump at either end of the swap.
  int other = 1;
  for (int track = 2; track < person->GetMarkerCount(); ++track) {
    if (clearance(track) > clearance(other)) other = track;
  }
  const std::vector<TrackBits> truth = BitsOfTracks();

  for (const int length : {100, 1}) {
    SCOPED_TRACE(length);
    for (int frame = 30; frame < 30 + length; ++frame) {
      // A copy, since the next line overwrites this sample before the other track gets it.
      const C3DTrack sample = *TrackAt(0).GetTrack(frame);
      TrackAt(0).ReplaceAt(frame, *TrackAt(other).GetTrack(frame));
      TrackAt(other).ReplaceAt(frame, sample);
    }
    ShowTake({0, other});
    QDialog* const window = OpenSwapFix();
    // The window starts with the two shown tracks, the later one first.
    EXPECT_EQ(Item<QComboBox>(window, Swaps::kTrack1)->currentIndex(), other);
    EXPECT_EQ(Item<QComboBox>(window, Swaps::kTrack2)->currentIndex(), 0);
    // The search stops at the first swapped frame and at the first one after the swap, and goes to
    // the end of the take when nothing follows. For 100 frames that is 30, 130, 159 and back over
    // 130 to 30.
    for (const auto& [button, frame] : {std::pair(Swaps::kFindNext, 30),
                                        {Swaps::kFindNext, 30 + length},
                                        {Swaps::kFindNext, 159},
                                        {Swaps::kFindPrevious, 30 + length},
                                        {Swaps::kFindPrevious, 30}}) {
      Press(window, button);
      EXPECT_EQ(CurrentFrame, frame);
    }
    const auto* const note = Item<QLabel>(window, Swaps::kFindNote);
    EXPECT_NE(note->text(), "No further swap.");
    EnterInto(Item(window, Swaps::kFromFrame), "30");
    // The range includes its last frame: 129 for a swap of 100 frames, 30 for one of a single
    // frame.
    EnterInto(Item(window, Swaps::kToFrame), QString::number(29 + length));
    // Nothing jumps before frame 30, so the search runs to the start of the take and says so.
    // Applying the swap afterwards has to replace that note but keep the entered range.
    Press(window, Swaps::kFindPrevious);
    EXPECT_EQ(CurrentFrame, 0);
    EXPECT_EQ(note->text(), "No further swap.");
    Press(window, Swaps::kApplySwap);
    EXPECT_TRUE(BitsOfTracks() == truth);
    EXPECT_EQ(Item<QSpinBox>(window, Swaps::kFromFrame)->value(), 30);
    EXPECT_NE(note->text(), "No further swap.");
    // The next round needs a new window, which starts with the full range again instead of the
    // frames entered here.
    window->close();
  }
}

// The range of the open windows has three sources: the whole timeline, a selection in the graph,
// and the current frame, which one key press moves from 0 to 1.
TEST_F(TrackTools, TakeTheirRangesFromTheGraphAndTheTimeline) {
  ShowRamp(200);
  QDialog* const swaps = OpenSwapFix();
  QDialog* const smoothing = OpenSmoothing();
  const auto range = [&] {
    return FrameSpan{Item<QSpinBox>(swaps, Swaps::kFromFrame)->value(),
                     Item<QSpinBox>(swaps, Swaps::kToFrame)->value()};
  };
  EXPECT_EQ(range(), (FrameSpan{0, 200}));
  DragBandOver(20, 59);
  EXPECT_EQ(range(), (FrameSpan{20, 59}));
  Smooth(smoothing, {});
  EXPECT_THAT(user_.asked, ElementsAre(HasSubstr("shorter than 40 frames")));
  Choose(swaps, Swaps::kRangeChoice, "From Current Frame Forward");
  PressKey(&graph_, Qt::Key_Right);
  EXPECT_EQ(range(), (FrameSpan{1, 200}));

  // The longer take moves the end of the timeline from 200 to 700. SetFrameRange notices the
  // difference and passes it on to the open tools.
  AddRisingTake("longer", 700, 100);
  ShowTake({});
  EXPECT_EQ(range(), (FrameSpan{0, 700}));
}

// The first swapped frame is entered before the way to the last one is found.
TEST_F(TrackTools, KeepTheFramesOfASwapThatWereTyped) {
  ShowRamp(200);
  QDialog* const window = OpenSwapFix();
  // Typed frames have to hold against the full range as well as against a selection, which would
  // otherwise be taken over again.
  for (const bool is_selected : {false, true}) {
    SCOPED_TRACE(is_selected);
    if (is_selected) DragBandOver(20, 59);
    EnterInto(Item(window, Swaps::kFromFrame), "30");
    const int frame = CurrentFrame;
    // Moves the current frame, which the editor reports to each open tool window. The typed 30
    // must not be replaced by that.
    PressKey(&graph_, Qt::Key_Right);
    ASSERT_EQ(CurrentFrame, frame + 1);
    EXPECT_EQ(Item<QSpinBox>(window, Swaps::kFromFrame)->value(), 30);
  }
}

// First come the attempts that must change nothing, checked together by one comparison, and then
// two smoothings that must succeed.
TEST_F(TrackTools, SmoothOnlyWhatIsShownAndTakeItBack) {
  OpenTwoTakeFiles();
  list_.SetListItemState(0, true);
  // Changing to the other take and back clears the check marks. The first press therefore finds no
  // track shown and must do nothing, although its question would be agreed to.
  SetCurrentTake(DataKind::k3DTake, 1);
  SetCurrentTake(DataKind::k3DTake, 0);
  // x alternates between 0 and 1 from frame to frame, the fastest movement that samples can hold.
  // A low-pass filter has to flatten it to the mean, 0.5.
  ShapeTrack(0, [](float frame) { return CVector3{std::fmod(frame, 2.0F), 0, 0}; });
  const std::vector<TrackBits> before = BitsOfTracks();
  const std::deque<Answer> agreed = {Answer::kYes};
  QDialog* const window = OpenSmoothing();
  Smooth(window, agreed);

  list_.SetListItemState(0, true);
  // Both values are refused: the press neither asks nor smooths. A valid cutoff is entered after
  // each, or the later presses would fail for this reason and not for their own.
  for (const char* cutoff : {"0", "50"}) {
    TypeInto(Item(window, CSmoothDlg::kCutoff), cutoff);
    Smooth(window, agreed);
    EXPECT_THAT(user_.asked, IsEmpty());
    EnterInto(Item(window, CSmoothDlg::kCutoff), "6");
  }
  DragBandOver(20, 50);
  Smooth(window, {Answer::kNo});
  // A start of 90 lies behind the end of the selection, 50, so there is no range to smooth.
  EnterInto(Item(window, CSmoothDlg::kFromFrame), "90");
  Smooth(window, agreed);
  EXPECT_TRUE(BitsOfTracks() == before);

  Press(window, CSmoothDlg::kVisibleFrames);
  Smooth(window, {});
  EXPECT_THAT(user_.asked, IsEmpty());
  EXPECT_NEAR(TrackAt(0).GetTrack(100)->position.x, 0.5, 0.01);
  Press(window, kToolUndo);
  EXPECT_TRUE(BitsOfTracks() == before);

  Press(window, CSmoothDlg::kChosenFrames);
  EnterInto(Item(window, CSmoothDlg::kFromFrame), "60");
  EnterInto(Item(window, CSmoothDlg::kToFrame), "140");
  Smooth(window, {});
  const TrackBits smoothed = BitsOfTracks()[0];
  // Both ends belong to the range: frames 60 and 140 change, while 59 and 141 keep their bits.
  for (int frame = 0; frame < 200; ++frame) {
    EXPECT_EQ(smoothed[frame] != before[0][frame], frame >= 60 && frame <= 140) << frame;
  }
}

// Buttons and notes have to follow the check marks, the undo list and the selection while the
// windows stay open.
TEST_F(TrackTools, SayWhatTheyLack) {
  ShowRamp(200);
  list_.SetListItemState(0, false);
  QDialog* const smoothing = OpenSmoothing();
  const auto* const smooth = Item<QAbstractButton>(smoothing, CSmoothDlg::kSmooth);
  EXPECT_FALSE(smooth->isEnabled());
  EXPECT_EQ(Item<QLabel>(smoothing, CSmoothDlg::kTracksNote)->text(), "No track is shown.");
  list_.SetListItemState(0, true);
  EXPECT_TRUE(smooth->isEnabled());

  const std::vector<QDialog*> windows = {OpenGapFill(), OpenSwapFix(), smoothing, OpenLabel(),
                                         OpenDraw()};
  // True only if all five windows agree with the expected state, so one that lags behind is
  // noticed for either value.
  const auto can_undo = [&](bool expected) {
    return std::ranges::all_of(windows, [&](QDialog* window) {
      return Item<QAbstractButton>(window, kToolUndo)->isEnabled() == expected;
    });
  };
  EXPECT_TRUE(can_undo(false));
  OpenGapFill();  // instead of drawing
  DragBandOver(20, 30);
  DeleteSelected();
  EXPECT_TRUE(can_undo(true));
  Press(smoothing, kToolUndo);
  EXPECT_TRUE(can_undo(false));
  DocPushUndo(std::make_unique<CUndoAction>("Turning"));  // as a tool of the 3D windows does
  // This entry came from outside the track tools, and the buttons may follow it a little later.
  EXPECT_TRUE(WorkUntil([&] { return can_undo(true); }));
  // Dragged backwards, the band leaves no selection behind, so Label has nothing to work on below.
  DragBandOver(30, 20);

  QDialog* const label = OpenLabel();
  const auto role_of_note = [&] {
    return Item<QLabel>(label, CLabelTrackDlg::kSourceNote)->property("role").toString();
  };
  Press(label, CLabelTrackDlg::kFromGraph);
  EXPECT_EQ(role_of_note(), "dim");
  // The missing selection is a mere hint until Label is pressed in vain. Then the note becomes a
  // warning, and a new selection turns it back.
  Press(label, CLabelTrackDlg::kLabel);
  EXPECT_EQ(role_of_note(), "warning");
  DragBandOver(20, 30);
  EXPECT_EQ(role_of_note(), "dim");
}

// Labels one frame from the scene and then three frames from the graph.
TEST_F(TrackTools, LabelFromTheSceneAndFromTheGraph) {
  ShowRamp(200);
  QDialog* const window = OpenLabel();
  GoTo(9);
  // Goes from frame 9 to 10, and labelling from the scene works on the current frame. Both tracks
  // are looked at, the labelled one and its target.
  Press(window, CLabelTrackDlg::kNextFrame);
  Choose(window, CLabelTrackDlg::kTarget, "M3");
  Press(window, CLabelTrackDlg::kLabel);
  EXPECT_EQ(TrackAt(0).GetTrack(10)->position.y, 3);
  EXPECT_EQ(TrackAt(2).GetTrack(10)->position.z, 2);

  DragBandOver(50, 52);
  Press(window, CLabelTrackDlg::kFromGraph);
  Choose(window, CLabelTrackDlg::kTarget, "M2");
  Press(window, CLabelTrackDlg::kLabel);
  // M2 takes the ramp of M1, 0.52 at frame 52, in the selected frames only: at frame 53 it still
  // has its own 0.25.
  EXPECT_FLOAT_EQ(TrackAt(1).GetTrack(52)->position.x, 0.52F);
  EXPECT_EQ(TrackAt(1).GetTrack(53)->position.x, 0.25F);

  Press(window, CLabelTrackDlg::kExcludeInvisible);
  EXPECT_EQ(Item<QComboBox>(window, CLabelTrackDlg::kTarget)->count(), 2);
}

// Markers of different takes can have the same id, so a selection that outlived the change of the
// take would label a marker that nobody picked. Tried after another 3D take and after a recording.
TEST_F(TrackTools, LabelNoMarkerThatWasSelectedInAnotherTake) {
  document_.LoadFile(Write2DTakeFile(folder_ / "walk.pt2", "walk", 200));
  for (const char* const name : {"a.pt3", "b.pt3"}) {  // of two markers that nobody knows
    takes_.ProcessTake(true, 0, 10);
    for (int frame = 0; frame < 10; ++frame) {
      C3DMarkerSet markers;
      for (const int id : {1, 2}) {
        markers.AddMarker(std::make_shared<C3DMarker>(id, CVector3{0, static_cast<float>(id), 0}));
      }
      takes_.AddUnlabeledFrame(frame, static_cast<float>(frame) / 100, markers, 0.1F, false);
    }
    takes_.ProcessTake(false);
    takes_.SaveTake(-1, folder_ / name);
  }
  const auto pick_first = [] {  // in the scene
    // The global marker list is the editor itself, registered by its constructor. The check mark
    // and the selection in the scene are set separately, so both have to be cleared with the take.
    GetMarkerList().SetListItemState(0, true);
    GetSelectList().Add(CSelectObject::OfMarker(C3DMarker(1, {})));
  };
  QDialog* const window = OpenLabel();
  const auto* const note = Item<QLabel>(window, CLabelTrackDlg::kSourceNote);
  const std::pair<DataKind, int> former_takes[] = {{DataKind::k3DTake, 0}, {DataKind::k2DTake, 0}};
  for (const auto& [kind, take] : former_takes) {
    SetCurrentTake(kind, take);
    pick_first();
    SetCurrentTake(DataKind::k3DTake, 1);
    ASSERT_EQ(list_.topLevelItemCount(), 2);
    EXPECT_THAT(GetSelectedMarkerIds(), IsEmpty());
    // Two entries stand before the tracks in this list, so index 3 is the second track.
    Item<QComboBox>(window, CLabelTrackDlg::kTarget)->setCurrentIndex(3);
    const std::vector<TrackBits> before = BitsOfTracks();
    Press(window, CLabelTrackDlg::kLabel);
    EXPECT_TRUE(BitsOfTracks() == before);
    EXPECT_EQ(note->text(), "Select a marker in the scene.");
    // The same press works once a marker of this take is picked, so it was the cleared selection
    // that stopped it before. The undo below gives the next round the same tracks.
    pick_first();
    Press(window, CLabelTrackDlg::kLabel);
    EXPECT_FALSE(BitsOfTracks() == before);
    EXPECT_TRUE(frame_.GetCommands().Run(Command::kUndo));
  }
  // While a recording is played, its markers aren't those of the trajectories. A marker picked in
  // the scene is therefore refused, and the note points to the graph.
  SetCurrentTake(DataKind::k2DTake, 0);
  pick_first();
  Press(window, CLabelTrackDlg::kLabel);
  EXPECT_EQ(note->text(), "A recording is played. Select samples in the graph.");
}

TEST_F(TrackTools, DrawOnlyWhileATrackIsChosenAndNoOtherToolCame) {
  ShowRamp(200);
  const auto draws = [&] {
    DrawAt(0.75, 100, 120);
    // Reliable only because each call takes back its own line before it returns: the count starts
    // at zero each time.
    const bool has_drawn = DocGetUndoCount(UndoType::kAny) > 0;
    if (has_drawn) {
      EXPECT_NEAR(TrackAt(1).GetTrack(110)->position.x, 0.75, 0.02);
    }
    DocUndo();
    return has_drawn;
  };
  list_.SetListItemState(0, false);
  QDialog* const window = OpenDraw();
  EXPECT_FALSE(graph_.IsDrawing());
  // Choosing an axis is not enough to draw, as long as no track is chosen.
  Press(window, CDrawTrackDlg::kAxisY);
  Press(window, CDrawTrackDlg::kAxisX);
  EXPECT_FALSE(draws());
  Choose(window, CDrawTrackDlg::kTrack, "M2");
  EXPECT_TRUE(draws());
  // The command of another tool clears the draw axis, though the draw window stays open. Pressing
  // the draw command again applies its track and axis anew, and closing the window ends drawing
  // for good.
  OpenGapFill();
  EXPECT_FALSE(draws());
  OpenDraw();
  EXPECT_TRUE(draws());
  window->close();
  EXPECT_FALSE(draws());
}

// The track drawn into follows the check marks: it stays while it is shown, moves to a shown one
// when it is hidden, and is none when no track is left.
TEST_F(TrackTools, DrawOnlyIntoTracksThatAreShown) {
  ShowRamp(200);
  const std::vector<TrackBits> before = BitsOfTracks();
  const auto drawn_track = [&] {
    DrawAt(0.5, 100, 120);
    const std::vector<TrackBits> now = BitsOfTracks();
    DocUndo();
    // mismatch stops at the first track whose bits differ, so its distance from the start is the
    // index: 1 if only M2 changed, and -1 if none did.
    const auto changed = std::ranges::mismatch(before, now).in1;
    return changed != before.end() ? static_cast<int>(changed - before.begin()) : -1;
  };
  QDialog* const window = OpenDraw();
  EXPECT_EQ(drawn_track(), 0);
  // A second shown track doesn't take over; only hiding the first moves drawing to track 1.
  list_.SetListItemState(1, true);
  EXPECT_EQ(drawn_track(), 0);
  list_.SetListItemState(0, false);
  EXPECT_EQ(drawn_track(), 1);
  EXPECT_EQ(Item<QComboBox>(window, CDrawTrackDlg::kTrack)->currentIndex(), 1);
  list_.SetListItemState(1, false);
  EXPECT_EQ(drawn_track(), -1);
  list_.SetListItemState(2, true);
  EXPECT_EQ(drawn_track(), 2);
  // Choosing a hidden track in the window also shows it: 1 joins 2 in the list.
  Choose(window, CDrawTrackDlg::kTrack, "M2");
  EXPECT_THAT(list_.GetChecked(), ElementsAre(1, 2));
  EXPECT_EQ(drawn_track(), 1);

  // The draw window is still open and hears of both changes, but it must not take the graph back
  // from the tool opened last.
  OpenGapFill();
  list_.SetListItemState(1, false);
  list_.SetListItemState(0, true);
  EXPECT_EQ(drawn_track(), -1);
}

TEST_F(TrackTools, DrawOnlyIntoAxesThatAreShown) {
  ShowRamp(200);
  // Names the axes that a line from frame 100 to 120 has changed at frame 110, in its middle. The
  // height is worked out for x; on the other axes it only matters that the value changes.
  const auto drawn_axes = [&] {
    const CVector3 before = TrackAt(0).GetTrack(110)->position;
    DrawAt(0.5, 100, 120);
    const CVector3 now = TrackAt(0).GetTrack(110)->position;
    DocUndo();
    return std::string(now.x != before.x ? "x" : "") + (now.y != before.y ? "y" : "") +
           (now.z != before.z ? "z" : "");
  };
  // Each press is a switch: y comes on and x goes off, so y is the only axis left to draw on.
  PressTool(Command::kShowYTracks);
  PressTool(Command::kShowXTracks);
  QDialog* const window = OpenDraw();
  EXPECT_EQ(drawn_axes(), "y");
  EXPECT_TRUE(Item<QAbstractButton>(window, CDrawTrackDlg::kAxisY)->isChecked());
  // Choosing a hidden axis in the window shows it in the graph, and hiding it again sends drawing
  // back to y.
  Press(window, CDrawTrackDlg::kAxisX);
  EXPECT_TRUE(graph_.IsAxisShown(Axis::kX));
  EXPECT_EQ(drawn_axes(), "x");
  PressTool(Command::kShowXTracks);
  EXPECT_EQ(drawn_axes(), "y");

  OpenGapFill();
  PressTool(Command::kShowXTracks);
  PressTool(Command::kShowYTracks);
  EXPECT_EQ(drawn_axes(), "");
}

// Runs each kind of edit on a fresh copy of the same damaged take: edit, undo, edit again, save.
// Samples and C3D exports are compared at each stage, and at the end a script reads all saved
// files back.
TEST_F(TrackTools, MakeEditsThatAreTakenBackExactlyOrSavedAndExported) {
  DamagedTake damaged;
  damaged.Add();
  const std::string path = folder_ / "a.pt3";
  user_.files = {path};
  ASSERT_TRUE(frame_.GetDataCommands().SaveData(DataKind::k3DTake, 0, true));
  // The saving in each case overwrites a.pt3, so the damaged state is kept apart.
  std::filesystem::copy_file(path, folder_ / "damaged.pt3");
  // The second take is the one to change to, which makes the program offer to save the first.
  document_.LoadFile(Write3DTakeFile(folder_ / "b.pt3", "b", 200));
  SetCurrentTake(DataKind::k3DTake, 1);
  ShowOnlyX();

  const auto show = [&](int track) { list_.SetListItemState(track, true); };
  const auto label_into_short_track = [&](int source) {
    Press(OpenLabel(), source);
    // Two entries stand before the tracks in the target list.
    Item<QComboBox>(OpenLabel(), CLabelTrackDlg::kTarget)->setCurrentIndex(2 + damaged.kShortTrack);
    Press(OpenLabel(), CLabelTrackDlg::kLabel);
  };
  const auto fill_gap_of = [&](int track, int frame, const char* mode) {
    show(track);
    // Fill Gap works on the gap that starts right after the current frame, so a gap from 70 on
    // needs frame 69.
    GoTo(frame - 1);
    Choose(OpenGapFill(), Gaps::kInterpolation, mode);
    Press(OpenGapFill(), Gaps::kFillGap);
  };
  const struct {
    const char* name;
    std::function<void()> edit;
  } cases[] = {
      {"all gaps",
       [&] {
         Choose(OpenGapFill(), Gaps::kInterpolation, "Linear");
         Press(OpenGapFill(), Gaps::kAllTracks);
         Press(OpenGapFill(), Gaps::kFillAllGaps);
       }},
      {"cubic beside a single sample", [&] { fill_gap_of(1, 70, "Cubic"); }},
      {"angle",
       [&] {
         // The gap from 30 on includes frame 40, so it has at least 11 frames, more than the limit
         // of 10 that is set at first.
         EnterInto(Item(OpenGapFill(), Gaps::kLongestGap), "20");
         fill_gap_of(0, 30, "Angle");
         ASSERT_TRUE(TrackAt(0).HasTrack(40));
         EXPECT_LT(Distance(TrackAt(0).GetTrack(40)->position, damaged.Truth(0, 40)), 0.001);
       }},
      {"swap",
       [&] {
         show(2);
         show(3);
         EnterInto(Item(OpenSwapFix(), Swaps::kFromFrame), "20");
         EnterInto(Item(OpenSwapFix(), Swaps::kToFrame), "25");
         Press(OpenSwapFix(), Swaps::kApplySwap);
         OpenSwapFix()->close();  // a new one takes the checked tracks
       }},
      {"label from the graph",
       [&] {
         show(2);
         DragBandOver(90, 91);
         label_into_short_track(CLabelTrackDlg::kFromGraph);
       }},
      {"label from the scene",
       [&] {
         show(2);
         GoTo(60);
         label_into_short_track(CLabelTrackDlg::kFromView);
       }},
      {"move",
       [&] {
         show(2);
         DragBandOver(10, 20);
         PressTool(Command::kMoveTracks);
         const QPoint grip = PointOf(2, 15);
         DragAlong({grip, grip - QPoint(0, 10), grip - QPoint(0, 25)});
         // Switches move mode off again, or the bands of the following cases would move samples
         // instead of selecting them.
         PressTool(Command::kMoveTracks);
       }},
      {"delete",
       [&] {
         show(2);
         show(3);
         DragBandOver(10, 20);
         DeleteSelected();
       }},
      {"draw",
       [&] {
         show(0);
         OpenDraw();
         DragAlong({PointOf(0, 25), PointOf(0, 55)});
         OpenDraw()->close();
       }},
      {"smooth",
       [&] {
         show(2);
         Smooth(OpenSmoothing(), {Answer::kYes});
       }},
  };
  std::string saved_files;
  std::vector<std::string> saved_tracks;
  for (const auto& [name, edit] : cases) {
    SCOPED_TRACE(name);
    // Has to come before the take is chosen. The second take is current at this point, and
    // choosing the first then brings in the restored file.
    std::filesystem::copy_file(folder_ / "damaged.pt3", path,
                               std::filesystem::copy_options::overwrite_existing);
    SetCurrentTake(DataKind::k3DTake, 0);
    const std::vector<TrackBits> before = BitsOfTracks();
    const std::string exported = ExportToC3d();
    edit();
    const std::vector<TrackBits> after = BitsOfTracks();
    EXPECT_FALSE(after == before);
    EXPECT_FALSE(ExportToC3d() == exported);
    DocUndo();
    EXPECT_TRUE(BitsOfTracks() == before);
    EXPECT_TRUE(ExportToC3d() == exported);
    EXPECT_FALSE(takes_.IsModified());
    // The same edit on the restored samples has to give the same bits, so the undo has left
    // nothing behind that would influence it.
    edit();
    EXPECT_TRUE(BitsOfTracks() == after);

    // Taken down now, because the tracks of the other take are current after the change below.
    std::ranges::move(TextsOfTracks(), std::back_inserter(saved_tracks));
    user_.asked.clear();
    user_.answers = {Answer::kYes};
    // Changing the take asks whether to save, and the answer is yes. Each result is then kept
    // under the name of its case for the script.
    SetCurrentTake(DataKind::k3DTake, 1);
    EXPECT_THAT(user_.asked, ElementsAre("Save changes to " + path + "?"));
    std::filesystem::copy_file(path, folder_ / name);
    saved_files += " '" + folder_ / name + "'";
    EXPECT_TRUE(graph_.GetSelection().IsEmpty());
    // An undo after the change must not reach back into the take that was saved and left.
    DocUndo();
    EXPECT_FALSE(takes_.IsModified());
  }
  const std::string shown = RunScript("take_3d_format_for_tests.py", "show" + saved_files);
  // Each search starts behind the previous hit. The tracks thus have to appear in the order they
  // were saved, and no text can count for two of them.
  size_t place = 0;
  for (const std::string& track : saved_tracks) {
    place = shown.find(track, place);
    ASSERT_NE(place, std::string::npos) << track;
    place += track.size();
  }
}

// A recording brings its trajectories along by the title: "run" in 2D selects "run" in 3D, and
// edits to these work as in a 3D take of their own.
TEST_F(TrackTools, ShowAndChangeTheTrajectoriesOfTheRecordingThatIsPlayed) {
  for (const std::string title : {"walk", "run"}) {
    document_.LoadFile(Write2DTakeFile(folder_ / title + ".pt2", title, 200));
    document_.LoadFile(Write3DTakeFile(folder_ / title + ".pt3", title, 200));
  }
  const std::string project = folder_ / "a.mcp";
  ASSERT_TRUE(document_.SaveFile(project));
  SetAppMode(AppMode::kCapture);
  ASSERT_TRUE(document_.OnOpenDocument(project));
  ASSERT_TRUE(DocIs2DDataActive());
  EXPECT_EQ(list_.topLevelItemCount(), 1);

  // An edit of a model has nothing to do with takes, and outlasts their choice.
  const int prop = DocAddSkeleton(SampleRigidBody("Bat"));
  const auto marker = DocHoldSkeleton(prop)->GetMarkers().front();
  DocPushUndo(std::make_unique<CUndoAction>(std::vector{marker}));
  SetCurrentTake(DataKind::k2DTake, 1);
  EXPECT_EQ(DocGetUndoCount(UndoType::kBoneMarkers), 1);
  EXPECT_EQ(DocGet3DTakeTitle(-1), "run");
  ASSERT_EQ(list_.topLevelItemCount(), 1);
  list_.SetListItemState(0, true);
  EXPECT_EQ(GetSelectList().GetCount(), 0) << "the recording's markers are others";
  DragBandOver(40, 49);
  DeleteSelected();
  EXPECT_THAT(TrackAt(0).GetSegments(), ElementsAre(TrackGap{40, 10}));
  Press(OpenGapFill(), Gaps::kFillAllGaps);
  EXPECT_THAT(TrackAt(0).GetSegments(), IsEmpty());
  // Takes back the filling alone, so the gap made by the deletion is there again.
  EXPECT_TRUE(frame_.GetCommands().Run(Command::kUndo));
  EXPECT_THAT(TrackAt(0).GetSegments(), ElementsAre(TrackGap{40, 10}));

  // Others would push these out of the memory, and what was changed with them.
  SetCurrentTake(DataKind::k2DTake, 0);
  EXPECT_EQ(list_.topLevelItemCount(), 0);
  // The unsaved gap is still there on return, although another recording was played meanwhile.
  SetCurrentTake(DataKind::k2DTake, 1);
  EXPECT_THAT(TrackAt(0).GetSegments(), ElementsAre(TrackGap{40, 10}));
  EXPECT_EQ(list_.topLevelItemCount(), 1);
}

// Of a project with hundreds of takes, the window would stand still for as many lists.
TEST_F(TrackTools, ListTheTracksOfAProjectAsOftenWithManyTakesAsWithFew) {
  int lists = 0;
  // Declared after the counter and so destroyed before it, which ends the connection while the
  // counter that the lambda refers to still exists.
  const QObject watch;
  QObject::connect(list_.model(), &QAbstractItemModel::modelReset, &watch, [&] { ++lists; });
  const auto count_lists = [&](int takes) {
    document_.OnNewDocument();
    for (int take = 0; take < takes; ++take) {
      const std::string title = Format("%d of %d", take, takes);
      document_.LoadFile(Write2DTakeFile(folder_ / title + ".pt2", title, 200));
      document_.LoadFile(Write3DTakeFile(folder_ / title + ".pt3", title, 200));
    }
    const std::string project = folder_ / "a.mcp";
    EXPECT_TRUE(document_.SaveFile(project));
    // Lets anything still queued from loading and saving run out before the counter is reset, so
    // only the opening of the project is counted.
    QApplication::processEvents();
    lists = 0;
    EXPECT_TRUE(document_.OnOpenDocument(project));
    QApplication::processEvents();
    EXPECT_THAT(list_.GetNames(), ElementsAre("Tip"));
    return lists;
  };
  // Compared with each other and not with a fixed number: opening may fill the list more than
  // once, but not more often for 12 takes than for 2.
  EXPECT_EQ(count_lists(12), count_lists(2));
}

// A cancelled trajectorizing leaves others selected.
TEST_F(TrackTools, ListTheTracksOfTheRecordingAgainAfterOthersWereSelected) {
  for (const std::string title : {"walk", "run"}) {
    document_.LoadFile(Write2DTakeFile(folder_ / title + ".pt2", title, 200));
    document_.LoadFile(Write3DTakeFile(folder_ / title + ".pt3", title, 200));
  }
  // Stands for the program being idle, when the trajectories of the played recording are selected
  // again.
  const auto idle = [] {
    DocFollowPlayedTake();
    QApplication::processEvents();
  };
  SetCurrentTake(DataKind::k2DTake, 0);
  idle();
  // Selects the trajectories of "run" while "walk" is played. The list has to be empty until the
  // next idle moment brings the right ones back.
  takes_.SelectTake(1);
  frame_.RefreshTimeline();
  EXPECT_EQ(list_.topLevelItemCount(), 0);
  idle();
  EXPECT_EQ(list_.topLevelItemCount(), 1);
}

// The damaged take has no recording of its title, so its five tracks leave the list when "walk" is
// played. They are still in memory, and even tools set to all tracks must not touch them then.
TEST_F(TrackTools, ShowNoTrajectoriesBesideAnotherRecording) {
  DamagedTake damaged;
  damaged.Add();
  document_.LoadFile(Write2DTakeFile(folder_ / "walk.pt2", "walk", 200));
  SetCurrentTake(DataKind::k3DTake, 0);
  EXPECT_EQ(list_.topLevelItemCount(), 5);
  SetCurrentTake(DataKind::k2DTake, 0);
  EXPECT_EQ(list_.topLevelItemCount(), 0);
  const std::vector<TrackBits> before = BitsOfTracks();
  Press(OpenGapFill(), Gaps::kAllTracks);
  Press(OpenGapFill(), Gaps::kFillAllGaps);
  Press(OpenSmoothing(), CSmoothDlg::kAllTracks);
  Smooth(OpenSmoothing(), {Answer::kYes});
  EXPECT_TRUE(BitsOfTracks() == before);
  SetCurrentTake(DataKind::k3DTake, 0);
  EXPECT_EQ(list_.topLevelItemCount(), 5);
}

// An undo that would change trajectories out of sight is refused with a message. Its entry has to
// stay, so that it works once the take is current again.
TEST_F(TrackTools, AreUndoneOnlyWhereItIsSeen) {
  document_.LoadFile(Write2DTakeFile(folder_ / "walk.pt2", "walk", 200));
  ShowRamp(200);
  const std::vector<TrackBits> before = BitsOfTracks();
  DragBandOver(40, 49);
  DeleteSelected();
  const std::vector<TrackBits> edited = BitsOfTracks();
  SetCurrentTake(DataKind::k2DTake, 0);
  EXPECT_TRUE(frame_.GetCommands().Run(Command::kUndo));
  EXPECT_THAT(user_.told, ElementsAre(HasSubstr("trajectories that aren't played")));
  EXPECT_TRUE(BitsOfTracks() == edited);
  SetCurrentTake(DataKind::k3DTake, 0);
  EXPECT_TRUE(frame_.GetCommands().Run(Command::kUndo));
  EXPECT_TRUE(BitsOfTracks() == before);
}

// The selection was made over two shown tracks. Deleting goes by what is shown at that moment, so
// only the first one loses its samples.
TEST_F(TrackTools, ChangeNoTrackThatWasHiddenAfterItsSelection) {
  ShowRamp(200);
  list_.SetListItemState(1, true);
  DragBandOver(40, 49);
  list_.SetListItemState(1, false);
  DeleteSelected();
  EXPECT_THAT(TrackAt(0).GetSegments(), ElementsAre(TrackGap{40, 10}));
  EXPECT_THAT(TrackAt(1).GetSegments(), IsEmpty());
}

// Leaves a selection, a hovered sample and five open windows behind and closes the take. All of
// them then refer to tracks that no longer exist.
TEST_F(TrackTools, DoNothingOnceTheirTakeIsClosed) {
  ShowRamp(200);
  const std::vector<QDialog*> windows = {OpenGapFill(), OpenSwapFix(), OpenSmoothing(), OpenLabel(),
                                         OpenDraw()};
  DragBandOver(40, 49);
  // Puts the mouse on a sample, so that the graph has a hover to forget.
  MoveMouse(PointOf(0, 70));
  user_.answers = {Answer::kNo};
  frame_.GetDataCommands().CloseData(DataKind::k3DTake, 0, false);
  ASSERT_EQ(takes_.GetTakeCount(), 0);
  EXPECT_TRUE(graph_.GetSelection().IsEmpty());
  EXPECT_FALSE(GetMarkerList().GetHoveredTrack());
  EXPECT_EQ(Item<QComboBox>(windows[1], Swaps::kTrack1)->count(), 0);

  // Clicks each button in each window, with answers ready for possible questions. Without a take
  // none of them may show a message or leave an entry to undo.
  for (QDialog* const window : windows) {
    for (QAbstractButton* const button : window->findChildren<QAbstractButton*>()) {
      user_.answers = {Answer::kYes, Answer::kYes};
      button->click();
    }
  }
  DragBandOver(10, 30);
  DeleteSelected();
  // Makes the graph paint itself at once, with no take to paint.
  graph_.grab();
  EXPECT_THAT(user_.told, IsEmpty());
  EXPECT_EQ(DocGetUndoCount(UndoType::kAny), 0);
}

}  // namespace
