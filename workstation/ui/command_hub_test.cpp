/*
 * Drives CommandHub by number with Run, through triggered QActions and by key, and checks what its
 * menus show. The tests register lambdas with Handle, some with a second one that fills in the
 * CommandState, and count or list what ran. The tests on keys need an active window first. The
 * last test leaves the hub aside and checks the icons that FindCommandLook names.
 */
#include "workstation/ui/command_hub.h"

#include <gmock/gmock.h>

#include <QAction>
#include <QLineEdit>
#include <QMenu>
#include <QTest>

#include "workstation/base/archive.h"
#include "workstation/ui/icons.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

using testing::ElementsAre;

TEST(CommandHub, PassesWhatItDoesNotHandleFromPaneToFrameToApplication) {
  CommandHub application;
  CommandHub frame(nullptr, &application);
  CommandHub pane(nullptr, &frame);
  std::vector<std::string> ran;
  application.Handle(Command::kNewProject, [&] { ran.push_back("application"); });
  frame.Handle(Command::kResetView, [&] { ran.push_back("frame"); });
  pane.Handle(Command::kResetView, [&] { ran.push_back("pane"); });

  // 57600 is kNewProject and 33067 is kResetView. The first passes pane and frame, which have no
  // handler for it; the second stops at whichever of the two is asked.
  EXPECT_TRUE(pane.Run(57600));
  EXPECT_TRUE(pane.Run(33067));
  EXPECT_TRUE(frame.Run(33067));
  EXPECT_FALSE(pane.Run(Command::kUndo));
  EXPECT_THAT(ran, ElementsAre("application", "pane", "frame"));
}

TEST(CommandHub, RefusesADisabledCommandBeforeItsActionHasHeardOfIt) {
  CommandHub hub;
  bool enabled = true;
  int runs = 0;
  hub.Handle(
      Command::kRecord, [&] { ++runs; }, [&](CommandState& s) { s.enabled = enabled; });
  QAction* const action = hub.GetAction(Command::kRecord);
  // The action was made while the command was enabled, so the hub has to ask for the state again
  // at the trigger.
  enabled = false;
  action->trigger();
  EXPECT_EQ(runs, 0);

  enabled = true;
  EXPECT_TRUE(WorkUntil([&] { return action->isEnabled(); }));
}

TEST(CommandHub, ShowsTheRealStateAfterACommandThatChangedNothing) {
  CommandHub hub;
  hub.Handle(
      Command::kEditMode, [] {}, [](CommandState& state) { state.checked = false; });
  // Qt flips a checkable action before it reports the trigger, so the hub has to put the mark back
  // to what the state lambda says.
  hub.GetAction(Command::kEditMode)->trigger();
  EXPECT_FALSE(hub.GetAction(Command::kEditMode)->isChecked());
}

TEST(CommandHub, HidesAMenuUntilOneOfItsCommandsWorks) {
  CommandHub hub;
  QMenu menu("&Edit");
  hub.FillMenu(&menu, std::array{Command::kUndo, kSeparator, Command::kTrajectorize});
  EXPECT_FALSE(menu.menuAction()->isVisible());

  hub.Handle(Command::kUndo, [] {});
  hub.UpdateActions();
  EXPECT_TRUE(menu.menuAction()->isVisible());
  EXPECT_EQ(menu.actions().front()->text(), "&Undo");
  EXPECT_FALSE(menu.actions().back()->isVisible());
}

TEST(CommandHub, TurnsAnErrorIntoOneMessage) {
  ScriptedPrompt user;
  CommandHub hub;
  hub.Handle(Command::kSaveProject, [] { throw ArchiveFileError("The disk is full."); });
  hub.GetAction(Command::kSaveProject)->trigger();
  EXPECT_THAT(user.told, ElementsAre("The disk is full."));
}

TEST(CommandHub, LeavesATextFieldItsOwnKeys) {
  QWidget window;
  QLineEdit field(&window);
  CommandHub hub(&window);
  int undone = 0, saved = 0;
  hub.Handle(Command::kUndo, [&] { ++undone; });
  hub.Handle(Command::kSaveProject, [&] { ++saved; });
  window.show();
  window.activateWindow();
  field.setFocus();
  // Focus arrives only once the window is active; keys sent earlier could miss the field.
  ASSERT_TRUE(WorkUntil([&] { return field.hasFocus(); }));

  QTest::keyClicks(&field, "x");
  // The field takes this one as its own undo, which removes the x. It has no use for Ctrl+S, so
  // that reaches the hub.
  QTest::keyClick(&field, Qt::Key_Z, Qt::ControlModifier);
  QTest::keyClick(&field, Qt::Key_S, Qt::ControlModifier);
  EXPECT_EQ(field.text(), "");
  EXPECT_EQ(undone, 0);
  EXPECT_EQ(saved, 1);

  window.setFocus();
  QTest::keyClick(&window, Qt::Key_Z, Qt::ControlModifier);
  EXPECT_EQ(undone, 1);
}

TEST(CommandHub, RunsByItsKeyWhatHasOnlyJustBecomePossible) {
  QWidget window;
  CommandHub hub(&window);
  bool can_undo = false;
  int undone = 0;
  hub.Handle(
      Command::kUndo, [&] { ++undone; }, [&](CommandState& state) { state.enabled = can_undo; });
  window.show();
  window.activateWindow();
  ASSERT_TRUE(WorkUntil([&] { return QApplication::activeWindow() == &window; }));
  // Nothing announces the change, and Qt runs no shortcut of a disabled action, so the key press
  // itself has to bring the state up to date.
  can_undo = true;
  QTest::keyClick(&window, Qt::Key_Z, Qt::ControlModifier);
  EXPECT_EQ(undone, 1);
}

TEST(CommandLooks, NameOnlyIconsThatShowSomething) {
  int icons = 0;
  for (int number = 0; number < 0x10000; ++number) {
    const std::optional<CommandLook> look = FindCommandLook(Command{number});
    if (!look || look->icon == nullptr) continue;
    const QImage picture = ThemeIcon(look->icon).pixmap(16).toImage();
    // A copy keeps size and format, so only the pixels can differ.
    QImage blank = picture;
    blank.fill(Qt::transparent);
    EXPECT_NE(picture, blank) << look->icon;
    ++icons;
  }
  // Without this, a table that named no icons would pass.
  EXPECT_GT(icons, 0);
}

}  // namespace
