#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "workstation/tracking/setup/t_pose_identification.h"

class CBone2;
class CSkeleton2;

// Makes skeletons and rigid bodies out of the markers of one frame. None of them is the document's
// until DocAddSkeleton is called.

// --- The steps of the wizards ---

// The bones of a marker layout, 180 cm tall and still without markers; for any other number those
// of the plain skeleton.
std::shared_ptr<CSkeleton2> CreateWizardSkeleton(int layout);

// These identify the frame's T-pose (see IdentifyTPoseMarkers) and change the skeleton only when it
// is found. The first fits the skeleton to it. The second puts a fitted skeleton into the pose,
// unless it stands there already; false when it doesn't fit. The third does so, too, and replaces
// the markers of its bones by those of the frame; kWrongHeight means that it doesn't fit.
TPoseResult FitTPose(int layout, CSkeleton2& skeleton, const C3DMarkerSet* frame,
                     std::span<const int32_t> selected_ids = {});
bool PutIntoTPose(int layout, CSkeleton2& skeleton, const C3DMarkerSet* frame,
                  std::span<const int32_t> selected_ids = {});
TPoseResult AutoAssignMarkers(int layout, CSkeleton2& skeleton, const C3DMarkerSet* frame,
                              std::span<const int32_t> selected_ids = {});

// Gives a bone of a model one marker for each of the group, named "Hip1", "Hip2" and so on.
void AddMarkersToBone(CBone2& bone, const C3DMarkerSet& group);

// With its origin at the mean of the markers, and the world's axes. Null for fewer than three.
std::shared_ptr<CSkeleton2> CreateRigidBody(const std::string& name, const C3DMarkerSet& markers);

// Whether these markers can't show how a rigid body turns about the line on which they all lie.
bool LieOnOneLine(const C3DMarkerSet& markers);

// --- In one go, from a frame that shows nothing else ---

struct MadeModel {
  std::shared_ptr<CSkeleton2> model;  // null when none could be made
  std::string problem;                // then one sentence that says why
};

// From a performer who wears 36 markers and stands in a T-pose. The markers tell the height.
MadeModel MakeSkeleton(const std::string& name, const C3DMarkerSet& frame);
MadeModel MakeRigidBody(const std::string& name, const C3DMarkerSet& frame);
