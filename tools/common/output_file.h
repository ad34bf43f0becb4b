#pragma once

#include <signal.h>

#include <string>

// Ctrl+C ends a tool at once, which does no harm but while it writes. For as long as this exists,
// the end waits. Threads that were started before aren't held back from taking the signal.
class SignalsHeld {
 public:
  SignalsHeld();
  ~SignalsHeld();
  SignalsHeld(const SignalsHeld&) = delete;
  SignalsHeld& operator=(const SignalsHeld&) = delete;

 private:
  sigset_t before_;
};

// To be known before the work takes its time. Throws an ArchiveError; a file that is there stays.
void CheckThatFileCanBeSaved(const std::string& path);
