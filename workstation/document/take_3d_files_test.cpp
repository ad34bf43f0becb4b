/*
 * Records a simulated dancer as a 3D take in a document and checks what becomes of it on disk.
 * Record fills a take from the stage's markers, Export turns take 0 into BVH text in memory, and
 * ExpectTrackedJoints compares a sample of that text with joints the tracker solves anew, so a
 * recording has to come first. The later tests save, delete, record again and reopen takes, and
 * look at titles, notes, paths and frame counts in the document that all these calls share.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <tuple>

#include "workstation/base/mocap_archive.h"
#include "workstation/document/take_export.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"
#include "workstation/tracking/testing/bvh_for_tests.h"
#include "workstation/tracking/tracker.h"

namespace {

// A document with the trajectories of a dancer who comes in late.
class Take3DFiles : public DocumentTest {
 protected:
  static constexpr int kFrames = 100;  // at 100 a second
  static constexpr int kEntrance = 70;

  Take3DFiles() { DocAddSkeleton(dancer_.model); }

  // Frames before the entrance are left out, not added empty: with 70, frames 70 to 99 are added,
  // and with kFrames the take gets none at all.
  void Record(int entrance = 0) {
    C3DTrackStreamArray& takes = *document_->Get3DTakes();
    takes.ProcessTake(true, 0, kFrames);
    for (int frame = entrance; frame < kFrames; ++frame) {
      const float time = static_cast<float>(frame) / 100;
      dancer_.Dance(time, {});
      const auto markers = stage_.MakeFrame(time);
      for (int i = 0; i < dancer_.model->GetMarkerCount(); ++i) {
        // The dancer's marker ids are consecutive, so marker i of the model is the one with
        // first_id + i. The pointers come from this frame's markers, so AddFrame runs before these
        // go out of scope.
        dancer_.model->GetMarker(i)->AssignMarker(markers->FindById(dancer_.first_id + i).get());
      }
      takes.AddFrame(frame, time, *dancer_.model);
    }
    takes.ProcessTake(false);
  }

  BvhText Export(int rate, int first_frame, int end_frame) {
    std::vector<uint8_t> bytes;
    CArchive archive(&bytes);
    ExportReport report;
    WriteExport(
        archive,
        {.take = 0, .span = {first_frame, end_frame, rate}, .bvh = {.single_joint_torso = false}},
        report);
    archive.Close();
    return BvhText({bytes.begin(), bytes.end()});
  }

  // The sample counts from the start of the text, the frame from the start of the take. Solving
  // moves the bones of dancer_.model, which are then the reference. A failed ASSERT leaves just
  // this helper, so a caller's loop goes on.
  void ExpectTrackedJoints(const BvhText& text, int sample, int frame) {
    GetTracker().SolveSkeletonsAtFrame(frame, 2);
    const auto places = text.GetPlaces(sample);
    for (const auto& bone : dancer_.model->GetBones()) {
      ASSERT_LT(Distance(places.at(bone->GetName()), PlaceInBvh(bone->GetWorldPosition())), 0.01F)
          << bone->GetName() << " in frame " << frame;
    }
  }

  // Has to stand before dancer_: members are initialised in this order, and dancer_ refers to what
  // this stage returns.
  Stage stage_;
  StageActor& dancer_ = stage_.Add(MakeStagePerson());
};

TEST_F(Take3DFiles, BvhHoldsTheTrackedJointsOfTheFramesThatAreAskedFor) {
  Record();
  // The end is exclusive and is cut to the take: 90 to 500 gives frames 90 to 99. At a rate of 25,
  // the span from 10 to 51 gives 10, 14 and so on up to 50, which makes 11.
  const struct {
    int rate, first, end, count;
  } cases[] = {
      {0, 0, TakeSpan::kToTheEnd, 100}, {100, 90, 500, 10}, {25, 10, 51, 11}, {50, 7, 8, 1}};
  for (const auto& [rate, first, end, count] : cases) {
    const BvhText text = Export(rate, first, end);
    ASSERT_EQ(text.frame_count, count);
    ASSERT_TRUE(text.HasAllValues());
    // Rate 0 stands for each recorded frame and must not become a divisor. Rate 25 gives step 4
    // and a frame time of 0.04.
    const int step = rate > 0 ? 100 / rate : 1;
    EXPECT_NEAR(text.frame_time, 0.01 * step, 1e-8);
    for (int i = 0; i < count; ++i) ExpectTrackedJoints(text, i, first + i * step);
  }
  EXPECT_THROW(Export(100, 20, 20), ArchiveError);
  EXPECT_THROW(Export(-1, 0, 100), ArchiveError);
  // The exports, also the two that threw, must not leave the tracker paused.
  EXPECT_FALSE(GetTracker().IsPaused());
}

TEST_F(Take3DFiles, ADancerWhoComesInLateWaitsAtTheEntranceInBvh) {
  Record(kEntrance);
  // Sample 0 belongs to frame 0, where nothing was recorded, and must show the pose of frame 70.
  ExpectTrackedJoints(Export(100, 0, kFrames), 0, kEntrance);
}

// Everything else is in plain view, also before the frames that are asked for.
TEST_F(Take3DFiles, BvhHoldsADancerWhoseHipIsHidden) {
  // Has to happen before Record, so that the hip's markers are absent from the whole take.
  for (const auto& marker : dancer_.truth->GetRootBone()->GetMarkers()) {
    dancer_.Hide(marker->GetName());
  }
  Record();
  const BvhText text = Export(100, 20, kFrames);
  for (int frame = 20; frame < kFrames; ++frame) {
    // The reference here is the dancer's true pose, not another solution by the tracker, which
    // could repeat the same error. Hence also the wider tolerance of 3.
    dancer_.Dance(static_cast<float>(frame) / 100, {});
    const auto places = text.GetPlaces(frame - 20);
    for (const auto& bone : dancer_.truth->GetBones()) {
      ASSERT_LT(Distance(places.at(bone->GetName()), PlaceInBvh(bone->GetWorldPosition())), 3)
          << bone->GetName() << " in frame " << frame;
    }
  }
}

TEST_F(Take3DFiles, ASavedTakeIsPlayedWhenItIsOpened) {
  Record();
  EXPECT_FALSE(DocSave3DTake(-1, folder_ / "dance.pt3"));
  EXPECT_FALSE(DocSave3DTake(0, ""));
  // The take is saved as .pt2 but opened as .pt3 below: the extension is replaced when saving.
  ASSERT_TRUE(DocSave3DTake(0, folder_ / "dance.pt2"));

  ASSERT_TRUE(document_->OnOpenDocument(folder_ / "dance.pt3"));
  EXPECT_EQ(CurrentAppMode, AppMode::kEdit);
  EXPECT_TRUE(DocIs3DDataActive() && !DocIs2DDataActive());
  EXPECT_EQ(DocGet3DFrameCount(-1), kFrames);
}

TEST_F(Take3DFiles, ATakeThatIsMadeAgainTakesThePlaceOfTheOneWhoseFileWasDeleted) {
  const auto make = [this](const std::string& title, const std::string& notes) {
    Record();
    document_->Get3DTakes()->SetTakeName(-1, title);
    document_->Get3DTakes()->SetTakeNotes(-1, notes);
    // The file gets the first letter of the title, so "first" and "first(1)" both ask for "f".
    return DocSave3DTake(DocGet3DCurrentTakeIndex(), folder_ / title.substr(0, 1));
  };
  ASSERT_TRUE(make("first", "the best") && make("second", ""));
  std::filesystem::remove(folder_ / "f.pt3");
  // f.pt3 is gone, so the new take replaces "first" and inherits its title and notes. s.pt3 still
  // exists, so "second(1)" stays a take of its own and goes to s(1).pt3.
  ASSERT_TRUE(make("first(1)", "") && make("second(1)", ""));
  ASSERT_EQ(DocGet3DTakeCount(true), 3);
  const std::tuple<const char*, const char*, const char*> takes[] = {
      {"second", "", "s.pt3"}, {"first", "the best", "f.pt3"}, {"second(1)", "", "s(1).pt3"}};
  for (int take = 0; take < 3; ++take) {
    const auto& [title, notes, file] = takes[take];
    ASSERT_TRUE(document_->Get3DTakes()->SelectWholeTake(take));
    EXPECT_EQ(DocGet3DTakeTitle(take), title);
    EXPECT_EQ(DocGet3DTakeComments(take), notes);
    EXPECT_EQ(DocGet3DTakeFilePath(take), folder_ / file);
    EXPECT_FALSE(document_->Get3DTakes()->IsTakeModified(take)) << "its file says the same";
  }
}

TEST_F(Take3DFiles, ATakeThatIsMadeAgainTakesThePlaceOfOneThatWasOpenedThroughALink) {
  std::filesystem::create_directory_symlink(folder_.path(), folder_ / "link");
  Record();
  // The two paths differ as text but lead to the same file, so comparing strings would not find
  // the earlier take.
  ASSERT_TRUE(DocSave3DTake(0, folder_ / "link/first"));
  std::filesystem::remove(folder_ / "first.pt3");
  Record();
  ASSERT_TRUE(DocSave3DTake(1, folder_ / "first"));
  EXPECT_EQ(DocGet3DTakeCount(true), 1);
}

TEST_F(Take3DFiles, ATakeThatIsMadeAgainKeepsItsOwnTitleWhileItCannotBeSaved) {
  const std::string folder = folder_ / "card";
  std::filesystem::create_directory(folder);
  Record();
  document_->Get3DTakes()->SetTakeName(-1, "first");
  ASSERT_TRUE(DocSave3DTake(0, folder + "/first"));
  std::filesystem::remove_all(folder);
  Record();
  document_->Get3DTakes()->SetTakeName(-1, "first(1)");
  document_->Get3DTakes()->SetTakeNotes(-1, "with gaps");
  // The folder is gone, so saving fails, and the new take must not have taken over the title
  // "first" by then.
  EXPECT_FALSE(DocSave3DTake(1, folder + "/first"));
  EXPECT_EQ(DocGet3DTakeTitle(1), "first(1)");
  EXPECT_EQ(DocGet3DTakeComments(1), "with gaps");
}

TEST_F(Take3DFiles, WhatCannotBeWrittenOrOpenedCostsNothing) {
  for (const std::string name : {"old.pt3", "old.c3d", "old.bvh"}) {
    // The temporary archive is closed at the end of the statement and leaves a file of four bytes,
    // whose size shows later whether a failed save has touched it.
    CArchive(folder_ / name, CArchive::store).Write<int32_t>(7);
  }
  EXPECT_FALSE(document_->SaveFile(folder_ / "old.pt3"));
  EXPECT_THROW(document_->SaveFile(folder_ / "old.c3d"), ArchiveError);
  EXPECT_THROW(document_->SaveFile(folder_ / "old.bvh"), ArchiveError);
  // Starts at the end, so there is a take, but without a frame to export.
  Record(kFrames);
  EXPECT_THROW(document_->SaveFile(folder_ / "old.bvh"), ArchiveError);
  for (const std::string name : {"old.pt3", "old.c3d", "old.bvh"}) {
    EXPECT_EQ(std::filesystem::file_size(folder_ / name), 4) << name;
  }

  Record();
  EXPECT_FALSE(document_->OnOpenDocument(folder_ / "old.c3d"));
  EXPECT_THROW(document_->LoadFile(folder_ / "old.pt3"), ArchiveError);
  // The recording is still there, and still counts as unsaved, after both files were refused.
  EXPECT_EQ(DocGet3DFrameCount(-1), kFrames);
  EXPECT_TRUE(document_->Get3DTakes()->IsModified());
}

}  // namespace
