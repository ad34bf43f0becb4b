#pragma once

#include <optional>
#include <string>

#include "workstation/data/takes-2d/point_set_take.h"

// The 2D takes that wizards work on. Whatever fails here is told to the user.

// Makes this ".pt2" the document's current take, in edit mode and with its cameras as the active
// ones; a file that the project has already doesn't join it again. Returns its frames. Empty, with
// the document as it was, for no name, another extension, and a missing or damaged file.
std::optional<C2DTakeBody> LoadWizardTake(const std::string& path);

// Whether there is a take that a wizard has recorded for itself, which goes with the wizard.
bool HasScratchTake();

// Ends the scratch take that is being recorded. A take of the main window goes on.
void EndScratchTake();

// Drops what the wizard has recorded. The project's take from before is the current one again.
void RemoveScratchTakes();

// Asks for a name and saves the scratch take, which stays what it is. Without a name there is no
// file. False when it can't be written, and the page is to stay.
bool SaveScratchTake(const std::string& dialog_title, const std::string& proposed_name);

// Lets the user choose a ".pt2" to load; the path stays when the dialog is cancelled.
void BrowseForTake(std::string& path, const std::string& proposed_name);
