/*
 * Exports takes of a temporary document and reads the files back with independent programs: Python
 * scripts, assimp and ffprobe. The takes lie in folder_ and the results go to out_, so a count of
 * the files in out_ shows whether a failed or cancelled export left anything behind. The tests
 * propose options, sometimes change them, and export. Messages to the user collect in shown_,
 * which tells a take that was skipped from one that succeeded, while files that can't be written
 * show as exceptions.
 */
#include "workstation/document/take_export.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "workstation/base/archive.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/document/file_kinds.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/document/testing/fbx_for_tests.h"
#include "workstation/document/testing/takes_3d_for_tests.h"
#include "workstation/doors/outside_calls.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class TakeExport : public DocumentTest {
 protected:
  void AddSavedTake(const std::string& name, int frames, int rate) {
    // The saved file lets an export load the take again after a later take has become the current
    // one.
    AddRisingTake(name, frames, rate, 1).SaveTake(-1, folder_ / (name + ".pt3"));
  }
  // How many frames the file has, and which frame of the take is its first.
  std::string ReadC3d(const std::string& name) {
    // The marker rests at x = 0.25 m and has z = frame / 1000 m, so in millimetres the number
    // behind "250," is the frame itself. A first point of "0: 250,120," thus means that the file
    // starts at frame 120; the 7 skips the searched text.
    const std::string text = RunScript("c3d_format_for_tests.py", "'" + (out_ / name) + "' 0");
    const size_t depth = text.find("0: 250,") + 7;
    return text.substr(0, text.find(' ')) + " from " +
           text.substr(depth, text.find(',', depth) - depth);
  }
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>&,
                                              std::string_view preferred) override {
    // The base class names no codec. Taking the preferred one lets the video export run without a
    // user.
    return std::string(preferred);
  }

  const TestFolder out_;
};

TEST_F(TakeExport, C3dHoldsTheFramesThatWereChosen) {
  const struct {
    int frames, rate;
    std::pair<int, int> marks;   // hundredths of a second
    std::pair<int, int> chosen;  // frames; as proposed for 0 to 0
    const char* expected;
  } cases[] = {
      {601, 120, {}, {}, "601 from 0"},
      {601, 120, {}, {120, 240}, "120 from 120"},
      {601, 120, {100, 200}, {}, "120 from 120"},
      {604, 120, {100, 200}, {0, 604}, "604 from 0"},  // which hundredths can't tell from 603
      {601, 250, {0, 240}, {}, "601 from 0"},
      {200, 50, {}, {0, 100}, "100 from 0"},  // as many hundredths as the take has frames
  };
  // All takes are added before the first export, so that the last one is current when take 0 is
  // exported.
  for (int take = 0; const auto& one : cases) {
    AddSavedTake("take" + std::to_string(take), one.frames, one.rate);
    // Marks of 100 and 200 are seconds 1 to 2, which at 120 frames a second are frames 120 up to
    // but not including 240.
    DocSet3DTakeRange(take++, one.marks.first, one.marks.second);
  }
  for (int take = 0; const auto& one : cases) {
    ExportOptions options = ProposeTakeExport(DataKind::kC3d, take);
    // Each export leaves its own take current, so take 3 is met while take 2 is. The frames
    // therefore have to come from the take's file.
    EXPECT_NE(DocGet3DCurrentTakeIndex(), take);
    EXPECT_EQ(options.span.frame_rate, one.rate);
    // Without a choice the proposed span stays, which is how the marks reach the file.
    if (one.chosen.second > 0)
      std::tie(options.span.first_frame, options.span.end_frame) = one.chosen;
    // The path has no extension; the export adds it, and each case replaces the file of the one
    // before.
    Export3DTakes(take++, options, out_ / "chosen");
    EXPECT_EQ(ReadC3d("chosen.c3d"), one.expected) << "take " << take;
  }
  EXPECT_THAT(shown_, ElementsAre());
}

TEST_F(TakeExport, AllTakesGoIntoFilesOfTheirOwnEachOverItsOwnRange) {
  AddSavedTake("first", 50, 120);
  AddSavedTake("walk", 601, 120);
  AddSavedTake("marked", 300, 120);
  DocSet3DTakeRange(2, 100, 200);
  // Occupies the name that the second take would get, which must then become "walk(1).c3d" and
  // leave this content alone.
  WriteContent(out_ / "walk.c3d", "older");
  // Makes the 2D data active, so that the check after the export can see the switch to 3D.
  DocSet2DDataActive(true);

  Export3DTakes(-1, ProposeTakeExport(DataKind::kC3d, -1), out_ / "chosen.c3d");
  EXPECT_EQ(ReadC3d("chosen.c3d"), "50 from 0");
  EXPECT_EQ(ReadC3d("walk(1).c3d"), "601 from 0");
  EXPECT_EQ(ReadC3d("marked.c3d"), "120 from 120");
  EXPECT_EQ(ContentOf(out_ / "walk.c3d"), "older");
  EXPECT_TRUE(DocGet3DCurrentTakeIndex() == 2 && DocIs3DDataActive() && !DocIs2DDataActive());

  Export3DTakes(-1, ProposeTakeExport(DataKind::kFbx, -1), out_ / "chosen.fbx");
  // Asks for the last key of the marker's Z curve, as its time in seconds and its value in
  // centimetres.
  const std::string question =
      "for take in fbx.takes: print(take, *(f'{part:.4f}' for part in "
      "fbx.curve(take, 'Model::C3D:Prop_M1', 'T', 'Z')[-1]))";
  // Of 50 frames the last is 49: 49 / 120 = 0.4083 s, and 0.049 m = 4.9 cm.
  EXPECT_EQ(AskFbxReader(out_ / "chosen.fbx", question), "first 0.4083 4.9000\n");
  // The last frame of the range is 239, at 23.9 cm. Its time is (239 - 120) / 120 = 0.9917 s,
  // since the file's time starts with the range.
  EXPECT_EQ(AskFbxReader(out_ / "marked.fbx", question), "marked 0.9917 23.9000\n");
}

TEST_F(TakeExport, BvhOpensInAnotherProgramAndSkipsTakesWithoutThePerson) {
  const auto person = MakeStagePerson();
  DocAddSkeleton(person);
  AddSavedTake("empty stage", 20, 120);
  AddDancingTake("dance", person, 30, 120).SaveTake(-1, folder_ / "dance.pt3");
  // Hundredths 5 to 15 at 120 frames a second are frames 6 to 18, hence the 12 frames in the file.
  DocSet3DTakeRange(1, 5, 15);
  Export3DTakes(-1, ProposeTakeExport(DataKind::kBvh, -1), out_ / "first.bvh");
  // The given path belongs to the first take even though that one fails; the second is still
  // written, under its own name.
  EXPECT_THAT(shown_, ElementsAre(testing::StartsWith("first.bvh: The take can't be exported")));
  EXPECT_EQ(out_.CountFiles(), 1);
  EXPECT_THAT(ContentOf(out_ / "dance.bvh"), HasSubstr("\r\nFrames: 12\r\n"));
  EXPECT_THAT(CommandOutput("assimp info '" + (out_ / "dance.bvh") + "'"),
              testing::ContainsRegex("Animation Channels: +18\n"));
}

TEST_F(TakeExport, NamesATakeWithoutAFileAfterItsTitle) {
  AddSavedTake("walk", 5, 100);
  AddRisingTake("jump/2", 5, 100);
  WriteContent(folder_ / "walk.fbx", "older");
  EXPECT_EQ(ProposeExportPath(DataKind::kFbx, 0), folder_ / "walk(1).fbx");
  // The slash of the title can't be part of a file name and becomes an underscore.
  EXPECT_EQ(ProposeExportPath(DataKind::kBvh, 1), folder_ / "jump_2.bvh");
}

TEST_F(TakeExport, WhatFailsIsOneSentenceAndLeavesTheOlderFile) {
  for (const char* const name : {"deleted", "cut", "sound"}) AddSavedTake(name, 500, 100);
  // The document still lists both takes. They aren't current, so exporting them has to open the
  // damaged files.
  std::filesystem::remove(folder_ / "deleted.pt3");
  std::filesystem::resize_file(folder_ / "cut.pt3", 3000);
  using enum DataKind;
  const struct {
    DataKind kind;
    int take;
    const char* words;
    // The third case exports the intact take 2, but asks for all takes in one FBX file, so the
    // deleted one makes it fail.
    std::function<void(ExportOptions&)> change = [](ExportOptions&) {};
  } cases[] = {
      {kC3d, 0, "deleted.pt3"},
      {kC3d, 1, "cut.pt3"},
      {kFbx, 2, "deleted.pt3", [](auto& options) { options.fbx.take = FbxOptions::kAll; }},
      {kBvh, 2, "there is no skeleton"},
      {kFbx, 2, "nothing to export", [](auto& options) { options.fbx.tracks = false; }},
      {kFbx, 2, "no frames",
       [](auto& options) { options.span.first_frame = options.span.end_frame; }},
      {kTrc, 2, "Temporarily Disabled"},
  };
  for (const auto& one : cases) {
    // The older file has exactly the path of the export, so any early replacement would show in
    // its content.
    const std::string path = out_ / "older" + std::string(DataFileExtension(one.kind));
    WriteContent(path, "older");
    ExportOptions options = ProposeTakeExport(one.kind, one.take);
    one.change(options);
    Export3DTakes(one.take, options, path);
    // Emptying shown_ here makes each case prove that it gave one message and no more.
    EXPECT_THAT(std::exchange(shown_, {}), ElementsAre(HasSubstr(one.words)));
    EXPECT_EQ(ContentOf(path), "older") << one.words;
  }

  const ExportOptions options = ProposeTakeExport(kFbx, 2);
  // A take that fails is only told to the user, but a file that can't be written ends the export
  // with an exception.
  EXPECT_THROW(Export3DTakes(2, options, out_ / "nowhere/new.fbx"), ArchiveFileError);
  const SmallDisk disk(20'000);
  EXPECT_THROW(Export3DTakes(2, options, out_ / "older.fbx"), ArchiveFileError);
  EXPECT_EQ(ContentOf(out_ / "older.fbx"), "older");
  // The cases use four extensions, so four older files remain and no unfinished one lies beside
  // them.
  EXPECT_EQ(out_.CountFiles(), 4);
}

TEST_F(TakeExport, CancellingKeepsTheFinishedFilesAndLeavesNoOther) {
  for (const char* const name : {"first", "second", "third"}) AddSavedTake(name, 50, 100);
  Export3DTakes(-1, ProposeTakeExport(DataKind::kC3d, -1), out_ / "first.c3d",
                [](const std::string&, int number, int count, double share) {
                  // Files are numbered from 1. The first one is let through and the second is
                  // stopped halfway. A wrong count would cancel nothing, and the count of files
                  // below would then fail.
                  return number < 2 || count != 3 || share < 0.5;
                });
  EXPECT_EQ(ReadC3d("first.c3d"), "50 from 0");
  EXPECT_EQ(out_.CountFiles(), 1);
  EXPECT_THAT(shown_, ElementsAre());
}

TEST_F(TakeExport, GreyscaleTakesBecomeVideos) {
  ImageDevice device(4000, 64, 48);
  DocAddCamera(std::make_shared<CompressingCamera>(device));
  DocSetGrayscaleCamera(0, *DocGetCamera(0), true);
  DocSetCameraGrayscaleFrameDecimation(4000, 1);
  ASSERT_TRUE(DocAddGrayscaleTake(false));
  FrameGroupMaker groups;
  for (int i = 0; i < 10; ++i) {
    SetRawImage(groups.Begin(i * 0.1).AddCamera(0, i, {}), device, 0, i);
    DocOnFrameGroup(groups.Get());
  }
  ASSERT_TRUE(DocStopGrayscaleRecording());
  ASSERT_TRUE(document_->SaveFile(folder_ / "first.grs"));
  document_->OnNewDocument();
  for (int take = 0; const char* const name : {"gone.grs", "second.grs"}) {
    std::filesystem::copy(folder_ / "first.grs", folder_ / name);
    document_->LoadFile(folder_ / name, take++);
  }
  // The take stays in the list although its images can no longer be read.
  std::filesystem::remove(folder_ / "gone.grs");

  // Cancels at the first call. The count of one file further down also proves that this left
  // nothing.
  ExportGrayscaleTakes(1, out_ / "cancelled", [](auto&, int, int, double) { return false; });
  document_->GetGrayscaleTakes()->RemoveTake(-1, false);
  ExportGrayscaleTakes(-1, out_ / "chosen");
  // The first take fails and is told; the second still becomes a video, named after itself because
  // "chosen" was meant for the first.
  EXPECT_THAT(shown_, ElementsAre(HasSubstr("gone.grs")));
  EXPECT_EQ(out_.CountFiles(), 1);
  EXPECT_EQ(CommandOutput("ffprobe -v error -count_frames -of csv=p=0 -show_entries "
                          "stream=width,height,nb_read_frames '" +
                          (out_ / "second.avi") + "'"),
            "64,48,10\n");

  const std::string whole = ContentOf(folder_ / "second.grs");
  // Cuts the last ten bytes off, so the damage lies at the end and the images before it can still
  // become a video.
  WriteContent(folder_ / "second.grs", whole.substr(0, whole.size() - 10));
  document_->GetGrayscaleTakes()->RemoveTake(-1, false);
  ExportGrayscaleTakes(1, out_ / "rest");
  EXPECT_EQ(out_.CountFiles(), 2) << "the images in front of the damage";
}

}  // namespace
