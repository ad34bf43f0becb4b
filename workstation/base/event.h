#pragma once

#include <chrono>
#include <initializer_list>
#include <optional>
#include <span>

// A signal from one thread to another. It stays set until one waiting thread has seen it, however
// often it was set meanwhile. Any thread may call anything.
class CEvent {
 public:
  CEvent();
  ~CEvent();
  CEvent(const CEvent&) = delete;
  CEvent& operator=(const CEvent&) = delete;

  void Set();
  void Reset();

  void Wait();
  // False when the time passed without the event. A time of 0 only looks.
  bool Wait(std::chrono::milliseconds timeout);

 private:
  friend std::optional<size_t> WaitForAny(std::span<CEvent* const> events,
                                          std::optional<std::chrono::milliseconds> timeout);

  bool Take();

  int descriptor_;
};

// Waits for the first of several events, without a time-out as long as it takes. Returns its
// position and leaves the others as they are; when several are set, the foremost counts.
std::optional<size_t> WaitForAny(std::span<CEvent* const> events,
                                 std::optional<std::chrono::milliseconds> timeout = {});
inline std::optional<size_t> WaitForAny(std::initializer_list<CEvent*> events,
                                        std::optional<std::chrono::milliseconds> timeout = {}) {
  return WaitForAny(std::span<CEvent* const>(events.begin(), events.size()), timeout);
}
