/*
 * Exports takes that are made in memory to a C3D file and checks what a script reads back from it.
 * MakeTake fills tracks_ with known positions, Export writes the current take to path_, and Show
 * returns the script's text, so a test calls them in that order. The take has metres with y up and
 * the file millimetres with z up: (0.01, 2, 3) is expected as 10,3000,2000. The fourth number of a
 * point is its residual, 0 for a marker that is there and -1 for a missing one.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>

#include "workstation/base/export_report.h"
#include "workstation/base/safe_file.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/text.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/testing/models_for_tests.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/data/trajectories/c3d_options.h"
#include "workstation/data/trajectories/take_samples.h"
#include "workstation/data/trajectories/track_stream_array.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class C3DExport : public testing::Test {
 protected:
  // Trajectories at 120 frames a second. In frame i, the first is at (i / 100, 2, 3) metres.
  void MakeTake(int frame_count, int track_count = 1) {
    // Starts another take, so a test can call this repeatedly; the export then covers the latest
    // one.
    tracks_.NewTake();
    tracks_.SetFrameRate(120);
    for (int t = 0; t < track_count; ++t) {
      auto track = std::make_unique<C3DTrackStream>(7, "Hips", t + 1, Format("M%03d", t));
      for (int i = 0; i < frame_count; ++i) {
        // Each track is a metre further along z than the one before, so mixed-up tracks would show
        // in the file's second number: 3000, 4000, 5000.
        const CVector3 place{static_cast<float>(i) / 100, 2, static_cast<float>(3 + t)};
        track->SetAtGrow(i, C3DTrack(static_cast<float>(i) / 120, place, 3));
      }
      tracks_.AppendToCurrentTake(std::move(track));
    }
  }

  // Returns false when there is nothing to export. Commit is reached only after ExportC3D
  // succeeds; on false or an exception the file at path_ keeps its old content and remark_ its old
  // value.
  bool Export(const C3dOptions& options, const TakeSpan& span = {}) {
    SafeFile file(path_);
    CArchive archive(file);
    ExportReport report;
    if (!tracks_.ExportC3D(archive, options, span, report)) return false;
    file.Commit();
    remark_ = report.remark;
    return true;
  }
  // What another program finds in the exported file.
  std::string Show(const std::string& frames = "") {
    return RunScript("c3d_format_for_tests.py", "'" + path_ + "' " + frames);
  }

  TestFolder folder_;
  // Built from folder_, which must therefore be declared first.
  std::string path_ = folder_ / "walk.c3d";
  ModelDocument document_;
  C3DTrackStreamArray tracks_;
  std::string remark_;
};

TEST_F(C3DExport, WritesEveryFrameOnce) {
  for (const int count : {600, 601}) {
    MakeTake(count);
    // Both ways of asking for the whole take.
    for (const int end : {TakeSpan::kToTheEnd, count}) {
      ASSERT_TRUE(Export({}, {.end_frame = end}));
      EXPECT_EQ(Show("0 1 599"), Format("%d frames, 120 a second, mm  \n", count) +
                                     "[Hips_M000      ]\n"
                                     "0: 0,3000,2000,0\n"
                                     "1: 10,3000,2000,0\n"
                                     "599: 5990,3000,2000,0\n");
    }
  }
}

TEST_F(C3DExport, WritesTheChosenFrames) {
  MakeTake(800, 3);
  tracks_.SetFrameTimecode(100, {0x01020304, 0, 0, true});
  tracks_.SetFrameTimecode(120, {0x0A0B0C0D, 0, 0, true});
  // The end isn't included: frames 120 to 719 make 600, and the points start at block 12, behind
  // the header and 10 parameter blocks.
  ASSERT_TRUE(Export({}, {120, 720}));
  // The length is given because the text contains zero bytes, at which a plain C string would end.
  EXPECT_THAT(ContentOf(path_),
              StartsWith(std::string("\x02\x50\x03\x00\x00\x00\x01\x00\x58\x02\x0A\x00\x00\x00\x80"
                                     "\xBF\x0C\x00\x00\x00\x00\x00\xF0\x42\x00",
                                     25)));
  const std::string shown = Show("0 599");
  // The timecode is that of the first exported frame, 120, not the earlier one from frame 100.
  EXPECT_THAT(shown, HasSubstr("timecode 10 11 12 13\n"));
  EXPECT_THAT(shown, HasSubstr("0: 1200,3000,2000,0 1200,4000,2000,0 1200,5000,2000,0\n"
                               "599: 7190,3000,2000,0"));
  // The take may be exported at another rate than its own.
  ASSERT_TRUE(Export({}, {120, 720, 60}));
  // At half the rate every second frame is taken: 120 + 299 * 2 = 718, where x is 7.18 m.
  EXPECT_THAT(Show("299"), HasSubstr("299: 7180,"));
}

// From 120 to 80 frames a second each step is 1.5 frames, so frame 1 lies halfway between 10 and
// 20 mm, at 15. Frame 3 falls on 4.5, next to the missing 5, and frame 4 on the missing 6; both
// stay empty.
TEST_F(C3DExport, GoesOnEvenlyAtARateThatTheTakesIsNoMultipleOf) {
  MakeTake(10);
  tracks_.GetTrackStream(0)->DeleteFrames(5, 2);
  ASSERT_TRUE(Export({}, {.frame_rate = 80}));
  EXPECT_THAT(Show("0 1 2 3 4 5 6"), HasSubstr("0: 0,3000,2000,0\n"
                                               "1: 15,3000,2000,0\n"
                                               "2: 30,3000,2000,0\n"
                                               "3: 0,0,0,-1\n"
                                               "4: 0,0,0,-1\n"
                                               "5: 75,3000,2000,0\n"
                                               "6: 90,3000,2000,0\n"));
}

// Frame 2 is missing alone between two samples and comes out halfway, at 20. Frames 0 and 8 have a
// neighbour on one side only, and 4 and 5 are two in a row, so these stay empty.
TEST_F(C3DExport, BridgesSingleMissingFramesAndLeavesGapsAsTheyAre) {
  MakeTake(9);
  for (const auto& [first, count] : {std::pair(0, 1), {2, 1}, {4, 2}, {8, 1}}) {
    tracks_.GetTrackStream(0)->DeleteFrames(first, count);
  }
  ASSERT_TRUE(Export({}));
  EXPECT_THAT(Show("0 1 2 3 4 5 6 7 8"), HasSubstr("0: 0,0,0,-1\n"
                                                   "1: 10,3000,2000,0\n"
                                                   "2: 20,3000,2000,0\n"
                                                   "3: 30,3000,2000,0\n"
                                                   "4: 0,0,0,-1\n"
                                                   "5: 0,0,0,-1\n"
                                                   "6: 60,3000,2000,0\n"
                                                   "7: 70,3000,2000,0\n"
                                                   "8: 0,0,0,-1\n"));
}

TEST_F(C3DExport, CountsTheFramesOfALongTakeForReadersWithSignedNumbers) {
  // 32767 is the last count that fits into a signed 16-bit number; above it the writer stores the
  // count as a float and adds the TRIAL group. 65535 is the most it accepts.
  for (const int count : {32767, 32768, 65535}) {
    MakeTake(count);
    ASSERT_TRUE(Export({}));
    EXPECT_THAT(Show(), StartsWith(std::to_string(count) + " frames,"));
  }
}

TEST_F(C3DExport, TellsModelsApartWhoseNamesTheFormatCantHold) {
  tracks_.NewTake();
  for (const auto& [id, name] : {std::pair(1, "花子"), {2, "太郎"}, {3, "Anna"}}) {
    for (const char* const marker : {"LFWT", "RFWT"}) {
      auto track = std::make_unique<C3DTrackStream>(id, name, 1, marker);
      track->SetAtGrow(0, C3DTrack());
      tracks_.AppendToCurrentTake(std::move(track));
    }
  }
  ASSERT_TRUE(Export({}));
  EXPECT_THAT(Show(),
              HasSubstr("[??_LFWT        ][??_RFWT        ][??_2_LFWT      ][??_2_RFWT      ]"
                        "[Anna_LFWT      ][Anna_RFWT      ]"));
  EXPECT_THAT(remark_, HasSubstr("\"??_2\""));
}

TEST_F(C3DExport, TurnsTheWorldAboutTheVertical) {
  // Frame 100 is the first with x at a whole metre, which makes a swap or a wrong sign of the
  // horizontal axes visible.
  MakeTake(101);
  // A quarter turn takes (x, y) to (-y, x) in the file's axes. 45 isn't one of the supported
  // angles and leaves the points unturned.
  for (const auto& [degrees, expected] :
       {std::pair(90, "-3000,1000,2000"), std::pair(180, "-1000,-3000,2000"),
        std::pair(270, "3000,-1000,2000"), std::pair(45, "1000,3000,2000")}) {
    ASSERT_TRUE(Export({.rotation = degrees}));
    EXPECT_THAT(Show("100"), HasSubstr(Format("100: %s,0\n", expected)));
  }
}

TEST_F(C3DExport, ExpressesPositionsInTheModelsFrame) {
  MakeTake(3);
  FakeModel hips(7, "Hips", {"M000"});
  document_.models = {&hips};
  tracks_.BindTakeModels();
  int solved_last = 0;
  document_.solve = [&](int frame) {
    solved_last = frame;
    // The root moves a metre along z per frame, so in frame 2 the marker's 3 m become 1 m relative
    // to it.
    hips.bone.position = {0, 0, static_cast<float>(frame)};
    hips.bone.solved_count = 3;
  };
  ASSERT_TRUE(Export({.in_model_frame = true}));
  EXPECT_THAT(Show("2"), HasSubstr("2: 20,3000,2000,0")) << "the model doesn't want it";
  hips.options.root_frame = true;
  ASSERT_TRUE(Export({.in_model_frame = true}));
  EXPECT_THAT(Show("2"), HasSubstr("2: 20,1000,2000,0"));
  EXPECT_EQ(solved_last, -1) << "the models are back where the playback is";

  // The take was opened after another model, which has taken the id.
  FakeModel wand(7, "Wand", {"Tip"});
  wand.options.root_frame = true;
  // The tracks still carry id 7, which is the wand's now. The same result as before shows that
  // they were matched to the hips by more than the id.
  hips.id = 8;
  document_.models = {&wand, &hips};
  tracks_.BindTakeModels();
  ASSERT_TRUE(Export({.in_model_frame = true}));
  EXPECT_THAT(Show("2"), HasSubstr("2: 20,1000,2000,0"));
}

// The solver guesses then, and the whole face would drift.
TEST_F(C3DExport, LeavesFramesEmptyInWhichTheHeadsMarkersDontShowIt) {
  MakeTake(9);
  FakeModel head(7, "Hips", {"M000"});
  head.options.root_frame = true;
  document_.models = {&head};
  tracks_.BindTakeModels();
  document_.solve = [&](int frame) {
    // The marker itself is there in all nine frames, so an empty one comes from the pose alone.
    // Frame 2 is bridged from the poses at 1 and 3, which puts the root at 2 m; frame 0 has no
    // pose before it, and 5 and 6 are two in a row.
    const bool is_hidden = frame == 0 || frame == 2 || frame == 5 || frame == 6 || frame > 8;
    head.bone.solved_count = is_hidden ? 0 : 3;
    head.bone.position = {0, static_cast<float>(frame), 0};
  };
  ASSERT_TRUE(Export({.in_model_frame = true}));
  EXPECT_THAT(Show("0 1 2 3 4 5 6 7 8"), HasSubstr("0: 0,0,0,-1\n"
                                                   "1: 10,3000,1000,0\n"
                                                   "2: 20,3000,0,0\n"
                                                   "3: 30,3000,-1000,0\n"
                                                   "4: 40,3000,-2000,0\n"
                                                   "5: 0,0,0,-1\n"
                                                   "6: 0,0,0,-1\n"
                                                   "7: 70,3000,-5000,0\n"
                                                   "8: 80,3000,-6000,0\n"));
}

TEST_F(C3DExport, IncludesUnlabelledTracksWhenAsked) {
  tracks_.ProcessTake(true, 0, 10);
  C3DMarkerSet markers;
  markers.AddMarker(std::make_shared<C3DMarker>(0, CVector3{1, 2, 3}, 1U));
  tracks_.AddUnlabeledFrame(4, 0.04F, markers, 0.1F, false);
  tracks_.ProcessTake(false);
  ASSERT_TRUE(Export({}));
  EXPECT_THAT(Show("3 4"), HasSubstr("[Unlabeled1      ]\n3: 0,0,0,-1\n4: 1000,3000,2000,0\n"));

  WriteContent(path_, "old");
  EXPECT_FALSE(Export({.unlabeled_tracks = false})) << "there is nothing else";
  EXPECT_EQ(ContentOf(path_), "old");
}

TEST_F(C3DExport, SplitsLabelsThatDontFitTogether) {
  MakeTake(2, 300);
  ASSERT_TRUE(Export({}));
  const std::string shown = Show("1");
  // One parameter holds 255 labels, so M254 ends the first and M255 begins the second.
  EXPECT_THAT(shown, HasSubstr("[Hips_M254      ][Hips_M255      ]"));
  EXPECT_THAT(shown, HasSubstr(" 10,302000,2000,0\n"));

  // A name that is longer than a label can be, with a letter that the format doesn't know.
  auto track = std::make_unique<C3DTrackStream>(7, "Łä" + std::string(300, 'n'), 1, "M");
  track->SetAtGrow(0, C3DTrack());
  tracks_.AppendToCurrentTake(std::move(track));
  ASSERT_TRUE(Export({}));
  // The label is cut to 255 characters, which drops the marker's name. At that length only 125
  // labels fit into one parameter.
  EXPECT_THAT(Show(), HasSubstr("[?ä" + std::string(253, 'n') + "]"));
}

TEST_F(C3DExport, RefusesWhatTheFormatCantHold) {
  WriteContent(path_, "old");
  const auto reason = [&](const TakeSpan& span) -> std::string {
    try {
      return Export({}, span) ? "exported" : "nothing";
    } catch (const ArchiveError& error) {
      return error.what();
    }
  };
  EXPECT_EQ(reason({}), "nothing") << "there is no take";
  MakeTake(65536);
  EXPECT_THAT(reason({}), HasSubstr("at most 65535 frames"));
  EXPECT_THAT(reason({.end_frame = 2000000000}), HasSubstr("at most 65535 frames"));
  EXPECT_THAT(reason({200, 100}), HasSubstr("no frames"));
  EXPECT_THAT(reason({200, 200}), HasSubstr("no frames"));
  EXPECT_THAT(reason({.frame_rate = -1}), HasSubstr("frame rate"));
  // 9000 padded labels need at least 135000 bytes, more than the 255 blocks of 512 that parameters
  // may fill.
  MakeTake(1, 9000);
  EXPECT_THAT(reason({}), HasSubstr("names"));
  // None of the refusals above has touched the file.
  EXPECT_EQ(ContentOf(path_), "old");
}

}  // namespace
