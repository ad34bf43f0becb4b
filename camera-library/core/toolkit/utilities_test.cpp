/*
 * Checks the helpers with short literals and the file functions with a real five-byte file. The
 * fixture makes that file in a folder of its own before each test that uses it and removes the
 * folder afterwards.
 */
#include "camera-library/core/toolkit/utilities.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace {

TEST(CoreUtilities, ComparesTextsWithAndWithoutCase) {
  EXPECT_TRUE(Core::CaselessCompare("Camera", "cAMERA"));
  EXPECT_FALSE(Core::CaselessCompare("abc", "abcd"));
  EXPECT_FALSE(Core::CaselessCompare("[", "{")) << "only letters have a case";
  EXPECT_TRUE(Core::StringCompare("Camera", "Camera"));
  EXPECT_FALSE(Core::StringCompare("Camera", "camera"));
}

TEST(CoreUtilities, WritesAndReadsHexadecimalDigits) {
  // Room for the longest result, eight digits and the terminator.
  char text[9];
  Core::Hex8BitValue(0x1AF, text);
  EXPECT_STREQ(text, "AF");
  Core::Hex24BitValue(0x7F01ABCD, text);
  EXPECT_STREQ(text, "01ABCD");
  // All 32 bits of -1 are set, so each digit is F.
  Core::Hex32BitValue(-1, text);
  EXPECT_STREQ(text, "FFFFFFFF");
  Core::Hex24BitColorValue(0x332211, text);
  EXPECT_STREQ(text, "112233");
  EXPECT_EQ(Core::HexValue('b'), 11);
  EXPECT_EQ(Core::HexValue('F'), 15);
  EXPECT_EQ(Core::HexValue('7'), 7);
  EXPECT_EQ(Core::HexValue('g'), 0);
}

TEST(CoreUtilities, CopiesTextsOnlyAsFarAsTheBufferGoes) {
  char buffer[] = "......";
  Core::strncpy(buffer, "abcdef", 4);
  // Comparing six bytes shows that the terminator is at index 3 and that the dots behind it are
  // untouched. The length is given because the literal holds a zero.
  EXPECT_EQ(std::string(buffer, 6), std::string("abc\0..", 6));
  Core::strncpy(buffer, "x", 4);
  EXPECT_STREQ(buffer, "x");
  // With size 0 there is no room even for a terminator, so the buffer keeps its text.
  Core::strncpy(buffer, "y", 0);
  EXPECT_STREQ(buffer, "x");
}

TEST(CoreUtilities, MeasuresTheShareOfDifferentBytes) {
  const auto difference = [](const std::string& a, const std::string& b) {
    return Core::CalculateDifference(reinterpret_cast<const uint8_t*>(a.data()), a.size(),
                                     reinterpret_cast<const uint8_t*>(b.data()), b.size());
  };
  EXPECT_FLOAT_EQ(difference("abcd", "abXd"), 0.25f);
  EXPECT_FLOAT_EQ(difference("abc", "abcde"), 2.0f / 3.0f);
  EXPECT_FLOAT_EQ(difference("abcde", "abc"), 2.0f / 3.0f);
  // One surplus byte over a length of 0 is infinite; 0 over 0 is not a number.
  EXPECT_TRUE(std::isinf(difference("", "a")));
  EXPECT_TRUE(std::isnan(difference("", "")));
}

class LoadFile : public testing::Test {
 protected:
  void SetUp() override {
    // The process number keeps test runs at the same time out of each other's folder.
    folder_ = testing::TempDir() + "core_utilities_test_" + std::to_string(getpid());
    std::filesystem::create_directories(folder_);
    file_ = folder_ + "/file.bin";
    // The temporary stream closes at the end of the statement, so the bytes are in the file before
    // a test reads it.
    std::ofstream(file_, std::ios::binary) << "12345";
  }
  void TearDown() override { std::filesystem::remove_all(folder_); }

  std::string folder_;
  std::string file_;
  uint8_t buffer_[8] = {};
  // A value that no load here produces, so a failure that writes the size shows.
  size_t size_ = 99;
};

TEST_F(LoadFile, ReadsTheWholeFile) {
  EXPECT_EQ(Core::LoadFile(file_.c_str(), buffer_, 5, &size_), 0);
  EXPECT_EQ(size_, 5u);
  // The file fills five of eight zeroed bytes; the sixth serves as the terminator.
  EXPECT_STREQ(reinterpret_cast<char*>(buffer_), "12345");
  EXPECT_EQ(Core::LoadFile(file_.c_str(), buffer_, 5), 0) << "the size is optional";
  EXPECT_EQ(Core::FileSize(file_.c_str()), 5u);
}

TEST_F(LoadFile, TellsWhyItCouldNot) {
  EXPECT_EQ(Core::LoadFile(file_.c_str(), buffer_, 4, &size_), 1);
  // The capacity is checked before anything is read.
  EXPECT_EQ(buffer_[0], 0);
  const std::string missing = file_ + ".missing";
  for (const std::string& name : {missing, folder_}) {
    EXPECT_EQ(Core::LoadFile(name.c_str(), buffer_, sizeof(buffer_), &size_), 2) << name;
    EXPECT_FALSE(Core::FileExists(name.c_str()));
    EXPECT_EQ(Core::FileSize(name.c_str()), 0u);
  }
  EXPECT_EQ(size_, 99u);
}

// Files of this kind claim a page of bytes but hold fewer.
TEST_F(LoadFile, ReportsAFileThatEndsEarly) {
  const char* const name = "/sys/devices/system/cpu/online";
  if (Core::FileSize(name) <= 1) GTEST_SKIP() << "no such file here";
  // As large as the claimed size, so the capacity check passes and the short read decides the
  // result.
  std::vector<uint8_t> buffer(Core::FileSize(name));
  EXPECT_EQ(Core::LoadFile(name, buffer.data(), buffer.size(), &size_), 2);
  EXPECT_EQ(size_, 99u);
}

}  // namespace
