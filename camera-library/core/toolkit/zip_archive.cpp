#include "camera-library/core/toolkit/zip_archive.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <string_view>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/core/toolkit/serializer.h"
#include "camera-library/core/toolkit/text_compare.h"

namespace Core {

namespace {

using Buffer = std::vector<uint8_t>;

constexpr uint32_t kLocalSignature = 0x04034B50;
constexpr uint32_t kDirectorySignature = 0x02014B50;
constexpr uint32_t kEndSignature = 0x06054B50;
constexpr size_t kLocalHeaderSize = 30;
constexpr size_t kDirectoryHeaderSize = 46;
constexpr size_t kEndSize = 22;
constexpr uint16_t kStored = 0;
constexpr uint16_t kDeflated = 8;
constexpr uint16_t kEncryptedFlag = 1 << 0;
constexpr uint16_t kSizesFollowDataFlag = 1 << 3;
// The format counts entries in 16 and bytes in 32 bits; zlib takes no more than this at once.
constexpr size_t kMaximumEntries = 0xFFFF;
constexpr size_t kMaximumSize = 0x7FFFFFFF;

// A file's header in the directory at the archive's end. Its bytes 6 to 31 are also bytes 4 to 29
// of the header in front of the file's data.
struct DirectoryHeader {
  std::array<uint8_t, kDirectoryHeaderSize> bytes{};

  template <typename T>
  T Get(size_t offset) const {
    return ReadLittle<T>(bytes, offset);
  }
  template <typename T>
  void Set(size_t offset, T value) {
    WriteLittle<T>(bytes, offset, value);
  }
};
constexpr size_t kVersionNeeded = 6, kFlags = 8, kMethod = 10, kDate = 14, kCrc = 16,
                 kCompressedSize = 20, kSize = 24, kNameLength = 28, kExtraLength = 30,
                 kCommentLength = 32, kLocalOffset = 42;

struct Entry {
  DirectoryHeader header;
  std::string_view name;
  Bytes compressed;  // empty when the archive doesn't hold all of it
};

// The part of the data that starts at offset; nothing when it isn't all there.
std::optional<Bytes> Part(Bytes data, size_t offset, size_t size) {
  if (offset > data.size() || size > data.size() - offset) return std::nullopt;
  return data.subspan(offset, size);
}

std::optional<size_t> FindEnd(Bytes archive) {
  // A comment of up to 64 KB may follow.
  if (archive.size() < kEndSize) return std::nullopt;
  const size_t last = archive.size() - kEndSize;
  const size_t first = last - std::min<size_t>(last, 0xFFFF);
  for (size_t position = last + 1; position-- > first;) {
    if (ReadLittle<uint32_t>(archive, position) == kEndSignature) return position;
  }
  return std::nullopt;
}

Bytes FindCompressedData(Bytes archive, size_t start, const DirectoryHeader& header) {
  const size_t local = start + header.Get<uint32_t>(kLocalOffset);
  if (ReadLittle<uint32_t>(archive, local) != kLocalSignature) return {};
  const size_t data = local + kLocalHeaderSize + ReadLittle<uint16_t>(archive, local + 26) +
                      ReadLittle<uint16_t>(archive, local + 28);
  return Part(archive, data, header.Get<uint32_t>(kCompressedSize)).value_or(Bytes{});
}

// All entries in their order; nothing when this is no archive or its directory is broken.
std::optional<std::vector<Entry>> ReadDirectory(Bytes archive) {
  const std::optional<size_t> end = FindEnd(archive);
  if (!end) return std::nullopt;
  const size_t count = ReadLittle<uint16_t>(archive, *end + 10);
  const size_t directory_size = ReadLittle<uint32_t>(archive, *end + 12);
  const size_t directory_offset = ReadLittle<uint32_t>(archive, *end + 16);
  if (directory_size + directory_offset > *end) return std::nullopt;
  // Offsets count from the archive's first file, in front of which other bytes may stand.
  const size_t start = *end - directory_size - directory_offset;

  std::vector<Entry> entries;
  size_t position = start + directory_offset;
  for (size_t i = 0; i < count; ++i) {
    Entry entry;
    const auto header = Part(archive, position, kDirectoryHeaderSize);
    if (!header || ReadLittle<uint32_t>(*header, 0) != kDirectorySignature) return std::nullopt;
    std::copy(header->begin(), header->end(), entry.header.bytes.begin());
    const auto name =
        Part(archive, position + kDirectoryHeaderSize, entry.header.Get<uint16_t>(kNameLength));
    if (!name) return std::nullopt;
    entry.name = {reinterpret_cast<const char*>(name->data()), name->size()};
    entry.compressed = FindCompressedData(archive, start, entry.header);
    entries.push_back(entry);
    position += kDirectoryHeaderSize + name->size() + entry.header.Get<uint16_t>(kExtraLength) +
                entry.header.Get<uint16_t>(kCommentLength);
  }
  return entries;
}

// Nothing when the data is broken or longer than the size that it should have. Memory grows with
// what is really there, never by the declared size.
std::optional<Buffer> Inflate(Bytes compressed, size_t expected_size) {
  z_stream stream{};
  if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) return std::nullopt;
  stream.next_in = const_cast<Bytef*>(compressed.data());
  stream.avail_in = static_cast<uInt>(compressed.size());
  Buffer content;
  std::array<uint8_t, 1 << 16> chunk;
  int result = Z_OK;
  while (result == Z_OK && content.size() <= expected_size) {
    stream.next_out = chunk.data();
    stream.avail_out = chunk.size();
    result = inflate(&stream, Z_NO_FLUSH);
    content.insert(content.end(), chunk.data(), stream.next_out);
  }
  inflateEnd(&stream);
  if (result != Z_STREAM_END) return std::nullopt;
  return content;
}

std::optional<Buffer> Deflate(Bytes content) {
  z_stream stream{};
  if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) !=
      Z_OK) {
    return std::nullopt;
  }
  Buffer compressed(deflateBound(&stream, content.size()));
  stream.next_in = const_cast<Bytef*>(content.data());
  stream.avail_in = static_cast<uInt>(content.size());
  stream.next_out = compressed.data();
  stream.avail_out = static_cast<uInt>(compressed.size());
  const int result = deflate(&stream, Z_FINISH);
  compressed.resize(stream.total_out);
  deflateEnd(&stream);
  if (result != Z_STREAM_END) return std::nullopt;
  return compressed;
}

uint32_t Checksum(Bytes data) { return crc32_z(0, data.data(), data.size()); }

// The entry's content, checked against its size and checksum.
std::optional<Buffer> Extract(const Entry& entry) {
  const size_t size = entry.header.Get<uint32_t>(kSize);
  const uint16_t method = entry.header.Get<uint16_t>(kMethod);
  if (entry.compressed.size() != entry.header.Get<uint32_t>(kCompressedSize)) return std::nullopt;
  if (entry.header.Get<uint16_t>(kFlags) & kEncryptedFlag) return std::nullopt;

  std::optional<Buffer> content;
  if (method == kStored) content.emplace(entry.compressed.begin(), entry.compressed.end());
  if (method == kDeflated) content = Inflate(entry.compressed, size);
  if (!content || content->size() != size) return std::nullopt;
  if (Checksum(*content) != entry.header.Get<uint32_t>(kCrc)) return std::nullopt;
  return content;
}

template <typename Range>
void Append(Buffer& target, const Range& bytes) {
  target.insert(target.end(), bytes.begin(), bytes.end());
}

class ArchiveWriter {
 public:
  // Takes over an entry with its compressed bytes as they are.
  void Add(const Entry& entry) {
    DirectoryHeader header = entry.header;
    header.Set<uint16_t>(kFlags, header.Get<uint16_t>(kFlags) & ~kSizesFollowDataFlag);
    header.Set<uint16_t>(kExtraLength, 0);
    header.Set<uint16_t>(kCommentLength, 0);
    header.Set(kLocalOffset, static_cast<uint32_t>(archive_.size()));
    Append(directory_, header.bytes);
    Append(directory_, entry.name);

    std::array<uint8_t, kLocalHeaderSize> local;
    WriteLittle(local, 0, kLocalSignature);
    std::copy_n(header.bytes.begin() + kVersionNeeded, local.size() - 4, local.begin() + 4);
    Append(archive_, local);
    Append(archive_, entry.name);
    Append(archive_, entry.compressed);
    ++count_;
  }

  // The finished archive; nothing when it has outgrown the format.
  std::optional<Buffer> Finish() && {
    if (count_ > kMaximumEntries || archive_.size() > kMaximumSize) return std::nullopt;
    std::array<uint8_t, kEndSize> end{};
    WriteLittle(end, 0, kEndSignature);
    WriteLittle(end, 8, static_cast<uint16_t>(count_));
    WriteLittle(end, 10, static_cast<uint16_t>(count_));
    WriteLittle(end, 12, static_cast<uint32_t>(directory_.size()));
    WriteLittle(end, 16, static_cast<uint32_t>(archive_.size()));
    Append(archive_, directory_);
    Append(archive_, end);
    return std::move(archive_);
  }

 private:
  Buffer archive_;
  Buffer directory_;
  size_t count_ = 0;
};

DirectoryHeader MakeHeader(std::string_view name, Bytes content, Bytes compressed) {
  DirectoryHeader header;
  header.Set(0, kDirectorySignature);
  header.Set<uint16_t>(4, 20);  // made by and for version 2.0 of the format
  header.Set<uint16_t>(kVersionNeeded, 20);
  header.Set(kMethod, kDeflated);
  // 1 January 1980, so that equal files give equal archives.
  header.Set<uint16_t>(kDate, 1 << 5 | 1);
  header.Set(kCrc, Checksum(content));
  header.Set(kCompressedSize, static_cast<uint32_t>(compressed.size()));
  header.Set(kSize, static_cast<uint32_t>(content.size()));
  header.Set(kNameLength, static_cast<uint16_t>(name.size()));
  return header;
}

// Reads in pieces until nothing comes, since not every source can say how much it still holds.
Buffer ReadRest(cSerializer& source) {
  constexpr size_t kPiece = 1 << 16;
  Buffer bytes;
  bytes.reserve(source.Remaining() + kPiece);
  for (size_t count = kPiece; count == kPiece;) {
    const size_t begin = bytes.size();
    bytes.resize(begin + kPiece);
    count = source.ReadData(bytes.data() + begin, kPiece);
    bytes.resize(begin + count);
  }
  return bytes;
}

}  // namespace

bool ReadFileFromZip(const char* name, cSerializer& archive, cSerializer& output) {
  const Buffer bytes = ReadRest(archive);
  const auto entries = ReadDirectory(bytes);
  if (!entries) return false;
  auto entry = std::ranges::find(*entries, name, &Entry::name);
  if (entry == entries->end()) {
    entry = std::ranges::find_if(*entries,
                                 [&](const Entry& e) { return CaselessStringEqual(e.name, name); });
  }
  if (entry == entries->end()) return false;
  const std::optional<Buffer> content = Extract(*entry);
  if (!content) return false;
  output.WriteData(content->data(), content->size());
  return true;
}

bool WriteFileToZip(const char* name, cSerializer& archive, cSerializer& output,
                    cSerializer& content) {
  ArchiveWriter writer;
  const Buffer old_archive = ReadRest(archive);
  if (!old_archive.empty()) {
    const auto entries = ReadDirectory(old_archive);
    if (!entries) return false;
    for (const Entry& entry : *entries) {
      if (entry.name == name) continue;
      if (!Extract(entry)) return false;
      writer.Add(entry);
    }
  }

  content.ResetReadPointer();
  const Buffer bytes = ReadRest(content);
  const std::string_view new_name = name;
  if (bytes.size() > kMaximumSize || new_name.size() > 0xFFFF) return false;
  const std::optional<Buffer> compressed = Deflate(bytes);
  if (!compressed) return false;
  writer.Add({MakeHeader(new_name, bytes, *compressed), new_name, *compressed});

  const std::optional<Buffer> new_archive = std::move(writer).Finish();
  if (!new_archive) return false;
  output.WriteData(new_archive->data(), new_archive->size());
  return true;
}

}  // namespace Core
