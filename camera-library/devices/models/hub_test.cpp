/*
 * Checks the hub by the messages and registers it would send. Each table case first resets the
 * shared manager and startup settings, then gives a new hub its sync settings and compares what it
 * wrote. One test covers the modes, one the goggle settings that are refused, and the last follows
 * a hub held by the manager through rate changes, a sync change and a restart.
 */
#include "camera-library/devices/models/hub.h"

#include "camera-library/core/toolkit/error.h"
#include "camera-library/devices/testing/model_test.h"

namespace Vistrel {
namespace {

class HubTest : public ModelTest {
 protected:
  // A manager with or without an Osprey, and with the cameras' usual or alternate firmware.
  enum Beside { kKestrels, kMerlins, kOsprey };
  // Both singletons outlive a test, so they are destroyed first and a case inherits no cameras or
  // options from the one before. The Ethernet and USB devices are switched off before the manager
  // is used here, so that the cameras are those that a test adds.
  static void Arrange(Beside beside) {
    CameraManager::DestroyInstance();
    cVistrelStartupSettings::DestroyInstance();
    cVistrelStartupSettings::X().EnableEthernetDevices(false);
    cVistrelStartupSettings::X().EnableUSBDevices(false);
    if (beside == kMerlins) cVistrelStartupSettings::X().EnableMerlinR2();
    if (beside == kOsprey) CameraManager::X().AddCamera(CameraManager::CameraFactory(21, true, 1));
  }
};

// Register 3 holds a period that shrinks as the rate grows: 4340 x 120 and 8680 x 60 both come to
// 520800. The expected lists are subsets, so a case names just the registers that it is about.
TEST_F(HubTest, WritesTheRegistersOfEachMode) {
  constexpr eSyncMode kCustom = eSyncMode::kCustom, kGoggles = eSyncMode::kGoggles;
  const struct {
    Beside beside;
    sSyncSettings settings;
    Registers expected;
  } cases[] = {
      {kKestrels, {}, {{2, 0}, {3, 5210}, {4, 0}, {5, 1}, {6, 1}, {9, 0}}},
      {kMerlins, {}, {{3, 4340}}},
      {kOsprey, {}, {{3, 5208}}},
      {kKestrels,
       {.mode = kCustom, .inputDivider = 40, .internalSyncFrequency = 0},
       {{2, 0}, {3, 5208}, {5, 15}, {6, 0}, {7, 9162}, {8, 1117}}},
      {kMerlins, {.mode = kCustom, .internalSyncFrequency = 60}, {{3, 8680}, {7, 7706}, {8, 941}}},
      {kKestrels,
       {.mode = kCustom,
        .syncLink = 1,
        .cameraRate = 25,
        .inputSource = 2,
        .inputTrigger = 5,
        .globalSyncOffset = 1000,
        .output1Pulse = 3,
        .output1Polarity = 1,
        .usbSyncInControl = 1,
        .recording = true},
       {{2, 21}, {4, 995}, {6, 339}, {7, 34767}, {8, 4470}, {9, 2}}},
      {kOsprey, {.mode = kCustom, .cameraExposure = 500}, {{7, 373}, {8, 497}}},
      {kKestrels,
       {.mode = kGoggles, .goggleType = 2, .videoFrameRate = 60, .cameraExposure = 48},
       {{2, 2}, {4, 7310}, {5, 1}, {6, 1}, {9, 2}}},
      // 720 - 47 x 20.33 + 470
      {kKestrels,
       {.mode = kGoggles, .syncLink = 1, .videoFrameRate = 200, .cameraExposure = 1},
       {{2, 20}, {4, 234}}},
      // 704 - 47 x 20.33 is below 0, so a period is added.
      {kKestrels, {.mode = kGoggles, .cameraExposure = 1}, {{2, 2}, {4, 9649}}},
      {kOsprey, {.mode = kGoggles, .videoFrameRate = 120, .fineTune = 10.9}, {{2, 2}, {4, 8023}}},
  };
  for (const auto& c : cases) {
    Arrange(c.beside);
    const auto hub = Make<CameraRev13>();
    hub->Internal_ApplySyncSettings(c.settings, {});
    EXPECT_THAT(hub->Registers(), testing::IsSupersetOf(c.expected)) << "case " << &c - cases;
    EXPECT_EQ(hub->AppliedSyncSettings().mode, c.settings.mode);
  }
}

// A refusal must come before the first write and before the settings are stored: the hub has sent
// nothing and still reports the default mode.
TEST_F(HubTest, RefusesGogglesThatItCannotPace) {
  const struct {
    Beside beside;
    int type, rate;
    const char* text;
  } cases[] = {
      {kKestrels, 1, 60, "Stereographics goggles not supported at a video frame rate of 60"},
      {kKestrels, 3, 85,
       "NuVision APG6000 goggles only support video frame rates between 90 and 120"},
      {kKestrels, 2, 166, "NuVision goggles not supported at video frame rates over 120"},
      {kKestrels, 2, 105, "This video frame rate is not supported for this device."},
      {kOsprey, 1, 0, "vs_freq out of range"},
  };
  for (const auto& c : cases) {
    Arrange(c.beside);
    const auto hub = Make<CameraRev13>();
    const sSyncSettings settings{
        .mode = eSyncMode::kGoggles, .goggleType = c.type, .videoFrameRate = c.rate};
    EXPECT_THAT([&] { hub->Internal_ApplySyncSettings(settings, {}); },
                testing::ThrowsMessage<Error>(testing::StrEq(c.text)));
    EXPECT_EQ(hub->Written(), Messages{});
    EXPECT_EQ(hub->AppliedSyncSettings().mode, eSyncMode::kDefault);
  }
}

TEST_F(HubTest, PassesTheCamerasRateOnUnlessTheUserHasSetOne) {
  Arrange(kOsprey);
  // The test gives up its ownership here, so that leaving the scope doesn't delete a hub to which
  // the manager has a pointer.
  auto* const hub = Make<CameraRev13>().release();
  CameraManager::X().AddCamera(hub);
  hub->Internal_InitializeCameraComplete();
  hub->SetFrameRate(0);
  EXPECT_FALSE(hub->IsFrameRateInitialized());
  hub->SetFrameRate(100);  // which it has
  EXPECT_TRUE(hub->IsFrameRateInitialized());
  EXPECT_EQ(hub->Written(), Messages{});
  hub->SetFrameRate(120);
  EXPECT_EQ(hub->Registers()[3], 4340);

  // From here the custom frequency decides: a rate of 50 would need about 10416, but register 3
  // stays at 520800 / 60 = 8680.
  CameraManager::X().ApplySyncSettings({.mode = eSyncMode::kCustom, .internalSyncFrequency = 60});
  hub->SetFrameRate(50);
  EXPECT_EQ(hub->Registers()[3], 8680);

  // The last user's release starts it anew with the same settings, and never stops it.
  hub->AddRef();
  // The count falls back to nothing in use, which starts the hub again. The state is polled
  // because the restart may still be running when Release returns.
  hub->Release();
  EXPECT_TRUE(Eventually([&] { return hub->IsInitilized(); }));
  EXPECT_FALSE(hub->IsFrameRateInitialized());
  const Messages written = hub->Written();
  EXPECT_EQ(written.size(), 8);
  // 0x21E8 is 8680, so the custom 60 Hz came through the restart.
  EXPECT_THAT(written, testing::Contains(usb_packets::Packet{0x19, 3, 16, 0x21, 0xE8}));
}

}  // namespace
}  // namespace Vistrel
