/*
 * Pins down the bytes of the header, when a file counts as having none, and how the serializer's
 * values lie in an archive. Most cases run on bytes in memory. Those that involve real files write
 * them to a test folder first. After a header is read, the number of bytes left shows whether
 * reading goes on behind it or starts over.
 */
#include "workstation/base/mocap_archive.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "workstation/base/testing/test_folder.h"

namespace {

using ::testing::ElementsAre;
using Data = std::vector<uint8_t>;

TEST(MoCapArchive, WritesTheKindOfFileAndItsVersion) {
  Data data;
  CMoCapArchive archive(&data, "/takes/Walk.v2.Pt2");
  archive.WriteHeader(9);
  // Only the last extension counts, so ".v2" plays no part. The version follows with its lowest
  // byte first.
  EXPECT_THAT(data, ElementsAre(0x4B, 0x50, 0x54, 0x32, 9, 0, 0, 0));
  EXPECT_EQ(archive.version, 9);
}

TEST(MoCapArchive, FilesWithoutAThreeLetterExtensionHaveNoHeader) {
  for (const char* path : {"", "/takes/walk", "/takes.pt2/walk", "/takes/walk.pt", "walk.taken"}) {
    Data data;
    CMoCapArchive(&data, path).WriteHeader(3);
    EXPECT_TRUE(data.empty()) << path;

    // These bytes would be a valid header for a .pt2 file; under these paths they must stay
    // content.
    data = {'K', 'P', 'T', '2', 9, 0, 0, 0};
    CMoCapArchive archive(std::span<const uint8_t>(data), path);
    EXPECT_EQ(archive.ReadHeader(), -1) << path;
    EXPECT_EQ(archive.BytesLeft(), 8) << path;
  }
}

TEST(MoCapArchive, ReadsFilesFromBeforeTheHeaderFromTheirFirstByte) {
  // Nine bytes left out of nine means that the archive was rewound. Version 0 is valid, while -2
  // is reported as -1.
  const struct {
    Data data;
    int32_t version;
    uint64_t left;
  } cases[] = {
      {{'K', 'P', 'T', '2', 9, 0, 0, 0, 1}, 9, 1},
      {{'K', 'P', 'T', '2', 0, 0, 0, 0}, 0, 0},
      {{'K', 'P', 'T', '2', 0xFF, 0xFF, 0xFF, 0xFF, 1}, -1, 9},
      {{'K', 'P', 'T', '2', 0xFE, 0xFF, 0xFF, 0xFF, 1}, -1, 9},
      {{'K', 'P', 'T', '3', 8, 0, 0, 0, 1}, -1, 9},
      {{12, 0, 0, 0, 1, 2, 3, 4, 5}, -1, 9},
      {{'K', 'P', 'T'}, -1, 3},
  };
  const TestFolder folder;
  for (const auto& [data, version, left] : cases) {
    CMoCapArchive memory(std::span<const uint8_t>(data), "walk.pt2");
    EXPECT_EQ(memory.ReadHeader(), version);
    EXPECT_EQ(memory.BytesLeft(), left);

    WriteContent(folder / "walk.PT2", {data.begin(), data.end()});
    CMoCapArchive file(folder / "walk.PT2", CArchive::load, 2);
    EXPECT_EQ(file.ReadHeader(), version);
    EXPECT_EQ(file.version, version);
    EXPECT_EQ(file.BytesLeft(), left);
  }
}

TEST(ArchiveSerializer, CarriesTheLibrarysObjects) {
  Data data;
  CArchive out(&data);
  CArchiveSerializer writer(out);
  writer.WriteInt(-7);
  writer.WriteShort(-2);
  writer.WriteBool(true);
  writer.WriteDouble(0.1);
  writer.WriteString("lens", 10);
  writer.WriteData("raw", 3);
  // "lens" takes five bytes for its four letters, which makes 23 in all.
  EXPECT_EQ(data.size(), 4 + 2 + 1 + 8 + 5 + 3);

  CArchive in{std::span<const uint8_t>(data)};
  CArchiveSerializer reader(in);
  // Written with WriteInt: both are four bytes wide, so either reads the other's values.
  EXPECT_EQ(reader.ReadLong(), -7);
  EXPECT_EQ(reader.ReadShort(), -2);
  EXPECT_TRUE(reader.ReadBool());
  EXPECT_EQ(reader.ReadDouble(), 0.1);
  char text[10];
  EXPECT_EQ(reader.ReadString(text, 10), 5);
  EXPECT_STREQ(text, "lens");
  EXPECT_EQ(reader.Size(), 0);
  EXPECT_EQ(reader.Remaining(), 0);
  // Ten bytes are asked for and the last three arrive, which leaves nothing for the int below.
  EXPECT_EQ(reader.ReadData(text, 10), 3);
  EXPECT_THROW(reader.ReadInt(), ArchiveEndError);
}

TEST(ArchiveSerializer, IsAtTheEndOnlyWhenNotEvenAnIntIsLeft) {
  const TestFolder folder;
  WriteContent(folder / "file", std::string(9, 'x'));
  CArchive archive(folder / "file", CArchive::load);  // buffers the whole file at once
  CArchiveSerializer reader(archive);
  EXPECT_FALSE(reader.IsEOF());
  reader.ReadInt();
  reader.ReadByte();
  // Of nine bytes, 9 - 4 - 1 = 4 are left, just enough for an int; one more byte read leaves
  // three.
  EXPECT_FALSE(reader.IsEOF());
  reader.ReadByte();
  EXPECT_TRUE(reader.IsEOF());
}

}  // namespace
