#pragma once

#include "workstation/gfx/mesh.h"

// The fixed shapes that models are drawn with, as the subsets of one mesh.
enum BoneShapeSubset : int {
  kJointShape,   // an octahedron around the origin
  kCollarShape,  // a short pyramid that widens down the y axis
  kSpikeShape,   // a long one that narrows from there
  kMarkerDisc,   // these face -z
  kSmallMarkerDisc,
};
const gfx::Mesh& GetBoneShapes();

// Collar and spike lead from a parent's joint towards its child's, which lies at the offset.
struct BoneShaft {
  BoneShaft(const CVector3& offset, const CMatrix4& world_from_parent);

  CMatrix4 world_from_collar;
  CMatrix4 world_from_spike;
};
