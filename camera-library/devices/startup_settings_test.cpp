/*
 * Checks that the firmware file is noticed and remembered, and that the checksum gives known
 * values; the first test works in a folder and with a fresh settings object of its own.
 */
#include "camera-library/devices/startup_settings.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string_view>

namespace {

TEST(StartupSettings, FindTheAlternateFirmwareAndRememberIt) {
  const std::filesystem::path before = std::filesystem::current_path();
  const std::filesystem::path folder =
      std::filesystem::path(testing::TempDir()) / "startup-settings-test";
  std::filesystem::create_directories(folder);
  std::filesystem::current_path(folder);

  cVistrelStartupSettings::RefreshInstance();
  cVistrelStartupSettings& settings = cVistrelStartupSettings::X();
  EXPECT_FALSE(settings.IsEnabledMerlinR2());
  std::ofstream(cVistrelStartupSettings::kMerlinR2File).put('x');
  EXPECT_TRUE(settings.IsEnabledMerlinR2());

  // Leaves the folder before deleting it. With the file gone, the setting can only still be true
  // from memory.
  std::filesystem::current_path(before);
  std::filesystem::remove_all(folder);
  EXPECT_TRUE(settings.IsEnabledMerlinR2());
  // Keeps the remembered setting from reaching other tests.
  cVistrelStartupSettings::RefreshInstance();
  EXPECT_FALSE(cVistrelStartupSettings::X().IsEnabledMerlinR2());
}

TEST(CRC8, MatchesKnownSums) {
  const auto sum = [](std::string_view text) {
    return CRC8({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
  };
  EXPECT_EQ(sum("abc"), 232);
  EXPECT_EQ(sum("123456789"), 42);
  EXPECT_EQ(sum(""), 0);
}

}  // namespace
