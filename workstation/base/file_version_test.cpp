/*
 * Checks that the version noted for a file fits what was read from it, whatever the order of
 * reading and whatever happens to the file meanwhile. Each test reads through a CArchive, has it
 * note the version, and then compares that with a file on the disk. Change supplies the files that
 * differ, by one byte and with their size kept.
 */
#include "workstation/base/file_version.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <functional>

#include "workstation/base/archive.h"
#include "workstation/base/testing/test_folder.h"

namespace {

namespace fs = std::filesystem;

// Four whole blocks of 65,536 bytes and a shorter one of 37,856, so both kinds occur.
constexpr size_t kSize = 300'000;

void Read(CArchive& archive, size_t length) {
  std::vector<char> bytes(length);
  archive.ReadBytes(bytes.data(), length);
}

// Writes the file anew, a second later, with another byte at this place.
void Change(const std::string& file, size_t place) {
  std::string content = ContentOf(file);
  ++content.at(place);
  // The size stays the same, so only a different time makes IsFileChangedByOthers look at the
  // content at all.
  const auto time = fs::last_write_time(file) + std::chrono::seconds(1);
  WriteContent(file, content);
  fs::last_write_time(file, time);
}

TEST(FileVersion, IsTheSameHoweverTheFileWasRead) {
  const std::pair<const char*, std::function<void(CArchive&)>> ways[] = {
      {"through", [](CArchive& archive) { Read(archive, kSize); }},
      {"not at all", [](CArchive&) {}},
      {"in parts", [](CArchive& archive) {
         Read(archive, 10);
         archive.Skip(kSize / 2);
         Read(archive, 10);
         archive.Rewind();
         Read(archive, kSize / 2);
       }}};
  const TestFolder folder;
  const std::string file = folder / "run.pt3", copy = folder / "copy.pt3";
  for (const size_t buffer : {size_t{1000}, CArchive::kDefaultBufferSize}) {
    for (const auto& [way, read] : ways) {
      SCOPED_TRACE(way);
      WriteContent(file, std::string(kSize, 'a'));
      CArchive archive(file, CArchive::load, buffer);
      read(archive);
      archive.NoteFileVersion();
      fs::copy_file(file, copy, fs::copy_options::overwrite_existing);
      EXPECT_TRUE(HasFileComeFrom(file, copy));
      // Byte 150,000 is in the third block. It counts because a .pt3 file is hashed throughout; of
      // a recording such as .pt2 only the first and last blocks are.
      Change(copy, kSize / 2);
      EXPECT_FALSE(HasFileComeFrom(file, copy));
    }
  }
}

TEST(FileVersion, IsAnotherWhenTheFileWasChangedWhileItWasRead) {
  const TestFolder folder;
  const std::string file = folder / "run.pt3", other = folder / "other.pt3";
  for (const bool is_replaced : {true, false}) {
    SCOPED_TRACE(is_replaced);
    WriteContent(file, std::string(kSize, 'a'));
    CArchive archive(file, CArchive::load);
    Read(archive, kSize / 2);
    if (is_replaced) {
      fs::copy_file(file, other);
      Change(other, kSize - 1);
      fs::rename(other, file);
    } else {
      // This byte has been read already, so the version must rest on what was read then, not on a
      // second reading.
      Change(file, 0);
    }
    Read(archive, kSize / 2);
    archive.NoteFileVersion();
    EXPECT_TRUE(IsFileChangedByOthers(file));
  }
}

}  // namespace
