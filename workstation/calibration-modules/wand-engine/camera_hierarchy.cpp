/*
 * Works out how cameras can be placed one from another, judging by how often they found the wand
 * together. The constructor turns the samples into a symmetric table of shared groups, and the
 * choice of the root and the building of links read only that table.
 */
#include "workstation/calibration-modules/wand-engine/camera_hierarchy.h"

#include <utility>

WandCovisibility::WandCovisibility(const WandCameras& cameras)
    : count_(static_cast<int>(cameras.size())), shared_(cameras.size() * cameras.size()) {
  std::vector<int> finders;
  // Samples of one index must belong to the same group in every camera, and no list may be shorter
  // than the first, whose length sets the loop.
  for (size_t group = 0; count_ > 0 && group < cameras[0]->samples.size(); ++group) {
    finders.clear();
    for (int i = 0; i < count_; ++i) {
      if (cameras[i]->samples[group].found) finders.push_back(i);
    }
    for (const int first : finders) {
      for (const int second : finders) shared_[first * count_ + second] += first != second;
    }
  }
}

int FindRootCamera(const WandCovisibility& covisibility) {
  int root = 0;
  std::pair best(0, 0);
  for (int camera = 0; camera < covisibility.GetCameraCount(); ++camera) {
    int partners = 0, weight = 0;
    for (int other = 0; other < covisibility.GetCameraCount(); ++other) {
      // With a threshold of 10, 14 shared groups make a partner and add 4 to the weight, while 10
      // make none.
      const int surplus = covisibility.GetShared(camera, other) - WandCovisibility::kTooFewShared;
      if (surplus <= 0) continue;
      ++partners;
      weight += surplus;
    }
    if (std::pair(partners, weight) > best) {
      best = {partners, weight};
      root = camera;
    }
  }
  return root;
}

std::optional<WandHierarchy> BuildHierarchy(const WandCovisibility& covisibility, int root) {
  const int count = covisibility.GetCameraCount();
  WandHierarchy hierarchy;
  if (count == 0) return hierarchy;
  std::vector<bool> placed(count);
  placed[root] = true;
  while (std::ssize(hierarchy.links) < count - 1) {
    WandHierarchy::Link widest{root, root};
    int most = WandCovisibility::kTooFewShared;
    for (int parent = 0; parent < count; ++parent) {
      for (int child = 0; placed[parent] && child < count; ++child) {
        const int shared = covisibility.GetShared(parent, child);
        if (placed[child] || shared <= most) continue;
        most = shared;
        widest = {parent, child};
      }
    }
    // The root is placed from the start and can't be a child, so finding it here means that no
    // link was wide enough.
    if (widest.child == root) return {};
    placed[widest.child] = true;
    hierarchy.links.push_back(widest);
  }
  return hierarchy;
}
