/*
 * Small helpers for text, hexadecimal digits, memory, files and atomic counters, mostly thin
 * layers over the standard library. The file functions build on each other: FileExists tries to
 * open the file, FileSize asks FileExists first, and LoadFile opens the file itself and takes the
 * length from FileSize.
 */
#include "camera-library/core/toolkit/utilities.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <string_view>
#include <thread>

#include "camera-library/core/toolkit/text_compare.h"

namespace Core {

namespace {

void WriteHex(uint32_t value, int digits, char* out) {
  // Fills from the last digit backwards and drops the bits that don't fit: 0x1AF with two digits
  // gives F, then A. The buffer needs one byte more than the digits.
  for (int i = digits - 1; i >= 0; --i, value >>= 4) out[i] = "0123456789ABCDEF"[value & 15];
  out[digits] = '\0';
}

struct FileCloser {
  void operator()(FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<FILE, FileCloser>;

File OpenForReading(const char* name) {
  // The C library opens folders too; only reading from them fails.
  std::error_code ignored;
  // An error here counts as "no folder", so a missing name goes on to fopen, which then fails.
  if (std::filesystem::is_directory(name, ignored)) return nullptr;
  return File(std::fopen(name, "rb"));
}

}  // namespace

bool CaselessCompare(const char* a, const char* b) { return CaselessStringEqual(a, b); }
bool StringCompare(const char* a, const char* b) { return std::string_view(a) == b; }

int HexValue(char digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
  if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
  return 0;
}

void Hex8BitValue(int value, char* out) { WriteHex(value, 2, out); }
void Hex24BitValue(int value, char* out) { WriteHex(value, 6, out); }
void Hex32BitValue(int value, char* out) { WriteHex(value, 8, out); }

void Hex24BitColorValue(int value, char* out) {
  // Each call's terminator is overwritten by the next call's first digit, and the last one stays.
  // 0x332211 gives "112233".
  Hex8BitValue(value, out);
  Hex8BitValue(value >> 8, out + 2);
  Hex8BitValue(value >> 16, out + 4);
}

void strncpy(char* destination, const char* source, int size) {
  if (size <= 0) return;
  // Looks at no more than size - 1 bytes of the source, which leaves room for the terminator: size
  // 4 turns "abcdef" into "abc".
  const size_t length = ::strnlen(source, size - 1);
  std::memcpy(destination, source, length);
  destination[length] = '\0';
}

void memcpy(void* destination, const void* source, size_t length) {
  std::memcpy(destination, source, length);
}

void memset(void* destination, uint8_t value, size_t length) {
  std::memset(destination, value, length);
}

void fopen_s(FILE** file, const char* name, const char* mode) { *file = std::fopen(name, mode); }

void SleepMilliseconds(int milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

int32_t InterlockIncrement(int32_t* value) { return ++std::atomic_ref(*value); }
int32_t InterlockDecrement(int32_t* value) { return --std::atomic_ref(*value); }

eLoadFileReturnCodes LoadFile(const char* name, uint8_t* buffer, size_t capacity, size_t* size) {
  const File file = OpenForReading(name);
  if (!file) return kFileNotReadable;
  const size_t length = FileSize(name);
  if (length > capacity) return kBufferTooSmall;
  // A short read may already have filled part of the buffer, although the call reports failure.
  if (std::fread(buffer, 1, length, file.get()) != length) return kFileNotReadable;
  if (size) *size = length;
  return kFileLoaded;
}

bool FileExists(const char* name) { return OpenForReading(name) != nullptr; }

size_t FileSize(const char* name) {
  if (!FileExists(name)) return 0;
  std::error_code error;
  const std::uintmax_t size = std::filesystem::file_size(name, error);
  return error ? 0 : size;
}

float CalculateDifference(const uint8_t* a, size_t length_a, const uint8_t* b, size_t length_b) {
  const auto [shorter, longer] = std::minmax(length_a, length_b);
  // Surplus bytes count from the start: "abc" against "abcde" begins at 2 and ends as 2/3.
  size_t different = longer - shorter;
  for (size_t i = 0; i < shorter; ++i) different += a[i] != b[i];
  return static_cast<float>(different) / static_cast<float>(shorter);
}

void cMemoryBlock::Allocate(size_t size) {
  // The old block goes first, so both never take up memory together, and if the allocation throws,
  // the object is left empty with size 0.
  block_.reset();
  size_ = 0;
  block_ = std::make_unique_for_overwrite<uint8_t[]>(size);
  size_ = size;
}

}  // namespace Core
