#pragma once

#include <map>
#include <memory>
#include <span>

class C3DTrackStreamArray;
class CSkeleton2;

// Puts models onto the labelled samples of the current take. A frame always gives the same poses,
// whichever were solved before it; one that is like another for the most part is solved sooner.
//
// One thread at a time: that which holds the takes' lock.
class TrajectorySolver {
 public:
  TrajectorySolver();
  ~TrajectorySolver();

  // Those of them that are enabled; -1 stands for the current frame. It takes the takes' lock, then
  // each model's. Returns the number of tracked bones.
  int Solve(std::span<const std::shared_ptr<CSkeleton2>> models, const C3DTrackStreamArray& takes,
            int frame);

 private:
  class SolvedModel;
  std::map<std::weak_ptr<CSkeleton2>, std::unique_ptr<SolvedModel>, std::owner_less<>> solved_;
};
