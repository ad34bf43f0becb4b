#include "workstation/gfx/texture.h"

#include <QBuffer>
#include <QByteArray>
#include <QImageReader>
#include <cstring>

#include "workstation/base/archive.h"

namespace gfx {

namespace {

// Empty when there is none that can be read. A project may name any path, also one that isn't a
// file, and waiting for a pipe would never end.
QByteArray ContentOfImageFile(const std::string& path) try {
  constexpr uint64_t kLargest = uint64_t{1} << 30;
  CArchive file(path, CArchive::load);
  if (file.Size() > kLargest) return {};
  QByteArray content(static_cast<qsizetype>(file.Size()), Qt::Uninitialized);
  file.ReadBytes(content.data(), static_cast<size_t>(content.size()));
  return content;
} catch (const ArchiveError&) {
  return {};
}

}  // namespace

// A camera's images come with every frame; kept grey, they are a quarter of the work.
Texture::Texture(const QImage& image)
    : image_(image.format() == QImage::Format_Grayscale8
                 ? image.copy()
                 : image.convertToFormat(QImage::Format_ARGB32)) {}

std::optional<Texture> Texture::FromFile(const std::string& path) {
  QByteArray content = ContentOfImageFile(path);
  QBuffer file(&content);
  QImageReader reader(&file);
  reader.setDecideFormatFromContent(true);
  // What is larger shows no more on a screen, and the reader would refuse a good camera's pictures.
  constexpr QSize kLargest(4096, 4096);
  const QSize size = reader.size();
  if (size.width() > kLargest.width() || size.height() > kLargest.height()) {
    reader.setScaledSize(size.scaled(kLargest, Qt::KeepAspectRatio));
  }
  const QImage image = reader.read();
  if (image.isNull()) return {};
  return Texture(image);
}

bool Texture::SetPixels(int width, int height, std::span<const std::uint8_t> bgra) {
  if (width <= 0 || height <= 0 || bgra.size() != size_t{4} * width * height) return false;
  if (image_.size() != QSize(width, height) || image_.format() != QImage::Format_ARGB32) {
    image_ = QImage(width, height, QImage::Format_ARGB32);
  }
  if (image_.isNull()) return false;
  std::memcpy(image_.bits(), bgra.data(), bgra.size());
  stamp_.Touch();
  return true;
}

}  // namespace gfx
