#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

// What an AVI file says of its frames.
struct AviFormat {
  int width = 0;              // pixels
  int height = 0;             // pixels
  uint32_t frame_period = 0;  // microseconds
  uint32_t handler = 0;       // four characters that name the decoder
  uint32_t compression = 0;   // four characters; 0 for bytes of grey, rows bottom-up
};

// The four characters as they stand in a file.
constexpr uint32_t FourCC(const char (&text)[5]) {
  uint32_t code = 0;
  for (int i = 3; i >= 0; --i) code = code << 8 | static_cast<uint8_t>(text[i]);
  return code;
}

// Rows of uncompressed frames take whole 4-byte words.
constexpr int AviRowSize(int width) { return (width + 3) / 4 * 4; }

// Writes an AVI file with one video stream, of any length: a file consists of parts, each with its
// own index, because readers take no more than 2 GB for one part. Everything throws an
// ArchiveFileError when the disk refuses; the file is worth nothing then.
class AviFile {
 public:
  static constexpr uint64_t kPartSize = 1 << 30;  // bytes

  AviFile(const std::string& path, const AviFormat& format, uint64_t part_size = kPartSize);
  ~AviFile();
  AviFile(const AviFile&) = delete;
  AviFile& operator=(const AviFile&) = delete;

  void AddFrame(std::span<const uint8_t> data, bool is_key_frame);
  // Completes the file.
  void Close();

 private:
  struct Frame {
    uint64_t offset;  // of the data, from the start of the file
    uint32_t size;    // bytes
    bool is_key_frame;
  };
  // The index at the end of one part.
  struct PartIndex {
    uint64_t offset;  // from the start of the file
    uint32_t size;    // bytes, with its header
    uint32_t frame_count;
  };

  uint32_t ChunkName() const;
  std::vector<uint8_t> MakeHeader() const;
  void BeginPart();
  void EndPart();
  std::vector<uint8_t> MakePartIndex() const;
  std::vector<uint8_t> MakeOldIndex() const;
  void Append(std::span<const uint8_t> bytes);
  void WriteAt(uint64_t offset, std::span<const uint8_t> bytes);
  void PatchSize(uint64_t chunk, uint64_t end);

  const AviFormat format_;
  const uint64_t part_size_;
  int descriptor_ = -1;
  uint64_t end_ = 0;  // of the file so far, in bytes

  uint64_t part_start_ = 0;    // of the present part's outermost chunk
  uint64_t frames_start_ = 0;  // of its list of frames
  std::vector<Frame> frames_;  // of the present part
  std::vector<PartIndex> parts_;
  int64_t frame_count_ = 0;
  uint32_t largest_frame_ = 0;  // bytes
};
