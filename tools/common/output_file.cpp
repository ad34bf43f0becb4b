/*
 * Blocks the ending signals for the calling thread and later restores its former mask; a save is
 * tried out with a SafeFile that is never committed.
 */
#include "tools/common/output_file.h"

#include "workstation/base/safe_file.h"

SignalsHeld::SignalsHeld() {
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&signals, signal);
  pthread_sigmask(SIG_BLOCK, &signals, &before_);
}

SignalsHeld::~SignalsHeld() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

void CheckThatFileCanBeSaved(const std::string& path) {
  const SignalsHeld held;
  const SafeFile trial(path);
}
