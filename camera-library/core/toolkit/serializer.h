#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace Core {

// A byte stream that is written at its end and read from its own position: little-endian values,
// zero-terminated texts and raw bytes, in the order written.
//
// It holds its bytes in memory, in blocks of a fixed size, so that growing never moves what is
// already written. A derived class can put any other store behind the same interface: every byte
// goes through WriteByte, WriteData, ReadByte or ReadData. One thread at a time.
class cSerializer {
 public:
  // A block size of 0 or less is for derived classes that keep their bytes elsewhere.
  explicit cSerializer(int32_t block_size = kDefaultBlockSize);
  virtual ~cSerializer() = default;
  cSerializer(const cSerializer&) = delete;
  cSerializer& operator=(const cSerializer&) = delete;

  virtual void WriteData(const void* bytes, size_t length);
  // The number of bytes copied, less than length only at the end of the data.
  virtual size_t ReadData(void* buffer, size_t length);
  // Reads up to and including the next line feed or zero byte, or as much as the buffer has room
  // for. Carriage returns and line feeds are dropped. The buffer is always terminated; the result
  // is the number of characters in front of the terminator.
  virtual size_t ReadLine(char* buffer, size_t size);

  virtual void WriteInt(int32_t value);
  virtual int32_t ReadInt();
  virtual void WriteLong(int32_t value);
  virtual int32_t ReadLong();
  // Two bytes.
  virtual void WriteShort(int value);
  virtual int ReadShort();
  virtual void WriteDouble(double value);
  virtual double ReadDouble();
  virtual void WriteFloat(float value);
  virtual float ReadFloat();
  virtual void WriteBool(bool value);
  // True only for the byte 1.
  virtual bool ReadBool();

  virtual bool IsEOF() const;
  // Bytes written, and of those the ones not yet read.
  virtual size_t Size() const;
  virtual size_t Remaining() const;

  // The text with its terminating zero, cut without one after maximum bytes. Returns the number of
  // bytes written.
  virtual int WriteString(const char* text, int maximum);
  // Reads until a zero byte is stored or maximum bytes are read. Returns the number of bytes read;
  // a text as long as the maximum has no terminator.
  virtual int ReadString(char* buffer, int maximum);

  virtual void WriteByte(uint8_t value);
  // 0 at the end of the data, and so is every value read there.
  virtual uint8_t ReadByte();
  // The next byte read is the first one written.
  virtual void ResetReadPointer();

 private:
  static constexpr int32_t kDefaultBlockSize = 1 << 20;

  template <typename Unsigned>
  void WriteLittleEndian(Unsigned value);
  template <typename Unsigned>
  Unsigned ReadLittleEndian();

  const size_t block_size_;
  std::vector<std::unique_ptr<uint8_t[]>> blocks_;  // all full but the last
  size_t size_ = 0;
  size_t read_position_ = 0;
};

}  // namespace Core
