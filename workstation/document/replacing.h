#pragma once

#include <functional>
#include <optional>
#include <string>

#include "workstation/doors/host.h"

// Where something is saved that lies in this file: there, but for a file that another program has
// written since it was opened. Then the user chooses a new file beside it, or to replace it, or not
// to save. Nothing in the last case, and when nobody is there to be asked.
std::optional<std::string> AskBeforeReplacing(const std::string& own_file);
std::optional<std::string> AskBeforeReplacing(const std::string& own_file,
                                              const std::string& new_file);

// What is asked before something is lost: it has changed since it was saved in this file, or lies
// there no more.
std::string SaveQuestion(const std::string& file, bool is_file_lost);

// Asks this, and has what would be lost saved in the file or in the one that AskBeforeReplacing
// gives. kCancel also when that fails, which the user is told.
Answer OfferToSaveIn(const std::string& file, const std::string& question,
                     const std::function<void(const std::string&)>& save);
