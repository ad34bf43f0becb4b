/*
 * Finds the name of a face marker by its index in a table chosen by the kind of face, and falls
 * back on a number where no table entry fits. The index is used as it is, so the order of a table
 * must be the order in which the segments' markers are added.
 */
#include "workstation/tracking/model/face_marker_names.h"

#include <span>

namespace {

// One line for each segment.
// clang-format off
constexpr const char* kNamesOf23FaceMarkers[] = {
    "LForehead", "RForehead",
    "LBrowInner", "LBrowOuter",
    "RBrowInner", "RBrowOuter",
    "LCheekUpper", "LCheekLower",
    "RCheekUpper", "RCheekLower",
    "NoseBridge", "LNostril", "RNostril",
    "LUpperLip", "LMouthCorner",
    "RUpperLip", "RMouthCorner",
    "LLowerLip", "RLowerLip",
    "LJaw", "RJaw",
    "LChin", "RChin"};

// The two ears are missing here: they belong to the head bone.
constexpr const char* kNamesOf33FaceMarkers[] = {
    "LForeheadInner", "LForeheadOuter",
    "RForeheadInner", "RForeheadOuter",
    "LBrowInner", "LBrowMiddle", "LBrowOuter",
    "RBrowInner", "RBrowMiddle", "RBrowOuter",
    "LCheekUpper", "LCheekLower",
    "RCheekUpper", "RCheekLower",
    "LUnderEye", "LNostril",
    "NoseBridge", "NoseTip",
    "RUnderEye", "RNostril",
    "LUpperLip", "RUpperLip",
    "LMouthCorner", "LDimple",
    "RMouthCorner", "RDimple",
    "LLowerLip", "RLowerLip",
    "LJaw", "Chin", "RJaw"};

// The order differs from that of the shorter tables: index 20 is "RUnderEye" here and "LUpperLip"
// in the table for 33 markers.
constexpr const char* kNamesOf37FaceMarkers[] = {
    "ForeheadUpper", "ForeheadLower",
    "LForeheadInner", "LForeheadOuter",
    "RForeheadInner", "RForeheadOuter",
    "LBrowInner", "LBrowMiddle", "LBrowOuter",
    "RBrowInner", "RBrowMiddle", "RBrowOuter",
    "LCheekUpper", "LCheekLower",
    "RCheekUpper", "RCheekLower",
    "LUnderEye", "LNostril",
    "NoseBridge", "NoseTip",
    "RUnderEye", "RNostril",
    "LMouthCorner", "LDimple",
    "LUpperLip", "RUpperLip",
    "RMouthCorner", "RDimple",
    "LJawRear", "LJawFront",
    "RJawRear", "RJawFront",
    "LLowerLip", "RLowerLip",
    "LChin", "Chin", "RChin"};
// clang-format on

std::span<const char* const> NamesOfFaceKind(int face_kind) {
  // The kinds don't go by size: 2 has the largest table and 4 the middle one. Any other kind gets
  // an empty span, which sends the caller to the numbered names.
  if (face_kind == 1) return kNamesOf23FaceMarkers;
  if (face_kind == 2) return kNamesOf37FaceMarkers;
  if (face_kind == 4) return kNamesOf33FaceMarkers;
  return {};
}

}  // namespace

std::string FaceMarkerName(int face_kind, bool on_head_bone, int index) {
  // Markers of the head bone are numbered for every kind, before a table is looked at.
  if (on_head_bone) return "Head" + std::to_string(index + 1);
  const auto names = NamesOfFaceKind(face_kind);
  // For kind 4, index 30 is "RJaw" and index 31, past the table's end, becomes "Face32". The
  // signed size keeps the comparison with an int index free of conversion to unsigned.
  if (index >= 0 && index < std::ssize(names)) return names[index];
  return "Face" + std::to_string(index + 1);
}
