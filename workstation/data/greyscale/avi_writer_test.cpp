/*
 * Checks AviWriter and AviFile by writing small videos and reading them back with ffprobe and
 * ffmpeg, or byte by byte where the layout itself matters. The fixture is also the Host, so it
 * answers the question for a codec with chosen_ and records what was offered. Pixel defines the
 * test pictures once, for writing them and for comparing what comes back.
 */
#include "workstation/data/greyscale/avi_writer.h"

#include <gtest/gtest.h>

#include <cstring>

#include "camera-library/core/frames/bitmap.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/data/testing/command_output_for_tests.h"
#include "workstation/doors/host.h"

namespace {

using Vistrel::Bitmap;

class AviWriterTest : public testing::Test, public Host {
 protected:
  AviWriterTest() { SetHost(this); }
  ~AviWriterTest() override { SetHost(nullptr); }

  void ShowMessage(const std::string&) override {}
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>& codecs,
                                              std::string_view preferred) override {
    // Recorded so that a test can check the question; an empty chosen_ plays the user who cancels.
    offered_ = codecs;
    preferred_ = preferred;
    return chosen_;
  }

  // Brighter to the right and from frame to frame, and dark at the bottom.
  static uint8_t Pixel(int frame, int x, int y, int height) {
    // For example, frame 3 has 60 + 5 + 6 = 71 at x = 5 in the upper half. The dark lower half
    // reveals pictures that come back upside down.
    return static_cast<uint8_t>(y >= height / 2 ? 10 : 60 + x + 2 * frame);
  }
  static Bitmap Picture(int frame, int width, int height) {
    Bitmap picture(width, height, 0, Bitmap::kDepth8);
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) picture(x, y) = Pixel(frame, x, y, height);
    }
    return picture;
  }

  // Codec, size, frame rate, duration and number of frames as an independent reader finds them.
  static std::string Probe(const std::string& path) {
    return CommandOutput(
        "ffprobe -v error -count_frames -of csv=p=0 -show_entries "
        "stream=codec_name,width,height,r_frame_rate,duration,nb_read_frames '" +
        path + "' 2>&1");
  }
  // The greatest difference between the pixels written and those that it shows.
  static int WorstPixel(const std::string& path, int width, int height, int frames) {
    const std::string pixels = CommandOutput(
        "ffmpeg -v error -i '" + path + "' -vf scale=out_range=pc -f rawvideo -pix_fmt gray -");
    // Missing or surplus frames give a value above every limit that the tests allow.
    if (pixels.size() != static_cast<size_t>(width) * height * frames) return 999;
    int worst = 0;
    for (size_t i = 0; i < pixels.size(); ++i) {
      const int at = static_cast<int>(i);
      // Splits the position into frame, column and row: at 64 by 20, byte 1290 is frame 1, x = 10,
      // y = 0, and 72 is expected.
      const int expected = Pixel(at / (width * height), at % width, at / width % height, height);
      worst = std::max(worst, std::abs(static_cast<uint8_t>(pixels[i]) - expected));
    }
    return worst;
  }

  TestFolder folder_;
  const std::string path_ = folder_ / "video.avi";
  std::vector<std::string> offered_;
  std::string preferred_;
  std::optional<std::string> chosen_;
};

// Also for widths whose rows don't end at a whole word.
TEST_F(AviWriterTest, WritesFramesAsTheyAre) {
  // Rows of 61 pixels are padded to 64 bytes, those of 64 need nothing.
  for (const int width : {64, 61}) {
    AviWriter writer;
    ASSERT_EQ(writer.CreateAvi(path_, 0.0125), AviResult::kOk);
    for (int i = 0; i < 8; ++i) ASSERT_EQ(writer.AddFrame(Picture(i, width, 20)), AviResult::kOk);
    ASSERT_EQ(writer.CloseAvi(), AviResult::kOk);
    // 12500 microseconds per frame are 80 frames per second, and 8 frames last 0.1 seconds.
    EXPECT_EQ(Probe(path_), "rawvideo," + std::to_string(width) + ",20,80/1,0.100000,8\n");
    EXPECT_LE(WorstPixel(path_, width, 20, 8), 1);
  }
}

TEST_F(AviWriterTest, DescribesGreyRowsFromTheBottom) {
  AviWriter writer;
  ASSERT_EQ(writer.CreateAvi(path_, 0.01), AviResult::kOk);
  ASSERT_EQ(writer.AddFrame(Picture(0, 64, 20)), AviResult::kOk);
  ASSERT_EQ(writer.CloseAvi(), AviResult::kOk);
  const std::string content = ContentOf(path_);
  const size_t format = content.find("strf");
  ASSERT_NE(format, std::string::npos);
  uint32_t words[10];  // size, width, height, planes and bits, ...
  // Skips the chunk's name and size. The ten words take 40 bytes, so the colours below begin at 8
  // + 40 = 48.
  std::memcpy(words, &content[format + 8], sizeof(words));
  const uint32_t expected[10] = {40, 64, 20, 1 | 8 << 16, 0, 64 * 20, 0, 0, 256, 256};
  EXPECT_EQ(std::memcmp(words, expected, sizeof(words)), 0);
  for (int i = 0; i < 256; ++i) {
    EXPECT_EQ(content.substr(format + 48 + 4 * i, 4), std::string(4, static_cast<char>(i)));
  }
  // The search starts at the list of frames because the header's index names the same four
  // characters earlier.
  const size_t frame = content.find("00db", content.find("movi"));
  // The first row in the file is the picture's bottom one, where all pixels are 10.
  EXPECT_EQ(content.substr(frame + 8, 64), std::string(64, 10));
}

TEST_F(AviWriterTest, CompressesAsTheUserChooses) {
  constexpr int kFrames = 60;
  struct Case {
    const char* chosen;
    const char* codec;
  };
  for (const Case& c :
       {Case{"MPEG-4 (divx)", "mpeg4"}, {"Motion JPEG", "mjpeg"}, {"Uncompressed", "rawvideo"}}) {
    SCOPED_TRACE(c.chosen);
    chosen_ = c.chosen;
    AviWriter writer;
    ASSERT_EQ(writer.CreateAvi(path_, 0.0416667), AviResult::kOk);
    // 98 is no multiple of 4, so uncompressed rows need padding here too, and neither side is a
    // multiple of the codecs' 16-pixel blocks.
    ASSERT_EQ(writer.SetVideoCompression(98, 66, "MPEG-4 (divx)", true), AviResult::kOk);
    // The second call is turned down before the user is asked again.
    EXPECT_EQ(writer.SetVideoCompression(98, 66, "MPEG-4 (divx)", true),
              AviResult::kCompressionAlreadySet);
    EXPECT_EQ(offered_.size(), 3U);
    EXPECT_EQ(preferred_, "MPEG-4 (divx)");
    for (int i = 0; i < kFrames; ++i) {
      ASSERT_EQ(writer.AddFrame(Picture(i, 98, 66)), AviResult::kOk);
    }
    ASSERT_EQ(writer.CloseAvi(), AviResult::kOk);
    const std::string probed = Probe(path_);
    EXPECT_EQ(probed.substr(0, probed.find(',')), c.codec);
    EXPECT_NE(probed.find(",98,66,"), std::string::npos) << probed;
    // The period is rounded to 41667 microseconds, and 60 of them make 2.500020 seconds.
    EXPECT_NE(probed.find(",2.500020,60\n"), std::string::npos) << probed;
    // Leaves room for the losses of MPEG-4 and JPEG; the uncompressed case shares the limit.
    EXPECT_LE(WorstPixel(path_, 98, 66, kFrames), 12);
  }
}

TEST_F(AviWriterTest, WhatFailsLeavesTheOldFile) {
  WriteContent(path_, "old");
  AviWriter writer;
  EXPECT_EQ(writer.AddFrame(Picture(0, 64, 20)), AviResult::kNoFile);
  EXPECT_EQ(writer.CloseAvi(), AviResult::kNoFile);

  chosen_.reset();  // The user cancels.
  ASSERT_EQ(writer.CreateAvi(path_, 0.01), AviResult::kOk);
  // A bad size doesn't spoil the file: the next call still gets as far as asking the user.
  EXPECT_EQ(writer.SetVideoCompression(0, 20, "Motion JPEG", true), AviResult::kBadArgument);
  EXPECT_EQ(writer.SetVideoCompression(64, 20, "Motion JPEG", true), AviResult::kCancelled);
  EXPECT_EQ(writer.AddFrame(Picture(0, 64, 20)), AviResult::kAlreadyFailed);
  EXPECT_EQ(writer.CloseAvi(), AviResult::kAlreadyFailed);
  EXPECT_EQ(writer.GetError(), "");

  {
    const SmallDisk disk(100'000);
    // Also shows that a writer can be used again after a failure.
    ASSERT_EQ(writer.CreateAvi(path_, 0.01), AviResult::kOk);
    AviResult result = AviResult::kOk;
    // A frame takes 1280 bytes and 8 of header, so 200 of them need 257600 bytes, more than the
    // disk holds.
    for (int i = 0; i < 200 && result == AviResult::kOk; ++i) {
      result = writer.AddFrame(Picture(i, 64, 20));
    }
    EXPECT_EQ(result, AviResult::kCantWrite);
    EXPECT_NE(writer.GetError(), "");
    EXPECT_EQ(writer.CloseAvi(), AviResult::kAlreadyFailed);
  }
  EXPECT_EQ(writer.CreateAvi(folder_ / "no/folder.avi", 0.01), AviResult::kCantCreate);
  EXPECT_EQ(ContentOf(path_), "old");
  // Only the old file is left, so no temporary one stayed behind after the failures.
  EXPECT_EQ(folder_.CountFiles(), 1U);
}

// As a file beyond 1 GB is written, only smaller.
TEST_F(AviWriterTest, LongFilesAreReadToTheirEnd) {
  constexpr int kFrames = 1000;
  const AviFormat format{64, 20, 40000, FourCC("DIB "), 0};
  // The header takes 34304 bytes, which leaves room for 51 frames in the first part; later ones
  // hold 77. The 1000 frames thus need 14 parts.
  AviFile file(path_, format, 100'000);
  for (int i = 0; i < kFrames; ++i) {
    // Four frames in a row share a value, and the last ones have 249, which still fits a byte.
    file.AddFrame(std::vector<uint8_t>(64 * 20, static_cast<uint8_t>(i / 4)), true);
  }
  file.Close();
  EXPECT_EQ(Probe(path_), "rawvideo,64,20,25/1,40.000000,1000\n");
  // Jumps to a frame by the indexes.
  const std::string frame =
      CommandOutput("ffmpeg -v error -ss 36 -i '" + path_ + "' -frames:v 1 -c copy -f rawvideo -");
  // At 25 frames per second, 36 seconds lead to frame 900, in the 13th part. Its bytes are all 900
  // / 4 = 225, and they are copied without decoding.
  EXPECT_TRUE(frame == std::string(64 * 20, static_cast<char>(900 / 4)));
}

}  // namespace
