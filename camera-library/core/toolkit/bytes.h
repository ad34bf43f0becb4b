#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>

// Bytes of a packet, a message or a file that somebody else owns.
using Bytes = std::span<const std::uint8_t>;

static_assert(std::endian::native == std::endian::little,
              "the wire and file formats are little-endian and are copied as they are");

// The little-endian number at `offset`; 0 when it doesn't lie wholly inside `data`.
template <typename T>
requires std::is_arithmetic_v<T> T ReadLittle(Bytes data, std::size_t offset) {
  T value{};
  if (offset <= data.size() && data.size() - offset >= sizeof(T)) {
    std::memcpy(&value, data.data() + offset, sizeof(T));
  }
  return value;
}

// Writes the number at `offset` of a buffer that has room for it.
template <typename T>
requires std::is_arithmetic_v<T>
void WriteLittle(std::span<std::uint8_t> data, std::size_t offset, T value) {
  std::memcpy(data.subspan(offset, sizeof(T)).data(), &value, sizeof(T));
}
