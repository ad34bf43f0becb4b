/*
 * Checks the splitter's geometry, dragging and resizing on a real window of 800 x 600 with both
 * bars 4 wide. Expected numbers follow from half a bar, 2, on either side of the split.
 */
#include "workstation/ui/split_ctrl.h"

#include <gtest/gtest.h>

#include "workstation/ui/testing/user_for_tests.h"

namespace {

class SplitterTest : public testing::Test {
 protected:
  SplitterTest() {
    splitter_.resize(800, 600);
    window_.show();
  }

  QWidget window_;
  const std::array<QWidget*, 4> panes_ = {new QWidget, new QWidget, new QWidget, new QWidget};
  // Declared after window_ and panes_: it needs both when it is built, and it is destroyed before
  // the window, which would otherwise delete it as a child.
  CSplitCtrl splitter_{CSplitCtrl::Type::kBothBars, 4, panes_, &window_};
};

TEST_F(SplitterTest, GivesTheFirstPaneAllRoomUntilItIsSplit) {
  // The split is limited to 800 - 2 = 798, and the pane ends another 2 before that, at 796.
  EXPECT_EQ(panes_[0]->geometry(), QRect(0, 0, 796, 596));
  EXPECT_FALSE(panes_[1]->isVisible() || panes_[2]->isVisible() || panes_[3]->isVisible());

  splitter_.SetFrames(1, Qt::yellow, Qt::blue);
  splitter_.SetSplit({800, 300});
  splitter_.SetActivePane(2);
  // Below the bar the slot starts at 302; the frame of 1 moves the pane to 303 and leaves 600 -
  // 303 - 1 = 296 of height.
  EXPECT_EQ(panes_[2]->geometry(), QRect(1, 303, 794, 296));
  EXPECT_TRUE(panes_[2]->isVisible());
  EXPECT_FALSE(panes_[3]->isVisible());
  const QImage picture = splitter_.grab().toImage();
  EXPECT_EQ(picture.pixelColor(0, 100), Qt::blue);
  EXPECT_EQ(picture.pixelColor(0, 400), Qt::yellow);
}

TEST_F(SplitterTest, DragsOneBarOrBothAndStopsAtTheEdge) {
  const struct {
    QPoint from, to, split;
  } drags[] = {
      {{400, 50}, {100, 500}, {100, 300}},  {{50, 300}, {700, 200}, {400, 200}},
      {{400, 300}, {150, 250}, {150, 250}}, {{400, 300}, {-50, 9000}, {2, 598}},
      {{100, 100}, {200, 200}, {400, 300}},
  };
  for (const auto& drag : drags) {
    splitter_.SetSplit({400, 300});
    DragMouse(&splitter_, drag.from, drag.to);
    EXPECT_EQ(splitter_.GetSplit(), drag.split);
  }
}

TEST_F(SplitterTest, KeepsTheSplitByItsModeWhenResizedInSmallSteps) {
  using enum CSplitCtrl::ResizeMode;
  const struct {
    CSplitCtrl::ResizeMode mode;
    int before, after;
  } cases[] = {{kProportion, 200, 250},
               {kDistanceFromStart, 200, 200},
               {kDistanceFromEnd, 200, 400},
               {kDistanceFromEnd, 0, 2},
               {kDistanceFromStart, 800, 998}};
  for (const auto& each : cases) {
    splitter_.resize(800, 600);
    splitter_.SetResizeModes(each.mode, kProportion);
    splitter_.SetSplit({each.before, 300});
    // If each step began from the rounded result of the last, the proportional case would fall
    // short of 250.
    for (int width = 801; width <= 1000; ++width) splitter_.resize(width, 600);
    EXPECT_EQ(splitter_.GetSplit(), QPoint(each.after, 300)) << each.before;
  }
}

TEST_F(SplitterTest, LeavesADetachedPaneAloneUntilItIsBack) {
  // Without a parent the pane is a window, which the splitter must not resize.
  panes_[1]->setParent(nullptr);
  panes_[1]->resize(123, 45);
  splitter_.SetSplit({400, 300});
  EXPECT_EQ(panes_[1]->size(), QSize(123, 45));

  panes_[1]->setParent(&splitter_);
  // The same position again is enough to place the returned pane and to show it, since setParent
  // leaves it hidden.
  splitter_.SetSplit(splitter_.GetSplit());
  EXPECT_EQ(panes_[1]->geometry(), QRect(402, 0, 398, 298));
  EXPECT_TRUE(panes_[1]->isVisible());
}

}  // namespace
