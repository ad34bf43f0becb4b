#pragma once

#include <pthread.h>

namespace simulated_cameras {

// Real cameras aren't held up by what this machine does, and simulated ones then send frames late
// or leave them out. So their threads come before all others, and so do those that they start. Only
// users who may raise priorities have this.
inline void NeverWaitForOthers() {
  constexpr sched_param kAboveTheWorkstation{.sched_priority = 50};
  pthread_setschedparam(pthread_self(), SCHED_RR, &kAboveTheWorkstation);
}

}  // namespace simulated_cameras
