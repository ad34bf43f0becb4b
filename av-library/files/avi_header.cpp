#include "av-library/files/avi_header.h"

#include <glib.h>

#include <algorithm>
#include <charconv>
#include <fstream>
#include <functional>
#include <sstream>

namespace mediaweave {
namespace {

constexpr uint64_t kChunkHeaderSize = 8;

struct Chunk {
  std::string id;    // of a list: its type
  std::string list;  // the type of the list that holds it
  bool is_list;
  uint64_t offset;  // of the data
  uint32_t size;
};

std::string ReadText(std::istream& file, uint64_t offset, size_t size) {
  std::string text(size, '\0');
  file.seekg(offset).read(text.data(), size);
  return text;
}

uint32_t ReadNumber(std::istream& file, uint64_t offset) {
  uint32_t number = 0;
  file.seekg(offset).read(reinterpret_cast<char*>(&number), sizeof number);
  return GUINT32_FROM_LE(number);
}

using ChunkTest = std::function<bool(const Chunk&)>;

std::optional<Chunk> FindInList(std::istream& file, uint64_t begin, uint64_t end,
                                const std::string& list, int depth, const ChunkTest& wanted) {
  for (uint64_t at = begin; at + kChunkHeaderSize <= end && file;) {
    Chunk chunk{ReadText(file, at, 4), list, false, at + kChunkHeaderSize,
                ReadNumber(file, at + 4)};
    if (chunk.size > end - chunk.offset || !g_ascii_isprint(chunk.id[0])) break;
    chunk.is_list = chunk.id == "LIST" && chunk.size >= 4;
    if (chunk.is_list) chunk.id = ReadText(file, chunk.offset, 4);
    if (wanted(chunk)) return chunk;
    if (chunk.is_list && chunk.id != "movi" && depth < 4) {
      if (auto found = FindInList(file, chunk.offset + 4, chunk.offset + chunk.size, chunk.id,
                                  depth + 1, wanted)) {
        return found;
      }
    }
    at = chunk.offset + chunk.size + chunk.size % 2;
  }
  return std::nullopt;
}

// The first such chunk that is wholly there. The size of the RIFF chunk is passed over: it is wrong
// in a recording that was cut short.
std::optional<Chunk> FindChunk(std::istream& file, const ChunkTest& wanted) {
  if (ReadText(file, 0, 4) != "RIFF" || ReadText(file, 8, 4) != "AVI ") return std::nullopt;
  const uint64_t size = file.seekg(0, std::ios::end).tellg();
  return FindInList(file, 12, size, "AVI ", 0, wanted);
}

std::optional<uint32_t> DispTypeOf(const std::string& name) {
  if (name.size() != 15 || !name.starts_with("DISP/")) return std::nullopt;
  uint32_t type = 0;
  const auto [end, error] = std::from_chars(&name[5], name.data() + name.size(), type);
  if (error != std::errc() || *end != '\0') return std::nullopt;
  return type;
}

bool IsInfoName(const std::string& name) {
  return name.size() == 9 && name.starts_with("INFO/") &&
         std::all_of(name.begin() + 5, name.end(), [](char c) { return g_ascii_isalpha(c); });
}

std::string NumberBytes(uint32_t number) {
  number = GUINT32_TO_LE(number);
  return std::string(reinterpret_cast<const char*>(&number), sizeof number);
}

std::string ChunkBytes(const std::string& id, const std::string& data) {
  return id + NumberBytes(data.size()) + data + std::string(data.size() % 2, '\0');
}

}  // namespace

bool IsHeaderEntryName(const std::string& name) { return IsInfoName(name) || DispTypeOf(name); }

std::vector<uint8_t> MakeHeaderChunks(std::span<const CustomHeaderEntry> entries) {
  std::string texts = "INFO";
  std::string blocks;
  for (const CustomHeaderEntry& entry : entries) {
    std::string data(entry.data.begin(), entry.data.end());
    if (const auto type = DispTypeOf(entry.name)) {
      blocks += ChunkBytes("DISP", NumberBytes(*type) + data);
    } else {
      texts += ChunkBytes(entry.name.substr(5), data + '\0');
    }
  }
  const std::string chunks = ChunkBytes("LIST", texts) + blocks;
  return {chunks.begin(), chunks.end()};
}

bool ReplaceInfoList(std::span<uint8_t> header, std::span<const uint8_t> chunks) {
  std::istringstream file(std::string(header.begin(), header.end()));
  const auto list =
      FindChunk(file, [](const Chunk& chunk) { return chunk.is_list && chunk.id == "INFO"; });
  if (!list || list->size < chunks.size()) return false;
  const auto rest = std::ranges::copy(chunks, &header[list->offset - kChunkHeaderSize]).out;
  const size_t junk = list->size - chunks.size();
  std::ranges::copy("JUNK" + NumberBytes(junk) + std::string(junk, '\0'), rest);
  return true;
}

std::optional<std::vector<uint8_t>> ReadHeaderEntry(const std::string& path,
                                                    const std::string& name) {
  if (!IsHeaderEntryName(name)) return std::nullopt;
  std::ifstream file(path, std::ios::binary);
  const auto type = DispTypeOf(name);
  const auto found = FindChunk(file, [&](const Chunk& chunk) {
    if (chunk.is_list) return false;
    if (!type) return chunk.list == "INFO" && chunk.id == name.substr(5);
    return chunk.id == "DISP" && chunk.size >= 4 && ReadNumber(file, chunk.offset) == *type;
  });
  if (!found) return std::nullopt;
  const size_t skipped = type ? 4 : 0;
  std::string data = ReadText(file, found->offset + skipped, found->size - skipped);
  if (!file) return std::nullopt;
  if (!type && data.ends_with('\0')) data.pop_back();
  return std::vector<uint8_t>(data.begin(), data.end());
}

std::optional<AviStreamHeader> ReadVideoStreamHeader(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  const auto found = FindChunk(file, [&](const Chunk& chunk) {
    return chunk.id == "strh" && chunk.size >= 36 && ReadText(file, chunk.offset, 4) == "vids";
  });
  if (!found) return std::nullopt;
  return AviStreamHeader{ReadNumber(file, found->offset + 20), ReadNumber(file, found->offset + 24),
                         ReadNumber(file, found->offset + 32)};
}

bool IsWholeAviFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  const uint64_t size = file.seekg(0, std::ios::end).tellg();
  uint64_t end = 0;
  // A long one has several.
  while (file && end + kChunkHeaderSize <= size && ReadText(file, end, 4) == "RIFF") {
    const uint32_t chunk_size = ReadNumber(file, end + 4);
    if (chunk_size == 0) return false;  // it was never finished
    end += kChunkHeaderSize + chunk_size;
  }
  return end > 0 && end <= size;
}

bool HasAviIndex(const std::string& path) {
  constexpr uint32_t kHasIndex = 0x10;
  std::ifstream file(path, std::ios::binary);
  const auto header = FindChunk(file, [](const Chunk& chunk) { return chunk.id == "avih"; });
  return header && ReadNumber(file, header->offset + 12) & kHasIndex &&
         FindChunk(file, [](const Chunk& chunk) { return chunk.id == "idx1"; });
}

}  // namespace mediaweave
