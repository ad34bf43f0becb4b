#include "camera-library/core/toolkit/zip_archive.h"

#include <minizip/unzip.h>
#include <minizip/zip.h>

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/core/toolkit/serializer.h"
#include "camera-library/core/toolkit/text_compare.h"

namespace Core {

namespace {

using ZipBuffer = std::vector<uint8_t>;

constexpr size_t kZipPiece = 1 << 16;
// Without the format's 64-bit extension, which older readers don't know.
constexpr size_t kMostZipEntries = 0xFFFF;
constexpr size_t kLongestZipName = 0xFFFF;
constexpr size_t kLargestZipSize = 0x7FFFFFFF;

// Bytes in memory as the one file that minizip opens.
struct ZipMemory {
  ZipBuffer bytes;
  size_t position = 0;  // never behind the end

  zlib_filefunc64_def Functions() {
    return {.zopen64_file = [](void* self, const void*, int) { return self; },
            .zread_file = Read,
            .zwrite_file = Write,
            .ztell64_file = [](void* self, void*) -> ZPOS64_T { return Of(self).position; },
            .zseek64_file = Seek,
            .zclose_file = [](void*, void*) { return 0; },
            // Asked when bytes are missing; without an error minizip takes them for zeros.
            .zerror_file = [](void*, void*) { return 1; },
            .opaque = this};
  }

  static ZipMemory& Of(void* self) { return *static_cast<ZipMemory*>(self); }
  static uLong Read(void* self, void*, void* target, uLong size) {
    auto& [bytes, position] = Of(self);
    size = std::min<size_t>(size, bytes.size() - position);
    std::copy_n(bytes.data() + position, size, static_cast<uint8_t*>(target));
    position += size;
    return size;
  }
  static uLong Write(void* self, void*, const void* source, uLong size) {
    auto& [bytes, position] = Of(self);
    bytes.resize(std::max(bytes.size(), position + size));
    std::copy_n(static_cast<const uint8_t*>(source), size, bytes.data() + position);
    position += size;
    return size;
  }
  static long Seek(void* self, void*, ZPOS64_T offset, int origin) {
    auto& [bytes, position] = Of(self);
    if (origin == ZLIB_FILEFUNC_SEEK_CUR) offset += position;
    if (origin == ZLIB_FILEFUNC_SEEK_END) offset += bytes.size();
    if (offset > bytes.size()) return -1;
    position = offset;
    return 0;
  }
};

struct ZipEntry {
  std::string name;
  uint64_t size = 0;  // as the archive declares it
  uLong date = 0;
  unz64_file_pos place{};
};

class ZipReader {
 public:
  explicit ZipReader(ZipBuffer archive) : memory_{std::move(archive)} {
    zlib_filefunc64_def functions = memory_.Functions();
    file_ = unzOpen2_64("", &functions);
  }
  ~ZipReader() { unzClose(file_); }
  ZipReader(const ZipReader&) = delete;
  ZipReader& operator=(const ZipReader&) = delete;

  // All entries in their order; nothing when this is no archive or its directory is broken.
  std::optional<std::vector<ZipEntry>> List() {
    unz_global_info64 archive;
    if (unzGetGlobalInfo64(file_, &archive) != UNZ_OK) return std::nullopt;
    std::vector<ZipEntry> entries;
    std::string name(kLongestZipName + 1, '\0');
    for (uint64_t i = 0; i < archive.number_entry; ++i) {
      unz_file_info64 info;
      unz64_file_pos place;
      if ((i == 0 ? unzGoToFirstFile(file_) : unzGoToNextFile(file_)) != UNZ_OK ||
          unzGetFilePos64(file_, &place) != UNZ_OK ||
          unzGetCurrentFileInfo64(file_, &info, name.data(), name.size(), nullptr, 0, nullptr, 0) !=
              UNZ_OK) {
        return std::nullopt;
      }
      entries.push_back(
          {name.substr(0, info.size_filename), info.uncompressed_size, info.dosDate, place});
    }
    return entries;
  }

  // Gives the content to `take` piece by piece, never more than the declared size. False when it
  // doesn't have that size or fails its checksum, which shows only at the end.
  template <typename Take>
  bool Extract(const ZipEntry& entry, Take take) {
    if (unzGoToFilePos64(file_, &entry.place) != UNZ_OK) return false;
    if (unzOpenCurrentFile(file_) != UNZ_OK) return false;
    ZipBuffer piece(kZipPiece);
    uint64_t size = 0;
    int count;
    while ((count = unzReadCurrentFile(file_, piece.data(), kZipPiece)) > 0) {
      take(Bytes(piece).first(count));
      size += count;
    }
    return unzCloseCurrentFile(file_) == UNZ_OK && count == 0 && size == entry.size;
  }

 private:
  ZipMemory memory_;
  unzFile file_;  // null when it is no archive, which every call of minizip refuses
};

// A step that fails shows in Finish.
class ZipWriter {
 public:
  ZipWriter() {
    zlib_filefunc64_def functions = memory_.Functions();
    file_ = zipOpen2_64("", APPEND_STATUS_CREATE, nullptr, &functions);
  }
  ~ZipWriter() { zipClose(file_, nullptr); }
  ZipWriter(const ZipWriter&) = delete;
  ZipWriter& operator=(const ZipWriter&) = delete;

  // Ends the file before it.
  void BeginFile(const std::string& name, uLong date) {
    zip_fileinfo info{};
    info.dosDate = date;
    size_ = 0;
    sound_ = sound_ && ++count_ <= kMostZipEntries && name.size() <= kLongestZipName &&
             zipOpenNewFileInZip(file_, name.c_str(), &info, nullptr, 0, nullptr, 0, nullptr,
                                 Z_DEFLATED, Z_DEFAULT_COMPRESSION) == ZIP_OK;
  }
  void Append(Bytes content) {
    size_ += content.size();
    sound_ =
        sound_ && size_ <= kLargestZipSize &&
        zipWriteInFileInZip(file_, content.data(), static_cast<unsigned>(content.size())) == ZIP_OK;
  }
  std::optional<ZipBuffer> Finish() {
    const bool closed = zipClose(std::exchange(file_, nullptr), nullptr) == ZIP_OK;
    if (!sound_ || !closed || memory_.bytes.size() > kLargestZipSize) return std::nullopt;
    return std::move(memory_.bytes);
  }

 private:
  ZipMemory memory_;
  zipFile file_;
  size_t count_ = 0;  // of files
  size_t size_ = 0;   // of the last file
  bool sound_ = true;
};

// False when the archive or one of the other files is damaged.
bool CopyOtherFiles(ZipBuffer archive, const char* left_out, ZipWriter& writer) {
  ZipReader reader(std::move(archive));
  const auto entries = reader.List();
  if (!entries) return false;
  for (const ZipEntry& entry : *entries) {
    if (entry.name == left_out) continue;
    if (entry.size > kLargestZipSize) return false;
    writer.BeginFile(entry.name, entry.date);
    if (!reader.Extract(entry, [&](Bytes piece) { writer.Append(piece); })) return false;
  }
  return true;
}

// Reads in pieces until nothing comes, since not every source can say how much it still holds.
ZipBuffer ReadRest(cSerializer& source) {
  ZipBuffer bytes;
  bytes.reserve(source.Remaining() + kZipPiece);
  for (size_t count = kZipPiece; count == kZipPiece;) {
    const size_t begin = bytes.size();
    bytes.resize(begin + kZipPiece);
    count = source.ReadData(bytes.data() + begin, kZipPiece);
    bytes.resize(begin + count);
  }
  return bytes;
}

}  // namespace

bool ReadFileFromZip(const char* name, cSerializer& archive, cSerializer& output,
                     size_t largest_size) {
  ZipReader reader(ReadRest(archive));
  const auto entries = reader.List();
  if (!entries) return false;
  auto entry = std::ranges::find(*entries, name, &ZipEntry::name);
  if (entry == entries->end()) {
    entry = std::ranges::find_if(
        *entries, [&](const ZipEntry& other) { return CaselessStringEqual(other.name, name); });
  }
  if (entry == entries->end() || entry->size > largest_size) return false;
  ZipBuffer content;
  const auto append = [&](Bytes piece) {
    content.insert(content.end(), piece.begin(), piece.end());
  };
  if (!reader.Extract(*entry, append)) return false;
  output.WriteData(content.data(), content.size());
  return true;
}

bool WriteFileToZip(const char* name, cSerializer& archive, cSerializer& output,
                    cSerializer& content) {
  // 1 January 1980, so that equal files give equal archives.
  constexpr uLong kDate = (1 << 5 | 1) << 16;
  ZipWriter writer;
  ZipBuffer old_archive = ReadRest(archive);
  if (!old_archive.empty() && !CopyOtherFiles(std::move(old_archive), name, writer)) return false;
  content.ResetReadPointer();
  writer.BeginFile(name, kDate);
  writer.Append(ReadRest(content));

  const std::optional<ZipBuffer> new_archive = writer.Finish();
  if (!new_archive) return false;
  output.WriteData(new_archive->data(), new_archive->size());
  return true;
}

}  // namespace Core
