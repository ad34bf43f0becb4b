/*
 * Tests that work which wasn't saved is back in its project after the program has been killed or
 * told to end. The fixture saves a small project, a test changes something, and StartAgain plays
 * the next start: it empties the document, recovers recordings, opens the project and lets
 * ReturnToProject add what the notes name. A kill is StartAgain alone, an orderly end has
 * KeepUnsavedChanges before it. Saving the project, or leaving it for a new document while its
 * notes are held, settles the notes, and the start after that has nothing to tell.
 */
#include "workstation/document/items/unsaved_changes.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "av-library/testing/video_fixture.h"
#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/takes/take_titles.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/document/items/model_commands.h"
#include "workstation/document/recording_rescue.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/document/testing/take_files_for_tests.h"
#include "workstation/document/testing/tracks_for_tests.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// A project with the model, the trajectories and the 2D take of a spinning body, just saved.
class UnsavedChanges : public DocumentTest {
 protected:
  // The model and the trajectories get their files before the project is saved, so its file knows
  // both and a start without changes returns nothing. The checks are EXPECT because ASSERT can't
  // return from a constructor.
  UnsavedChanges() {
    std::filesystem::create_directories(own_folder_);
    document_->OnNewDocument();
    document_->project_notes = std::make_shared<ProjectNotes>();
    body_.Add();
    EXPECT_TRUE(document_->SaveFile(own_folder_ / "body.rgb", 0));
    EXPECT_TRUE(document_->SaveFile(own_folder_ / "spin.pt3", -1));
    Save();
  }

  void Save() {
    ASSERT_TRUE(document_->SaveFile(project_));
    document_->SetPathName(project_);
    // The project's file now knows all that was noted.
    document_->project_notes->Discard();
  }
  std::string RecordTake() {
    // The camera is added once, so a test may record several takes.
    if (devices_.empty()) AddDevice(1);
    StartStopAllCameras(true);
    SetRecordingState(true);
    for (int i = 0; i < 5; ++i) Deliver([](size_t) { return Points{{100, 50}}; });
    SetRecordingState(false);
    StartStopAllCameras(false);
    return TakeFilePath(DocGet2DTakeFilePath(-1));
  }
  // As after the process has gone.
  std::string StartAgain(const std::string& project) {
    // Let go before the document is emptied: OnNewDocument would otherwise take it for the user's
    // decision and discard the notes on the disk.
    document_->project_notes.reset();
    document_->OnNewDocument();
    // Comes before the project is opened, since the files made here are among those it gets back.
    recovered_ = RecoverRecordings();
    document_->project_notes = std::make_shared<ProjectNotes>();
    // An empty name stands for a project that was begun and never saved.
    if (!project.empty()) {
      EXPECT_TRUE(document_->OnOpenDocument(project));
      document_->SetPathName(project);
    }
    return ReturnToProject(*document_);
  }

  DamagedTake body_;
  const std::filesystem::path own_folder_ = folder_ / "Kinetra/show";  // as it is proposed
  // Built from own_folder_, which has to be declared before it.
  const std::string project_ = own_folder_ / "show.mcp";
  std::string recovered_;
};

TEST_F(UnsavedChanges, TakesThatTheProjectsFileDoesNotKnowAreBackInIt) {
  const std::string take = RecordTake();
  // Killed twice without saving in between: returning the files must not use up the notes.
  for (int kill = 0; kill < 2; ++kill) {
    EXPECT_THAT(StartAgain(project_), HasSubstr(std::filesystem::path(take).filename()));
    ASSERT_EQ(DocGet2DTakeCount(), 1);
    EXPECT_EQ(DocGet2DTakeFilePath(0), take);
    // The project's file had no 2D take to select, so the returned one has to become the current
    // one.
    EXPECT_EQ(DocGet2DCurrentTakeIndex(), 0) << "nothing could be played";
    EXPECT_EQ(DocGet3DTakeCount(true), 1);
    EXPECT_TRUE(document_->IsModified());
    // Counting goes on from the take that came back, so the next recording doesn't get the title
    // Take_t01 again.
    EXPECT_EQ(GetNextTakeTitle(), "Take_t02");
  }
  Save();
  // Nothing is told, but the take is still there, now from the project's own file.
  EXPECT_EQ(StartAgain(project_), "");
  EXPECT_EQ(DocGet2DTakeCount(), 1);
  EXPECT_EQ(GetNextTakeTitle(), "Take_t02");
}

TEST_F(UnsavedChanges, ATakeInWhichTheProgramDiedIsBackInItsProjectToo) {
  C2DStreamManager& takes = *document_->Get2DTakes();
  AddDevice(1);
  StartStopAllCameras(true);
  // Recorded through the stream manager itself, so nothing saves the take when it stops and only
  // its temporary file holds the five frames.
  ASSERT_TRUE(takes.NewTake(false));
  for (int i = 0; i < 5; ++i) Deliver([](size_t) { return Points{{100, 50}}; });
  ASSERT_TRUE(takes.StopRecording());
  takes.RemoveAllTakes();  // its temporary file stays
  EXPECT_THAT(StartAgain(project_), Not(IsEmpty()));
  ASSERT_EQ(DocGet2DTakeCount(), 1);
  // This take had no file of its own, so RecoverRecordings has to make one before the project can
  // get it.
  EXPECT_THAT(recovered_, HasSubstr(DocGet2DTakeFilePath(0)));
  EXPECT_EQ(DocGet2DTakeFrameCount(0), 5);
}

TEST_F(UnsavedChanges, TakesFollowTheirProjectByWhicheverWayItIsReached) {
  const std::filesystem::path name = std::filesystem::path(RecordTake()).filename();
  // Expects the take that lies beside the project as it was reached, not the one at the place
  // where it was noted.
  const auto expect_take = [&](const std::filesystem::path& project) {
    SCOPED_TRACE(project);
    EXPECT_THAT(StartAgain(project), HasSubstr(name));
    ASSERT_EQ(DocGet2DTakeCount(), 1);
    EXPECT_TRUE(IsSameFile(DocGet2DTakeFilePath(0), project.parent_path() / name));
  };
  const std::filesystem::path shows = own_folder_.parent_path();
  std::filesystem::create_directory_symlink(own_folder_, shows / "link");
  expect_take(shows / "link/show.mcp");

  // The copy holds the take's file too, so a start from there must find that one.
  std::filesystem::copy(own_folder_, shows / "copy");
  expect_take(shows / "copy/show.mcp");
  ASSERT_TRUE(document_->SaveFile(shows / "copy/show.mcp"));
  // Settles the notes for the copy alone.
  document_->project_notes->Discard();
  expect_take(project_);  // It still has its own.
  EXPECT_EQ(StartAgain(shows / "copy/show.mcp"), "");

  std::filesystem::rename(own_folder_, shows / "moved");
  // Folder and project file both have new names now, and the notes have to follow all the same.
  std::filesystem::rename(shows / "moved/show.mcp", shows / "moved/gala.mcp");
  std::filesystem::create_directories(shows / "other");
  // Only the project's file is copied, so no take lies beside this one.
  std::filesystem::copy(shows / "moved/gala.mcp", shows / "other/show.mcp");
  EXPECT_EQ(StartAgain(shows / "other/show.mcp"), "") << "it has none of the takes";
  expect_take(shows / "moved/gala.mcp");
  document_->OnNewDocument();  // the user doesn't want to save it
  EXPECT_EQ(StartAgain(shows / "moved/gala.mcp"), "");
}

TEST_F(UnsavedChanges, TakesThatHadToLieElsewhereFollowAMovedProjectToo) {
  const std::filesystem::path name = std::filesystem::path(RecordTake()).filename();
  StartAgain(project_);
  // Outside the project's folder, so it stays behind when the folder moves, while the first take
  // moves along.
  const std::string elsewhere = folder_ / "rescued.pt2";
  std::filesystem::copy_file(own_folder_ / name, elsewhere);
  document_->NoteNewFile(elsewhere);
  const std::filesystem::path moved = own_folder_.parent_path() / "moved";
  std::filesystem::rename(own_folder_, moved);
  // The second round shows that the notes still fit after they were taken up at the new place.
  for (int kill = 0; kill < 2; ++kill) {
    EXPECT_THAT(StartAgain(moved / "show.mcp"), AllOf(HasSubstr(name), HasSubstr("rescued.pt2")));
    EXPECT_EQ(DocGet2DTakeCount(), 2);
  }
}

TEST_F(UnsavedChanges, TakesOfAProjectWhoseDiskIsAwayWaitForIt) {
  const std::string rescued = folder_ / "Kinetra/rescued.pt2";  // in the user's folder of takes
  std::filesystem::copy_file(RecordTake(), rescued);
  document_->NoteNewFile(rescued);
  // This project lies right beside the rescued take, which still belongs to the other one.
  const std::string other = folder_ / "Kinetra/other.mcp";
  std::filesystem::copy_file(project_, other);
  std::filesystem::rename(own_folder_, folder_ / "away");
  // Neither handed to the wrong project nor dropped because its own can't be found at the moment.
  EXPECT_EQ(StartAgain(other), "");
  std::filesystem::rename(folder_ / "away", own_folder_);
  EXPECT_THAT(StartAgain(project_), HasSubstr("rescued.pt2"));
}

TEST_F(UnsavedChanges, AProjectWithoutAFileGetsItsTakesAtTheNextStart) {
  document_->OnNewDocument();
  const std::string take = RecordTake();
  // Opening another project must leave the notes of the nameless one for later.
  EXPECT_EQ(StartAgain(project_), "") << "it is another project's";
  EXPECT_THAT(StartAgain(""), HasSubstr(std::filesystem::path(take).filename()));
  EXPECT_EQ(DocGet2DTakeCount(), 1);
  document_->OnNewDocument();  // the user doesn't want to save it
  EXPECT_EQ(StartAgain(""), "");
}

TEST_F(UnsavedChanges, VideoCamerasOfTheSceneAreBackAfterAKill) {
  const auto names = [] {
    std::vector<std::string> names;
    // Ends at the first index without a camera.
    for (int i = 0; const auto camera = DocGetSceneAVCamera(i); ++i) {
      names.push_back(camera->GetName());
    }
    return names;
  };
  for (const std::string& project : {std::string(), project_}) {
    // The cast gives both branches the type void, as the conditional operator needs here.
    project.empty() ? document_->OnNewDocument() : void(StartAgain(project));
    DocAddSceneAVCamera("HD Webcam", 0);
    document_->NoteSceneCameras();
    // Noted again after the second camera: the start has to bring both, in order, and neither of
    // them twice.
    DocAddSceneAVCamera("Other Webcam", 0);
    document_->NoteSceneCameras();
    EXPECT_THAT(StartAgain(project), HasSubstr("sceneav"));
    EXPECT_THAT(names(), ElementsAre("HD Webcam", "Other Webcam"));
    document_->OnNewDocument();  // the user doesn't want to save it
    EXPECT_EQ(StartAgain(project), "");
    EXPECT_THAT(names(), IsEmpty());
  }
}

TEST_F(UnsavedChanges, WhatWasOpenedSinceTheLastSaveIsBackHoweverTheProgramEnds) {
  std::filesystem::copy_file(own_folder_ / "body.rgb", folder_ / "other.rgb");
  Write2DTakeFile(folder_ / "walk.pt2", "walk", 5);
  Write3DTakeFile(folder_ / "run.pt3", "run", 5);
  RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / "images.grs");
  MakeNumberedVideo(folder_ / "film.avi", 5);
  // One file for each way of loading: a model, the three kinds of takes and a video.
  const std::vector<std::string> names = {"other.rgb", "walk.pt2", "run.pt3", "images.grs",
                                          "film.avi"};
  for (const bool is_killed : {false, true}) {
    SCOPED_TRACE(is_killed);
    for (const std::string& name : names) document_->LoadFile(folder_ / name);
    EXPECT_TRUE(document_->IsModified());
    // Without this call only the notes made while loading are left, and they have to be enough.
    if (!is_killed) KeepUnsavedChanges(*document_);
    const std::string told = StartAgain(project_);
    for (const std::string& name : names) EXPECT_THAT(told, HasSubstr(name));
    // The project's file knows it already, so the user needn't hear of it.
    EXPECT_THAT(told, Not(HasSubstr("body.rgb")));
    // Nothing was edited, so the files themselves come back and no copies are made.
    EXPECT_EQ(recovered_, "");
    EXPECT_EQ(DocGetSkeletonCount(), 2);
    EXPECT_EQ(DocGetSkeletonFilePath(1), folder_ / "other.rgb");
    EXPECT_EQ(DocGet2DTakeCount(), 1);
    EXPECT_EQ(DocGet3DTakeCount(true), 2);
    EXPECT_EQ(DocGetGrayscaleTakeCount(), 1);
    EXPECT_EQ(DocGetSceneAVFileCount(), 1);
    document_->OnNewDocument();  // the user doesn't want to save it
    EXPECT_EQ(StartAgain(project_), "");
  }
}

TEST_F(UnsavedChanges, KeepNoProjectFromOpeningWhereNothingCanBeKept) {
  // A folder can't be made below a device, so notes and recordings have nowhere to go. Set before
  // StartAgain, which makes the new notes.
  setenv("XDG_CACHE_HOME", "/dev/null/cache", 1);
  EXPECT_EQ(StartAgain(project_), "");
  EXPECT_EQ(DocGetSkeletonCount(), 1);
}

TEST_F(UnsavedChanges, ModelsThatHaveGotFilesSinceTheLastSaveAreBackAfterAKill) {
  // Stands at index 1 and gets its path without being saved through the document, while the model
  // at 0 is saved under a second name.
  DocAddSkeleton(body_.body->Clone());
  std::filesystem::copy_file(own_folder_ / "body.rgb", folder_ / "made.rgb");
  DocSetSkeletonFilePath(1, folder_ / "made.rgb");  // as the wizards do
  document_->SaveFile(own_folder_ / "renamed.rgb", 0);
  EXPECT_THAT(StartAgain(project_), AllOf(HasSubstr("made.rgb"), HasSubstr("renamed.rgb")));
  ASSERT_EQ(DocGetSkeletonCount(), 2) << "the first one isn't there twice";
  // The project's file still names body.rgb, so the renamed file has to take over index 0 instead
  // of being added at the end.
  EXPECT_EQ(DocGetSkeletonFilePath(0), own_folder_ / "renamed.rgb");
  EXPECT_EQ(DocGetSkeletonFilePath(1), folder_ / "made.rgb");
}

TEST_F(UnsavedChanges, AModelThatWasSavedUnderAnotherNameIsBackInItsPlace) {
  const int32_t id = DocHoldSkeleton(0)->GetId();
  // The project isn't saved between the rounds, so its file names body.rgb in both and the model
  // has to be replaced each time.
  for (const bool is_killed : {true, false}) {
    SCOPED_TRACE(is_killed);
    const std::string path = own_folder_ / (is_killed ? "killed.rgb" : "ended.rgb");
    document_->SaveFile(path, 0);
    if (!is_killed) KeepUnsavedChanges(*document_);
    EXPECT_THAT(StartAgain(project_), HasSubstr(std::filesystem::path(path).filename()));
    ASSERT_EQ(DocGetSkeletonCount(), 1) << "two of them would follow the same markers";
    EXPECT_EQ(DocGetSkeletonFilePath(0), path);
    EXPECT_EQ(DocHoldSkeleton(0)->GetId(), id) << "takes and the stream know it by that";
    // Taking over the place and the id must not count as an edit, or the user would be asked to
    // save a model that equals its file.
    EXPECT_FALSE(document_->GetSkeletons()->IsModified(0));
  }
}

TEST_F(UnsavedChanges, EditedTrajectoriesAndModelsComeBackBesideTheirFiles) {
  const std::string old_take = ContentOf(own_folder_ / "spin.pt3");
  const std::string old_model = ContentOf(own_folder_ / "body.rgb");
  ASSERT_EQ(StartAgain(project_), "");
  // First without a change: keeping must not make copies of what equals its files.
  KeepUnsavedChanges(*document_);
  EXPECT_EQ(StartAgain(project_), "") << "nothing was changed";

  document_->Get3DTakes()->SelectTake(0);
  CutGaps(2, {{10, 5}});
  document_->Get3DTakes()->SetModified(true);
  // Compared bit by bit after the return, so the kept take may not lose any precision.
  const auto edited = BitsOfTracks();
  DocSetSkeletonTitle(0, "Spinner");
  KeepUnsavedChanges(*document_);

  EXPECT_THAT(StartAgain(project_), AllOf(HasSubstr("spin"), HasSubstr("body")));
  // Both were edited, so files were made of what was kept, and the user is told of these.
  EXPECT_THAT(recovered_, AllOf(HasSubstr("spin"), HasSubstr("body")));
  ASSERT_EQ(DocGetSkeletonCount(), 1) << "two of them would follow the same markers";
  EXPECT_EQ(DocGetSkeletonTitle(0), "Spinner");
  ASSERT_EQ(DocGet3DTakeCount(true), 1);
  EXPECT_EQ(BitsOfTracks(), edited);
  // The edits come back in files of their own, and the saved ones keep each byte.
  EXPECT_TRUE(ContentOf(own_folder_ / "spin.pt3") == old_take);
  EXPECT_TRUE(ContentOf(own_folder_ / "body.rgb") == old_model);

  // From here on the project's file names the new files, and the next start needs no notes.
  Save();
  EXPECT_EQ(StartAgain(project_), "");
  EXPECT_EQ(DocGetSkeletonTitle(0), "Spinner") << "the old files lie in the project's own folder";
  EXPECT_EQ(BitsOfTracks(), edited);
  EXPECT_THAT(shown_, IsEmpty());
}

TEST_F(UnsavedChanges, AreNoneWhenTheProjectsDiskWasOnlyAway) {
  const std::string files[] = {own_folder_ / "body.rgb", own_folder_ / "spin.pt3", RecordTake()};
  SetAppMode(AppMode::kEdit);
  Save();
  // The folder is away during both the keeping and the next start, so the files look gone although
  // nobody changed a thing.
  std::filesystem::rename(own_folder_, folder_ / "away");
  KeepUnsavedChanges(*document_);
  StartAgain("");
  std::filesystem::rename(folder_ / "away", own_folder_);
  EXPECT_EQ(StartAgain(project_), "");
  // With the folder back, the project uses its old files and not copies from memory.
  EXPECT_EQ(DocGetSkeletonFilePath(0), files[0]);
  EXPECT_EQ(DocGet3DTakeFilePath(0), files[1]);
  EXPECT_EQ(DocGet2DTakeFilePath(0), files[2]);
}

TEST_F(UnsavedChanges, AreNotWhatAnotherProgramHasSavedMeanwhile) {
  const std::string files[] = {own_folder_ / "body.rgb", own_folder_ / "spin.pt3", RecordTake()};
  SetAppMode(AppMode::kEdit);
  Save();
  const std::string theirs[] = {folder_ / "t.rgb", folder_ / "t.pt3", folder_ / "t.pt2"};
  WriteModelFile(theirs[0], {"theirs", "", SampleRigidBody("theirs")});
  Write3DTakeFile(theirs[1], "theirs", 7);
  Write2DTakeFile(theirs[2], "theirs", 7);
  // The files change under the open project while memory still holds the former content. That
  // content isn't an edit of the user, so keeping it would bring old data back over the newer.
  for (int i = 0; i < 3; ++i) WriteContent(files[i], ContentOf(theirs[i]));
  KeepUnsavedChanges(*document_);
  EXPECT_EQ(StartAgain(project_), "");
  EXPECT_EQ(recovered_, "");
  EXPECT_EQ(DocGetSkeletonTitle(0), "theirs");
  EXPECT_EQ(DocGet3DTakeTitle(0), "theirs");
  EXPECT_EQ(DocGet2DTakeTitle(0), "theirs");
}

TEST_F(UnsavedChanges, LieBesideTheirFileWhenTheDiskOfTheRecordingsIsFull) {
  const std::string mount_point = folder_ / "home";
  std::filesystem::create_directory(mount_point);
  const SharedSmallDisk home(mount_point, 600'000);
  if (home.path().empty()) GTEST_SKIP() << "this machine doesn't let us mount a disk";
  // The notes that are made next lie on the small disk, and the filler then leaves no room for a
  // kept model there.
  setenv("XDG_CACHE_HOME", home.path().c_str(), 1);
  document_->project_notes = std::make_shared<ProjectNotes>();
  const std::string filler = home.path() + "/filler";
  std::ofstream(filler) << std::string(600'000, 'x');

  DocSetSkeletonTitle(0, "Spinner");
  KeepUnsavedChanges(*document_);
  // Keeping with the recordings fails, so the edited model is written beside its own file under
  // the next free name.
  EXPECT_TRUE(std::filesystem::exists(own_folder_ / "body(1).rgb"));
  EXPECT_THAT(StartAgain(project_), HasSubstr("body(1).rgb")) << "on a disk that is still full";
  // It is a finished file already, so there is nothing to recover, only a note to follow.
  EXPECT_EQ(recovered_, "");
  ASSERT_EQ(DocGetSkeletonCount(), 1);
  EXPECT_EQ(DocGetSkeletonTitle(0), "Spinner");
  document_->project_notes->Discard();
}

TEST_F(UnsavedChanges, ForWhichNoDiskHasRoomAreToldOfAtTheNextStart) {
  document_->Get3DTakes()->SelectTake(0);
  const auto saved = BitsOfTracks();
  CutGaps(2, {{10, 5}});
  document_->Get3DTakes()->SetModified(true);
  {
    // Too small for the take in either place. The block ends before the next start, which
    // therefore finds the disks as usual.
    const SmallDisk disks(1000);
    KeepUnsavedChanges(*document_);
  }
  StartAgain(project_);
  EXPECT_THAT(recovered_, AllOf(HasSubstr("spin.pt3"), HasSubstr("lost")));
  // The edit is gone, but the saved trajectories have to be whole.
  EXPECT_EQ(BitsOfTracks(), saved);
  StartAgain(project_);
  EXPECT_EQ(recovered_, "") << "told once";
}

}  // namespace
