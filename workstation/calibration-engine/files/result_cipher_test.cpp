#include "workstation/calibration-engine/files/result_cipher.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <set>
#include <vector>

#include "workstation/base/archive.h"
#include "workstation/base/settings.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/text.h"
#include "workstation/calibration-engine/calibration.h"

namespace {

using Data = std::vector<uint8_t>;

Data Counting(size_t size) {
  Data data(size);
  std::iota(data.begin(), data.end(), uint8_t{0});
  return data;
}

TEST(ResultCipher, RestoresDataOfAnyLength) {
  for (const int size : {0, 8, 8480, 100'000}) {
    const Data plain = Counting(static_cast<size_t>(size));
    Data data = plain;
    data.reserve(1);
    ASSERT_TRUE(EncryptCalibrationResult(data.data(), size));
    EXPECT_EQ(data == plain, size == 0);
    ASSERT_TRUE(DecryptCalibrationResult(data.data(), size));
    EXPECT_EQ(data, plain);
    EncryptProfile(data);
    DecryptProfile(data);
    EXPECT_EQ(data, plain);
  }
}

// Files and blocks must stay readable for ever.
TEST(ResultCipher, NeverChanges) {
  const Settings defaults("");
  const auto enciphered = [](const CipherKeys& keys) {
    Data data = Counting(24);
    ResultCipher(keys).Encipher(data);
    std::string digits;
    for (const uint8_t byte : data) digits += Format("%02x", byte);
    return digits;
  };
  EXPECT_EQ(enciphered(ReadResultCipherKeys(defaults)),
            "ec743fb46323b2d25d19257ed75ee052cb3a45b7c14cf495");
  EXPECT_EQ(enciphered(ReadFileCipherKeys(defaults)),
            "cbb7342f6cc27da87d946e4233f11122780912eca7caac6d");
}

TEST(ResultCipher, HidesRepetition) {
  Data data(8480);
  ASSERT_TRUE(EncryptCalibrationResult(data.data(), 8480));
  std::set<uint64_t> blocks;
  for (size_t i = 0; i < data.size(); i += 8) {
    uint64_t block = 0;
    std::memcpy(&block, &data[i], sizeof(block));
    blocks.insert(block);
  }
  EXPECT_GT(blocks.size(), 100u);
}

TEST(ResultCipher, RefusesPartsOfBlocks) {
  Data data = Counting(8484);
  EXPECT_FALSE(EncryptCalibrationResult(data.data(), 8484));
  EXPECT_FALSE(DecryptCalibrationResult(data.data(), 8484));
  EXPECT_FALSE(DecryptCalibrationResult(data.data(), -8));
  EXPECT_FALSE(EncryptCalibrationResult(nullptr, 8480));
  EXPECT_THROW(EncryptProfile(data), ArchiveDataError);
  EXPECT_THROW(DecryptProfile(data), ArchiveDataError);
  EXPECT_THROW(DecryptProfile({}), ArchiveDataError);
  EXPECT_EQ(data, Counting(8484));
}

TEST(ResultCipher, TakesItsKeysFromTheSettings) {
  const TestFolder folder;
  std::string own;
  for (int i = 0; i < 32; ++i) own += "1F07";
  WriteContent(folder / "own.ini", "[Settings]\nResultCipherKeys=" + own + "\n");
  WriteContent(folder / "wrong.ini", "[Settings]\nResultCipherKeys=" + own.substr(1) + "\n");

  const CipherKeys keys = ReadResultCipherKeys(Settings(folder / "own.ini"));
  EXPECT_EQ(keys[0], 0xF1);
  EXPECT_EQ(keys[63], 0x70);
  EXPECT_EQ(ReadResultCipherKeys(Settings(folder / "wrong.ini")),
            ReadResultCipherKeys(Settings("")));
}

}  // namespace
