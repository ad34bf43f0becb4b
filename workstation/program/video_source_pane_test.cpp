/*
 * Drives a CAVPane through the fixture of the scene's video tests. The fixture's hooks go to one
 * pane, which is shown for the whole test, and changes of the document reach the pane's list
 * through the event loop. The tests act as a user would, by checking rows and dragging in the
 * picture, and compare the list, the document's current camera, the property grid and the pixels.
 */
#include <QGuiApplication>
#include <QListWidget>
#include <QScreen>

#include "workstation/document/testing/scene_video_for_tests.h"
#include "workstation/reference-video/windows/av_pane.h"
#include "workstation/reference-video/windows/av_wnd.h"
#include "workstation/ui/controls/property_grid.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/ui/theme.h"

namespace {

class VideoSourcePaneTest : public SceneVideoTest {
 protected:
  VideoSourcePaneTest() {
    pane_->resize(800, 600);
    pane_->show();
  }

  bool ShowSceneVideo(CAVSource& source) override { return pane_->ShowSource(source); }
  void CloseSceneVideo(CAVSource& source) override { pane_->CloseSource(source); }
  bool IsSceneVideoShown(const std::string& name) override { return pane_->IsSourceChecked(name); }
  void RefreshViews(AppMode) override { pane_->RefreshSourceList(); }
  // The refresh waits in the event queue, so the list does not change within the call that reports
  // the change. With the pane as context, a refresh still waiting when the pane goes is dropped.
  void OnChange(Change) override {
    QMetaObject::invokeMethod(
        pane_.get(), [this] { pane_->RefreshSourceList(); }, Qt::QueuedConnection);
  }

  QListWidgetItem& Item(int row) { return *pane_->findChild<QListWidget*>()->item(row); }
  // One character per row, so "-x" is a list of two with the second checked. Events are processed
  // first, or a queued refresh would be missed.
  std::string Checked() {
    QApplication::processEvents();
    std::string checked;
    for (int row = 0; row < pane_->findChild<QListWidget*>()->count(); ++row) {
      checked += Item(row).checkState() == Qt::Checked ? 'x' : '-';
    }
    return checked;
  }
  // Null while no picture is open, which the tests use as proof of closing.
  CAVWnd* Window() {
    for (QObject* const child : pane_->findChildren<QWidget*>()) {
      if (auto* const window = dynamic_cast<CAVWnd*>(child)) return window;
    }
    return nullptr;
  }

  // Created after the base fixture and destroyed before it.
  std::unique_ptr<CAVPane> pane_ = std::make_unique<CAVPane>();
};

TEST_F(VideoSourcePaneTest, ACheckOpensACameraInPlaceOfTheOneBeforeAndOneThatIsBusyStaysClosed) {
  DocAddSceneAVCamera("HD Webcam", 0);
  DocAddSceneAVCamera(kFilming, kFilmingId);
  EXPECT_EQ(Checked(), "--");
  Item(0).setCheckState(Qt::Checked);
  EXPECT_EQ(Checked(), "x-");
  Item(1).setCheckState(Qt::Checked);
  EXPECT_EQ(Checked(), "-x");
  EXPECT_EQ(DocGetCurrentSceneAVCamera()->GetID(), kFilmingId);

  Item(1).setCheckState(Qt::Unchecked);
  EXPECT_EQ(Window(), nullptr);
  EXPECT_EQ(DocGetCurrentSceneAVCamera(), nullptr)
      << "the tree and the recording follow the document";
  Item(1).setCheckState(Qt::Checked);
  EXPECT_EQ(Checked(), "-x");

  machine_.Cause("HD Webcam.busy");
  Item(0).setCheckState(Qt::Checked);
  EXPECT_EQ(Checked(), "-x");
  EXPECT_EQ(shown_, std::vector<std::string>{"An error ocurred while attempting to add device."});

  pane_->findChild<QListWidget*>()->setCurrentRow(1);
  auto* const grid = pane_->findChild<PropertyGrid*>();
  EXPECT_NE(grid->Find("Display Style"), nullptr);
  // The higher index goes first, so that the other camera's index still holds.
  DocRemoveSceneAVCamera(1);
  DocRemoveSceneAVCamera(0);
  EXPECT_EQ(Window(), nullptr);
  EXPECT_EQ(grid->Find("Display Style"), nullptr);
}

TEST_F(VideoSourcePaneTest, ADragMarksTheRegionInThePicturesOwnPixels) {
  DocAddSceneAVCamera(kFilming, kFilmingId);
  ASSERT_TRUE(DocSelectSceneAVCamera(0));
  CAVWnd* const window = Window();
  pane_->resize(400, 400);
  // The drag below counts in a window of this size, so the layout has to be done first.
  ASSERT_TRUE(WorkUntil([&] { return window->size() == QSize(400, 400); }));
  const std::shared_ptr<CAVCamera> camera = DocGetSceneAVCamera(0);
  ASSERT_EQ(camera->GetSourceSize(), std::pair(640, 480));
  ASSERT_TRUE(camera->Play());
  // 640 pixels shown across 400 make 1.6 for each of the window's, so x from 100 to 200 marks the
  // columns 160 to 319.
  DragMouse(window, {100, 146}, {200, 246});
  constexpr std::array<uint8_t, 3> kFrameOfRegion{180, 180, 180};
  EXPECT_TRUE(WorkUntil([&] {
    const std::lock_guard guard(camera->GetLock());
    const std::span<const uint8_t> picture = camera->GetFrameBuffer();
    const auto is_framed = [&](int x, int y) {
      // Rows are stored from the bottom up with three bytes a pixel: y 479 starts at byte 0.
      const size_t pixel = 3 * (640 * (479 - y) + x);
      // A buffer without a frame yet fails here, and the wait goes on.
      return pixel + 3 <= picture.size() &&
             std::ranges::equal(picture.subspan(pixel, 3), kFrameOfRegion);
    };
    return is_framed(160, 160) && is_framed(319, 200) && !is_framed(159, 200) &&
           !is_framed(240, 159);
  }));
  // Around the picture the window is as dark as between windows.
  const QImage seen = QGuiApplication::primaryScreen()->grabWindow(pane_->winId()).toImage();
  EXPECT_EQ(seen.pixelColor(200, 20), Theme::kGap);
  EXPECT_EQ(seen.pixelColor(200, 390), Theme::kGap);
}

}  // namespace
