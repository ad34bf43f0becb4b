/*
 * Keeps a byte stream in a list of equal blocks, with one running total for writing and one
 * position for reading. Dividing either by the block size gives the block, and the remainder gives
 * the place in it. Numbers are split into bytes and texts are handled byte by byte, all through
 * the virtual byte functions, so a derived class that overrides those carries them as well.
 */
#include "camera-library/core/toolkit/serializer.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace Core {

// Never 0 afterwards, because the size is used as a divisor.
cSerializer::cSerializer(int32_t block_size)
    : block_size_(block_size > 0 ? block_size : kDefaultBlockSize) {}

void cSerializer::WriteData(const void* bytes, size_t length) {
  const auto* source = static_cast<const uint8_t*>(bytes);
  while (length > 0) {
    const size_t used = size_ % block_size_;
    // A remainder of 0 means that there is no block yet or that the last one is full. With blocks
    // of 3 bytes, writing 2 and then 4 bytes puts 1 into the first block and 3 into a new one.
    if (used == 0) blocks_.push_back(std::make_unique_for_overwrite<uint8_t[]>(block_size_));
    const size_t count = std::min(length, block_size_ - used);
    std::memcpy(blocks_.back().get() + used, source, count);
    size_ += count;
    source += count;
    length -= count;
  }
}

size_t cSerializer::ReadData(void* buffer, size_t length) {
  auto* target = static_cast<uint8_t*>(buffer);
  // Capped at what is unread, so the loop never reaches a block that doesn't exist.
  const size_t total = std::min(length, size_ - read_position_);
  for (size_t left = total; left > 0;) {
    const size_t offset = read_position_ % block_size_;
    const size_t count = std::min(left, block_size_ - offset);
    std::memcpy(target, blocks_[read_position_ / block_size_].get() + offset, count);
    read_position_ += count;
    target += count;
    left -= count;
  }
  return total;
}

// Named with the class to skip overrides: a derived WriteData that is built on WriteByte would
// otherwise call itself without end.
void cSerializer::WriteByte(uint8_t value) { cSerializer::WriteData(&value, 1); }

uint8_t cSerializer::ReadByte() {
  uint8_t value = 0;
  cSerializer::ReadData(&value, 1);
  return value;
}

size_t cSerializer::ReadLine(char* buffer, size_t size) {
  if (size == 0) return 0;
  size_t count = 0;
  // One place stays free for the terminator.
  while (count < size - 1 && !IsEOF()) {
    // The byte that ends the line is consumed too, so the next call starts behind it.
    const char c = static_cast<char>(ReadByte());
    if (c == '\0' || c == '\n') break;
    if (c != '\r') buffer[count++] = c;
  }
  buffer[count] = '\0';
  return count;
}

template <typename Unsigned>
void cSerializer::WriteLittleEndian(Unsigned value) {
  for (size_t i = 0; i < sizeof(Unsigned); ++i) WriteByte(static_cast<uint8_t>(value >> (8 * i)));
}

// A value cut off by the end of the data gets zeroes for its missing upper bytes.
template <typename Unsigned>
Unsigned cSerializer::ReadLittleEndian() {
  Unsigned value = 0;
  for (size_t i = 0; i < sizeof(Unsigned); ++i) {
    value |= static_cast<Unsigned>(static_cast<Unsigned>(ReadByte()) << (8 * i));
  }
  return value;
}

void cSerializer::WriteInt(int32_t value) { WriteLittleEndian(static_cast<uint32_t>(value)); }
int32_t cSerializer::ReadInt() { return static_cast<int32_t>(ReadLittleEndian<uint32_t>()); }
void cSerializer::WriteLong(int32_t value) { WriteLittleEndian(static_cast<uint32_t>(value)); }
int32_t cSerializer::ReadLong() { return static_cast<int32_t>(ReadLittleEndian<uint32_t>()); }
// Keeps the low 16 bits: 0x12345 is stored as 0x2345. ReadShort extends the sign, so -1 comes back
// as -1.
void cSerializer::WriteShort(int value) { WriteLittleEndian(static_cast<uint16_t>(value)); }
int cSerializer::ReadShort() { return static_cast<int16_t>(ReadLittleEndian<uint16_t>()); }
void cSerializer::WriteDouble(double value) { WriteLittleEndian(std::bit_cast<uint64_t>(value)); }
double cSerializer::ReadDouble() { return std::bit_cast<double>(ReadLittleEndian<uint64_t>()); }
void cSerializer::WriteFloat(float value) { WriteLittleEndian(std::bit_cast<uint32_t>(value)); }
float cSerializer::ReadFloat() { return std::bit_cast<float>(ReadLittleEndian<uint32_t>()); }
void cSerializer::WriteBool(bool value) { WriteByte(value ? 1 : 0); }
bool cSerializer::ReadBool() { return ReadByte() == 1; }

bool cSerializer::IsEOF() const { return read_position_ == size_; }
size_t cSerializer::Size() const { return size_; }
size_t cSerializer::Remaining() const { return size_ - read_position_; }

int cSerializer::WriteString(const char* text, int maximum) {
  for (int count = 0; count < maximum; ++count) {
    WriteByte(static_cast<uint8_t>(text[count]));
    if (text[count] == '\0') return count + 1;
  }
  // A negative maximum writes nothing and is reported as 0.
  return std::max(maximum, 0);
}

int cSerializer::ReadString(char* buffer, int maximum) {
  for (int count = 0; count < maximum; ++count) {
    buffer[count] = static_cast<char>(ReadByte());
    if (buffer[count] == '\0') return count + 1;
  }
  return std::max(maximum, 0);
}

void cSerializer::ResetReadPointer() { read_position_ = 0; }

}  // namespace Core
