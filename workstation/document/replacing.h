#pragma once

#include <optional>
#include <string>

// Where something is saved that lies in this file: there, but for a file that another program has
// written since it was opened. Then the user chooses a new file beside it, or to replace it, or not
// to save. Nothing in the last case, and when nobody is there to be asked.
std::optional<std::string> AskBeforeReplacing(const std::string& own_file);
