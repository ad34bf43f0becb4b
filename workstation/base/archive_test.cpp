/*
 * Checks the archive's byte layout, its buffering and its refusals. Layout tests store into a
 * vector and compare exact bytes, or load bytes written by hand; tests of locks, buffers and
 * system errors use real files in a test folder, and /dev/full. Several sizes are chosen to fall
 * just on either side of a limit in the code, so a change to a limit or to the buffering should be
 * checked against the numbers here.
 */
#include "workstation/base/archive.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/base/testing/test_folder.h"

namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using Data = std::vector<uint8_t>;

// Returns a text even when nothing was thrown, so a missing error shows up as a failed match on
// "no error". Exceptions of other kinds pass through.
template <typename Action>
std::string MessageOf(Action action) {
  try {
    action();
  } catch (const ArchiveError& error) {
    return error.what();
  }
  return "no error";
}

TEST(Archive, StoresValuesInLittleEndianOrder) {
  Data data;
  CArchive archive(&data);
  archive.Write<int32_t>(0x01020304);
  archive.Write<int16_t>(-2);
  archive.Write<float>(1.0F);
  archive.Write<uint8_t>(7);
  // -2 is 0xFFFE and 1.0F is 0x3F800000, each with its lowest byte first. The vector can be
  // examined without Close because nothing is buffered.
  EXPECT_THAT(data, ElementsAre(4, 3, 2, 1, 0xFE, 0xFF, 0, 0, 0x80, 0x3F, 7));
}

TEST(Archive, ReadsBackWhatItStoredWhateverTheBuffer) {
  const TestFolder folder;
  Data block(10'000);
  std::iota(block.begin(), block.end(), uint8_t{0});
  // Sizes 1 and 7 are smaller than the 8-byte values, 4096 is exceeded by the block, and 100,000
  // holds everything until Close.
  for (const size_t buffer : {1, 7, 4096, 100'000}) {
    CArchive out(folder / "file", CArchive::store, buffer);
    out.Write<int64_t>(-5);
    out.WriteBytes(block.data(), block.size());
    out.Write<double>(0.1);
    // Before Close, part of this may still be in the buffer; Position counts it all the same.
    EXPECT_EQ(out.Position(), 8 + 10'000 + 8);
    out.Close();

    CArchive in(folder / "file", CArchive::load, buffer);
    EXPECT_EQ(in.Size(), 8 + 10'000 + 8);
    EXPECT_EQ(in.Read<int64_t>(), -5);
    Data found(block.size());
    in.ReadBytes(found.data(), found.size());
    EXPECT_EQ(found, block);
    EXPECT_EQ(in.BytesLeft(), 8);
    EXPECT_EQ(in.Read<double>(), 0.1);
    EXPECT_EQ(in.BytesLeft(), 0);
    EXPECT_THROW(in.Read<uint8_t>(), ArchiveEndError);
  }
}

TEST(Archive, SkipsAndRewindsInsideAndBeyondItsBuffer) {
  const TestFolder folder;
  Data block(256);
  std::iota(block.begin(), block.end(), uint8_t{0});
  WriteContent(folder / "file", {block.begin(), block.end()});
  CArchive file(folder / "file", CArchive::load, 16);
  CArchive memory{std::span<const uint8_t>(block)};
  for (CArchive* archive : {&file, &memory}) {
    EXPECT_EQ(archive->Read<uint8_t>(), 0);
    archive->Skip(3);
    EXPECT_EQ(archive->Read<uint8_t>(), 4);
    // Five bytes are consumed, so this goes to 105, far beyond the 16 bytes that the file archive
    // has buffered.
    archive->Skip(100);
    EXPECT_EQ(archive->Position(), 105);
    EXPECT_EQ(archive->Read<uint8_t>(), 105);
    EXPECT_EQ(archive->BytesLeft(), 150);
    // One byte more than the 150 left. Skip checks before it moves anything.
    EXPECT_THROW(archive->Skip(151), ArchiveEndError);
    archive->Rewind();
    EXPECT_EQ(archive->Read<uint8_t>(), 0);
    EXPECT_EQ(archive->BytesLeft(), 255);
  }
}

TEST(Archive, StringsCarryTheirLengthIn16BitUnits) {
  // The lengths lie on both sides of each change of form: 254 is the last in one byte, 0xFFFD the
  // last in 16 bits, and 0xFFFE already needs 32. `start` holds the mark and the length without
  // the text.
  const struct {
    size_t length;
    Data start;
  } cases[] = {
      {0, {0xFF, 0xFE, 0xFF, 0x00}},
      {254, {0xFF, 0xFE, 0xFF, 0xFE}},
      {255, {0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0x00}},
      {0xFFFD, {0xFF, 0xFE, 0xFF, 0xFF, 0xFD, 0xFF}},
      {0xFFFE, {0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFE, 0xFF, 0x00, 0x00}},
      {0x10000, {0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0x00, 0x00, 0x01, 0x00}},
  };
  for (const auto& [length, start] : cases) {
    SCOPED_TRACE(length);
    const std::string text(length, 'x');
    Data data;
    CArchive(&data).WriteString(text);
    ASSERT_EQ(data.size(), start.size() + 2 * length);
    EXPECT_EQ(Data(data.begin(), data.begin() + static_cast<ptrdiff_t>(start.size())), start);
    CArchive archive{std::span<const uint8_t>(data)};
    EXPECT_EQ(archive.ReadString(), text);
    EXPECT_EQ(archive.BytesLeft(), 0);
  }
}

TEST(Archive, KeepsTextOfEveryScript) {
  // The zero byte in the middle shows that the stored length decides where the text ends, not a
  // terminator.
  const std::string text = "Prise é 02 – 撮影 \U0001F3AC" + std::string(1, '\0') + "end";
  Data data;
  CArchive(&data).WriteString(text);
  EXPECT_EQ(CArchive{std::span<const uint8_t>(data)}.ReadString(), text);

  data.clear();
  CArchive(&data).WriteString("\U0001F3AC");
  // One character outside the 16-bit range becomes the surrogates D83C and DFAC, so the stored
  // length is 2 units.
  EXPECT_THAT(data, ElementsAre(0xFF, 0xFE, 0xFF, 2, 0x3C, 0xD8, 0xAC, 0xDF));
}

TEST(Archive, ReadsThe8BitStringsOfOlderFiles) {
  // Without the mark the bytes are Windows-1252, where 0x80 is the euro sign and 0xE9 is é.
  const Data brief = {3, 'a', 0x80, 0xE9};
  EXPECT_EQ(CArchive{std::span<const uint8_t>(brief)}.ReadString(), "a€é");
  // 0xFF leads to a 16-bit length, 0x012C = 300, still without the mark of a wide text.
  Data longer = {0xFF, 0x2C, 0x01};
  longer.insert(longer.end(), 300, 'b');
  EXPECT_EQ(CArchive{std::span<const uint8_t>(longer)}.ReadString(), std::string(300, 'b'));
}

TEST(Archive, RefusesForgedLengthsBeforeAnythingIsAllocated) {
  // The first two announce 0x7FFFFFFF and 0xFFFFFFFF wide units, the third 2 units with only 3
  // bytes left, the fourth 0xFFFFFFFF narrow bytes, the last 5 where there are 2. ArchiveDataError
  // rather than ArchiveEndError shows that the count check refused them before any text was read.
  const Data forged[] = {
      {0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0x7F, 'a', 0},
      {0xFF, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 'a', 0},
      {0xFF, 0xFE, 0xFF, 2, 'a', 0, 'b'},
      {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 'a'},
      {5, 'a', 'b'},
  };
  for (const Data& data : forged) {
    EXPECT_THROW(CArchive{std::span<const uint8_t>(data)}.ReadString(), ArchiveDataError);
  }
}

TEST(Archive, ChecksCountsAgainstTheBytesThatAreThere) {
  Data data;
  CArchive out(&data);
  out.WriteCount(3);
  out.Write<int32_t>(1);
  out.Write<int32_t>(2);
  out.Write<int32_t>(3);
  // The count is checked before it is written, so the vector still holds just the 16 bytes that
  // are read below.
  EXPECT_THROW(out.WriteCount(size_t{1} << 31), ArchiveDataError);

  CArchive in{std::span<const uint8_t>(data)};
  EXPECT_EQ(in.ReadCount(4), 3);
  // The count itself has been consumed, so 12 bytes are left: 12 entries of 1 byte fit exactly, 4
  // of 4 bytes would need 16.
  EXPECT_EQ(in.CheckCount(12, 1), 12);
  EXPECT_THROW(in.CheckCount(4, 4), ArchiveDataError);
  EXPECT_THROW(in.CheckCount(-1, 4), ArchiveDataError);
  // A product that would wrap around.
  EXPECT_THROW(in.CheckCount(int64_t{1} << 62, 8), ArchiveDataError);
}

TEST(Archive, EveryTruncationIsAnErrorAndNothingWorse) {
  Data whole;
  CArchive out(&whole);
  out.WriteString("A title");
  out.WriteCount(2);
  out.Write<double>(1);
  out.Write<double>(2);
  // Stops short of the full size, which would read without an error. The kind of error depends on
  // the cut: inside the mark the data ends too early, while after 30 of the 38 bytes the count of
  // 2 doubles no longer fits the 8 bytes left.
  for (size_t length = 0; length < whole.size(); ++length) {
    CArchive in{std::span<const uint8_t>(whole).first(length)};
    const auto read_all = [&] {
      in.ReadString();
      for (size_t i = in.ReadCount(sizeof(double)); i > 0; --i) in.Read<double>();
    };
    EXPECT_THROW(read_all(), ArchiveError) << length;
  }
}

TEST(Archive, RefusesTheOtherDirectionAndWorkAfterClosing) {
  const TestFolder folder;
  CArchive out(folder / "file", CArchive::store);
  EXPECT_THROW(out.Read<int32_t>(), ArchiveModeError);
  EXPECT_THROW(out.BytesLeft(), ArchiveModeError);
  out.Write<int32_t>(1);
  out.Close();
  // The position outlives the closing.
  EXPECT_EQ(out.Position(), 4);
  EXPECT_THROW(out.Write<int32_t>(2), ArchiveModeError);

  CArchive in(folder / "file", CArchive::load);
  EXPECT_THROW(in.Write<int32_t>(1), ArchiveModeError);
  // Now the buffer holds three unread bytes. Writing must still be refused, and after Close these
  // bytes must no longer be readable.
  in.Read<uint8_t>();
  EXPECT_THROW(in.Write<int32_t>(1), ArchiveModeError);
  in.Close();
  EXPECT_THROW(in.Read<uint8_t>(), ArchiveModeError);
}

TEST(Archive, ASecondWriterIsRefusedAndDestroysNothing) {
  const TestFolder folder;
  const std::string path = folder / "recording";
  // With a buffer of one byte the value goes to the file at once, so a second writer that emptied
  // the file would destroy it.
  CArchive first(path, CArchive::store, 1);
  first.Write<int32_t>(42);
  // Locks of flock belong to the opened file, so two archives in one process exclude each other as
  // two programs would.
  EXPECT_THAT(MessageOf([&] { CArchive second(path, CArchive::store); }), HasSubstr("in use"));
  EXPECT_THAT(MessageOf([&] { CArchive reader(path, CArchive::load); }),
              HasSubstr("being written"));
  first.Write<int32_t>(43);
  first.Close();

  CArchive reader(path, CArchive::load);
  CArchive another_reader(path, CArchive::load);
  // Readers share their lock but keep a writer out; the 42 read next shows that the refused writer
  // left the content alone.
  EXPECT_THROW(CArchive(path, CArchive::store), ArchiveFileError);
  EXPECT_EQ(reader.Read<int32_t>(), 42);
  EXPECT_EQ(another_reader.Size(), 8);
}

TEST(Archive, SaysWhatIsWrongWithAFile) {
  const TestFolder folder;
  EXPECT_EQ(MessageOf([&] { CArchive(folder / "none", CArchive::load); }),
            "\"" + folder / "none" + "\" can't be opened: there is no such file or folder.");
  // A folder can be opened for reading, so the archive's own check refuses it; for writing, the
  // system already does.
  EXPECT_THAT(MessageOf([&] { CArchive(folder.path(), CArchive::load); }), HasSubstr("a file"));
  EXPECT_THAT(MessageOf([&] { CArchive(folder.path(), CArchive::store); }), HasSubstr("a folder"));
}

TEST(Archive, AFullDiskIsReportedNoLaterThanAtTheEnd) {
  CArchive archive("/dev/full", CArchive::store);
  archive.Write<int32_t>(1);  // still in the buffer
  // Every write to this device fails for lack of space, and the four bytes first leave the buffer
  // here.
  EXPECT_THAT(MessageOf([&] { archive.Close(); }), HasSubstr("the disk is full"));
}

TEST(Archive, AnErrorStaysUntilTheEndEvenWhenThereIsRoomAgain) {
  const TestFolder folder;
  CArchive archive(folder / "file", CArchive::store, 16);
  const Data block(1000);
  {
    const SmallDisk disk(500);
    // The block is larger than the buffer and goes straight to the file, so the failure occurs
    // while the small disk is in force.
    EXPECT_THROW(archive.WriteBytes(block.data(), block.size()), ArchiveFileError);
  }
  // There is room again, but the kept failure refuses the write; otherwise the file would go on
  // after a gap.
  EXPECT_THROW(archive.WriteBytes(block.data(), block.size()), ArchiveFileError);
  EXPECT_THROW(archive.Close(), ArchiveFileError);
}

}  // namespace
