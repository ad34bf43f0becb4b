/*
 * Leaves recordings unsaved in several ways and checks what becomes of them: an emptied document,
 * a full disk, a cut or damaged file, several programs at once and a recording that breaks off.
 * The fixture feeds frame groups made by hand, with the frame's number as the x of its marker, so
 * that FramesIn can tell which frames have survived. A call of RecoverRecordings plays the next
 * start; Cache lists the temporary files before and after it, and SavedTakes the results. What the
 * user would be told is collected in shown_ and waits_.
 */
#include "workstation/document/recording_rescue.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <future>
#include <mutex>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/recording.h"
#include "workstation/data/testing/frame_groups_for_tests.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"
#include "workstation/document/testing/document_for_tests.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// A camera with markers and one with images, whose frame groups are made by hand.
class UnsavedRecordings : public DocumentTest {
 protected:
  UnsavedRecordings() {
    CCameraBase camera(7);
    // 832 is 0x340, in the file the bytes 40 03 00 00, by which the test of damaged recordings
    // finds the head.
    camera.image_width = camera.image_height = 832;
    Takes().AddCamera(camera);
  }

  C2DStreamManager& Takes() { return *document_->Get2DTakes(); }
  CGrayscaleStreamManager& Images() { return *document_->GetGrayscaleTakes(); }

  void Begin(bool with_images = false) {
    Images().SetCamera(1, CompressingCamera(image_device_), with_images);
    Takes().GetTakeStream().SetRecordedTake("walk", std::time(nullptr));
    ASSERT_TRUE(Takes().NewTake(false));
    ASSERT_TRUE(Images().AddTake(false));
    fed_ = 0;
  }
  void Feed(int count) {
    // The numbers go on from call to call until Begin sets them back: Feed(3) and then Feed(2)
    // give the frames 0 to 4.
    for (const int end = fed_ + count; fed_ < end; ++fed_) {
      groups_.Begin(fed_ * 0.01);
      groups_.AddCamera(0, fed_, {{static_cast<float>(fed_), 2, 10}});
      Vistrel::Frame& image = groups_.AddCamera(1, fed_, {});
      SetCompressedImage(image, image_device_, 8 + fed_ % 8);
      image.SetTimeStamp(fed_ * 0.01);
      document_->OnFrameGroup(groups_.Get());
    }
  }
  // Returns the 2D recording's file, as a program leaves it that ends without saving.
  std::string LeaveRecording(int count) {
    Begin();
    Feed(count);
    Takes().StopRecording();
    std::string path = Takes().GetRecordingPath(-1);
    // Drops the take without a rescue, so its temporary file stays behind. The path has to be
    // asked for before.
    Takes().RemoveAllTakes();
    return path;
  }

  std::vector<std::string> FilesIn(const std::string& name) const {
    std::vector<std::string> paths;
    // A folder that doesn't exist gives an empty list instead of an exception, as before the first
    // take is saved.
    std::error_code missing;
    for (const auto& file : std::filesystem::directory_iterator(folder_ / name, missing)) {
      paths.push_back(file.path());
    }
    // Directories are listed in no certain order, but the tests compare lists and use indices.
    std::ranges::sort(paths);
    return paths;
  }
  std::vector<std::string> SavedTakes() const { return FilesIn("Kinetra"); }
  std::vector<std::string> Cache() const { return FilesIn("kinetra/recordings"); }

  // The numbers of the frames that were fed into a take, as its points tell them.
  static std::vector<int> FramesIn(const std::string& path) {
    CMoCapArchive archive(path, CArchive::load);
    Read2DTakeHeader(archive);
    const C2DTakeBody take = Read2DTakeBody(archive);
    EXPECT_TRUE(take.complete);
    // Needs at least one frame. A take that was cut must end with its last whole frame, not with
    // the time at which recording stopped.
    EXPECT_EQ(take.duration, take.frames.back()->GetTimeStamp());
    std::vector<int> numbers;
    for (const auto& frame : take.frames) numbers.push_back(frame->GetAt(0)->points[0].x);
    return numbers;
  }

  void WaitUntil(const std::function<bool()>& /*is_done*/, const std::string& what,
                 const std::function<double()>& get_share) override {
    const std::lock_guard guard(waits_lock_);  // some tests are several programs at once
    waits_.emplace_back(what, get_share());
  }

  ImageDevice image_device_{4001, 64, 48};
  FrameGroupMaker groups_;
  int fed_ = 0;
  std::mutex waits_lock_;
  std::vector<std::pair<std::string, double>> waits_;  // for what, and the share at the end
};

TEST_F(UnsavedRecordings, AreKeptWhenTheDocumentIsEmptied) {
  // The project's folder is gone by the time that the take should be saved there.
  document_->SetPathName(folder_ / "gone/project.mcp");
  Takes().RemoveCamera(CCameraBase(7));
  AddDevice(1);
  StartStopAllCameras(true);
  SetRecordingState(true);
  for (int i = 0; i < 10; ++i) Deliver([](size_t) { return Points{{100, 50}}; });
  StartStopAllCameras(false);
  ASSERT_TRUE(Takes().HasUnsavedRecording(0));
  // Saving has failed for want of the project's folder, so the message names the temporary file.
  EXPECT_THAT(shown_, ElementsAre(HasSubstr(Cache().at(0))));

  shown_.clear();
  document_->OnNewDocument();

  ASSERT_THAT(SavedTakes(), SizeIs(1));
  EXPECT_THAT(shown_, ElementsAre(HasSubstr(SavedTakes()[0])));
  EXPECT_THAT(Cache(), IsEmpty());
  document_->LoadFile(SavedTakes()[0]);
  EXPECT_EQ(Takes().GetTakeFrameCount(0), 10);
}

TEST_F(UnsavedRecordings, WaitForRoomAndThenAreWhatSavingWouldHaveGiven) {
  // Once as it should go.
  const auto record = [&] {
    Begin(true);
    Takes().SetCameraFrameRate(60);  // as an external signal tells it with the first frame
    Feed(150);
    ASSERT_TRUE(Takes().StopRecording() && Images().StopRecording());
  };
  record();
  // Gives the saved take the title that the recording has had since Begin, or the files couldn't
  // be equal below.
  Takes().SetTakeName(-1, "walk", true);
  ASSERT_TRUE(Takes().SaveTake(-1, "saved.pt2") && Images().SaveTake(-1, "saved.grs"));

  record();
  const std::vector<std::string> left = Cache();
  ASSERT_THAT(left, SizeIs(2));
  {
    const SmallDisk disk(1000);
    document_->OnNewDocument();
    // RescueRecordings goes through the 2D takes before the images, while the sorted list has the
    // image recording first.
    EXPECT_THAT(shown_, ElementsAre(HasSubstr(left[1]), HasSubstr(left[0])));
    EXPECT_THAT(RecoverRecordings(), AllOf(HasSubstr(left[0]), HasSubstr(left[1])));
    EXPECT_THAT(SavedTakes(), IsEmpty());
    EXPECT_EQ(Cache(), left);
  }

  const std::string sentence = RecoverRecordings();
  std::vector<std::string> takes = SavedTakes();
  ASSERT_THAT(takes, SizeIs(2));
  // The names begin with a date, so their sorted order depends on whether both recordings began in
  // the same second. The sentence follows kRecordingKinds, with the 2D take first.
  if (takes[0].ends_with(".grs")) std::swap(takes[0], takes[1]);
  // Begin gives a title to the 2D recording only, so the images get the one for nameless
  // recordings.
  EXPECT_THAT(takes, ElementsAre(EndsWith("_walk.pt2"), EndsWith("_Recovered.grs")));
  EXPECT_EQ(sentence,
            "What an earlier run left unsaved is now in " + takes[0] + " and " + takes[1] + ".");
  EXPECT_TRUE(ContentOf(takes[0]) == ContentOf(folder_ / "saved.pt2"));
  EXPECT_TRUE(ContentOf(takes[1]) == ContentOf(folder_ / "saved.grs"));
  EXPECT_THAT(Cache(), IsEmpty());
  EXPECT_EQ(RecoverRecordings(), "");
}

TEST_F(UnsavedRecordings, OfARunningProgramAreLeftAlone) {
  Begin();
  Feed(3);
  EXPECT_EQ(RecoverRecordings(), "");
  Takes().StopRecording();
  EXPECT_EQ(RecoverRecordings(), "") << "while the user looks for a place to save it";
  ASSERT_THAT(Cache(), SizeIs(1));
  ASSERT_TRUE(Takes().SaveTake(-1, "walk.pt2"));
  EXPECT_THAT(FramesIn(folder_ / "walk.pt2"), ElementsAre(0, 1, 2));
}

TEST_F(UnsavedRecordings, ShowHowFarTheirRescueIs) {
  LeaveRecording(100);
  waits_.clear();
  RecoverRecordings();
  // The share of the saving is the records read divided by all records, which is exactly 1 at the
  // end.
  EXPECT_THAT(waits_, ElementsAre(testing::Pair(HasSubstr("being read"), testing::Gt(0.9)),
                                  testing::Pair(HasSubstr("_walk.pt2"), 1)));
}

TEST_F(UnsavedRecordings, GiveTheirWholeFramesWhereverTheyWereCut) {
  // The length of a recording with one frame is where the first frame of the longer one ends. The
  // file is removed so that only the second recording is left to recover.
  const size_t end_of_first = ContentOf(LeaveRecording(1)).size();
  std::filesystem::remove(Cache().at(0));
  const std::string path = LeaveRecording(2);
  const std::string content = ContentOf(path);
  // Tries each byte up to the end of the first frame and one beyond, then every seventh. The whole
  // file is never reached, so the second frame is always incomplete and just frame 0 may come
  // back.
  for (size_t cut = 0; cut < content.size(); cut += cut <= end_of_first ? 1 : 7) {
    SCOPED_TRACE(cut);
    WriteContent(path, content.substr(0, cut));
    EXPECT_EQ(RecoverRecordings().empty(), cut < end_of_first);
    // A cut end isn't damage: the recording is discarded, even when it gave no take.
    EXPECT_THAT(Cache(), IsEmpty());
    ASSERT_THAT(SavedTakes(), SizeIs(cut < end_of_first ? 0 : 1));
    for (const std::string& take : SavedTakes()) {
      EXPECT_THAT(FramesIn(take), ElementsAre(0));
      std::filesystem::remove(take);
    }
  }
}

TEST_F(UnsavedRecordings, ThatAreDamagedGiveWhatTheyCanAndAreNeverDeleted) {
  const std::string path = LeaveRecording(3);
  const std::string content = ContentOf(path);
  const auto spoilt = [&](size_t position) {
    std::string bytes = content;
    // Flips one bit. If a pattern isn't found, the position is npos and at() throws, so a case
    // can't pass without having spoilt anything.
    bytes.at(position) ^= 0x40;
    return bytes;
  };
  // The second pattern is 1.0F, the x of frame 1, with its lowest byte first. Spoiling it costs
  // that frame alone, and 0 and 2 remain.
  const std::string camera_width("\x40\x03\0\0", 4), x_of_second("\0\0\x80\x3f", 4);
  const struct {
    const char* what;
    std::string content;
    std::vector<int> frames;
  } cases[] = {
      {"a size that reaches beyond the end", spoilt(6), {}},
      {"the head", spoilt(content.find(camera_width)), {}},
      {"the title", spoilt(content.find(std::string("w\0a\0", 4))), {0, 1, 2}},
      {"a frame", spoilt(content.find(x_of_second)), {0, 2}},
      {"zeros behind it, after a power cut", content + std::string(4096, '\0'), {0, 1, 2}},
  };
  for (const auto& damage : cases) {
    SCOPED_TRACE(damage.what);
    WriteContent(path, damage.content);
    const std::string sentence = RecoverRecordings();
    ASSERT_THAT(Cache(), SizeIs(1));
    EXPECT_THAT(sentence, HasSubstr(Cache()[0]));
    // What is put aside must still have its content byte by byte, the damage included.
    EXPECT_TRUE(ContentOf(Cache()[0]) == damage.content);
    EXPECT_EQ(SavedTakes().empty() ? std::vector<int>() : FramesIn(SavedTakes()[0]), damage.frames);
    EXPECT_EQ(RecoverRecordings(), "") << "told once";
    std::filesystem::remove(Cache()[0]);
    std::filesystem::remove_all(folder_ / "Kinetra");
  }
}

// The recordings have one title and nearly all begin in one second, so their takes want one name.
TEST_F(UnsavedRecordings, BecomeOneTakeEachWhenSeveralProgramsStartAtOnce) {
  std::vector<size_t> lengths;
  // Eight different lengths tell the recordings apart afterwards: one that was lost, or saved
  // twice by two programs, would show in the list.
  for (int length = 1; length <= 8; ++length) {
    LeaveRecording(length);
    lengths.push_back(length);
  }
  std::vector<std::future<std::string>> programs;
  for (int i = 0; i < 4; ++i) programs.push_back(std::async(std::launch::async, RecoverRecordings));
  for (auto& program : programs) program.get();

  std::vector<size_t> recovered;
  for (const std::string& take : SavedTakes()) recovered.push_back(FramesIn(take).size());
  EXPECT_THAT(recovered, testing::UnorderedElementsAreArray(lengths));
  EXPECT_THAT(Cache(), IsEmpty());
}

TEST_F(UnsavedRecordings, ThatBreakOffAreToldAtOnceAndNotAsTheDevicesEnd) {
  const auto told = [&](RecordingEnd why) {
    return CountPosted(HostMessage::kDeviceRecording, 0, static_cast<int>(why));
  };
  // Images are so much larger that only they meet the limit.
  for (const bool with_images : {false, true}) {
    const SmallDisk disk(with_images ? 30'000 : 3000);
    // The count goes on through both rounds, so the second one has to compare with what was there
    // before it.
    const int before = told(RecordingEnd::kBrokenOff);
    Begin(with_images);
    Feed(300);
    // The limit is met some time after the frames were fed, so the test has to wait for it.
    ASSERT_TRUE(Eventually([] { return Recording::Get().HasBrokenOff(); }));
    // One more group after the break, so that the document has an occasion to tell it.
    Feed(1);
    EXPECT_GT(told(RecordingEnd::kBrokenOff), before);
    // StopRecording gives false just for the recording that met the limit: the 2D one in the first
    // round, the images in the second.
    EXPECT_EQ(Takes().StopRecording(), with_images);
    EXPECT_EQ(Images().StopRecording(), !with_images);
  }
  EXPECT_EQ(told(RecordingEnd::kByDevice), 0);
}

}  // namespace
