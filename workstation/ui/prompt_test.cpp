/*
 * Drives the real message boxes, pickers, file dialog and export panel and checks what they hand
 * back. A call that opens a modal window blocks, so the work to be done in that window is queued
 * with InNextDialog beforehand and has to close it. Where the file dialog itself asks a question,
 * CCustomFileDialog is built and shown directly, and a ScriptedPrompt supplies the answers in
 * order. Qt's own controls are mostly found by object name, those of the program by number.
 * Results are read from the request or options passed in, or from GetRequest for a dialog built
 * directly.
 */
#include "workstation/ui/prompt.h"

#include <gmock/gmock.h>

#include <QAbstractFileIconProvider>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <optional>
#include <string>

#include "workstation/base/testing/test_folder.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/export_panel.h"
#include "workstation/ui/file_dialog.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

// Yes is proposed in both rounds, so kNo and kCancel can only come from closing the box. A
// proposal must not count as the answer when the user presses nothing.
TEST(Prompt, ShowsMarkupAsItIsWrittenAndTakesClosingForARefusal) {
  for (const auto& [choices, answer] :
       {std::pair(Prompt::Choices::kYesNo, Answer::kNo),
        std::pair(Prompt::Choices::kYesNoCancel, Answer::kCancel)}) {
    InNextDialog([](QWidget* box) {
      EXPECT_EQ(box->findChild<QLabel*>("qt_msgbox_label")->textFormat(), Qt::PlainText);
      box->close();
    });
    EXPECT_EQ(GetPrompt().Ask("Close <b>Take</b>?", choices, Answer::kYes), answer);
  }
}

TEST(Prompt, TaskDialogAnswersWithTheButtonAndTheCheckBox) {
  TaskDialog task{.instruction = "Apply the result?",
                  .buttons = {{TaskDialog::kCancel, "Cancel"}, {101, "&Apply"}},
                  .verification = "Apply Suggested Residual",
                  .verified = true};
  InNextDialog([](QWidget* dialog) {
    // The box starts checked because verified is true, so a single click clears it, and that state
    // has to be written back to the task.
    dialog->findChild<QCheckBox*>()->click();
    // A button's object name is its id as text, which makes it findable whatever its caption says.
    dialog->findChild<QPushButton*>("101")->click();
  });
  EXPECT_EQ(GetPrompt().RunTaskDialog(task), 101);
  EXPECT_FALSE(task.verified);

  // The task is used a second time as the first run left it; closing must give kCancel, not the
  // 101 of the run before.
  InNextDialog([](QWidget* dialog) { dialog->close(); });
  EXPECT_EQ(GetPrompt().RunTaskDialog(task), TaskDialog::kCancel);
}

TEST(Prompt, TheItemsToChooseFromAreShownWhole) {
  const std::string item = "Bea (2026-12-28_22-03-18_Bea.skl)";
  InNextDialog([](QWidget* dialog) {
    const auto* const box = dialog->findChild<QComboBox*>();
    // The long item is the proposed one and therefore the current text. The box has to be wider
    // than that text, since its arrow and borders take room too.
    EXPECT_GT(box->width(), box->fontMetrics().horizontalAdvance(box->currentText()));
    dialog->close();
  });
  EXPECT_EQ(GetPrompt().ChooseItem("What is to be saved?", {"Ida", item}, item), std::nullopt);
}

TEST(Prompt, ACancelledColourIsTheInitialOne) {
  InNextDialog([](QWidget* dialog) { dialog->close(); });
  EXPECT_EQ(CChooseColorDlg::Choose(nullptr, QColor(1, 2, 3)), QColor(1, 2, 3));
}

class FileDialogTest : public testing::Test {
 protected:
  // Enters a name and confirms it as the OK button would. accept is virtual, so the call through
  // QDialog reaches the file dialog's own checks, and a refused name leaves the dialog open.
  static void Choose(QWidget* dialog, const QString& name) {
    dialog->findChild<QLineEdit*>("fileNameEdit")->setText(name);
    static_cast<QDialog*>(dialog)->accept();
  }

  // Must stay above request_, whose initialiser reads the folder's path; members are initialised
  // in the order of their declaration.
  TestFolder folder_;
  FileRequest request_{.purpose = FileRequest::Purpose::kSave,
                       .path = folder_.path(),
                       .filters = {*DataFileFilter(DataKind::kProject), AllFilesFilter()},
                       .panel = FilePanel::kTitleAndComments,
                       .options = {.title = "Old", .comments = "Two\nlines"}};
};

// In "walk.v2" the ".v2" is a part of the name, so the path becomes "walk.v2.mcp", which exists.
// Checking for the file before completing the name would find nothing and overwrite it without a
// question.
TEST_F(FileDialogTest, CompletesTheExtensionBeforeItAsksAboutReplacing) {
  WriteContent(folder_ / "walk.v2.mcp", "precious");
  ScriptedPrompt user;
  CCustomFileDialog dialog(request_, nullptr);
  dialog.show();
  user.answers = {Answer::kNo, Answer::kYes};

  Choose(&dialog, "walk.v2");
  EXPECT_TRUE(dialog.isVisible());
  // A folder that doesn't exist is refused without a question. The scripted kYes is thus still
  // there for the third attempt, and two questions are counted for three attempts.
  Choose(&dialog, "nowhere/walk");
  EXPECT_TRUE(dialog.isVisible());
  Choose(&dialog, "walk.v2");
  EXPECT_EQ(dialog.result(), QDialog::Accepted);
  EXPECT_EQ(dialog.GetRequest().path, folder_ / "walk.v2.mcp");
  EXPECT_THAT(user.asked, testing::Each(testing::StartsWith("walk.v2.mcp already exists.")));
  EXPECT_EQ(user.asked.size(), 2u);
}

TEST_F(FileDialogTest, NamesTheProgramsOwnFiles) {
  const CCustomFileDialog dialog(request_, nullptr);
  // Nothing here creates the named files, so the description has to come from the name alone.
  // "Take.PT3" shows that the case of the extension doesn't matter.
  const auto type = [&](const char* name) {
    return dialog.iconProvider()->type(QFileInfo(QString::fromStdString(folder_ / name)));
  };
  EXPECT_EQ(type("show.mcp"), "Lumora Project");
  EXPECT_EQ(type("Take.PT3"), "3D Point Data");
  // The empty name stands for the folder itself. Folders and foreign files must still get some
  // description.
  for (const char* const other : {"", "notes.txt"}) EXPECT_NE(type(other), "");
}

TEST_F(FileDialogTest, AsksAboutALinkThatLeadsNowhere) {
  // The link's target is never created. A check that follows links would report that nothing is
  // there, yet saving under this name would write through the link, so the question has to come
  // all the same.
  std::filesystem::create_symlink(folder_ / "startup-script", folder_ / "walk.mcp");
  ScriptedPrompt user;
  user.answers = {Answer::kNo};
  CCustomFileDialog dialog(request_, nullptr);
  dialog.show();
  Choose(&dialog, "walk");
  EXPECT_TRUE(dialog.isVisible());
  EXPECT_THAT(user.asked, testing::ElementsAre(testing::StartsWith("walk.mcp already exists.")));
}

TEST_F(FileDialogTest, TakesQuotationMarksForAPartOfTheName) {
  using enum FileRequest::Purpose;
  // Saving comes first because the file is written at the end of each round, and the two rounds
  // that open a file need it to exist.
  for (const FileRequest::Purpose purpose : {kSave, kOpen, kOpenSeveral}) {
    request_.purpose = purpose;
    // The round before left the chosen file in path, so it is set back to the folder.
    request_.path = folder_.path();
    InNextDialog([](QWidget* dialog) { Choose(dialog, "My \"best\" show.mcp"); });
    ASSERT_TRUE(GetPrompt().ChooseFile(request_));
    EXPECT_EQ(request_.path, folder_ / "My \"best\" show.mcp");
    WriteContent(request_.path, "");
  }
  WriteContent(folder_ / "a.mcp", "");
  // The purpose is still kOpenSeveral from the last round of the loop. Here the quotation marks
  // separate two names, while the single name above kept them, although the purpose was the same.
  InNextDialog([](QWidget* dialog) { Choose(dialog, "\"a.mcp\" \"b.mcp\""); });
  request_.path = folder_.path();
  WriteContent(folder_ / "b.mcp", "");
  ASSERT_TRUE(GetPrompt().ChooseFile(request_));
  EXPECT_EQ(request_.paths, (std::vector<std::string>{folder_ / "a.mcp", folder_ / "b.mcp"}));
}

TEST_F(FileDialogTest, TakesTheExtensionOfTheChosenFilter) {
  request_.filters = {*DataFileFilter(DataKind::kCalibration), *DataFileFilter(DataKind::k2DTake)};
  request_.filter = 1;
  InNextDialog([](QWidget* dialog) { Choose(dialog, "walk.PT2"); });
  ASSERT_TRUE(GetPrompt().ChooseFile(request_));
  // The chosen filter has the extension ".pt2". "PT2" in capitals doesn't count as that extension,
  // so it stays in the name and the proper one is added.
  EXPECT_EQ(request_.path, folder_ / "walk.PT2.pt2");

  // The round with false has to come first: it needs filter 1 as set above, and the round with
  // true changes it to 0. "room.cal" becomes "room.cal.pt2" when the filter decides, and stays as
  // typed when the name does.
  for (const bool name_decides : {false, true}) {
    request_.name_decides_kind = name_decides;
    InNextDialog([](QWidget* dialog) { Choose(dialog, "room.cal"); });
    ASSERT_TRUE(GetPrompt().ChooseFile(request_));
    EXPECT_EQ(request_.path, folder_ / (name_decides ? "room.cal" : "room.cal.pt2"));
    EXPECT_EQ(request_.filter, name_decides ? 0 : 1);
  }
}

// The dialog starts with FBX chosen. Typing ".bvh" has to move both the filter and the export
// type, or the file would be written in another format than its name says.
TEST_F(FileDialogTest, ATypedExtensionAlsoChoosesItsOptions) {
  request_.filters = {*DataFileFilter(DataKind::kBvh), *DataFileFilter(DataKind::kFbx)};
  request_.filter = 1;
  request_.name_decides_kind = true;
  request_.panel = FilePanel::kExport;
  request_.options.exporting.type = DataKind::kFbx;
  InNextDialog([](QWidget* dialog) { Choose(dialog, "walk.bvh"); });
  ASSERT_TRUE(GetPrompt().ChooseFile(request_));
  EXPECT_EQ(request_.path, folder_ / "walk.bvh");
  EXPECT_EQ(request_.filter, 0);
  EXPECT_EQ(request_.options.exporting.type, DataKind::kBvh);
}

// Each proposal belongs to the filter at the same place. As long as the name is a proposal,
// changing the type swaps it for the other one, "(1)" included; after the user has typed
// "mine.bvh", only the extension changes.
TEST_F(FileDialogTest, ProposesForEachTypeWhatIsFreeForItUntilTheUserTypesAName) {
  request_.path = folder_ / "walk(1).bvh";
  request_.proposals = {request_.path, folder_ / "walk.c3d"};
  request_.filters = {*DataFileFilter(DataKind::kBvh), *DataFileFilter(DataKind::kC3d)};
  CCustomFileDialog dialog(request_, nullptr);
  dialog.show();
  auto* const name = dialog.findChild<QLineEdit*>("fileNameEdit");
  auto* const types = dialog.findChild<QComboBox*>("fileTypeCombo");
  PressKey(types, Qt::Key_Down);
  EXPECT_EQ(name->text(), "walk.c3d");
  PressKey(types, Qt::Key_Up);
  EXPECT_EQ(name->text(), "walk(1).bvh");
  name->setText("mine.bvh");
  PressKey(types, Qt::Key_Down);
  EXPECT_EQ(name->text(), "mine.c3d");

  // Starts from the second type, to show that the first one's proposal is found from there too and
  // isn't made from "walk.c3d", which would give "walk.bvh".
  request_.filter = 1;
  request_.path = request_.proposals[1];
  CCustomFileDialog second(request_, nullptr);
  second.show();
  PressKey(second.findChild<QComboBox*>("fileTypeCombo"), Qt::Key_Up);
  EXPECT_EQ(second.findChild<QLineEdit*>("fileNameEdit")->text(), "walk(1).bvh");
}

TEST_F(FileDialogTest, ChangesTitleAndCommentsOnlyWithOk) {
  // Cancelling comes first, so that the second round still finds "Old" in the field. Comments that
  // nobody touched keep their line break in both rounds.
  for (const bool ok : {false, true}) {
    InNextDialog([ok](QWidget* dialog) {
      EXPECT_EQ(dialog->findChild<QLineEdit*>("1478")->text(), "Old");
      TypeInto(dialog->findChild<QLineEdit*>("1478"), "New");
      ok ? Choose(dialog, "a") : static_cast<QDialog*>(dialog)->reject();
    });
    EXPECT_EQ(GetPrompt().ChooseFile(request_), ok);
    EXPECT_EQ(request_.options.title, ok ? "New" : "Old");
    EXPECT_EQ(request_.options.comments, "Two\nlines");
  }
}

TEST_F(FileDialogTest, TheTitleFollowsTheNameUntilItIsEditedAndTheFileLiesWhereItWasNamed) {
  // Set before the dialog is built, so that a folder derived from HOME lies within the test's own.
  setenv("HOME", folder_.path().c_str(), 1);
  request_.path = "Untitled.mcp";
  request_.options = {.title = "Untitled", .title_follows_name = true};
  CCustomFileDialog dialog(request_, nullptr);
  dialog.show();
  // "Untitled.mcp" names no folder, so the one that the dialog opens in is noted here and the
  // finished path is compared with it.
  const std::string usual = dialog.directory().path().toStdString();
  auto* const name = dialog.findChild<QLineEdit*>("fileNameEdit");
  auto* const title = dialog.findChild<QLineEdit*>("1478");
  name->setText("Studio day.v2");
  EXPECT_EQ(title->text(), "Studio day.v2");
  // From here on the title is the user's: the name entered next must not replace "Tuesday".
  TypeInto(title, "Tuesday");
  Choose(&dialog, "Studio day");
  EXPECT_EQ(dialog.GetRequest().options.title, "Tuesday");
  EXPECT_EQ(dialog.GetRequest().path, usual + "/Studio day.mcp");
}

TEST_F(FileDialogTest, LetsTheUserPointToAFileThatHasMoved) {
  WriteContent(folder_ / "here.cal", "");
  std::string path = "/gone/away.cal";
  InNextDialog([this](QWidget* dialog) {
    // The title can't be edited while a file is being opened.
    EXPECT_FALSE(dialog->findChild<QWidget*>("1478")->isEnabled());
    Choose(dialog, QString::fromStdString(folder_ / "here.cal"));
  });
  EXPECT_TRUE(PromptOpenDataFile(DataKind::kCalibration, path));
  EXPECT_EQ(path, folder_ / "here.cal");
  EXPECT_FALSE(PromptOpenDataFile(DataKind::kBvh, path));
}

TEST(ExportPanel, OffersWhatTheFormatAndTheDocumentAllow) {
  ExportOptions options;
  ExportPanel panel(options,
                    {.bodies = {{3, "Walker", 26}}, .has_face = true, .takes = {{"a"}, {"b"}}});
  panel.Open()->show();
  // isVisible is false for a child of a window that isn't shown, which is why the panel is shown
  // before anything is asked of it.
  const auto offered = [&](int id) { return panel.Item(id)->isVisible(); };
  // The id of the only body is stored, not its place in the list, which would be 0.
  EXPECT_EQ(options.bvh.skeleton, 3);
  EXPECT_TRUE(offered(1452));  // toes
  EXPECT_FALSE(offered(1453));

  panel.ShowOptions(DataKind::kC3d);
  EXPECT_TRUE(offered(1453));  // no head movement
  EXPECT_FALSE(offered(1452));

  panel.ShowOptions(DataKind::kFbx);
  EXPECT_FALSE(panel.Item(1443)->isEnabled());  // frames mean nothing for all takes
  panel.Item<QComboBox>(1587)->setCurrentText("b");
  panel.Item<QComboBox>(1586)->setCurrentText("Walker");
  // The take is stored by its place, so "b" is 1, whereas the skeleton is stored by its id, 3.
  EXPECT_EQ(std::pair(options.fbx.take, options.fbx.skeleton), std::pair(1, 3));
  EXPECT_TRUE(panel.Item(1443)->isEnabled());

  EXPECT_FALSE(offered(1589));
  // The notice 1589 belongs to skeletons written without tracks. This click brings it up, and the
  // click on 1454 takes it away again, as no skeleton is left to stand still.
  panel.Item<QCheckBox>(1455)->click();  // tracks
  EXPECT_TRUE(offered(1589)) << "skeletons will stand still";
  panel.Item<QCheckBox>(1454)->click();
  EXPECT_FALSE(offered(1589)) << "without skeletons";
}

TEST(ExportPanel, OffersForFbxOnlyWhoIsWrittenThere) {
  // Differs from an ordinary skeleton just in its type code, by which the panel can tell a skinned
  // mesh apart.
  struct StandInCharacter : CSkeleton2 {
    SceneItemType GetTypeCode() const override { return SceneItemType::kSkinnedMesh; }
  };
  // The calls below take no document argument, so this one has to exist before skeletons are added
  // and choices are collected, and must outlive both.
  CMoCapDoc document;
  const auto add = [](const std::shared_ptr<CSkeleton2>& model, const char* name) {
    model->SetName(name);
    DocAddSkeleton(model);
  };
  const auto character = std::make_shared<StandInCharacter>();
  for (int32_t id = 1; id <= 24; ++id) {
    character->AddBone(std::make_shared<CBone2>(id, "Bone", CVector3{}), character->GetRootBone());
  }
  add(character, "Ogre");
  add(LoadSkeletonTemplate(SkeletonTemplate::kRigidBody), "Sword");
  add(LoadSkeletonTemplate(SkeletonTemplate::kSkeleton), "Anna");

  ExportOptions options{.type = DataKind::kFbx};
  ExportPanel panel(options, ExportChoices::OfDocument());
  panel.Open();
  const auto offered = [&](int id) {
    const auto* const list = panel.Item<QComboBox>(id);
    QStringList names;
    for (int i = 0; i < list->count(); ++i) names << list->itemText(i);
    return names.join(", ").toStdString();
  };
  // The skinned mesh and the rigid body are left out for FBX. The BVH list has all three in the
  // order in which they were added.
  EXPECT_EQ(offered(1586), "All Skeletons, Anna");
  EXPECT_EQ(offered(1585), "Ogre, Sword, Anna") << "for BVH";
}

TEST(ExportPanel, HasNoHeadingForAFormatWithoutOptions) {
  ExportOptions options{.type = DataKind::kTrc};
  ExportPanel panel(options, {});
  panel.Open()->show();
  const auto has_heading = [&] { return panel.Item(1588)->isVisible(); };
  EXPECT_FALSE(has_heading());
  panel.ShowOptions(DataKind::kC3d);
  EXPECT_TRUE(has_heading());
}

// Take "a" has rate 120 and marks 10 to 50, take "b" rate 100 and marks 700 to 800. The panel
// writes these into the one span that all formats share.
TEST(ExportPanel, ProposesTheRateAndTheFramesOfTheTake) {
  ExportOptions options{.take = 0, .span = {10, 50, 120}, .fbx = {.take = 0}};
  ExportPanel panel(options, {.takes = {{"a", {120, 601, 10, 50}}, {"b", {100, 900, 700, 800}}}});
  panel.Open()->show();
  EnterInto(panel.Item(1445), "601");
  EXPECT_EQ(options.span.end_frame, 601) << "beyond the marks";

  panel.ShowOptions(DataKind::kFbx);
  // Both formats refer to take 0, so switching keeps the 601 just entered. Choosing "b" replaces
  // the whole span, and going back to C3D brings take 0 again with its marks, so the 601 is gone.
  EXPECT_EQ(options.span, TakeSpan(10, 601, 120));
  panel.Item<QComboBox>(1587)->setCurrentText("b");
  EXPECT_EQ(options.span, TakeSpan(700, 800, 100));
  panel.ShowOptions(DataKind::kC3d);
  EXPECT_EQ(options.span, TakeSpan(10, 50, 120));

  EnterInto(panel.Item(1441), "60");
  panel.ShowOptions(DataKind::kFbx);
  // FBX still has "b" chosen, whose own rate is 100. A rate entered by the user outlasts the
  // change of take.
  EXPECT_EQ(options.span.frame_rate, 60) << "which the user has entered";
}

TEST(ExportPanel, OffersNoChoiceOfAllTakesWithAFixedRange) {
  ExportOptions options{.type = DataKind::kFbx, .fixed_frame_range = true};
  ExportPanel panel(options, {.takes = {{"a"}, {"b"}}});
  panel.Open();
  // findText gives -1 for a text that isn't in the list. Without that entry the first take is
  // chosen, and the end frame can't be edited.
  EXPECT_EQ(panel.Item<QComboBox>(1587)->findText("All Tracks"), -1);
  EXPECT_EQ(options.fbx.take, 0);
  EXPECT_FALSE(panel.Item(1445)->isEnabled());
}

}  // namespace
