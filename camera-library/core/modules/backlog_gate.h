#pragma once

#include <span>

#include "camera-library/core/modules/synchronised_camera.h"
#include "camera-library/core/toolkit/precision_time_base.h"

namespace Vistrel {

// When the program was held up, each camera's thread finds a backlog. The gate holds back who gets
// ahead of the others, or of the consumer, for a second at most until all have caught up.
class BacklogGate {
 public:
  // Whether the next frame of this one of the cameras had better wait.
  bool HoldsBack(const SynchronisedCamera& camera, std::span<const SynchronisedCamera> cameras,
                 int free_groups);

 private:
  bool catching_up_ = false;
  cPrecisionTimeBase since_;  // it began
};

}  // namespace Vistrel
