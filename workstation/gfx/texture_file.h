#pragma once

#include <QByteArray>
#include <QImage>

namespace gfx {

// The picture of a TGA or DDS file, in which characters come with their textures. Null when the
// content is no such file, or is damaged.
QImage ReadTextureFile(const QByteArray& content);

}  // namespace gfx
