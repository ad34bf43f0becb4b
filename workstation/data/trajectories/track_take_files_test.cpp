/*
 * Tests that takes survive the way into files and back: in old versions, cut short, with
 * overwritten numbers, without room on the disk and when another take is current. The fixture acts
 * as the current document and as the host, keeps its files in a test folder and collects the
 * messages meant for the user. A Python script makes the sample files and prints saved ones as
 * text, so that the expected results don't depend on the code under test.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <memory>
#include <string>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/text.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

class TakeFiles : public testing::Test, public DocumentAccess, public Host {
 protected:
  TakeFiles() {
    SetCurrentDocument(this);
    SetHost(this);
  }
  // The members are destroyed after this body, so tracks_ goes when neither the host nor the
  // document is set any more.
  ~TakeFiles() override {
    SetHost(nullptr);
    SetCurrentDocument(nullptr);
  }

  std::string GetProjectFolder() override { return folder_.path(); }
  void ShowMessage(const std::string& text) override { messages_.push_back(text); }
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>&,
                                              std::string_view) override {
    return {};
  }

  // Files of all versions as another program writes them: -1.pt3 to 8.pt3.
  void MakeFiles() { RunScript("take_3d_format_for_tests.py", "make '" + folder_.path() + "'"); }
  std::string MadeFile(int version) { return folder_ / Format("%d.pt3", version); }
  std::string Show(const std::string& names) {
    return RunScript("take_3d_format_for_tests.py", "show " + names);
  }
  static void Load(C3DTrackStreamArray& tracks, const std::string& path) {
    CMoCapArchive archive(path, CArchive::load);
    // Each call adds a take, as Serialize with a loading archive never replaces one.
    tracks.Serialize(archive);
  }
  static void LoadBytes(C3DTrackStreamArray& tracks, const std::string& bytes) {
    const auto* data = reinterpret_cast<const uint8_t*>(bytes.data());
    // The archive reads from memory that the caller's string owns, which is fine as it ends with
    // this function.
    CMoCapArchive archive(std::span(data, bytes.size()), "memory.pt3");
    tracks.Serialize(archive);
  }
  // One marker at (value, 0, 0) for some frames.
  static void Record(C3DTrackStreamArray& tracks, float value, int frame_count) {
    tracks.NewTake();
    auto track = std::make_unique<C3DTrackStream>(1, "Body", 1, "Head");
    // A hundredth of a second per frame fits the default rate of 100 frames per second.
    for (int i = 0; i < frame_count; ++i) {
      track->SetAtGrow(i, C3DTrack(static_cast<float>(i) / 100, CVector3{value, 0, 0}));
    }
    track->RebuildSegments();
    tracks.AppendToCurrentTake(std::move(track));
  }

  TestFolder folder_;
  std::vector<std::string> messages_;
  C3DTrackStreamArray tracks_;
};

TEST_F(TakeFiles, AreByteForByteWhatTheFormatSays) {
  MakeFiles();
  Load(tracks_, MadeFile(8));
  ASSERT_TRUE(tracks_.SaveTake(-1, "again.pt3"));
  EXPECT_EQ(ContentOf(folder_ / "again.pt3"), ContentOf(MadeFile(8)));
  EXPECT_EQ(tracks_.GetTakeFilePath(-1), "again.pt3");
}

TEST_F(TakeFiles, OfEveryVersionCanBeRead) {
  MakeFiles();
  std::string expected;
  std::string saved;
  for (int version = -1; version <= 8; ++version) {
    // A new array for each version, so that a file without a title gets "untitled1" every time.
    C3DTrackStreamArray tracks;
    Load(tracks, MadeFile(version));
    const bool has_names = version >= 1;
    const char* model = version >= 4 ? "Hüfte" : "";
    // The expected text grows with the version: title and notes from 1, cameras from 2, model
    // names from 4, unlabelled markers from 5, the start time from 6, the frame rate from 7 and
    // timecodes from 8. "3 gaps 1+1" is a trajectory of 3 frames with a gap of 1 frame at frame 1,
    // so it has samples at 0 and 2.
    expected += std::string(has_names ? "Läufer|zweite\r\nZeile" : "untitled1|") +
                Format("|%s|%d|3\n", version >= 6 ? "2.5" : "0", version >= 7 ? 50 : 100) +
                Format("track 7:3 LFWT|%s|3 gaps 1+1\n", model) +
                "0: 0 1,2,3 5\n2: 0.02 1.5,2.5,3.5 0\n" +
                Format("track 7:4 RFWT|%s|3 gaps 0+2\n", model) + "2: 0.02 -1,0.25,0.5 3\n";
    if (version >= 2) expected += "camera 0.5 2 -3\ncamera -0.5 2.5 3\n";
    if (version >= 5) expected += "unlabeled 0:0 Unlabeled1||2 gaps 0+1\n1: 0.01 7,8,9 1\n";
    if (version >= 8) expected += "timecode\ntimecode 16909060 5\n";

    EXPECT_FALSE(tracks.IsModified());
    const std::string name = Format("new%d.pt3", version);
    ASSERT_TRUE(tracks.SaveTake(-1, name));
    saved += " '" + folder_ / name + "'";
  }
  EXPECT_EQ(Show(saved), expected);
}

TEST_F(TakeFiles, OfANewerProgramAreLeftToIt) {
  MakeFiles();
  std::string bytes = ContentOf(MadeFile(8));
  // Puts version 9 into the header, one more than kVersion.
  bytes[4] = 9;
  EXPECT_THROW(LoadBytes(tracks_, bytes), ArchiveDataError);
  // The header is refused before a take is made for the file.
  EXPECT_EQ(tracks_.GetTakeCount(), 0);
}

TEST_F(TakeFiles, CutAnywhereAreReportedAndShowWhatThereIs) {
  MakeFiles();
  // The oldest layout, one with the old unlabelled records and the present one.
  for (const int version : {-1, 4, 8}) {
    const std::string whole = ContentOf(MadeFile(version));
    for (size_t length = 0; length < whole.size(); ++length) {
      C3DTrackStreamArray tracks;
      EXPECT_THROW(LoadBytes(tracks, whole.substr(0, length)), ArchiveError) << length;
      // A cut before the first sample leaves no trajectory, as CompleteLastTrack drops an empty
      // one, and so no take is added.
      const bool has_sample = tracks.GetTakeLength(-1) > 0;
      EXPECT_EQ(tracks.GetTakeCount(), has_sample ? 1 : 0) << length;
    }
  }
}

TEST_F(TakeFiles, WithForgedNumbersDoNoHarm) {
  MakeFiles();
  for (const int version : {4, 8}) {
    const std::string whole = ContentOf(MadeFile(version));
    // Read as signed numbers these are -1, 2147483647 and 16777215: a negative count, the greatest
    // one and one that is merely far too large for the file.
    for (const uint32_t forged : {0xFFFFFFFFU, 0x7FFFFFFFU, 0x00FFFFFFU}) {
      // Goes on byte by byte, so that every number in the file is hit, wherever it starts.
      for (size_t place = 0; place + sizeof(forged) <= whole.size(); ++place) {
        std::string bytes = whole;
        std::memcpy(bytes.data() + place, &forged, sizeof(forged));
        C3DTrackStreamArray tracks;
        tracks.SetActive(true);
        // An error is as welcome as a loaded take. What counts is that whatever was loaded can be
        // used afterwards.
        try {
          LoadBytes(tracks, bytes);
        } catch (const ArchiveError&) {
        }
        tracks.SeekTime(0.02F);
        for (int i = 0; C3DTrackStream* track = tracks.GetTrackStream(i); ++i) {
          // The 1000000 lies far beyond the 3 frames of the sample trajectories.
          track->FillGap(1, 1000000, GapFill::kLinear);
          track->RemoveShortRuns(1);
        }
      }
    }
  }
}

TEST_F(TakeFiles, ThatAreDamagedArentSavedOver) {
  MakeFiles();
  const std::string path = folder_ / "damaged.pt3";
  const std::string whole = ContentOf(MadeFile(8));
  WriteContent(path, whole.substr(0, whole.size() / 2));
  EXPECT_THROW(Load(tracks_, path), ArchiveError);
  // The first trajectory lies in the first half of the file, so its first sample (1, 2, 3) could
  // be read.
  EXPECT_EQ(tracks_.GetTrackStream(0)->GetTrack(0)->position.y, 2);
  EXPECT_THROW(tracks_.SaveTake(-1, path), ArchiveDataError);
  EXPECT_EQ(ContentOf(path), whole.substr(0, whole.size() / 2));

  // The same when it is selected later.
  tracks_.SelectTake(-1);
  EXPECT_TRUE(tracks_.SelectTake(0));
  EXPECT_THAT(messages_, ElementsAre(HasSubstr("damaged.pt3")));
  EXPECT_THROW(tracks_.SaveTake(-1, path), ArchiveDataError);
  EXPECT_TRUE(tracks_.SaveTake(-1, "rest.pt3"));
  EXPECT_THAT(Show("'" + folder_ / "rest.pt3" + "'"), HasSubstr("0: 0 1,2,3 5"));
  // Now the take's own file is "rest.pt3", and saving over it is allowed because the first save
  // ended the incomplete state.
  EXPECT_TRUE(tracks_.SaveTake(-1, "rest.pt3"));
}

TEST_F(TakeFiles, AnothersFramesAreForgottenWhenATakeIsSelected) {
  MakeFiles();
  for (int take = 0; take < 2; ++take) Load(tracks_, MadeFile(8));
  tracks_.SetActive(true);
  tracks_.SeekTime(0.01F);
  tracks_.ShowFrameAnew();
  ASSERT_TRUE(tracks_.SelectTake(0));
  // The frame that was to be shown anew belonged to the take just left.
  EXPECT_EQ(tracks_.TakeShownFrame(), std::nullopt);
  tracks_.SeekTime(0);
  EXPECT_EQ(tracks_.TakeShownFrame(), 0);
}

TEST_F(TakeFiles, StayAsTheyAreWhenTheresNothingToSaveOrNoRoom) {
  WriteContent(folder_ / "old.pt3", "precious");
  tracks_.NewTake();
  // A take without trajectories and a take that doesn't exist both end before the commit.
  EXPECT_FALSE(tracks_.SaveTake(-1, "old.pt3"));
  EXPECT_FALSE(tracks_.SaveTake(7, "old.pt3"));
  Record(tracks_, 1, 10000);
  {
    // The 10000 frames don't fit, so writing fails on the way.
    const SmallDisk disk(100000);
    EXPECT_THROW(tracks_.SaveTake(-1, "old.pt3"), ArchiveFileError);
  }
  EXPECT_EQ(ContentOf(folder_ / "old.pt3"), "precious");
  // No half-written file may stay beside the old one.
  EXPECT_EQ(folder_.CountFiles(), 1U);
  EXPECT_TRUE(tracks_.IsModified());
  EXPECT_EQ(tracks_.GetTakeFilePath(-1), "");
  EXPECT_TRUE(tracks_.SaveTake(-1, "old.pt3"));
  EXPECT_FALSE(tracks_.IsModified());
}

TEST_F(TakeFiles, OfOtherTakesAreCopied) {
  Record(tracks_, 1, 100);
  tracks_.SaveTake(-1, "first.pt3");
  const std::string first = ContentOf(folder_ / "first.pt3");
  Record(tracks_, 2, 50);
  EXPECT_TRUE(tracks_.SaveTake(0, "copy.pt3"));
  // The first save made "copy.pt3" the path of take 0, so its source and its target are now the
  // same file.
  EXPECT_TRUE(tracks_.SaveTake(0, "copy.pt3")) << "onto itself";
  EXPECT_EQ(ContentOf(folder_ / "copy.pt3"), first);
  EXPECT_TRUE(tracks_.IsModified()) << "the current take isn't saved";

  // A current take that was cleared from memory is still in its file.
  tracks_.SaveTake(1, "second.pt3");
  const std::string second = ContentOf(folder_ / "second.pt3");
  tracks_.ClearTrajectories();
  EXPECT_TRUE(tracks_.SaveTake(-1, "second.pt3"));
  EXPECT_EQ(ContentOf(folder_ / "second.pt3"), second);
}

TEST_F(TakeFiles, AreReadWhenTheirTakeIsSelected) {
  for (const int value : {1, 2}) {
    Record(tracks_, static_cast<float>(value), 10 * value);
    tracks_.SetFrameRate(100 * value);
    tracks_.SaveTake(-1, Format("take%d.pt3", value));
  }
  EXPECT_TRUE(tracks_.SelectTake(0));
  // Frame 9 is the last of the 10 that take 0 has.
  EXPECT_EQ(tracks_.GetTrackStream(0)->GetTrack(9)->position.x, 1);
  EXPECT_EQ(tracks_.GetFrameRate(), 100);
  EXPECT_EQ(tracks_.GetTakeLength(1), 0);

  std::filesystem::remove(folder_ / "take2.pt3");
  EXPECT_FALSE(tracks_.SelectTake(1));
  EXPECT_THAT(messages_, ElementsAre(HasSubstr("take2.pt3")));
  // The number changes before the file is read, so take 1 is current although nothing could be
  // loaded.
  EXPECT_EQ(tracks_.GetCurrentTake(), 1);
  EXPECT_THROW(tracks_.SaveTake(1, "take2.pt3"), ArchiveFileError);

  tracks_.RemoveTake(1, true);
  // With take 1 gone, take 0 is current again and has been read from its file without a further
  // message.
  EXPECT_EQ(tracks_.GetTrackStream(0)->GetTrack(9)->position.x, 1);
  EXPECT_THAT(messages_, SizeIs(1));
  // A number past the last take is refused before anything is unloaded.
  EXPECT_FALSE(tracks_.SelectTake(5));
  EXPECT_EQ(tracks_.GetCurrentTake(), 0);
}

TEST_F(TakeFiles, KeepTheGapsOfLongTakes) {
  // The frame numbers and the first gap's length go beyond 65535, so they wouldn't fit into 16
  // bits.
  constexpr int kFrames = 200000;
  Record(tracks_, 1, kFrames);
  C3DTrackStream* track = tracks_.GetTrackStream(0);
  // Empties frames 10 to 70009, and the next call frames 150000 to 150004.
  track->DeleteFrames(10, 70000);
  track->DeleteFrames(150000, 5);
  track->RebuildSegments();
  tracks_.SaveTake(-1, "long.pt3");
  tracks_.RemoveAll();
  Load(tracks_, folder_ / "long.pt3");
  track = tracks_.GetTrackStream(0);
  EXPECT_EQ(track->GetCount(), kFrames);
  EXPECT_TRUE(track->HasTrack(kFrames - 1));
  EXPECT_THAT(track->GetSegments(), ElementsAre(TrackGap{10, 70000}, TrackGap{150000, 5}));
  EXPECT_FALSE(tracks_.IsModified());
}

}  // namespace
