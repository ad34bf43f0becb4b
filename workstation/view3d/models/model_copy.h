#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "workstation/base/math3d.h"

class CBone2;
class CBoneMarker;
class CSkeleton2;

// What drawing and picking need of a model, as of one instant, so that neither holds its lock while
// the tracking thread waits.
struct ModelCopy {
  struct Bone {
    std::weak_ptr<CBone2> original;
    int32_t id = 0;
    int parent = -1;  // places in the list, -1 for none
    int first_child = -1;
    CVector3 offset;  // in the parent's frame
    CMatrix4 world;
    CMatrix4 world_from_mesh;  // its shape, the model's scale and its world matrix
    int32_t mesh_subset = -1;
    int32_t joint_subset = -1;
    int32_t tracked_frames = 0;
    int32_t expected_marker_count = 0;
    int marker_count = 0;
  };
  struct Marker {
    std::weak_ptr<CBoneMarker> original;
    int32_t id = 0;
    int bone = 0;  // its place in the list
    CVector3 position;
    std::optional<CVector3> assigned;  // where it was measured
  };
  struct Line {
    CVector3 from;
    CVector3 to;
  };

  // Under the model's lock.
  void CopyFrom(const CSkeleton2& model);

  std::vector<Bone> bones;
  std::vector<Marker> markers;
  std::vector<Line> control_lines;  // from the solver's places on the bones to the measured ones
  int label_bone = 0;
  bool is_face = false;
};
