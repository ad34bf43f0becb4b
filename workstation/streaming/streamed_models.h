#pragma once

#include <cstdint>

#include "workstation/streaming/streaming_settings.h"
#include "workstation/tracking/model/skeleton.h"

// What frames and their descriptions must agree on. The caller holds the model's lock.

// Whether the model's bones are those of a skeleton, and not rigid bodies each on its own.
inline bool IsStreamedAsSkeleton(const CSkeleton2& model, const StreamingOptions& options) {
  return !options.skeleton_as_rigid_bodies && model.GetBoneCount() >= 2;
}

// The model's id in the high and the bone's in the low 16 bits.
inline int32_t StreamedBoneId(const CSkeleton2& model, const CBone2& bone) {
  return static_cast<int32_t>(static_cast<uint32_t>(model.GetId()) << 16 |
                              static_cast<uint16_t>(bone.GetId()));
}

// The one marker set, which holds the markers of all models in their order.
inline constexpr char kStreamedMarkerSetName[] = "All";
