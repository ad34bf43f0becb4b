#include "workstation/gfx/texture.h"

#include <QBuffer>
#include <QByteArray>
#include <QImageReader>
#include <cstring>

#include "workstation/base/archive.h"
#include "workstation/gfx/texture_file.h"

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

// What is larger shows no more on a screen.
constexpr QSize kLargestPicture(4096, 4096);

bool IsTooLarge(QSize size) { return size.boundedTo(kLargestPicture) != size; }

// Only pictures made of pixels: other formats name further files, also ones that never end. The
// content says which it is.
QImage ReadPicture(QByteArray content, std::initializer_list<const char*> formats) {
  QBuffer file(&content);
  for (const char* const format : formats) {
    QImageReader reader(&file, format);
    reader.setAutoDetectImageFormat(false);
    if (!reader.canRead()) continue;
    // The reader would refuse a good camera's pictures.
    const QSize size = reader.size();
    if (IsTooLarge(size)) reader.setScaledSize(size.scaled(kLargestPicture, Qt::KeepAspectRatio));
    return reader.read();
  }
  return {};
}

QImage ReadPicture(const QByteArray& content) {
  return ReadPicture(content, {"png", "jpeg", "bmp", "gif"});
}

std::optional<Texture> MakeTexture(const QImage& picture) {
  if (picture.isNull()) return {};
  return Texture(picture);
}

}  // namespace

// A camera's images come with every frame; kept grey, they are a quarter of the work.
Texture::Texture(const QImage& image)
    : image_(image.format() == QImage::Format_Grayscale8
                 ? image.copy()
                 : image.convertToFormat(QImage::Format_ARGB32)) {}

std::optional<Texture> Texture::FromFile(const std::string& path) {
  return MakeTexture(ReadPicture(ContentOfImageFile(path)));
}

std::optional<Texture> Texture::FromMeshTexture(const std::string& path) {
  const QByteArray content = ContentOfImageFile(path);
  QImage picture = ReadPicture(content);
  if (picture.isNull()) picture = ReadPicture(content, {"ppm"});
  if (picture.isNull()) picture = ReadTextureFile(content);
  if (IsTooLarge(picture.size())) picture = picture.scaled(kLargestPicture, Qt::KeepAspectRatio);
  return MakeTexture(picture);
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
