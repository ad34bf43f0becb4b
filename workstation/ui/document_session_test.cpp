/*
 * Runs DocumentSession on a real document, with files in a test folder and a scripted user.
 * Answers and chosen files are set beforehand, and the prompt records what was asked and told.
 * Tests with the fixture begin with an untitled project that has changes, so New and Open have
 * something to ask about. The recent files live in the settings, so their tests need no session.
 */
#include "workstation/ui/document_session.h"

#include <gmock/gmock.h>

#include "workstation/base/testing/test_folder.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/testing/take_files_for_tests.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"
#include "workstation/ui/testing/scripted_prompt.h"

namespace {

class DocumentSessionTest : public testing::Test {
 protected:
  DocumentSessionTest() {
    document_.OnNewDocument();
    document_.project_title = "Studio";
    // Has to follow OnNewDocument, which leaves the document unmodified.
    document_.SetModifiedFlag(true);
  }

  TestFolder folder_;
  ScriptedPrompt user_;
  CMoCapDoc document_;
  DocumentSession session_{document_};
};

TEST_F(DocumentSessionTest, KeepsChangesUnlessTheyAreSavedOrGivenUp) {
  // One answer for each New below: the first cancels the question, the second agrees to save but
  // finds no file chosen, and the third gets as far as writing into a folder that doesn't exist.
  user_.answers = {Answer::kCancel, Answer::kYes, Answer::kYes};
  EXPECT_FALSE(session_.New());
  EXPECT_FALSE(session_.New());  // the file dialog is cancelled
  user_.files = {folder_ / "no/such/folder.mcp"};
  // Changes the title in the dialog, so that the failed save has something to put back; "Studio"
  // must return.
  user_.edit_file_options = [](FileOptions& options) { options.title = "Folder"; };
  EXPECT_FALSE(session_.New());
  EXPECT_EQ(user_.told.size(), 1u);
  EXPECT_EQ(session_.GetTitle(), "Untitled*");
  EXPECT_EQ(document_.project_title, "Studio");
  EXPECT_EQ(user_.file_requests.front().options.title, "Studio");

  user_.answers = {Answer::kNo};
  EXPECT_TRUE(session_.New());
  EXPECT_EQ(session_.GetTitle(), "Untitled");
  EXPECT_THAT(user_.asked, testing::Each("Save changes to Untitled?"));
}

TEST_F(DocumentSessionTest, SavesUnderTheChosenNameAndOpensThatAgain) {
  user_.files = {folder_ / "dance.mcp"};
  user_.edit_file_options = [](FileOptions& options) { options.comments = "Second day"; };
  ASSERT_TRUE(session_.Save());
  EXPECT_EQ(session_.GetTitle(), "dance.mcp");
  // Nothing is asked here, as the save has cleared the changes; the last check relies on that.
  ASSERT_TRUE(session_.New());
  ASSERT_TRUE(session_.Open(folder_ / "dance.mcp"));
  EXPECT_EQ(session_.GetTitle(), "dance.mcp");
  EXPECT_EQ(document_.project_title, "Studio");
  EXPECT_EQ(document_.project_comments, "Second day");
  EXPECT_THAT(user_.asked, testing::IsEmpty());
}

// Somebody has tidied up the folder meanwhile.
TEST_F(DocumentSessionTest, AsksBeforeItDropsWhatOnlyMemoryStillHas) {
  const std::string project = folder_ / "dance.mcp";
  for (const std::string kind : {".rgb", ".pt2", ".grs"}) {
    SCOPED_TRACE(kind);
    // Each round begins with an empty document, so that the file of just one kind can be named as
    // lost.
    document_.OnNewDocument();
    const std::string file = folder_ / "own" + kind;
    if (kind == ".rgb") WriteModelFile(file, {"own", "", SampleRigidBody("own")});
    if (kind == ".pt2") Write2DTakeFile(file, "own", 5);
    if (kind == ".grs") RunScript("grayscale_take_format_for_tests.py", "make 1 " + file);
    // Goes past the session to the document itself, so that the project and its file are on disk
    // before any question can arise.
    document_.LoadFile(file);
    document_.SaveFile(project);
    document_.SetPathName(project);
    ASSERT_TRUE(session_.Open(project));
    ASSERT_THAT(user_.asked, testing::IsEmpty());

    std::filesystem::remove(file);
    // No answer is left in the script, which counts as cancelling.
    EXPECT_FALSE(session_.New()) << "the user cancels";
    user_.answers = {Answer::kYes};
    EXPECT_TRUE(session_.New());
    // The removed file must be back, written anew from memory by the save.
    EXPECT_TRUE(std::filesystem::exists(file));
    // Expects the same question twice, once for the cancelled New and once for the saved one. The
    // exchange also empties the record for the next round.
    EXPECT_EQ(
        std::exchange(user_.asked, {}),
        std::vector<std::string>(2,
                                 "Save changes to dance.mcp?\n\nThese files have gone, or hold "
                                 "something else now: own" +
                                     kind + ". Without saving, what is open here is lost."));
  }
}

TEST_F(DocumentSessionTest, AsksForAnotherPlaceWhenTheProjectsFolderWasRenamed) {
  std::filesystem::create_directory(folder_ / "here");
  document_.LoadFile(Write3DTakeFile(folder_ / "here/jump.pt3", "jump", 5));
  user_.files = {folder_ / "here/dance.mcp"};
  ASSERT_TRUE(session_.Save());
  // A lost folder must lead to the file dialog whether or not the takes were edited.
  for (const bool is_edited : {false, true}) {
    SCOPED_TRACE(is_edited);
    document_.Get3DTakes()->SetModified(is_edited);
    // The take file moves along with its folder, so the path that the document knows leads
    // nowhere.
    std::filesystem::rename(folder_ / "here", folder_ / "there");
    user_.answers = {Answer::kYes};
    user_.files = {folder_ / "there/dance.mcp"};
    EXPECT_TRUE(session_.New());
    EXPECT_THAT(user_.told, testing::IsEmpty());
    // After the folder is back under its first name, the project that was saved in "there" must
    // find its take in "here", beside itself.
    std::filesystem::rename(folder_ / "there", folder_ / "here");
    ASSERT_TRUE(session_.Open(folder_ / "here/dance.mcp"));
    EXPECT_EQ(document_.Get3DTakes()->GetTakeFilePath(0), folder_ / "here/jump.pt3");
  }
}

TEST_F(DocumentSessionTest, AFileThatIsNotThereLeavesTheProjectAndTheRecentFiles) {
  document_.SetPathName(folder_ / "present.mcp");
  // Put on the list first, so that the failed Open has an entry to remove.
  DocumentSession::AddRecentFile(folder_ / "gone.cal");
  user_.answers = {Answer::kNo};
  EXPECT_FALSE(session_.Open(folder_ / "gone.cal"));
  // The user gave the changes up, but as nothing was opened the project stays, still marked as
  // changed.
  EXPECT_EQ(session_.GetTitle(), "present.mcp*");
  EXPECT_THAT(DocumentSession::GetRecentFiles(),
              testing::Not(testing::Contains(folder_ / "gone.cal")));
}

TEST_F(DocumentSessionTest, WhatADamagedFileHasEmptiedIsNotSavedOverTheFormerProject) {
  document_.SetPathName(folder_ / "present.mcp");
  WriteContent(folder_ / "damaged.cal", "nothing of the kind");
  user_.answers = {Answer::kNo};
  EXPECT_FALSE(session_.Open(folder_ / "damaged.cal"));
  // Reading has already emptied the document. If it kept the path, the next Save would write that
  // emptiness over present.mcp; without one, Save asks for a name.
  EXPECT_EQ(document_.GetPathName(), "");
  EXPECT_FALSE(document_.IsModified());
}

TEST(RecentFiles, AreTheLastFourWithoutRepeats) {
  // After "/e" the list is e, d, c, b, with "/a" pushed out. Adding "/c" again only moves it to
  // the front. The four places are filled here, so entries from before don't matter.
  for (const char* path : {"/a", "/b", "/c", "/d", "/e", "/c"})
    DocumentSession::AddRecentFile(path);
  EXPECT_THAT(DocumentSession::GetRecentFiles(), testing::ElementsAre("/c", "/e", "/d", "/b"));
}

TEST(RecentFiles, KeepAProjectOfTheSameNameWhoseDriveIsAway) {
  const TestFolder folder;
  std::filesystem::create_directory(folder / "mount point");  // which stays, or goes with the drive
  const std::string copy = folder / "copy/show.mcp";
  // Neither file exists: one lacks its folder below an existing mount point, the other has no
  // mount point at all. Adding a further file must drop neither.
  const std::string drives[] = {folder / "mount point/show/show.mcp", folder / "usb/show/show.mcp"};
  for (const std::string& path : {drives[0], drives[1], copy}) DocumentSession::AddRecentFile(path);
  // The fourth place may still hold an entry from before, so other paths are allowed.
  EXPECT_THAT(DocumentSession::GetRecentFiles(),
              testing::IsSupersetOf({copy, drives[0], drives[1]}));
}

}  // namespace
