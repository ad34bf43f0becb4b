#pragma once

#include <cstdarg>
#include <optional>
#include <string>
#include <string_view>

// Caseless comparison of names and paths, ASCII letters only.
#include "camera-library/core/toolkit/text_compare.h"

// All text in the workstation is UTF-8 in a std::string. These convert it where files and peers
// want something else. Nothing here depends on the locale, and nothing throws: what isn't valid
// becomes U+FFFD.
std::u16string Utf8ToUtf16(std::string_view text);
std::string Utf16ToUtf8(std::u16string_view text);

// The 8-bit code page of older files and of some exports. Characters that it doesn't have become
// "?".
std::string Utf8ToWindows1252(std::string_view text);
std::string Windows1252ToUtf8(std::string_view text);

// printf into a string, always with a decimal point.
[[gnu::format(printf, 1, 2)]] std::string Format(const char* format, ...);
[[gnu::format(printf, 1, 0)]] std::string FormatList(const char* format, va_list arguments);

// The number that the text holds, blanks around it allowed; nothing when there is anything else in
// it or the number doesn't fit. The decimal point is a point.
std::optional<int> ParseInt(std::string_view text);
std::optional<double> ParseDouble(std::string_view text);

// Without blanks, tabs and line ends at both ends.
std::string_view Trim(std::string_view text);
