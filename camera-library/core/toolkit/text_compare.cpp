/*
 * Compares and searches text through one predicate that folds A to Z by arithmetic and leaves
 * other bytes alone.
 */
#include "camera-library/core/toolkit/text_compare.h"

#include <algorithm>

namespace {
char Fold(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }
bool SameLetter(char a, char b) { return Fold(a) == Fold(b); }
}  // namespace

bool CaselessStringEqual(std::string_view a, std::string_view b) {
  // With both ends given, equal also compares the lengths, so "abc" and "abcd" differ.
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), SameLetter);
}

bool CaselessContains(std::string_view needle, std::string_view haystack) {
  if (haystack.empty()) return false;
  return needle.empty() || std::search(haystack.begin(), haystack.end(), needle.begin(),
                                       needle.end(), SameLetter) != haystack.end();
}
