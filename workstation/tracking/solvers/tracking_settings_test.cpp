/*
 * Checks the stored block of the tracking settings as a row of int32 values: what storing writes,
 * how a longer block of a later version is read, and that a damaged one throws. The settings are
 * process-wide, so the fixture puts the defaults back after each test for the next one to start
 * from.
 */
#include "workstation/tracking/solvers/tracking_settings.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "workstation/base/archive.h"

namespace {

class TrackingSettingsBlock : public testing::Test {
 protected:
  ~TrackingSettingsBlock() override { SetTrackingSettings({}); }

  static std::vector<int32_t> Store() {
    std::vector<uint8_t> bytes;
    CArchive archive(&bytes);
    SerializeTrackingSettings(archive);
    archive.Close();
    std::vector<int32_t> values(bytes.size() / sizeof(int32_t));
    std::memcpy(values.data(), bytes.data(), bytes.size());
    return values;
  }
  static std::vector<uint8_t> BytesOf(const std::vector<int32_t>& values) {
    const auto* const first = reinterpret_cast<const uint8_t*>(values.data());
    return {first, first + values.size() * sizeof(int32_t)};
  }
};

TEST_F(TrackingSettingsBlock, BeginsWithVersionAndLength) {
  std::vector<int32_t> values = Store();
  const auto length = static_cast<int32_t>(4 * (values.size() - 2));  // bytes
  // Newer settings stand behind these.
  values.resize(8);
  EXPECT_EQ(values, (std::vector<int32_t>{1, length, 1, 30, 1, 0, 10, 1}));
}

TEST_F(TrackingSettingsBlock, OfALaterVersionIsReadAsFarAsItIsKnown) {
  const TrackingSettings known{.fix_swap = false,
                               .swap_distance = 200,
                               .snap_to_cloud = true,
                               .snap_distance = 7,
                               .color_status = false};
  SetTrackingSettings(known);
  std::vector<int32_t> values = Store();
  SetTrackingSettings({});
  values.at(0) = 2;
  // Room for 55 and 66, which stand for settings unknown here. The 1234 lies behind the block, and
  // reading it at the end shows that loading stopped exactly there.
  values.at(1) += 8;     // bytes
  // Index 3 is the swap distance, which comes back as its upper limit, 200.
  values.at(3) = 9'999;  // more than fits its range
  values.insert(values.end(), {55, 66, 1234});
  const std::vector<uint8_t> bytes = BytesOf(values);
  CArchive archive{std::span<const uint8_t>(bytes)};
  SerializeTrackingSettings(archive);
  EXPECT_EQ(GetTrackingSettings(), known);
  EXPECT_EQ(archive.Read<int32_t>(), 1234);
}

TEST_F(TrackingSettingsBlock, ThatIsDamagedChangesNothing) {
  // A version of 0, a negative length, and 24 bytes announced where only 8 follow. The settings in
  // them differ from the defaults, so a partly applied block would show.
  const std::vector<int32_t> cases[] = {
      {0, 24, 0, 5, 0, 1, 5, 0}, {1, -1, 0, 5, 0, 1, 5, 0}, {1, 24, 0, 5}};
  for (const auto& values : cases) {
    const std::vector<uint8_t> bytes = BytesOf(values);
    CArchive archive{std::span<const uint8_t>(bytes)};
    EXPECT_THROW(SerializeTrackingSettings(archive), ArchiveError);
    EXPECT_EQ(GetTrackingSettings(), TrackingSettings{});
  }
}

}  // namespace
