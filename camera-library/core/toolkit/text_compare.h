#pragma once

#include <string_view>

// Both fold the letters A to Z only, whatever the locale.
bool CaselessStringEqual(std::string_view a, std::string_view b);
// True for an empty needle in any haystack that isn't empty; an empty haystack contains nothing.
bool CaselessContains(std::string_view needle, std::string_view haystack);
