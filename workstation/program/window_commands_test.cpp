/*
 * Starts the whole application on an empty project and runs the commands numbered below kExit,
 * once in the capture mode and once in the edit mode. A simulated user rejects modal dialogs
 * meanwhile, and the event loop turns after each command that ran. What the user was told and the
 * counts of takes and skeletons show whether a command did more than it should.
 */
#include <gmock/gmock.h>

#include <QDialog>
#include <string>
#include <vector>

#include "workstation/base/settings.h"
#include "workstation/base/text.h"
#include "workstation/doors/doc.h"
#include "workstation/program/window_parts.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/mocap_app.h"
#include "workstation/ui/document_session.h"
#include "workstation/ui/testing/scripted_prompt.h"

namespace {

using testing::HasSubstr;

// Cancels whatever comes up.
class ImpatientUser : public ScriptedPrompt {
 public:
  ImpatientUser() {
    // A modal dialog runs an event loop of its own, in which this timer still fires. Without it
    // the first such dialog would hold up the test forever.
    QObject::connect(&watch_, &QTimer::timeout, [] {
      auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
      if (dialog != nullptr) dialog->reject();
    });
    watch_.start(10);
  }

 private:
  QTimer watch_;
};

// Every one that is enabled, in the capture mode and in the edit mode.
TEST(WindowCommands, AreHarmlessInAnEmptyProject) {
  setenv("VISTREL_NETWORK_ADAPTERS", "127.13.99.1/24", 1);
  // Projects of other tests are gone.
  for (int file = 1; file <= DocumentSession::kRecentFileCount; ++file) {
    GetSettings().SetString(Format("File%d", file), "", "Recent File List");
  }
  ImpatientUser user;
  CMoCapApp application;
  WindowParts parts = MakeWindowParts();
  ASSERT_TRUE(application.InitInstance(parts, {}));
  const auto draw_frames = [&application] {
    // Ends the loop that Run() starts next, after about 20 ms.
    QTimer::singleShot(20, [] { QCoreApplication::exit(); });
    application.Run();
  };

  CommandHub& commands = GetMainFrame()->GetCommands();
  for (const AppMode mode : {AppMode::kCapture, AppMode::kEdit}) {
    user.told.clear();
    int count = 0;
    for (int id = 1; id < static_cast<int>(Command::kExit); ++id) {
      // Set anew for each command, as the one before may have changed it.
      SetAppMode(mode);
      if (!commands.Run(Command{id})) continue;
      ++count;
      draw_frames();
      GetMainFrame()->AbandonWizard();
    }
    EXPECT_GT(count, 60);
    EXPECT_THAT(user.told,
                testing::ElementsAre(HasSubstr("needs to be trajectorized"),
                                     HasSubstr("UpdateServer"), HasSubstr("UpdateServer")));
    EXPECT_EQ(DocGet2DTakeCount() + DocGet3DTakeCount(true) + DocGetSkeletonCount(), 0);
  }
  application.ExitInstance();
}

}  // namespace
