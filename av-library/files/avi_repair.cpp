#include "av-library/files/avi_repair.h"

#include <glib.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <vector>

#include "av-library/files/avi_header.h"

namespace mediaweave {
namespace {

constexpr uint64_t kFrontOfChunk = 8;  // bytes: its id and size
constexpr uint64_t kFrontOfList = 12;

// A long recording has several, each a chunk 'RIFF' with a list 'movi'. All but the last have their
// index.
struct AviPart {
  uint64_t riff;
  uint64_t movi;
  uint64_t movi_end;
  uint64_t end;
};

struct WrittenChunk {
  uint64_t offset;
  uint32_t size;
  uint32_t length = 0;  // of its stream's part, where it is the index of that
};

struct WrittenStream {
  uint64_t header = 0;          // the data of its 'strh'
  uint64_t index_of_parts = 0;  // the chunk that has the room for it
  uint32_t sample_size = 0;     // bytes, 0 for pictures
  std::string chunk_id;
  uint32_t length = 0;  // pictures or samples
  uint32_t length_before_part = 0;
  std::vector<WrittenChunk> content;  // of the last part
  std::vector<WrittenChunk> indexes;  // of the parts before
};

class AviRepair {
 public:
  explicit AviRepair(const std::string& path)
      : path_(path), file_(path, std::ios::in | std::ios::out | std::ios::binary) {
    size_ = file_.seekg(0, std::ios::end).tellg();
  }

  bool Finish() {
    if (!file_ || !ReadHeader() || !ReadContent()) return false;
    // The header comes last, so that it can be tried again after a failure.
    const uint64_t content_end = parts_.back().end;
    std::error_code error;
    std::filesystem::resize_file(path_, content_end, error);
    file_.seekp(content_end);
    parts_.size() > 1 ? AddIndexesOfPart() : AddIndexOfFile();
    if (error || !file_.flush()) {
      std::filesystem::resize_file(path_, content_end, error);
      return false;
    }
    WriteHeader();
    return bool(file_.flush());
  }

 private:
  std::string ReadId(uint64_t offset) {
    std::string id(4, '\0');
    file_.seekg(offset).read(id.data(), id.size());
    return id;
  }
  uint32_t ReadNumber(uint64_t offset) {
    uint32_t number = 0;
    file_.seekg(offset).read(reinterpret_cast<char*>(&number), sizeof number);
    return GUINT32_FROM_LE(number);
  }
  uint64_t EndOf(uint64_t chunk) {
    const uint64_t size = ReadNumber(chunk + 4);
    return chunk + kFrontOfChunk + size + size % 2;
  }
  void Write(const std::string& id) { file_.write(id.data(), id.size()); }
  void Write(uint64_t number, size_t bytes = 4) {
    number = GUINT64_TO_LE(number);
    file_.write(reinterpret_cast<const char*>(&number), bytes);
  }
  void WriteAt(uint64_t offset, uint32_t number) {
    file_.seekp(offset);
    Write(number);
  }

  bool ReadHeader() {
    constexpr uint64_t kHeaderList = kFrontOfList;
    if (ReadId(0) != "RIFF" || ReadId(kHeaderList + 8) != "hdrl") return false;
    const uint64_t end = EndOf(kHeaderList);
    for (uint64_t at = kHeaderList + kFrontOfList; at < end && file_; at = EndOf(at)) {
      const std::string id = ReadId(at), list = ReadId(at + 8);
      if (id == "avih") main_header_ = at + kFrontOfChunk;
      if (id == "LIST" && list == "odml") whole_length_ = at + kFrontOfList + kFrontOfChunk;
      if (id == "LIST" && list == "strl") ReadStreamHeader(at);
    }
    uint64_t movi = end;  // Texts and blocks may stand in front of it.
    while (file_ && movi < size_ && ReadId(movi + 8) != "movi") movi = EndOf(movi);
    BeginPart(0, movi);
    return file_ && main_header_ > 0 && whole_length_ > 0 && !streams_.empty();
  }

  void ReadStreamHeader(uint64_t list) {
    WrittenStream& stream = streams_.emplace_back();
    for (uint64_t at = list + kFrontOfList; at < EndOf(list) && file_; at = EndOf(at)) {
      const std::string id = ReadId(at);
      if (id == "strh") stream.header = at + kFrontOfChunk;
      if (id == "JUNK") stream.index_of_parts = at;
    }
    stream.sample_size = ReadNumber(stream.header + 44);
  }

  void BeginPart(uint64_t riff, uint64_t movi) {
    const uint64_t begin = movi + kFrontOfList;
    parts_.push_back({riff, movi, begin, begin});
    for (WrittenStream& stream : streams_) {
      stream.length_before_part = stream.length;
      stream.content.clear();
    }
  }

  // False when there is something that the writer doesn't write.
  bool ReadContent() {
    for (uint64_t at = parts_[0].end; at + kFrontOfList <= size_;) {
      const std::string id = ReadId(at);
      if (id == "RIFF") {
        BeginPart(at, at + kFrontOfList);
        at = parts_.back().end;
        continue;
      }
      const uint64_t end = EndOf(at);
      if (end > size_) break;  // It was cut off.
      const bool is_index = id.starts_with("ix");
      const size_t number = id[is_index ? 3 : 1] - '0';
      if (id != "idx1") {
        if (number >= streams_.size() || (!is_index && id[0] != '0')) return false;
        WrittenStream& stream = streams_[number];
        const WrittenChunk chunk{at, ReadNumber(at + 4)};
        is_index ? AddIndex(stream, chunk) : AddContent(stream, id, chunk);
        parts_.back().movi_end = end;
      }
      parts_.back().end = at = end;
    }
    return file_ && streams_[0].length > 0;
  }

  static void AddContent(WrittenStream& stream, const std::string& id, const WrittenChunk& chunk) {
    stream.chunk_id = id;
    stream.content.push_back(chunk);
    stream.length += stream.sample_size > 0 ? chunk.size / stream.sample_size : 1;
  }
  static void AddIndex(WrittenStream& stream, WrittenChunk chunk) {
    chunk.length = stream.length - stream.length_before_part;
    stream.indexes.push_back(chunk);
  }

  static constexpr uint32_t kKeyFrame = 0x10;  // each picture stands for itself

  void AddIndexOfFile() {
    std::vector<std::pair<WrittenChunk, const WrittenStream*>> chunks;
    for (const WrittenStream& stream : streams_) {
      for (const WrittenChunk& chunk : stream.content) chunks.emplace_back(chunk, &stream);
    }
    std::ranges::sort(chunks, {}, [](const auto& chunk) { return chunk.first.offset; });
    Write("idx1");
    Write(chunks.size() * 16);
    for (const auto& [chunk, stream] : chunks) {
      Write(stream->chunk_id);
      Write(kKeyFrame);
      Write(chunk.offset - parts_[0].movi - kFrontOfChunk);
      Write(chunk.size);
    }
    parts_[0].end = file_.tellp();
  }

  void AddIndexesOfPart() {
    AviPart& part = parts_.back();
    for (size_t number = 0; number < streams_.size(); ++number) {
      WrittenStream& stream = streams_[number];
      if (stream.content.empty()) continue;
      const auto size = static_cast<uint32_t>(24 + stream.content.size() * 8);
      AddIndex(stream, {part.end, size});
      Write("ix0" + std::to_string(number));
      Write(size);
      Write(0x01000002);  // two numbers for each chunk
      Write(stream.content.size());
      Write(stream.chunk_id);
      Write(part.riff, 8);
      Write(0);
      for (const WrittenChunk& chunk : stream.content) {
        Write(chunk.offset + kFrontOfChunk - part.riff);
        Write(chunk.size);
      }
      part.movi_end = part.end = file_.tellp();
    }
  }

  void WriteHeader() {
    for (const AviPart& part : parts_) {
      WriteAt(part.riff + 4, part.end - part.riff - kFrontOfChunk);
      WriteAt(part.movi + 4, part.movi_end - part.movi - kFrontOfChunk);
    }
    const WrittenStream& pictures = streams_[0];
    const bool has_parts = !pictures.indexes.empty();
    WriteAt(main_header_ + 12, 0x110);  // interleaved, with an index
    WriteAt(main_header_ + 16, has_parts ? pictures.indexes[0].length : pictures.length);
    WriteAt(whole_length_, pictures.length);
    for (const WrittenStream& stream : streams_) {
      if (has_parts) WriteIndexOfParts(stream);
    }
    // Whoever looks whether the file is finished asks for the pictures' length.
    for (auto stream = streams_.rbegin(); stream != streams_.rend(); ++stream) {
      WriteAt(stream->header + 32, stream->length);
    }
  }

  void WriteIndexOfParts(const WrittenStream& stream) {
    const uint64_t size = 24 + stream.indexes.size() * 16;
    if (stream.index_of_parts == 0 || size > ReadNumber(stream.index_of_parts + 4)) return;
    file_.seekp(stream.index_of_parts);
    Write("indx");
    file_.seekp(stream.index_of_parts + kFrontOfChunk);
    Write(4);  // numbers for each part
    Write(stream.indexes.size());
    Write(stream.chunk_id);
    file_.seekp(stream.index_of_parts + kFrontOfChunk + 24);
    for (const WrittenChunk& index : stream.indexes) {
      Write(index.offset, 8);
      Write(index.size + kFrontOfChunk);
      Write(index.length);
    }
  }

  const std::string path_;
  std::fstream file_;
  uint64_t size_ = 0;
  uint64_t main_header_ = 0;   // the data of 'avih'
  uint64_t whole_length_ = 0;  // that of 'dmlh'
  std::vector<WrittenStream> streams_;
  std::vector<AviPart> parts_;
};

}  // namespace

bool FinishAviFile(const std::string& path) {
  const auto header = ReadVideoStreamHeader(path);
  return header && (header->length > 0 || AviRepair(path).Finish());
}

}  // namespace mediaweave
