#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The scan of an image in which every pixel is 128 + level * (first value of the quantisation
// table) / 8, as a camera would send it. The level lies between 8 and 15.
inline std::vector<uint8_t> GreyJpegScan(int width, int height, int level) {
  const std::string no_other_coefficients = "1010";
  std::string bits = "101";  // four bits with the first block's mean follow
  for (int bit = 3; bit >= 0; --bit) bits += level >> bit & 1 ? '1' : '0';
  bits += no_other_coefficients;
  const int blocks = (width + 7) / 8 * ((height + 7) / 8);
  for (int i = 1; i < blocks; ++i) bits += "00" + no_other_coefficients;  // the same mean again
  bits.resize((bits.size() + 7) / 8 * 8, '1');

  std::vector<uint8_t> scan(bits.size() / 8);
  for (size_t i = 0; i < bits.size(); ++i) {
    scan[i / 8] = static_cast<uint8_t>(scan[i / 8] << 1 | (bits[i] == '1'));
  }
  return scan;
}
