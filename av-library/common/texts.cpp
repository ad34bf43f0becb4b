/*
 * Formats and classifies short texts, shows errors to the user and finds the place for state
 * files. Most functions depend on their arguments alone. The exception in memory is the message
 * box callback, which a mutex guards because it may be set on one thread while another reports an
 * error.
 */
#include "av-library/common/texts.h"

#include <glib.h>

#include <algorithm>
#include <cstdarg>
#include <iostream>
#include <mutex>

namespace mediaweave {
namespace {

std::mutex message_box_mutex;
AVMessageBox message_box;

}  // namespace

std::string Format(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char* formatted = g_strdup_vprintf(format, arguments);
  va_end(arguments);
  // GLib returns null when it cannot format; the result is then empty, and g_free accepts the
  // null.
  std::string text = formatted ? formatted : "";
  g_free(formatted);
  return text;
}

std::string WithTwoDecimals(double value) {
  char text[G_ASCII_DTOSTR_BUF_SIZE];
  return g_ascii_formatd(text, sizeof text, "%3.2f", value);
}

// Looks at the first byte to be dropped and steps back while that is a UTF-8 continuation byte.
// "Größe" cut at 3 would split the ö, so the cut moves to 2 and leaves "Gr".
std::string CutText(std::string_view text, size_t bytes) {
  if (text.size() <= bytes) return std::string(text);
  while (bytes > 0 && (text[bytes] & 0xC0) == 0x80) --bytes;
  return std::string(text.substr(0, bytes));
}

std::string GetWallClockText(std::chrono::system_clock::time_point time) {
  const time_t seconds = std::chrono::system_clock::to_time_t(time);
  tm local{};
  localtime_r(&seconds, &local);
  const auto milliseconds = time.time_since_epoch() / std::chrono::milliseconds(1) % 1000;
  return Format("%02d:%02d:%02d.%u", local.tm_hour, local.tm_min, local.tm_sec,
                unsigned(milliseconds));
}

SplitTime SplitReferenceTime(int64_t time) {
  // 12,345,678 units are 1,234,567 whole microseconds, which gives 1 s and 234,567 µs.
  const int64_t microseconds = time / 10;
  return {unsigned(microseconds / 1'000'000), unsigned(microseconds % 1'000'000)};
}

// Folds ASCII letters only; other bytes have to match exactly. An empty part counts as not found,
// unlike with string_view::find.
size_t FindTextNoCase(std::string_view text, std::string_view part) {
  const auto found = std::ranges::search(text, part, {}, g_ascii_toupper, g_ascii_toupper);
  return found.empty() ? std::string_view::npos : found.begin() - text.begin();
}

// Any dot will do, so a URL with a host name passes too. Ask IsUrlSource first.
bool IsFileSource(std::string_view text) { return text.find('.') != text.npos; }

bool IsUrlSource(std::string_view text) {
  return FindTextNoCase(text, "rtsp://") != text.npos ||
         FindTextNoCase(text, "http://") != text.npos;
}

void SetMessageBox(AVMessageBox box) {
  std::lock_guard lock(message_box_mutex);
  message_box = std::move(box);
}

void ShowErrorBox(const std::string& text) {
  constexpr char kCaption[] = "VideoVelk";
  AVMessageBox box;
  {
    // Copies the callback and calls it unlocked: the box waits for the user, and holding the mutex
    // would block SetMessageBox for as long.
    std::lock_guard lock(message_box_mutex);
    box = message_box;
  }
  if (box) {
    box(kCaption, CutText(text, 500));
  } else {
    std::cerr << kCaption << ": " << CutText(text, 500) << std::endl;
  }
}

std::filesystem::path StateFile(const std::string& name) {
  std::filesystem::path folder = std::filesystem::path(g_get_home_dir()) / ".local/state";
  // A relative path is ignored, as it would depend on the working directory.
  if (const char* state = getenv("XDG_STATE_HOME"); state && state[0] == '/') folder = state;
  folder /= "mediaweave";
  // A folder that cannot be made shows up when the caller opens the file.
  std::error_code ignored;
  std::filesystem::create_directories(folder, ignored);
  return folder / name;
}

}  // namespace mediaweave
