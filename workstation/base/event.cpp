#include "workstation/base/event.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <vector>

using std::chrono::milliseconds;
using std::chrono::steady_clock;

CEvent::CEvent() : descriptor_(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {
  if (descriptor_ < 0)
    throw std::system_error(errno, std::generic_category(), "No event to be had");
}

CEvent::~CEvent() { close(descriptor_); }

void CEvent::Set() {
  // Refused only when the counter is full, and then the event is set as well as can be.
  [[maybe_unused]] const int result = eventfd_write(descriptor_, 1);
}

void CEvent::Reset() { Take(); }

bool CEvent::Take() {
  eventfd_t count = 0;
  return eventfd_read(descriptor_, &count) == 0;
}

void CEvent::Wait() { WaitForAny({this}); }

bool CEvent::Wait(milliseconds timeout) { return WaitForAny({this}, timeout).has_value(); }

std::optional<size_t> WaitForAny(std::span<CEvent* const> events,
                                 std::optional<milliseconds> timeout) {
  constexpr milliseconds kLongestPoll = std::chrono::hours(24);  // poll counts in an int
  const auto start = steady_clock::now();
  std::vector<pollfd> descriptors;
  for (const CEvent* event : events) descriptors.push_back({event->descriptor_, POLLIN, 0});

  while (true) {
    // Another thread may be faster and take an event that poll has promised us.
    for (size_t i = 0; i < events.size(); ++i) {
      if (events[i]->Take()) return i;
    }
    milliseconds left = kLongestPoll;
    if (timeout) {
      const auto passed = std::chrono::floor<milliseconds>(steady_clock::now() - start);
      if (passed >= *timeout) return {};
      left = std::min(left, *timeout - passed);
    }
    poll(descriptors.data(), descriptors.size(), static_cast<int>(left.count()));
  }
}
