#pragma once

#include "workstation/base/math3d.h"
#include "workstation/tracking/setup/t_pose_identification.h"

class CBone2;
class CSkeleton2;

// Poses and stretches a skeleton until it stands inside the performer whose T-pose was identified.
// The joints are estimated from the markers, at distances that grow with the skeleton's scale. Left
// and right limbs get the same lengths, which become those of the reference pose.
//
// kNoTPose, and nothing changed, when the groups weren't found for this layout or the skeleton
// lacks one of its bones.
TPoseResult FitSkeletonToTPose(int layout, CSkeleton2* skeleton, const TPoseGroups& groups);

// Sets a bone upright, as in the reference pose, and turns it about the vertical until its tip lies
// towards the target. Nothing happens when the tip or the target is straight above or below the
// joint, or the bone has no parent or no child.
void YawBoneToward(CBone2* bone, const CVector3& target);
