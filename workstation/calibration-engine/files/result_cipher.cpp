/*
 * Enciphers and deciphers calibration data in place, with one set of keys for result blocks and
 * another for profile files. A set has 64 bytes, read from the settings or taken from the
 * defaults: the first 32 go to the block cipher, and two groups of 16 to the scrambling before and
 * after it. Each of the two ciphers is built on its first use and shared by later calls. The
 * functions for results answer bad input with false, those for profiles throw.
 */
#include "workstation/calibration-engine/files/result_cipher.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <random>
#include <string>

#include "camera-library/core/toolkit/utilities.h"
#include "workstation/base/archive.h"
#include "workstation/base/log.h"
#include "workstation/base/settings.h"
#include "workstation/calibration-engine/run/engine_output.h"

namespace {

// Everything down to InitialTables was chosen once, at random. Other values make every stored
// calibration unreadable.
constexpr const char* kDefaultResultKeys =
    "f18ac4975e4ee2b8bac95c185d61ee23ade94443f8e297eb335b37e6628b1907"
    "f248dd06c315db4ad02d902411d4cdbeed280c90320f1f87be3399c30bef6f2f";
constexpr const char* kDefaultFileKeys =
    "3ffcb1b12e2023e6f1b1de25c7367a0f5764a8cfbd2366e4e0606bdb9342ccd5"
    "3faf2bc8f7b7c61d6318be899bedd5668afdf7bc982e313f5e606afaf02cd173";

constexpr std::array<uint8_t, 16> kScramblerTable = {
    0x9A, 0xE8, 0xAE, 0xC6, 0xB0, 0x1F, 0x6C, 0x8C, 0x44, 0x13, 0x74, 0x82, 0x5D, 0xB8, 0xF9, 0x43};
constexpr uint8_t kScramblerStart = 0x94;

// The round keys are drawn before the substitutions. Another order would give the tables other
// words, and data stored earlier could no longer be deciphered.
BlockCipher::Tables InitialTables() {
  std::mt19937 words(35071);  // its sequence is the same everywhere
  BlockCipher::Tables tables;
  for (uint32_t& word : tables.round_keys) word = words();
  for (auto& substitution : tables.substitutions) {
    for (uint32_t& word : substitution) word = words();
  }
  return tables;
}

// Two digits make a byte, whose halves are then swapped: the digits 1f are read as 0x1F and used
// as 0xF1. A wrong length or a character that is no digit doesn't stop the program; it logs an
// error and goes on with the default keys.
CipherKeys ReadKeys(const Settings& settings, const char* name, const char* default_keys) {
  std::string digits = settings.GetString(name, default_keys);
  // The parameter is an unsigned char because isxdigit must not get a negative number, which a
  // plain char outside ASCII can be.
  const auto is_digit = [](unsigned char c) { return std::isxdigit(c) != 0; };
  if (digits.size() != 2 * sizeof(CipherKeys) || !std::ranges::all_of(digits, is_digit)) {
    LogError("The setting %s must have %zu hexadecimal digits. The usual keys are used instead.",
             name, 2 * sizeof(CipherKeys));
    digits = default_keys;
  }
  CipherKeys stored;
  for (size_t i = 0; i < stored.size(); ++i) {
    stored[i] = static_cast<uint8_t>(Core::HexValue(digits[2 * i]) << 4 |
                                     Core::HexValue(digits[2 * i + 1]));
  }
  CipherKeys keys;
  SwapNibbles(stored, keys.data());
  return keys;
}

const ResultCipher& CipherOfResults() {
  // Built once, even when several threads make the first call together. A later change of the
  // setting has no effect until the program starts anew.
  static const ResultCipher cipher(ReadResultCipherKeys(GetSettings()));
  return cipher;
}

const ResultCipher& CipherOfFiles() {
  static const ResultCipher cipher(ReadFileCipherKeys(GetSettings()));
  return cipher;
}

template <size_t offset, size_t size>
std::array<uint8_t, size> Part(const CipherKeys& keys) {
  std::array<uint8_t, size> part;
  std::copy_n(keys.begin() + offset, size, part.begin());
  return part;
}

template <typename Operation>
void ForEachBlock(std::span<uint8_t> data, Operation operation) {
  // The size must be a multiple of 8, or the last copy would reach past the data. The functions
  // for results and profiles check this before they call a cipher.
  for (size_t i = 0; i < data.size(); i += sizeof(BlockCipher::Block)) {
    BlockCipher::Block block;
    std::memcpy(&block, &data[i], sizeof(block));
    block = operation(block);
    std::memcpy(&data[i], &block, sizeof(block));
  }
}

bool IsWholeResult(const char* operation, const uint8_t* data, int size) {
  if (!data) {
    LogLine("%s: CalibrationResult is NULL\n", operation);
    return false;
  }
  // A size of 0 passes and leaves nothing to do.
  if (size < 0 || size % 8 != 0) {
    LogLine("%s: ByteCount is not a factor of 8 (%d)\n", operation, size);
    return false;
  }
  return true;
}

void CheckProfile(std::span<const uint8_t> data) {
  // An empty span can have a null pointer, too, and is then refused here.
  if (!data.data()) throw ArchiveDataError("Empty profile");
  if (data.size() % 8 != 0) throw ArchiveDataError("Non 8-byte aligned profile");
}

}  // namespace

CipherKeys ReadResultCipherKeys(const Settings& settings) {
  return ReadKeys(settings, "ResultCipherKeys", kDefaultResultKeys);
}

CipherKeys ReadFileCipherKeys(const Settings& settings) {
  return ReadKeys(settings, "CalibrationFileCipherKeys", kDefaultFileKeys);
}

ResultCipher::ResultCipher(const CipherKeys& keys)
    : first_scrambler_key_(Part<32, 16>(keys)),
      second_scrambler_key_(Part<48, 16>(keys)),
      block_cipher_(InitialTables(), Part<0, 32>(keys)) {}

void ResultCipher::Encipher(std::span<uint8_t> data) const {
  ScrambleBytes(data, first_scrambler_key_);
  ForEachBlock(data, [&](BlockCipher::Block block) { return block_cipher_.Encipher(block); });
  ScrambleBytes(data, second_scrambler_key_);
}

// Undoes the three steps in reverse order, so the second scrambler key comes first.
void ResultCipher::Decipher(std::span<uint8_t> data) const {
  ScrambleBytes(data, second_scrambler_key_);
  ForEachBlock(data, [&](BlockCipher::Block block) { return block_cipher_.Decipher(block); });
  ScrambleBytes(data, first_scrambler_key_);
}

bool EncryptCalibrationResult(uint8_t* data, int size) {
  if (!IsWholeResult("EncryptCalibrationResult", data, size)) return false;
  CipherOfResults().Encipher({data, static_cast<size_t>(size)});
  return true;
}

bool DecryptCalibrationResult(uint8_t* data, int size) {
  if (!IsWholeResult("DecryptCalibrationResult", data, size)) return false;
  CipherOfResults().Decipher({data, static_cast<size_t>(size)});
  return true;
}

void EncryptProfile(std::span<uint8_t> data) {
  CheckProfile(data);
  CipherOfFiles().Encipher(data);
}

void DecryptProfile(std::span<uint8_t> data) {
  CheckProfile(data);
  CipherOfFiles().Decipher(data);
}

// Combines each byte by XOR with a value that depends only on the key and the byte's position, so
// a second pass with the same key restores the data. The sum wraps at 256: the start 0x94 and a
// key byte of 0x80 give 0x14. It runs on through all the data, so the data must be scrambled in
// one call and not piece by piece.
void ScrambleBytes(std::span<uint8_t> data, std::span<const uint8_t, 16> key) {
  uint8_t sum = kScramblerStart;
  for (size_t i = 0; i < data.size(); ++i) {
    const uint8_t key_byte = key[i % 16];
    sum = static_cast<uint8_t>(sum + key_byte);
    data[i] ^= kScramblerTable[i % 16] ^ key_byte ^ sum;
  }
}

void SwapNibbles(std::span<const uint8_t> source, uint8_t* destination) {
  // The shift works on an int: 0x1F gives 0x1F0 | 0x01 = 0x1F1, and the cast keeps 0xF1. The
  // destination needs room for as many bytes as the source has.
  for (const uint8_t byte : source) *destination++ = static_cast<uint8_t>(byte << 4 | byte >> 4);
}
