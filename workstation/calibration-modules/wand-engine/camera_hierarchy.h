#pragma once

#include <optional>
#include <vector>

#include "workstation/calibration-modules/wand-engine/wand_session.h"

// In how many frame groups two cameras have both found the wand.
class WandCovisibility {
 public:
  // Cameras that share more groups than these can be related to each other.
  static constexpr int kTooFewShared = 10;

  explicit WandCovisibility(const WandCameras& cameras);

  int GetCameraCount() const { return count_; }
  // 0 for a camera with itself.
  int GetShared(int first, int second) const { return shared_[first * count_ + second]; }

 private:
  int count_;
  std::vector<int> shared_;
};

// Along which links the cameras get their first poses, from the root outwards.
struct WandHierarchy {
  struct Link {
    int parent;
    int child;
  };
  // Every camera but the root is the child of one; a parent's own link comes before its children's.
  std::vector<Link> links;
};

// The camera that can be related to the most others; of equals that which shares the most groups
// with them, then the first.
int FindRootCamera(const WandCovisibility& covisibility);
// Links those first that share the most groups. Empty when some camera can't be reached from the
// root.
std::optional<WandHierarchy> BuildHierarchy(const WandCovisibility& covisibility, int root);
