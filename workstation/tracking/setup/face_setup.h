#pragma once

#include <memory>
#include <optional>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/skeleton.h"

// How much a part of the face moves; see BoneLimits.
struct FaceFreedom {
  float max_rest_distance;
  float lower_factor;
  float upper_factor;
};
inline constexpr FaceFreedom kSmallFreedom{0.1f, 0.6f, 1.3f};
inline constexpr FaceFreedom kMediumFreedom{0.2f, 0.5f, 1.5f};

void SetFaceFreedom(CBone2& bone, const FaceFreedom& freedom);

// The template that shows where the markers of a standard layout go; empty for another kind.
std::optional<SkeletonTemplate> FacePreview(FaceKind kind);

// A face template without segments: its head bone lies amid these markers, with the world's axes.
std::shared_ptr<CSkeleton2> CreateBareFace(FaceKind kind, const C3DMarkerSet& head_markers);
// Hangs a segment with these markers on the head, where they are now. Its freedom is large.
CBone2& AddFaceSegment(CSkeleton2& face, const C3DMarkerSet& markers);

// The face template of a standard layout (23, 33 or 37 markers), from a frame that shows the face
// at rest, its head markers and nothing else: a head bone, and on it one segment for each group of
// markers that move together. Null for another kind, and when the markers can't be identified.
std::shared_ptr<CSkeleton2> CreateStandardFace(FaceKind kind, const C3DMarkerSet& frame,
                                               const C3DMarkerSet& head_markers);
