/*
 * Finds out which body segment each frame of a character mesh stands for, judging by the names
 * alone. Three naming schemes are tried in a fixed order, and the first whose required segments
 * all occur among the frames is used for the whole mesh. Each frame then gets the code of the
 * first name in that scheme that it contains, or kNone. When no scheme fits, every frame is
 * kUnknown, so callers can tell an unknown mesh from a frame that is no segment.
 */
#include "workstation/tracking/meshes/bone_names.h"

#include <algorithm>
#include <cctype>
#include <string>
#include <string_view>

#include "workstation/base/text.h"

namespace {

struct SegmentName {
  int32_t code;
  std::string name;
};

struct NamingScheme {
  std::vector<SegmentName> names;  // in the order in which they are tried
  bool has_prefixes = false;       // the character's own name stands before each
  bool needs_toes = false;

  // With the codes that count up from the first.
  void Add(int32_t code, std::initializer_list<const char*> more) {
    // Add(4, {"_Neck", "_Head"}) gives 4 to the neck and 5 to the head, so a gap or a jump in the
    // codes needs a call of its own.
    for (const char* name : more) names.push_back({code++, name});
  }
};

std::vector<NamingScheme> MakeNamingSchemes() {
  NamingScheme plain;
  plain.Add(1, {"Hip", "Ab", "Chest", "Neck", "Head"});
  plain.Add(6, {"LShoulder", "LUArm", "LFArm", "LHand", "RShoulder", "RUArm", "RFArm", "RHand"});
  plain.Add(14, {"LThigh", "LShin", "LFoot", "LToe", "RThigh", "RShin", "RFoot", "RToe"});

  NamingScheme prefixed;
  prefixed.has_prefixes = true;
  prefixed.Add(1, {"_Pelvis"});
  prefixed.Add(3, {"_Spine2"});  // before the name that it contains
  prefixed.Add(2, {"_Spine"});
  prefixed.Add(4, {"_Neck", "_Head", "_L_Clavicle", "_L_UpperArm", "_L_ForeArm", "_L_Hand"});
  prefixed.Add(10, {"_R_Clavicle", "_R_UpperArm", "_R_ForeArm", "_R_Hand"});
  prefixed.Add(14, {"_L_Thigh", "_L_Calf", "_L_Foot", "_L_Toe0"});
  prefixed.Add(18, {"_R_Thigh", "_R_Calf", "_R_Foot", "_R_Toe0"});

  NamingScheme fingered;
  fingered.needs_toes = true;
  fingered.Add(1, {"hip", "abdomen", "chest", "neck", "head"});
  fingered.Add(10, {"rCollar", "rShldr", "rForeArm", "rHand"});
  fingered.Add(38,
               {"rThumb1", "rThumb2", "rThumb3", "rIndex1", "rIndex2", "rIndex3", "rMid1", "rMid2",
                "rMid3", "rRing1", "rRing2", "rRing3", "rPinky1", "rPinky2", "rPinky3"});
  fingered.Add(6, {"lCollar", "lShldr", "lForeArm", "lHand"});
  fingered.Add(23,
               {"lThumb1", "lThumb2", "lThumb3", "lIndex1", "lIndex2", "lIndex3", "lMid1", "lMid2",
                "lMid3", "lRing1", "lRing2", "lRing3", "lPinky1", "lPinky2", "lPinky3"});
  fingered.Add(18, {"rThigh", "rShin", "rFoot", "rToe"});
  fingered.Add(14, {"lThigh", "lShin", "lFoot", "lToe"});
  return {plain, prefixed, fingered};
}

// A small letter behind another one: there is a hip in "LHip" and in "my_hip", but none in "Whip".
bool IsInsideWord(unsigned char letter, unsigned char before) {
  // The parameters are unsigned because the <cctype> functions are undefined for negative values,
  // which a plain char can have in names beyond ASCII.
  return std::islower(letter) && std::isalpha(before);
}

// Case doesn't matter. A part of a longer name begins where a word does.
bool IsFrameNamed(const MeshFrame& frame, std::string_view name, bool part) {
  const std::string_view whole = frame.name;
  if (!part) return CaselessStringEqual(whole, name);
  // A name longer than the frame's never enters the loop. Only the beginning of a match is
  // checked, not its end, so "_Spine" is also found in "Bob_Spine2"; that is why the order within
  // a scheme matters.
  for (size_t i = 0; i + name.size() <= whole.size(); ++i) {
    if (i > 0 && IsInsideWord(whole[i], whole[i - 1])) continue;
    if (CaselessStringEqual(whole.substr(i, name.size()), name)) return true;
  }
  return false;
}

bool FollowsScheme(std::span<const MeshFrame> frames, const NamingScheme& scheme) {
  return std::ranges::all_of(scheme.names, [&](const SegmentName& segment) {
    const SegmentCode code{segment.code};
    const bool is_toe = code == SegmentCode::kLeftToes || code == SegmentCode::kRightToes;
    // Segments outside the standard ones are never demanded, and toes only where the scheme
    // insists on them. They are still recognised later if they are there.
    if (!IsStandardSegment(code) || (is_toe && !scheme.needs_toes)) return true;
    // Without prefixes one frame must bear exactly this name, apart from case; with them it is
    // enough that a frame contains it.
    return std::ranges::any_of(frames, [&](const MeshFrame& frame) {
      return IsFrameNamed(frame, segment.name, scheme.has_prefixes);
    });
  });
}

SegmentCode SegmentInScheme(const MeshFrame& frame, const NamingScheme& scheme) {
  for (const SegmentName& segment : scheme.names) {
    // Parts of names count here in every scheme, unlike in FollowsScheme. Once a mesh follows the
    // first scheme, its frame "my_hip" gets the hip's code too, and several frames may share one
    // code.
    if (IsFrameNamed(frame, segment.name, true)) return SegmentCode{segment.code};
  }
  return SegmentCode::kNone;
}

}  // namespace

std::vector<SegmentCode> RecogniseSegments(std::span<const MeshFrame> frames) {
  std::vector<SegmentCode> codes(frames.size(), SegmentCode::kUnknown);
  for (const NamingScheme& scheme : MakeNamingSchemes()) {
    if (!FollowsScheme(frames, scheme)) continue;
    std::ranges::transform(frames, codes.begin(),
                           [&](const MeshFrame& frame) { return SegmentInScheme(frame, scheme); });
    // Later schemes mustn't overwrite the codes of the first that fits.
    break;
  }
  return codes;
}
