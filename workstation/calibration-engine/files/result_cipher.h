#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "workstation/calibration-engine/files/block_cipher.h"

class Settings;

// The cipher of calibrations that are stored or handed out. It keeps them from being read or edited
// in passing and notices nothing: data under other keys deciphers to garbage.
//
// EncryptCalibrationResult and DecryptCalibrationResult (calibration.h) apply it to result blocks.

// 32 bytes for the block cipher, then 16 each for the scrambling before and after it.
using CipherKeys = std::array<uint8_t, 64>;

// Who exchanges files or result blocks must have the same keys. They may be set, by people only, as
// "ResultCipherKeys" and "CalibrationFileCipherKeys": 128 hexadecimal digits, each byte's two
// digits exchanged. The program never writes them anywhere.
CipherKeys ReadResultCipherKeys(const Settings& settings);
CipherKeys ReadFileCipherKeys(const Settings& settings);

class ResultCipher {
 public:
  explicit ResultCipher(const CipherKeys& keys);

  // The length must be a multiple of 8.
  void Encipher(std::span<uint8_t> data) const;
  void Decipher(std::span<uint8_t> data) const;

 private:
  std::array<uint8_t, 16> first_scrambler_key_;
  std::array<uint8_t, 16> second_scrambler_key_;
  BlockCipher block_cipher_;
};

// For the content of calibration files. Both throw an ArchiveDataError when there is no data or its
// length isn't a multiple of 8.
void EncryptProfile(std::span<uint8_t> data);
void DecryptProfile(std::span<uint8_t> data);

// Applied twice it restores the data.
void ScrambleBytes(std::span<uint8_t> data, std::span<const uint8_t, 16> key);

// Copies the bytes with their upper and lower four bits exchanged.
void SwapNibbles(std::span<const uint8_t> source, uint8_t* destination);

// A whole result block, in place; also those of video headers and scene cameras.
bool EncryptCalibrationResult(uint8_t* data, int size);
bool DecryptCalibrationResult(uint8_t* data, int size);
