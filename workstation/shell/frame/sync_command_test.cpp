#include "workstation/shell/frame/sync_command.h"

#include <gtest/gtest.h>

#include <QLabel>

#include "workstation/calibration-modules/testing/fake_sync_device.h"
#include "workstation/calibration-modules/windows/module_windows.h"
#include "workstation/ui/command_hub.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

TEST(SyncCommand, OpensOneDialogAndKeepsItUpToDate) {
  const FakeInputManager no_network;
  PlugInModuleWindows();
  QWidget frame;
  CommandHub commands(&frame, nullptr);
  const SyncCommand command(&frame, commands);
  cModuleSynchronization::SetWindowMaker({});

  commands.Run(Command::kSynchronization);
  auto* const dialog = frame.findChild<QWidget*>("7005");
  dialog->close();
  commands.Run(Command::kSynchronization);
  EXPECT_TRUE(dialog->isVisible());
  FakeSyncDevice::Connect();
  EXPECT_TRUE(
      WorkUntil([&] { return dialog->findChild<QLabel*>("7202")->text().endsWith("Fake 1"); }));
  Vistrel::CameraManager::DestroyInstance();
}

}  // namespace
