#pragma once

#include <QSocketNotifier>
#include <functional>

// Turns SIGINT, SIGTERM and SIGHUP into a call on the user interface's thread, for as long as it
// exists. One at a time.
class EndSignals {
 public:
  explicit EndSignals(std::function<void()> on_signal);
  ~EndSignals();

 private:
  QSocketNotifier notifier_{QSocketNotifier::Read};
};
