#pragma once

#include <atomic>

#include "camera-library/core/toolkit/singleton.h"

namespace Vistrel {

// Numbers the device objects of the process in the order of their construction: 1, 2, 3, ... A
// number never comes twice.
class UIDAuthority : public Singleton<UIDAuthority> {
 public:
  int NextUID() { return next_uid_++; }

 private:
  std::atomic<int> next_uid_{1};
};

}  // namespace Vistrel
