#pragma once

#include "workstation/data/trajectories/c3d_options.h"
#include "workstation/data/trajectories/take_samples.h"
#include "workstation/document/fbx/fbx_options.h"
#include "workstation/doors/host.h"
#include "workstation/tracking/files/bvh_writer.h"

// An export of takes or models: what is written, of which take, over which frames and at which
// rate, and how the format is to hold it.
struct ExportOptions {
  DataKind type = DataKind::kBvh;  // or kC3d, kFbx, kSkeletonFbx
  int take = -1;  // the 3D take; for FBX only the one whose rate and frames were proposed
  TakeSpan span = {};
  int scale_percent = 100;         // 1 to 10,000; FBX has a scale of its own
  bool fixed_frame_range = false;  // each take goes into a file of its own, over its own range

  BvhOptions bvh = {};
  C3dOptions c3d = {};
  FbxOptions fbx = {};
};
