// Tool windows that stay open while the user goes on with other tracks, frames and takes.
#include <gmock/gmock.h>

#include <QLabel>
#include <QSpinBox>
#include <climits>

#include "workstation/document/items/current_take.h"
#include "workstation/document/tracks/track_operations.h"
#include "workstation/editing/testing/track_editor_for_tests.h"

namespace {

// Offers takes in which an edit leaves its mark on every frame it covers: the samples jump by 1 m
// from frame to frame, which smoothing changes, and tracks 10 m apart make an exchange plain. Try
// measures an edit by comparing the tracks before and after.
class OpenTools : public TrackEditorTest {
 protected:
  // Three trajectories that tremble along x, 10 m apart, with a gap in each.
  void AddTremblingTake(const std::string& title, int frames) {
    AddRisingTake(title, frames, 100);
    for (int track = 0; track < 3; ++track) {
      // x goes 0, 1, 0, 1 in the first track and 10, 11, 10, 11 in the second; the gaps take
      // frames 100 to 104.
      ShapeTrack(track, [&](float frame) {
        return CVector3{10.0F * static_cast<float>(track) + std::fmod(frame, 2.0F), 1, 2};
      });
      CutGaps(track, {{100, 5}});
    }
    ASSERT_TRUE(takes_.SaveTake(-1, folder_ / title + ".pt3"));
  }

  // Which tracks an edit changes, and its first and last frame. It is taken back.
  struct Changed {
    std::string tracks = "---";
    // An empty range to begin with: the first changed frame replaces both ends, and an edit
    // without effect leaves them like this.
    std::pair<int, int> frames{INT_MAX, -1};
  };
  Changed Try(const std::function<void()>& edit) {
    const std::vector<TrackBits> before = BitsOfTracks();
    user_.answers = {Answer::kYes};
    edit();
    const std::vector<TrackBits> after = BitsOfTracks();
    Changed changed;
    for (int track = 0; track < std::ssize(before); ++track) {
      for (int frame = 0; frame < TrackAt(track).GetCount(); ++frame) {
        if (after[track][frame] == before[track][frame]) continue;
        changed.tracks[track] = 'x';
        changed.frames = {std::min(changed.frames.first, frame),
                          std::max(changed.frames.second, frame)};
      }
    }
    // An edit without effect has left nothing to undo, and DocUndo would then take back the last
    // change of the test itself.
    if (after != before) DocUndo();
    // This holds only if the edit was a single undo step.
    EXPECT_TRUE(BitsOfTracks() == before);
    return changed;
  }
};

TEST_F(OpenTools, ChangeTheTracksThatTheUserMeansNow) {
  AddTremblingTake("a", 200);
  AddTremblingTake("b", 200);
  ShowTake({0});
  ShowOnlyX();
  QDialog* const gaps = OpenTool(Command::kFillGaps, "Gap Fill");
  QDialog* const swaps = OpenTool(Command::kFixSwaps, "Swap Fix");
  QDialog* const smoothing = OpenTool(Command::kSmoothTracks, "Smoothing");
  QDialog* const label = OpenTool(Command::kLabelTracks, "Label Track");
  OpenTool(Command::kDrawTracks, "Draw Track");
  // The choice lasts until another take is read, which puts the list back to its first entry; from
  // then on labelling changes nothing.
  Choose(label, CLabelTrackDlg::kTarget, "M3");
  const int middle = graph_.height() / 2;
  const std::function<void()> edits[] = {
      [&] { Press(gaps, CFillGapDlg::kFillAllGaps); },
      [&] { Press(swaps, CFixSwapDlg::kApplySwap); },
      [&] { Press(smoothing, CSmoothDlg::kSmooth); },
      [&] { Press(label, CLabelTrackDlg::kLabel); },
      [&] { DragAlong({{200, middle}, {400, middle}}); },
  };

  // Sets all three rows, so those that are not named lose their check mark.
  const auto tick = [this](const std::vector<int>& rows) {
    return [=, this] {
      for (int row = 0; row < 3; ++row) list_.SetListItemState(row, std::ranges::count(rows, row));
    };
  };
  const FrameSelection all_of_m1 = SelectRuns({{0, {0, 200}}});
  // The cases run in turn on the state that the former have left. The five groups follow the order
  // of the edits above, with one letter per track: x-x under labelling means that M1 went into M3.
  // The pair to swap stays as chosen until another take comes, whatever is shown. Drawing stays
  // with a track for as long as that is shown: with M2 first and then M1 as well, it still changes
  // M2.
  const struct {
    const char* change;
    std::function<void()> make;
    const char* changed;  // by each of the edits
  } cases[] = {
      {"none", [] {}, "x-- --- x-- x-x x--"},
      {"one more", tick({0, 1}), "xx- --- xx- x-x x--"},
      {"a chosen pair", [&] { Choose(swaps, CFixSwapDlg::kTrack1, "M2"); }, "xx- xx- xx- x-x x--"},
      {"one less", tick({1}), "-x- xx- -x- -xx -x-"},
      {"another", tick({2}), "--x xx- --x --- --x"},
      {"two others", tick({0, 1}), "xx- xx- xx- x-x x--"},
      {"all", tick({0, 1, 2}), "xxx xx- xxx x-x x--"},
      {"another take", [] { SetCurrentTake(DataKind::k3DTake, 0); }, "--- --- --- --- ---"},
      {"one of it", tick({1}), "-x- --- -x- --- -x-"},
      {"two of it", tick({0, 1}), "xx- --- xx- --- -x-"},
      {"M1 deleted", [&] { DeleteSelection(all_of_m1); }, "-x- --- -x- --- -x-"},
      {"M1 undone", DocUndo, "xx- --- xx- --- -x-"},
      {"M1 labelled as M2", [&] { LabelSelection(all_of_m1, 1); }, "xx- --- xx- --- -x-"},
      {"new list", [&] { frame_.GetCommands().Run(Command::kRefreshTakes); },
       "--- --- --- --- ---"},
      {"two of that", tick({1, 2}), "-xx --- -xx --- -x-"},
  };
  for (const auto& [change, make, expected] : cases) {
    SCOPED_TRACE(change);
    make();
    // Lets the windows take in the change before their buttons are pressed.
    QCoreApplication::processEvents();
    std::string changed;
    // Each edit is undone at once, so the next starts from the same tracks, and "M1 undone" finds
    // the deletion as the last step.
    for (const auto& edit : edits) changed += (changed.empty() ? "" : " ") + Try(edit).tracks;
    EXPECT_EQ(changed, expected);
  }
}

TEST_F(OpenTools, ChangeTheFramesThatTheUserMeansNow) {
  AddTremblingTake("longer", 300);
  AddTremblingTake("a", 200);
  ShowTake({0, 1});
  ShowOnlyX();
  QDialog* const swaps = OpenTool(Command::kFixSwaps, "Swap Fix");
  QDialog* const smoothing = OpenTool(Command::kSmoothTracks, "Smoothing");
  // Smoothing enables its frame fields only for chosen frames, so that button is pressed before
  // anything is typed there.
  const auto enter = [&](const char* first, const char* last) {
    EnterInto(Item(swaps, CFixSwapDlg::kFromFrame), first);
    EnterInto(Item(swaps, CFixSwapDlg::kToFrame), last);
    Press(smoothing, CSmoothDlg::kChosenFrames);
    EnterInto(Item(smoothing, CSmoothDlg::kFromFrame), first);
    EnterInto(Item(smoothing, CSmoothDlg::kToFrame), last);
  };
  const auto click_beside_the_curves = [&] {
    QTest::mouseClick(&graph_, Qt::LeftButton, {}, graph_.rect().center());
  };
  // This line stays in the track, and its frames become the selection. The starting point is not
  // among them: from 40 to 96 the tools get 41 to 96.
  const auto draw = [&] {
    QDialog* const window = OpenTool(Command::kDrawTracks, "Draw Track");
    DragAlong({PointOf(0, 40), PointOf(0, 96)});
    window->close();
  };
  const auto hide_and_show = [&] {
    for (const bool shown : {false, true}) {
      for (const int row : {0, 1}) list_.SetListItemState(row, shown);
    }
  };
  // Both tools are held to the same first and last changed frame. A range gives way only to a new
  // one or to another take: losing the selection, hiding the tracks or moving the end of the
  // timeline leaves 30 to 89 as typed.
  const struct {
    const char* change;
    std::function<void()> make;
    std::pair<int, int> frames;
  } cases[] = {
      {"none", [] {}, {0, 199}},
      {"selected", [&] { DragBandOver(20, 79); }, {20, 79}},
      {"selected anew", [&] { DragBandOver(110, 169); }, {110, 169}},
      // Whoever clicks there to look on would otherwise change all frames unseen: two tracks that
      // are exchanged as a whole look the same in the graph.
      {"nothing selected any more", click_beside_the_curves, {110, 169}},
      {"hidden and shown", hide_and_show, {110, 169}},
      {"typed", [&] { enter("30", "89"); }, {30, 89}},
      {"still nothing selected", click_beside_the_curves, {30, 89}},
      {"typed over a selection",
       [&] {
         DragBandOver(110, 169);
         enter("35", "94");
       },
       {35, 94}},
      {"that not selected any more", click_beside_the_curves, {35, 94}},
      {"a line drawn", draw, {41, 96}},
      {"typed anew", [&] { enter("30", "89"); }, {30, 89}},
      {"another frame", [&] { PressKey(&graph_, Qt::Key_Right); }, {30, 89}},
      {"another end", [&] { EnterInto(Item(&bar_, 1074), "190"); }, {30, 89}},
      {"another take",
       [&] {
         // Take 0 has 300 frames, so a range left over from the former take would show. Its rows
         // and its pair have to be chosen anew.
         SetCurrentTake(DataKind::k3DTake, 0);
         for (const int row : {0, 1}) list_.SetListItemState(row, true);
         Choose(swaps, CFixSwapDlg::kTrack1, "M2");
       },
       {0, 299}},
  };
  for (const auto& [change, make, frames] : cases) {
    SCOPED_TRACE(change);
    make();
    QCoreApplication::processEvents();
    EXPECT_EQ(Try([&] { Press(swaps, CFixSwapDlg::kApplySwap); }).frames, frames);
    EXPECT_EQ(Try([&] { Press(smoothing, CSmoothDlg::kSmooth); }).frames, frames);
  }
}

// "Smooth" would change next to nothing and look as if it had done its work.
TEST_F(OpenTools, TakeOverASingleClickedFrameForSwapsOnly) {
  AddTremblingTake("a", 200);
  ShowTake({0, 1});
  ShowOnlyX();
  QDialog* const swaps = OpenTool(Command::kFixSwaps, "Swap Fix");
  QDialog* const smoothing = OpenTool(Command::kSmoothTracks, "Smoothing");
  const auto expect_after_click = [&](std::pair<int, int> smoothed) {
    QTest::mouseClick(&graph_, Qt::LeftButton, {}, PointOf(0, 60));
    EXPECT_EQ(Try([&] { Press(swaps, CFixSwapDlg::kApplySwap); }).frames, std::pair(60, 60));
    EXPECT_EQ(Try([&] { Press(smoothing, CSmoothDlg::kSmooth); }).frames, smoothed);
  };
  expect_after_click({0, 199});
  DragBandOver(110, 169);
  // The click replaces the band in the graph, but smoothing keeps the frames of the band, since it
  // takes over no span of a single frame.
  expect_after_click({110, 169});
}

TEST_F(OpenTools, GiveADragOneMeaning) {
  ShowRamp(200);
  OpenTool(Command::kFillGaps, "Gap Fill");
  const auto press = [this](Command command) { return [=, this] { PressTool(command); }; };
  const auto is_move_pressed = [this] {
    return editor_->GetCommands().GetState(Command::kMoveTracks).checked == true;
  };
  // Closing Draw Track brings back the moving that was on before it, while pressing Gap Fill ends
  // the drawing and leaves a drag to select.
  const struct {
    const char* change;
    std::function<void()> make;
    const char* meaning;
  } cases[] = {
      {"none", [] {}, "selects"},
      {"Draw Track", press(Command::kDrawTracks), "draws"},
      {"Gap Fill, which is open", press(Command::kFillGaps), "selects"},
      {"Move", press(Command::kMoveTracks), "moves"},
      {"Draw Track, which is open", press(Command::kDrawTracks), "draws"},
      {"Move again", press(Command::kMoveTracks), "moves"},
      {"Draw Track again", press(Command::kDrawTracks), "draws"},
      {"Draw Track closed", [&] { OpenTool(Command::kDrawTracks, "Draw Track")->close(); },
       "moves"},
      {"Move released", press(Command::kMoveTracks), "selects"},
  };
  for (const auto& [change, make, meaning] : cases) {
    SCOPED_TRACE(change);
    make();
    const QPoint grip = PointOf(0, 60);
    QTest::mouseClick(&graph_, Qt::LeftButton, {}, grip);
    // The same drag tells the three meanings apart: moving changes frame 60 alone, drawing changes
    // later frames, and selecting changes none but extends the selection past 60.
    const Changed changed = Try([&] { DragAlong({grip, PointOf(0, 100) - QPoint(0, 30)}); });
    const int last_selected = graph_.GetSelectionSpan().value_or(FrameSpan{}).last;
    std::string done;
    if (changed.frames == std::pair(60, 60)) done += "moves";
    if (changed.frames.second > 60) done += "draws";
    if (done.empty() && last_selected > 60) done = "selects";
    EXPECT_EQ(done, meaning);
    EXPECT_EQ(last_selected > 60, done != "moves") << "what was drawn is selected, too";
    EXPECT_EQ(graph_.cursor().shape() == Qt::CrossCursor, done == "draws");
    EXPECT_EQ(is_move_pressed(), done == "moves");
  }
}

TEST_F(OpenTools, FindSwapsWithinTheTimeline) {
  AddTremblingTake("a", 200);
  ShowTake({0, 1});
  ShowOnlyX();
  QDialog* const window = OpenTool(Command::kFixSwaps, "Swap Fix");
  // Exchanging frames 50 to 149 leaves two jumps to be found, at 50 and at 150.
  FixSwap(0, 1, {50, 149});
  const auto* const note = Item<QLabel>(window, CFixSwapDlg::kFindNote);
  const struct {
    const char* start;
    const char* end;
    int from;
    int button;
    int found;  // the only one
  } cases[] = {
      {"0", "120", 0, CFixSwapDlg::kFindNext, 50},
      {"0", "150", 60, CFixSwapDlg::kFindNext, 150},
      {"80", "200", 199, CFixSwapDlg::kFindPrevious, 150},
      {"50", "200", 140, CFixSwapDlg::kFindPrevious, 50},
  };
  for (const auto& [start, end, from, button, found] : cases) {
    SCOPED_TRACE(found);
    EnterInto(Item(&bar_, 1073), start);
    EnterInto(Item(&bar_, 1074), end);
    bar_.GetSlider().SetPosition(from, false);
    // The selection covers neither jump: it must not narrow the search, and its start has to stay
    // in the field after a find.
    DragBandOver(110, 115);
    Press(window, button);
    EXPECT_EQ(CurrentFrame, found);
    EXPECT_EQ(Item<QSpinBox>(window, CFixSwapDlg::kFromFrame)->value(), 110);
    Press(window, button);
    // With nothing left to find, the search ends at the border of the timeline. From 80 to 200 the
    // jump at 50 lies outside, so the second press backwards arrives at 80.
    EXPECT_EQ(CurrentFrame, button == CFixSwapDlg::kFindNext ? std::min(RangeEnd.load(), 199)
                                                             : RangeStart.load());
    EXPECT_EQ(note->text(), "No further swap.");
  }
}

}  // namespace
