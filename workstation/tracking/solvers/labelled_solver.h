#pragma once

#include <functional>
#include <optional>

#include "workstation/tracking/solvers/rig.h"

// The markers of a rig through a take.
struct LabelledTake {
  int frame_count = 0;
  std::function<std::optional<CVector3>(int marker, int frame)> get_sample;
};

// How a rig stands in one frame. It begins at rest and so depends on nothing but the take: frames
// may be solved in any order. Where the frame shows too little of a limb, that stands between the
// nearest frames before and after that show enough; where it shows nothing, between the nearest
// that show anything. Unless the rig is jointed, only its root is solved. Empty when neither the
// frame nor any near it says where the rig is.
std::optional<Posture> SolveLabelledFrame(const Rig& rig, bool is_jointed, const LabelledTake& take,
                                          int frame);
