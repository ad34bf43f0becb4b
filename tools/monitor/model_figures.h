#pragma once

#include <span>
#include <string>
#include <vector>

struct TrackedBone;

// Counts how often each model is tracked, for people to read.
class ModelFigures {
 public:
  // The bones of one frame, always of the same models; none for a frame that was left out.
  void Add(std::span<const TrackedBone> bones);
  // One line, or nothing when no frame was tracked.
  std::string Report() const;

 private:
  struct Model {
    std::string name;
    int bones = 0;  // summed over the frames
    int tracked_bones = 0;
  };

  std::vector<Model> models_;  // those of one name count as one
};
