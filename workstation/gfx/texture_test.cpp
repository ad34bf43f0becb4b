#include "workstation/gfx/texture.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <chrono>
#include <fstream>
#include <future>

#include "workstation/base/testing/test_folder.h"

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
  for (const char* name : {"text.png", "missing.png", "."}) {
    EXPECT_FALSE(gfx::Texture::FromFile(folder / name)) << name;
  }
}

TEST(Texture, WaitsForNobodyWhoMightWriteIntoAPipe) {
  const TestFolder folder;
  const std::string pipe = folder / "floor.png";
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  auto texture = std::async(std::launch::async, [&] { return gfx::Texture::FromFile(pipe); });
  if (texture.wait_for(std::chrono::seconds(5)) != std::future_status::ready) {
    ADD_FAILURE() << "it waits";
    std::ofstream(pipe) << "no image";
  }
  EXPECT_FALSE(texture.get());
}

}  // namespace
