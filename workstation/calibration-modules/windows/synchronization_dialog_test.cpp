/*
 * Drives the synchronization dialog like a user, with a fake device, a scripted prompt and a
 * fixture that acts as the module host. Most tests connect a device or leave it out, open the
 * dialog in a mode, edit rows through a GridUser and press Apply. They then compare what the
 * device was sent, which prompts came up and what the widgets show. A device should be connected
 * and given its features before the popup is shown, because showing is when the dialog looks at
 * it. Later changes to inputs_ reach the dialog through RefreshStatus.
 */
#include "workstation/calibration-modules/windows/synchronization_dialog.h"

#include <gmock/gmock.h>

#include <QLabel>
#include <QPushButton>
#include <filesystem>
#include <sstream>

#include "camera-library/core/toolkit/serializer.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/text.h"
#include "workstation/calibration-modules/testing/fake_sync_device.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/greyscale/stream_manager_grayscale.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/testing/grid_user.h"
#include "workstation/ui/testing/scripted_prompt.h"

namespace {

using testing::ElementsAre;
using testing::EndsWith;

// The fixture is the host itself, so a test steers the dialog's answers by changing inputs_ and
// advanced_. The order of the fields counts: dialog_ comes last, so it is built after the fake
// input manager and the prompt and is destroyed before them.
class SyncPanel : public testing::Test, public cModuleInterface {
 protected:
  using Dialog = cSynchronizationDialog;

  SyncPanel() { SetModuleHost(this); }
  ~SyncPanel() override {
    // The destructor body runs while dialog_ still exists, so the host pointer is cleared before
    // the fixture goes away. Dropping the camera manager keeps one test's device and settings from
    // reaching the next.
    SetModuleHost(nullptr);
    Vistrel::CameraManager::DestroyInstance();
  }

  void Open(eSyncMode mode) {
    dialog_.GetPopup(nullptr)->show();
    Choose(mode);
  }
  void Choose(eSyncMode mode) {
    // The value of the mode doubles as the index in the list, so the entries must keep the order
    // of eSyncMode: custom synchronization, for example, is index 1.
    dialog_.Item<QComboBox>(Dialog::kMode)->setCurrentIndex(static_cast<int>(mode));
  }
  GridUser Grid(int id = Dialog::kCustomGrid) { return GridUser(dialog_.Item<PropertyGrid>(id)); }
  void Apply() { dialog_.Item<QPushButton>(Dialog::kApply)->click(); }
  bool CanApply() { return dialog_.Item(Dialog::kApply)->isEnabled(); }

  // This and the frame rate below are fixed so that tests can find them again: 42 and 50 must
  // arrive in the applied settings and in the stored files.
  int GetCameraExposure() override { return 42; }
  int GetCameraFrameRate() override { return 50; }
  bool IsAdvancedMode() override { return advanced_; }
  bool GetSyncInputStatus(SyncInputStatus& status) override {
    status = inputs_;
    return true;
  }
  void NotifySyncSettingsChanged() override {
    // Counting comes on top of the reload, so that a test can tell an accepted Apply from a
    // refused one, which must leave the count as it was.
    ++notices_;
    dialog_.Reload();  // as the main window does
  }

  FakeInputManager no_network_;
  ScriptedPrompt prompt_;
  SyncInputStatus inputs_;
  bool advanced_ = false;
  int notices_ = 0;
  Dialog dialog_;
};

TEST_F(SyncPanel, WithoutADeviceOnlyFreeRunApplies) {
  Open(eSyncMode::kCustom);
  dialog_.RefreshStatus();
  EXPECT_EQ(dialog_.Item<QLabel>(Dialog::kDeviceGroup)->text(),
            "Synchronization: No sync device connected");
  // The sources are still listed without a device, although the row for the internal rate is
  // hidden.
  EXPECT_THAT(Grid().Choices("Source"), testing::SizeIs(7));
  EXPECT_FALSE(Grid().Sees("Internal Sync Freq (Hz)"));
  EXPECT_TRUE(Grid(Dialog::kGlassesGrid).Sees("3D Glasses not active"));
  Apply();
  ASSERT_EQ(prompt_.task_dialogs.size(), 1U);
  EXPECT_EQ(prompt_.task_dialogs[0].content,
            "Unable to change synchronization settings.  Custom synchronization requires an Lumora "
            "Synchronziation Device.");
  // A refusal must leave the manager's mode alone and must not notify the host.
  EXPECT_EQ(Vistrel::CameraManager::X().SyncMode(), eSyncMode::kDefault);
  EXPECT_EQ(notices_, 0);

  // Free run needs no device, so the same button now succeeds: one notice, and Apply greys out
  // because nothing is left to apply.
  Choose(eSyncMode::kDefault);
  Apply();
  EXPECT_EQ(notices_, 1);
  EXPECT_FALSE(CanApply());
}

TEST_F(SyncPanel, TheDeviceGetsValuesWithinTheirRanges) {
  FakeSyncDevice& device = FakeSyncDevice::Connect();
  // With this feature off, the settings sent at the end must carry an input multiplier of 0.
  device.features.inputMultiplier = false;
  Open(eSyncMode::kCustom);
  // The rate is held to 8 to 120: 5 becomes 8, 60 stays, 200 becomes 120. The two corrected values
  // raise a prompt each, which are the first two of the three counted below. The first pair fixes
  // the type that the braced ones take.
  for (const auto& [typed, shown] : {std::pair("5", "8"), {"60", "60"}, {"200", "120"}}) {
    Grid().Enter("Internal Sync Freq (Hz)", typed);
    EXPECT_EQ(Grid().Open<QLineEdit>("Internal Sync Freq (Hz)")->text(), shown);
  }
  Grid().Choose("Source", "Hi-Z");
  Grid().Choose("Output 2/Polarity", "Inverted");
  // 70000 is over the limit of 65862, which gives the third prompt. The device must receive the
  // corrected number, not the typed one.
  TypeInto(Grid().Open<QLineEdit>("Global Sync Offset (us)"), "70000");
  Apply();
  ASSERT_EQ(prompt_.task_dialogs.size(), 3U);
  EXPECT_THAT(prompt_.task_dialogs[1].content, EndsWith("for Internal Sync Freq is 8-120Hz."));
  EXPECT_THAT(prompt_.task_dialogs[2].content, EndsWith("for Global Sync Offset is 0-65862."));
  ASSERT_EQ(device.applied.size(), 1U);
  const Vistrel::sSyncSettings& got = device.applied[0].first;
  // 120 is left from the last rate entered, 65862 is the corrected offset, and 10 is the input
  // source that Hi-Z stands for.
  EXPECT_EQ(std::tuple(got.mode, got.internalSyncFrequency, got.globalSyncOffset, got.inputSource),
            std::tuple(eSyncMode::kCustom, 120, 65862, 10));
  EXPECT_EQ(
      std::tuple(got.output2Polarity, got.inputMultiplier, got.cameraExposure, got.cameraRate),
      std::tuple(1, 0, 42, 50));
  EXPECT_FALSE(CanApply());
}

TEST_F(SyncPanel, TheSourceDecidesWhatIsOnOffer) {
  FakeSyncDevice& device = FakeSyncDevice::Connect();
  Open(eSyncMode::kCustom);
  const GridUser grid = Grid();
  grid.Choose("Source", "USB Sync");
  EXPECT_TRUE(grid.Sees("USB Sync-In Control") && grid.Sees("Input Trigger"));
  // The button is pressed here and again under Internal/Wired, yet the device must count one
  // trigger in total.
  dialog_.Item<QPushButton>(Dialog::kTakeSnapshot)->click();
  grid.Choose("Output 1/Pulse Type", "Pass-Through");

  grid.Choose("Source", "Internal/Wired");
  dialog_.Item<QPushButton>(Dialog::kTakeSnapshot)->click();
  EXPECT_EQ(device.triggers, 1);
  for (const char* const row : {"Input Trigger", "Input Divider", "Trigger Edge"}) {
    EXPECT_FALSE(grid.Sees(row)) << row;
  }
  // Output 1 still holds the 4 of Pass-Through, which was chosen under the previous source, while
  // the list of Output 2 has no Pass-Through under this one.
  EXPECT_EQ(grid.Row("Output 1/Pulse Type").GetInteger(), 4);
  EXPECT_THAT(grid.Choices("Output 2/Pulse Type"),
              ElementsAre("Exposure Time", "Recording Level", "Recording Pulse", "Exposure Time"));
}

TEST_F(SyncPanel, MonitorsTheInputs) {
  FakeSyncDevice::Connect();
  Open(eSyncMode::kCustom);
  const GridUser grid = Grid();
  grid.Choose("Source", "Lo-Z");
  grid.Choose("Input Trigger", "Either Edge");
  grid.Enter("Input Divider", "2");
  grid.Enter("Input Multiplier", "3");
  // The places follow the input rows: SMPTE, genlock, Lo-Z, Hi-Z, Isolated, Reserved. Lo-Z is the
  // source, so the final rate is 100 Hz, doubled by Either Edge, times 3, divided by 2, which
  // makes 300 Hz.
  inputs_.rates = {0, 1500, 100, 2e6, 50, 50};
  // Both inputs also carry a rate of 50, so their texts can be right only if the flags win over
  // the rate.
  inputs_.noSignal[4] = inputs_.outOfRange[5] = true;
  dialog_.RefreshStatus();
  for (const auto& [row, text] : {std::pair("Final Frame Rate", "300.000 Hz"),
                                  {"SMPTE Time Code In", "----"},
                                  {"Video Genlock In", "1.500 kHz"},
                                  {"Hi-Z", "2.000 MHz"},
                                  {"Isolated", "----"},
                                  {"Reserved", "Out Of Range"}}) {
    EXPECT_EQ(grid.Text(row), text);
  }
  // The row of the chosen source stands out, and the row of another input is dimmed.
  EXPECT_TRUE(grid.Row("Hi-Z").IsDim() && !grid.Row("Lo-Z").IsDim());
  EXPECT_EQ(dialog_.Item<QLabel>(Dialog::kDeviceGroup)->text(), "Synchronization: Fake 1");

  // A status with nothing filled in reads as no monitor at all.
  EXPECT_EQ(DescribeSyncInput({}, 2), "No Monitor");
  inputs_.editMode = true;
  EXPECT_EQ(DescribeSyncInput(inputs_, 2), "Playback");
  // editMode is still set here, so this also checks that stopped cameras win over playback.
  inputs_.camerasStopped = true;
  EXPECT_EQ(DescribeSyncInput(inputs_, 2), "Paused");
}

TEST_F(SyncPanel, GlassesHaveTheirOwnSourceAndRate) {
  FakeSyncDevice& device = FakeSyncDevice::Connect();
  device.features.goggleSync = device.features.goggleSyncWithSource = true;
  device.features.goggleVideoRate = advanced_ = true;
  Open(eSyncMode::kGoggles);
  const GridUser grid = Grid(Dialog::kGlassesGrid);
  // Two groups have a row of this name, so the group is part of the path. The 120 entered here is
  // what videoFrameRate must hold in the end, and the 60 in the other group must not replace it.
  grid.Choose("Additional Options/Video Frame Rate", "120");
  grid.Choose("Stereo Settings/Video Frame Rate", "60");
  grid.Enter("Fine Tune (us)", "-12.5");
  grid.Enter("offs", "0.25");
  grid.Choose("Camera Sync", "Auto USB/Ext-Sync");
  EXPECT_EQ(grid.Text("Camera Sync"), "Auto USB/Ext-Sync");
  // Choosing this type changes another row: Camera Sync leaves the automatic setting just made and
  // goes to Force USB-Sync.
  grid.Choose("Type", "NuVision 60GX");
  EXPECT_EQ(grid.Text("Camera Sync"), "Force USB-Sync");
  Apply();
  ASSERT_EQ(device.applied.size(), 1U);
  const Vistrel::sSyncSettings& got = device.applied[0].first;
  // -12.5 and 0.25 are exact in binary, so they can be compared for equality without a tolerance.
  EXPECT_EQ(std::tuple(got.mode, got.inputSource, got.videoFrameRate, got.goggleType, got.fineTune,
                       got.goggleOffset),
            std::tuple(eSyncMode::kGoggles, 11, 120, 2, -12.5, 0.25F));
}

TEST_F(SyncPanel, IsStoredAsThePageOnFormatsSays) {
  FakeSyncDevice& device = FakeSyncDevice::Connect();
  device.features.goggleSync = device.features.goggleSyncWithSource = advanced_ = true;
  const TestFolder folder;
  std::string files;
  using Lines = std::vector<std::string>;
  std::vector<Lines> expected;  // of each file
  // Enters numbers, and in each other row one choice after the other.
  const auto choose_all = [&](eSyncMode mode, int grid_id, const Lines& choices,
                              const std::vector<std::pair<std::string, std::string>>& numbers) {
    Open(mode);
    const GridUser grid = Grid(grid_id);
    // Grows while the rounds run, up to the longest list met. A row that stays visible with an
    // unchanged list thus gets each of its entries: the first row, with three entries, takes 1, 2
    // and 0 in rounds 0 to 2.
    int rounds = 1;
    for (int round = 0; round < rounds; ++round) {
      Lines rows;
      int place = round;  // another one in each row, because some choices rule out others
      for (const std::string& row : choices) {
        ++place;
        // An earlier choice can hide this row. Its place was counted before the check, so the rows
        // after it keep their turn.
        if (!grid.Sees(row.c_str())) continue;
        auto& list = *grid.Open<QComboBox>(row.c_str());
        rounds = std::max(rounds, list.count());
        list.setCurrentIndex(place % list.count());
        // Qt sends activated for a user's choice but not for setCurrentIndex, so it is sent by
        // hand to make the change count as one.
        Q_EMIT list.activated(list.currentIndex());
        // Just the name is kept. The text is read after Apply, because a later choice may still
        // change an earlier row.
        rows.push_back(row);
      }
      for (const auto& [row, number] : numbers) {
        if (!grid.Sees(row.c_str())) continue;
        grid.Enter(row.c_str(), number.c_str());
        rows.push_back(row);
      }
      Apply();

      Vistrel::sSyncSettings settings;
      // The settings come from the manager and not from the dialog, so the file holds what is
      // really in force after Apply.
      Vistrel::CameraManager::X().GetSyncSettings(settings);
      Core::cSerializer stored;
      settings.Save(stored);
      // ReadData writes into the string's own memory, so the string must have its full size
      // beforehand.
      std::string bytes(stored.Size(), 0);
      stored.ReadData(reinterpret_cast<uint8_t*>(bytes.data()), bytes.size());
      // The number of blocks so far names the folder, which keeps the files apart although they
      // share one name. It is read before emplace_back, so the first folder is 0.
      const std::string own_folder = folder / std::to_string(expected.size());
      std::filesystem::create_directory(own_folder);
      WriteContent(own_folder + "/Synchronisation", bytes);
      files += " '" + own_folder + "/Synchronisation'";

      Lines& lines = expected.emplace_back();
      for (const std::string& row : rows) {
        const std::string shown = grid.Text(row.c_str());
        // "Fine Tune (us)" becomes "Fine Tune". A name without a unit stays whole, since find then
        // returns npos. The replaced text is the one source that the reader words differently from
        // the dialog.
        lines.push_back(row.substr(0, row.find(" (")) + ": " +  // no unit
                        (shown == "Internal/Wired" ? "Internal Sync" : shown));
      }
      constexpr std::array kModes{"Default", "Custom Synchronization",
                                  "3D Glasses Synchronization"};
      lines.push_back(std::string("mode: ") + kModes.at(static_cast<int>(mode)));
      // A file for free run is checked for its mode line alone.
      if (mode == eSyncMode::kDefault) continue;
      lines.insert(lines.end(), {"Expos: 42", "FPS: 50"});
      // The options of the glasses show it, but only custom synchronisation takes it over.
      if (mode == eSyncMode::kCustom && Grid(Dialog::kGlassesGrid).Sees("Camera Sync")) {
        lines.push_back("Camera Sync: " + Grid(Dialog::kGlassesGrid).Text("Camera Sync"));
      }
    }
  };
  choose_all(eSyncMode::kDefault, Dialog::kCustomGrid, {}, {});
  choose_all(eSyncMode::kCustom, Dialog::kCustomGrid,
             {"Source", "Sync Mode", "Input Trigger", "USB Sync-In Control", "Output 1/Pulse Type",
              "Output 1/Polarity", "Output 2/Pulse Type", "Output 2/Polarity", "Trigger Source",
              "Trigger Edge"},
             {{"Input Divider", "3"},
              {"Input Multiplier", "4"},
              {"Internal Sync Freq (Hz)", "60"},
              {"Global Sync Offset (us)", "1234"}});
  choose_all(eSyncMode::kGoggles, Dialog::kGlassesGrid,
             {"Type", "Source", "Sync Mode", "Video Frame Rate"},
             {{"Fine Tune (us)", "-12.5"}, {"offs", "0.25"}});

  // With these features off, the reader has to report None for the trigger edge and for the type
  // of glasses.
  device.features.recordTriggering = device.features.goggleSync = false;
  dialog_.GetPopup(nullptr)->hide();  // It looks at the device when it is shown.
  choose_all(eSyncMode::kCustom, Dialog::kCustomGrid, {}, {});
  // back() is the file of the call just made, because a call without choices runs a single round.
  expected.back().push_back("Trigger Edge: None");
  choose_all(eSyncMode::kGoggles, Dialog::kGlassesGrid, {}, {});
  expected.back().push_back("Type: None");

  // The reader gets all files in one call and answers with a block for each, in the same order,
  // closed by an empty line.
  std::istringstream read(AskReaderOfThePage(files));
  for (const Lines& lines : expected) {
    Lines found;
    for (std::string line; std::getline(read, line) && !line.empty();) found.push_back(line);
    // Further lines from the reader are allowed. A missing block still fails, because each list
    // holds at least its mode.
    EXPECT_THAT(found, testing::IsSupersetOf(lines));
  }
}

TEST_F(SyncPanel, ARefusalIsToldInEveryMode) {
  FakeSyncDevice::Connect().refusal = "Too fast.";
  for (const auto& [mode, caption] :
       {std::pair(eSyncMode::kCustom, "Failed to set Custom Synchronization Settings"),
        {eSyncMode::kDefault, "Synchronization Error"},
        {eSyncMode::kGoggles, "Failed to set Shutter Goggles Synchronization"}}) {
    // Prompts pile up over the modes, so the list is emptied for the count of one to hold in each.
    prompt_.task_dialogs.clear();
    Open(mode);
    Apply();
    ASSERT_EQ(prompt_.task_dialogs.size(), 1U);
    EXPECT_EQ(prompt_.task_dialogs[0].title, caption);
    EXPECT_EQ(prompt_.task_dialogs[0].content, "Too fast.");
    // After a refusal Apply stays available for another try, except in the glasses mode, where it
    // greys out.
    EXPECT_EQ(CanApply(), mode != eSyncMode::kGoggles);
  }
  EXPECT_EQ(notices_, 0);
}

TEST_F(SyncPanel, WhatWasInForceBeforeARefusalStaysSo) {
  FakeSyncDevice& device = FakeSyncDevice::Connect();
  // The hook sees the settings before the device answers, so it can refuse the glasses and accept
  // anything else, including the custom settings when they come back.
  device.preview = [&](Vistrel::sSyncSettings& settings) {
    device.refusal = settings.mode == eSyncMode::kGoggles ? "Too fast." : "";
  };
  Open(eSyncMode::kCustom);
  Grid().Enter("Internal Sync Freq (Hz)", "60");
  Apply();
  Choose(eSyncMode::kGoggles);
  Apply();
  EXPECT_EQ(prompt_.task_dialogs.size(), 1U);
  Vistrel::sSyncSettings settings;
  Vistrel::CameraManager::X().GetSyncSettings(settings);
  EXPECT_EQ(std::pair(settings.mode, settings.internalSyncFrequency),
            std::pair(eSyncMode::kCustom, 60.0F));
  // The first entry is the custom Apply, the second the same settings sent again after the refused
  // glasses, so the device is back at 60 Hz.
  ASSERT_EQ(device.applied.size(), 2U) << "it may have taken a part of the others";
  EXPECT_EQ(device.applied.back().first.internalSyncFrequency, 60);
  // The dialog returns to custom synchronization too, and since that is in force there is nothing
  // to apply.
  EXPECT_EQ(dialog_.Item<QComboBox>(Dialog::kMode)->currentIndex(), 1);
  EXPECT_FALSE(CanApply());
}

TEST_F(SyncPanel, ADeviceThatNoLongerAnswersIsNoDevice) {
  FakeSyncDevice& device = FakeSyncDevice::Connect();
  // With a rate on every input, "No Monitor" below can come only from the lost device and not from
  // a silent input.
  inputs_.rates.fill(100);
  Open(eSyncMode::kCustom);
  device.SetState(eCameraState::kDisconnected);
  dialog_.RefreshStatus();
  EXPECT_EQ(Grid().Text("Lo-Z"), "No Monitor");
  Apply();
  ASSERT_EQ(prompt_.task_dialogs.size(), 1U);
  EXPECT_THAT(prompt_.task_dialogs[0].content,
              EndsWith("requires an Lumora Synchronziation Device."));
  EXPECT_TRUE(device.applied.empty());
  // The choice was not taken, so the button stays available.
  EXPECT_TRUE(CanApply());
}

// Takes can be recorded into it.
class DocumentWithTakes : public DocumentAccess {
 public:
  DocumentWithTakes() {
    SetCurrentDocument(this);
    CamerasRunning = true;
  }
  // The document and the running flag are global, so they are taken back here, while the two
  // stream managers still exist. Otherwise the next test would meet a dangling document.
  ~DocumentWithTakes() override {
    CamerasRunning = false;
    SetCurrentDocument(nullptr);
  }
  C2DStreamManager* Get2DTakes() override { return &takes_; }
  CGrayscaleStreamManager* GetGrayscaleTakes() override { return &images_; }

 private:
  C2DStreamManager takes_;
  CGrayscaleStreamManager images_;
};

TEST_F(SyncPanel, NothingAppliesDuringATake) {
  FakeSyncDevice& device = FakeSyncDevice::Connect();
  Open(eSyncMode::kCustom);
  ASSERT_TRUE(CanApply());
  DocumentWithTakes document;
  // The button was enabled before the take began and nothing has refreshed it, so the Apply below
  // tests the check behind the click and not the greyed button.
  ASSERT_TRUE(SetRecordingState(true, true));
  device.applied.clear();  // it was told of the take
  Apply();                 // before the button has noticed
  dialog_.RefreshStatus();
  EXPECT_FALSE(CanApply());
  EXPECT_TRUE(device.applied.empty());
  SetRecordingState(false);
  device.applied.clear();
  // The refresh has to come first, since click() does nothing on a disabled button.
  dialog_.RefreshStatus();
  Apply();
  EXPECT_EQ(device.applied.size(), 1U);
}

TEST_F(SyncPanel, TheCustomChoicesSurviveFreeRun) {
  FakeSyncDevice::Connect();
  Open(eSyncMode::kCustom);
  Grid().Choose("Source", "Hi-Z");
  Grid().Enter("Input Divider", "2");
  Apply();
  // Free run is applied and the popup closed in between, so the source and divider must outlast
  // both a change of mode in force and a new showing.
  Choose(eSyncMode::kDefault);
  Apply();
  dialog_.GetPopup(nullptr)->close();
  Open(eSyncMode::kCustom);
  EXPECT_EQ(Grid().Row("Source").GetInteger(), kHiZ);
  EXPECT_EQ(Grid().Text("Input Divider"), "2");
}

// The first showing finds no device. The row for the internal rate can appear only if the second
// showing looks again.
TEST_F(SyncPanel, OpenedAgainItKnowsADeviceThatCameMeanwhile) {
  Open(eSyncMode::kDefault);
  dialog_.GetPopup(nullptr)->close();
  FakeSyncDevice::Connect();
  Open(eSyncMode::kCustom);
  EXPECT_TRUE(Grid().Sees("Internal Sync Freq (Hz)"));
}

}  // namespace
