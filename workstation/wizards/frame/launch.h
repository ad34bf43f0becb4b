#pragma once

#include <QString>
#include <functional>
#include <initializer_list>

#include "workstation/ui/command_hub.h"

class CWizardMainDlg;

// Lets these commands start a wizard at that page, unless one is running. They first offer to save
// a 3D take that was edited; Cancel there starts nothing.
void HandleWizardCommands(CWizardMainDlg& frame, CommandHub& hub,
                          std::initializer_list<Command> commands, int start_page_id,
                          const QString& title, const std::function<void()>& started = {});
