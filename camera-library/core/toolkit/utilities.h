#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <memory>

namespace Core {

// Equal but for the case of ASCII letters.
bool CaselessCompare(const char* a, const char* b);
bool StringCompare(const char* a, const char* b);

// 0 to 15; 0 for a character that is no hexadecimal digit.
int HexValue(char digit);
// Upper-case digits of the low 8, 24 or 32 bits, high digits first, and a terminating zero.
void Hex8BitValue(int value, char* out);
void Hex24BitValue(int value, char* out);
void Hex32BitValue(int value, char* out);
// Six digits with the low byte first.
void Hex24BitColorValue(int value, char* out);

// Copies into a buffer of size bytes; a text that is too long is cut. Always terminated.
void strncpy(char* destination, const char* source, int size);
void memcpy(void* destination, const void* source, size_t length);
void memset(void* destination, uint8_t value, size_t length);
// A null file on failure.
void fopen_s(FILE** file, const char* name, const char* mode);

void SleepMilliseconds(int milliseconds);

// Atomic; return the new value.
int32_t InterlockIncrement(int32_t* value);
int32_t InterlockDecrement(int32_t* value);

enum eLoadFileReturnCodes {
  kFileLoaded = 0,
  kBufferTooSmall = 1,
  kFileNotReadable = 2,  // can't be opened, or ended early
};

// Reads a whole file. size, when given, is set only on success.
eLoadFileReturnCodes LoadFile(const char* name, uint8_t* buffer, size_t capacity,
                              size_t* size = nullptr);
bool FileExists(const char* name);
// Bytes; 0 for a file that can't be opened.
size_t FileSize(const char* name);

// The share of bytes in which two buffers differ, measured against the shorter one. Bytes that only
// the longer one has count as different, so the result can exceed 1; it isn't finite when the
// shorter one is empty.
float CalculateDifference(const uint8_t* a, size_t length_a, const uint8_t* b, size_t length_b);

// A block of bytes with its size. New blocks have undefined content.
class cMemoryBlock {
 public:
  cMemoryBlock() = default;
  explicit cMemoryBlock(size_t size) { Allocate(size); }

  // Lets the old block go; its content isn't kept.
  void Allocate(size_t size);

  uint8_t* Ptr() const { return block_.get(); }
  size_t Size() const { return size_; }

 private:
  std::unique_ptr<uint8_t[]> block_;
  size_t size_ = 0;
};

}  // namespace Core
