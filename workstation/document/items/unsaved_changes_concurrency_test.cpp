#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/items/unsaved_changes.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

// The user is logged out while the project's new file is being noted.
class Logout : public DocumentTest {
 protected:
  void WaitForDisk(const std::string& what, const std::function<void()>& work,
                   const std::function<double()>& /*get_share*/) override {
    if (what != "The project's new file is being noted.") return work();
    std::jthread disk;
    if (is_disk_in_time_) disk = std::jthread(work);
    SetHost(nullptr);  // the windows have gone
    KeepUnsavedChanges(*document_);
    SetHost(this);
  }
  // What the project gets back.
  std::vector<std::string> TakeNotes() {
    ProjectNotes left;
    std::vector<std::string> paths;
    for (const auto& file : left.TakeUp(document_->GetPathName())) paths.push_back(file.path);
    left.Discard();
    return paths;
  }

  bool is_disk_in_time_ = true;
};

TEST_F(Logout, ForgetsNoneOfTheProjectsFiles) {
  constexpr int kModels = 4;
  std::vector<std::string> paths;
  for (int i = 0; i < kModels; ++i) {
    paths.push_back(folder_ / Format("actor%d.skl", i));
    WriteModelFile(paths.back(), {"", "", SampleSkeleton()});
    document_->LoadFile(paths.back(), i);
  }
  document_->SetModifiedFlag(true);
  for (int round = 0; round < 20; ++round) {
    document_->project_notes = std::make_shared<ProjectNotes>();
    document_->NoteNewFile(folder_ / "take.pt2");
    const std::vector<std::string> noted = TakeNotes();
    ASSERT_THAT(noted, testing::IsSupersetOf(paths)) << round;
    ASSERT_THAT(noted, testing::Contains(folder_ / "take.pt2")) << round;
  }
}

TEST_F(Logout, KeepsATakeInItsProjectThatTheDiskIsTooSlowToNote) {
  document_->project_notes = std::make_shared<ProjectNotes>();
  is_disk_in_time_ = false;
  AddDevice(1);
  StartStopAllCameras(true);
  SetRecordingState(true);
  for (int i = 0; i < 5; ++i) Deliver([](size_t) { return Points{{100, 50}}; });
  document_->SetModifiedFlag(false);
  SetRecordingState(false);
  EXPECT_THAT(TakeNotes(), testing::Contains(TakeFilePath(DocGet2DTakeFilePath(-1))));
}

}  // namespace
