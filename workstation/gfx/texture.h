#pragma once

#include <QImage>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "workstation/gfx/stamp.h"

namespace gfx {

// A picture for meshes: filtered linearly, and repeated beyond the coordinates 0 to 1. Like a mesh
// it keeps its data and needs no device.
class Texture {
 public:
  Texture() = default;
  explicit Texture(const QImage& image);
  // From a PNG, JPEG, BMP or GIF file, whatever its name. Nothing when it can't be read.
  static std::optional<Texture> FromFile(const std::string& path);
  // The same for what meshes are painted with, also from a TGA, DDS or PPM file.
  static std::optional<Texture> FromMeshTexture(const std::string& path);

  // Blue, green, red and alpha of each pixel, the top row first; as often as every frame. False
  // when the bytes aren't as many as the size asks for.
  bool SetPixels(int width, int height, std::span<const std::uint8_t> bgra);

  QSize GetSize() const { return image_.size(); }

 private:
  friend class Device;

  QImage image_;  // Format_ARGB32 or Format_Grayscale8
  Stamp stamp_;
};

}  // namespace gfx
