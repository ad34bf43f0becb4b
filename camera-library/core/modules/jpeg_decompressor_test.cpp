/*
 * Feeds greyscale scans to the decompressor through a fixture and checks the whole frame buffer
 * afterwards, beyond the decoded rows too. Flat scans, whose grey follows from the first table
 * value, cover the choice of table, truncated and refused input; a patterned image is compared
 * byte for byte with the output of djpeg. The fixture fills the buffer with a marker value first,
 * so that pixels nobody wrote stand out.
 */
#include "camera-library/core/modules/jpeg_decompressor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>

#include "camera-library/core/frames/frame.h"
#include "camera-library/core/frames/frame_camera.h"
#include "camera-library/core/testing/grey_jpeg_scan_for_tests.h"

namespace Vistrel {
namespace {

using testing::Each;

struct TestCamera : FrameCamera {
  int Revision() const override { return revision; }
  int revision = 21;
};

// Returns a copy, so that a result outlives the next decoding into the same frame.
std::vector<uint8_t> Picture(Frame& frame) {
  return {frame.GetLateDecodeBuffer(), frame.GetLateDecodeBuffer() + frame.GetGrayscaleDataSize()};
}

class JpegDecompressor : public testing::Test {
 protected:
  static constexpr int kWidth = 64, kHeight = 48;
  static constexpr uint8_t kOldPicture = 77;

  JpegDecompressor() { MakeBuffer(kWidth * kHeight); }

  // Replaces the fixture's buffer; a test with a larger image has to call this before Decode().
  void MakeBuffer(size_t size) {
    frame_->PrepareFrameBuffer(size, true);
    frame_->FillFrameBuffer(std::vector<uint8_t>(size, kOldPicture));
  }

  // The result spans the frame's buffer, not width times height: a 64 x 8 image still returns 3072
  // bytes.
  std::vector<uint8_t> Decode(Bytes scan, int width = kWidth, int height = kHeight) {
    EXPECT_TRUE(decompressor_.PostMJPEGData(&camera_, scan, frame_.get(), width, height));
    return Picture(*frame_);
  }

  TestCamera camera_;
  std::unique_ptr<Frame> frame_ = std::make_unique<Frame>();
  cModuleIJGDecompressor decompressor_;
};

TEST_F(JpegDecompressor, ChoosesTheTableByCameraAndQuality) {
  const QuantTable &high = MJPEGHighQualityQuantTable, &standard = MJPEGStandardQualityQuantTable,
                   &low = MJPEGLowQualityQuantTable, &minimum = MJPEGMinQualityQuantTable;
  const struct {
    int revision, quality;
    const QuantTable& table;
  } cases[] = {{21, 100, high},    {21, 75, standard}, {11, 51, standard}, {21, 50, low},
               {11, 30, low},      {21, 25, minimum},  {11, 0, minimum},   {12, 51, high},
               {12, 50, standard}, {12, 0, standard}};
  for (const auto& c : cases) {
    camera_.revision = c.revision;
    frame_->SetMJPEGQuality(c.quality);
    // Level 8 cancels the division by 8 in the inverse transform, so the offset from mid-grey 128
    // is the table's first value itself.
    EXPECT_THAT(Decode(GreyJpegScan(kWidth, kHeight, 8)), Each(128 + c.table[0]))
        << "revision " << c.revision << ", quality " << c.quality;
  }
}

TEST_F(JpegDecompressor, BlackensWhatATruncatedScanLeavesOut) {
  const std::vector<uint8_t> scan = GreyJpegScan(kWidth, kHeight, 8);
  frame_->SetMJPEGQuality(100);
  const std::vector<uint8_t> picture = Decode(Bytes(scan).first(scan.size() / 2));
  // Sixteen rows are two of the six rows of blocks, well within half the scan. Where decoding
  // stops in between isn't pinned down; there only the old picture is ruled out.
  const int kept = kWidth * 16;
  EXPECT_THAT(std::vector(picture.begin(), picture.begin() + kept), Each(134));
  EXPECT_THAT(std::vector(picture.end() - kept, picture.end()), Each(0));
  EXPECT_THAT(picture, testing::Not(testing::Contains(kOldPicture)));
}

TEST_F(JpegDecompressor, NeverDeliversAnOlderPicture) {
  const std::vector<uint8_t> scan = GreyJpegScan(kWidth, kHeight, 8);
  EXPECT_THAT(Decode(scan, 0, kHeight), Each(0)) << "no size";
  // One row more needs 3136 bytes where the buffer has 3072.
  EXPECT_THAT(Decode(scan, kWidth, kHeight + 1), Each(0)) << "larger than the frame's buffer";
  // With 328 bytes of header and a two-byte end marker the file would have 2,097,153 bytes, one
  // more than 2 MiB.
  EXPECT_THAT(Decode(std::vector<uint8_t>(2'097'152 - 329)), Each(0)) << "too much data";

  frame_->SetMJPEGQuality(100);
  const std::vector<uint8_t> smaller = Decode(scan, kWidth, 8);
  EXPECT_THAT(std::vector(smaller.begin(), smaller.begin() + kWidth * 8), Each(134));
  EXPECT_THAT(std::vector(smaller.begin() + kWidth * 8, smaller.end()), Each(0));
}

TEST_F(JpegDecompressor, LeavesAnImageThatIsNoLongerKnownToBeBlack) {
  frame_->ClearGrayscale();
  Decode(GreyJpegScan(kWidth, kHeight, 8));
  // Decoding in between must have withdrawn the frame's note that it is black, or this second call
  // could take the clearing for done and leave the picture.
  frame_->ClearGrayscale();
  EXPECT_THAT(Picture(*frame_), Each(0));
}

// Stream buffer iterators keep bytes that look like white space, which formatted reading would
// skip. A file that can't be opened gives an empty string.
std::string FileContent(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

TEST_F(JpegDecompressor, DecodesTheSamePictureAsDjpeg) {
  if (std::system("command -v cjpeg djpeg >/dev/null") != 0)
    GTEST_SKIP() << "needs cjpeg and djpeg";
  // The process ID keeps test runs at the same time out of each other's files.
  const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) /
                                       ("jpeg_decompressor_test_" + std::to_string(getpid()));
  std::filesystem::create_directories(folder);
  // 353 is 44 * 8 + 1 and 289 is 36 * 8 + 1, so the last blocks hold a single column or row of the
  // image.
  constexpr int kImageWidth = 353, kImageHeight = 289;  // no multiples of a block
  MakeBuffer(kImageWidth * kImageHeight);

  std::ofstream picture(folder / "picture.pgm", std::ios::binary);
  picture << "P5\n" << kImageWidth << ' ' << kImageHeight << "\n255\n";
  for (int y = 0; y < kImageHeight; ++y) {
    for (int x = 0; x < kImageWidth; ++x) {
      // The waves stay within 120 of 128 and the remainder adds 0 to 6, so values lie between 8
      // and 254 and fit a byte without clipping.
      const double wave = 60 * std::sin(x * x / 900.0) + 60 * std::cos(x * y / 700.0);
      picture.put(static_cast<char>(std::lround(128 + wave + (x * 31 + y * 17) % 7)));
    }
  }
  // Flushes the picture to disk before cjpeg reads it.
  picture.close();

  const std::pair<int, const QuantTable&> classes[] = {{100, MJPEGHighQualityQuantTable},
                                                       {75, MJPEGStandardQualityQuantTable},
                                                       {50, MJPEGLowQualityQuantTable},
                                                       {25, MJPEGMinQualityQuantTable}};
  for (const auto& [quality, table] : classes) {
    std::ofstream tables(folder / "table.txt");
    for (const int value : table) tables << value << ' ';
    tables.close();
    // Quality 50 takes the table as it is.
    ASSERT_EQ(std::system(("cd '" + folder.string() +
                           "' && cjpeg -grayscale -baseline -quality 50 -qtables table.txt "
                           "picture.pgm > picture.jpg && djpeg picture.jpg > decoded.pgm")
                              .c_str()),
              0);
    const std::string jpeg = FileContent(folder / "picture.jpg");
    const std::string decoded = FileContent(folder / "decoded.pgm");
    // Cuts off what a camera doesn't send: the 328 bytes are start marker 2, JFIF 18, quantisation
    // table 69, frame header 13, Huffman tables 33 and 183, scan header 10. The other 2 are the
    // end marker.
    const std::string scan = jpeg.substr(328, jpeg.size() - 330);
    frame_->SetMJPEGQuality(quality);
    const std::vector<uint8_t> ours = Decode(
        {reinterpret_cast<const uint8_t*>(scan.data()), scan.size()}, kImageWidth, kImageHeight);
    // The PGM text header makes djpeg's file longer, so the pixels are compared from its end.
    ASSERT_GT(decoded.size(), ours.size());
    EXPECT_TRUE(std::string(ours.begin(), ours.end()) ==
                decoded.substr(decoded.size() - ours.size()))
        << "quality " << quality;
  }
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace Vistrel
