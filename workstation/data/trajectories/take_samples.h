#pragma once

class C3DTrackStreamArray;

// Which part of a 3D take leaves the program, and how densely.
struct TakeSpan {
  static constexpr int kToTheEnd = -1;

  int first_frame = 0;
  int end_frame = kToTheEnd;  // the first one that is left out
  int frame_rate = 0;         // samples a second; 0 for the take's own

  bool operator==(const TakeSpan&) const = default;
};

// The samples of an export, one behind the other at its rate. At the rate of the take they are its
// frames; at any other they may lie between two of them.
class TakeSamples {
 public:
  struct Instant {
    int before = 0;
    int after = 0;       // the same frame when the sample lies on it
    float fraction = 0;  // of the way from one to the other
  };

  // Of the current take. Throws an ArchiveDataError when the span holds none.
  TakeSamples(const C3DTrackStreamArray& takes, const TakeSpan& span);

  int GetRate() const { return rate_; }  // a second
  int GetCount() const { return count_; }
  Instant GetAt(int sample) const;

 private:
  int rate_;
  int take_rate_;
  int first_frame_;
  int count_ = 0;
};
