#pragma once

#include <pthread.h>
#include <sched.h>

namespace simulated_cameras {

// Real cameras aren't held up by what this machine does, and simulated ones then send frames late
// or leave them out. So their threads come before all others, and so do those that they start. Only
// users who may raise priorities have this, and only where enough processors are left for the
// desktop when a large scene asks for more than these threads can do.
inline void NeverWaitForOthers() {
  constexpr int kEnoughProcessors = 4;
  cpu_set_t processors;
  CPU_ZERO(&processors);
  sched_getaffinity(0, sizeof processors, &processors);
  if (CPU_COUNT(&processors) < kEnoughProcessors) return;
  constexpr sched_param kAboveTheWorkstation{.sched_priority = 50};
  pthread_setschedparam(pthread_self(), SCHED_RR, &kAboveTheWorkstation);
}

}  // namespace simulated_cameras
