/*
 * Enciphers and deciphers blocks of two 32-bit words with tables that the constructor derives from
 * the key. It mixes the key into the round keys, then runs Encipher again and again to replace the
 * table words, so the order of the replacements matters. After that the tables stay constant, and
 * both directions share them and Substitute.
 */
#include "workstation/calibration-engine/files/block_cipher.h"

#include <utility>

BlockCipher::BlockCipher(const Tables& initial_tables, std::span<const uint8_t> key)
    : tables_(initial_tables) {
  MixIn(key);
  // Every pair of words is replaced by the cipher's own output under the tables so far.
  Block block{0, 0};
  const auto replace = [&](std::span<uint32_t> words) {
    // Takes two words at a time, so a list needs an even length, as 18 and 256 are.
    for (size_t i = 0; i < words.size(); i += 2) {
      block = Encipher(block);
      words[i] = block.left;
      words[i + 1] = block.right;
    }
  };
  replace(tables_.round_keys);
  for (auto& substitution : tables_.substitutions) replace(substitution);
}

void BlockCipher::MixIn(std::span<const uint8_t> key) {
  size_t next = 0;
  for (uint32_t& round_key : tables_.round_keys) {
    uint32_t word = 0;
    // A short key starts over: 8 bytes fill round keys 0 and 1, then 2 and 3 with the same words.
    for (int i = 0; i < 4; ++i) word = word << 8 | key[next++ % key.size()];
    round_key ^= word;
  }
}

uint32_t BlockCipher::Substitute(uint32_t word) const {
  const auto& s = tables_.substitutions;
  return ((s[0][word >> 24] + s[1][word >> 16 & 255]) ^ s[2][word >> 8 & 255]) + s[3][word & 255];
}

BlockCipher::Block BlockCipher::Encipher(Block block) const {
  auto [left, right] = block;
  for (size_t i = 0; i < 16; ++i) {
    left ^= tables_.round_keys[i];
    right ^= Substitute(left);
    std::swap(left, right);
  }
  // The halves are returned crosswise, which undoes the swap of the last round.
  return {right ^ tables_.round_keys[17], left ^ tables_.round_keys[16]};
}

BlockCipher::Block BlockCipher::Decipher(Block block) const {
  auto [left, right] = block;
  for (size_t i = 17; i > 1; --i) {
    left ^= tables_.round_keys[i];
    right ^= Substitute(left);
    std::swap(left, right);
  }
  return {right ^ tables_.round_keys[0], left ^ tables_.round_keys[1]};
}
