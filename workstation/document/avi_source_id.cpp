/*
 * Reads the number behind the last dash of a name, or else the one in its last five characters.
 */
#include "workstation/document/avi_source_id.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "workstation/base/text.h"

int ParseAviSourceId(const std::string& path) {
  const size_t extension = path.find(".avi");
  size_t end = std::min(extension, path.size());
  // In ").avi" there is no opening bracket, so rfind gives npos and min keeps the end where it
  // was.
  if (end > 0 && path[end - 1] == ')') end = std::min(path.rfind('(', end), end);
  const size_t id = path.rfind('-', end) + 1;  // 0 without a dash
  const std::string digits = path.substr(id, end - id);
  if (id > 0 && digits.find_first_not_of("0123456789") == std::string::npos) {
    if (const auto number = ParseInt(digits)) return *number;
  }
  constexpr size_t kLength = 5;
  const size_t begin = extension != std::string::npos && end > kLength ? end - kLength : 0;
  return std::atoi(path.substr(begin, kLength + 1).c_str());
}
