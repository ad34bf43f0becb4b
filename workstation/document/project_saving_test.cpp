/*
 * Saves projects in a temporary folder, changes the files behind the document's back, saves or
 * opens again, and compares the result with what was shown. The fixture's helpers take snapshots
 * of models, trajectories and file contents for that. The tests set answer_ for the user's reply
 * and look at question_ and shown_ for what the user was asked and told. Many take question_ by
 * std::exchange, so that an old question can't satisfy a later check.
 */
#include "workstation/document/project_saving.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <utility>

#include "workstation/cameras/camera_selection.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/document/testing/project_for_tests.h"
#include "workstation/document/testing/take_files_for_tests.h"

namespace {

namespace fs = std::filesystem;
using testing::AllOf;
using testing::ElementsAre;
using testing::Ge;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Lt;
using testing::Pair;

// A project that is saved and opened again has what was on the screen, and no other has changed.
class SavedProject : public StudioProject {
 protected:
  using Texts = std::map<std::string, std::string>;

  // The first marker of each model, by the model's name.
  static Texts Models() {
    // The first marker is enough, since it is the one that the tests rename. Models of the same
    // name would share one entry, so tests that compare these maps give each model its own.
    Texts markers;
    for (const auto& model : DocHoldSkeletons()) {
      markers[model->GetName()] = model->GetMarker(0)->GetName();
    }
    return markers;
  }
  // Where the marker of each 3D take is in its last frame, by the take's title.
  std::map<std::string, float> Trajectories() {
    std::map<std::string, float> places;
    C3DTrackStreamArray& takes = *document_->Get3DTakes();
    for (int take = 0; take < takes.GetTakeCount(); ++take) {
      // The streams are those of the selected take, so the takes are selected one after the other.
      // Afterwards the last one is current, which matters to a test that calls Edit next.
      EXPECT_TRUE(takes.SelectTake(take));
      const C3DTrackStream& track = *takes.GetTrackStream(0);
      places[takes.GetTakeName(take)] = track.GetTrack(track.GetCount() - 1)->position.x;
    }
    return places;
  }
  // Moves that marker of the current take.
  void Edit(float x) {
    C3DTrackStream& track = *document_->Get3DTakes()->GetTrackStream(0);
    // The index is that of the last frame, which is there already, so the frame is replaced and
    // the count stays. Trajectories reads this same frame.
    track.SetAtGrow(track.GetCount() - 1, C3DTrack(0.04F, CVector3{x, 2, 3}));
    track.SetModified(true);
  }
  static Texts FilesIn(const fs::path& folder) {
    Texts files;
    for (const auto& file : fs::recursive_directory_iterator(folder)) {
      if (file.is_regular_file()) files[file.path()] = ContentOf(file.path());
    }
    return files;
  }
  // Saves a new project with a model or take of this name, and returns its file.
  std::string SaveWithOneItem(const std::string& kind, const std::string& name = "ours") {
    // A model is made in the document and saved to its file, while a take's file is written first
    // and then loaded. Either way the item has its own file before the project is saved. The names
    // "ours" and "theirs" give different content, for grayscale takes by way of the script's
    // version number.
    document_->OnNewDocument();
    const std::string file = Here(name + kind);
    if (kind == ".rgb") {
      DocAddSkeleton(SampleRigidBody(name));
      document_->SaveFile(file, 0);
    } else {
      if (kind == ".pt2") Write2DTakeFile(file, name, 5);
      if (kind == ".pt3") Write3DTakeFile(file, name, 5);
      const std::string version = name == "ours" ? "1" : "2";
      if (kind == ".grs") {
        RunScript("grayscale_take_format_for_tests.py", "make " + version + " " + file);
      }
      document_->LoadFile(file);
    }
    Save();
    return file;
  }
  static int CountItems() {
    // Adds up all four kinds, so that one check serves the tests that loop over file kinds.
    return DocGetSkeletonCount() + DocGet2DTakeCount() + DocGet3DTakeCount(true) +
           DocGetGrayscaleTakeCount();
  }
  void SaveAs(const std::string& project) {
    // Save writes to project_, so that is set first. The folder is created because some targets,
    // such as "empty", don't exist yet.
    project_ = project;
    fs::create_directories(fs::path(project).parent_path());
    Save();
  }
  void Open(const std::string& project) {
    project_ = project;
    // A failed ASSERT returns from this helper only; the test that called it goes on.
    ASSERT_TRUE(document_->OnOpenDocument(project_));
    document_->SetPathName(project_);
  }
};

// Bat2 is written over the file of Bat, which leaves Bat with an empty path and the document
// modified. The next save has to give Bat a new file, and Bat2, the model at index 1, keeps the
// one it took.
TEST_F(SavedProject, GivesAModelAnotherFileWhenItsOwnWasGivenAway) {
  DocAddSkeleton(SampleRigidBody("Bat"));
  Save();
  const int corrected = DocAddSkeleton(SampleRigidBody("Bat2"));
  const std::string file = DocGetSkeletonFilePath(0);
  ASSERT_TRUE(document_->SaveFile(file, corrected));
  EXPECT_EQ(DocGetSkeletonFilePath(0), "");
  EXPECT_TRUE(document_->IsModified()) << "or the model would be lost without a question";
  Save();
  const Texts shown = Models();
  Open(project_);
  EXPECT_EQ(Models(), shown);
  EXPECT_EQ(DocGetSkeletonFilePath(1), file);
}

// Take 1 may not be saved into the file of take 0, and the attempt must leave that file as it was.
// Once take 1 lies in "c", the file "b" belongs to nobody, and saving there works.
TEST_F(SavedProject, LetsNoTakeHaveTheFileOfAnother) {
  RunScript("grayscale_take_format_for_tests.py", "make 1 " + Here("a.grs"));
  fs::copy(Here("a.grs"), Here("b.grs"));
  // Different numbers of frames make the two files differ, so an overwritten one would be noticed.
  for (const auto& [title, frames] : {std::pair("a", 10), {"b", 20}}) {
    Write2DTakeFile(Here(std::string(title) + ".pt2"), title, frames);
    Write3DTakeFile(Here(std::string(title) + ".pt3"), title, frames);
  }
  for (const std::string kind : {".pt2", ".pt3", ".grs"}) {
    SCOPED_TRACE(kind);
    for (const int take : {0, 1}) document_->LoadFile(Here((take == 0 ? "a" : "b") + kind), take);
    // Both grayscale files come from one copy, so the title that the message has to name is set
    // here.
    DocSetGrayscaleTakeTitle(0, "a");
    const std::string before = ContentOf(Here("a" + kind));
    try {
      document_->SaveFile(Here("a" + kind), 1);
      ADD_FAILURE() << "the other's frames are gone";
    } catch (const ArchiveError& error) {
      EXPECT_THAT(error.what(), HasSubstr("a" + kind + "\" is the file of a."));
    }
    EXPECT_TRUE(ContentOf(Here("a" + kind)) == before);
    EXPECT_TRUE(document_->SaveFile(Here("c" + kind), 1));
    EXPECT_TRUE(document_->SaveFile(Here("b" + kind), 1)) << "nobody's any more";
  }
}

// The project is saved into three folders after its own was deleted: an older backup of itself,
// the folder of another project, and an empty one. What was edited has to be there in each case,
// and the files that lay there before must not change.
TEST_F(SavedProject, IsWholeWhereverItIsSavedOnceItsFolderHasGone) {
  // Another project, whose files are called the same.
  DocAddSkeleton(SampleRigidBody("Other"));
  SaveAs(folder_ / "other/other.mcp");
  document_->OnNewDocument();

  for (const char* const title : {"walk", "run"}) {
    document_->LoadFile(Write3DTakeFile(Here(std::string(title) + ".pt3"), title, 5),
                        DocGet3DTakeCount(true));
  }
  DocAddSkeleton(SampleRigidBody("Bat"));
  UseCameras();
  SaveAs(Here("show.mcp"));
  // The backup is taken before the edit and "safe" after it, so the backup holds an outdated model
  // and an outdated "run".
  const fs::path here = folder_ / "here";
  fs::copy(here, folder_ / "backup", fs::copy_options::recursive);
  DocHoldSkeleton(0)->GetMarker(0)->SetName("Tip");
  Edit(7);
  Save();
  const fs::path safe = folder_ / "safe";
  fs::copy(here, safe, fs::copy_options::recursive);

  for (const char* const target : {"backup/show.mcp", "other/mine.mcp", "empty/show.mcp"}) {
    SCOPED_TRACE(target);
    // The pass before has deleted the folder, so it is put back from the copy made after the edit.
    fs::copy(safe, here, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    Open(Here("show.mcp"));
    document_->Get3DTakes()->SelectTake(1);  // "walk" lies in its file only
    const Texts models = Models();
    const fs::path folder = (folder_ / target).substr(0, (folder_ / target).rfind('/'));
    fs::create_directories(folder);
    Texts before = FilesIn(folder);
    // The project's own file may be replaced, so it is left out of the comparison.
    before.erase(folder_ / target);
    fs::remove_all(here);
    SaveAs(folder_ / target);
    EXPECT_THAT(shown_, IsEmpty());
    for (const auto& [file, content] : before) EXPECT_TRUE(ContentOf(file) == content) << file;

    // Opening asks about "walk" where its file is missing; Yes keeps its path in the project.
    answer_ = Answer::kYes;
    Open(project_);
    EXPECT_EQ(Models(), models);
    EXPECT_EQ(Trajectories().at("run"), 7);
    EXPECT_TRUE(DocFindCamera(1, false)->calibrated);
    EXPECT_EQ(Trajectories().count("walk"), folder.filename() == "backup") << "as it never changed";
  }
}

// Both models have a file called "untitled.rgb", in different folders. When both are written anew
// into one folder, they need two names, or one model would overwrite the other.
TEST_F(SavedProject, GivesNoItemTheFileOfAnotherWhenBothFoldersHaveGone) {
  DocAddSkeleton(SampleRigidBody("Anna"));
  SaveAs(folder_ / "monday/show.mcp");
  DocAddSkeleton(SampleRigidBody("Bert"));
  SaveAs(folder_ / "tuesday/show.mcp");  // Anna's file stays where it is
  ASSERT_EQ(fs::path(DocGetSkeletonFilePath(0)).filename(), "untitled.rgb");
  ASSERT_EQ(fs::path(DocGetSkeletonFilePath(1)).filename(), "untitled.rgb");
  for (const char* const folder : {"monday", "tuesday"}) fs::remove_all(folder_ / folder);
  SaveAs(folder_ / "tuesday/show.mcp");
  const Texts shown = Models();
  Open(project_);
  EXPECT_EQ(Models(), shown);
}

// Take 0 has lost "run(1).pt3", and the file of take 1 now holds foreign content, so take 1 needs
// a new name. "run(1).pt3" is free on the disk but still belongs to take 0, which leaves
// "run(2).pt3".
TEST_F(SavedProject, GivesNoItemTheNameOfATakeWhoseFileIsAway) {
  for (const char* const name : {"run(1)", "run"}) {
    document_->LoadFile(Write3DTakeFile(Here(name + std::string(".pt3")), name, 5),
                        DocGet3DTakeCount(true));
  }
  fs::remove(Here("run(1).pt3"));
  WriteContent(Here("run.pt3"), "the other's");
  answer_ = Answer::kYes;
  Save();
  EXPECT_THAT(shown_, IsEmpty());
  EXPECT_EQ(DocGet3DTakeFilePath(1), Here("run(2).pt3"));
}

// The first two rounds rename another folder to "show". The last two name no folder, so they take
// the else branch and copy the backup's files over the present ones, with older or fresh times.
// Neither a path that still exists nor the age of its file may pass for proof that the content is
// ours.
TEST_F(SavedProject, IsWhatWasShownAlsoWhenAnotherFolderHasGotTheNameOfItsOwn) {
  DocAddSkeleton(SampleRigidBody("Other"));
  SaveAs(folder_ / "other/other.mcp");
  answer_ = Answer::kYes;  // Both are kept.
  for (const std::string put_there : {"backup", "other", "old files", "new files"}) {
    SCOPED_TRACE(put_there);
    document_->OnNewDocument();
    fs::remove_all(folder_ / "backup");
    fs::create_directories(folder_ / "show");
    document_->LoadFile(Write3DTakeFile(folder_ / "show/run.pt3", "run", 5));
    DocAddSkeleton(SampleRigidBody("Bat"));
    SaveAs(folder_ / "show/show.mcp");
    fs::copy(folder_ / "show", folder_ / "backup", fs::copy_options::recursive);
    DocHoldSkeleton(0)->GetMarker(0)->SetName("Tip");
    Edit(7);
    Save();
    const Texts models = Models();
    if (fs::exists(folder_ / put_there)) {
      fs::remove_all(folder_ / "show");
      fs::rename(folder_ / put_there, folder_ / "show");
    } else {
      for (const auto& [file, content] : FilesIn(folder_ / "backup")) {
        const fs::path present = fs::path(folder_ / "show") / fs::path(file).filename();
        fs::copy_file(file, present, fs::copy_options::overwrite_existing);
        // One hour makes the files clearly older than the last save; zero leaves them the time of
        // the copy.
        const auto age = std::chrono::hours(put_there == "old files" ? 1 : 0);
        fs::last_write_time(present, fs::last_write_time(present) - age);
      }
    }
    const Texts before = FilesIn(folder_ / "show");
    Save();
    for (const auto& [file, content] : before) {
      // Only the project file may change; the edited items have to go into files of other names.
      EXPECT_TRUE(ContentOf(file) == content || file == project_) << file;
    }
    Open(project_);
    EXPECT_EQ(Models(), models);
    EXPECT_EQ(Trajectories().at("run"), 7);
  }
}

// The files stay in "here" all the time, and only the link through which their paths were stored
// gets another name. After the rename the old paths lead nowhere, yet both takes must be found
// through the new one.
TEST_F(SavedProject, HasItsTakesWhenALinkToItsFolderGetsAnotherName) {
  fs::create_directory_symlink(folder_ / "here", folder_ / "link");
  for (const char* const title : {"walk", "run"}) {
    const std::string file = folder_ / "link/" + title + ".pt2";
    document_->LoadFile(Write2DTakeFile(file, title, 5), DocGet2DTakeCount());
  }
  SaveAs(folder_ / "link/show.mcp");
  Open(project_);
  fs::rename(folder_ / "link", folder_ / "link2");
  SaveAs(folder_ / "link2/show.mcp");
  Open(project_);
  EXPECT_EQ(DocGet2DTakeCount(), 2);
}

// The first pass puts the old content under a document that has the new one. The second opens the
// old content and then puts the new one under it. So in both the file differs from what the
// document has, and the save must ask and leave the file alone.
TEST_F(SavedProject, AsksBeforeItReplacesTheMasksAndSettingsThatAnotherProgramHasSaved) {
  Save();
  const std::string file = Stored().calibrations.at(0), theirs = ContentOf(file);
  static_cast<CLumoraCam&>(*DocFindCamera(1, true)).SetThreshold(88);
  Save();
  const std::string ours = ContentOf(file);
  for (const bool is_connected : {true, false}) {
    if (!is_connected) Open(project_);
    WriteContent(file, is_connected ? theirs : ours);
    Save();
    EXPECT_THAT(std::exchange(question_, ""), HasSubstr("Another program has changed"));
    EXPECT_THAT(Stored().calibrations, ElementsAre(file));
    EXPECT_TRUE(ContentOf(file) == (is_connected ? theirs : ours));
  }
}

// The folder already belongs to the first project when the second is saved there under its new
// name. Its files, the project file included, must stay the same to the byte although threshold
// and cameras were changed.
TEST_F(SavedProject, ChangesNoCamerasOfTheOneWhoseFolderItWasSavedIn) {
  DocAddSceneAVCamera("Webcam", 0);
  SaveAs(folder_ / "monday/show.mcp");
  fs::rename(folder_ / "monday", folder_ / "tuesday");
  const Texts before = FilesIn(folder_ / "tuesday");
  DocAddSceneAVCamera("Other", 0);
  static_cast<CLumoraCam&>(*DocFindCamera(1, true)).SetThreshold(88);
  SaveAs(folder_ / "tuesday/second.mcp");
  for (const auto& [file, content] : before) EXPECT_TRUE(ContentOf(file) == content) << file;
}

// Such as at a desk, where the user presses Cancel in the camera selection.
TEST_F(SavedProject, OffersTheSameCamerasAfterItWasSavedWithoutAny) {
  // A camera without a calibration must be offered too, which is why four are expected below.
  DocFindCamera(4, true)->Reset();  // which the wand has never reached
  SaveAs(folder_ / "monday/show.mcp");
  Open(project_);
  const std::vector<int32_t> offered = std::exchange(offered_, {});
  EXPECT_EQ(offered.size(), 4U);
  const ProjectFile::Paths file = Stored().calibrations;
  // A save without any change must keep the same calibration file in the project.
  Save();
  EXPECT_EQ(Stored().calibrations, file);
  for (const char* const next : {"monday/show.mcp", "tuesday/show.mcp"}) {
    SaveAs(folder_ / next);
    Open(project_);
    EXPECT_EQ(std::exchange(offered_, {}), offered) << next;
  }
}

// The ground plane changes the cameras' positions, and they are deselected before the save. The
// height is read before that, so the comparison shows whether the calibration was written all the
// same.
TEST_F(SavedProject, HasTheNewestCalibrationAlsoWhenItsCamerasWereDeselectedSince) {
  Save();
  for (int serial = 1; serial <= kCameras; ++serial) {
    DocFindCamera(serial, true)->ApplyGroundPlane(CMatrix4(), 1, 0.5F);
  }
  const float height = DocFindCamera(1, true)->position.y;
  StartStopAllCameras(false);
  ::UseCameras({});
  Save();
  Open(project_);
  EXPECT_FLOAT_EQ(DocFindCamera(1, false)->position.y, height);
}

// No project file has ever lain beside these takes when their folder is renamed, so their loaded
// paths are all there is to go by. They have to be found beside the new project file.
TEST_F(SavedProject, HasTheTakesWhoseFolderGotAnotherNameBeforeItWasFirstSavedThere) {
  fs::create_directories(folder_ / "card");
  for (const char* const title : {"walk", "run"}) {
    const std::string file = folder_ / "card/" + title + ".pt2";
    document_->LoadFile(Write2DTakeFile(file, title, 5), DocGet2DTakeCount());
  }
  fs::rename(folder_ / "card", folder_ / "monday");
  SaveAs(folder_ / "monday/show.mcp");
  Open(project_);
  EXPECT_EQ(DocGet2DTakeCount(), 2);
}

// The backup is as large, differs in the middle only, and was copied once more after the edit.
TEST_F(SavedProject, HasTheNewestOfLargeTrajectoriesWhicheverBackupTakesTheirPlace) {
  constexpr int kMiddle = 25000;
  answer_ = Answer::kYes;
  // For "monday" the project is saved into the backup's folder; for "here" the backup is renamed
  // to the name of the deleted folder.
  for (const std::string target : {"monday", "here"}) {
    SCOPED_TRACE(target);
    document_->OnNewDocument();
    fs::create_directories(folder_ / "here");
    for (const char* const title : {"walk", "run"}) {
      const std::string file = Here(std::string(title) + ".pt3");
      document_->LoadFile(Write3DTakeFile(file, title, 2 * kMiddle), DocGet3DTakeCount(true));
    }
    SaveAs(Here("show.mcp"));
    fs::copy(folder_ / "here", folder_ / "monday", fs::copy_options::recursive);
    C3DTrackStreamArray& takes = *document_->Get3DTakes();
    takes.GetTrackStream(0)->ReplaceAt(kMiddle, C3DTrack(250, CVector3{7, 2, 3}));
    takes.GetTrackStream(0)->SetModified(true);
    Save();
    // The backup becomes one second newer than the edited file, so choosing by time alone would
    // pick the outdated frames.
    const auto time = fs::last_write_time(Here("run.pt3")) + std::chrono::seconds(1);
    fs::last_write_time(folder_ / "monday/run.pt3", time);
    fs::remove_all(folder_ / "here");
    if (target == "here") fs::rename(folder_ / "monday", folder_ / target);
    SaveAs(folder_ / target + "/show.mcp");
    Open(project_);
    std::map<std::string, float> places;
    for (int take = 0; take < takes.GetTakeCount(); ++take) {
      takes.SelectTake(take);
      places[takes.GetTakeName(take)] = takes.GetTrackStream(0)->GetTrack(kMiddle)->position.x;
    }
    // The edited frame has 7 and the untouched take has 1. The map sorts by title, so "run" comes
    // first.
    EXPECT_THAT(places, ElementsAre(Pair("run", 7), Pair("walk", 1)));
    EXPECT_THAT(shown_, IsEmpty());
    // A plain recursive copy fails on files that exist, so the next round needs this folder gone.
    fs::remove_all(folder_ / "monday");
  }
}

// The frames of "walk" were only in its file, and another take's file now has that path. Whatever
// the user does next, saving must report the loss once and not repeat it, unless a new title is
// still waiting to be written.
TEST_F(SavedProject, SaysThatFramesAreGoneWhereTheirFileIsAnotherTakesNow) {
  fs::create_directory_symlink(folder_ / "card", folder_ / "link");
  for (const std::string next : {"Save", "Retitle and save", "Play", "Open", "Open by a link"}) {
    SCOPED_TRACE(next);
    document_->OnNewDocument();
    // The number of messages is checked below, so those of the round before must go.
    shown_.clear();
    for (const char* const folder : {"card", "other"}) fs::create_directories(folder_ / folder);
    for (const char* const title : {"walk", "run"}) {
      const std::string file = folder_ / "card/" + title + ".pt2";
      document_->LoadFile(Write2DTakeFile(file, title, 5), DocGet2DTakeCount());
    }
    Save();
    Write2DTakeFile(folder_ / "other/walk.pt2", "jump", 9);
    fs::remove_all(folder_ / "card");
    // The path "card/walk.pt2" is valid again from here on, but leads to the frames of "jump".
    fs::rename(folder_ / "other", folder_ / "card");
    if (next == "Retitle and save") DocSet2DTakeTitle(0, "stroll", true);
    if (next == "Play") document_->Get2DTakes()->LoadTake(0);
    if (next == "Open") document_->LoadFile(folder_ / "card/walk.pt2", 2);
    if (next == "Open by a link") document_->LoadFile(folder_ / "link/walk.pt2", 2);
    Save();
    EXPECT_THAT(shown_, ElementsAre(HasSubstr("/walk.pt2\" holds something else now.")));
    Save();
    EXPECT_EQ(shown_.size(), next == "Retitle and save" ? 2 : 1) << "the title can't be saved";
    Open(project_);
    EXPECT_EQ(document_->Get2DTakes()->GetTakeName(0), "jump") << "under its own title";
  }
}

// Such as on a memory stick that was pulled out too early.
TEST_F(SavedProject, HasWhatIsShownAlsoAfterItsDamagedFileWasTriedToOpen) {
  answer_ = Answer::kYes;  // Both are kept.
  for (const std::string kind : {".rgb", ".pt2", ".pt3", ".grs"}) {
    SCOPED_TRACE(kind);
    const std::string file = SaveWithOneItem(kind);
    WriteContent(file, "damaged");
    EXPECT_THROW(document_->LoadFile(file, 1), ArchiveError);
    Save();
    Open(project_);
    EXPECT_EQ(CountItems(), 1);
  }
}

// After Cancel the other program's content stays in the file and the document stays modified.
// Opening again then shows that one item, without any message.
TEST_F(SavedProject, KeepsWhatAnotherProgramHasSavedAndStaysOpenWhenTheUserCancels) {
  for (const std::string kind : {".rgb", ".pt2", ".pt3", ".grs"}) {
    SCOPED_TRACE(kind);
    const std::string theirs = ContentOf(SaveWithOneItem(kind, "theirs"));
    const std::string file = SaveWithOneItem(kind);
    WriteContent(file, theirs);
    Save();
    EXPECT_THAT(std::exchange(question_, ""), HasSubstr("Cancel: don't save now."));
    EXPECT_TRUE(ContentOf(file) == theirs);
    EXPECT_TRUE(document_->IsModified()) << "or it would be lost without a question";
    Open(project_);
    EXPECT_EQ(CountItems(), 1);
    EXPECT_THAT(shown_, IsEmpty());
  }
}

// Whoever opens a file twice has it in the list twice, perhaps by two paths.
TEST_F(SavedProject, AsksForWhatIsShownUntilItIsSavedAlsoWhenItsFileIsListedTwice) {
  fs::create_directory_symlink(folder_ / "here", folder_ / "link");
  for (const std::string folder : {"here/", "link/"}) {
    for (const std::string kind : {".pt2", ".pt3", ".grs"}) {
      SCOPED_TRACE(folder + kind);
      // The round before with the other folder leaves this file behind, and the check for it below
      // would then prove nothing.
      fs::remove(Here("ours(1)" + kind));
      const std::string theirs = ContentOf(SaveWithOneItem(kind, "theirs"));
      const std::string file = SaveWithOneItem(kind);
      document_->LoadFile(folder_ / (folder + "ours" + kind), 1);
      // All three titles are set whatever the kind is; only the call for the kind of this round
      // finds a take.
      DocSet2DTakeTitle(1, "edited", true);
      DocSet3DTakeTitle(1, "edited");
      DocSetGrayscaleTakeTitle(1, "edited");
      WriteContent(file, theirs);
      // Cancel must not settle the matter, so the second save asks again. Yes then puts our take
      // into "ours(1)" and leaves the other's file alone, after which a third save has nothing to
      // ask.
      for (const Answer answer : {Answer::kCancel, Answer::kYes}) {
        answer_ = answer;
        Save();
        EXPECT_THAT(std::exchange(question_, ""), HasSubstr("Another program has changed"));
      }
      EXPECT_TRUE(ContentOf(file) == theirs);
      EXPECT_TRUE(fs::exists(Here("ours(1)" + kind)));
      Save();
      EXPECT_EQ(question_, "");
    }
  }
}

TEST_F(SavedProject, AsksNothingOfAFileOfWhichItShowsWhatAnotherProgramHasLeft) {
  for (const std::string kind : {".pt2", ".pt3", ".grs"}) {
    SCOPED_TRACE(kind);
    const std::string file = SaveWithOneItem(kind);
    document_->OnNewDocument();
    // One byte less makes the file incomplete. Whether loading throws doesn't matter here, as long
    // as the item is there.
    fs::resize_file(file, fs::file_size(file) - 1);
    try {
      document_->LoadFile(file);
    } catch (const ArchiveError&) {
    }
    EXPECT_EQ(CountItems(), 1);
    Save();
    EXPECT_EQ(std::exchange(question_, ""), "");
  }
}

TEST_F(SavedProject, IsReadOnceWhenItIsOpened) {
  const auto count_bytes_read = [] {
    // The first line of this file is "rchar:" with the bytes that this thread has read through
    // system calls, also those from the cache. Reading on another thread would not be counted.
    std::ifstream usage("/proc/thread-self/io");
    std::string name;
    int64_t bytes = 0;
    usage >> name >> bytes;
    return bytes;
  };
  const std::string file = Write3DTakeFile(Here("run.pt3"), "run", 100000);
  document_->LoadFile(file);
  Save();
  const int64_t before = count_bytes_read();
  Open(project_);
  const int64_t size = static_cast<int64_t>(fs::file_size(file));
  // One reading takes at least the size of the take's file, and a second would bring it to twice
  // that. Half a size is left for the project file and other small reads.
  EXPECT_THAT(count_bytes_read() - before, AllOf(Ge(size), Lt(size * 3 / 2)));
}

// The first save sees "monday" in the film and has nothing to tell. After the file was replaced,
// the next save has to say so, since the project holds only the path of the film.
TEST_F(SavedProject, SaysThatAFilmIsAnotherOneNow) {
  const std::string film = Here("film.avi");
  WriteContent(film, "monday");
  DocAddSceneAVFile(film);
  Save();
  EXPECT_THAT(shown_, IsEmpty());
  fs::remove(film);
  WriteContent(film, "tuesday");
  Save();
  EXPECT_THAT(shown_, ElementsAre(HasSubstr("film.avi\" holds something else now.")));
}

// It was moved there by hand.
TEST_F(SavedProject, LeavesTheOnlyFramesOfATakeInTheFileOfAnother) {
  answer_ = Answer::kYes;
  for (const std::string kind : {".pt2", ".pt3"}) {
    SCOPED_TRACE(kind);
    document_->OnNewDocument();
    fs::create_directories(folder_ / "card");
    const std::string anna = folder_ / "card/walk" + kind, bert = Here("walk") + kind;
    const auto write = kind == ".pt2" ? Write2DTakeFile : Write3DTakeFile;
    document_->LoadFile(write(anna, "Anna", 5), 0);
    document_->LoadFile(write(bert, "Bert", 9), 1);
    DocSet2DTakeTitle(1, "Bert Miller", true);
    DocSet3DTakeTitle(1, "Bert Miller");
    const std::string frames = ContentOf(anna);
    // An hour older, so that the time of the file doesn't give away that it was replaced.
    fs::last_write_time(anna, fs::last_write_time(anna) - std::chrono::hours(1));
    fs::rename(anna, bert);
    Save();
    EXPECT_TRUE(ContentOf(bert) == frames);
    EXPECT_TRUE(fs::exists(Here("walk(1)") + kind)) << "Bert's";
  }
}

}  // namespace
