/*
 * Checks the stored bytes, the way back from them, and the behaviour at block borders and at the
 * end of the data. Small block sizes force values to straddle blocks. The last test replaces the
 * byte functions and shows that numbers, texts and lines follow them without any block being used.
 */
#include "camera-library/core/toolkit/serializer.h"

#include <gtest/gtest.h>

#include <limits>
#include <numeric>
#include <string>
#include <vector>

namespace {

using Core::cSerializer;

// Takes everything unread and leaves the read position at the end, so a second call returns only
// what was written in between.
std::vector<uint8_t> ReadAll(cSerializer& serializer) {
  std::vector<uint8_t> bytes(serializer.Remaining());
  bytes.resize(serializer.ReadData(bytes.data(), bytes.size()));
  return bytes;
}

TEST(Serializer, WritesEveryTypeLittleEndianInItsStoredWidth) {
  cSerializer serializer;
  serializer.WriteInt(0x01020304);
  serializer.WriteLong(-2);
  // Wider than two bytes on purpose; only 0x45 and 0x23 are expected.
  serializer.WriteShort(0x12345);
  serializer.WriteFloat(1.0f);
  serializer.WriteDouble(-2.0);
  serializer.WriteBool(true);
  serializer.WriteByte(9);
  EXPECT_EQ(ReadAll(serializer),
            (std::vector<uint8_t>{4,    3,    2, 1, 0xFE, 0xFF, 0xFF, 0xFF, 0x45, 0x23, 0, 0,
                                  0x80, 0x3F, 0, 0, 0,    0,    0,    0,    0,    0xC0, 1, 9}));
}

TEST(Serializer, ReadsBackWhatItWroteAcrossBlockBorders) {
  // No value but the bool fits such a block together with its neighbours: the int starts at byte
  // 2, the last of the first block. The sizes add up to 2 + 4 + 8 + 4 + 1 = 19.
  cSerializer serializer(3);
  serializer.WriteShort(-1);
  serializer.WriteInt(std::numeric_limits<int32_t>::min());
  serializer.WriteDouble(0.1);
  serializer.WriteFloat(-3.5f);
  serializer.WriteBool(false);
  EXPECT_EQ(serializer.Size(), 19u);
  EXPECT_EQ(serializer.ReadShort(), -1);
  EXPECT_EQ(serializer.ReadInt(), std::numeric_limits<int32_t>::min());
  EXPECT_EQ(serializer.ReadDouble(), 0.1);
  EXPECT_EQ(serializer.ReadFloat(), -3.5f);
  EXPECT_EQ(serializer.Remaining(), 1u);
  EXPECT_FALSE(serializer.ReadBool());
  EXPECT_TRUE(serializer.IsEOF());
}

TEST(Serializer, GrowsWhileItIsReadAndCanBeReadAgain) {
  std::vector<uint8_t> data(10);
  std::iota(data.begin(), data.end(), uint8_t{1});
  // 0 selects the default size. With 4 the first write exactly fills a block, so the second must
  // start a new one; with 10 both share a block that ends up full, and with 100 it stays partly
  // empty.
  for (const int32_t block_size : {0, 1, 4, 5, 10, 100}) {
    cSerializer serializer(block_size);
    serializer.WriteData(data.data(), 4);
    EXPECT_EQ(ReadAll(serializer), std::vector<uint8_t>(data.begin(), data.begin() + 4));
    serializer.WriteData(data.data() + 4, 6);
    EXPECT_EQ(serializer.Remaining(), 6u);
    EXPECT_EQ(ReadAll(serializer), std::vector<uint8_t>(data.begin() + 4, data.end()));
    serializer.ResetReadPointer();
    EXPECT_EQ(ReadAll(serializer), data) << "block size " << block_size;
  }
}

TEST(Serializer, ReadsZeroesPastTheEnd) {
  cSerializer serializer;
  serializer.WriteByte(2);
  EXPECT_FALSE(serializer.ReadBool()) << "only the byte 1 is true";
  uint8_t untouched = 7;
  // The bool has consumed the only byte, so nothing is copied and the target keeps its 7.
  EXPECT_EQ(serializer.ReadData(&untouched, 1), 0u);
  EXPECT_EQ(untouched, 7);
  EXPECT_EQ(serializer.ReadInt(), 0);
  EXPECT_EQ(serializer.ReadDouble(), 0.0);
  serializer.WriteByte(5);
  EXPECT_EQ(serializer.ReadByte(), 5) << "reading past the end must not skip what comes later";
}

TEST(Serializer, CutsLongTextsWithoutTerminator) {
  cSerializer serializer;
  EXPECT_EQ(serializer.WriteString("abc", 10), 4);
  EXPECT_EQ(serializer.WriteString("abcdef", 3), 3);
  EXPECT_EQ(serializer.WriteString("abc", 0), 0);
  // "abc" with its terminator takes 4 bytes, the cut "abc" takes 3, and a maximum of 0 adds none.
  EXPECT_EQ(serializer.Size(), 7u);

  char buffer[10];
  EXPECT_EQ(serializer.ReadString(buffer, -1), 0);
  EXPECT_EQ(serializer.ReadString(buffer, 10), 4);
  EXPECT_STREQ(buffer, "abc");
  // Stops in the middle of the cut text; the 'c' left over is read last.
  EXPECT_EQ(serializer.ReadString(buffer, 2), 2);
  EXPECT_EQ(std::string(buffer, 2), "ab");
  EXPECT_EQ(serializer.ReadByte(), 'c');
}

TEST(Serializer, ReadsLinesWithoutTheirEnds) {
  cSerializer serializer;
  // The length of 24 includes the literal's own terminating zero, which ends the line "z". The
  // last empty line expected below is then a read at the end of the data.
  const std::string text("ab\r\nc\rd\n\nlong line\nxy\0z", 24);
  serializer.WriteData(text.data(), text.size());
  // Room for five characters and the terminator, so "long line" comes in two pieces, "long " and
  // "line".
  char buffer[6];
  EXPECT_EQ(serializer.ReadLine(buffer, 0), 0u);
  for (const std::string expected : {"ab", "cd", "", "long ", "line", "xy", "z", ""}) {
    EXPECT_EQ(serializer.ReadLine(buffer, sizeof(buffer)), expected.size());
    EXPECT_EQ(buffer, expected);
  }
}

// The workstation's archives carry the bytes themselves.
class ForwardingSerializer : public cSerializer {
 public:
  ForwardingSerializer() : cSerializer(0) {}
  void WriteByte(uint8_t value) override { bytes.push_back(value); }
  uint8_t ReadByte() override { return position < bytes.size() ? bytes[position++] : 0; }
  // Needed for ReadLine: the base class counts no bytes here, so its own version would report the
  // end at once.
  bool IsEOF() const override { return position == bytes.size(); }

  std::vector<uint8_t> bytes;
  size_t position = 0;
};

TEST(Serializer, LetsADerivedClassCarryEveryByte) {
  ForwardingSerializer serializer;
  serializer.WriteInt(1);
  serializer.WriteDouble(2.5);
  serializer.WriteString("line\n", 6);
  // 4 for the int, 8 for the double and 6 for the text, whose terminator just fits the maximum.
  EXPECT_EQ(serializer.bytes.size(), 18u);
  EXPECT_EQ(serializer.ReadInt(), 1);
  EXPECT_EQ(serializer.ReadDouble(), 2.5);
  char line[10];
  EXPECT_EQ(serializer.ReadLine(line, sizeof(line)), 4u);
  EXPECT_STREQ(line, "line");
}

}  // namespace
