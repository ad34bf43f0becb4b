#pragma once

#include <array>
#include <cstdint>

namespace Vistrel {

class Frame;

// How far the first frame ID is ahead of the second, judged by the low bytes: only in those do the
// cameras agree.
inline int IDsAhead(int id, int of) { return static_cast<std::int8_t>(id - of); }

// The latest four frames of one camera, as far as they haven't gone into a frame group yet.
//
// Frames are addressed by age: 0 is the camera's newest one, 3 the one that the next frame pushes
// out. A frame that has gone leaves its ID and its time stamp behind.
//
// Whoever owns the object empties it with Clear; destroying or copying it counts no references.
class UnmatchedFrames {
 public:
  static constexpr int kDepth = 4;
  static constexpr int kOldest = kDepth - 1;
  static constexpr int kAnyID = -1;
  static constexpr int kNotFound = -1;

  struct Entry {
    Frame* frame = nullptr;  // null when it has gone
    int id = 0;
    double time_stamp = 0;  // seconds
  };

  // Takes over the caller's reference and releases the frame that has to make room.
  void Add(Frame* frame);
  // Hands the frame over with its reference, and releases those before it: later groups must not
  // go back in time.
  Frame* Take(int age);
  // Releases this one only.
  void Drop(int age);
  void Clear();

  const Entry& operator[](int age) const { return entries_[(newest_ - age) & (kDepth - 1)]; }
  // How many entries tell something.
  int Known() const { return known_; }
  // How many frames are still here.
  int Count() const;

  // The age of the frame nearest to the time stamp among those with this low byte of the frame ID.
  // kNotFound when none lies within the tolerance, in seconds.
  int FindNearest(double time_stamp, double tolerance, int id_byte = kAnyID) const;

  // Whether the camera has gone on beyond this frame ID, judged by the low byte.
  bool HasPassed(int id) const;
  // Whether the newest frame has the ID of the one before.
  bool HasSameIDAgain() const { return known_ > 1 && (*this)[0].id == (*this)[1].id; }
  // Whether the camera repeats one frame ID instead of counting.
  bool RepeatsID() const {
    return HasSameIDAgain() && (known_ == 2 || (*this)[1].id == (*this)[2].id);
  }
  // The time in seconds from one frame to the next, whatever pause may lie between them; 0 when it
  // isn't known yet.
  double Interval() const;

 private:
  Entry& At(int age) { return entries_[(newest_ - age) & (kDepth - 1)]; }

  std::array<Entry, kDepth> entries_;
  int newest_ = 0;
  int known_ = 0;
};

}  // namespace Vistrel
