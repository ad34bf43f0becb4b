#pragma once

#include <cstdint>
#include <string_view>

// Which part of a body a bone is. Files hold these numbers. Meshes may have more: 23 to 37 are the
// joints of the left fingers, 38 to 52 those of the right.
enum class SegmentCode : int32_t {
  kUnknown = -1,  // of a mesh whose names follow no known scheme
  kNone = 0,      // end sites, rigid bodies, faces
  kHip = 1,
  kAbdomen = 2,
  kChest = 3,
  kNeck = 4,
  kHead = 5,
  kLeftShoulder = 6,
  kLeftUpperArm = 7,
  kLeftForearm = 8,
  kLeftHand = 9,
  kRightShoulder = 10,
  kRightUpperArm = 11,
  kRightForearm = 12,
  kRightHand = 13,
  kLeftThigh = 14,
  kLeftShin = 15,
  kLeftFoot = 16,
  kLeftToes = 17,
  kRightThigh = 18,
  kRightShin = 19,
  kRightFoot = 20,
  kRightToes = 21,
  kLeftBreast = 53,
  kRightBreast = 54,
};

// From the hip to the right toes.
inline bool IsStandardSegment(SegmentCode code) {
  return code >= SegmentCode::kHip && code <= SegmentCode::kRightToes;
}

// The same part of the other arm or leg; kNone for everything else.
SegmentCode MirroredSegment(SegmentCode code);

// Of a bone of the built-in templates: "Hip", "LUArm", "RToes" and so on; kNone for other names.
SegmentCode SegmentFromBoneName(std::string_view name);
