/*
 * Exercises the scroll bar, the slider that contains one and the tick steps, with simulated mouse
 * and wheel events and direct calls. The CustomSlider fixture makes the ruler 1000 pixels long,
 * 1020 less two margins of 10, so that pixels convert to round frame numbers, and records the view
 * last reported. One test applies random changes and checks after each that range, view, position
 * and bar still agree.
 */
#include "workstation/ui/controls/custom_slider.h"

#include <gmock/gmock.h>

#include <QWheelEvent>
#include <random>

#include "workstation/ui/controls/custom_scroll_bar.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

void TurnWheelOver(QWidget* widget, int delta) {
  QWheelEvent event({}, {}, {}, {0, delta}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
  QApplication::sendEvent(widget, &event);
}

TEST(CustomScrollBar, StepsByTenthsOfAPageAndSaysWhoMovedIt) {
  CCustomScrollBar bar(Qt::Horizontal);
  bar.resize(400, 10);
  bar.show();
  std::vector<bool> by_user;
  bar.position_changed = [&](bool user) { by_user.push_back(user); };
  DragMouse(&bar, {200, 5}, {300, 5});
  EXPECT_EQ(bar.GetPos(), 0.5) << "the page is everything";

  by_user.clear();
  bar.SetPage(0.2);
  // Less than a notch does and reports nothing. Two notches make 0.5 - 0.2 * 2 / 10 = 0.46, and
  // the click beside the thumb adds three tenths of a page, 0.06.
  TurnWheelOver(&bar, 119);
  TurnWheelOver(&bar, 240);
  EXPECT_NEAR(bar.GetPos(), 0.46, 1e-9);
  DragMouse(&bar, {390, 5}, {390, 5});
  EXPECT_NEAR(bar.GetPos(), 0.52, 1e-9);
  bar.SetPos(7, false);
  EXPECT_EQ(bar.GetPos(), 1);
  EXPECT_THAT(by_user, testing::ElementsAre(true, true, false));
  // The thumb takes a fifth of the 400 pixels and has about 320 to travel, so 160 back from the
  // end is half.
  DragMouse(&bar, {360, 5}, {200, 5});
  EXPECT_NEAR(bar.GetPos(), 0.5, 0.01);
}

class CustomSlider : public testing::Test {
 protected:
  using Frames = CCustomSliderCtrl::Frames;

  CustomSlider() {
    slider_.resize(1020, slider_.height());
    slider_.view_moved = [this](Frames view) { told_view_ = view; };
  }
  // The slider's constructor makes the bar before any other child, and the cast relies on that.
  CCustomScrollBar& Bar() { return *static_cast<CCustomScrollBar*>(slider_.children().front()); }

  CCustomSliderCtrl slider_;
  Frames told_view_{0, 100};
};

TEST_F(CustomSlider, GoesWhereThePointerIs) {
  EXPECT_EQ(slider_.FrameAtX(10 + 305), 30);
  EXPECT_EQ(slider_.FrameAtX(10 + 306), 31);

  slider_.SetRange(0, 500'000);
  DragMouse(&slider_, {510, 5}, {510, 5});
  EXPECT_EQ(slider_.GetPos(), 250'000);
  // 6 pixels from the marker at 510 is within its reach of 7, so the press keeps 250'000, where a
  // jump would make it 253'000.
  QMouseEvent on_marker(QEvent::MouseButtonPress, QPointF(516, 5), QPointF(), Qt::LeftButton,
                        Qt::LeftButton, Qt::NoModifier);
  QApplication::sendEvent(&slider_, &on_marker);
  TurnWheelOver(&slider_, 240);
  EXPECT_EQ(slider_.GetPos(), 249'998);
  DragMouse(&slider_, {510, 5}, {5000, 5});
  EXPECT_EQ(slider_.GetPos(), 500'000);

  // The two margins leave no ruler, so FrameAtX answers the old position.
  slider_.resize(20, slider_.height());
  DragMouse(&slider_, {0, 5}, {5, 5});
  EXPECT_EQ(slider_.GetPos(), 500'000);
}

TEST_F(CustomSlider, ShowsNoNumberOnItsMarkerButThatOfItsFrame) {
  slider_.SetRange(0, 1000);
  slider_.SetView(0, 1000);
  const auto is_marker_numbered = [this](int frame) {
    slider_.SetPos(frame, true);
    // One frame is one pixel here. The patch lies inside the marker, below the ticks and the
    // marker's line, so only a number can make it differ from a plain fill.
    const QImage picture = slider_.grab({10 + frame - 4, 15, 9, 8}).toImage();
    QImage plain(picture.size(), picture.format());
    plain.fill(picture.pixelColor(0, picture.height() - 1));
    return picture != plain;
  };
  EXPECT_TRUE(is_marker_numbered(500));
  // At these frames the number 500 would still overlap the marker, so it has to be left out.
  EXPECT_FALSE(is_marker_numbered(499));
  EXPECT_FALSE(is_marker_numbered(501));
}

TEST_F(CustomSlider, WrapsOrStopsAtTheEndOfRangeOrView) {
  slider_.SetRange(50, 400);
  slider_.SetPos(398, true);
  // Only 2 of the 5 frames are left, which still counts as a step; the next call finds none.
  EXPECT_TRUE(slider_.StepForward(false, false, 5));
  EXPECT_FALSE(slider_.StepForward(false, false, 5));
  EXPECT_EQ(slider_.GetPos(), 400);
  EXPECT_TRUE(slider_.StepForward(true, false, 5));
  EXPECT_FALSE(slider_.StepBackward(false, false, 1));
  EXPECT_EQ(slider_.GetPos(), 50);

  slider_.SetView(100, 200);
  // With follow, the margin of 5 would push the view on to 105.
  slider_.SetPos(200, false);
  EXPECT_FALSE(slider_.StepForward(false, true, 1));
  EXPECT_TRUE(slider_.StepForward(true, true, 1));
  EXPECT_EQ(slider_.GetPos(), 100);
  EXPECT_TRUE(slider_.StepBackward(true, true, 1));
  EXPECT_EQ(slider_.GetPos(), 200);
  EXPECT_EQ(slider_.GetViewRange(), (Frames{100, 200}));

  // 201 is past 200 - 5, so the view now ends at 201 + 5.
  slider_.StepForward(false, false, 1);
  EXPECT_EQ(slider_.GetViewRange(), (Frames{106, 206})) << "it follows, a twentieth ahead";
}

TEST_F(CustomSlider, RefusesWhatIsTooShortAndPansItsView) {
  // This range and the next would span 9 frames, one too few.
  EXPECT_FALSE(slider_.SetRange(5, 14));
  EXPECT_FALSE(slider_.SetMin(91));
  slider_.SetRange(100, 1100);
  // 19 frames are too few, and strict refuses 50, which lies before the range. Without strict, the
  // reversed pair is sorted and cut at 100.
  slider_.SetViewChecked(300, 319, false);
  slider_.SetViewChecked(50, 300, true);
  EXPECT_EQ(slider_.GetViewRange(), (Frames{100, 1100}));
  slider_.SetViewChecked(300, 50, false);
  EXPECT_EQ(slider_.GetViewRange(), (Frames{100, 300}));

  // 800 of the 1000 frames are hidden; half of that is 400 from the start at 100.
  Bar().SetPos(0.5, true);
  EXPECT_EQ(slider_.GetViewRange(), (Frames{500, 700}));
  EXPECT_TRUE(slider_.SetPosition(900, true));
  EXPECT_EQ(slider_.GetViewRange(), (Frames{800, 1000}));
  slider_.SetMax(850);
  EXPECT_EQ(slider_.GetViewRange(), (Frames{650, 850}));
  EXPECT_EQ(slider_.GetPos(), 850);
}

TEST_F(CustomSlider, KeepsItsViewInsideTheRangeAndTellsEveryMove) {
  // The fixed seed repeats the same numbers in each run. Many of the changes are refused, and
  // those must keep the rules too.
  std::mt19937 random(1);
  const auto any = [&] { return static_cast<int>(random() % 600); };
  const std::function<void()> changes[] = {
      [&] { slider_.SetRange(any(), any()); },
      [&] { slider_.SetMin(any()); },
      [&] { slider_.SetMax(any()); },
      [&] { slider_.SetView(any(), any()); },
      [&] { slider_.SetPosition(any(), any() % 2 == 0); },
      [&] { slider_.RememberViewWidth(); },
      [&] { slider_.CentreOnRememberedView(any()); },
      [&] { Bar().Step(any() % 21 - 10); },
  };
  for (int round = 0; round < 5000; ++round) {
    changes[random() % std::size(changes)]();
    const Frames range = slider_.GetRange();
    const Frames view = slider_.GetViewRange();
    ASSERT_TRUE(range.start <= view.start && view.Span() >= 10 && view.end <= range.end) << round;
    ASSERT_TRUE(range.start <= slider_.GetPos() && slider_.GetPos() <= range.end) << round;
    ASSERT_EQ(told_view_, view) << round;
    const int hidden = range.Span() - view.Span();
    // OnBarMoved cuts hidden * position to a whole frame, which loses less than 1, and the + 1
    // adds at most 1 more, hence 2.
    ASSERT_NEAR(Bar().GetPos() * (hidden + 1), view.start - range.start, 2) << round;
    ASSERT_DOUBLE_EQ(Bar().GetPage() * range.Span(), view.Span()) << round;
  }
}

TEST(CustomSliderTicks, GrowWithTheView) {
  // Most of these lie at a limit of 100 * step + 2: 102 still gets 1, 103 gets 2. Past 50'000'002
  // the largest step serves for everything.
  const std::pair<int, int> cases[] = {{0, 1},
                                       {102, 1},
                                       {103, 2},
                                       {503, 10},
                                       {2002, 20},
                                       {500'002, 5000},
                                       {50'000'002, 500'000},
                                       {50'000'003, 1'000'000}};
  for (const auto& [span, step] : cases) EXPECT_EQ(CCustomSliderCtrl::TickStep(span), step) << span;
}

}  // namespace
