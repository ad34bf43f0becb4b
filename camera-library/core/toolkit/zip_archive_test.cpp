/*
 * Exercises reading and rewriting zip archives in memory, then against the zip and unzip programs.
 * Put and Get wrap the two functions for strings: they return the result or "failed", and on
 * failure also check that the output stayed empty. Most tests build their archive with Put and
 * chain it from call to call, so each result is the input of the next step.
 */
#include "camera-library/core/toolkit/zip_archive.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "camera-library/core/toolkit/serializer.h"

namespace {

using Core::cSerializer;

void Write(cSerializer& target, const std::string& bytes) {
  target.WriteData(bytes.data(), bytes.size());
}

// Relies on Remaining, so it suits only a serializer that knows its length.
std::string Rest(cSerializer& source) {
  std::string bytes(source.Remaining(), '\0');
  source.ReadData(bytes.data(), bytes.size());
  return bytes;
}

// The archive with one file put into it; "failed" when that is refused.
std::string Put(const std::string& archive, const char* name, const std::string& content) {
  cSerializer old_archive, new_archive, file;
  Write(old_archive, archive);
  Write(file, content);
  if (Core::WriteFileToZip(name, old_archive, new_archive, file)) return Rest(new_archive);
  EXPECT_EQ(new_archive.Size(), 0u) << "a refusal must not touch the output";
  return "failed";
}

std::string Get(const std::string& archive, const char* name) {
  cSerializer source, output;
  Write(source, archive);
  if (Core::ReadFileFromZip(name, source, output)) return Rest(output);
  EXPECT_EQ(output.Size(), 0u) << "a failure must not touch the output";
  return "failed";
}

// Starts from a fixed state, so equal sizes give equal bytes in every call. The top byte of each
// state is taken, which gives data that hardly compresses.
std::string Noise(size_t size) {
  std::string noise(size, '\0');
  uint32_t state = 1;
  for (char& c : noise) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
  return noise;
}

TEST(ZipArchive, ReplacesOneFileAndKeepsTheOthers) {
  // 500,000 bytes exceed the 64 KiB piece size, so copying this entry takes at least eight pieces.
  // The first part hardly shrinks, the second shrinks a lot.
  const std::string big = Noise(200'000) + std::string(300'000, 'x');
  std::string archive = Put("", "a.txt", "old");
  archive = Put(archive, "b.txt", big);
  archive = Put(archive, "empty", "");
  // The old entry is skipped while the others are copied, and the new one is written after them.
  archive = Put(archive, "a.txt", "new");
  EXPECT_EQ(Get(archive, "a.txt"), "new");
  EXPECT_EQ(Get(archive, "b.txt"), big);
  EXPECT_EQ(Get(archive, "empty"), "");
  EXPECT_EQ(Get(archive, "missing"), "failed");
  EXPECT_EQ(archive.find("old"), std::string::npos);
}

TEST(ZipArchive, MindsTheCaseWhenWritingAndPrefersItWhenReading) {
  std::string archive = Put("", "CALIBRATION.CAL", "capitals");
  EXPECT_EQ(Get(archive, "calibration.cal"), "capitals");
  // The names differ in case, so the old entry is kept and the archive now has two.
  archive = Put(archive, "calibration.cal", "small");
  EXPECT_EQ(Get(archive, "CALIBRATION.CAL"), "capitals");
  EXPECT_EQ(Get(archive, "calibration.cal"), "small");
  // Neither name matches exactly. Copied entries come before the new one, so the capitals are
  // found first.
  EXPECT_EQ(Get(archive, "Calibration.cal"), "capitals") << "the first of several";
}

TEST(ZipArchive, StartsAtTheReadPosition) {
  const std::string zip = Put("", "caldata.dat", "content");
  cSerializer stream, output;
  stream.WriteInt(35071);
  Write(stream, zip);
  stream.ReadInt();
  ASSERT_TRUE(Core::ReadFileFromZip("caldata.dat", stream, output));
  EXPECT_EQ(Rest(output), "content");

  // The first call read the stream to its end, so it has to be rewound and the number skipped
  // again.
  stream.ResetReadPointer();
  stream.ReadInt();
  cSerializer updated, file;
  Write(file, "more");
  // Moves the read position off the start; WriteFileToZip resets it before it reads the content.
  file.ReadByte();
  ASSERT_TRUE(Core::WriteFileToZip("more.dat", stream, updated, file));
  const std::string archive = Rest(updated);
  EXPECT_EQ(Get(archive, "caldata.dat"), "content");
  EXPECT_EQ(Get(archive, "more.dat"), "more") << "the whole content counts, read or not";
}

// A stream over a file, say, can't tell its length.
struct EndlessSerializer : cSerializer {
  // With nothing announced, reading has to go on until a piece comes back short.
  size_t Size() const override { return 0; }
  size_t Remaining() const override { return 0; }
};

TEST(ZipArchive, TakesStreamsOfUnknownLength) {
  const std::string big = Noise(200'000);
  EndlessSerializer old_archive, file;
  Write(old_archive, Put("", "kept", big));
  // 200,001 bytes make three full pieces of 65,536 and one of 3,393.
  Write(file, big + "2");
  cSerializer updated;
  ASSERT_TRUE(Core::WriteFileToZip("new", old_archive, updated, file));
  const std::string archive = Rest(updated);
  EXPECT_EQ(Get(archive, "kept"), big);
  EXPECT_EQ(Get(archive, "new"), big + "2");
}

TEST(ZipArchive, RefusesWhatIsNoArchive) {
  for (const std::string& bytes : {std::string("x"), std::string(100, '\xFF'), Noise(100'000)}) {
    EXPECT_EQ(Get(bytes, "a"), "failed");
    EXPECT_EQ(Put(bytes, "a", "content"), "failed");
  }
}

// Whichever byte is damaged or missing: the right content comes out or none, and a damaged file is
// never carried over into a new archive as if it were sound.
TEST(ZipArchive, NeverDeliversDamagedContent) {
  const std::string content = "a calibration that took an hour " + Noise(40);
  const std::string archive = Put("", "kept", content);
  // A local header has 30 bytes and the name "kept" 4, so the compressed data starts at 34.
  const std::string compressed = archive.substr(34, 40);
  for (size_t i = 0; i < archive.size(); ++i) {
    SCOPED_TRACE(i);
    std::string damaged = archive;
    damaged[i] = static_cast<char>(damaged[i] ^ 0xFF);
    EXPECT_THAT(Get(damaged, "kept"), testing::AnyOf("failed", content));
    // Damage to a field such as the date may go unnoticed. Then the content is compressed again in
    // the same way, so the same bytes must appear in the new archive.
    EXPECT_THAT(Put(damaged, "other", "x"),
                testing::AnyOf("failed", testing::HasSubstr(compressed)));
    // The end record comes last in an archive, so each shortened copy lacks at least part of it.
    EXPECT_EQ(Get(archive.substr(0, i), "kept"), "failed");
  }
}

TEST(ZipArchive, DeliversNoMoreThanTheCallerCanUse) {
  const auto fits = [](const std::string& archive, size_t largest_size) {
    cSerializer source, output;
    Write(source, archive);
    return Core::ReadFileFromZip("big", source, output, largest_size);
  };
  // In this size the third byte from the low end is 1; clearing it turns 0x10100 into 0x100.
  std::string archive = Put("", "big", std::string(0x10100, 'x'));
  EXPECT_TRUE(fits(archive, 0x10100));
  EXPECT_FALSE(fits(archive, 0x100FF));
  // Both of its headers claim that it has 0x100 bytes.
  archive[24] = archive[archive.rfind("PK\1\2") + 26] = 0;
  // The declared size now passes the limit, so the refusal has to come from extraction, which
  // checks the real size and the checksum.
  EXPECT_FALSE(fits(archive, 0x100));
}

bool RunShell(const std::string& command) {
  // The redirection applies to the last command of a line, so an earlier part of a pipe has to
  // silence itself.
  return std::system((command + " >/dev/null 2>&1").c_str()) == 0;
}

// A file that can't be opened gives an empty string, which then fails the comparison.
std::string FileContent(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

TEST(ZipArchive, WorksWithTheArchivesOfOtherPrograms) {
  if (!RunShell("command -v zip") || !RunShell("command -v unzip"))
    GTEST_SKIP() << "needs zip and unzip";
  const std::filesystem::path folder =
      std::filesystem::path(testing::TempDir()) / ("zip_archive_test_" + std::to_string(getpid()));
  // Removes leftovers first, since zip would update an archive that exists already.
  std::filesystem::remove_all(folder);
  std::filesystem::create_directories(folder / "inner");
  const std::string text(100'000, 'k');
  std::ofstream(folder / "inner" / "kept.txt") << text;
  std::ofstream(folder / "replaced.txt") << "old";
  std::ofstream(folder / "stored.bin") << Noise(5000);
  const std::string in_folder = "cd '" + folder.string() + "' && ";
  // The comment is stored behind the end record, so the reader has to search backwards for that
  // record.
  ASSERT_TRUE(
      RunShell(in_folder + "printf comment | zip -r -z made.zip inner replaced.txt stored.bin"));

  // Written into a pipe, the sizes follow the data.
  ASSERT_TRUE(RunShell(
      in_folder + "(zip -r - inner replaced.txt stored.bin | cat) 2>/dev/null | dd of=piped.zip"));
  for (const char* name : {"made.zip", "piped.zip"}) {
    SCOPED_TRACE(name);
    const std::string archive = FileContent(folder / name);
    EXPECT_EQ(Get(archive, "inner/kept.txt"), text);
    std::ofstream(folder / "changed.zip", std::ios::binary) << Put(archive, "replaced.txt", "new");
    EXPECT_TRUE(RunShell(in_folder + "unzip -t changed.zip"));
    // The folder is removed for the second round, because unzip asks before it overwrites files.
    EXPECT_TRUE(RunShell(in_folder + "rm -rf out && unzip -d out changed.zip"));
    EXPECT_EQ(FileContent(folder / "out" / "inner" / "kept.txt"), text);
    EXPECT_EQ(FileContent(folder / "out" / "replaced.txt"), "new");
    // Made anew here, and equal to the stored bytes because the generator's start is fixed.
    EXPECT_EQ(FileContent(folder / "out" / "stored.bin"), Noise(5000));
  }
  std::filesystem::remove_all(folder);
}

}  // namespace
