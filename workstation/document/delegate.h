#pragma once

#include <functional>
#include <stdexcept>
#include <type_traits>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/log.h"

// Calls a member function of a part of the current document. The answer is 0, null, false or empty
// when there is no such part or no such item, and when the file that should tell can't be read.
template <typename Part, typename Function, typename... Arguments>
auto Delegate(Part* part, Function function, Arguments&&... arguments) {
  using Answer = std::remove_cvref_t<std::invoke_result_t<Function, Part&, Arguments...>>;
  try {
    if (part != nullptr) {
      return Answer(std::invoke(function, *part, std::forward<Arguments>(arguments)...));
    }
  } catch (const std::out_of_range&) {
    // No such item.
  } catch (const ArchiveError& error) {
    LogWarning("%s", error.what());
  }
  return Answer();
}
