#pragma once

#include <algorithm>
#include <vector>

class CBone2;

// A view that moves with a bone.
class BoneFollower {
 public:
  virtual ~BoneFollower() = default;
  // The bone has moved. This comes on whichever thread moved it, the tracking thread too, and under
  // the model's lock: take a copy of what is needed under a small lock of your own, and no more.
  virtual void UpdateFollow(const CBone2& bone) = 0;
};

// The views that follow one bone. Under the model's lock; a view takes itself off before it goes.
class CViewSet {
 public:
  int GetCount() const { return static_cast<int>(views_.size()); }
  // A view is in the set at most once.
  void Add(BoneFollower* view) {
    if (std::find(views_.begin(), views_.end(), view) == views_.end()) views_.push_back(view);
  }
  void Remove(BoneFollower* view) { std::erase(views_, view); }

  void UpdateFollow(const CBone2& bone) const {
    for (BoneFollower* view : views_) view->UpdateFollow(bone);
  }

 private:
  std::vector<BoneFollower*> views_;
};
