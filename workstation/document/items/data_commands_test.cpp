/*
 * Runs the data commands against real files in a test folder. The fixture is both the document
 * test and the DataCommands subclass, so dialogs and questions end in its fields: a test lays out
 * files and answers beforehand and reads afterwards what was asked, told or shown. Takes get frame
 * counts that differ by take, which lets a test see from the count which one lies in memory. Tests
 * that must hold for recordings and trajectories alike are written once and run for each kind.
 */
#include "workstation/document/items/data_commands.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/items/unsaved_changes.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/document/testing/take_files_for_tests.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/testing/model_samples_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using enum DataKind;

// The commands before a user who confirms everything and chooses the files that are laid out.
template <typename Base>
class WithDataCommands : public Base, public DataCommands {
 protected:
  bool Confirm(const std::string& question) override {
    asked_.push_back(question);
    // Answers just the confirmations; questions with yes, no and cancel follow `answer_`.
    return confirms_;
  }
  Answer AskYesNoCancel(const std::string& question) override {
    asked_.push_back(question);
    return answer_;
  }
  std::vector<std::string> ChooseFilesToOpen(DataKind) override {
    // The list is used up, so another opening without new files behaves like a cancelled dialog.
    return std::exchange(to_open_, {});
  }
  bool ChooseFileToSave(DataKind& kind, ItemTexts& texts) override {
    // An empty name plays the user who cancels. A name serves for one dialog, so an unexpected
    // second one is cancelled, too.
    if (save_as_.empty()) return false;
    // The filter matters for kAny alone, as in the real dialog.
    if (kind == kAny) kind = filter_;
    texts.path = this->folder_ / std::exchange(save_as_, {});
    if (!new_title_.empty()) texts.title = std::exchange(new_title_, {});
    return true;
  }
  std::optional<std::string> ChooseItem(const std::string&, const std::vector<std::string>& items,
                                        const std::string& proposed) override {
    offered_items_ = items;
    proposed_item_ = proposed;
    // A negative number cancels; otherwise it is a position among the offered items, and it stays
    // set for later questions.
    if (wanted_item_ < 0) return {};
    return items.at(wanted_item_);
  }
  // Notes the ids and adds no camera, which is what a user does who closes the dialog without
  // choosing.
  void SelectCameras(const std::vector<int32_t>* ids) override { offered_cameras_ = *ids; }
  void TellDone(const std::string& text) override { told_.push_back(text); }
  void StopPlayback() override { ++playback_stops_; }
  void RefreshTimeline() override { ++timeline_refreshes_; }

  // Takes called "a", "b" and so on, of 10, 20 and so on frames.
  void OpenTakes(DataKind kind, int count) {
    for (int i = 0; i < count; ++i) {
      const std::string title(1, static_cast<char>('a' + i));
      // The slash binds before the plus, so the extension is appended to the finished path. A
      // second call for the same kind writes "a", "b" and so on anew.
      to_open_.push_back(
          kind == k2DTake ? Write2DTakeFile(this->folder_ / title + ".pt2", title, 10 * (i + 1))
                          : Write3DTakeFile(this->folder_ / title + ".pt3", title, 10 * (i + 1)));
    }
    OpenData(kind);
  }
  static std::vector<std::string> Titles(DataKind kind) {
    std::vector<std::string> titles;
    for (const int i : ListDataItems(kind)) titles.push_back(GetItemTexts({kind, i}).title);
    return titles;
  }
  int FramesInMemory(DataKind kind) {
    // The frames of the current take: 20 means that "b" is loaded, 30 that "c" is.
    return kind == k2DTake ? this->document_->Get2DTakes()->GetTakeStream().GetCount()
                           : DocGet3DFrameCount(-1);
  }

  std::vector<std::string> to_open_;
  std::string save_as_;
  std::string new_title_;
  DataKind filter_ = kCalibration;
  int wanted_item_ = -1;
  std::vector<std::string> offered_items_;
  std::string proposed_item_;
  bool confirms_ = true;
  // Cancel is the default, so a question that a test didn't expect stops the command and shows up
  // in `asked_`.
  Answer answer_ = Answer::kCancel;
  std::vector<std::string> asked_;
  std::vector<std::string> told_;
  std::vector<int32_t> offered_cameras_;
  int playback_stops_ = 0;
  int timeline_refreshes_ = 0;
};

using DataCommandsTest = WithDataCommands<DocumentTest>;
using StudioDataCommands = WithDataCommands<StudioTest>;

class TakesOfEitherKind : public DataCommandsTest, public testing::WithParamInterface<DataKind> {
 protected:
  // Set before `extension_`, which is derived from it; members are initialised in the order of
  // their declaration.
  const DataKind kind_ = GetParam();
  const std::string extension_ = kind_ == k2DTake ? ".pt2" : ".pt3";
};
// The lambda names the runs "2D" and "3D" in the test's output.
INSTANTIATE_TEST_SUITE_P(, TakesOfEitherKind, testing::Values(k2DTake, k3DTake),
                         [](const auto& kind) { return kind.param == k2DTake ? "2D" : "3D"; });

TEST_P(TakesOfEitherKind, TheFirstOfSeveralIsCurrentAndItsNeighbourAfterClosing) {
  OpenTakes(kind_, 6);
  EXPECT_EQ(CurrentDataItem(kind_), 0);
  EXPECT_EQ(FramesInMemory(kind_), 10);
  // Six files are opened, yet playback stops once.
  EXPECT_EQ(playback_stops_, 1);
  EXPECT_TRUE(document_->IsModified());

  SetCurrentTake(kind_, 5);
  EXPECT_EQ(FramesInMemory(kind_), 60);
  confirms_ = false;
  // The indexes are out of order on purpose, since the removal relies on descending ones.
  EXPECT_FALSE(CloseSelectedData(kind_, {5, 1, 3}));
  EXPECT_FALSE(CloseData(kind_, 0));
  confirms_ = true;
  timeline_refreshes_ = 0;
  EXPECT_TRUE(CloseSelectedData(kind_, {5, 1, 3}));
  EXPECT_THAT(Titles(kind_), ElementsAre("a", "c", "e"));
  // Take 5 was played and goes, so the nearest remaining one before it, 4, is chosen. With 1 and 3
  // gone as well it moves to index 2, and its 50 frames show that it is "e".
  EXPECT_EQ(CurrentDataItem(kind_), 2);
  EXPECT_EQ(FramesInMemory(kind_), 50);
  EXPECT_GT(timeline_refreshes_, 0);
  // Entry 0 is the question about the selection and entry 1 the one about the single take; both
  // were declined.
  EXPECT_EQ(asked_[1], kind_ == k2DTake ? "Close Take \"a\"?" : "Close Trajectory \"a\"?");
  EXPECT_THAT(shown_, IsEmpty());

  // An empty title must not leave empty quotation marks in the question.
  RetitleItem({kind_, 0}, "", "");
  confirms_ = false;
  CloseData(kind_, 0);
  EXPECT_THAT(asked_.back(), testing::EndsWith(" \"untitled\"?"));
}

TEST_P(TakesOfEitherKind, ATakeThatWasSavedUnderANewNameIsBackAfterAKill) {
  document_->project_notes = std::make_shared<ProjectNotes>();
  OpenTakes(kind_, 1);
  document_->project_notes->Discard();  // as when the project is saved
  save_as_ = "b" + extension_;
  ASSERT_TRUE(SaveData(kind_, 0, true));
  // Lets go of the notes without discarding them, as a killed program would; the fresh
  // ProjectNotes in the next line then plays the next start.
  document_->project_notes.reset();
  const auto noted = ProjectNotes().TakeUp(document_->GetPathName());
  ASSERT_EQ(noted.size(), 1U);
  EXPECT_EQ(noted[0].path, folder_ / "b" + extension_);
  EXPECT_EQ(noted[0].replaced, folder_ / "a" + extension_) << "or the project has it twice";
}

TEST_P(TakesOfEitherKind, WhatAnotherProgramHasSavedIsKeptAndTheNewFileNamed) {
  OpenTakes(kind_, 1);
  const std::string file = folder_ / "a" + extension_;
  // The file changes behind the document's back, so saving to the take's own path must ask
  // although the path is the same.
  WriteContent(file, "theirs");
  answer_ = Answer::kCancel;
  EXPECT_FALSE(SaveData(kind_, 0, false));
  EXPECT_THAT(told_, IsEmpty());
  answer_ = Answer::kYes;
  EXPECT_TRUE(SaveData(kind_, 0, false));
  // Yes doesn't replace the foreign file but writes beside it, and the user is told the name that
  // was really used.
  EXPECT_THAT(told_, ElementsAre("Saved a(1)" + extension_));
  EXPECT_TRUE(std::filesystem::exists(folder_ / "a(1)" + extension_));
  EXPECT_EQ(ContentOf(file), "theirs");
}

TEST_P(TakesOfEitherKind, TheOtherKindIsPlayedWhenTheLastOneIsClosed) {
  const DataKind other = kind_ == k2DTake ? k3DTake : k2DTake;
  // The other kind is opened first, so `kind_` is the one that is played when it is closed.
  OpenTakes(other, 1);
  OpenTakes(kind_, 2);
  ASSERT_TRUE(CloseAllData(kind_));
  EXPECT_EQ(DocIs2DDataActive(), other == k2DTake);
  EXPECT_EQ(DocIs3DDataActive(), other == k3DTake);
  EXPECT_EQ(FramesInMemory(other), 10);
  asked_.clear();
  // With nothing left to close, the command returns false before it asks anything.
  EXPECT_FALSE(CloseAllData(kind_));
  EXPECT_THAT(asked_, IsEmpty());
}

TEST_P(TakesOfEitherKind, ANewTitleOfATakeThatIsNotCurrentReachesItsFile) {
  // The ways in which a title can reach the disk. Take 1 is never the current one when it is
  // retitled, so its frames aren't in memory at that moment.
  const std::function<void()> kWays[] = {
      [&] { SaveData(kind_, 1, false); },
      [&] { SaveAllData(kind_); },
      [&] { document_->SaveFile(folder_ / "project.mcp"); },
      [&] {
        answer_ = Answer::kCancel;
        // Cancelling must keep the take with its new title, or the second closing would have
        // nothing to save.
        EXPECT_FALSE(CloseData(kind_, 1));
        answer_ = Answer::kYes;
        EXPECT_TRUE(CloseData(kind_, 1));
        EXPECT_EQ(asked_.back(), "Save changes to " + folder_ / "b" + extension_ + "?");
      },
  };
  for (const auto& save : kWays) {
    OpenTakes(kind_, 2);
    document_->SetModifiedFlag(false);
    RetitleItem({kind_, 1}, "Sprung", "zweiter\nTag");
    EXPECT_TRUE(document_->IsModified());
    save();
    EXPECT_FALSE(HasUnsavedChanges({kind_, 1}));

    // Empties the document so that the title and frames below can come from the file alone.
    document_->DeleteContents();
    document_->LoadFile(folder_ / "b" + extension_);
    EXPECT_EQ(GetItemTexts({kind_, 0}).title, "Sprung");
    EXPECT_EQ(GetItemTexts({kind_, 0}).comments, "zweiter\nTag");
    // Take "b" has 20 frames. They must survive although only the title was changed.
    EXPECT_EQ(FramesInMemory(kind_), 20);
    document_->DeleteContents();
  }
  EXPECT_THAT(shown_, IsEmpty());
}

TEST_P(TakesOfEitherKind, WhatFailsGivesOneSentenceAndChangesNoFile) {
  OpenTakes(kind_, 3);
  const std::string first = folder_ / "a" + extension_;
  const std::string bytes = ContentOf(first);
  // Too short for a take, so reading it has to fail.
  WriteContent(folder_ / "cut" + extension_, bytes.substr(0, 20));
  // The take stays listed while its file is missing.
  std::filesystem::remove(folder_ / "b" + extension_);
  const struct {
    std::string named;
    std::function<bool()> fail;
  } kCases[] = {
      {"cut" + extension_,
       [&] {
         // The damaged file comes first, so opening ends there and "c" isn't added a second time,
         // as the titles below confirm.
         to_open_ = {folder_ / "cut" + extension_, folder_ / "c" + extension_};
         OpenData(kAny);
         return false;
       }},
      {"b" + extension_, [&] { return SetCurrentTake(kind_, 1); }},
      {"b" + extension_,
       [&] {
         // The target could be written; it is the source that can't be read, and the message has
         // to name that one.
         save_as_ = "a";
         return SaveData(kind_, 1, true);
       }},
      {"nowhere",
       [&] {
         save_as_ = "nowhere/a";
         return SaveData(kind_, 0, true);
       }},
      {"a" + extension_,
       [&] {
         // The disk is small for as long as this object exists, so the write fails midway and the
         // old file must still be whole.
         const SmallDisk full(30);
         return SaveData(kind_, 0, false);
       }},
  };
  for (const auto& each : kCases) {
    EXPECT_FALSE(each.fail());
    // Taking the messages out leaves an empty list for the next case, so each failure is held to
    // exactly one.
    EXPECT_THAT(std::exchange(shown_, {}), ElementsAre(HasSubstr(each.named)));
    EXPECT_TRUE(ContentOf(first) == bytes);
    EXPECT_THAT(Titles(kind_), ElementsAre("a", "b", "c"));
    // After the failure other takes must still load. Going back to 0 gives the next case the same
    // start.
    SetCurrentTake(kind_, 2);
    EXPECT_EQ(FramesInMemory(kind_), 30) << each.named;
    SetCurrentTake(kind_, 0);
  }
}

TEST_F(DataCommandsTest, TheNameDecidesWhatIsSavedAndElseTheFilter) {
  OpenTakes(k3DTake, 1);
  for (const auto& model : {SampleSkeleton(), SampleRigidBody("Bat"), SampleRigidBody("Ball")}) {
    DocAddSkeleton(model);
  }
  // The filter is still on calibrations, so the extension alone makes this a trajectory take.
  save_as_ = "copy.pt3";
  EXPECT_TRUE(SaveData(kAny, -1, false));
  EXPECT_TRUE(ContentOf(folder_ / "copy.pt3") == ContentOf(folder_ / "a.pt3"));

  filter_ = kRigidBody;
  // In capitals the extension isn't recognised. The filter decides instead, and ".rgb" is appended
  // to the whole name.
  save_as_ = "prop.RGB";
  new_title_ = "Club";
  // Position 1 among the two rigid bodies is "Ball". The skeleton isn't offered, and the new title
  // replaces "Ball" in the document, too.
  wanted_item_ = 1;
  EXPECT_TRUE(SaveData(kAny, -1, false));
  EXPECT_EQ(ReadModelFile(folder_ / "prop.RGB.rgb").title, "Club");
  EXPECT_THAT(Titles(kRigidBody), ElementsAre("Bat", "Club"));

  WriteContent(folder_ / "old.fct", "kept");
  save_as_ = "old.fct";
  // The file exists, but there is no such model. The refusal has to come before anything is
  // written over it.
  EXPECT_FALSE(SaveData(kAny, -1, false));
  EXPECT_THAT(shown_, ElementsAre("There is no face template to save."));
  EXPECT_EQ(ContentOf(folder_ / "old.fct"), "kept");
}

TEST_F(DataCommandsTest, OfSeveralThatAreNotShownTheUserNamesTheOneToSave) {
  for (const char* const name : {"Bat", "Ball"}) DocAddSkeleton(SampleRigidBody(name));
  DocSetSkeletonFilePath(1, folder_ / "ball.rgb");
  save_as_ = "prop.rgb";
  // Nothing was picked from the list, as `wanted_item_` is still -1.
  EXPECT_FALSE(SaveData(kAny, -1, false));  // cancelled
  EXPECT_THAT(offered_items_, ElementsAre("Bat", "Ball (ball.rgb)"));
  EXPECT_FALSE(std::filesystem::exists(folder_ / "prop.rgb"));
  WriteContent(folder_ / "ball.rgb", "older");
  save_as_ = "ball.rgb";
  EXPECT_FALSE(SaveData(kAny, -1, false));
  // The chosen file is that of the second body, which is therefore proposed even though the user
  // cancels again.
  EXPECT_EQ(proposed_item_, "Ball (ball.rgb)");

  OpenTakes(k2DTake, 2);
  offered_items_.clear();
  save_as_ = "copy.pt2";
  EXPECT_TRUE(SaveData(kAny, -1, false));
  EXPECT_THAT(offered_items_, IsEmpty()) << "the played one was meant";
  // Trajectories are played from now on, so no 2D take is shown and the user has to name one.
  OpenTakes(k3DTake, 1);
  wanted_item_ = 1;
  save_as_ = "second.pt2";
  EXPECT_TRUE(SaveData(kAny, -1, false));
  EXPECT_EQ(DocGet2DTakeFilePath(1), folder_ / "second.pt2");
}

TEST_F(DataCommandsTest, TheTrajectoriesOfTheRecordingThatIsPlayedAreSavedAndNoEditIsLostForThem) {
  // Recordings "a", "b" and "c" with trajectories for the first two, so that "c" has none of its
  // own.
  OpenTakes(k2DTake, 3);
  OpenTakes(k3DTake, 2);
  document_->Get3DTakes()->SetModified(true);
  SetCurrentTake(k2DTake, 1);
  save_as_ = "copy.pt3";
  // Recording "b" is played, so its trajectories are meant. Loading them would drop the edits of
  // "a", and the default answer cancels that.
  EXPECT_FALSE(SaveData(kAny, -1, false));
  EXPECT_THAT(asked_, ElementsAre("Save changes to " + folder_ / "a.pt3" + "?"));
  EXPECT_TRUE(document_->Get3DTakes()->IsModified());

  // With the edits given up, "b" is loaded and written, which also moves its path to the copy.
  answer_ = Answer::kNo;
  save_as_ = "copy.pt3";
  EXPECT_TRUE(SaveData(kAny, -1, false));
  EXPECT_TRUE(ContentOf(folder_ / "copy.pt3") == ContentOf(folder_ / "b.pt3"));

  // Hides the file of the current trajectories. Playing recording "a" must then not push them out
  // of memory.
  std::filesystem::rename(folder_ / "copy.pt3", folder_ / "away");
  SetCurrentTake(k2DTake, 0);
  EXPECT_EQ(DocGet3DCurrentTakeIndex(), 1) << "whose frames would be nowhere";
  std::filesystem::rename(folder_ / "away", folder_ / "copy.pt3");

  // Recording "c" has no trajectories, so those that are current are saved instead of nothing.
  SetCurrentTake(k2DTake, 2);
  save_as_ = "copy of the current ones.pt3";
  EXPECT_TRUE(SaveData(kAny, -1, false)) << "the recording has none of its own";
  EXPECT_TRUE(ContentOf(folder_ / "copy of the current ones.pt3") == ContentOf(folder_ / "b.pt3"));
}

TEST_F(DataCommandsTest, WhoOpensAFaceBesideBodiesIsToldTheWayBackToThem) {
  const std::string face = folder_ / "face.fct";
  WriteModelFile(face, {"Ann", "", LoadSkeletonTemplate(SkeletonTemplate::kFace)});
  // The face changes the capture space in both rounds. The hint is due only where a model was
  // there before.
  for (const bool has_body : {false, true}) {
    SCOPED_TRACE(has_body);
    // Also puts the capture space back; otherwise the second round would see no change and give no
    // hint.
    document_->OnNewDocument();
    if (has_body) DocAddSkeleton(SampleRigidBody("Bat"));
    to_open_ = {face};
    OpenData(kFaceTemplate);
    EXPECT_EQ(CurrentCaptureSpace, CaptureSpace::kFacial);
    if (has_body) {
      EXPECT_THAT(told_, ElementsAre(HasSubstr("Volume")));
    } else {
      EXPECT_THAT(told_, IsEmpty());
    }
  }
  document_->OnNewDocument();
}

TEST_F(DataCommandsTest, SavesAllModelsEachAsItsOwnKindAndClosesThemByKind) {
  DocSetSkeletonFilePath(DocAddSkeleton(SampleRigidBody("Bat")), folder_ / "bat.rgb");
  DocSetSkeletonFilePath(DocAddSkeleton(SampleSkeleton()), folder_ / "Ann.skl");
  // This body has no path, so the dialog is asked for one. "ball" gets the extension of its own
  // kind although skeletons were ordered.
  DocAddSkeleton(SampleRigidBody("Ball"));
  save_as_ = "ball";
  SaveAllData(kSkeleton);
  for (const char* name : {"bat.rgb", "Ann.skl", "ball.rgb"}) {
    EXPECT_TRUE(std::filesystem::exists(folder_ / name)) << name;
  }

  // There is no face template, so this asks nothing, and the list of questions below has a single
  // entry.
  EXPECT_FALSE(CloseAllData(kFaceTemplate));
  EXPECT_TRUE(CloseAllData(kRigidBody));
  EXPECT_THAT(asked_, ElementsAre("Close all rigid bodies?"));
  ASSERT_EQ(DocGetSkeletonCount(), 1);
  EXPECT_EQ(DocGetSkeletonFilePath(0), folder_ / "Ann.skl");
}

TEST_F(DataCommandsTest, EditsOfAModelAreOfferedForSavingBeforeItIsClosed) {
  const std::string file = folder_ / "bat.rgb";
  WriteModelFile(file, {"Bat", "", SampleRigidBody("Bat")});
  document_->LoadFile(file);
  EXPECT_TRUE(CloseData(kRigidBody, 0));
  EXPECT_THAT(asked_, ElementsAre("Close rigid body Bat?")) << "nothing was changed";

  document_->LoadFile(file);
  RetitleItem({kRigidBody, 0}, "Club", "");
  // The closing is confirmed, but the question about the changes gets the default answer, which
  // cancels.
  EXPECT_FALSE(CloseData(kRigidBody, 0));
  EXPECT_THAT(Titles(kRigidBody), ElementsAre("Club"));
  answer_ = Answer::kYes;
  EXPECT_TRUE(CloseData(kRigidBody, 0));
  EXPECT_EQ(asked_.back(), "Save changes to " + file + "?");
  EXPECT_EQ(ReadModelFile(file).title, "Club");
  EXPECT_EQ(DocGetUndoCount(UndoType::kLastingEdit), 1) << "Undo says that it can't";
}

TEST_F(DataCommandsTest, WhatOnlyMemoryStillHasIsOfferedForSavingBeforeItIsClosed) {
  OpenTakes(k2DTake, 1);
  RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / "a.grs");
  document_->LoadFile(folder_ / "a.grs");
  DocAddSkeleton(SampleRigidBody());
  document_->SaveFile(folder_ / "a.rgb");
  // Each item is in memory when its file is deleted, so nothing has changed by title or edit and
  // the missing file is the sole reason to ask.
  for (const auto& [kind, name] :
       {std::pair(k2DTake, "a.pt2"), {kGrayscaleTake, "a.grs"}, {kRigidBody, "a.rgb"}}) {
    SCOPED_TRACE(name);
    std::filesystem::remove(folder_ / name);
    answer_ = Answer::kCancel;
    EXPECT_FALSE(CloseAllData(kind));
    EXPECT_THAT(asked_.back(), HasSubstr(std::string(name) + "\" has gone"));
    answer_ = Answer::kYes;
    EXPECT_TRUE(CloseAllData(kind));
    EXPECT_TRUE(std::filesystem::exists(folder_ / name));
  }
}

TEST_F(DataCommandsTest, FramesThatOnlyMemoryStillHasAreOfferedForSavingBeforeOthersArePlayed) {
  OpenTakes(k2DTake, 2);
  OpenTakes(k3DTake, 2);
  // Named like the takes "a" and "b", so that each recording brings its own images.
  for (const char* const name : {"a.grs", "b.grs"}) {
    RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / name);
    document_->LoadFile(folder_ / name, DocGetGrayscaleTakeCount());
  }
  const std::string other = Write2DTakeFile(folder_ / "other.pt2", "other", 5);
  const struct {
    const char* name;
    std::function<void()> drop;
  } kWays[] = {
      {"play another", [] { SetCurrentTake(k2DTake, 1); }},
      {"play trajectories of another", [] { SetCurrentTake(k3DTake, 1); }},
      {"show other images", [] { SetCurrentGrayscaleTake(1); }},
      {"capture", [] { ChooseAppMode(AppMode::kCapture); }},
      {"save another", [&] { SaveData(k2DTake, 1, false); }},
      {"save all trajectories that are played",
       [&] {
         // The order to save all asks about the recording only while trajectories are played,
         // hence the switch before it and back.
         DocPlay(PlayedData::k3D);
         SaveAllData(k3DTake);
         DocPlay(PlayedData::k2D);
       }},
      {"save others while trajectories are played",
       [&] {
         DocPlay(PlayedData::k3D);
         SaveData(k3DTake, 1, false);
         DocPlay(PlayedData::k2D);
       }},
      {"open another",
       [&] {
         to_open_ = {other};
         OpenData(k2DTake);
       }},
  };
  for (const auto& way : kWays) {
    for (const std::string file : {"a.pt2", "a.grs"}) {
      SCOPED_TRACE(way.name + (" and lose " + file));
      ChooseAppMode(AppMode::kEdit);
      // Choosing the played take again does nothing. Going by way of 1 makes sure that 0 and its
      // images are really loaded.
      for (const int take : {1, 0}) SetCurrentTake(k2DTake, take);  // with its images
      asked_.clear();
      std::filesystem::remove(folder_ / file);
      answer_ = Answer::kCancel;
      way.drop();
      EXPECT_THAT(asked_, ElementsAre(HasSubstr(file + "\" has gone")));
      // After cancelling, both the recording and the images must still be the old ones, whichever
      // of the two was lost.
      EXPECT_TRUE(IsPlayedTake(k2DTake, 0));
      EXPECT_EQ(CurrentDataItem(kGrayscaleTake), 0);
      answer_ = Answer::kYes;
      // Yes writes the file anew and then goes on with what was ordered.
      way.drop();
      EXPECT_TRUE(std::filesystem::exists(folder_ / file));
      way.drop();
      EXPECT_EQ(asked_.size(), 2U) << "its file is there again";
    }
  }
  EXPECT_THAT(shown_, IsEmpty());
}

TEST_P(TakesOfEitherKind, AreClosedAfterAQuestionAboutFramesThatWouldGoWithThem) {
  for (const std::string lost : {"a.pt2", "a.grs"}) {
    SCOPED_TRACE(lost);
    document_->OnNewDocument();
    OpenTakes(k2DTake, 2);
    OpenTakes(k3DTake, 2);
    for (const char* const name : {"a.grs", "b.grs"}) {
      RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / name);
      document_->LoadFile(folder_ / name, DocGetGrayscaleTakeCount());
    }
    // Brings the recording and the images of "a". For trajectories the next line then plays "a"
    // over them; for recordings it changes nothing.
    SetCurrentTake(k2DTake, 0);
    SetCurrentTake(kind_, 0);
    std::filesystem::remove(folder_ / lost);
    asked_.clear();
    answer_ = Answer::kCancel;
    // The confirmation is switched off, so the one question left is about the lost file. It comes
    // for the images as well, which aren't what is being closed.
    EXPECT_FALSE(CloseData(kind_, 0, false));
    EXPECT_THAT(asked_, ElementsAre(HasSubstr(lost + "\" has gone")));
    answer_ = Answer::kYes;
    EXPECT_TRUE(CloseData(kind_, 0, false));
    EXPECT_TRUE(std::filesystem::exists(folder_ / lost));
  }
}

TEST_F(DataCommandsTest, AProjectIsNoDataOfAnotherOne) {
  document_->project_title = "Monday";
  ASSERT_TRUE(document_->SaveFile(folder_ / "monday.mcp"));
  document_->project_title = "Tuesday";
  to_open_ = {folder_ / "monday.mcp"};
  OpenData(kAny);
  // Loading the project would have replaced the title.
  EXPECT_EQ(document_->project_title, "Tuesday");
  EXPECT_THAT(shown_, ElementsAre(HasSubstr("is a project")));
}

TEST_F(DataCommandsTest, AnotherProgramThatSelectsATakeDropsNoEdits) {
  OpenTakes(k3DTake, 2);
  document_->Get3DTakes()->SetModified(true);
  // Selects directly and not through SetCurrentTake, so the question about the edits has to be
  // asked further down.
  DocSelect3DTake(1);
  EXPECT_EQ(CurrentDataItem(k3DTake), 0);
  EXPECT_TRUE(HasUnsavedChanges({k3DTake, 0}));
  answer_ = Answer::kNo;
  DocSelect3DTake(1);
  // Declining to save lets the selection through, and the 20 frames are those of take 1.
  EXPECT_EQ(FramesInMemory(k3DTake), 20);
}

TEST_F(DataCommandsTest, SaveAllWritesTheEditedTakeFirstWithoutAQuestion) {
  OpenTakes(k3DTake, 3);
  SetCurrentTake(k3DTake, 1);
  C3DTrackStreamArray& takes = *document_->Get3DTakes();
  // Take "b" has 20 frames, and one more at index 20 makes 21.
  takes.GetTrackStream(0)->SetAtGrow(20, C3DTrack(0.2F, CVector3{7, 8, 9}));
  takes.SetModified(true);
  SaveAllData(k3DTake);
  // Had take 0 been saved first, selecting it would have raised the question about the edits of
  // take 1.
  EXPECT_THAT(asked_, IsEmpty());
  // The last save has left another take current, so this reads take 1 back from its file.
  takes.SelectTake(1);
  EXPECT_EQ(FramesInMemory(k3DTake), 21);
}

TEST_F(DataCommandsTest, TrajectoriesOfOlderFilesSurviveANewTitleWithoutBeingLoaded) {
  RunScript("take_3d_format_for_tests.py", "make " + folder_.path());
  for (const char* name : {"-1.pt3", "0.pt3", "3.pt3", "8.pt3"}) to_open_.push_back(folder_ / name);
  OpenData(k3DTake);
  OpenTakes(k3DTake, 1);
  // The take opened last keeps its title, which shows below that retitling reaches just the takes
  // it was meant for.
  for (int take = 0; take < 4; ++take) RetitleItem({k3DTake, take}, "new", "");
  ASSERT_TRUE(document_->SaveFile(folder_ / "project.mcp"));

  ASSERT_TRUE(document_->OnOpenDocument(folder_ / "project.mcp"));
  EXPECT_THAT(Titles(k3DTake), ElementsAre("new", "new", "new", "new", "a"));
  for (int take = 0; take < 4; ++take) {
    SetCurrentTake(k3DTake, take);
    // A value from within the tracks: a file could keep its title and still have lost its data.
    EXPECT_EQ(document_->Get3DTakes()->GetTrackStream(1)->GetTrack(2)->position.y, 0.25F) << take;
  }
  EXPECT_THAT(shown_, IsEmpty());
}

TEST_F(DataCommandsTest, ImagesComeWithTheirTakeAndKeepANewTitleWithoutAnyCamera) {
  RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / "other.grs");
  std::filesystem::copy(folder_ / "other.grs", folder_ / "Walk.grs");
  to_open_ = {folder_ / "Walk.grs", folder_ / "other.grs"};
  OpenData(kSceneVideo);
  OpenTakes(k3DTake, 1);
  // The name differs from "Walk.grs" in case and by a counter, and must still match it.
  document_->LoadFile(Write3DTakeFile(folder_ / "walk(2).pt3", "again", 5));
  // Images are loaded, but none was recorded with "a".
  EXPECT_FALSE(SetCurrentTake(k3DTake, 0));
  for (int time = 0; time < 2; ++time) {
    EXPECT_TRUE(SetCurrentTake(k3DTake, 1));
    EXPECT_EQ(CurrentDataItem(kGrayscaleTake), 0);
    // The second round ends with the images selected, having found them again after they were
    // left.
    if (time > 0) continue;
    EXPECT_FALSE(SetCurrentTake(k3DTake, 0));
    EXPECT_EQ(CurrentDataItem(kGrayscaleTake), -1) << "they are another take's";
  }

  // A title may end like a counter.
  std::filesystem::copy(folder_ / "other.grs", folder_ / "run (fast).grs");
  // Here the bracket belongs to the name. If it were cut off as a counter, the trajectories
  // wouldn't find these images.
  document_->LoadFile(folder_ / "run (fast).grs", 2);
  document_->LoadFile(Write3DTakeFile(folder_ / "run (fast).pt3", "fast", 5));
  EXPECT_TRUE(SetCurrentTake(k3DTake, 1));
  EXPECT_TRUE(SetCurrentTake(k3DTake, 2));
  EXPECT_EQ(CurrentDataItem(kGrayscaleTake), 2);
  // Selects the images of "Walk" again, which index -1 below refers to.
  EXPECT_TRUE(SetCurrentTake(k3DTake, 1));

  save_as_ = "copy";
  new_title_ = "In the dialog";
  EXPECT_TRUE(SaveData(kGrayscaleTake, -1, true));
  RetitleItem({kGrayscaleTake, 1}, "With the project", "");
  ASSERT_TRUE(document_->SaveFile(folder_ / "project.mcp"));
  ASSERT_TRUE(document_->OnOpenDocument(folder_ / "project.mcp"));
  // The first title came from the dialog, the second was written along with the project. The third
  // wasn't set here.
  EXPECT_THAT(Titles(kGrayscaleTake), ElementsAre("In the dialog", "With the project", testing::_));
  EXPECT_THAT(shown_, IsEmpty());
}

TEST_F(DataCommandsTest, TrajectoriesThatAreOpenedWhileCapturingComeWithTheirOwnImages) {
  RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / "a.grs");
  std::filesystem::copy(folder_ / "a.grs", folder_ / "b.grs");
  to_open_ = {folder_ / "a.grs", folder_ / "b.grs"};
  OpenData(kSceneVideo);
  OpenTakes(k2DTake, 1);
  SetAppMode(AppMode::kCapture);
  // Loading a trajectory take plays it even in capture mode, and images "b" at index 1 have to
  // replace those of "a".
  document_->LoadFile(Write3DTakeFile(folder_ / "b.pt3", "b", 5));
  EXPECT_TRUE(IsPlayedTake(k3DTake, 0));
  EXPECT_EQ(CurrentDataItem(kGrayscaleTake), 1);
  EXPECT_EQ(FramesInMemory(k2DTake), 10) << "it is shown, too";
}

TEST_F(DataCommandsTest, AProjectCanBeSavedWithThePartOfADamagedTake) {
  const std::string path = Write3DTakeFile(folder_ / "cut.pt3", "cut", 50);
  // Six bytes short, so the beginning can still be read and is worth showing.
  const std::string cut = ContentOf(path).substr(0, ContentOf(path).size() - 6);
  WriteContent(path, cut);
  to_open_ = {path};
  OpenData(k3DTake);
  EXPECT_EQ(shown_.size(), 1u);
  EXPECT_TRUE(DocIs3DDataActive());
  EXPECT_TRUE(document_->SaveFile(folder_ / "project.mcp"));
  // Saving the project must not write the part that was read over the damaged file, which may hold
  // more.
  EXPECT_TRUE(ContentOf(path) == cut);
}

TEST_F(StudioDataCommands, TakesAreLeftAloneWhileTheCamerasRun) {
  SetRecordingState(true);
  // Recording ends after this delivery, but the cameras run on, and that is what the commands have
  // to respect.
  Deliver(Show({0, 1, 0}));
  SetRecordingState(false);
  save_as_ = "copy.pt2";
  // The menu commands refuse without a word. The one for any file, further down, speaks up because
  // a file has been chosen by then.
  EXPECT_FALSE(SaveData(k2DTake, 0, true));
  EXPECT_FALSE(CloseData(k2DTake, 0));
  EXPECT_THAT(shown_, IsEmpty());
  EXPECT_FALSE(SaveData(kAny, -1, false));
  EXPECT_THAT(shown_, ElementsAre("Takes can't be saved while the cameras run."));
  EXPECT_TRUE(CamerasRunning);

  save_as_ = "studio.cal";
  // A calibration isn't a take, so running cameras don't stand in its way.
  EXPECT_TRUE(SaveData(kAny, -1, false));
}

TEST_F(StudioDataCommands, FilesThatWereDeletedAreNamedBeforeTheirModelAndCalibrationAreLost) {
  DocAddSkeleton(SampleRigidBody());
  document_->SaveFile(folder_ / "body.rgb");
  ASSERT_TRUE(document_->SaveFile(folder_ / "project.mcp"));
  EXPECT_EQ(NameLostFiles(*document_), "");
  std::filesystem::remove(folder_ / "untitled.cal");
  EXPECT_EQ(NameLostFiles(*document_), "untitled.cal");
  std::filesystem::remove(folder_ / "body.rgb");
  // Both names are listed, the model before the calibration.
  EXPECT_EQ(NameLostFiles(*document_), "body.rgb, untitled.cal");
}

TEST_F(StudioDataCommands, ACalibrationForWhichNoCameraIsChosenEndsTheOpening) {
  document_->SaveFile(folder_ / "studio.cal");
  document_->DeleteContents();
  // The take behind the calibration could be read, but the opening has ended before its turn.
  to_open_ = {folder_ / "studio.cal", Write3DTakeFile(folder_ / "a.pt3", "a", 5)};
  OpenData(kAny);
  // The fixture has noted the ids that the calibration was made for.
  EXPECT_THAT(offered_cameras_, ElementsAre(1, 2, 3, 4));
  EXPECT_THAT(Titles(k3DTake), IsEmpty());
  EXPECT_THAT(shown_, IsEmpty());
}

TEST_F(StudioDataCommands, TheLiveCamerasAreBackWhateverWasDoneWithTakesInCaptureMode) {
  for (int take = 0; take < 3; ++take) {
    SetRecordingState(true);
    Deliver(Show({0, 1, 0}));
    SetRecordingState(false);
  }
  StartStopAllCameras(false);
  OpenTakes(k3DTake, 1);
  SetAppMode(AppMode::kCapture);
  // As a new calibration would, since the takes were recorded.
  DocFindCamera(1, true)->ApplyGroundPlane(CMatrix4(), 1, 0.5F);
  const CVector3 position = DocFindCamera(1, true)->position;

  EXPECT_TRUE(SaveData(k2DTake, 1, false));
  SetCurrentTake(k2DTake, 0);
  EXPECT_TRUE(CloseData(k2DTake, 0));
  SetCurrentTake(k3DTake, 0);
  ASSERT_TRUE(DocIs3DDataActive());
  EXPECT_EQ(DocFindCamera(1, true)->position, position);

  // Starting the cameras has to leave the trajectories and return to live 2D data, ready for the
  // delivery that follows.
  StartStopAllCameras(true);
  EXPECT_TRUE(DocIs2DDataActive());
  EXPECT_FALSE(DocIs3DDataActive());
  Deliver(Show({0, 1, 0}));
  EXPECT_THAT(shown_, IsEmpty());
}

TEST_F(DataCommandsTest, EditingPlaysTheTakeThatWasChosenWhileCapturing) {
  OpenTakes(k2DTake, 2);
  OpenTakes(k3DTake, 2);
  for (const DataKind kind : {k2DTake, k3DTake}) {
    ChooseAppMode(AppMode::kCapture);
    // Capturing shows 2D data even after trajectories were played in the round before.
    EXPECT_TRUE(DocIs2DDataActive());
    SetCurrentTake(kind, 1);
    ChooseAppMode(AppMode::kEdit);
    EXPECT_TRUE(IsPlayedTake(kind, 1));
  }
}

TEST_F(DataCommandsTest, BehindTrajectoriesStandsTheRecordingThatTheyWereMadeFrom) {
  OpenTakes(k2DTake, 3);
  OpenTakes(k3DTake, 3);
  // Neither is current after the opening by chance: 2 forces a change, and 0 changes back.
  for (const int take : {2, 0}) {
    SetCurrentTake(k3DTake, take);
    EXPECT_EQ(CurrentDataItem(k2DTake), take);
    EXPECT_EQ(FramesInMemory(k2DTake), 10 * (take + 1));
  }
  ChooseAppMode(AppMode::kCapture);
  SetCurrentTake(k3DTake, 1);
  // The choice was made while capturing, and its recording with 20 frames must be in memory at the
  // latest now.
  ChooseAppMode(AppMode::kEdit);
  EXPECT_TRUE(IsPlayedTake(k3DTake, 1));
  EXPECT_EQ(FramesInMemory(k2DTake), 20);

  // The trajectories play without their recording, and its absence is no error to report.
  std::filesystem::remove(folder_ / "c.pt2");
  SetCurrentTake(k3DTake, 2);
  EXPECT_TRUE(IsPlayedTake(k3DTake, 2));
  EXPECT_THAT(shown_, IsEmpty()) << "nobody has asked for the recording";
}

TEST_F(DataCommandsTest, TakesWhoseTitlesDifferOnlyInABracketAreNotTakenForEachOther) {
  const std::vector<std::string> titles = {"walk", "walk (slow)", "walk (fast)", "walk (slow)(1)"};
  for (const std::string& title : {titles[0], titles[1], titles[2]}) {
    to_open_.push_back(Write2DTakeFile(folder_ / title + ".pt2", title, 10));
  }
  for (const std::string& title : titles) {
    to_open_.push_back(Write3DTakeFile(folder_ / title + ".pt3", title, 10));
  }
  OpenData(kAny);
  // The last trajectories, "walk (slow)(1)", are a counted copy of "walk (slow)", so recording 1
  // stands behind them. Take 2 comes before so that the index has to change to get there.
  for (const int take : {2, 1, 0, 2, 3}) {
    SetCurrentTake(k3DTake, take);
    EXPECT_EQ(CurrentDataItem(k2DTake), take == 3 ? 1 : take) << titles[take];
  }
}

class DataCommandsBesideVideos : public DataCommandsTest {
  // Claims that the video is shown, so that it can become the current one without a window.
  bool ShowSceneVideo(CAVSource&) override { return true; }
};

TEST_F(DataCommandsBesideVideos, AVideoGoesWithItsRecording) {
  OpenTakes(k2DTake, 2);
  // By its name the video belongs to recording "b", so "a" has none to put in its place.
  DocAddSceneAVFile(folder_ / "b-1.avi");
  SetCurrentTake(k2DTake, 1);
  ASSERT_NE(DocGetCurrentSceneAVFile(), nullptr);
  ASSERT_TRUE(CloseData(k2DTake, 1));
  EXPECT_EQ(DocGetCurrentSceneAVFile(), nullptr);
}

TEST_F(DataCommandsTest, AFigureStaysWithItsMarkersWhenARecordingIsChosenWhileCapturing) {
  OpenTakes(k2DTake, 2);
  DocAddSkeleton(SampleRigidBody("Bat"));
  const auto bat = DocHoldSkeleton(0);
  SetAppMode(AppMode::kCapture);
  // A pose that differs from the reference, so that a reset would be noticed.
  bat->GetRootBone()->SetPosePosition({1, 2, 3});
  SetCurrentTake(k2DTake, 1);
  ASSERT_TRUE(IsPlayedTake(k2DTake, 1));
  // While capturing, a chosen recording isn't shown yet, so the models must stay with the markers
  // that are in sight.
  EXPECT_EQ(bat->GetRootPosition(), CVector3(1, 2, 3));
}

TEST_F(StudioDataCommands, ARecordingThatLiesInNoFileIsOfferedForSavingBeforeItIsClosed) {
  // The project's folder doesn't exist, so the recording can't be written beside it and stays in
  // memory.
  document_->SetPathName(folder_ / "gone/project.mcp");
  SetRecordingState(true);
  Deliver(Show({0, 1, 0}));
  SetRecordingState(false);
  StartStopAllCameras(false);
  ASSERT_TRUE(HasUnsavedRecording({k2DTake, 0}));

  EXPECT_FALSE(CloseAllData(k2DTake));
  answer_ = Answer::kYes;
  // Saving was wanted, but the dialog gets no name and counts as cancelled. The take has to stay.
  EXPECT_FALSE(CloseAllData(k2DTake)) << "no file was chosen";
  EXPECT_TRUE(HasUnsavedRecording({k2DTake, 0}));
  save_as_ = "rescued";
  EXPECT_TRUE(CloseAllData(k2DTake));
  document_->LoadFile(folder_ / "rescued.pt2");
  // The frames come back from the rescued file, not from the take that was closed.
  EXPECT_GT(FramesInMemory(k2DTake), 0);
}

}  // namespace
