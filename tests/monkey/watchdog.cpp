/*
 * Polls a number from a thread of its own and sends SIGABRT to the watched thread once the number
 * has stood still for a minute; a request to stop is seen after at most one sleep of 50 ms.
 */
#include "tests/monkey/watchdog.h"

#include <csignal>
#include <cstdio>

void Watchdog::Watch(const std::stop_token& stop, const std::function<int()>& progress) const {
  using namespace std::chrono_literals;
  constexpr auto kPatience = 60s;  // a start on a busy machine takes half of that
  int last = progress();
  auto changed = std::chrono::steady_clock::now();
  while (!stop.stop_requested()) {
    std::this_thread::sleep_for(50ms);
    const auto now = std::chrono::steady_clock::now();
    // Any difference counts as progress, even a smaller number.
    if (const int present = progress(); present != last) {
      last = present;
      changed = now;
    }
    if (now - changed < kPatience) continue;
    std::fprintf(stderr, "Nothing has happened for too long since step %d.\n", last);
    pthread_kill(watched_, SIGABRT);
    return;
  }
}
