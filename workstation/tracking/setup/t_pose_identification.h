#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/marker_set_3d.h"

class CSkeleton2;

// Sorts the markers of a performer who stands in a T-pose into body parts, by their positions
// alone. A layout is named by its number of markers: 28, 34, 36, 38, 40 or 45.

enum class TPoseResult {
  kFound = 0,
  kNoTPose = -1,  // there is no such layout
  kWrongMarkerCount = -2,
  kNoHip = -3,
  kNoBack = -4,
  kNoHead = -5,
  kNoUpperArm = -6,
  kNoHand = -7,
  kNoThigh = -8,
  kNoShin = -9,
  kNoFoot = -10,
  kWrongHeight = -11,
  kNoLegs = -12,
};

// What the operator is told; empty for a value that is none of the above.
std::string_view TPoseResultText(TPoseResult result);

// The groups of one side of the body. Those that the layout doesn't have are empty.
struct TPoseSide {
  C3DMarkerSet arm;        // 28 only: around the shoulder, nearest to the face first
  C3DMarkerSet shoulder;   // 36 only: on top, on the joint's axis
  C3DMarkerSet upper_arm;  // nearest to the hand first; 28: the higher one first
  C3DMarkerSet hand;       // farthest from the body's axis first
  C3DMarkerSet thigh;      // highest first; 28: the lower one first
  C3DMarkerSet shin;       // the ankle last; 28: the ankle first
  C3DMarkerSet foot;       // big toe, little toe, then any heel; 45: the toes in either order
  C3DMarkerSet toe;        // 38 only
  C3DMarkerSet side;       // 40 only: the front of the torso, nearest to the elbow first
};

// The groups share the markers of the frame.
struct TPoseGroups {
  enum SideFlag { kUnknown = 0, kDIsRight = 1, kDIsLeft = 2 };

  const TPoseSide& Left() const { return side_flag == kDIsRight ? e : d; }
  const TPoseSide& Right() const { return side_flag == kDIsRight ? d : e; }

  int layout = 0;  // that they were found for
  // Two at the sides, front, and in 45 the top. 36: top, front, side. 28: left, right, rear.
  C3DMarkerSet head;
  // The upper torso; its top marker on the spine first.
  C3DMarkerSet back;
  // Side D, side E, front, the rest. 36: left, right, front, rear. 28: D and E in front, then
  // behind.
  C3DMarkerSet hip;
  TPoseSide d;  // the side of the marker that is farthest from the body's axis
  TPoseSide e;
  SideFlag side_flag = kUnknown;
  CVector3 forward;  // unit length, horizontal
  CVector3 lateral;  // unit length, from the performer's left to the right
};

// The skeleton's scale says how large the performer is. The frame must hold the layout's number of
// markers (36 for the layout 28, which has 8 more for the setup). Of a fuller one the selected
// markers count, when enough are selected, and otherwise those in the middle of the room. The first
// test that fails gives the result. `out` may be null; it is written only when the pose is found.
TPoseResult IdentifyTPoseMarkers(int layout, const CSkeleton2* skeleton, const C3DMarkerSet* frame,
                                 TPoseGroups* out, std::span<const int32_t> selected_ids = {});
