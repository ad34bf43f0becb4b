/*
 * Tests the synchronisation command against a fake device. One test closes and reopens the dialog
 * and then waits for a new device to appear in it; the other changes the settings beneath an open
 * dialog and tells the main window by a message.
 */
#include "workstation/shell/frame/sync_command.h"

#include <gtest/gtest.h>

#include <QComboBox>
#include <QLabel>

#include "workstation/calibration-modules/testing/fake_sync_device.h"
#include "workstation/calibration-modules/windows/module_windows.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/testing/parts_for_tests.h"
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
  // The pointer is from before the closing, so this fails if the second command shows a new dialog
  // instead of the first.
  EXPECT_TRUE(dialog->isVisible());
  FakeSyncDevice::Connect();
  // The device was connected after the dialog had opened, so its name can only come from a later
  // update.
  EXPECT_TRUE(
      WorkUntil([&] { return dialog->findChild<QLabel*>("7202")->text().endsWith("Fake 1"); }));
  Vistrel::CameraManager::DestroyInstance();
}

TEST(SyncCommand, ShowsWhatAProjectHasBrought) {
  const FakeInputManager no_network;
  PlugInModuleWindows();
  CallNotes notes;
  WindowParts parts = MakeNotingParts(notes);
  CMainFrame frame(parts, nullptr);
  CMoCapDoc document;
  cModuleSynchronization::SetWindowMaker({});
  FakeSyncDevice::Connect();
  frame.GetCommands().Run(Command::kSynchronization);
  const auto* const mode = frame.findChild<QComboBox*>("7228");
  EXPECT_EQ(mode->currentIndex(), 0);

  // The box already shows index 0, so the change has to reach a dialog that is filled and open.
  Vistrel::CameraManager::X().ApplySyncSettings({.mode = eSyncMode::kCustom});
  frame.PostMessage(HostMessage::kSyncSettingsChanged);
  EXPECT_TRUE(WorkUntil([&] { return mode->currentIndex() == 1; }));
  Vistrel::CameraManager::DestroyInstance();
}

}  // namespace
