/*
 * Drives the graph of trajectories with simulated mouse, keys and commands and checks the outcome
 * in the selection, the samples, the undo history, the scale and the painted pixels. Where
 * ShowRamp fills the take, x of the first track grows by 0.01 m per frame, so frame 65 stands at
 * 0.65. PointOf gives the mouse position of a sample, and TopOf finds a curve again in a picture
 * of the widget. Steps within a test build on each other, so their order matters.
 */
#include <gmock/gmock.h>

#include <QMenu>
#include <QScrollBar>
#include <QToolButton>

#include "workstation/editing/testing/track_editor_for_tests.h"

namespace {

class TrackGraph : public TrackEditorTest {
 protected:
  // A track that is missing from the selection counts as one without runs; at() alone would throw
  // for it.
  FrameSelection::Runs SelectedRuns(int track) const {
    const auto& all = graph_.GetSelection().GetAll();
    return all.contains(track) ? all.at(track) : FrameSelection::Runs();
  }
  // The highest pixel near a frame that has much of a colour, -1 for none.
  int TopOf(int frame, const std::function<bool(QColor)>& is_colour) {
    const QImage image = graph_.grab().toImage();
    const int x = static_cast<int>(graph_.GetScale().XOfFrame(frame));
    for (int y = 0; y < image.height(); ++y) {
      // Looks at three columns, because the position is cut to a whole pixel and the curve may
      // have been painted beside it.
      for (const int column : {x - 1, x, x + 1}) {
        if (is_colour(image.pixelColor(column, y))) return y;
      }
    }
    return -1;
  }
  static bool IsRed(QColor colour) { return colour.red() > colour.green() + 40; }
  static bool IsCyan(QColor colour) { return colour.green() > colour.red() + 80; }
};

TEST_F(TrackGraph, SelectsByBandAndClickAroundGaps) {
  ShowRamp(200);
  CutGaps(0, {{44, 2}});
  editor_->ShowTracks(0);
  DragBandOver(0, 49);
  // A run is a first frame and a length: 0 to 43 are 44 samples, the gap takes 44 and 45, and 46
  // to 49 are 4 more.
  EXPECT_THAT(SelectedRuns(0), testing::ElementsAre(TrackGap{0, 44}, TrackGap{46, 4}));
  EXPECT_GE(TopOf(20, IsCyan), 0);
  EXPECT_EQ(TopOf(100, IsCyan), -1);

  QTest::mouseClick(&graph_, Qt::LeftButton, Qt::ShiftModifier, PointOf(0, 100));
  EXPECT_EQ(SelectedRuns(0).back(), (TrackGap{100, 1}));
  QTest::mouseClick(&graph_, Qt::LeftButton, {}, PointOf(0, 120));
  EXPECT_THAT(SelectedRuns(0), testing::ElementsAre(TrackGap{120, 1}));
  PressKey(&graph_, Qt::Key_Delete);  // No
  EXPECT_TRUE(TrackAt(0).HasTrack(120));
}

TEST_F(TrackGraph, StandsAboveTheSliderAndShowsASpikeButNoGap) {
  ShowRamp(30'000);
  // One sample among 30,000 shares its pixel column with many others, so the spike is lost if the
  // painting skips samples.
  TrackAt(0).ReplaceAt(9'000, C3DTrack(90, CVector3{290, 1, 2}));
  CutGaps(0, {{20'000, 500}});
  editor_->ShowTracks(0);
  EXPECT_NEAR(TopOf(9'000, IsRed), graph_.GetScale().YOfValue(Axis::kX, 290), 2);
  EXPECT_EQ(TopOf(20'250, IsRed), -1);

  CCustomSliderCtrl& slider = bar_.GetSlider();
  for (const int frame : {0, 12'345, 30'000}) {
    EXPECT_NEAR(graph_.mapToGlobal(QPointF(graph_.GetScale().XOfFrame(frame), 0)).x(),
                slider.mapToGlobal(QPointF(slider.XOfFrame(frame), 0)).x(), 1e-6);
  }
  // Neighbouring spans pin where the step changes: 30 frames still get a line every 5, 31 one
  // every 10.
  for (const auto& [span, step] : {std::pair(30, 5), {31, 10}, {502, 50}, {503, 100}}) {
    EXPECT_EQ(CGraphWnd::GridStep(span), step);
  }
}

TEST_F(TrackGraph, NamesTheHoveredSampleForTheScene) {
  ShowRamp(200);
  MoveMouse(PointOf(0, 70));
  ASSERT_TRUE(graph_.GetHover());
  EXPECT_EQ(graph_.GetHover()->text, "M1\nFrame=70\nx=0.700m y=1.000m z=2.000m");
  EXPECT_EQ(GetMarkerList().GetHoveredTrack()->name, "M1");
  MoveMouse(PointOf(0, 70) + QPoint(0, 9));
  EXPECT_FALSE(GetMarkerList().GetHoveredTrack());

  PressKey(&graph_, Qt::Key_Down);
  ASSERT_TRUE(Timeline::Get().IsPlaying());
  MoveMouse(PointOf(0, 70));
  EXPECT_FALSE(graph_.GetHover());
}

TEST_F(TrackGraph, MovesAllSelectedSamplesAsOneStep) {
  ShowRamp(200);
  list_.SetListItemState(1, true);
  const std::vector<TrackBits> before = BitsOfTracks();
  DragBandOver(60, 69);
  PressTool(Command::kMoveTracks);
  const QPoint grip = PointOf(0, 65);
  DragAlong({grip, grip + QPoint(3, 0)});
  // A sideways drag changes no value and must leave no undo step behind.
  EXPECT_EQ(DocGetUndoCount(UndoType::kAny), 0);

  // The move is measured from where the button went down, not added up: by way of 10 the end is 30
  // pixels, not 40.
  DragAlong({grip, grip - QPoint(0, 10), grip - QPoint(0, 30)});
  // The ramp runs from 0 to 1.99 over 200 frames and fills the height, so a pixel is worth 1.99 /
  // height metres.
  const double rise = 30 * 1.99 / graph_.height();
  EXPECT_NEAR(TrackAt(0).GetTrack(60)->position.x, 0.60 + rise, 1e-5);
  EXPECT_NEAR(TrackAt(1).GetTrack(69)->position.x, 0.25 + rise, 1e-5);
  EXPECT_EQ(TrackAt(1).GetTrack(70)->position.x, 0.25F);
  EXPECT_NEAR(TopOf(65, IsCyan), PointOf(0, 65).y(), 3);
  DocUndo();
  EXPECT_TRUE(BitsOfTracks() == before);
  EXPECT_NEAR(TopOf(65, IsCyan), grip.y(), 3);
}

// Fine corrections are a matter of a few pixels.
TEST_F(TrackGraph, MovesSamplesWithEveryPixelOfTheMouse) {
  ShowRamp(200);
  QTest::mouseClick(&graph_, Qt::LeftButton, {}, PointOf(0, 65));
  PressTool(Command::kMoveTracks);
  const QPoint grip = PointOf(0, 65);
  QTest::mousePress(&graph_, Qt::LeftButton, {}, grip);
  for (int pixels = 1; pixels <= 12; ++pixels) {
    MoveMouse(grip - QPoint(0, pixels), Qt::LeftButton);
    EXPECT_NEAR(TrackAt(0).GetTrack(65)->position.x, 0.65 + pixels * 1.99 / graph_.height(), 1e-5);
  }
  QTest::mouseRelease(&graph_, Qt::LeftButton, {}, grip - QPoint(0, 12));
  // One undo takes back all twelve moves, as they belong to one press of the button.
  DocUndo();
  EXPECT_FLOAT_EQ(TrackAt(0).GetTrack(65)->position.x, 0.65F);
}

TEST_F(TrackGraph, ShowsTheAxesOnTheirButtonsInTheColoursOfTheCurves) {
  for (const auto& [command, axis] : {std::pair(Command::kShowXTracks, Axis::kX),
                                      {Command::kShowYTracks, Axis::kY},
                                      {Command::kShowZTracks, Axis::kZ}}) {
    QToolButton* button = nullptr;
    for (QToolButton* const each : bar_.findChildren<QToolButton*>()) {
      if (each->defaultAction() == editor_->GetCommands().GetAction(command)) button = each;
    }
    ASSERT_NE(button, nullptr);
    const QColor colour = button->grab().toImage().pixelColor(button->width() / 2, 2);
    EXPECT_NEAR(colour.hue(), CGraphWnd::ColourOf(axis).hue(), 3);
  }
}

TEST_F(TrackGraph, ZoomsAndPansTheSlidersView) {
  ShowRamp(2000);
  const GraphScale& scale = graph_.GetScale();
  // Checks after each drag that the slider and the graph still begin at the same frame.
  const auto drag = [&](Qt::MouseButton button, QPointF by) {
    const QPointF middle(std::ceil(scale.XOfFrame((scale.frames.first + scale.frames.last) / 2)),
                         99);
    DragMouse(&graph_, middle, middle + by, button);
    EXPECT_EQ(bar_.GetSlider().GetViewRange().start, scale.frames.first);
    return scale.frames;
  };
  bar_.SetViewRange(500, 600, false);
  // The 100 frames take 500 pixels, 5 to a frame, so 250 pixels to the left pan by 50 frames.
  EXPECT_EQ(drag(Qt::RightButton, {-250, 0}), (FrameSpan{550, 650}));
  EXPECT_EQ(drag(Qt::RightButton, {9000, 0}), (FrameSpan{0, 100}));
  // Dragging 450 of 500 pixels would leave a tenth of the view, 10 frames, and is refused; 250
  // halves it about its middle, from 0..100 to 25..75.
  EXPECT_EQ(drag(Qt::MiddleButton, {450, 0}), (FrameSpan{0, 100}));  // too few
  EXPECT_EQ(drag(Qt::MiddleButton, {250, -125}), (FrameSpan{25, 75}));
  EXPECT_NEAR(scale.values[Axis::kX].Span(), 19.99 / 2, 1e-4);

  PressTool(Command::kZoomTimeline);
  EXPECT_EQ(editor_->GetCommands().GetState(Command::kPanTimeline).checked, false);
  // With the zoom tool the right button zooms instead of panning: a full width to the left doubles
  // 50 frames to 100.
  EXPECT_EQ(drag(Qt::RightButton, {-500, 0}), (FrameSpan{0, 100}));
  PressTool(Command::kZoomTimeline);
  // Pressed again, the tool is off, and the same drag neither pans nor zooms.
  EXPECT_EQ(drag(Qt::RightButton, {-500, 0}), (FrameSpan{0, 100}));

  Item<QScrollBar>(&graph_, 1501)->triggerAction(QScrollBar::SliderToMinimum);
  EXPECT_NEAR(scale.ValueAtY(Axis::kX, graph_.height() / 2.0), 19.99, 1e-3);
}

TEST_F(TrackGraph, KeepsCheckMarksLinesFlagsAndTheScenesSelectionInStep) {
  ShowRamp(200);
  // Reads the state in several places and expects them to agree before it returns the rows as
  // text, such as x-- for the first alone. Marker ids start at 1, rows at 0.
  const auto shown = [&] {
    std::string rows;
    for (int row = 0; row < 3; ++row) {
      EXPECT_EQ(graph_.IsLineShown(row), list_.IsChecked(row));
      EXPECT_EQ(takes_.IsSelected(row), list_.IsChecked(row));
      EXPECT_EQ(IsMarkerSelected(row + 1), list_.IsChecked(row));
      rows += list_.IsChecked(row) ? 'x' : '-';
    }
    EXPECT_EQ(GetSelectList().GetCount(), std::ranges::count(rows, 'x'));
    return rows;
  };
  for (const int row : {0, 1, 0, 2}) list_.setCurrentItem(list_.topLevelItem(row));
  EXPECT_EQ(shown(), "x--");
  // Each entry acts on what the one before has left, with row 2 as the current one: 33152 turns
  // xxx into xx-.
  for (const auto& [id, rows] : {std::pair(33151, "--x"),
                                 {33153, "xxx"},
                                 {33152, "xx-"},
                                 {33158, "xx-"},
                                 {33156, "---"},
                                 {33155, "xxx"},
                                 {33157, "---"}}) {
    list_.MakeMenu()->findChild<QAction*>(QString::number(id))->trigger();
    EXPECT_EQ(shown(), rows) << id;
  }
  list_.SetListItemState(-1, true);
  GetMarkerList().ClearListItemStates();
  EXPECT_EQ(shown(), "---");
  list_.SetListItemState(1, true);
  frame_.GetCommands().Run(Command::kRefreshTakes);
  EXPECT_EQ(shown(), "---");
  EXPECT_EQ(graph_.GetScale().frames, (FrameSpan{0, 200}));

  // The selector adds what it has picked by itself, if it wants it.
  GetMarkerList().SetListItemState(2, true);
  EXPECT_TRUE(graph_.IsLineShown(2));
  EXPECT_EQ(GetSelectList().GetCount(), 0);
}

TEST_F(TrackGraph, OpensAndClosesWithTheHeightOfAFloatingBar) {
  CModeDlg& mode_bar = frame_.GetModeBar();
  mode_bar.setFloating(true);
  mode_bar.ShowEditor(false);
  for (const bool is_high : {true, false}) {
    mode_bar.resize(mode_bar.width(), is_high ? 400 : 1);
    // The new height takes effect through the event loop, so the state cannot be read right after
    // the resize.
    EXPECT_TRUE(WorkUntil([&] { return bar_.IsEditorShown() == is_high; }));
    EXPECT_EQ(mode_bar.IsEditorShown(), is_high);
  }
}

}  // namespace
