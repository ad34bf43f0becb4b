/*
 * Checks the reading and writing of .grs takes against programs outside this code.
 * AskGrayscaleTakeFormat makes sample files of versions 1 to 3 and shows what a file holds, and
 * AskReaderOfThePage decodes a take by itself, so a mistake made alike in storing and loading
 * still comes to light. The fixture's Load and Store run the header and body functions in their
 * proper order, and ExpectSampleImages compares a loaded take with the numbers the samples are
 * made of. The last two tests cut and alter the samples, and loading must end in a take or an
 * ArchiveError.
 */
#include "workstation/data/greyscale/grayscale_take.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <span>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/devices/testing/usb_packets.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/text.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"

namespace {

// The take that the script makes, see there.
constexpr int kSets = 7;
constexpr int kTakeWidth = 32;
constexpr int kTakeHeight = 16;

class GrayscaleTake : public testing::Test {
 protected:
  std::string MakeFile(int version) {
    std::string path = folder_ / ("take" + std::to_string(version) + ".grs");
    AskGrayscaleTakeFormat("make " + std::to_string(version) + " '" + path + "'");
    return path;
  }

  static GrayscaleTakeBody Load(CMoCapArchive& archive) {
    // The header has to be read even where its text isn't wanted: this moves the archive on to the
    // body and settles the version.
    ReadGrayscaleTakeHeader(archive);
    return ReadGrayscaleTakeBody(archive);
  }

  static std::vector<uint8_t> Store(const GrayscaleTakeBody& take) {
    std::vector<uint8_t> bytes;
    CMoCapArchive archive(&bytes, "take.grs");
    WriteGrayscaleTakeHeader(archive, {"Läufer", "zweite\r\nZeile"});
    take.Store(archive);
    archive.Close();
    return bytes;
  }

  static void ExpectSampleImages(const GrayscaleTakeBody& take, int version) {
    ASSERT_EQ(take.GetSetCount(), kSets);
    Vistrel::Bitmap picture(kTakeWidth, kTakeHeight, 0, Vistrel::Bitmap::kDepth8);
    for (int i = 0; i < kSets; ++i) {
      SCOPED_TRACE("set " + std::to_string(i));
      const CGrayscaleFrameSet& set = *take.sets[i];
      // Quarters and eighths are exact in a float, so the times can be compared for equality: set
      // 3 is at 0.75 and its raw image at 0.875.
      EXPECT_EQ(set.GetTimeStamp(), i * 0.25F);
      EXPECT_EQ(set.GetTimecode().valid, version >= 3 && i % 2 == 1);
      if (set.GetTimecode().valid) {
        // Only the odd sets of version 3 have a timecode; set 5 tells 0x01020305.
        EXPECT_EQ(set.GetTimecode().timeCodeWord, 0x01020300U + i);
        EXPECT_EQ(set.GetTimecode().subFrame, i);
      }
      EXPECT_EQ(set.GetImage(0), nullptr);

      const auto raw = set.GetImage(1);
      ASSERT_TRUE(raw != nullptr && raw->Draw(nullptr, picture));
      EXPECT_EQ(raw->GetFrameID(), 100 + i);
      EXPECT_EQ(raw->GetTimeStamp(), i * 0.25F + 0.125F);
      // In set 2 this pixel is 5 + 18 + 10 = 33.
      EXPECT_EQ(picture(5, 9), 5 + 2 * 9 + 5 * i);

      const auto compressed = set.GetImage(3);
      // Of the seven sets, 2 and 5 have no image of slot 3.
      ASSERT_EQ(compressed == nullptr, i % 3 == 2);
      if (compressed == nullptr) continue;
      // In version 1 the decoder is null here, and the JPEG file must draw without it.
      ASSERT_TRUE(compressed->Draw(take.cameras.slots[3].decoder.get(), picture));
      EXPECT_EQ(compressed->GetFrameID(), 200 + i);
      EXPECT_EQ(picture(5, 9), 128 + 8 + i);
    }
  }

  TestFolder folder_;
};

TEST_F(GrayscaleTake, LoadsEveryVersion) {
  for (const int version : {1, 2, 3}) {
    SCOPED_TRACE("version " + std::to_string(version));
    CMoCapArchive archive(MakeFile(version), CArchive::load);
    const GrayscaleTakeHeader header = ReadGrayscaleTakeHeader(archive);
    EXPECT_EQ(header.title, "Läufer");
    EXPECT_EQ(header.comments, "zweite\r\nZeile");
    const GrayscaleTakeBody take = ReadGrayscaleTakeBody(archive);
    EXPECT_TRUE(take.complete);
    EXPECT_EQ(archive.BytesLeft(), 0U);
    // The two lists differ in order, so mixing them up or sorting them would be noticed.
    EXPECT_EQ(take.cameras.shown, (std::vector{3, 1}));
    EXPECT_EQ(take.cameras.recorded, (std::vector{1, 3}));
    ASSERT_EQ(take.cameras.slots.size(), 4U);
    EXPECT_EQ(take.cameras.slots[1].id, 4001U);
    // The table holds the camera's own height of 32; the divisor of 2 leads to the 16 rows of the
    // stored images.
    EXPECT_EQ(take.cameras.slots[1].image_height, 2 * kTakeHeight);
    EXPECT_EQ(take.cameras.slots[1].image_divisor, 2);
    EXPECT_EQ(take.cameras.slots[2].image_divisor, 1) << "-1 in older versions";
    ASSERT_TRUE(take.cameras.slots[1].calibration);
    EXPECT_EQ(take.cameras.slots[1].calibration->slots[42], 42);
    EXPECT_FALSE(take.cameras.slots[3].calibration);
    EXPECT_EQ(take.cameras.slots[3].decoder != nullptr, version >= 2);
    ExpectSampleImages(take, version);
  }
}

TEST_F(GrayscaleTake, IsStoredAsItWasLoaded) {
  const std::string path = MakeFile(3);
  CMoCapArchive archive(path, CArchive::load);
  const std::vector<uint8_t> bytes = Store(Load(archive));
  // Comparing every byte works because Store writes the same title and comments that the samples
  // have.
  EXPECT_TRUE(std::string(bytes.begin(), bytes.end()) == ContentOf(path));
}

TEST_F(GrayscaleTake, TakesOfVersion2AreStoredInThePresentForm) {
  CMoCapArchive archive(MakeFile(2), CArchive::load);
  const std::vector<uint8_t> bytes = Store(Load(archive));
  const std::string copy = folder_ / "copy.grs";
  WriteContent(copy, {bytes.begin(), bytes.end()});
  // The script fails unless every byte is as it would write it.
  EXPECT_EQ(AskGrayscaleTakeFormat("show '" + copy + "'"),
            AskGrayscaleTakeFormat("show '" + MakeFile(3) + "'"));
}

// Later versions have no place for JPEG files.
TEST_F(GrayscaleTake, JpegFilesOfTheOldestVersionAreStoredDecoded) {
  CMoCapArchive archive(MakeFile(1), CArchive::load);
  const std::vector<uint8_t> bytes = Store(Load(archive));
  CMoCapArchive again(bytes, "take.grs");
  const GrayscaleTakeBody take = Load(again);
  EXPECT_TRUE(take.complete);
  EXPECT_EQ(take.sets[0]->GetImage(3)->GetFrameType(), eVideoMode::kGrayscale);
  // Expects what version 1 holds, though the bytes are of version 3 now: timecodes that the old
  // file lacked don't appear by storing it.
  ExpectSampleImages(take, 1);
}

// The scan of an image whose upper blocks have every coefficient, while the others are grey.
std::vector<uint8_t> MakeTexturedScan(int width, int height) {
  // A textured block takes 2 + 63 * 3 = 191 bits and a grey one 6, so eight of a kind fill exactly
  // 191 or 6 bytes and the groups can be joined byte by byte.
  constexpr int kBlocks = 8;  // always end with a whole byte
  constexpr int kTextured = 100, kOtherCoefficients = 63;
  // Seeded by default, so every run builds the same scan.
  std::minstd_rand random;
  std::string textured, grey;
  for (int block = 0; block < kBlocks; ++block) {
    textured += "00";  // the same mean again
    for (int i = 0; i < kOtherCoefficients; ++i) textured += random() % 2 == 0 ? "000" : "001";
    grey += "001010";
  }
  std::vector<uint8_t> scan;
  // 640x480 pixels make 4800 blocks or 600 groups, of which the first 100 are textured: 800
  // blocks, the top 10 rows of 80.
  for (int i = 0; i < width * height / 64 / kBlocks; ++i) {
    const std::string& bits = i < kTextured ? textured : grey;
    for (size_t at = 0; at < bits.size(); at += 8) {
      scan.push_back(static_cast<uint8_t>(std::stoi(bits.substr(at, 8), nullptr, 2)));
    }
  }
  return scan;
}

// As cameras send it. Those on USB tell the quality in the highest bits of the type.
std::vector<uint8_t> MakePacket(int revision, int quality, const std::vector<uint8_t>& scan) {
  constexpr int kUsbImage = 6;
  // A shift by 7 leaves one bit and so the 2 qualities of revision 12, while 6 leaves two bits for
  // 4: quality 3 of revision 21 makes 6 + 192 = 198.
  if (revision == 12) return usb_packets::Kestrel(kUsbImage | quality << 7, scan);
  if (revision == 21) return usb_packets::Kestrel(kUsbImage | quality << 6, scan);
  // The other revisions have a head of 25 bytes whose last one is the quality; the scan starts
  // right behind it.
  std::vector<uint8_t> packet(25);
  WriteLittle(packet, 0, uint16_t{0x1003});
  packet[24] = static_cast<uint8_t>(quality);
  packet.insert(packet.end(), scan.begin(), scan.end());
  return packet;
}

TEST_F(GrayscaleTake, ImagesOfEveryQualityAreAsThePageOnFormatsSays) {
  struct Kind {
    int revision, width, height, qualities;
  };
  for (const auto& [revision, width, height, qualities] :
       {Kind{11, 832, 832, 4}, {26, 2048, 2048, 4}, {21, 1280, 1024, 4}, {12, 640, 480, 2}}) {
    ImageDevice device(7, width, height, revision);
    const std::vector<uint8_t> scan = MakeTexturedScan(width, height);
    const auto decoder =
        std::make_shared<const DecoderCamera>(0, DecoderCamera::Model{revision, 7, width, height});
    GrayscaleTakeBody take;
    take.cameras.shown = take.cameras.recorded = {0};
    take.cameras.slots = {{.id = 7, .calibration = {}, .decoder = decoder}};
    std::string expected;
    for (int quality = 0; quality < qualities; ++quality) {
      Vistrel::Frame frame;
      frame.SetCamera(&device);
      frame.SetFrameType(eVideoMode::kMJPEG);
      // One image of each take is marked invalid, to see the mark go through the file: the line
      // expected for quality 1 is 1.5 1.25 1 5.
      frame.SetInvalid(quality == 1);
      frame.SetFrameID(quality);
      frame.SetTimeStamp(quality + 0.25);
      frame.FillPacketData(MakePacket(revision, quality, scan));
      auto image = std::make_shared<CGrayscaleFrame>();
      image->SetFromFrame(frame);
      auto set = std::make_shared<CGrayscaleFrameSet>();
      set->SetImage(0, image);
      set->SetTimeStamp(quality + 0.5F);
      take.sets.push_back(std::move(set));
      expected += Format("%d.5 %d.25 %d 5\n", quality, quality, quality == 1);
    }
    const std::vector<uint8_t> bytes = Store(take);
    WriteContent(folder_ / "take.grs", {bytes.begin(), bytes.end()});
    // The reader leaves a .grey file for each quality, which the loop below needs. The names recur
    // for the next revision, so the comparison has to stay within this round.
    EXPECT_EQ(AskReaderOfThePage("'" + folder_ / "take.grs" + "'"), expected);
    for (int quality = 0; quality < qualities; ++quality) {
      const auto pixels = take.sets[quality]->GetImage(0)->Decode(decoder.get()).pixels;
      ASSERT_NE(pixels, nullptr) << revision;
      EXPECT_TRUE(ContentOf(folder_ / (std::to_string(quality) + ".grey")) ==
                  std::string(pixels->begin(), pixels->end()))
          << "quality " << quality << " of revision " << revision;
    }
  }
}

TEST_F(GrayscaleTake, AnImageWithoutDataIsAFullRecord) {
  ImageDevice device(7, kTakeWidth, kTakeHeight);
  Vistrel::Frame frame;
  frame.SetCamera(&device);
  frame.SetFrameType(eVideoMode::kInterleavedGrayscale);
  frame.SetFrameID(12);
  auto empty = std::make_shared<CGrayscaleFrame>();
  empty->SetFromFrame(frame);
  auto set = std::make_shared<CGrayscaleFrameSet>();
  set->SetImage(2, empty);
  // The frame is used again and keeps its number 12, so both images show it; the empty one was
  // taken from it before the pixels came.
  SetRawImage(frame, device, 0, 0);
  auto full = std::make_shared<CGrayscaleFrame>();
  full->SetFromFrame(frame);
  set->SetImage(5, full);
  GrayscaleTakeBody take;
  take.cameras.shown = {2, 0, 5};
  // The same set twice: a record of the wrong length in the first would throw off the second.
  take.sets = {set, set};

  const std::vector<uint8_t> bytes = Store(take);
  const std::string path = folder_ / "take.grs";
  WriteContent(path, {bytes.begin(), bytes.end()});
  const std::string shown = AskGrayscaleTakeFormat("show '" + path + "'");
  EXPECT_NE(shown.find(" 2:3,32x16,12,"), std::string::npos) << shown;
  EXPECT_NE(shown.find(" - 5:1,32x16,12,"), std::string::npos) << shown;
}

TEST_F(GrayscaleTake, AFileCutAnywhereKeepsTheSetsBeforeTheCut) {
  const std::string content = ContentOf(MakeFile(3));
  const std::vector<uint8_t> bytes(content.begin(), content.end());
  int most = 0;
  // The whole length is never tried, so the last set is always cut and 6 of the 7 is the best
  // result.
  for (size_t size = 0; size < bytes.size(); ++size) {
    CMoCapArchive archive(std::span<const uint8_t>(bytes).first(size), "take.grs");
    try {
      const GrayscaleTakeBody take = Load(archive);
      EXPECT_FALSE(take.complete);
      EXPECT_GE(take.GetSetCount(), most);
      most = take.GetSetCount();
    } catch (const ArchiveError&) {
      // Throwing is right only while the cut lies in front of the sets, before one has been kept.
      EXPECT_EQ(most, 0);
    }
  }
  EXPECT_EQ(most, kSets - 1);
}

// Whatever a number in the header, the tables or the first set is changed into, the file is read or
// refused; the sanitizers watch.
TEST_F(GrayscaleTake, SurvivesForgedNumbers) {
  Vistrel::Bitmap picture(kTakeWidth, kTakeHeight, 0, Vistrel::Bitmap::kDepth8);
  for (const int version : {1, 2, 3}) {
    const std::string content = ContentOf(MakeFile(version));
    for (const int32_t forged : {-1, 0x7FFFFFFF, 65535}) {
      // Goes on byte by byte, so numbers are also hit halfway. The last write ends at byte 702,
      // which takes samples of at least 703 bytes.
      for (size_t at = 4; at < 700; ++at) {
        std::vector<uint8_t> bytes(content.begin(), content.end());
        std::memcpy(&bytes[at], &forged, sizeof(forged));
        CMoCapArchive archive(bytes, "take.grs");
        try {
          const GrayscaleTakeBody take = Load(archive);
          const GrayscaleCamera* const camera = take.cameras.Find(3);
          const auto image = take.sets.empty() ? nullptr : take.sets[0]->GetImage(3);
          if (image == nullptr || camera == nullptr || camera->decoder == nullptr) continue;
          const DecoderCamera::Model model = camera->decoder->GetModel();
          const bool is_forged = model.width != kTakeWidth || model.height != kTakeHeight;
          // Draws only where the forgery reached the decoder's size, which then differs from the
          // picture's; what Draw returns doesn't matter.
          if (is_forged) image->Draw(camera->decoder.get(), picture);
        } catch (const ArchiveError&) {
        }
      }
    }
  }
}

}  // namespace
