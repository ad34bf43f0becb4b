/*
 * Tests exporting and trajectorizing from the main frame's commands down to the written files. The
 * fixture runs a CMainFrame on a document in a test folder, with a scripted prompt that supplies
 * answers and files and records requests, questions and messages. Trajectorizing goes on after its
 * command has returned, so those tests arrange the options dialog beforehand and then work off
 * events until the progress dialog has gone. Running cameras and the mode are global state, which
 * the fixture's destructor and the test of tab and menu set back.
 */
#include <gmock/gmock.h>

#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QTabWidget>
#include <filesystem>
#include <functional>
#include <set>

#include "workstation/base/timeline_values.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/document/items/current_take.h"
#include "workstation/document/testing/takes_2d_for_tests.h"
#include "workstation/document/testing/takes_3d_for_tests.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/testing/parts_for_tests.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/tracking/tracker.h"
#include "workstation/tracking/windows/record_3d_track_dialog.h"
#include "workstation/ui/dialogs/export_progress_dialog.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Controls carry their number as object name; the result is null if no child has that number and
// type.
template <typename Control>
Control* NumberedControl(QWidget* window, int id) {
  return window->findChild<Control*>(QString::number(id));
}

class ExportCommands : public PropTakesTest {
 protected:
  // This body runs before frame_ is destroyed, so the document goes while the frame still exists;
  // left to the base class, it would outlive the frame.
  ~ExportCommands() override {
    CamerasRunning = false;
    document_.reset();
  }

  // In a document without trajectories, walk, jump and fall get the indices 0, 1 and 2, and fall
  // stays current.
  void AddSaved3DTakes() {
    for (const std::string name : {"walk", "jump", "fall"}) {
      AddRisingTake(name, 20, 120).SaveTake(-1, folder_ / (name + ".pt3"));
    }
  }
  bool Run(Command command) { return frame_.GetCommands().Run(command); }
  QString Done() { return frame_.findChild<QLabel*>("done")->text(); }
  // Has to come before the call that opens the dialog, because that call doesn't return until the
  // dialog is closed.
  static void AcceptNextDialog() {
    InNextDialog([](QWidget* dialog) { PressKey(dialog, Qt::Key_Return); });
  }

  const TestFolder out_;
  ScriptedPrompt prompt_;
  WindowParts parts_ = MakeQuietParts();
  // Built from parts_ and therefore declared after them; being last, it is also the first member
  // to be destroyed.
  CMainFrame frame_{parts_, nullptr};
};

TEST_F(ExportCommands, ShowOneDialogForAllTakesAndNoneWhenThereIsNothingToDo) {
  Run(Command::kExport);
  EXPECT_THAT(prompt_.told, ElementsAre(HasSubstr("needs to be trajectorized")));
  AddSaved3DTakes();
  CamerasRunning = true;
  EXPECT_FALSE(Run(Command::kExport));
  // The disabled command is only one way in: ExportData can be called directly and has to refuse
  // by itself while cameras run.
  frame_.ExportData(DataKind::kC3d, 0);
  CamerasRunning = false;
  EXPECT_TRUE(prompt_.file_requests.empty());

  // The chosen name gets its extension and goes to walk, the first take; jump and fall are written
  // beside it under their own names.
  prompt_.files = {out_ / "first"};
  frame_.ExportData(DataKind::kC3d, -1);
  ASSERT_EQ(prompt_.file_requests.size(), 1);
  EXPECT_EQ(prompt_.file_requests[0].path, folder_ / "walk.c3d");
  EXPECT_EQ(Done(), "Exported 3 files");
  for (const char* const name : {"first.c3d", "jump.c3d", "fall.c3d"}) {
    EXPECT_TRUE(std::filesystem::exists(out_ / name)) << name;
  }

  // An existing file shifts only the proposal of its own kind: BVH becomes fall(1), while C3D and
  // FBX keep the plain name.
  WriteContent(folder_ / "fall.bvh", "older");
  Run(Command::kExport);
  EXPECT_THAT(prompt_.file_requests.back().proposals,
              ElementsAre(folder_ / "fall(1).bvh", folder_ / "fall.c3d", folder_ / "fall.fbx"));

  prompt_.told.clear();
  // The folder doesn't exist, so the export fails, and the message has to name the path.
  prompt_.files = {out_ / "nowhere/first.c3d"};
  frame_.ExportData(DataKind::kC3d, -1);
  EXPECT_THAT(prompt_.told, ElementsAre(HasSubstr("nowhere")));
}

TEST_F(ExportCommands, WriteTheChosenTypeAndProposeTheFirstOneAgain) {
  AddSaved3DTakes();
  // Counted from 0 through BVH, C3D and FBX, so this chooses FBX.
  prompt_.file_filter = 2;
  prompt_.files = {out_ / "first.fbx"};
  Run(Command::kExport);
  // An FBX file in text form begins with a comment, which a semicolon introduces.
  EXPECT_TRUE(ContentOf(out_ / "first.fbx").starts_with(";"));
  Run(Command::kExport);
  const FileRequest& second = prompt_.file_requests.back();
  EXPECT_EQ(second.filters.at(second.filter).extensions, std::vector<std::string>{".bvh"});
  EXPECT_EQ(second.path, folder_ / "fall.bvh");
  EXPECT_EQ(second.options.exporting.type, DataKind::kBvh);
}

TEST_F(ExportCommands, WriteTheTrajectoriesOfTheRecordingThatIsPlayed) {
  for (const char* const title : {"walk", "jump", "new"}) AddTake(title, {});
  AddSaved3DTakes();  // of which the last stays current
  DocPlay(PlayedData::k2D);
  // fall is current at first, so walk and jump among the proposals can only come from the
  // recording that is selected here.
  for (const auto& [take, file] : {std::pair(0, "walk.c3d"), {1, "jump.c3d"}}) {
    DocSelect2DTake(take, true);
    Run(Command::kExport);
    EXPECT_THAT(prompt_.file_requests.back().proposals, testing::Contains(folder_ / file));
  }
  DocSelect2DTake(2, true);
  Run(Command::kExport);
  EXPECT_THAT(prompt_.file_requests.back().proposals, testing::Contains(folder_ / "jump.c3d"))
      << "it has none, and the name says whose are written";
}

TEST_F(ExportCommands, TellOfNoSuccessWhenATakeCantBeRead) {
  AddSaved3DTakes();
  // Since fall is current, walk has to be read from its file, which no longer holds a take.
  WriteContent(folder_ / "walk.pt3", "cut");
  prompt_.files = {out_ / "walk.c3d"};
  frame_.ExportData(DataKind::kC3d, 0);
  EXPECT_THAT(prompt_.told, ElementsAre(HasSubstr("walk.pt3")));
  EXPECT_EQ(Done(), "");
}

TEST_F(ExportCommands, LeaveTheTimelineWhereItIsUnlessAnotherTakeIsShown) {
  AddSaved3DTakes();
  DocPlay(PlayedData::k3D);
  DocFollowPlayedTake();
  Timeline::Get().SetCurrentFrame(7);
  // Take 2 is already shown, so the frame stays at 7. Take 0 replaces it, and the timeline begins
  // anew at 0.
  for (const auto& [take, frame] : {std::pair(2, 7), {0, 0}}) {
    prompt_.files = {out_ / "take.c3d"};
    frame_.ExportData(DataKind::kC3d, take);
    EXPECT_EQ(CurrentFrame, frame);
  }
  EXPECT_EQ(DocGet3DCurrentTakeIndex(), 0);

  for (const char* const images : {"other.grs", "shown.grs"}) {
    RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / images);
    // The count as index appends, so other.grs becomes take 0 and shown.grs take 1.
    document_->LoadFile(folder_ / images, DocGetGrayscaleTakeCount());
  }
  Timeline::Get().SetCurrentFrame(7);
  prompt_.files = {out_ / "other.avi"};
  frame_.ExportGreyscaleAvi(DataKind::kSceneVideo, 0);
  // The exported images stay current, but the frame is kept, because this export never begins the
  // timeline anew as a change of trajectories does.
  EXPECT_EQ(DocGetGrayscaleCurrentTakeIndex(), 0);
  EXPECT_EQ(CurrentFrame, 7);
}

TEST_F(ExportCommands, AskOnceAboutEditsAndOnlyWhereTheyWouldBeLost) {
  AddSaved3DTakes();
  C3DTrackStreamArray& takes = *document_->Get3DTakes();
  // In every case take 2 is current and edited. The command is called with take, and listed_take
  // is what the user then picks in the panel, -1 being all. The question can thus come up before
  // the file is chosen or only afterwards.
  const struct {
    const char* what;
    int take, listed_take;
    bool chooses_file;
    Answer answer;
    size_t questions;
    bool writes, stays_modified;
  } cases[] = {
      {"the current take", 2, 2, true, Answer::kCancel, 0, true, true},
      {"another in the list, cancelled", 2, 0, true, Answer::kCancel, 1, false, true},
      {"all in the list", 2, -1, true, Answer::kNo, 1, true, false},
      {"another, and no file after all", 0, 0, false, Answer::kNo, 1, false, true},
      {"another", 0, 0, true, Answer::kNo, 1, true, false},
  };
  // In the last case both checks in ExportData find that take 2 would be dropped, yet one question
  // is expected: an answer has to hold for the whole command.
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    takes.SelectTake(2);
    takes.SetModified(true);
    prompt_.asked.clear();
    prompt_.answers = {one.answer};
    if (one.chooses_file) prompt_.files = {out_ / "take.fbx"};
    prompt_.edit_file_options = [&](FileOptions& options) {
      options.exporting.fbx.take = one.listed_take;
    };
    frame_.ExportData(DataKind::kFbx, one.take);
    EXPECT_EQ(prompt_.asked.size(), one.questions);
    // remove() tells whether there was a file and at the same time clears it away for the next
    // case.
    EXPECT_EQ(std::filesystem::remove(out_ / "take.fbx"), one.writes);
    // The edits are gone only where the user gave them up with No and the export then went on;
    // without a file they survive even that answer.
    EXPECT_EQ(takes.IsModified(), one.stays_modified);
  }
}

TEST_F(ExportCommands, AskAboutFramesThatOnlyMemoryStillHasBeforeOthersArePlayed) {
  for (const char* const title : {"jump", "new"}) AddTake(title, {});
  AddSaved3DTakes();
  for (const char* const images : {"jump.grs", "new.grs"}) {
    RunScript("grayscale_take_format_for_tests.py", "make 1 " + folder_ / images);
    document_->LoadFile(folder_ / images, DocGetGrayscaleTakeCount());
  }
  bool with_tracks = true;
  prompt_.edit_file_options = [&](FileOptions& options) {
    options.exporting.fbx.tracks = with_tracks;
  };
  const auto export_model = [&](bool tracks) {
    with_tracks = tracks;
    frame_.ExportSkeletonFbx(DataKind::kSkeletonFbx, 0);
  };
  // The recording in memory is given by played, 0 for jump and 1 for new, and asks_about has the
  // files whose loss must be noticed. Trajectories 1 are those of jump, so they match recording 0
  // but not 1.
  const struct {
    const char* what;
    int played;
    std::function<void()> run;
    std::set<std::string> asks_about;
  } exports[] = {
      {"trajectories of the recording", 0, [&] { frame_.ExportData(DataKind::kC3d, 1); }, {}},
      {"of another", 1, [&] { frame_.ExportData(DataKind::kC3d, 1); }, {"new.pt2", "new.grs"}},
      {"others", 1, [&] { frame_.ExportData(DataKind::kC3d, 0); }, {"new.pt2", "new.grs"}},
      {"a model with them", 1, [&] { export_model(true); }, {"new.pt2", "new.grs"}},
      {"a model alone", 1, [&] { export_model(false); }, {}},
      {"images", 1, [&] { frame_.ExportGreyscaleAvi(DataKind::kSceneVideo, 0); }, {"new.grs"}},
  };
  for (const auto& [what, played, run, asks_about] : exports) {
    // Each export runs twice, once with the recording's .pt2 deleted and once with its .grs. With
    // played as 1, new.pt2 goes first and then new.grs.
    for (const std::string kind : {".pt2", ".grs"}) {
      const std::string lost = (played == 0 ? "jump" : "new") + kind;
      SCOPED_TRACE(std::string(what) + ", and lose " + lost);
      SetCurrentTake(DataKind::k3DTake, 1);
      SetCurrentTake(DataKind::k2DTake, played);
      const std::string content = ContentOf(folder_ / lost);
      std::filesystem::remove(folder_ / lost);
      // Yes writes the missing file again, so its existence after the export shows whether the
      // user was asked.
      prompt_.answers = {Answer::kYes};
      prompt_.files = {out_ / "exported"};
      run();
      EXPECT_EQ(std::filesystem::exists(folder_ / lost), asks_about.contains(lost));
      // Put back in either case, because later rounds read and delete the same file.
      WriteContent(folder_ / lost, content);
    }
  }
}

TEST_F(ExportCommands, WriteASkeletonWithoutTheTakes) {
  AddSaved3DTakes();
  const int person = DocAddSkeleton(MakeStagePerson());
  prompt_.files = {out_ / "person"};
  frame_.ExportSkeletonFbx(DataKind::kSkeletonFbx, person);
  EXPECT_EQ(Done(), "Exported person.fbx");
  const std::string text = ContentOf(out_ / "person.fbx");
  EXPECT_TRUE(text.find("Constraint::Actor") != std::string::npos);
  // Tracks would bring optical markers with them; the proposal for a skeleton leaves them out
  // unless the user adds them.
  EXPECT_TRUE(text.find("OpticalMarker") == std::string::npos);
  // No trajectories had to be played, so fall is still current.
  EXPECT_EQ(DocGet3DCurrentTakeIndex(), 2);
}

TEST_F(ExportCommands, ShowALongExportsProgressUntilItIsCancelled) {
  ExportProgressDialog dialog(&frame_, {});
  const ExportWatcher watcher = dialog.GetWatcher();
  // The result tells the export whether to go on: true here, false once Cancel has been clicked
  // below.
  EXPECT_TRUE(watcher("/somewhere/jump.fbx", 2, 4, 0.5));
  ASSERT_EQ(QApplication::activeModalWidget(), dialog.GetWindow());
  EXPECT_EQ(dialog.Item<QLabel>(ProgressDialog::kText)->text(), "jump.fbx  2 of 4");
  // One file is done and half of the second: (1 + 0.5) / 4 is 37.5 percent, cut to 37.
  EXPECT_EQ(dialog.Item<QProgressBar>(ProgressDialog::kBar)->value(), 37);
  NumberedControl<QPushButton>(dialog.GetWindow(), ProgressDialog::kCancel)->click();
  EXPECT_FALSE(watcher("/somewhere/jump.fbx", 2, 4, 0.6));
  EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
}

TEST_F(ExportCommands, TrajectorizeWithTheDialogsOptionsAndEndOnTheLastNewTake) {
  // Without a recording the command is disabled, and Run() returns false.
  EXPECT_FALSE(Run(Command::kTrajectorize));
  AddTake("first", {});
  AddTake("second", {});
  AddTake("gone", {});
  DocSelect2DTake(0, true);
  // The recording stays in the list, so it counts as one of the three but can't be read when its
  // turn comes.
  std::filesystem::remove(folder_ / "gone.pt2");
  InNextDialog([](QWidget* dialog) {
    EXPECT_EQ(NumberedControl<QLabel>(dialog, CRecord3DTrackDlg::kWhat)->text(), "All 3 takes");
    TypeInto(NumberedControl<QWidget>(dialog, CRecord3DTrackDlg::kFrameRate), "60");
    PressKey(dialog, Qt::Key_Return);
  });
  frame_.TrajectorizeAll();
  QWidget* const progress = QApplication::activeModalWidget();
  ASSERT_NE(progress, nullptr);
  PressKey(progress, Qt::Key_Return);  // held down, it must not cancel
  const QPointer<QLabel> text = NumberedControl<QLabel>(progress, ProgressDialog::kText);
  std::string last_text;
  // Keeps the text of the latest step, which can't be read any more once the dialog has gone.
  QObject::connect(NumberedControl<QProgressBar>(progress, ProgressDialog::kBar),
                   &QProgressBar::valueChanged, [&] { last_text = text->text().toStdString(); });
  ASSERT_TRUE(WorkUntil([] { return QApplication::activeModalWidget() == nullptr; }));

  // The bar doesn't move for the third recording, which can't be read, so the second is the last
  // one seen.
  EXPECT_EQ(last_text, "second  2 of 3");
  EXPECT_THAT(prompt_.told, ElementsAre(HasSubstr("gone.pt2")));
  EXPECT_EQ(DocGet3DTakeCount(true), 2);
  // Here -1 asks for the current take, which has to be the last one that was made.
  EXPECT_EQ(DocGet3DTakeFilePath(-1), folder_ / "second.pt3");
  EXPECT_EQ(DocGet3DFrameRate(), 60);
  EXPECT_TRUE(DocIs3DDataActive());
}

TEST_F(ExportCommands, TrajectorizeAgainWhereFilesWereDeletedAndKeepWhatIsInMemory) {
  for (const char* const title : {"first", "second", "third"}) AddTake(title, {});
  const auto trajectorize_all = [this] {
    AcceptNextDialog();
    frame_.TrajectorizeAll();
    ASSERT_TRUE(WorkUntil([] { return QApplication::activeModalWidget() == nullptr; }));
  };
  const auto has_files = [this](std::initializer_list<const char*> names) {
    for (const char* const name : names) {
      EXPECT_TRUE(std::filesystem::exists(folder_ / name)) << name;
    }
  };
  trajectorize_all();
  const std::string second = ContentOf(folder_ / "second.pt3");
  // The take third is current and still in memory although its file is deleted now, which is what
  // the next run must ask about.
  for (const char* const name : {"first.pt3", "third.pt3"}) std::filesystem::remove(folder_ / name);
  // No gives up what memory holds, so the name third.pt3 is free for the new take. The file of
  // second still exists, so its new take becomes second(1).
  prompt_.answers = {Answer::kNo};
  trajectorize_all();
  EXPECT_THAT(prompt_.asked, ElementsAre(HasSubstr("third.pt3\" has gone")));
  has_files({"first.pt3", "second(1).pt3", "third.pt3"});
  EXPECT_TRUE(ContentOf(folder_ / "second.pt3") == second);

  // Now somebody has worked on the one that is shown.
  document_->Get3DTakes()->SetTakeNotes(-1, "by hand");
  document_->Get3DTakes()->SetModified(true);
  for (const char* const name : {"first.pt3", "third.pt3"}) std::filesystem::remove(folder_ / name);
  // Yes first saves the edited take as third.pt3, which makes the new one third(1). As second and
  // second(1) are both taken, the next is second(2).
  prompt_.answers = {Answer::kYes};
  trajectorize_all();
  EXPECT_THAT(prompt_.asked.back(), HasSubstr("Save changes"));
  C3DTakeContent saved;
  // Read from the disk, because the document has moved on to the new take and no longer shows the
  // edited one.
  CMoCapArchive archive(folder_ / "third.pt3", CArchive::load);
  saved.Load(archive);
  EXPECT_EQ(saved.notes, "by hand");
  has_files({"first.pt3", "second(2).pt3", "third(1).pt3"});
  EXPECT_THAT(prompt_.told, testing::IsEmpty());
}

TEST_F(ExportCommands, TabAndMenuEditTheTrajectoriesThatWereChosenWhileCapturing) {
  AddTake("first", {});
  AddSaved3DTakes();
  const auto choose_tab = [this] {
    frame_.GetModeBar().findChild<QTabWidget*>()->setCurrentIndex(1);
  };
  // Tab and command must both lead to the trajectories that were chosen, so each round goes back
  // to capture mode and chooses jump.
  for (const std::function<void()>& edit :
       {std::function<void()>(choose_tab), {[this] { Run(Command::kEditMode); }}}) {
    SetAppMode(AppMode::kCapture);
    SetCurrentTake(DataKind::k3DTake, 1);
    edit();
    EXPECT_EQ(CurrentAppMode, AppMode::kEdit);
    EXPECT_TRUE(IsPlayedTake(DataKind::k3DTake, 1));
  }
  // The mode is global and would otherwise still be kEdit when the next test starts.
  SetAppMode(AppMode::kCapture);
}

TEST_F(ExportCommands, TrajectorizingEndsWithItsDialogAndLeavesNothingUnfinished) {
  AddTake("first", {});
  // The second round also shows that the first one left nothing behind that keeps the command from
  // running again.
  for (const bool by_close_box : {false, true}) {
    AcceptNextDialog();
    ASSERT_TRUE(Run(Command::kTrajectorize));
    // Run() has returned with the work still ahead; it goes on while WorkUntil() handles events.
    QWidget* const progress = QApplication::activeModalWidget();
    ASSERT_NE(progress, nullptr);
    bool was_under_way = false;
    QObject::connect(NumberedControl<QProgressBar>(progress, ProgressDialog::kBar),
                     &QProgressBar::valueChanged, [&] {
                       // Stops the work from within a step of its own progress, when the new take
                       // is already in the list. Afterwards both the take and its file must be
                       // gone.
                       was_under_way = DocGet3DTakeCount(true) == 1;
                       if (by_close_box) return void(progress->close());
                       NumberedControl<QPushButton>(progress, ProgressDialog::kCancel)->click();
                     });
    ASSERT_TRUE(WorkUntil([] { return QApplication::activeModalWidget() == nullptr; }));
    EXPECT_TRUE(was_under_way);
    EXPECT_FALSE(GetTracker().IsTrajectorizing());
    EXPECT_EQ(DocGet3DTakeCount(true), 0);
    EXPECT_FALSE(std::filesystem::exists(folder_ / "first.pt3"));
  }
}

}  // namespace
