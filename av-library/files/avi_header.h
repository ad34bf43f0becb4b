// Named entries in the header of an AVI file. "INFO/" and four letters is a text in the list
// 'INFO'; "DISP/" and ten digits is a chunk 'DISP' that holds that number and then the block.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace mediaweave {

struct CustomHeaderEntry {
  std::string name;
  std::vector<uint8_t> data;
};

bool IsHeaderEntryName(const std::string& name);
// The list 'INFO' and after it the 'DISP' chunks.
std::vector<uint8_t> MakeHeaderChunks(std::span<const CustomHeaderEntry> entries);
// Puts the chunks, and 'JUNK' for the rest, in the place of the list 'INFO' of a file's first
// bytes. False when there is no such list or it is too small.
bool ReplaceInfoList(std::span<uint8_t> header, std::span<const uint8_t> chunks);

struct AviStreamHeader {
  uint32_t scale = 0;  // `rate` frames last `scale` seconds
  uint32_t rate = 0;
  uint32_t length = 0;  // frames; 0 in a file that was never finished
};

// Both answer nothing for a file that is no AVI file or lacks what is asked for.
std::optional<std::vector<uint8_t>> ReadHeaderEntry(const std::string& path,
                                                    const std::string& name);
std::optional<AviStreamHeader> ReadVideoStreamHeader(const std::string& path);

// Whether nothing was cut off at the end of an AVI file.
bool IsWholeAviFile(const std::string& path);
// Whether an AVI file has an index, and says so: else readers pass over it.
bool HasAviIndex(const std::string& path);

}  // namespace mediaweave
