/*
 * Binds commands to the start of a wizard, which two checks can still call off before the frame is
 * created.
 */
#include "workstation/wizards/frame/launch.h"

#include "workstation/document/items/data_commands.h"
#include "workstation/document/take_command.h"
#include "workstation/wizards/frame/wizard_main.h"

void HandleWizardCommands(CWizardMainDlg& frame, CommandHub& hub,
                          std::initializer_list<Command> commands, int start_page_id,
                          const QString& title, const std::function<void()>& started) {
  // The handlers outlive this call, so they copy everything but the frame, which must outlive
  // them.
  const auto start = [=, &frame] {
    if (!DataCommands::MayDropFrames() || !DocPromptSaveChanges()) return;
    if (frame.Create(start_page_id, title) && started) started();
  };
  for (const Command command : commands) {
    hub.Handle(command, start,
               [&frame](CommandState& state) { state.enabled = frame.GetWindow() == nullptr; });
  }
}
