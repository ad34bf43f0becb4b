/*
 * Writes an AVI file front to back while its final numbers are still unknown. The constructor puts
 * down a provisional header and opens the first part, AddFrame appends frames and starts a new
 * part when the present one is full, and Close ends the last part and writes the header again with
 * the true counts. Append moves end_ forward, while WriteAt leaves it alone, so sizes and the
 * header can be filled in behind the writing position. Without Close the header still says that
 * there are no frames.
 */
#include "workstation/data/greyscale/avi_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cstring>
#include <type_traits>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/file_problem.h"

namespace {

static_assert(std::endian::native == std::endian::little, "values are copied as they are");

constexpr uint32_t kKeyFrame = 0x10;          // in the first part's older index
constexpr uint32_t kNoKeyFrame = 0x80000000;  // in the size field of the part indexes
constexpr uint32_t kHasIndex = 0x10;
constexpr int kMostParts = 2048;  // room in the header, for 2 TB
constexpr uint32_t kHighestQuality = 10000;

// The path is mostly a temporary one, which says nothing to the user.
[[noreturn]] void ThrowCantWrite(const std::string& why) {
  throw ArchiveFileError("The video can't be written: " + why + ".");
}

// Builds chunks: four characters, the size of what follows, and the content.
class Chunks {
 public:
  // The type can't be deduced from the value, so every caller has to name the width that goes into
  // the file.
  template <typename T>
  Chunks& Add(std::type_identity_t<T> value) {
    const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
    bytes_.insert(bytes_.end(), bytes, bytes + sizeof(T));
    return *this;
  }
  Chunks& Add32(uint64_t value) { return Add<uint32_t>(static_cast<uint32_t>(value)); }
  Chunks& AddZeros(size_t count) {
    bytes_.resize(bytes_.size() + count);
    return *this;
  }

  // Lists carry a second name. Returns what End needs.
  size_t Begin(const char (&name)[5]) {
    Add32(FourCC(name)).Add32(0);
    return bytes_.size();
  }
  size_t BeginList(const char (&name)[5]) {
    // The start lies in front of the second name, so the size that End fills in counts those four
    // characters too.
    const size_t start = Begin("LIST");
    Add32(FourCC(name));
    return start;
  }
  // Counts all that was added since Begin, so it has to be called before anything that lies behind
  // the chunk is added.
  void End(size_t start) {
    const auto size = static_cast<uint32_t>(bytes_.size() - start);
    std::memcpy(&bytes_[start - sizeof(size)], &size, sizeof(size));
  }

  std::vector<uint8_t> Take() { return std::exchange(bytes_, {}); }

 private:
  std::vector<uint8_t> bytes_;
};

void AddBitmapHeader(Chunks& chunks, const AviFormat& format) {
  constexpr int kColours = 256;
  const bool grey = format.compression == 0;
  chunks.Add32(40).Add32(format.width).Add32(format.height);
  chunks.Add<uint16_t>(1).Add<uint16_t>(grey ? 8 : 24).Add32(format.compression);
  // Counts the padding of the rows: 61 by 20 pixels make rows of 64 bytes and a size of 1280, or
  // 3840 for the 24 bits of compressed formats.
  const auto size = static_cast<uint64_t>(AviRowSize(format.width)) * format.height;
  chunks.Add32(grey ? size : 3 * size);
  chunks.Add32(0).Add32(0).Add32(grey ? kColours : 0).Add32(grey ? kColours : 0);
  for (uint32_t i = 0; grey && i < kColours; ++i) chunks.Add32(i * 0x01010101U);
}

}  // namespace

AviFile::AviFile(const std::string& path, const AviFormat& format, uint64_t part_size)
    : format_(format), part_size_(part_size) {
  descriptor_ = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
  if (descriptor_ < 0) ThrowCantWrite(FileProblem(errno));
  try {
    Append(MakeHeader());
    BeginPart();
  } catch (...) {
    // The destructor doesn't run when the constructor throws, so the descriptor would stay open.
    close(descriptor_);
    throw;
  }
}

AviFile::~AviFile() {
  if (descriptor_ >= 0) close(descriptor_);
}

uint32_t AviFile::ChunkName() const {
  return format_.compression == 0 ? FourCC("00db") : FourCC("00dc");
}

// Everything in front of the first part's frames. Its length is always the same, so that it can be
// written again when the numbers are known.
std::vector<uint8_t> AviFile::MakeHeader() const {
  const uint64_t frames_in_first = parts_.empty() ? 0 : parts_.front().frame_count;
  constexpr uint32_t kMicroseconds = 1000000;
  Chunks chunks;
  // This size stays zero here. EndPart patches it in the file, and Close leaves it out when it
  // writes the header again.
  chunks.Begin("RIFF");
  chunks.Add32(FourCC("AVI "));
  const size_t header = chunks.BeginList("hdrl");

  const size_t main_header = chunks.Begin("avih");
  // The largest frame at the full rate: 1280 bytes every 12500 microseconds make 102400. The
  // product needs 64 bits, and a period of 0 counts as 1 to keep the division possible.
  const uint64_t bytes_per_second =
      uint64_t{largest_frame_} * kMicroseconds / std::max(format_.frame_period, 1U);
  chunks.Add32(format_.frame_period);
  chunks.Add32(std::min<uint64_t>(bytes_per_second, 0xFFFFFFFF));
  chunks.Add32(0).Add32(kHasIndex).Add32(frames_in_first).Add32(0).Add32(1);
  chunks.Add32(largest_frame_).Add32(format_.width).Add32(format_.height).AddZeros(16);
  chunks.End(main_header);

  const size_t stream = chunks.BeginList("strl");
  const size_t stream_header = chunks.Begin("strh");
  chunks.Add32(FourCC("vids")).Add32(format_.handler).AddZeros(12);
  // Readers divide the second number by the first: 1000000 / 40000 gives 25 frames per second.
  chunks.Add32(format_.frame_period).Add32(kMicroseconds).Add32(0).Add32(frame_count_);
  chunks.Add32(largest_frame_).Add32(kHighestQuality).Add32(0).Add<uint16_t>(0).Add<uint16_t>(0);
  chunks.Add<uint16_t>(static_cast<uint16_t>(format_.width));
  chunks.Add<uint16_t>(static_cast<uint16_t>(format_.height));
  chunks.End(stream_header);
  const size_t stream_format = chunks.Begin("strf");
  AddBitmapHeader(chunks, format_);
  chunks.End(stream_format);

  const size_t index = chunks.Begin("indx");
  chunks.Add<uint16_t>(4).Add<uint8_t>(0).Add<uint8_t>(0);  // four words each, index of indexes
  chunks.Add32(parts_.size()).Add32(ChunkName()).AddZeros(12);
  for (const PartIndex& part : parts_) {
    chunks.Add<uint64_t>(part.offset).Add32(part.size).Add32(part.frame_count);
  }
  // Entries take 16 bytes each, used or not. This keeps the header's length independent of the
  // number of parts, so that the second one covers the first exactly.
  chunks.AddZeros((kMostParts - parts_.size()) * 16);
  chunks.End(index);
  chunks.End(stream);

  const size_t extended = chunks.BeginList("odml");
  const size_t extended_header = chunks.Begin("dmlh");
  chunks.Add32(frame_count_).AddZeros(244);
  chunks.End(extended_header);
  chunks.End(extended);
  chunks.End(header);
  return chunks.Take();
}

void AviFile::BeginPart() {
  Chunks chunks;
  // The first part has its outermost chunk at the start of the header, where part_start_ is 0
  // already.
  if (!parts_.empty()) {
    part_start_ = end_;
    chunks.Begin("RIFF");
    chunks.Add32(FourCC("AVIX"));
    Append(chunks.Take());
  }
  frames_start_ = end_;
  chunks.BeginList("movi");
  Append(chunks.Take());
}

void AviFile::EndPart() {
  // The order matters. The part's index belongs inside the list of frames, so the list's size is
  // patched behind it; the older index follows outside the list but inside the first part, whose
  // size therefore comes last. Both are made from frames_, which is cleared only then.
  const std::vector<uint8_t> index = MakePartIndex();
  parts_.push_back(
      {end_, static_cast<uint32_t>(index.size()), static_cast<uint32_t>(frames_.size())});
  Append(index);
  PatchSize(frames_start_, end_);
  if (part_start_ == 0) Append(MakeOldIndex());
  PatchSize(part_start_, end_);
  frames_.clear();
}

std::vector<uint8_t> AviFile::MakePartIndex() const {
  Chunks chunks;
  const size_t index = chunks.Begin("ix00");
  chunks.Add<uint16_t>(2).Add<uint8_t>(0).Add<uint8_t>(1);  // two words each, index of frames
  chunks.Add32(frames_.size()).Add32(ChunkName()).Add<uint64_t>(frames_start_).Add32(0);
  for (const Frame& frame : frames_) {
    // Relative to the list's start, which keeps offsets within 32 bits however long the file is.
    // The first frame of a part gets 20: 12 bytes of list header and 8 of its own.
    chunks.Add32(frame.offset - frames_start_);
    chunks.Add32(frame.size | (frame.is_key_frame ? 0 : kNoKeyFrame));
  }
  chunks.End(index);
  return chunks.Take();
}

// For readers that know only files of one part.
std::vector<uint8_t> AviFile::MakeOldIndex() const {
  constexpr uint64_t kFrameHeader = 8;
  Chunks chunks;
  const size_t index = chunks.Begin("idx1");
  for (const Frame& frame : frames_) {
    chunks.Add32(ChunkName()).Add32(frame.is_key_frame ? kKeyFrame : 0);
    // Counts from the list's second name to the frame's header, not to its data, so the first
    // frame gets 20 - 8 - 8 = 4.
    chunks.Add32(frame.offset - kFrameHeader - (frames_start_ + 8)).Add32(frame.size);
  }
  chunks.End(index);
  return chunks.Take();
}

void AviFile::AddFrame(std::span<const uint8_t> data, bool is_key_frame) {
  // An empty part takes a frame of any size, otherwise a frame larger than part_size_ would begin
  // parts without end. The indexes that EndPart adds are not counted here.
  if (!frames_.empty() && end_ + data.size() - part_start_ > part_size_) {
    // parts_ lacks the present part: with 2047 finished ones the header's last entry is already
    // spoken for.
    if (parts_.size() + 1 == kMostParts) {
      ThrowCantWrite("it is too long");
    }
    EndPart();
    BeginPart();
  }
  const auto size = static_cast<uint32_t>(data.size());
  Chunks header;
  Append(header.Add32(ChunkName()).Add32(size).Take());
  // Has to stand between the two Appends, where end_ is the position of the data.
  frames_.push_back({end_, size, is_key_frame});
  Append(data);
  if (size % 2 != 0) Append(std::array<uint8_t, 1>{});  // Chunks start at even places.
  largest_frame_ = std::max(largest_frame_, size);
  ++frame_count_;
}

void AviFile::Close() {
  EndPart();
  const std::vector<uint8_t> header = MakeHeader();
  const auto first_part = std::span(header).subspan(8);  // behind the size, which is right already
  WriteAt(8, first_part);
  // The descriptor is given up before the result is known, so the destructor can't close it a
  // second time.
  if (close(std::exchange(descriptor_, -1)) != 0 && errno != EINTR) {
    ThrowCantWrite(FileProblem(errno));
  }
}

void AviFile::Append(std::span<const uint8_t> bytes) {
  WriteAt(end_, bytes);
  end_ += bytes.size();
}

void AviFile::WriteAt(uint64_t offset, std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    // pwrite may take only some of the bytes; the next round goes on behind them.
    const ssize_t count =
        pwrite(descriptor_, bytes.data(), bytes.size(), static_cast<off_t>(offset));
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) ThrowCantWrite(FileProblem(errno));
    bytes = bytes.subspan(static_cast<size_t>(count));
    offset += static_cast<uint64_t>(count);
  }
}

void AviFile::PatchSize(uint64_t chunk, uint64_t end) {
  Chunks size;
  WriteAt(chunk + 4, size.Add32(end - chunk - 8).Take());
}
