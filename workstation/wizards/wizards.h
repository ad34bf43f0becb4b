#pragma once

#include <memory>

#include "workstation/wizards/frame/wizard_main.h"

// The frame with the pages of all wizards. The main window's commands start them.
std::unique_ptr<CWizardMainDlg> MakeWizards(CMainFrame& main_frame);
