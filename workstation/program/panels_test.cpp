/*
 * Measures, in a real main window of 1280 by 800, how much room the panels and the track editor's
 * graph get while the mode bar is docked at different sides. The fixture starts the application,
 * moves the bar through its combo box and lets the event loop run after each change, since a size
 * read earlier could still be the old one. Both tests compare a size taken beforehand with the one
 * after the bar has left or its editor has closed.
 */
#include <QComboBox>

#include "workstation/doors/doc.h"
#include "workstation/editing/tracks/track_editor.h"
#include "workstation/program/window_parts.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

class PanelsTest : public testing::Test {
 protected:
  PanelsTest() {
    application_.InitInstance(parts_, {});
    frame_ = GetMainFrame();
    frame_->setGeometry(0, 0, 1280, 800);
    Settle();
  }
  ~PanelsTest() override {
    // One test switches to edit mode; the mode is put back before the application ends, so the
    // next test doesn't start in it.
    SetAppMode(AppMode::kCapture);
    application_.ExitInstance();
  }

  // Until the panels have come to rest.
  static void Settle() {
    QTimer::singleShot(500, [] { QCoreApplication::exit(); });
    QCoreApplication::exec();
  }
  void DockAt(const char* side) {
    frame_->GetModeBar().findChild<QComboBox*>("1669")->setCurrentText(side);
    Settle();
  }
  int WidthOf(const char* panel) { return frame_->findChild<QWidget*>(panel)->width(); }
  int GraphHeight() {
    return static_cast<CEditorDlg&>(*frame_->GetTimeline().GetEditor()).GetGraph().height();
  }

  // Declared first, so it exists before application_ and is destroyed after it.
  ScriptedPrompt prompt_;
  CMoCapApp application_;
  WindowParts parts_ = MakeWindowParts();
  CMainFrame* frame_;
};

TEST_F(PanelsTest, GetTheirWidthsBackWhenTheModeBarLeavesTheirSide) {
  for (const auto& [side, panel] : {std::pair("Left", "Assets"), {"Right", "Settings"}}) {
    const int width = WidthOf(panel);
    DockAt(side);
    EXPECT_GT(WidthOf(panel), width);
    EXPECT_GT(parts_.scene_pane->width(), 200);
    frame_->GetModeBar().setFloating(true);
    Settle();
    EXPECT_EQ(WidthOf(panel), width) << "while it floats";
    frame_->GetModeBar().setFloating(false);
    Settle();
    EXPECT_GT(WidthOf(panel), width);
    DockAt("Bottom");
    EXPECT_EQ(WidthOf(panel), width);
  }
}

TEST_F(PanelsTest, TheTrackEditorsGraphHasRoomWhereverTheModeBarIs) {
  SetAppMode(AppMode::kEdit);
  for (const char* const side : {"Left", "Top", "Right", "Bottom"}) {
    DockAt(side);
    const int height = frame_->GetModeBar().height();
    frame_->GetModeBar().ShowEditor(true);
    Settle();
    EXPECT_GT(GraphHeight(), 100) << side;
    const QWidget& markers = *frame_->GetTimeline().GetEditor()->GetMarkerList();
    // The two widths are equal only if nothing cuts off the marker list at its sides.
    EXPECT_EQ(markers.visibleRegion().boundingRect().width(), markers.width()) << side;
    frame_->GetModeBar().ShowEditor(false);
    Settle();
    EXPECT_NEAR(frame_->GetModeBar().height(), height, 2) << side;
  }
}

}  // namespace
