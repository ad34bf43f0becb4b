#pragma once

#include <optional>
#include <string>
#include <vector>

// Looks at every place of the main window that shows something of a take, and tells in a sentence
// each what doesn't belong to the take that is played, or to its frame. The film is to be the one
// that the user has chosen himself, if he has.
std::vector<std::string> FindWhatDoesNotBelongTogether(
    const std::optional<std::string>& chosen_film);

// Refreshes all controls, and tells which of them have shown something else before.
std::vector<std::string> FindOldTexts();

// "nothing" while there is none.
std::string GetShownFilm();
// 0 while none is played.
int GetPlayedTakeId();
