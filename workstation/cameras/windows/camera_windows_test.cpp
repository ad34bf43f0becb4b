#include <QAbstractButton>
#include <QApplication>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>

#include "workstation/base/archive.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/cameras/windows/camera_page.h"
#include "workstation/cameras/windows/camera_window.h"
#include "workstation/cameras/windows/capture_bar.h"
#include "workstation/cameras/windows/select_camera_dialog.h"
#include "workstation/data/takes-2d/object_filter.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/ui/theme.h"

namespace {

class CameraWindows : public CaptureTest {
 protected:
  using Page = CLMCamParamPageDlg;

  CameraWindows() {
    SetAppMode(AppMode::kCapture);
    StartStopAllCameras(true);
    page_.Open();
    page_.UpdatePage(true);
  }

  void Click(int id) { page_.Item<QAbstractButton>(id)->click(); }

  CLumoraCam& first_ = AddActiveCamera(1);
  CLumoraCam& second_ = AddActiveCamera(2);
  Page page_;
};

TEST_F(CameraWindows, ThePageSetsAllCamerasOrOnlyTheChosenOne) {
  EnterInto(page_.Item(Page::kThresholdNumber), "99");
  EnterInto(page_.Item(Page::kExposureNumber), "40");
  Click(Page::kLEDsContinuous);
  const CameraSettings expected = first_.GetSettings();
  EXPECT_EQ(std::tuple(expected.threshold, expected.exposure, expected.leds_strobed),
            std::tuple(99, 40, false));

  PressKey(page_.Item(Page::kCameraChoice), Qt::Key_End);
  EnterInto(page_.Item(Page::kIntensityNumber), "3");
  for (const int id : {Page::kLEDsOff, Page::kPrecisionGreyscale, Page::kNumericLEDs}) Click(id);
  const CameraSettings& got = second_.GetSettings();
  EXPECT_EQ(std::tuple(got.threshold, got.intensity, got.leds_on, got.video_type),
            std::tuple(99, 3, false, 4));
  EXPECT_NE(first_.ShowsNumber(), second_.ShowsNumber());
  EXPECT_EQ(first_.GetSettings().intensity, expected.intensity);
  EXPECT_TRUE(first_.GetSettings().leds_on);
}

TEST_F(CameraWindows, TheFilterFollowsThePageAndItsLimitsNeverCross) {
  for (const int id : {Page::kSizeSwitch, Page::kRoundnessSwitch}) {
    if (!page_.Item<QAbstractButton>(id)->isChecked()) Click(id);
  }
  EnterInto(page_.Item(Page::kLeastSize), "700");
  EnterInto(page_.Item(Page::kRoundness), "35");
  const ObjectFilterSettings filter = GetObjectFilterSettings();
  EXPECT_EQ(std::tuple(filter.minimum_area, filter.maximum_area, filter.minimum_roundness),
            std::tuple(700, 700, 0.35F));
  page_.UpdatePage(true);
}

TEST_F(CameraWindows, TheFrameRateIsFixedDuringATake) {
  CCameraControlDlg bar;
  bar.Open();
  bar.RefreshButtons(true);
  const int rate = first_.GetFrameRate();
  QWidget* const field = page_.Item(Page::kFrameRateNumber);

  bar.Item<QPushButton>(CaptureBar::kRecordButton)->click();
  ASSERT_TRUE(TakeRecording);
  EnterInto(field, "50");
  EXPECT_EQ(first_.GetFrameRate(), rate);
  EXPECT_TRUE(WorkUntil([&] { return !field->isEnabled(); }));

  DeliverFrame([](size_t) { return std::vector<MarkerDevice::Point>{{100, 50}}; });
  bar.Item<QPushButton>(CaptureBar::kRecordButton)->click();
  EXPECT_TRUE(WorkUntil([&] { return field->isEnabled(); }));
  EnterInto(field, "50");
  EXPECT_EQ(first_.GetFrameRate(), 50);
}

TEST_F(CameraWindows, OfWhatIsSetForTheImageOnlyTheFrameRateLasts) {
  EnterInto(page_.Item(Page::kThresholdNumber), "99");
  SetCameraImageMode(0, true);
  EnterInto(page_.Item(Page::kThresholdNumber), "20");
  EnterInto(page_.Item(Page::kFrameRateNumber), "50");
  std::vector<uint8_t> bytes;
  CArchive out(&bytes);
  page_.GetValues().Serialize(out);
  out.Close();

  const auto first_has = [&] {
    return std::pair(first_.GetSettings().threshold, first_.GetFrameRate());
  };
  SetCameraImageMode(0, false);
  EXPECT_EQ(first_has(), std::pair(99, 50));

  first_.SetThreshold(1);
  first_.SetFrameRate(100);
  CArchive in(std::span<const uint8_t>(bytes), {});
  page_.GetValues().Serialize(in);
  EXPECT_EQ(first_has(), std::pair(99, 50));
}

TEST_F(CameraWindows, ADraggedRectangleIsBlockedInTheImagesPixelsAndAClickIsNot) {
  CCameraWnd window(DocGetCamera(1), 1, 1, nullptr);
  window.resize(window.GetImageSize() * 2);
  DragMouse(&window, {40, 40}, {41, 41});
  DragMouse(&window, {200, 100}, {40, 20});
  EXPECT_TRUE(first_.blocking_rectangles.empty());
  ASSERT_EQ(second_.blocking_rectangles.size(), 1U);
  const BlockingRectangle& r = second_.blocking_rectangles.front();
  EXPECT_EQ(std::tuple(r.left, r.top, r.right, r.bottom), std::tuple(20, 10, 99, 49));

  Click(Page::kRemoveBlocking);
  EXPECT_TRUE(second_.blocking_rectangles.empty());
}

// Each imager of a bar is a camera, with two more bits in its serial number.
TEST_F(CameraWindows, TheImagersOfABarAreListedUnderTheNumberThatStandsOnIt) {
  const auto imager = [](int bar, uint32_t bit) { return static_cast<int32_t>(bar | bit); };
  AddDevice(imager(77, 1U << 31));
  const std::vector<int32_t> expected{1, imager(88, 0), imager(88, 1U << 31), imager(88, 1U << 30)};
  CSelectCameraDlg dialog(&expected);
  dialog.Open();
  const auto* const list = dialog.Item<QTreeWidget>(CSelectCameraDlg::kList);
  ASSERT_EQ(list->topLevelItemCount(), 3);
  EXPECT_EQ(list->findItems("77", Qt::MatchExactly, 2).size(), 1);
  const auto* const note = dialog.Item<QLabel>(CSelectCameraDlg::kNote);
  EXPECT_TRUE(note->text().endsWith("Expected but not connected: 88."))
      << note->text().toStdString();
}

TEST_F(CameraWindows, NobodyIsToldToCheckTheCablesBeforeCamerasHadTimeToAnswer) {
  for (CLumoraCam* const camera : {&first_, &second_}) camera->GetDevice()->IncomingDisconnect();
  CSelectCameraDlg dialog;
  dialog.Open();
  const auto* const note = dialog.Item<QLabel>(CSelectCameraDlg::kNote);
  EXPECT_EQ(note->text(), "Looking for cameras…");
  EXPECT_TRUE(WorkUntil([&] { return note->text().startsWith("No cameras were found."); }));
}

TEST_F(CameraWindows, ACameraThatGoesDuringATakeIsShownAndTheTakeGoesOn) {
  CCameraControlDlg bar;
  bar.Open();
  bar.SetRecording(true);
  const auto* const warning = bar.Item<QLabel>(CCameraControlDlg::kDisconnectedLabel);
  EXPECT_TRUE(warning->text().isEmpty());

  second_.GetDevice()->IncomingDisconnect();
  EXPECT_TRUE(Eventually([&] {
    QApplication::processEvents();
    return warning->text() == "1 camera disconnected";
  }));
  EXPECT_TRUE(TakeRecording);
  for (const int slot : {0, 1}) {
    CCameraWnd window(DocGetCamera(slot), slot, slot, nullptr);
    window.resize(window.GetImageSize());
    window.Refresh();
    EXPECT_EQ(window.grab().toImage().pixelColor(1, 1) == Theme::kBad, slot == 1);
  }
}

}  // namespace
