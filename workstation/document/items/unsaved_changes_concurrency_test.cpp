/*
 * Tests that a project loses no file when the program is told to end while work for the disk is
 * under way. The fixture stands in for the host: at a chosen moment it runs that work on a second
 * thread, or not at all, while KeepUnsavedChanges runs on the test's thread. The tests then read
 * the notes or the folder to see what was kept.
 */
#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/items/unsaved_changes.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

// The user is logged out while the disk works.
class Logout : public DocumentTest {
 protected:
  void DoOnDisk(std::function<void()> work, std::function<void()> then) override {
    // Keeping resets the project notes, so later work takes the plain way until a test makes new
    // ones.
    const bool is_moment = document_->project_notes && (!is_moment_ || is_moment_());
    if (!is_moment) return DocumentTest::DoOnDisk(work, then);
    {
      // Joined at the end of the block, so the work is done before then() runs.
      std::jthread disk;
      if (is_disk_in_time_) disk = std::jthread(work);
      SetHost(nullptr);  // the windows have gone
      KeepUnsavedChanges(*document_);
      SetHost(this);
    }
    then();
  }
  // What the project gets back.
  std::vector<std::string> TakeNotes() {
    // Reads from the disk what a next start would find, then discards it so that the next round
    // begins without notes.
    ProjectNotes left;
    std::vector<std::string> paths;
    for (const auto& file : left.TakeUp(document_->GetPathName())) paths.push_back(file.path);
    left.Discard();
    return paths;
  }

  // When false the work is dropped, as if the system had gone down before the disk got to it.
  bool is_disk_in_time_ = true;
  std::function<bool()> is_moment_;  // of the logout; at once without one
};

TEST_F(Logout, ForgetsNoneOfTheProjectsFiles) {
  constexpr int kModels = 4;
  std::vector<std::string> paths;
  for (int i = 0; i < kModels; ++i) {
    paths.push_back(folder_ / Format("actor%d.skl", i));
    WriteModelFile(paths.back(), {"", "", SampleSkeleton()});
    document_->LoadFile(paths.back(), i);
  }
  // Unchanged models are noted only in a modified project.
  document_->SetModifiedFlag(true);
  // Many rounds, because the two threads meet in another order each time.
  for (int round = 0; round < 20; ++round) {
    document_->project_notes = std::make_shared<ProjectNotes>();
    document_->NoteNewFile(folder_ / "take.pt2");
    const std::vector<std::string> noted = TakeNotes();
    ASSERT_THAT(noted, testing::IsSupersetOf(paths)) << round;
    ASSERT_THAT(noted, testing::Contains(folder_ / "take.pt2")) << round;
  }
}

TEST_F(Logout, KeepsATakeInItsProjectThatTheDiskIsTooSlowToNote) {
  is_disk_in_time_ = false;
  is_moment_ = [this] { return document_->IsModified(); };
  AddDevice(1);
  StartStopAllCameras(true);
  SetRecordingState(true);
  for (int i = 0; i < 5; ++i) Deliver([](size_t) { return Points{{100, 50}}; });
  // Cleared so that the logout waits for the end of the recording, which modifies the document
  // again.
  document_->SetModifiedFlag(false);
  document_->project_notes = std::make_shared<ProjectNotes>();
  SetRecordingState(false);
  EXPECT_THAT(TakeNotes(), testing::Contains(TakeFilePath(DocGet2DTakeFilePath(-1))));
}

// It would have two names, and its film another one.
TEST_F(Logout, LeavesATakeAloneThatIsBeingSaved) {
  // The take is recorded but not yet in its own file, and its saving has just been handed to the
  // disk.
  is_moment_ = [this] { return document_->Get2DTakes()->HasUnsavedRecording(-1); };
  AddDevice(1);
  StartStopAllCameras(true);
  SetRecordingState(true);
  for (int i = 0; i < 5; ++i) Deliver([](size_t) { return Points{{100, 50}}; });
  document_->project_notes = std::make_shared<ProjectNotes>();
  SetRecordingState(false);
  std::vector<std::string> takes;
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder_.path())) {
    if (file.path().extension() == ".pt2") takes.push_back(file.path().filename());
  }
  // Exactly one file: a rescued copy beside the saved take would fail here.
  EXPECT_THAT(takes, testing::ElementsAre(testing::EndsWith("_Take_t01.pt2")));
}

}  // namespace
