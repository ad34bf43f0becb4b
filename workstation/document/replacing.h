#pragma once

#include <functional>
#include <optional>
#include <string>

#include "workstation/doors/host.h"

// Where something is saved that lies in this file: there, but for a file that another program has
// written since it was opened. Then the user chooses a new file beside it, or to replace it, or not
// to save. Nothing in the last case, and when nobody is there to be asked.
std::optional<std::string> AskBeforeReplacing(const std::string& own_file);

// Before changes are lost: asks whether they are to be saved in this file, and has them saved there
// or in the one that AskBeforeReplacing gives. kCancel also when that fails, which the user is
// told.
Answer OfferToSaveIn(const std::string& file, const std::function<void(const std::string&)>& save);
