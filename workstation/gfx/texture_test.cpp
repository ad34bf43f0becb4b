/*
 * Checks that textures are recognised by their content, that a path which leads to no picture
 * gives nothing without blocking the caller, and that mesh textures accept more formats than
 * others. Each test writes its files into a folder of its own.
 */
#include "workstation/gfx/texture.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <chrono>
#include <fstream>
#include <future>

#include "workstation/base/testing/test_folder.h"
#include "workstation/gfx/testing/pictures_for_tests.h"
#include "workstation/gfx/texture_file.h"

namespace {

TEST(Texture, IsReadFromAnImageWhateverItsNameAndFromNothingElse) {
  const TestFolder folder;
  QImage image(3, 2, QImage::Format_RGB32);
  image.fill(Qt::red);
  ASSERT_TRUE(image.save(QString::fromStdString(folder / "floor.dat"), "PNG"));
  const auto texture = gfx::Texture::FromFile(folder / "floor.dat");
  ASSERT_TRUE(texture);
  EXPECT_EQ(texture->GetSize(), QSize(3, 2));

  WriteContent(folder / "text.png", "no image");
  // The last name is the folder itself, which exists but is no file.
  for (const char* name : {"text.png", "missing.png", "."}) {
    EXPECT_FALSE(gfx::Texture::FromFile(folder / name)) << name;
  }
}

// A file may be a pipe into which nobody writes, or a drawing that names one.
TEST(Texture, WaitsForNobodyWhoMightWriteIntoAPipe) {
  const TestFolder folder;
  const std::string pipe = folder / "floor.png";
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  const std::string drawing = folder / "wall.png";
  WriteContent(drawing,
               "<svg xmlns='http://www.w3.org/2000/svg' "
               "xmlns:xlink='http://www.w3.org/1999/xlink' width='9' height='9'>"
               "<image width='9' height='9' xlink:href='" +
                   pipe + "'/></svg>");
  for (const auto read : {&gfx::Texture::FromFile, &gfx::Texture::FromMeshTexture}) {
    for (const std::string& file : {pipe, drawing}) {
      // Reading runs on another thread, so that a blocked open is reported after five seconds
      // instead of hanging the test.
      auto texture = std::async(std::launch::async, [&] { return read(file); });
      if (texture.wait_for(std::chrono::seconds(5)) != std::future_status::ready) {
        ADD_FAILURE() << "it waits for " << file;
        // Opening the pipe for writing releases the reader that waits for it; otherwise get()
        // below would never return.
        std::ofstream(pipe) << "no image";
      }
      EXPECT_FALSE(texture.get()) << file;
    }
  }
}

TEST(Texture, OfAMeshMayComeInTheFormatsOfCharacters) {
  const TestFolder folder;
  for (const auto& [name, content] : TextureFileSamples()) {
    const std::string path = folder / name;
    WriteContent(path, content);
    const QImage picture = gfx::ReadTextureFile(QByteArray::fromStdString(content));
    EXPECT_EQ(picture.size(), QSize(4, 4)) << name;
    EXPECT_EQ(picture.pixelColor(3, 3), QColor(Qt::red)) << name;
    EXPECT_TRUE(gfx::Texture::FromMeshTexture(path)) << name;
    EXPECT_FALSE(gfx::Texture::FromFile(path)) << name;
    // Of a TGA file this leaves the header without a pixel, of a DDS file the mark and the first
    // 14 bytes of its header.
    const std::string cut = content.substr(0, 18);
    EXPECT_TRUE(gfx::ReadTextureFile(QByteArray::fromStdString(cut)).isNull()) << name;
  }
}

}  // namespace
