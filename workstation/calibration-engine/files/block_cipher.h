#pragma once

#include <array>
#include <cstdint>
#include <span>

// A cipher of 64-bit blocks: 16 rounds with tables that are made from the key.
class BlockCipher {
 public:
  struct Tables {
    std::array<uint32_t, 18> round_keys;
    std::array<std::array<uint32_t, 256>, 4> substitutions;
  };
  struct Block {
    uint32_t left;
    uint32_t right;

    bool operator==(const Block&) const = default;
  };

  // The key may have any length but 0; what exceeds 72 bytes doesn't count.
  BlockCipher(const Tables& initial_tables, std::span<const uint8_t> key);

  Block Encipher(Block block) const;
  Block Decipher(Block block) const;

 private:
  void MixIn(std::span<const uint8_t> key);
  uint32_t Substitute(uint32_t word) const;

  Tables tables_;
};
