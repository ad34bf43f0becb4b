/*
 * Formats text in two passes, one to measure and one to write, and splits the wall clock into
 * local calendar fields.
 */
#include "camera-library/core/toolkit/text_format.h"

#include <algorithm>
#include <clocale>
#include <cstdio>
#include <ctime>

namespace Core {

std::string Format(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = FormatAtMost(std::string::npos, format, arguments);
  va_end(arguments);
  return text;
}

std::string FormatAtMost(std::size_t length, const char* format, va_list arguments) {
  // Made once and kept; uselocale switches only the calling thread.
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  const locale_t former = uselocale(plain);
  va_list measured;
  // Measuring uses up a va_list, so it works on a copy and leaves the arguments for writing.
  va_copy(measured, arguments);
  const int needed = std::vsnprintf(nullptr, 0, format, measured);
  va_end(measured);
  // A negative result, which means an error, becomes an empty text.
  std::string text(std::min<std::size_t>(std::max(needed, 0), length), '\0');
  std::vsnprintf(text.data(), text.size() + 1, format, arguments);
  uselocale(former);
  return text;
}

LocalTime LocalTime::Now() {
  timespec now{};
  clock_gettime(CLOCK_REALTIME, &now);
  tm local{};
  localtime_r(&now.tv_sec, &local);
  return {local.tm_year + 1900,
          local.tm_mon + 1,
          local.tm_mday,
          local.tm_hour,
          local.tm_min,
          local.tm_sec,
          static_cast<int>(now.tv_nsec / 1000000)};
}

}  // namespace Core
