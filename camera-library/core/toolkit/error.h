#pragma once

#include <stdexcept>

namespace Vistrel {

// What the library throws when a call can't be carried out. The text is fit to be shown.
class Error : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

}  // namespace Vistrel
