// Whichever command would drop the edited 3D take asks first, and does as it is told.
#include <gmock/gmock.h>

#include <QDialog>

#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/data/testing/scripts_for_tests.h"
#include "workstation/editing/testing/assets_for_tests.h"
#include "workstation/ui/document_session.h"

namespace {

using testing::HasSubstr;

// The tests here share one edited take, which EditTake sets up, and the table from
// ListGuardedCommands. Run gives a command its answers and checks that the question about the
// edited file came up exactly once; the test then looks at the take in memory, at its file, or at
// both.
class UnsavedEdits : public AssetsTest {
 protected:
  // One row of the table: a way to start the command and what the user does on the way.
  struct GuardedCommand {
    const char* name;
    bool unloads;  // when it is allowed to; others are cancelled later or leave the take in memory
    std::function<void()> run;
    // For the questions that follow the one about saving, in the order they come.
    std::deque<Answer> later_answers = {};
    // Name within folder_ of the file the user picks; left out, no file is laid out, as in the
    // cancelled rows.
    std::string file = {};
  };

  // Of three takes the second is current and has a changed sample.
  void EditTake() {
    // A new document first, so that a test can call this once per command and start from the same
    // state.
    document_.OnNewDocument();
    document_.SetPathName(folder_ / "project.mcp");
    OpenTakes(DataKind::k2DTake, 1);
    OpenTakes(DataKind::k3DTake, 3);
    AddModel(SampleRigidBody());
    PlayTakeInScene(DataKind::k3DTake, 1);
    // Frame 4 gets the values both checks look for: IsEditInMemory wants x = 7, and the script's
    // output must hold "4: 0.04 7,8,9".
    takes_.GetTrackStream(0)->SetAtGrow(4, C3DTrack(0.04F, CVector3{7, 8, 9}));
    takes_.SetModified(true);
    document_.SetModifiedFlag(true);
    // What was asked and told during the setup must not count as the command's.
    user_.asked.clear();
    user_.told.clear();
  }
  bool IsEditInMemory() const {
    // The order matters: the sample is read only once the second take is known to be current and
    // modified, because after "Close All" or a new project there may be no such track to read.
    return takes_.GetCurrentTake() == 1 && takes_.IsModified() &&
           takes_.GetTrackStream(0)->GetTrack(4)->position.x == 7;
  }
  void Run(const GuardedCommand& command, Answer answer) {
    // The question about saving comes before the others, so its answer goes to the front: for
    // "Close" answered with no, the queue is no, yes.
    user_.answers = command.later_answers;
    user_.answers.push_front(answer);
    user_.files.clear();
    if (!command.file.empty()) user_.files = {folder_ / command.file};
    // The trajectorize dialog, if it comes to that.
    QTimer cancel;
    // A modal dialog keeps command.run() from returning, so the rejection has to come from a timer
    // that fires inside the dialog's own event loop. It tries again each millisecond until the
    // dialog is up.
    QObject::connect(&cancel, &QTimer::timeout, [] {
      auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
      if (dialog != nullptr && dialog->objectName() == "289") dialog->reject();
    });
    cancel.start(1);
    command.run();
    // Other questions may come up too, but this one neither twice nor not at all.
    EXPECT_EQ(std::ranges::count(user_.asked, "Save changes to " + edited_file_ + "?"), 1);
    // StayAfterCancelAndWhenTheDiskIsFull runs a command twice after one EditTake, so the count
    // starts anew.
    user_.asked.clear();
  }
  std::function<void()> InTree(std::vector<AssetItemData> nodes, int id) {
    // Captures copies, since the function is run long after the parameters are gone.
    return [=, this] { Choose(nodes, id); };
  }
  std::function<void()> InMenu(Command command) {
    return [=, this] { frame_.GetCommands().Run(command); };
  }
  std::vector<GuardedCommand> ListGuardedCommands();

  C3DTrackStreamArray& takes_ = *document_.Get3DTakes();
  DocumentSession session_{document_};
  // OpenTakes names takes by letter, so the second one, which is edited, comes from this file.
  const std::string edited_file_ = folder_ / "b.pt3";
};

// The edited take is "b" at index 1, and the other one is "c" at index 2. Rows that don't unload
// it are those cancelled or declined after the question, and those that leave 3D takes loaded,
// such as opening a 2D take.
std::vector<UnsavedEdits::GuardedCommand> UnsavedEdits::ListGuardedCommands() {
  constexpr AssetItemData kAll{AssetKind::k3DTakes};
  constexpr AssetItemData kEdited{AssetKind::k3DTake, 1};
  constexpr AssetItemData kOther{AssetKind::k3DTake, 2};
  constexpr Answer kYes = Answer::kYes;
  // The entry is chosen on the edited take, but the options then switch the export to take 0, so
  // the edited one has to give way. The hook is removed afterwards, or it would change the exports
  // of later commands.
  const auto export_other_take_by_the_panel = [=, this] {
    user_.edit_file_options = [](FileOptions& options) { options.exporting.fbx.take = 0; };
    Choose({kEdited}, 33168);
    user_.edit_file_options = {};
  };
  const auto delete_current_take = [=, this] {
    // Run has already queued the answer about saving; with no as that answer, the queue becomes
    // yes, no.
    user_.answers.push_front(kYes);  // its own question comes first
    frame_.GetCommands().Run(Command::kDelete3DData);
  };
  return {
      {"Set Current", true, InTree({kOther}, 33062)},
      {"Open Data", true, InMenu(Command::kOpenData), {}, "c.pt3"},
      {"Open Data, cancelled", false, InTree({kAll}, 33053)},
      {"Open Data of a 2D take", false, InMenu(Command::kOpenData), {}, "a.pt2"},
      {"Save another", true, InTree({kOther}, 33058)},
      {"Save another as, cancelled", false, InTree({kOther}, 33071)},
      {"Export another", true, InTree({kOther}, 33061), {}, "c.c3d"},
      {"Export all", true, InTree({kAll}, 33057), {}, "all.c3d"},
      {"Export all, cancelled", false, InTree({kAll}, 33169)},
      {"Export by the panel", true, export_other_take_by_the_panel, {}, "a.fbx"},
      {"Trajectorize, cancelled", false, InTree({{AssetKind::k2DTake, 0}}, 33051)},
      {"Trajectorize All, cancelled", false, InTree({{AssetKind::k2DTakes}}, 33052)},
      {"Close", true, InTree({kEdited}, 33059), {kYes}},
      {"Close, declined", false, InTree({kEdited}, 33059), {Answer::kNo}},
      {"Close Selected", true, InTree({kOther, kEdited}, 33233), {kYes}},
      {"Close All", true, InTree({kAll}, 33055), {kYes}},
      {"Delete", true, delete_current_take},
      {"New Project, which is saved", true, [this] { session_.New(); }, {kYes}},
      {"New Project, cancelled", false, [this] { session_.New(); }, {Answer::kCancel}},
      {"Open Project", true, [this] { session_.Open(folder_ / "project.mcp"); }, {kYes}},
      {"Leave", false, [this] { session_.SaveModified(); }, {kYes}},
  };
}

// Each round keeps a copy of the saved file under the command's name, and the script reads all the
// copies in a single run at the end.
TEST_F(UnsavedEdits, AreSavedAfterYes) {
  std::string copies;
  const std::vector<GuardedCommand> commands = ListGuardedCommands();
  for (const GuardedCommand& command : commands) {
    SCOPED_TRACE(command.name);
    EditTake();
    Run(command, Answer::kYes);
    EXPECT_FALSE(takes_.IsModified());
    EXPECT_THAT(user_.told, testing::IsEmpty());
    // Copied at once, because the next EditTake writes the takes' files again.
    WriteContent(folder_ / command.name, ContentOf(edited_file_));
    // Quoted, since the names hold spaces and commas.
    copies += " '" + folder_ / command.name + "'";
  }
  const std::string read = RunScript("take_3d_format_for_tests.py", "show" + copies);
  // One edited sample per copy: the 21 commands must give 21 such lines.
  EXPECT_EQ(QString::fromStdString(read).count("4: 0.04 7,8,9"), std::ssize(commands));
}

// After a no the file keeps its bytes whatever the command; the edit is lost only with the
// commands marked as unloading the take.
TEST_F(UnsavedEdits, AreGivenUpAfterNoOnlyWhenTheTakeIsUnloaded) {
  for (const GuardedCommand& command : ListGuardedCommands()) {
    SCOPED_TRACE(command.name);
    EditTake();
    const std::string before = ContentOf(edited_file_);
    Run(command, Answer::kNo);
    EXPECT_TRUE(ContentOf(edited_file_) == before);
    EXPECT_EQ(IsEditInMemory(), !command.unloads);
    EXPECT_EQ(takes_.IsModified(), !command.unloads);
  }
}

TEST_F(UnsavedEdits, StayAfterCancelAndWhenTheDiskIsFull) {
  // Once for all commands, as neither a cancel nor a failed save may alter the take: each command
  // finds the edit that the one before has left.
  EditTake();
  const std::string before = ContentOf(edited_file_);
  for (const GuardedCommand& command : ListGuardedCommands()) {
    SCOPED_TRACE(command.name);
    Run(command, Answer::kCancel);
    {
      // Lasts for this block only, so that just the run answered with yes meets the full disk.
      const SmallDisk full(40);
      Run(command, Answer::kYes);
    }
    // Takes the messages and empties the list for the next command. Exactly one is expected from
    // both runs: the failed save tells of the file, the cancel tells nothing.
    EXPECT_THAT(std::exchange(user_.told, {}), testing::ElementsAre(HasSubstr("b.pt3")));
    // Stops the test here, since the remaining commands would have no edit to ask about.
    ASSERT_TRUE(IsEditInMemory());
    EXPECT_EQ(DocGet3DTakeCount(true), 3);
    EXPECT_TRUE(ContentOf(edited_file_) == before);
  }
}

TEST_F(UnsavedEdits, AreNotAskedAboutWhereTheyStayInMemory) {
  // Each step works on the edited take itself or leaves it loaded, so the only question at the end
  // is the one for closing "c".
  EditTake();
  user_.files = {folder_ / "b.c3d"};
  Choose({{AssetKind::k3DTake, 1}}, 33061);
  Choose({{AssetKind::k2DTake, 0}}, 33031);
  Choose({{AssetKind::k3DTake, 1}}, 33062);
  user_.answers = {Answer::kYes};
  Choose({{AssetKind::k3DTake, 2}}, 33059);
  EXPECT_TRUE(IsEditInMemory());
  // Saving the edited take itself needs no question and clears its modified state.
  Choose({{AssetKind::k3DTake, 1}}, 33058);
  EXPECT_FALSE(takes_.IsModified());
  EXPECT_THAT(user_.asked, testing::ElementsAre("Close Trajectory \"c\"?"));
}

}  // namespace
