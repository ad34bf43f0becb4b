/*
 * Tests that a stored window layout returns at the next start, by building the main window anew
 * for each run within one process. RunWithLayout stands for one run, and only the settings carry
 * the layout from one to the next. The last test writes the stored bytes by hand to try values
 * that the program itself wouldn't store.
 */
#include "workstation/shell/frame/window_layout.h"

#include <gmock/gmock.h>

#include <QScreen>
#include <QtEndian>

#include "workstation/base/settings.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/bars/status_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/testing/parts_for_tests.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

// One run of the program, from its start.
struct RunWithLayout {
  RunWithLayout() {
    frame.RestoreLayout();
    frame.show();
    QApplication::processEvents();
  }
  // The mode is shared by the whole process. Without this, the edit mode of the first run would
  // still be on in the second, and the test couldn't tell that the layout had restored it.
  ~RunWithLayout() { SetAppMode(AppMode::kCapture); }
  QDockWidget& Pane(const char* title) { return *frame.findChild<QDockWidget*>(title); }

  // The frame uses the parts, so they are made before it and end after it.
  WindowParts parts = MakeQuietParts();
  CMainFrame frame{parts, nullptr};
  CMoCapDoc document;
};

class DefaultLayout : public testing::Test {
 protected:
  // The settings outlast a test, so the layout is emptied for the next one.
  ~DefaultLayout() override { GetSettings().SetString("GuiSettings", ""); }

  static QByteArray StoredBytes() {
    return QByteArray::fromHex(GetSettings().GetString("GuiSettings", "").c_str());
  }

  ScriptedPrompt prompt_;
};

TEST_F(DefaultLayout, ComesBackAtTheNextStart) {
  const QRect window(20, 30, 900, 700);
  const QRect assets(150, 60, 400, 600);
  {
    RunWithLayout run;
    run.frame.setGeometry(window);
    run.Pane("Assets").setFloating(true);
    run.Pane("Assets").setGeometry(assets);
    for (const Command command : {Command::kSettingsPane, Command::kStatusBar, Command::kFpsBar,
                                  Command::kEditMode, Command::kSetLayoutAsDefault}) {
      run.frame.GetCommands().Run(command);
    }
    EXPECT_TRUE(StoredBytes().isEmpty()) << "the answer was No";
    prompt_.answers = {Answer::kYes};
    run.frame.GetCommands().Run(Command::kSetLayoutAsDefault);
  }
  const QByteArray bytes = StoredBytes();
  ASSERT_EQ(bytes.size(), 400);
  std::vector<int32_t> numbers(22);
  qFromLittleEndian<int32_t>(bytes.data(), std::ssize(numbers), numbers.data());
  // Rectangles are stored as edges: 20 + 900 = 920 and 30 + 700 = 730, then 150 + 400 = 550 and 60
  // + 600 = 660. The 2 at tag 6 is a floating pane, the 0 at tag 11 a hidden one.
  EXPECT_THAT(numbers, testing::ElementsAre(1, 0, 2, 20, 3, 30, 4, 920, 5, 730, 6, 2, 7, 150, 8, 60,
                                            9, 550, 10, 660, 11, 0));
  EXPECT_EQ(bytes.mid(200), QByteArray(200, 0));

  RunWithLayout run;
  EXPECT_EQ(run.frame.frameGeometry(), window);
  EXPECT_TRUE(run.Pane("Assets").isFloating() && run.Pane("Assets").isVisible());
  EXPECT_EQ(run.Pane("Assets").frameGeometry(), assets);
  EXPECT_FALSE(run.Pane("Settings").isVisible());
  EXPECT_TRUE(run.frame.GetModeBar().isVisible());
  EXPECT_FALSE(run.frame.GetStatusPanes().isVisible());
  EXPECT_FALSE(run.parts.scene_pane->IsStatusDialogShown());
  EXPECT_EQ(CurrentAppMode, AppMode::kEdit);
}

TEST_F(DefaultLayout, AMaximisedWindowComesBackAsOne) {
  prompt_.answers = {Answer::kYes};
  {
    RunWithLayout run;
    ASSERT_TRUE(run.frame.isMaximized()) << "as at the first start";
    run.frame.GetCommands().Run(Command::kSetLayoutAsDefault);
  }
  // The first run has ended with its block, so there are never two main windows at once.
  EXPECT_TRUE(RunWithLayout().frame.isMaximized());
}

TEST_F(DefaultLayout, StaysOnTheScreenAndTakesTheLastWordOfEachKnownTag) {
  // Tag 6 comes twice and its last value, 2, makes the pane float. The tags -3 and 99 are unknown.
  // The rectangle is 400 wide, begins at 9000 and reaches down to the limit of 1,000,000, so it
  // has to be both moved and shrunk.
  const int pairs[][2] = {{6, 0},    {-3, 1},   {99, 1},   {6, 2},
                          {7, 9000}, {8, -700}, {9, 9400}, {10, INT32_MAX}};
  QByteArray bytes(sizeof pairs, 0);
  qToLittleEndian<int32_t>(pairs, sizeof pairs / 4, bytes.data());
  GetSettings().SetString("GuiSettings", bytes.toHex().toStdString());

  RunWithLayout run;
  const QRect screen = run.frame.screen()->availableGeometry();
  EXPECT_EQ(run.frame.size(), screen.size()) << "it has no rectangle";
  EXPECT_TRUE(run.Pane("Assets").isFloating() && run.Pane("Assets").isVisible());
  EXPECT_TRUE(screen.contains(run.Pane("Assets").frameGeometry()));
  // Tag 11 isn't among the pairs, so this pane keeps its default, docked.
  EXPECT_TRUE(run.Pane("Settings").isVisible());
  EXPECT_FALSE(DecodeWindowLayout(bytes.left(4)));
}

}  // namespace
