/*
 * Turns segment codes into those of the other side, and bone names into codes, by arithmetic on
 * the numbers. Both depend on the enumeration's values running without a gap from hip to right
 * toes.
 */
#include "workstation/tracking/model/segment_code.h"

#include <algorithm>
#include <array>

SegmentCode MirroredSegment(SegmentCode code) {
  constexpr int32_t kSegmentsPerLimb = 4;
  const auto moved = [code](int32_t by) {
    return static_cast<SegmentCode>(static_cast<int32_t>(code) + by);
  };
  if (code < SegmentCode::kLeftShoulder || code > SegmentCode::kRightToes)
    return SegmentCode::kNone;
  // Each side has four codes per limb, directly followed by the other side's four: left shoulder 6
  // becomes 10, right toes 21 become 17.
  const bool is_left = code <= SegmentCode::kLeftHand ||
                       (code >= SegmentCode::kLeftThigh && code <= SegmentCode::kLeftToes);
  return moved(is_left ? kSegmentsPerLimb : -kSegmentsPerLimb);
}

SegmentCode SegmentFromBoneName(std::string_view name) {
  // In the order of their codes, from 1.
  static constexpr std::array<std::string_view, 21> kNames = {
      "Hip",   "Ab",    "Chest",     "Neck",   "Head",  "LShoulder", "LUArm",
      "LFArm", "LHand", "RShoulder", "RUArm",  "RFArm", "RHand",     "LThigh",
      "LShin", "LFoot", "LToes",     "RThigh", "RShin", "RFoot",     "RToes"};
  // Codes 53 and 54 lie outside the run that the table's positions stand for.
  if (name == "LBreast") return SegmentCode::kLeftBreast;
  if (name == "RBreast") return SegmentCode::kRightBreast;
  const auto found = std::ranges::find(kNames, name);
  if (found == kNames.end()) return SegmentCode::kNone;
  return static_cast<SegmentCode>(found - kNames.begin() + 1);
}
