#include "workstation/data/trajectories/c3d_writer.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <string_view>

#include "workstation/base/archive.h"
#include "workstation/base/text.h"

namespace {

constexpr size_t kBlock = 512;  // bytes; everything in the file starts at a block's start
constexpr uint8_t kFirstParameterBlock = 2;  // counted from 1; the header is block 1
constexpr uint8_t kFormatKey = 0x50;
constexpr uint8_t kLittleEndian = 84;
constexpr float kFloatingPoints = -1;  // a scale factor below 0 says that points aren't integers
// Leaves other programs room to add parameters in place.
constexpr size_t kFewestParameterBlocks = 10;
constexpr size_t kMostParameterBlocks = 255;
constexpr int kMostFrames = std::numeric_limits<uint16_t>::max();
// Beyond it a reader may take the format's integers for negative ones.
constexpr int kMostFramesInInteger = std::numeric_limits<int16_t>::max();
// Dimensions have one byte, the distance to the next parameter has two with a sign.
constexpr int kMostLabelsTogether = 255;
constexpr int kMostLabelBytesTogether = 32000;

// Groups of parameters, one record behind the other.
class ParameterSection {
 public:
  enum Type : int8_t { kText = -1, kByte = 1, kInteger = 2, kFloat = 4 };

  ParameterSection() : archive_(&bytes_) {}

  void AddGroup(std::string_view name) {
    ++group_;
    BeginRecord(name, static_cast<int8_t>(-group_), 0);
    archive_.Write<uint8_t>(0);  // no description
  }
  void AddText(std::string_view name, std::initializer_list<int> dimensions,
               std::string_view text) {
    AddParameter(name, kText, dimensions, text.data(), text.size());
  }
  void AddByte(std::string_view name, uint8_t value) {
    AddParameter(name, kByte, {}, &value, sizeof(value));
  }
  void AddInteger(std::string_view name, size_t value) {
    AddIntegers(name, {}, {static_cast<uint16_t>(value)});
  }
  void AddIntegers(std::string_view name, std::initializer_list<int> dimensions,
                   std::initializer_list<uint16_t> values) {
    AddParameter(name, kInteger, dimensions, values.begin(), values.size() * sizeof(uint16_t));
  }
  void AddFloat(std::string_view name, float value) {
    AddParameter(name, kFloat, {}, &value, sizeof(value));
  }

  const std::vector<uint8_t>& GetBytes() const { return bytes_; }

 private:
  void AddParameter(std::string_view name, Type type, std::initializer_list<int> dimensions,
                    const void* data, size_t length) {
    BeginRecord(name, group_, 2 + dimensions.size() + length);
    archive_.Write<int8_t>(type);
    archive_.Write<uint8_t>(static_cast<uint8_t>(dimensions.size()));
    for (const int dimension : dimensions) {
      archive_.Write<uint8_t>(static_cast<uint8_t>(dimension));
    }
    archive_.WriteBytes(data, length);
    archive_.Write<uint8_t>(0);  // no description
  }
  void BeginRecord(std::string_view name, int8_t group, size_t length) {
    archive_.Write<uint8_t>(static_cast<uint8_t>(name.size()));
    archive_.Write<int8_t>(group);
    archive_.WriteBytes(name.data(), name.size());
    // To the next record, counted from here, with this number and the description's length.
    archive_.Write<int16_t>(static_cast<int16_t>(length + 3));
  }

  std::vector<uint8_t> bytes_;
  CArchive archive_;
  int8_t group_ = 0;
};

void AddLabels(ParameterSection& section, const C3DFileHeader& header) {
  const int length = header.label_length;
  const int count = static_cast<int>(header.labels.size());
  const int together = std::min(kMostLabelsTogether, kMostLabelBytesTogether / length);
  for (int first = 0, part = 1; first < count; first += together, ++part) {
    const int end = std::min(first + together, count);
    std::string text;
    for (int i = first; i < end; ++i) {
      std::string label = header.labels[i];
      label.resize(length, ' ');
      text += label;
    }
    section.AddText(part == 1 ? "LABELS" : Format("LABELS%d", part), {length, end - first}, text);
  }
}

void AddTimecode(ParameterSection& section, const Vistrel::sTimeCode& timecode) {
  const auto word = [](int value) { return static_cast<uint16_t>(value); };
  section.AddGroup("TIMECODE");
  section.AddByte("DROP_FRAMES", 0);
  section.AddInteger("USED", 1);
  section.AddIntegers("FIELD_NUMBERS", {2, 1}, {0, 0});
  section.AddText("STANDARD", {4}, "NTSC");
  section.AddIntegers("SUBFRAMESPERFRAME", {1, 1}, {1});
  section.AddIntegers("OFFSETS", {1, 1}, {0});
  section.AddIntegers("TIMECODES", {4, 1},
                      {word(timecode.Hours()), word(timecode.Minutes()), word(timecode.Seconds()),
                       word(timecode.Frame())});
}

// The first and the last frame, each as two words with the low one first. Readers of long takes
// look here, because the header's 16 bits have a sign for some of them.
void AddTrial(ParameterSection& section, int frame_count) {
  const auto last = static_cast<uint32_t>(frame_count);
  section.AddGroup("TRIAL");
  section.AddIntegers("ACTUAL_START_FIELD", {2}, {1, 0});
  section.AddIntegers("ACTUAL_END_FIELD", {2},
                      {static_cast<uint16_t>(last), static_cast<uint16_t>(last >> 16)});
}

// The section's records; the block where the points start is among them.
std::vector<uint8_t> MakeParameters(const C3DFileHeader& header, size_t data_block) {
  ParameterSection section;
  section.AddGroup("POINT");
  section.AddInteger("USED", header.labels.size());
  section.AddFloat("SCALE", kFloatingPoints);
  section.AddFloat("RATE", static_cast<float>(header.frame_rate));
  section.AddInteger("DATA_START", data_block);
  const bool is_long = header.frame_count > kMostFramesInInteger;
  if (is_long) {
    section.AddFloat("FRAMES", static_cast<float>(header.frame_count));
  } else {
    section.AddInteger("FRAMES", header.frame_count);
  }
  section.AddText("UNITS", {4}, "mm  ");
  AddLabels(section, header);
  section.AddText("DESCRIPTIONS", {0, 0}, "");
  if (header.timecode) AddTimecode(section, *header.timecode);
  if (is_long) AddTrial(section, header.frame_count);
  return section.GetBytes();
}

size_t CountParameterBlocks(const C3DFileHeader& header) {
  constexpr size_t kAroundRecords = 4 + 1;  // the section's head, and a 0 behind the last record
  const size_t bytes = MakeParameters(header, 0).size() + kAroundRecords;
  return std::max((bytes + kBlock - 1) / kBlock, kFewestParameterBlocks);
}

void WriteZeros(CArchive& archive, size_t count) {
  const std::vector<uint8_t> zeros(count);
  archive.WriteBytes(zeros.data(), zeros.size());
}

void WriteHeaderBlock(CArchive& archive, const C3DFileHeader& header, size_t data_block) {
  constexpr uint16_t kLongestFilledGap = 10;  // frames
  const uint64_t start = archive.Position();
  archive.Write<uint8_t>(kFirstParameterBlock);
  archive.Write<uint8_t>(kFormatKey);
  archive.Write<uint16_t>(static_cast<uint16_t>(header.labels.size()));
  archive.Write<uint16_t>(0);                                          // analog channels
  archive.Write<uint16_t>(1);                                          // first frame
  archive.Write<uint16_t>(static_cast<uint16_t>(header.frame_count));  // last frame
  archive.Write<uint16_t>(kLongestFilledGap);
  archive.Write<float>(kFloatingPoints);
  archive.Write<uint16_t>(static_cast<uint16_t>(data_block));
  archive.Write<uint16_t>(0);  // analog samples per frame
  archive.Write<float>(static_cast<float>(header.frame_rate));
  WriteZeros(archive, kBlock - (archive.Position() - start));
}

}  // namespace

C3DWriter::C3DWriter(CArchive& archive, const C3DFileHeader& header) : archive_(archive) {
  if (header.frame_count > kMostFrames) {
    throw ArchiveDataError(Format(
        "The take can't be exported: a C3D file holds at most %d frames, and these are %d. Mark a "
        "shorter range.",
        kMostFrames, header.frame_count));
  }
  const size_t blocks = CountParameterBlocks(header);
  if (blocks > kMostParameterBlocks) {
    throw ArchiveDataError(
        Format("The take can't be exported: the names of its %d trajectories don't fit into a C3D "
               "file.",
               static_cast<int>(header.labels.size())));
  }
  const size_t data_block = kFirstParameterBlock + blocks;
  WriteHeaderBlock(archive_, header, data_block);

  const std::vector<uint8_t> parameters = MakeParameters(header, data_block);
  const std::array<uint8_t, 4> head = {1, kFormatKey, static_cast<uint8_t>(blocks), kLittleEndian};
  archive_.WriteBytes(head.data(), head.size());
  archive_.WriteBytes(parameters.data(), parameters.size());
  WriteZeros(archive_, blocks * kBlock - head.size() - parameters.size());
}

void C3DWriter::WriteFrame(std::span<const C3DPoint> points) {
  static_assert(sizeof(C3DPoint) == 16, "points are written as they are");
  archive_.WriteBytes(points.data(), points.size_bytes());
}

void C3DWriter::Finish() {
  // A full block more when the last one is full already.
  constexpr uint8_t kFirstFiller = 0x20;
  const size_t filler = kBlock - archive_.Position() % kBlock;
  archive_.Write<uint8_t>(kFirstFiller);
  WriteZeros(archive_, filler - 1);
}
