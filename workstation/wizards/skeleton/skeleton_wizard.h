#pragma once

#include "workstation/wizards/frame/wizard_main.h"

class CommandHub;

// The wizard that fits a skeleton to a performer, or corrects an existing one.

void AddSkeletonPages(CWizardMainDlg& frame, WizardPages& pages);
void HandleSkeletonCommands(CWizardMainDlg& frame, CommandHub& commands);

// Starts it at the height page, with a copy of the document's skeleton. Nothing happens while a
// wizard runs, and for an index that has none.
void EditSkeletonInWizard(CWizardMainDlg& frame, int index);
