#pragma once

#include <array>
#include <mutex>

namespace Vistrel {

// Hands the indices 0 to 9 between threads: a stack of free ones and a ring of completed ones.
// An index is always in exactly one place: free, completed, or held by a user. Nothing allocates.
class Synchronizer {
 public:
  static constexpr int kCapacity = 10;

  Synchronizer() { Flush(); }

  // All indices free, none completed. No user may hold an index then.
  void Flush();

  // Takes a free index; false when all ten are in use.
  bool GetAvailableFrame(int& index);
  // Puts an index that the caller holds on the completed ring. Ignored when it is there already.
  void PostFrame(int index);
  // Takes the oldest completed index; false when there is none.
  bool GetCompletedFrame(int& index);
  // Gives an index back. Ignored when it is free already.
  void ReleaseFrame(int index);

  int AvailableCount() const;

 private:
  mutable std::mutex mutex_;
  std::array<int, kCapacity> available_;  // the first available_count_ are valid
  std::array<int, kCapacity> completed_;
  int available_count_;
  int read_index_;
  int write_index_;
  int completed_count_;
};

}  // namespace Vistrel
