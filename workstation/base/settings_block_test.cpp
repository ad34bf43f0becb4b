/*
 * Plays four versions of a program that each add fields behind the older ones, and lets every
 * version read what every other has stored.
 */
#include "workstation/base/settings_block.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

struct PageSettings {
  int size = 1;
  std::string name = "new";
  std::array<bool, 2> switches{};
  float part = 0.5F;
  int last = 5;

  bool operator==(const PageSettings&) const = default;
};

// The settings of one version of the program are the first ones of the next.
void Serialize(CArchive& archive, int version, PageSettings& settings) {
  SerializeSettingsBlock(archive, 1, [&](StoredSettings& fields) {
    fields(settings.size);
    if (version >= 2) fields(settings.name);
    if (version >= 3) fields(settings.switches, settings.part);
    if (version >= 4) fields(settings.last);
  });
}

TEST(SettingsBlock, OfAnyProgramIsReadByAllOthersAsFarAsBothKnowIt) {
  // Every value differs from its default, so a field that was wrongly skipped or wrongly read
  // shows up.
  const PageSettings stored{2, "mine", {true, true}, 0.25F, 7};
  for (int writer = 1; writer <= 4; ++writer) {
    std::vector<uint8_t> bytes;
    CArchive archive(&bytes);
    PageSettings copy = stored;
    Serialize(archive, writer, copy);
    // Stands behind the block and must be found there by each reader, whether it knows fewer
    // fields than the writer or more.
    archive.Write<int32_t>(1234);
    archive.Close();
    for (int reader = 1; reader <= 4; ++reader) {
      SCOPED_TRACE(testing::Message() << writer << " read by " << reader);
      // Writer 4 and reader 2 share size and name; the other fields must keep their defaults.
      const int both = std::min(writer, reader);
      PageSettings expected, loaded;
      expected.size = stored.size;
      if (both >= 2) expected.name = stored.name;
      if (both >= 3) expected.switches = stored.switches;
      if (both >= 3) expected.part = stored.part;
      if (both >= 4) expected.last = stored.last;
      CArchive file{std::span<const uint8_t>(bytes)};
      Serialize(file, reader, loaded);
      EXPECT_EQ(loaded, expected);
      EXPECT_EQ(file.Read<int32_t>(), 1234);
    }
  }
}

}  // namespace
