/*
 * Drives the manager as the program would: the fixture feeds made-up frame groups, records them,
 * and stands in for the document and the host, so that messages and codec choices can be checked.
 * Each image's pixels depend on its number, and raw ones also on a mark, so playing a take shows
 * whether the right images came back in the right slots. The tests follow takes through recording,
 * saving, loading, exporting and removal, including a full disk and a damaged file.
 */
#include "workstation/data/greyscale/stream_manager_grayscale.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "camera-library/core/frames/bitmap.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr int kImagerWidth = 64;
constexpr int kImagerHeight = 48;

// Camera 0 sends raw images, camera 1 compressed ones.
class CGrayscaleStreamManagerTest : public testing::Test, public DocumentAccess, public Host {
 protected:
  CGrayscaleStreamManagerTest() {
    // Set before anything is recorded, so that files put in the user's cache folder land in the
    // test folder.
    setenv("XDG_CACHE_HOME", folder_.path().c_str(), 1);
    SetCurrentDocument(this);
    SetHost(this);
    for (const int slot : {0, 1}) {
      manager_.SetCamera(slot, CompressingCamera(devices_[slot]), true);
    }
  }
  ~CGrayscaleStreamManagerTest() override {
    SetHost(nullptr);
    SetCurrentDocument(nullptr);
    unsetenv("XDG_CACHE_HOME");
  }

  // The document and the host that the manager talks to.
  std::string GetProjectFolder() override { return folder_.path(); }
  void ShowMessage(const std::string& text) override { messages_.push_back(text); }
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>&,
                                              std::string_view) override {
    // No value stands for a user who cancels.
    return codec_;
  }

  // Camera 1 misses every third group.
  static bool Sends(int slot, int i) { return slot == 0 || i % 3 != 1; }
  // Runs from 8 to 15 and starts again, so neighbouring compressed images differ in grey.
  static int Level(int i) { return 8 + i % 8; }

  // Groups are 0.04 s apart. The mark goes into the raw images and tells one recording from
  // another.
  void Feed(int count, int mark = 0) {
    for (int i = 0; i < count; ++i) {
      groups_.Begin(i * 0.04);
      // Camera 1 is added before camera 0, so the order in a group differs from the slots and
      // can't be mistaken for them.
      for (int slot = 1; slot >= 0; --slot) {
        if (!Sends(slot, i)) continue;
        Vistrel::Frame& frame = groups_.AddCamera(slot, i, {});
        if (slot == 0) {
          SetRawImage(frame, devices_[0], mark, i);
        } else {
          SetCompressedImage(frame, devices_[1], Level(i));
        }
      }
      manager_.AddFrameGroup(groups_.Get());
    }
  }

  void Record(int count, int mark = 0) {
    manager_.PrepareRecording();
    ASSERT_TRUE(manager_.AddTake(false));
    Feed(count, mark);
    EXPECT_TRUE(manager_.StopRecording());
  }

  // Plays the take from its start to its end.
  void ExpectImages(int count, int mark = 0) {
    CGrayscaleFrameStream& take = manager_.GetActiveStream();
    ASSERT_EQ(&take, &manager_.GetTakeStream());
    ASSERT_EQ(take.GetCount(), count);
    Vistrel::Bitmap picture(kImagerWidth, kImagerHeight, 0, Vistrel::Bitmap::kDepth8);
    for (int i = 0; i < count; ++i) {
      SCOPED_TRACE("set " + std::to_string(i));
      // The extra 0.01 s lies between two sets, so rounding can't pick the one before: set 1 is at
      // 0.04 and the next at 0.08, and 0.05 is sought. The first seek gives false because the take
      // already stands at its start.
      ASSERT_EQ(manager_.SeekTime(i * 0.04F + 0.01F), i > 0);
      ASSERT_TRUE(manager_.DrawCameraImage(0, picture));
      ASSERT_EQ(picture(20, 10), TestPixel(mark, i, 20, 10));
      // In a group that camera 1 missed, such as number 1, drawing must fail and not repeat its
      // earlier image.
      ASSERT_EQ(manager_.DrawCameraImage(1, picture), Sends(1, i));
      if (Sends(1, i)) {
        ASSERT_EQ(picture(20, 10), CompressedGrey(Level(i)));
      }
    }
  }

  TestFolder folder_;
  ImageDevice devices_[2] = {{4000, kImagerWidth, kImagerHeight},
                             {4001, kImagerWidth, kImagerHeight}};
  FrameGroupMaker groups_;
  std::optional<std::string> codec_ = "Uncompressed";
  std::vector<std::string> messages_;
  // Declared after the folder, so it is destroyed while the folder still exists.
  CGrayscaleStreamManager manager_;
};

TEST_F(CGrayscaleStreamManagerTest, RecordsSavesAndPlaysEachCameraInItsSlot) {
  constexpr int kGroups = 250;
  Record(kGroups);
  EXPECT_EQ(&manager_.GetActiveStream(), &manager_.GetLiveStream());
  manager_.SetTakeTitle(-1, "Gehen");
  // Nothing has been saved yet, so these images come from the recording kept with the take.
  ASSERT_TRUE(manager_.LoadTake(-1)) << "before it is saved";
  ExpectImages(kGroups);
  ASSERT_TRUE(manager_.SaveTake(-1, "walk.grs"));
  AskGrayscaleTakeFormat("show '" + (folder_ / "walk.grs") + "'");

  // A second manager knows nothing of the recording, so what it finds must come from the file.
  CGrayscaleStreamManager other;
  CMoCapArchive archive(folder_ / "walk.grs", CArchive::load);
  EXPECT_TRUE(other.Serialize(archive));
  EXPECT_EQ(other.GetTakeTitle(0), "Gehen");
  EXPECT_TRUE(other.GetActiveStream().IsInRecordedList(4001));
  manager_.RemoveTake(0, false);
  // After RemoveTake with false the take must still be there to load, with all its images.
  ASSERT_TRUE(manager_.LoadTake(0));
  ExpectImages(kGroups);
  EXPECT_THAT(messages_, IsEmpty());
}

TEST_F(CGrayscaleStreamManagerTest, ExportsAnAviFileForEachCamera) {
  Record(30);
  ASSERT_EQ(manager_.ExportTakeAvi(-1, folder_ / "take.avi"), AviResult::kOk);
  const auto probe = [&](const std::string& name) {
    return CommandOutput(
        "ffprobe -v error -count_frames -of csv=p=0 -show_entries "
        "stream=width,height,duration,nb_read_frames '" +
        (folder_ / name) + "'");
  };
  // The other camera sent 20 images in the same time, one every 61 ms at the mean.
  EXPECT_EQ(probe("take.avi"), "64,48,1.200000,30\n");
  // The 20 images span 29 * 0.04 = 1.16 s, which makes 19 gaps of 61053 microseconds; 20 times
  // that is 1.221060 s. Camera 0 has 30 images of 0.04 s, thus 1.2 s.
  EXPECT_EQ(probe("take(1).avi"), "64,48,1.221060,20\n");

  codec_.reset();  // The user cancels.
  EXPECT_EQ(manager_.ExportTakeAvi(-1, folder_ / "none.avi"), AviResult::kCancelled);
  EXPECT_FALSE(std::filesystem::exists(folder_ / "none.avi"));
  EXPECT_THAT(messages_, IsEmpty());
  EXPECT_EQ(manager_.ExportTakeAvi(7, folder_ / "none.avi"), AviResult::kBadArgument);
}

TEST_F(CGrayscaleStreamManagerTest, ARecordingStaysWithItsTakeWhenSavingFails) {
  Record(30, 1);
  EXPECT_THROW(manager_.SaveTake(0, "no/such/folder.grs"), ArchiveError);
  // The first recording is still unsaved here and must survive a second one. The marks 1 and 2
  // show below that neither take got the other's images.
  Record(20, 2);
  ASSERT_TRUE(manager_.SaveTake(1, "second.grs"));
  ASSERT_TRUE(manager_.SaveTake(0, "first.grs"));
  for (const int take : {0, 1}) {
    ASSERT_TRUE(manager_.LoadTake(take));
    ExpectImages(take == 0 ? 30 : 20, take + 1);
  }
}

TEST_F(CGrayscaleStreamManagerTest, SavingWithoutImagesInMemoryCopiesTheFile) {
  Record(10);
  ASSERT_TRUE(manager_.SaveTake(0, "take.grs"));
  const std::string content = ContentOf(folder_ / "take.grs");
  // Saving onto its own file with nothing changed must give the same bytes.
  ASSERT_TRUE(manager_.SaveTake(0, "take.grs"));
  EXPECT_TRUE(ContentOf(folder_ / "take.grs") == content);
  manager_.SetTakeTitle(0, "new");
  // The changed title forces a new header, while the ten sets are carried over from the old file.
  ASSERT_TRUE(manager_.SaveTake(0, "copy.grs"));
  CMoCapArchive copy(folder_ / "copy.grs", CArchive::load);
  EXPECT_EQ(ReadGrayscaleTakeHeader(copy).title, "new");
  EXPECT_EQ(ReadGrayscaleTakeBody(copy).GetSetCount(), 10);

  ASSERT_TRUE(manager_.AddTake(true));
  EXPECT_FALSE(manager_.SaveTake(-1, "take.grs")) << "a scratch take";
  EXPECT_TRUE(ContentOf(folder_ / "take.grs") == content);
}

TEST_F(CGrayscaleStreamManagerTest, TheNameOfADeletedFileIsFreeUnlessMemoryHasWhatItHeld) {
  for (const std::string name : {"first.grs", "second.grs"}) {
    Record(10);
    ASSERT_TRUE(manager_.SaveTake(-1, name));
  }
  ASSERT_TRUE(manager_.LoadTake(0));
  std::filesystem::remove(folder_ / "first.grs");
  // Take 0 is loaded and its file is gone, so its images exist in memory alone. Giving its name to
  // another take would hide that loss.
  EXPECT_THROW(manager_.SaveTake(1, "first.grs"), ArchiveError) << "nobody would miss the images";
  // Loading take 1 puts other images into the take stream, so nothing in memory depends on the
  // deleted file and its name is free.
  ASSERT_TRUE(manager_.LoadTake(1));
  EXPECT_TRUE(manager_.SaveTake(1, "first.grs"));
}

TEST_F(CGrayscaleStreamManagerTest, AFullDiskIsReportedAndLeavesWhatWasRecorded) {
  {
    // The raw images alone have 400 * 64 * 48 = 1,228,800 pixels, far above this limit, so writing
    // must break off partway. The limit ends with the block, which leaves room to save what was
    // kept.
    const SmallDisk disk(500'000);
    ASSERT_TRUE(manager_.AddTake(false));
    Feed(400);
    EXPECT_FALSE(manager_.StopRecording());
  }
  ASSERT_EQ(messages_.size(), 1U);
  EXPECT_THAT(messages_[0], HasSubstr("broke off"));
  const int kept = manager_.GetTakeFrameCount(0);
  EXPECT_GT(kept, 100);
  EXPECT_LT(kept, 400);
  ASSERT_TRUE(manager_.SaveTake(0, "rest.grs"));
  ASSERT_TRUE(manager_.LoadTake(0));
  ExpectImages(kept);
}

TEST_F(CGrayscaleStreamManagerTest, ADamagedTakeIsPlayedButNotSavedOverItsFile) {
  Record(10);
  ASSERT_TRUE(manager_.SaveTake(0, "take.grs"));
  const std::string content = ContentOf(folder_ / "take.grs");
  // Losing the last 10 bytes spoils the tenth set, so nine can still be played.
  const std::string damaged = content.substr(0, content.size() - 10);
  WriteContent(folder_ / "take.grs", damaged);
  EXPECT_FALSE(manager_.LoadTake(0));
  EXPECT_THAT(messages_, ElementsAre(HasSubstr("take.grs")));
  ExpectImages(9);
  // Storing from memory would write just those nine sets, so the damaged file must not be replaced
  // by them. Another name is allowed.
  EXPECT_THROW(manager_.SaveTake(0, "take.grs"), ArchiveError);
  EXPECT_TRUE(ContentOf(folder_ / "take.grs") == damaged);
  EXPECT_TRUE(manager_.SaveTake(0, "rest.grs"));
}

TEST_F(CGrayscaleStreamManagerTest, CountsCameraFramesNotImages) {
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), 0);
  manager_.SetFrameInterval(0, 4);
  manager_.SetFrameInterval(1, 4);
  Record(40);
  // At an interval of 4 the 40 groups leave 10 sets, and 10 * 4 gives 40 again.
  EXPECT_EQ(manager_.GetTakeFrameCount(-1), 40);
  ASSERT_TRUE(manager_.SaveTake(-1, "take.grs"));
  manager_.CommitRecordingTake();
  EXPECT_EQ(manager_.GetTakeFrameCount(0), 40) << "as the file tells it";
  manager_.PrepareRecording();
  EXPECT_EQ(manager_.GetTakeFrameCount(0), 0) << "while a recording is being prepared";
}

TEST_F(CGrayscaleStreamManagerTest, KeepsTheListOfTakes) {
  for (int i = 0; i < 3; ++i) {
    Record(5);
    ASSERT_TRUE(manager_.SaveTake(-1, "take" + std::to_string(i) + ".grs"));
  }
  manager_.SelectTake(1, false);
  // Removes take 1, the current one. Take 0 becomes current without being loaded, since no images
  // were in memory, and the third take moves up to index 1.
  manager_.RemoveTake(-1, true);
  EXPECT_EQ(manager_.GetCurrentTake(), 0);
  EXPECT_TRUE(manager_.GetTakeStream().IsEmpty());
  EXPECT_EQ(manager_.GetTakeFilePath(1), "take2.grs");
  ASSERT_TRUE(manager_.LoadTake(0));
  manager_.RemoveTake(0, true);
  EXPECT_EQ(manager_.GetCurrentTake(), 0) << "the next one is loaded";
  EXPECT_EQ(manager_.GetTakeStream().GetCount(), 5);
  manager_.RemoveTake(0, true);
  EXPECT_EQ(manager_.GetCurrentTake(), -1);
  EXPECT_EQ(manager_.GetTakeFilePath(-1), "");

  Record(5);
  manager_.SetTakeDatedFilePath(-1, "a/b");
  // The slash of the base name has to become an underscore, or it would name a folder.
  EXPECT_TRUE(std::regex_match(manager_.GetTakeFilePath(0),
                               std::regex(R"(\d{4}(-\d\d){2}_\d\d(-\d\d){2}_a_b\.grs)")));
  manager_.DiscardRecordingTake();
  EXPECT_EQ(manager_.GetTakeCount(), 0);
}

TEST_F(CGrayscaleStreamManagerTest, ATakeLastsUntilItsLastImage) {
  for (const int interval : {1, 5}) {  // which no file tells
    manager_.SetFrameInterval(0, interval);
    manager_.SetFrameInterval(1, interval);
    Record(251);
    const std::string name = std::to_string(interval) + ".grs";
    ASSERT_TRUE(manager_.SaveTake(-1, name));
    CGrayscaleStreamManager alone;
    CMoCapArchive archive(folder_ / name, CArchive::load);
    ASSERT_TRUE(alone.Serialize(archive));
    // The last of 251 groups comes at 250 * 0.04 = 10 s, or 1000 frames at 100 a second. Groups
    // are 4 frames apart, so the tolerance is the distance between two kept images: 4 frames at
    // interval 1, 20 at interval 5.
    EXPECT_NEAR(alone.GetTakeLength(-1), 1000, 4 * interval) << "ten seconds";
  }
}

TEST_F(CGrayscaleStreamManagerTest, AScratchTakeIsReplacedByTheNextTake) {
  Record(5);
  ASSERT_TRUE(manager_.SaveTake(-1, "take.grs"));
  for (const int count : {3, 4}) {
    ASSERT_TRUE(manager_.AddTake(true));
    Feed(count);
    manager_.StopRecording();
    // The saved take and one scratch take: the second round replaces the scratch take of the
    // first, so the count stays at 2.
    EXPECT_EQ(manager_.GetTakeCount(), 2);
  }
  // Playing another take doesn't make that one the scratch take.
  ASSERT_TRUE(manager_.LoadTake(0));
  ASSERT_TRUE(manager_.LoadTake(1));
  ExpectImages(4);
  ASSERT_TRUE(manager_.LoadTake(0));
  manager_.RemoveScratchTake();
  EXPECT_EQ(manager_.GetTakeCount(), 1);
  EXPECT_EQ(manager_.GetTakeFilePath(0), "take.grs");
}

TEST_F(CGrayscaleStreamManagerTest, DoesNothingWithoutCamerasToRecord) {
  // Both cameras stay on, but neither is to be recorded any more.
  manager_.ToggleRecordedCamera(4000);
  manager_.ToggleRecordedCamera(4001);
  manager_.PrepareRecording();
  EXPECT_TRUE(manager_.AddTake(false));
  Feed(5);
  EXPECT_TRUE(manager_.StopRecording());
  EXPECT_EQ(manager_.GetTakeCount(), 0);
  // Not even a temporary file may be left, since no writer should have started.
  EXPECT_EQ(folder_.CountFiles(), 0U);
}

}  // namespace
