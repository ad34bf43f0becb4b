#include "workstation/shell/end_signals.h"

#include <sys/eventfd.h>

#include <cerrno>
#include <csignal>

namespace {

constexpr int kEndSignals[] = {SIGINT, SIGTERM, SIGHUP};

// Never closed: a handler on another thread may be about to write to it.
int signal_event = -1;

void NoteEndSignal(int) {
  const int error = errno;
  eventfd_write(signal_event, 1);
  errno = error;
}

}  // namespace

EndSignals::EndSignals(std::function<void()> on_signal) {
  if (signal_event < 0) signal_event = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  notifier_.setSocket(signal_event);
  QObject::connect(&notifier_, &QSocketNotifier::activated, [on_signal = std::move(on_signal)] {
    eventfd_t count = 0;
    if (eventfd_read(signal_event, &count) == 0) on_signal();
  });
  notifier_.setEnabled(true);
  for (const int signal : kEndSignals) std::signal(signal, NoteEndSignal);
  std::signal(SIGPIPE, SIG_IGN);  // a closed terminal must not end a take
}

EndSignals::~EndSignals() {
  for (const int signal : kEndSignals) std::signal(signal, SIG_DFL);
}
