#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace Vistrel {

// A moment at which the cameras took their frames, as the count that they share names it.
struct Instant {
  enum class State {
    kOpen,       // frames may still come
    kDelivered,  // its group has gone to the consumer, and what comes now is too late
    kGivenUp,    // there will be no group
  };

  int id = 0;               // of the first frame; the others' agree in the low byte
  double arrival = 0;       // of the first frame, in seconds
  std::int64_t number = 0;  // of no other instant
  State state = State::kOpen;
  std::size_t awaited = 0;  // position of the camera that was missing when somebody looked last
};

// The latest instants, in the order in which they happened. None is open in front of one that is
// over, so groups never go back in time.
class Instants {
 public:
  Instants() { instants_.reserve(kMost); }

  // The latest one with this low byte of the frame ID, or the nearest one of all for
  // UnmatchedFrames::kAnyID, whatever has become of it. Null when none lies within the tolerance,
  // in seconds.
  Instant* Find(int id, double arrival, double tolerance);
  // Begins one. Null when a later one is over already. Those that are far apart, in seconds, follow
  // each other as they arrived: the low bytes of their IDs may have come round.
  Instant* Open(int id, double arrival, double far_apart);
  // Begins those whose IDs are missing in front of this one, because every camera that counts has
  // lost its frame; they are so many IDs apart. Returns the same instant.
  Instant* FillGapBefore(Instant& instant, int id_step, double far_apart);
  // The first one that is still open, or null.
  Instant* FirstOpen();
  // The last one, or null.
  const Instant* Newest() const { return instants_.empty() ? nullptr : &instants_.back(); }
  // The cameras have changed their positions.
  void LookAgain();
  void Clear() { instants_.clear(); }

  // Seconds from one to the next, whatever pauses lie between them; 0 when there haven't been two.
  double Interval() const;

 private:
  static constexpr std::size_t kMost = 16;

  std::vector<Instant> instants_;  // never grows beyond what it reserved
  std::int64_t last_number_ = 0;
};

}  // namespace Vistrel
