/*
 * Plays a user at the camera page, the capture bar, the select dialog and the camera windows, with
 * simulated cameras behind them. The fixture puts cameras 1 and 2 in use, starts them and opens
 * the page; a test then clicks and types, and reads the outcome from the cameras' settings, from
 * the devices or from the widgets. Much of the outcome arrives with later events, so checks are
 * wrapped in WorkUntil or Eventually where a plain comparison could come too early. Projects are
 * imitated by Save and Open, which send the page's values through an archive and back. Mode,
 * recording and synchronisation are shared by the whole program, so the order of the steps within
 * a test matters.
 */
#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTreeWidget>
#include <array>
#include <thread>

#include "camera-library/devices/testing/fake_devices.h"
#include "workstation/base/archive.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/testing/capture_for_tests.h"
#include "workstation/cameras/windows/camera_page.h"
#include "workstation/cameras/windows/camera_window.h"
#include "workstation/cameras/windows/capture_bar.h"
#include "workstation/cameras/windows/select_camera_dialog.h"
#include "workstation/cameras/windows/video_pane.h"
#include "workstation/data/takes-2d/object_filter.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/ui/theme.h"

namespace {

using testing::Contains;

class CameraWindows : public CaptureTest {
 protected:
  using Page = CLMCamParamPageDlg;

  // The member initialisers below have run by now, so both cameras are in use before they are
  // started and before the page lists them.
  CameraWindows() {
    SetAppMode(AppMode::kCapture);
    StartStopAllCameras(true);
    page_.Open();
    page_.UpdatePage(true);
  }

  // Overrides the fixture's hook, so that a test can pretend, by setting the flag, that somebody
  // is in the middle of something.
  bool IsHeldUp() const override { return is_held_up_; }

  void Click(int id) { page_.Item<QAbstractButton>(id)->click(); }
  // The same Serialize call writes here and reads in Open; what the archive is built from decides
  // the direction.
  std::vector<uint8_t> Save() {
    std::vector<uint8_t> bytes;
    CArchive archive(&bytes);
    page_.GetValues().Serialize(archive);
    // The archive holds a pointer to the vector and is destroyed after the return value is made,
    // so it has to be finished before that.
    archive.Close();
    return bytes;
  }
  void Open(const std::vector<uint8_t>& bytes) {
    CArchive archive(std::span<const uint8_t>(bytes), {});
    page_.GetValues().Serialize(archive);
  }

  bool is_held_up_ = false;
  // The order of the members counts: the cameras come before the page, and the page is destroyed
  // while both references are still valid.
  CLumoraCam& first_ = AddActiveCamera(1);
  CLumoraCam& second_ = AddActiveCamera(2);
  Page page_;
};

TEST_F(CameraWindows, ThePageSetsAllCamerasOrOnlyTheChosenOne) {
  EnterInto(page_.Item(Page::kThresholdNumber), "99");
  EnterInto(page_.Item(Page::kExposureNumber), "40");
  Click(Page::kLEDsContinuous);
  // A copy, not a reference: it is compared with the first camera again after the second one has
  // been changed.
  const CameraSettings expected = first_.GetSettings();
  EXPECT_EQ(std::tuple(expected.threshold, expected.exposure, expected.leds_strobed),
            std::tuple(99, 40, false));

  // The list begins with the entry for all cameras, followed by one for each camera, so End picks
  // the second camera.
  PressKey(page_.Item(Page::kCameraChoice), Qt::Key_End);
  EnterInto(page_.Item(Page::kIntensityNumber), "3");
  for (const int id : {Page::kLEDsOff, Page::kPrecisionGreyscale, Page::kNumericLEDs}) Click(id);
  const CameraSettings& got = second_.GetSettings();
  // The threshold of 99 is left from the entry for all cameras; the other three values were set
  // for this camera alone.
  EXPECT_EQ(std::tuple(got.threshold, got.intensity, got.leds_on, got.video_type),
            std::tuple(99, 3, false, 4));
  // Numeric LEDs is a toggle, and it was clicked for one of two cameras that agreed until then.
  EXPECT_NE(first_.ShowsNumber(), second_.ShowsNumber());
  EXPECT_EQ(first_.GetSettings().intensity, expected.intensity);
  EXPECT_TRUE(first_.GetSettings().leds_on);

  // Slot 0 is the first camera while the page stands on the second one, so the 700 that is
  // announced must not replace the 40 in the field.
  SetCameraExposure(0, 700, 100);
  page_.ShowExposure(700, 10, 4800);  // as the main window then tells every page
  EXPECT_EQ(page_.Item<QSpinBox>(Page::kExposureNumber)->value(), 40) << "of its camera";
}

// Goes through the page's number fields one by one. The 7 is typed but not entered when the
// refresh comes, and a refresh that simply wrote the camera's value would wipe it out.
TEST_F(CameraWindows, ANumberThatIsBeingTypedOutlastsARefreshOfThePage) {
  for (auto* const field : page_.GetWindow()->findChildren<QSpinBox*>()) {
    if (!field->isEnabled()) continue;
    TypeInto(field, "7");
    page_.UpdatePage(false);
    // Compares the beginning only, so that whatever the field shows behind the digits does not
    // matter.
    EXPECT_TRUE(field->text().startsWith("7")) << field->objectName().toStdString();
    // Enters the number, so that the next field starts without a half-typed one elsewhere on the
    // page.
    PressKey(field, Qt::Key_Return);
  }
  page_.UpdatePage(true);
}

TEST_F(CameraWindows, TheFilterFollowsThePageAndItsLimitsNeverCross) {
  for (const int id : {Page::kSizeSwitch, Page::kRoundnessSwitch}) {
    // A click toggles, so a switch that is already on must not get one.
    if (!page_.Item<QAbstractButton>(id)->isChecked()) Click(id);
  }
  EnterInto(page_.Item(Page::kLeastSize), "700");
  EnterInto(page_.Item(Page::kRoundness), "35");
  const ObjectFilterSettings filter = GetObjectFilterSettings();
  // The least size of 700 has pushed the greatest size up to 700 as well, instead of leaving a
  // range that nothing fits. Roundness is typed in percent and kept as a fraction, so 35 becomes
  // 0.35.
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
  ASSERT_TRUE(Recording::Get().IsRunning());
  // The field may still be enabled at this moment, as the page locks it with a later refresh. The
  // rate therefore has to hold even when an entry gets through.
  EnterInto(field, "50");
  EXPECT_EQ(first_.GetFrameRate(), rate);
  EXPECT_TRUE(WorkUntil([&] { return !field->isEnabled(); }));

  DeliverFrame([](size_t) { return std::vector<MarkerDevice::Point>{{100, 50}}; });
  bar.Item<QPushButton>(CaptureBar::kRecordButton)->click();
  EXPECT_TRUE(WorkUntil([&] { return field->isEnabled(); }));
  // The same entry that was refused during the take now counts, which shows that the lock was
  // lifted and not just the look of the field.
  EnterInto(field, "50");
  EXPECT_EQ(first_.GetFrameRate(), 50);
}

// Sends the four events that Qt delivers for a double click. By default a button treats the
// double-click event as another press, so the last release would count as a second click and undo
// the first one.
TEST_F(CameraWindows, ADoubleClickBeginsOrEndsATakeOnce) {
  CCameraControlDlg bar;
  bar.Open()->show();
  bar.RefreshButtons(true);
  auto* const button = bar.Item<QPushButton>(CaptureBar::kRecordButton);
  // The first double click has to leave a take running and the second one has to leave none.
  for (const bool records : {true, false}) {
    for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease,
                                    QEvent::MouseButtonDblClick, QEvent::MouseButtonRelease}) {
      const QPointF middle = button->rect().center();
      const bool is_down = type != QEvent::MouseButtonRelease;
      // The last button argument tells what is held down after the event, which is nothing once
      // the button is released.
      QMouseEvent event(type, middle, button->mapToGlobal(middle), Qt::LeftButton,
                        is_down ? Qt::LeftButton : Qt::NoButton, Qt::NoModifier);
      QApplication::sendEvent(button, &event);
    }
    EXPECT_EQ(Recording::Get().IsRunning(), records);
  }
}

TEST_F(CameraWindows, TheBarSaysWhyNoTakeCanBeginWhileTheCamerasAreStopped) {
  CCameraControlDlg bar;
  bar.Open();
  bar.RefreshButtons(true);
  const auto* const button = bar.Item<QPushButton>(CaptureBar::kRecordButton);
  EXPECT_EQ(button->toolTip(), "");
  StartStopAllCameras(false);
  // The bar takes over the new state when it is loaded, and this call loads it.
  bar.RefreshButtons(true);
  EXPECT_FALSE(button->isEnabled());
  EXPECT_EQ(button->toolTip(), "Takes can be recorded once the cameras run");
}

TEST_F(CameraWindows, TheBarSaysThatATakeIsBeingSavedAndDropsWhatIsPressedMeanwhile) {
  // Keeps the work of preparing and saving a take pending until finish_work is called, so that the
  // states in between can be looked at.
  is_disk_slow_ = true;
  const auto finish_work = [&] {
    // One piece of work may bring up another, so this goes on until FinishWork reports that
    // nothing was left.
    while (FinishWork()) {
    }
  };
  CCameraControlDlg bar;
  bar.Open()->show();
  bar.RefreshButtons(true);
  auto* const button = bar.Item<QPushButton>(CaptureBar::kRecordButton);
  const auto* const time = bar.Item<QLabel>(CCameraControlDlg::kTimeLabel);
  button->click();
  finish_work();
  EXPECT_TRUE(WorkUntil([&] { return time->text().contains("Recording 0:00"); }));
  EXPECT_EQ(bar.Item<QLineEdit>(CCameraControlDlg::kTitleField)->text(), "Take_t01");
  DeliverFrame([](size_t) { return std::vector<MarkerDevice::Point>{{100, 50}}; });

  // The bar gives the focus back only to a button that had it, so it has to be there before the
  // take ends.
  button->setFocus();
  button->click();
  EXPECT_TRUE(time->text().contains("Saving…")) << time->text().toStdString();
  // A disabled widget that has the focus would hand it to the next one in Qt, and a space meant
  // for the button would land there. The bar clears the focus first.
  EXPECT_EQ(bar.GetWindow()->window()->focusWidget(), nullptr) << "who would get the next key";
  EXPECT_NE(button->text(), "End Take");
  EXPECT_FALSE(button->isEnabled());
  // This click meets a disabled button and must not be kept for later; the single take file
  // counted at the end shows that it was dropped.
  button->click();
  finish_work();
  EXPECT_TRUE(WorkUntil([&] { return button->isEnabled(); }));
  // Nobody else took the focus in the meantime, so the bar has returned it together with the
  // enabled button.
  EXPECT_EQ(bar.GetWindow()->window()->focusWidget(), button);
  EXPECT_EQ(time->text(), "");
  EXPECT_EQ(bar.Item<QLineEdit>(CCameraControlDlg::kTitleField)->text(), "Take_t02");
  EXPECT_FALSE(Recording::Get().IsRunning());
  EXPECT_EQ(CountTakeFiles(), 1);
}

TEST_F(CameraWindows, ATakeThatEndsByItselfGetsTheTitleThatIsBeingTyped) {
  CCameraControlDlg bar;
  bar.Open()->show();
  bar.RefreshButtons(true);
  bar.SetRecordingLength(1);
  bar.Item<QPushButton>(CaptureBar::kRecordButton)->click();
  DeliverFrame([](size_t) { return std::vector<MarkerDevice::Point>{{100, 50}}; });
  // Typed without Return, so the title exists only in the field when the take runs out.
  TypeInto(bar.Item(CCameraControlDlg::kTitleField), "Jump");
  // The take is one second long and the wait lasts 1.2 seconds, so its end falls due while the
  // user counts as busy, and it has to be put off.
  is_held_up_ = true;
  const auto later = std::chrono::steady_clock::now() + std::chrono::milliseconds(1200);
  // The result does not matter; the call just lets timers and events run until the time is up.
  WorkUntil([later] { return std::chrono::steady_clock::now() > later; });
  EXPECT_TRUE(Recording::Get().IsRunning()) << "in the middle of what somebody does";
  is_held_up_ = false;
  EXPECT_TRUE(WorkUntil([] { return !Recording::Get().IsRunning(); }));
  // The next title counts on from the one that was typed, so Jump must have been stored before the
  // take was closed.
  EXPECT_EQ(GetNextTakeTitle(), "Jump01");
}

TEST_F(CameraWindows, OfWhatIsSetForTheImageOnlyTheFrameRateLasts) {
  auto* const threshold = page_.Item<QSpinBox>(Page::kThresholdNumber);
  EnterInto(threshold, "99");
  // From here on the threshold belongs to the image: the 20 entered next goes when the mode ends,
  // whereas the frame rate of 50 stays.
  SetCameraImageMode(0, true);
  EnterInto(threshold, "20");
  EXPECT_EQ(threshold->text(), "20");
  EnterInto(page_.Item(Page::kFrameRateNumber), "50");
  // Saved while the image is still shown, so the project has to hold the 99 that waits behind the
  // 20.
  const std::vector<uint8_t> bytes = Save();
  const auto first_has = [&] {
    return std::pair(first_.GetSettings().threshold, first_.GetFrameRate());
  };
  SetCameraImageMode(0, false);
  EXPECT_EQ(first_has(), std::pair(99, 50));
  page_.Item<QComboBox>(Page::kCameraChoice)->setCurrentIndex(1);
  EXPECT_TRUE(WorkUntil([&] { return threshold->text() == "99"; }));

  // Both values are moved away from the saved ones, as otherwise opening the project could do
  // nothing and still pass.
  first_.SetThreshold(1);
  first_.SetFrameRate(100);
  Open(bytes);
  EXPECT_EQ(first_has(), std::pair(99, 50));
}

TEST_F(CameraWindows, CamerasThatDifferAreSeenAndBroughtIntoLine) {
  second_.SetThreshold(240);
  second_.SetLEDMode(false, true);
  second_.SetVideoType(0);
  // Taken from the first camera's state, so that the two differ whichever way it starts.
  second_.ShowNumber(!first_.ShowsNumber());
  page_.UpdatePage(false);
  const auto* const threshold = page_.Item<QSpinBox>(Page::kThresholdNumber);
  const auto* const numbers = page_.Item<QCheckBox>(Page::kNumericLEDs);
  EXPECT_EQ(threshold->text(), "mixed");
  // The intensity was left alone, so the cameras agree on it and the number is shown, not the word
  // for a difference.
  EXPECT_EQ(page_.Item<QSpinBox>(Page::kIntensityNumber)->text(), "15");
  for (const int id : {Page::kLEDsStrobed, Page::kLEDsOff, Page::kHardwareObjects}) {
    EXPECT_FALSE(page_.Item<QAbstractButton>(id)->isChecked()) << id;
  }
  EXPECT_EQ(numbers->checkState(), Qt::PartiallyChecked);
  // Neither storing the page nor pressing Return in an untouched field may write a value, or the
  // second camera would lose its 240 just because somebody looked at the page.
  page_.Store();
  PressKey(page_.Item(Page::kThresholdNumber), Qt::Key_Return);
  EXPECT_EQ(second_.GetSettings().threshold, 240) << "nothing was entered";

  // They are the first camera's own values.
  EnterInto(page_.Item(Page::kThresholdNumber), "150");
  for (const int id : {Page::kLEDsStrobed, Page::kHardwareObjects, Page::kNumericLEDs}) Click(id);
  // Asks the device and not the settings, and goes on asking, because a value may reach the device
  // some time after it was entered.
  EXPECT_TRUE(Eventually([device = second_.GetDevice()] {
    return std::tuple(device->Threshold(), device->Intensity(), device->VideoType()) ==
           std::tuple(150, 15, eVideoMode::kObject);
  }));
  EXPECT_TRUE(first_.ShowsNumber() && second_.ShowsNumber());
  EXPECT_EQ(threshold->text(), "150");
  EXPECT_EQ(numbers->checkState(), Qt::Checked);
}

TEST_F(CameraWindows, EveryControlReachesTheCamerasItNamesAndComesBackWithTheProject) {
  using Told = std::array<int, 4>;
  // Reads what the devices were told, which shows that a value went all the way and not just into
  // the settings of the camera.
  const auto told = [](const CLumoraCam& camera) {
    const auto device = camera.GetDevice();
    return Told{device->Threshold(), device->Exposure(), device->Intensity(),
                static_cast<int>(device->VideoType())};
  };
  const auto expect = [&](const Told& first, const Told& second, const std::string& when) {
    // The result is ignored on purpose: the comparisons that follow fail with the actual numbers
    // and name the camera, which a bare false would not.
    Eventually([&] { return told(first_) == first && told(second_) == second; });
    EXPECT_EQ(told(first_), first) << when;
    EXPECT_EQ(told(second_), second) << when;
  };
  const Told changed{77, 900, 7, static_cast<int>(eVideoMode::kPrecision)};
  const Told usual{150, first_.GetSettings().exposure, 15, static_cast<int>(eVideoMode::kObject)};
  const std::vector<uint8_t> before = Save();
  // In the stopped rounds the values are entered while no camera runs, and they are expected at
  // the devices once the cameras have been started again.
  for (const bool live : {true, false}) {
    for (const int place : {0, 2}) {  // in the list of cameras: all, the second one
      const std::string when = (live ? "live, " : "stopped, ") + std::to_string(place);
      StartStopAllCameras(live);
      page_.Item<QComboBox>(Page::kCameraChoice)->setCurrentIndex(place);
      EnterInto(page_.Item(Page::kThresholdNumber), "77");
      EnterInto(page_.Item(Page::kExposureNumber), "900");
      EnterInto(page_.Item(Page::kIntensityNumber), "7");
      Click(Page::kPrecisionGreyscale);
      EXPECT_EQ(page_.Item<QSpinBox>(Page::kThresholdNumber)->text(), "77") << when;
      StartStopAllCameras(true);
      // What the first camera should have: the new values if all cameras were chosen, its old ones
      // if the second was chosen alone.
      const Told others = place == 0 ? changed : usual;
      expect(others, changed, when);

      const std::vector<uint8_t> after = Save();
      // The other project has to undo everything first; otherwise opening the changed one would
      // prove nothing.
      Open(before);
      expect(usual, usual, when + ", another project");
      Open(after);
      expect(others, changed, when + ", opened again");
      page_.UpdatePage(false);
      // In the rounds for the second camera, its own 77 would be shown if the page still stood on
      // it. The word mixed tells that the page is back at all cameras after a project was opened.
      EXPECT_EQ(page_.Item<QSpinBox>(Page::kThresholdNumber)->text(), place == 0 ? "77" : "mixed");
      // Puts the usual values back, from which the next round starts.
      Open(before);
      page_.UpdatePage(false);
    }
  }
}

TEST_F(CameraWindows, ACameraThatWasAwaySlowsNobodyDownWhenItIsBack) {
  const std::vector<uint8_t> project = Save();
  // With -1 the cameras are all taken out of use. The references of the fixture go on pointing at
  // the same two, which are activated again by serial number.
  DocRemoveActiveCameraAt(-1);
  DocActivateCamera(1);
  Open(project);
  // Changed while camera 2 is away, so the project still holds the older rate for it. When it
  // returns it has to take the 200 of the running camera instead of imposing its own.
  ApplyFrameRate(200, true);
  page_.UpdatePage(false);
  DocActivateCamera(2);
  page_.UpdatePage(false);
  EXPECT_EQ(first_.GetFrameRate(), 200);
  EXPECT_EQ(second_.GetFrameRate(), 200);
}

TEST_F(CameraWindows, TheSharedFrameRateIsKnownWhileTheCameraOfThePageIsAway) {
  AddActiveCamera(3);
  const std::vector<uint8_t> project = Save();
  const auto use = [&](const std::vector<int>& serials) {
    DocRemoveActiveCameraAt(-1);
    for (const int serial : serials) DocActivateCamera(serial);
    page_.UpdatePage(false);
  };
  use({1, 3});
  Open(project);
  // Cameras 1 and 3 are in use, so entry 2 of the list is camera 3, which the next step takes
  // away.
  page_.Item<QComboBox>(Page::kCameraChoice)->setCurrentIndex(2);
  use({1});
  ApplyFrameRate(60, true);
  const auto* const rate = page_.Item<QSpinBox>(Page::kFrameRateNumber);
  // The rate is shared by the cameras, so the page can show 60 although the one it stands on is
  // missing; with nothing to set it on, the field is locked.
  EXPECT_TRUE(WorkUntil([&] { return rate->value() == 60; }));
  EXPECT_FALSE(rate->isEnabled());
  use({1, 2});  // for which the project holds another one
  EXPECT_EQ(first_.GetFrameRate(), 60);
  EXPECT_EQ(second_.GetFrameRate(), 60);
}

TEST_F(CameraWindows, OnlyTheUserChoosesTheCameraOfThePage) {
  CVideoPane pane;
  pane.CreateCameraWindows();
  auto* const chooser = page_.Item<QComboBox>(Page::kCameraChoice);
  chooser->setCurrentIndex(1);
  // Clicks on the second camera while the page stands on the first one, which is entry 1 of the
  // list; the page must not follow.
  pane.GetWindows()[1]->on_click();
  for (int i = 0; i < 2; ++i) {  // shown alone, and not any more
    pane.GetWindows()[1]->on_double_click();
    // Whatever the page does by itself, it has done by then.
    first_.SetThreshold(60 + i);
    const auto* const threshold = page_.Item<QSpinBox>(Page::kThresholdNumber);
    // Serves as a signal: once the field shows the new threshold, the page has refreshed itself
    // since the double click, and the choice can be checked.
    EXPECT_TRUE(WorkUntil([&] { return threshold->value() == 60 + i; }));
    EXPECT_EQ(chooser->currentIndex(), 1);
  }
}

TEST_F(CameraWindows, ThePageStaysOnItsCameraWhoeverComesGoesOrFilmsTheScene) {
  const auto use = [](const std::vector<int>& serials) {
    DocRemoveActiveCameraAt(-1);
    for (const int serial : serials) DocActivateCamera(serial);
  };
  const struct {
    const char* what;
    std::function<void()> change;
    // Whether the second camera, on which the page stands, can be set after the change.
    bool is_there;
  } steps[] = {
      {"another one films the scene", [&] { first_.SetVirtual(true); }, true},
      {"another one finds markers again", [&] { first_.SetVirtual(false); }, true},
      {"another one has gone", [&] { use({2}); }, true},
      {"another one has come",
       [&] {
         // The order is turned round, so the second camera now has the first place. The page must
         // hold on to the camera and not to its position.
         use({2, 1});
       },
       true},
      {"it films the scene", [&] { second_.SetVirtual(true); }, false},
      {"it finds markers again", [&] { second_.SetVirtual(false); }, true},
      {"it has gone", [&] { use({1}); }, false},
      {"it has come",
       [&] {
         use({1, 2});
       },
       true},
  };
  auto* const chooser = page_.Item<QComboBox>(Page::kCameraChoice);
  auto* const threshold = page_.Item<QSpinBox>(Page::kThresholdNumber);
  chooser->setCurrentIndex(2);
  // Counts up before each entry, from 61 on, so a threshold left over from an earlier step cannot
  // pass for the new one.
  for (int value = 60; const auto& [what, change, is_there] : steps) {
    SCOPED_TRACE(what);
    change();
    page_.UpdatePage(false);
    EXPECT_EQ(threshold->isEnabled(), is_there);
    EnterInto(threshold, QString::number(++value));
    EXPECT_EQ(second_.GetSettings().threshold == value, is_there);
    // While its own camera is away the page must not fall back on the other one, which keeps its
    // 150 throughout.
    EXPECT_EQ(first_.GetSettings().threshold, 150);
  }

  use({1});
  page_.UpdatePage(false);
  // Once all cameras are chosen again, the one that is left takes entries as usual, so the page is
  // not stuck on the missing camera.
  chooser->setCurrentIndex(0);
  EnterInto(threshold, "99");
  EXPECT_EQ(first_.GetSettings().threshold, 99);
}

TEST_F(CameraWindows, ShowsTheFrameRateOfARigThatPacesItselfAndLocksThatOfABar) {
  // From the last slot to the first, so that removing one does not shift the other.
  for (const int slot : {1, 0}) RemoveActiveCameraAt(slot);
  const auto add = [&](int revision) {
    Vistrel::Camera* const device = Vistrel::CameraManager::CameraFactory(revision, true, 70);
    Vistrel::CameraManager::X().AddCamera(device);
    auto camera = std::make_shared<CLumoraCam>();
    // A failed ASSERT leaves just this lambda, not the test, which would go on without the camera.
    ASSERT_TRUE(camera->Bind(device->UID()));
    camera->Initialize();
    AddCamera(camera);
  };
  auto* const rate = page_.Item<QSpinBox>(Page::kFrameRateNumber);
  add(12);
  page_.UpdatePage(false);
  EXPECT_EQ(rate->value(), 100);
  // The rate is changed at the manager and not through the page, so the page has to pick it up by
  // itself.
  Vistrel::CameraManager::X().ApplySyncSettings(
      {.mode = eSyncMode::kCustom, .internalSyncFrequency = 60});
  EXPECT_TRUE(WorkUntil([&] { return rate->value() == 60; })) << "of the hub";
  EXPECT_TRUE(rate->isEnabled());

  RemoveActiveCameraAt(0);
  // Back to the default synchronisation, so that the 60 of the rig has no say in the rate of the
  // bar that comes next.
  Vistrel::CameraManager::X().ApplySyncSettings({});
  add(16);
  page_.UpdatePage(false);
  EXPECT_EQ(rate->value(), 120);
  EXPECT_FALSE(rate->isEnabled());
}

TEST_F(CameraWindows, WithoutCamerasThereIsNothingToSet) {
  StartStopAllCameras(false);
  RemoveActiveCameraAt(-1);
  page_.UpdatePage(false);
  for (const int id : {Page::kThresholdNumber, Page::kFrameRateNumber, Page::kLEDsOff,
                       Page::kSegments, Page::kBlockVisible}) {
    EXPECT_FALSE(page_.Item(id)->isEnabled()) << id;
  }
  EXPECT_TRUE(page_.Item(Page::kSizeSwitch)->isEnabled()) << "it also counts for takes";
}

TEST_F(CameraWindows, MasksComeAndGoOnlyBetweenTakes) {
  constexpr std::array kButtons{Page::kBlockVisible, Page::kRemoveBlocking};
  // Waits until both buttons are in the wanted state, since the page follows the recording with
  // some delay.
  const auto may_mask = [&](bool may) {
    return WorkUntil([&] {
      return std::ranges::all_of(kButtons,
                                 [&](int id) { return page_.Item(id)->isEnabled() == may; });
    });
  };
  const auto scene = [](size_t) { return std::vector<MarkerDevice::Point>{{500, 500}}; };
  ASSERT_TRUE(SetRecordingState(true));
  EXPECT_TRUE(may_mask(false));
  DeliverFrame(scene);
  SetRecordingState(false);
  EXPECT_TRUE(may_mask(true));
  {
    // The button needs frames while its click is being handled, and the click occupies this
    // thread, so another one sends them. At the end of the block the jthread is asked to stop and
    // joined, before the rectangles are looked at.
    const std::jthread performer([&](const std::stop_token& ended) {
      while (!ended.stop_requested()) {
        SendFrame(scene);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
      }
    });
    Click(Page::kBlockVisible);
  }
  // An ASSERT, because front() on an empty list would be undefined.
  ASSERT_EQ(first_.blocking_rectangles.size(), 1U);
  EXPECT_LT(std::abs(first_.blocking_rectangles.front().left - 500), 50);
  Click(Page::kRemoveBlocking);
  EXPECT_TRUE(first_.blocking_rectangles.empty());
}

TEST_F(CameraWindows, TheSynchronisationComesBackWithTheProject) {
  constexpr int kHiZ = 10;
  // Holds the default synchronisation and serves twice to get back to it.
  const std::vector<uint8_t> of_before = Save();
  Vistrel::CameraManager::X().ApplySyncSettings(
      {.mode = eSyncMode::kCustom, .inputSource = kHiZ, .inputDivider = 2});
  const std::vector<uint8_t> bytes = Save();
  Open(of_before);
  EXPECT_EQ(Vistrel::CameraManager::X().SyncMode(), eSyncMode::kDefault) << "it needs no device";
  Vistrel::CameraManager::X().ApplySyncSettings({});

  Open(bytes);
  EXPECT_EQ(Vistrel::CameraManager::X().SyncMode(), eSyncMode::kDefault) << "nobody could do it";
  // Settings that could not be applied must not get lost: a project saved in the meantime holds
  // them exactly as it was opened.
  EXPECT_EQ(Save(), bytes) << "it still waits";
  auto* const device = new FakeDevice(9, kSyncDevice);
  Vistrel::CameraManager::X().AddCamera(device);
  // The waiting settings go out as soon as a device turns up that can carry them out.
  ASSERT_TRUE(WorkUntil([&] { return !device->applied.empty(); }));
  const Vistrel::sSyncSettings& got = device->applied.front().first;
  EXPECT_EQ(std::tuple(got.mode, got.inputSource, got.inputDivider, got.cameraRate),
            std::tuple(eSyncMode::kCustom, kHiZ, 2, first_.GetFrameRate()));
  EXPECT_THAT(posted_, Contains(std::tuple(HostMessage::kSyncSettingsChanged, 0, 0)));
  // With an outside source the rate is no longer the user's to choose, so the slider is locked
  // until a project without one is opened.
  EXPECT_TRUE(WorkUntil([&] { return !page_.Item(Page::kFrameRateSlider)->isEnabled(); }));

  Open(of_before);
  EXPECT_TRUE(WorkUntil([&] { return page_.Item(Page::kFrameRateSlider)->isEnabled(); }));
}

TEST_F(CameraWindows, ADraggedRectangleIsBlockedInTheImagesPixelsAndAClickIsNot) {
  CCameraWnd window(DocGetCamera(1), 1, 1, nullptr);
  // Two window pixels per image pixel, so positions in the window have to be halved.
  window.resize(window.GetImageSize() * 2);
  // A hand that moves by one pixel while clicking must not leave a tiny mask.
  DragMouse(&window, {40, 40}, {41, 41});
  // Dragged from the lower right to the upper left, so the corners have to be sorted. Halved they
  // are 20, 10 and 100, 50; the right and bottom edges are the last pixels inside, hence 99 and
  // 49.
  DragMouse(&window, {200, 100}, {40, 20});
  EXPECT_TRUE(first_.blocking_rectangles.empty());
  ASSERT_EQ(second_.blocking_rectangles.size(), 1U);
  const BlockingRectangle& r = second_.blocking_rectangles.front();
  EXPECT_EQ(std::tuple(r.left, r.top, r.right, r.bottom), std::tuple(20, 10, 99, 49));

  Click(Page::kRemoveBlocking);
  EXPECT_TRUE(second_.blocking_rectangles.empty());
}

TEST_F(CameraWindows, ADragMasksNothingInATakeButForThoseOfWizards) {
  CCameraWnd window(DocGetCamera(0), 0, 0, nullptr);
  window.resize(window.GetImageSize());
  const BlockingRectangle lamp{10, 10, 60, 60};
  // The ordinary take comes first and must leave no rectangle, so the count of the second round
  // starts at zero too: one from the drag and one from the call make 2.
  for (const bool is_scratch : {false, true}) {
    ASSERT_TRUE(SetRecordingState(true, is_scratch));
    window.Refresh();
    DragMouse(&window, {100, 100}, {400, 400});
    BlockVisiblePoints(0, &lamp, {});  // as for one that was begun before the take
    EXPECT_EQ(first_.blocking_rectangles.size(), is_scratch ? 2U : 0U);
    EXPECT_EQ(window.cursor().shape(), is_scratch ? Qt::CrossCursor : Qt::ArrowCursor);
    DeliverFrame([](size_t) { return std::vector<MarkerDevice::Point>{{500, 500}}; });
    SetRecordingState(false);
  }
}

TEST_F(CameraWindows, TheImagesFillAColumnThatIsAsWideAsTheyNeed) {
  for (int id = 3; id <= 8; ++id) AddActiveCamera(id);
  CVideoPane pane;
  pane.CreateCameraWindows();
  ASSERT_EQ(pane.GetWindows().size(), 8U);
  pane.show();
  // A narrow room and a wide one, so that the cameras have to be arranged in more than one way.
  for (const QSize room : {QSize(230, 500), {660, 1100}}) {
    const int width = pane.GetBestWidth(room.height(), room.width());
    EXPECT_LE(width, room.width());
    pane.resize(width, room.height());
    EXPECT_TRUE(WorkUntil([&] {
      const QRect last = pane.GetWindows().back()->geometry();
      // QRect::right() is the last column inside, hence the 1. The last image has to end within 2
      // pixels of the right edge and below four fifths of the height, which is 400 of 500 in the
      // first room.
      return last.right() + 1 >= width - 2 && last.bottom() > room.height() * 4 / 5;
    })) << width;
  }
}

// At the end of the wanding the cameras stop, and their paths tell how good it was.
TEST_F(CameraWindows, AStoppedCameraBlamesNobodyAndLeavesTheWandsPathAlone) {
  StartStopAllCameras(false);
  WandOverlayMode = WandOverlay::kPath;
  ExpectedObjectCount = 3;
  CCameraWnd window(DocGetCamera(0), 0, 0, nullptr);
  window.resize(window.GetImageSize());
  window.Refresh();
  const QImage picture = window.grab().toImage();
  // These are globals, so they are put back as soon as the picture is taken, before a check can
  // fail.
  WandOverlayMode = WandOverlay::kOff;
  ExpectedObjectCount = -1;
  // The top 40 rows hold the camera's name; below them neither a path nor a complaint about the
  // number of objects may be drawn.
  const QImage below_the_name = picture.copy(picture.rect().adjusted(0, 40, 0, 0));
  // Images compare equal only if size and format agree as well, so both are copied.
  QImage black(below_the_name.size(), below_the_name.format());
  black.fill(Qt::black);
  EXPECT_EQ(below_the_name, black);
}

TEST_F(CameraWindows, ACameraThatShowedItsImageStopsLikeTheOthers) {
  StartStopAllCameras(false);
  CCameraWnd window(DocGetCamera(0), 0, 0, nullptr);
  window.resize(window.GetImageSize());
  const auto picture = [&] {
    window.Refresh();
    return window.grab().toImage();
  };
  const QImage stopped = picture();
  SetCameraImageMode(0, true);
  EXPECT_EQ(picture(), stopped);
}

// Each imager of a bar is a camera, with two more bits in its serial number.
TEST_F(CameraWindows, TheImagersOfABarAreListedUnderTheNumberThatStandsOnIt) {
  // Bit 31 makes the serial number negative as an int32_t, so the bits are joined unsigned and
  // converted afterwards.
  const auto imager = [](int bar, uint32_t bit) { return static_cast<int32_t>(bar | bit); };
  AddDevice(imager(77, 1U << 31));
  const std::vector<int32_t> expected{1, imager(88, 0), imager(88, 1U << 31), imager(88, 1U << 30)};
  CSelectCameraDlg dialog(&expected);
  dialog.Open();
  const auto* const list = dialog.Item<QTreeWidget>(CSelectCameraDlg::kList);
  // Cameras 1 and 2 of the fixture and the one imager of bar 77; what is expected but missing gets
  // no row.
  ASSERT_EQ(list->topLevelItemCount(), 3);
  EXPECT_EQ(list->findItems("77", Qt::MatchExactly, 2).size(), 1);
  const auto* const note = dialog.Item<QLabel>(CSelectCameraDlg::kNote);
  // Three imagers of bar 88 are missing, but the number on the bar is named once.
  EXPECT_TRUE(note->text().endsWith("Expected but not connected: 88."))
      << note->text().toStdString();
}

TEST_F(CameraWindows, NobodyIsToldToCheckTheCablesBeforeCamerasHadTimeToAnswer) {
  for (CLumoraCam* const camera : {&first_, &second_}) camera->GetDevice()->IncomingDisconnect();
  CSelectCameraDlg dialog;
  dialog.Open();
  const auto* const note = dialog.Item<QLabel>(CSelectCameraDlg::kNote);
  EXPECT_EQ(note->text(), "Looking for cameras…");
  // Measured with the short text, to see that the longer one that replaces it does not make the
  // dialog grow.
  const int height = dialog.GetWindow()->sizeHint().height();
  EXPECT_TRUE(WorkUntil([&] { return note->text().startsWith("No cameras were found."); }));
  EXPECT_EQ(dialog.GetWindow()->sizeHint().height(), height) << "The buttons have moved.";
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
  EXPECT_TRUE(Recording::Get().IsRunning());
  for (const int slot : {0, 1}) {
    CCameraWnd window(DocGetCamera(slot), slot, slot, nullptr);
    window.resize(window.GetImageSize());
    window.Refresh();
    // The corner pixel belongs to the frame of the picture: it has the warning colour for the
    // camera in slot 1, which is gone, and must not have it for the other.
    EXPECT_EQ(window.grab().toImage().pixelColor(1, 1) == Theme::kBad, slot == 1);
  }
}

}  // namespace
