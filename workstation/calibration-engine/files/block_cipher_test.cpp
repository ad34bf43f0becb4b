/*
 * Checks the cipher in both directions against known pairs of blocks. The initial tables aren't
 * listed here but computed: AddArcTangent sums a series with Divide and Add in long fixed-point
 * numbers, and PublishedTables cuts the fraction of the resulting pi into round keys and
 * substitutions.
 */
#include "workstation/calibration-engine/files/block_cipher.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

// Fixed-point numbers: words[0] is the integer part, the others are the fraction.
using Words = std::vector<uint32_t>;

void Divide(Words& number, uint32_t divisor) {
  uint64_t rest = 0;
  // Long division from the highest word down. The rest stays below the divisor, so each quotient
  // fits in 32 bits.
  for (uint32_t& word : number) {
    rest = rest << 32 | word;
    word = static_cast<uint32_t>(rest / divisor);
    rest %= divisor;
  }
}

void Add(Words& sum, const Words& number, bool negative) {
  // Subtracting is adding the complement plus 1, and that 1 enters as the first carry.
  uint64_t carry = negative ? 1 : 0;
  for (size_t i = sum.size(); i-- > 0;) {
    carry += uint64_t{sum[i]} + (negative ? ~number[i] : number[i]);
    sum[i] = static_cast<uint32_t>(carry);
    carry >>= 32;
  }
}

// Adds factor * atan(1 / x).
void AddArcTangent(Words& sum, uint32_t factor, uint32_t x, bool negative) {
  Words power(sum.size());
  power[0] = factor;
  Divide(power, x);
  // The series is factor * (1/x - 1/(3x^3) + 1/(5x^5) - ...). It ends when the power has shrunk to
  // zero in all words.
  for (uint32_t n = 1; std::ranges::any_of(power, [](uint32_t word) { return word != 0; });
       n += 2) {
    Words term = power;
    Divide(term, n);
    Add(sum, term, negative);
    negative = !negative;
    Divide(power, x * x);
  }
}

// The published tables: the fraction of pi.
BlockCipher::Tables PublishedTables() {
  constexpr size_t kWords = 18 + 4 * 256;
  Words pi(1 + kWords + 2);  // two words for the rounding errors
  // Machin's formula: pi = 16 * atan(1/5) - 4 * atan(1/239).
  AddArcTangent(pi, 16, 5, false);
  AddArcTangent(pi, 4, 239, true);
  // Skips the integer part, which is 3.
  auto next = pi.begin() + 1;
  BlockCipher::Tables tables;
  for (uint32_t& word : tables.round_keys) word = *next++;
  for (auto& substitution : tables.substitutions) {
    for (uint32_t& word : substitution) word = *next++;
  }
  return tables;
}

TEST(BlockCipher, AgreesWithThePublishedTestVectors) {
  const BlockCipher::Tables tables = PublishedTables();
  // The first and the last word show that the sum is exact over the whole length of the tables.
  ASSERT_EQ(tables.round_keys.front(), 0x243F6A88U);
  ASSERT_EQ(tables.substitutions.back().back(), 0x3AC372E6U);

  struct Case {
    std::vector<uint8_t> key;
    BlockCipher::Block plain;
    BlockCipher::Block enciphered;
  };
  // With 24 bytes, the key goes into the 72 bytes of round keys three times.
  const std::vector<uint8_t> long_key = {0xF0, 0xE1, 0xD2, 0xC3, 0xB4, 0xA5, 0x96, 0x87,
                                         0x78, 0x69, 0x5A, 0x4B, 0x3C, 0x2D, 0x1E, 0x0F,
                                         0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77};
  const Case cases[] = {
      {std::vector<uint8_t>(8, 0x00), {0, 0}, {0x4EF99745, 0x6198DD78}},
      {std::vector<uint8_t>(8, 0xFF), {0xFFFFFFFF, 0xFFFFFFFF}, {0x51866FD5, 0xB85ECB8A}},
      {{0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF},
       {0x11111111, 0x11111111},
       {0x61F9C380, 0x2281B096}},
      {long_key, {0xFEDCBA98, 0x76543210}, {0x05044B62, 0xFA52D080}},
  };
  for (const Case& c : cases) {
    const BlockCipher cipher(tables, c.key);
    EXPECT_EQ(cipher.Encipher(c.plain), c.enciphered);
    EXPECT_EQ(cipher.Decipher(c.enciphered), c.plain);
  }
}

}  // namespace
