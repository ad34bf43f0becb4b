#pragma once

#include "workstation/doors/host.h"

// What the user chooses for an export of takes or models. Frames are those of the take.
struct ExportOptions {
  static constexpr int kAll = -1;

  DataKind type = DataKind::kBvh;  // or kC3d, kFbx, kSkeletonFbx
  int take = -1;  // the 3D take whose rate and frames were proposed; the first one of several
  int frames_per_second = 100;  // 1 to 250
  int scale_percent = 100;      // 1 to 10,000
  int first_frame = 0;
  int last_frame = 100;            // the first one that is left out
  bool fixed_frame_range = false;  // each take goes into a file of its own, over its own range

  int bvh_skeleton = 0;  // among the document's
  bool single_joint_torso = true;
  bool hands_downward = false;
  bool arms_downward = false;  // never offered
  bool toes = false;

  bool export_unlabeled_tracks = true;
  bool no_head_movement = false;

  bool export_skeleton = true;
  int fbx_skeleton = kAll;
  bool export_tracks = true;
  int fbx_take = kAll;
  bool include_marker_nulls = true;
  bool include_skeleton_nulls = true;
  bool ankle_marker_on_foot = false;
};
