#include "workstation/tracking/solvers/tracking_settings.h"

#include <gtest/gtest.h>

#include <vector>

#include "workstation/base/archive.h"

namespace {

class TrackingSettingsBlock : public testing::Test {
 protected:
  ~TrackingSettingsBlock() override { SetTrackingSettings({}); }

  static std::vector<uint8_t> BytesOf(const std::vector<int32_t>& values) {
    const auto* const first = reinterpret_cast<const uint8_t*>(values.data());
    return {first, first + values.size() * sizeof(int32_t)};
  }
};

TEST_F(TrackingSettingsBlock, BeginsWithVersionAndLength) {
  std::vector<uint8_t> bytes;
  CArchive archive(&bytes);
  SerializeTrackingSettings(archive);
  archive.Close();
  EXPECT_EQ(bytes, BytesOf({1, 24, 1, 30, 1, 0, 10, 1}));
}

TEST_F(TrackingSettingsBlock, OfALaterVersionIsReadAsFarAsItIsKnown) {
  const std::vector<uint8_t> bytes = BytesOf({2, 32, 0, 9999, 1, 1, 7, 0, 55, 66, 1234});
  CArchive archive{std::span<const uint8_t>(bytes)};
  SerializeTrackingSettings(archive);
  EXPECT_EQ(GetTrackingSettings(), (TrackingSettings{false, 200, true, true, 7, false}));
  EXPECT_EQ(archive.Read<int32_t>(), 1234);
}

TEST_F(TrackingSettingsBlock, ThatIsDamagedChangesNothing) {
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
