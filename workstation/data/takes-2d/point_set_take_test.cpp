/*
 * Checks that takes of each version load with the same content, that old cameras are matched as
 * the sync flag says, and that damaged or forged files end in an ArchiveError or a take marked
 * incomplete. The sample files come from a script called through AskTakeFormat, and
 * ExpectSampleFrames repeats its formulas for points, times and IDs, so both have to change
 * together. Other tests write their bytes into a vector and read them back from there. In each
 * case the header is read before the body, the count or the length.
 */
#include "workstation/data/takes-2d/point_set_take.h"

#include <gtest/gtest.h>

#include "workstation/base/log.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/data/testing/take_2d_format_for_tests.h"

namespace {

// The take that the script makes, see there.
constexpr int kFrames = 12;
// Camera 1 stops early, so frames 10 and 11 have none of its points.
constexpr int kFramesOfCamera1 = 10;

std::string MakeFile(const TestFolder& folder, int version) {
  std::string path = folder / ("take" + std::to_string(version) + ".pt2");
  AskTakeFormat("make " + std::to_string(version) + " '" + path + "'");
  return path;
}

void ExpectSampleFrames(const C2DTakeBody& take, int version) {
  ASSERT_EQ(take.GetFrameCount(), kFrames);
  for (int i = 0; i < kFrames; ++i) {
    const C2DPointSetArray& frame = *take.frames[i];
    EXPECT_EQ(frame.GetTimeStamp(), i * 0.5F);
    // Only version 9 carries timecodes, and the sample has them in odd frames, so both states are
    // seen in one take.
    EXPECT_EQ(frame.GetTimecode().valid, version >= 9 && i % 2 == 1);
    if (frame.GetTimecode().valid) {
      EXPECT_EQ(frame.GetTimecode().timeCodeWord, 0x01020300U + i);
      EXPECT_EQ(frame.GetTimecode().subFrame, i);
    }
    for (int camera = 0; camera < 3; ++camera) {
      // Runs through 0 to 3 points: camera 2 has (2 + 3) % 4 = 1 point in frame 3, and camera 1
      // has none there.
      const int expected = camera == 1 && i >= kFramesOfCamera1 ? 0 : (camera + i) % 4;
      const CS2DPointSet* const set = frame.GetAt(camera);
      // A missing set and an empty one both pass as no points.
      ASSERT_EQ(set != nullptr ? set->GetCount() : 0, expected) << "frame " << i << " " << camera;
      for (int p = 0; p < expected; ++p) {
        const s2DPoint& point = set->points[p];
        // The IDs wrap within the take: frame 5 has 255 and frame 6 has 0.
        EXPECT_EQ(set->frame_id, (250 + i) % 256);
        EXPECT_EQ(set->time_stamp, i * 0.5F);
        EXPECT_EQ(point.id, p + 1);
        EXPECT_EQ(point.x, 100.0F * camera + p + 0.25F);
        EXPECT_EQ(point.y, i + 0.5F);
        EXPECT_EQ(point.area, version >= 8 ? 10.0F + p : 0);
      }
    }
  }
}

TEST(PointSetTake, LoadsEveryVersion) {
  const TestFolder folder;
  for (int version = -1; version <= C2DTakeHeader::kVersion; ++version) {
    SCOPED_TRACE("version " + std::to_string(version));
    const std::string path = MakeFile(folder, version);
    CMoCapArchive archive(path, CArchive::load);
    const C2DTakeHeader header = Read2DTakeHeader(archive);
    EXPECT_EQ(header.version, version < 0 ? -1 : version);
    EXPECT_EQ(header.title, version >= 1 ? "Läufer" : "");
    EXPECT_EQ(header.notes, version >= 1 ? "zweite\r\nZeile" : "");
    EXPECT_EQ(header.sync_flag, version >= 2 ? 1 : 0);

    const C2DTakeBody take = Read2DTakeBody(archive);
    // The sample has nothing behind its frames, so a byte left over would mean that some field was
    // read in the wrong width.
    EXPECT_EQ(archive.BytesLeft(), 0U);
    EXPECT_TRUE(take.complete);
    EXPECT_EQ(take.duration, (kFrames - 1) * 0.5F);
    EXPECT_EQ(take.frame_rate, version >= 7 ? 50 : 100);
    ASSERT_EQ(take.cameras.size(), 3U);
    EXPECT_EQ(take.cameras[1], (C2DCamera{1001, version >= 3 ? 12U : 2U, 641, 481}));
    ExpectSampleFrames(take, version);

    // Counting and measuring each read on behind the header and use up the archive, so each gets a
    // fresh one.
    CMoCapArchive counted(path, CArchive::load);
    Read2DTakeHeader(counted);
    EXPECT_EQ(Read2DTakeFrameCount(counted), kFrames);
    CMoCapArchive measured(path, CArchive::load);
    Read2DTakeHeader(measured);
    // The last frame is at 11 * 0.5 = 5.5 s, which is 275 frames at the stored rate of 50 and 550
    // at the default of 100.
    EXPECT_EQ(Read2DTakeLength(measured), version >= 7 ? 275 : 550);
  }
}

// Camera 1 has started two frames late: by position its frames would land beside the wrong ones.
TEST(PointSetTake, MatchesOldCamerasByFrameIdWhenTheTakeSaysSo) {
  // Only 1 asks for matching by ID; 0 and 2 must both fall back to the position.
  for (const int flag : {0, 1, 2}) {
    std::vector<uint8_t> bytes;
    CMoCapArchive out(&bytes, "old.pt2");
    Write2DTakeHeader(out, {.version = 3, .title = "", .notes = "", .sync_flag = flag});
    out.WriteCount(2);
    for (int camera = 0; camera < 2; ++camera) {
      // Serial, number, width and height, as ReadCamera takes them from version 3 on.
      for (const int value : {7 + camera, 1, 640, 480}) out.Write<int32_t>(value);
      const int first = 2 * camera;
      out.WriteCount(6 - first);
      for (int i = first; i < 6; ++i) {
        // Camera 1 is a millisecond behind camera 0, so its frames can't be matched by equal
        // times.
        out.Write<float>(0.01F * static_cast<float>(i) + 0.001F * static_cast<float>(camera));
        out.Write<int32_t>((253 + i) % 256);
        out.WriteCount(0);
      }
    }
    CMoCapArchive archive(bytes, "old.pt2");
    Read2DTakeHeader(archive);
    const C2DTakeBody take = Read2DTakeBody(archive);
    ASSERT_EQ(take.GetFrameCount(), 6);
    for (int i = 0; i < 6; ++i) {
      EXPECT_EQ(take.frames[i]->GetCount(), 2) << "a slot for each camera";
      const CS2DPointSet* const set = take.frames[i]->GetAt(1);
      // By position, camera 1's first frame, which has ID 255, lands in frame 0, and frames 4 and
      // 5 stay without it. By ID it lands in frame 2, and frames 0 and 1 stay without it.
      const int position = flag == 1 ? i : i + 2;
      ASSERT_EQ(set != nullptr, flag == 1 ? i >= 2 : i < 4) << flag << " " << i;
      if (set != nullptr) {
        EXPECT_EQ(set->frame_id, (253 + position) % 256);
      }
    }
  }
}

// Every damaged take is worth a line in the log; thousands of them aren't.
class DamagedPointSetTake : public testing::Test {
 protected:
  // The log level outlasts a test, so the destructor has to set it back for those that follow.
  DamagedPointSetTake() { SetLogLevel(LogLevel::kError); }
  ~DamagedPointSetTake() override { SetLogLevel(LogLevel::kInfo); }
};

TEST_F(DamagedPointSetTake, IsNeverTakenForWholeWhereverItIsCut) {
  const TestFolder folder;
  for (const int version : {-1, 3, 5, 9}) {
    const std::string content = ContentOf(MakeFile(folder, version));
    // Stops one byte short of the whole file, as the full length would rightly give a complete
    // take.
    for (size_t length = 0; length < content.size(); ++length) {
      const std::string cut = content.substr(0, length);
      CMoCapArchive archive({reinterpret_cast<const uint8_t*>(cut.data()), cut.size()}, "cut.pt2");
      try {
        Read2DTakeHeader(archive);
        const C2DTakeBody take = Read2DTakeBody(archive);
        // Reached only by cuts behind the frame table of a take stored by frame; the older form
        // throws for any cut.
        EXPECT_FALSE(take.complete) << "version " << version << " cut at " << length;
        EXPECT_LT(take.GetFrameCount(), kFrames);
      } catch (const ArchiveError& error) {
        EXPECT_STRNE(error.what(), "");
      }
    }
  }
}

// Whatever four bytes are replaced: no crash, and nothing larger than the file can account for.
TEST_F(DamagedPointSetTake, ForgedNumbersDoNoHarm) {
  const TestFolder folder;
  for (const int version : {-1, 3, 9}) {
    const std::string content = ContentOf(MakeFile(folder, version));
    for (const int32_t forged : {-1, 0x7FFFFFFF, 0x01000000, 255, 257}) {
      // Goes byte by byte, not in steps of four, because fields behind strings needn't start at a
      // multiple of four.
      for (size_t position = 0; position + 4 <= content.size(); ++position) {
        std::string bytes = content;
        bytes.replace(position, 4, reinterpret_cast<const char*>(&forged), 4);
        CMoCapArchive archive({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()},
                              "forged.pt2");
        try {
          Read2DTakeHeader(archive);
          const C2DTakeBody take = Read2DTakeBody(archive);
          size_t points = 0;
          for (const auto& frame : take.frames) {
            for (int i = 0; i < frame->GetCount(); ++i) {
              // Takes the capacity, not the count, since the memory claimed is what matters here.
              points += frame->GetAt(i) != nullptr ? frame->GetAt(i)->points.capacity() : 0;
            }
          }
          // With 12 bytes to a point, a file of 1200 bytes can account for no more than 100
          // points.
          EXPECT_LE(points * 12, bytes.size());
        } catch (const ArchiveError& error) {
          EXPECT_STRNE(error.what(), "");
        }
      }
    }
  }
}

TEST(PointSetTake, RefusesTakesOfANewerProgram) {
  std::vector<uint8_t> bytes;
  CMoCapArchive out(&bytes, "new.pt2");
  // One above kVersion; it has to rise along with it, or the header would be accepted.
  out.WriteHeader(10);
  out.WriteString("");
  CMoCapArchive archive(bytes, "new.pt2");
  EXPECT_THROW(Read2DTakeHeader(archive), ArchiveDataError);
}

TEST(PointSetTake, OneThatWasSavedWithoutARateHasALength) {
  C2DTakeBody saved;
  saved.frame_rate = 0;
  saved.duration = 3;
  std::vector<uint8_t> bytes;
  CMoCapArchive archive(&bytes, "take.pt2");
  Write2DTakeHeader(archive, {.title = "", .notes = ""});
  saved.Store(archive);
  CMoCapArchive file(bytes, "take.pt2");
  Read2DTakeHeader(file);
  // Store writes the 0 as it is, and reading replaces it by 100, so 3 s make 300 frames.
  EXPECT_EQ(Read2DTakeLength(file), 300);
}

}  // namespace
