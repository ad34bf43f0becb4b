/*
 * Sorts one argument per call into a known switch, a switch to pass over or the file to open.
 */
#include "workstation/shell/command_line_info.h"

#include <algorithm>

#include "workstation/base/text.h"

void CMoCapCommandLineInfo::ParseParam(std::string_view parameter) {
  // For "--" or an empty argument the search gives npos, at which substr would throw; the limit
  // makes it an empty word.
  const std::string_view word =
      parameter.substr(std::min(parameter.find_first_not_of("-/"), parameter.size()));
  const bool selects = CaselessStringEqual(word, "selectcameras");
  const bool starts = CaselessStringEqual(word, "startcameras");
  select_cameras |= selects;
  start_cameras |= starts;

  // Whatever else begins with a slash is a path.
  const bool is_switch =
      parameter.starts_with('-') || (parameter.starts_with('/') && (selects || starts));
  if (!is_switch && file.empty()) file = parameter;
}
