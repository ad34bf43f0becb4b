#pragma once

#include <cstdint>
#include <string>
#include <vector>

// One whole picture file of each format that only textures have, 4 x 4 pixels of red.
struct TextureFileSample {
  std::string name;
  std::string content;
};

inline std::string TgaFile(char type, const std::string& pixels, char alpha_bits = 8) {
  std::string file(18, '\0');
  file[2] = type;
  file[12] = file[14] = 4;                          // width and height
  file[16] = 32;                                    // bits of a pixel
  file[17] = static_cast<char>(0x20 | alpha_bits);  // the top row first
  return file + pixels;
}

inline std::string DdsFile(const std::string& block) {
  std::vector<uint32_t> header(32);
  header[0] = 0x20534444;  // "DDS "
  header[1] = 124;         // bytes of the header
  header[2] = 0x81007;     // what it holds
  header[3] = header[4] = 4;
  header[5] = 8;            // bytes of the picture
  header[19] = 32;          // bytes of the pixels' format
  header[20] = 4;           // it is a name
  header[21] = 0x31545844;  // "DXT1"
  header[27] = 0x1000;
  return std::string(reinterpret_cast<const char*>(header.data()), 4 * header.size()) + block;
}

inline std::vector<TextureFileSample> TextureFileSamples() {
  const std::string red("\0\0\xFF\xFF", 4);  // blue, green, red, alpha
  std::string pixels;
  std::string unused_alpha;
  for (int i = 0; i < 16; ++i) {
    pixels += red;
    unused_alpha += red.substr(0, 3) + '\0';
  }
  return {{"plain.tga", TgaFile(2, pixels)},
          {"without alpha.tga", TgaFile(2, unused_alpha, 0)},
          {"packed.tga", TgaFile(10, "\x8F" + red)},  // sixteen times the same
          {"skin.dds", DdsFile(std::string("\0\xF8\0\0\0\0\0\0", 8))}};
}
