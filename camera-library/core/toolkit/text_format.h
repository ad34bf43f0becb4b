#pragma once

#include <cstdarg>
#include <cstddef>
#include <string>

namespace Core {

// As printf does it. Numbers have a decimal point, whatever the locale.
[[gnu::format(printf, 1, 2)]] std::string Format(const char* format, ...);
// The first `length` characters of the same.
[[gnu::format(printf, 2, 0)]] std::string FormatAtMost(std::size_t length, const char* format,
                                                       va_list arguments);

// What the user's clock and calendar show.
struct LocalTime {
  int year, month, day;  // January is 1
  int hour, minute, second, millisecond;

  static LocalTime Now();
};

}  // namespace Core
