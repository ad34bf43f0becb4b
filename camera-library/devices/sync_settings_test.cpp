/*
 * Reads the stored data back value by value, which pins the order and types of the format, then
 * loads it into a second object. The last test covers which modes and sources count as an external
 * signal.
 */
#include "camera-library/devices/sync_settings.h"

#include <gtest/gtest.h>

#include "camera-library/core/toolkit/serializer.h"

namespace Vistrel {
namespace {

TEST(SyncSettings, AreStoredFieldByField) {
  sSyncSettings settings;
  settings.mode = eSyncMode::kGoggles;
  settings.goggleOffset = 1.5f;
  settings.fineTune = -12.25;
  settings.usbSyncInControl = 1;
  settings.recording = true;
  Core::cSerializer stored;
  settings.Save(stored);
  // The list of fields has 20 whole numbers; version and mode make 22. That gives 88 + 16 + 8 =
  // 112 bytes.
  ASSERT_EQ(stored.Size(), 22 * 4 + 4 * 4 + 8u);  // 22 whole numbers, 4 floats, 1 double

  const auto read_ints = [&](std::vector<int> expected) {
    for (const int value : expected) EXPECT_EQ(stored.ReadInt(), value);
  };
  read_ints({1, 2, 0, 1, 100});  // version, mode, link, goggles, video rate
  EXPECT_EQ(stored.ReadFloat(), 1.5f);
  read_ints({100});
  EXPECT_EQ(stored.ReadDouble(), -12.25);
  read_ints({55, 0, 0, 0, 3, 1, 1});  // cameras, then the input
  EXPECT_EQ(stored.ReadFloat(), 100.0f);
  EXPECT_EQ(stored.ReadFloat(), 0.0f);
  EXPECT_EQ(stored.ReadFloat(), 0.0f);
  read_ints({0, 0, 0, 0, 0, 0, 13, 3, 1});  // outputs, record trigger, USB

  // The reads above have used up the data, and Load has to start at the version.
  stored.ResetReadPointer();
  sSyncSettings loaded;
  // Set so that the check below proves that Load clears it.
  loaded.recording = true;
  loaded.Load(stored);
  EXPECT_EQ(loaded.mode, eSyncMode::kGoggles);
  EXPECT_EQ(loaded.goggleOffset, 1.5f);
  EXPECT_EQ(loaded.fineTune, -12.25);
  EXPECT_EQ(loaded.recordTriggerSource, 13);
  EXPECT_EQ(loaded.usbSyncInControl, 1);
  // Neither is stored.
  EXPECT_FALSE(loaded.recording);
  EXPECT_EQ(loaded.rateParameters, (std::array<double, 9>{}));
}

TEST(SyncSettings, KnowWhetherAnExternalSignalSetsTheFrameRate) {
  sSyncSettings settings;
  // Without custom mode the source has no effect.
  settings.inputSource = 2;
  EXPECT_FALSE(settings.ExternalSignalSetsFrameRate());
  settings.mode = eSyncMode::kCustom;
  EXPECT_TRUE(settings.ExternalSignalSetsFrameRate());
  settings.inputSource = 0;
  EXPECT_FALSE(settings.ExternalSignalSetsFrameRate());
  settings.mode = eSyncMode::kGoggles;
  EXPECT_TRUE(settings.ExternalSignalSetsFrameRate());
}

}  // namespace
}  // namespace Vistrel
