#include "camera-library/core/frames/time_code.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace Vistrel {

void sTimeCode::Stringify(char* buffer, std::size_t size) const {
  if (size == 0) return;
  std::snprintf(buffer, size, "%2d:%2d:%2d:%2d.%2d", Hours(), Minutes(), Seconds(), Frame(),
                SubFrame());
  std::replace(buffer, buffer + std::strlen(buffer), ' ', '0');
}

}  // namespace Vistrel
