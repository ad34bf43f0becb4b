/*
 * Fits a fixed actor of named joints to a skeleton and writes it as FBX text. The constructor does
 * all the computing: under the skeleton's lock and in its reference pose, it goes through the
 * joints in table order, puts markers into their slots and stretches joints to reach the bones.
 * The writers only read the result. WriteMarkerSet, WriteConstraint and WriteSlotConnections share
 * the joint names, the slot numbers and the name of the marker set, so a change to one of these
 * must suit all three.
 */
#include "workstation/document/fbx/fbx_actor.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <utility>

#include "workstation/base/text.h"
#include "workstation/document/fbx/fbx_text.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

constexpr int kActorBones = 24;
constexpr int kActorBonesWithToes = 26;

// A place in the skeleton's list of bones.
struct ActorBone {
  // Indices into the two layouts of a skeleton, with -1 where a layout has no such bone.
  int without_toes = -1;
  int with_toes = -1;

  const CBone2* In(const CSkeleton2& skeleton) const {
    // Any count but 24 is taken as the layout with toes, so Suits must have accepted the skeleton.
    // The left foot joint, {-1, 19}, has bone 19 with toes and none without.
    return skeleton.GetBone(skeleton.GetBoneCount() == kActorBones ? without_toes : with_toes);
  }
};

struct ActorJoint {
  const char* name;
  // Index of a row above in the table, or -1 for the hips. Positions are added up along this
  // chain, so it must end at row 0.
  int parent;
  CVector3 offset;   // centimetres
  ActorBone wearer;  // of its markers
  // The joint is stretched along this axis until the one of the next number stands at this bone.
  char stretch = 0;
  // Read only where stretch is set, and there it must name a bone in both layouts, because
  // FitJoint uses it without a test.
  ActorBone reaches = {};
  CVector3 slot_shift = {};  // centimetres that its markers' offsets gain

  // The index with toes decides, since the feet have a wearer in that layout alone. Their slots
  // are written for both layouts, though empty without toes.
  bool HasSlots() const { return wearer.with_toes >= 0; }
};

// The row number is the joint's index in offsets, scales and slots. A row with a stretch must be
// followed directly by its child, because FitJoint moves the next row.
const ActorJoint kActorJoints[kActorJointCount] = {
    {"Hips", -1, {0, 97.2F, -7.3F}, {0, 0}, 0, {}, {0, 0, 7.3F}},
    {"LeftHip", 0, {9.6F, -3.6F, 7.3F}, {16, 16}, 'y', {17, 17}},
    {"LeftKnee", 1, {0, -42.7F, -0.4F}, {17, 17}, 'y', {18, 18}},
    {"LeftAnkle", 2, {0, -43.3F, -2.2F}, {18, 18}, 'y', {19, 19}},
    {"LeftFoot", 3, {0, -6.3F, 10.9F}, {-1, 19}},
    {"RightHip", 0, {-9.6F, -3.6F, 7.3F}, {20, 21}, 'y', {21, 22}},
    {"RightKnee", 5, {0, -42.7F, -0.4F}, {21, 22}, 'y', {22, 23}},
    {"RightAnkle", 6, {0, -43.3F, -2.2F}, {22, 23}, 'y', {23, 24}},
    {"RightFoot", 7, {0, -6.3F, 10.9F}, {-1, 24}},
    {"Waist", 0, {0, 10.8F, 2.0F}, {}, 'y', {2, 2}},
    {"Chest", 9, {0, 14.0F, 1.3F}, {2, 2}, 'y', {3, 3}, {0, 0, 2.0F}},
    {"LeftCollar", 10, {8.9F, 21.2F, 2.9F}, {6, 6}, 'x', {7, 7}},
    {"LeftShoulder", 11, {9.8F, 0.8F, 0.6F}, {7, 7}, 'x', {8, 8}},
    {"LeftElbow", 12, {26.2F, 0, -1.7F}, {8, 8}, 'x', {9, 9}},
    {"LeftWrist", 13, {26.5F, 0, 0.4F}, {9, 9}},
    {"RightCollar", 10, {-8.9F, 21.2F, 2.9F}, {11, 11}, 'x', {12, 12}},
    {"RightShoulder", 15, {-9.8F, 0.8F, 0.6F}, {12, 12}, 'x', {13, 13}},
    {"RightElbow", 16, {-26.2F, 0, -1.7F}, {13, 13}, 'x', {14, 14}},
    {"RightWrist", 17, {-26.5F, 0, 0.4F}, {14, 14}},
    {"Neck", 10, {0, 29.5F, 3.3F}, {}, 'y', {4, 4}},
    {"Head", 19, {0, 9.3F, 2.7F}, {4, 4}, 0, {}, {0, -4.0F, -2.0F}},
};

// Adds the offsets from the joint up to the hips, leaving out the hips' own. With the table's
// values the left knee is at (9.6, -3.6, 7.3) + (0, -42.7, -0.4) = (9.6, -46.3, 6.9).
CVector3 OffsetFromActorHips(const ActorOffsets& offsets, int joint) {
  if (joint == 0) return {};
  return OffsetFromActorHips(offsets, kActorJoints[joint].parent) + offsets[joint];
}

// In the skeleton's order, which its file keeps; a bone's own changes when the skeleton is loaded.
BoneMarkers MarkersOf(const CSkeleton2& skeleton, const CBone2& bone) {
  BoneMarkers markers;
  std::ranges::copy_if(skeleton.GetMarkers(), std::back_inserter(markers),
                       [&](const auto& marker) { return marker->GetBone() == &bone; });
  return markers;
}

// Of a shin's two markers, the one at the ankle is farther from the knee.
bool IsFartherOnShin(const BoneMarkers& markers, int marker) {
  // Local positions count from the knee, and squared lengths are enough to compare them. The other
  // marker is found as 1 - marker, so there must be exactly two.
  return markers[marker]->GetLocalPosition().SquaredLength() >
         markers[1 - marker]->GetLocalPosition().SquaredLength();
}

}  // namespace

// The hips' place is added last: the left knee of the table comes to (9.6, 50.9, -0.4). A number
// outside the table gives the hips, as does 0.
CVector3 GetActorJointPosition(const ActorOffsets& offsets, int joint) {
  if (joint < 1 || joint >= kActorJointCount) return offsets[0];
  return OffsetFromActorHips(offsets, joint) + offsets[0];
}

bool FbxActor::Suits(const CSkeleton2& skeleton) {
  const int bones = skeleton.GetBoneCount();
  // A face template is refused even if its number of bones would fit.
  return !skeleton.IsFaceTemplate() && (bones == kActorBones || bones == kActorBonesWithToes);
}

// The markers must be in the order of the skeleton's own list and as many, because FillSlots pairs
// the two by position.
FbxActor::FbxActor(CSkeleton2& skeleton, int ordinal, std::vector<Marker> markers,
                   bool ankle_marker_on_foot)
    : markers_(std::move(markers)) {
  // The first actor has no number and the next one gets 2, so ordinal 1 gives "Constraint::Actor
  // 2".
  const std::string number = ordinal == 0 ? "" : Format(" %d", ordinal + 1);
  name_ = "Constraint::Actor" + number;
  marker_set_name_ = "MarkerSet::MarkerSet" + number;
  for (int joint = 0; joint < kActorJointCount; ++joint) {
    offsets_[joint] = kActorJoints[joint].offset;
  }

  std::lock_guard guard(skeleton.GetLock());
  // FitJoint reads world positions, which must be those of the reference pose. The lock is held
  // until the fitting is done, so that the pose can't change under it.
  skeleton.ResetToReference();
  for (int joint = 0; joint < kActorJointCount; ++joint) {
    FillSlots(skeleton, joint, ankle_marker_on_foot);
    FitJoint(skeleton, joint);  // which moves those that follow
  }
}

void FbxActor::FillSlots(const CSkeleton2& skeleton, int joint, bool ankle_marker_on_foot) {
  const CBone2* const bone = kActorJoints[joint].wearer.In(skeleton);
  if (bone == nullptr) return;
  Slots& slots = slots_[joint];
  const auto put = [&](int slot, const CBoneMarker& marker, const CVector3& origin) {
    // Markers beyond the number of slots that a joint has are left out.
    if (slot >= std::ssize(slots)) return;
    // The factor 100 turns the local position into centimetres, the unit of slot_shift: 0.05
    // becomes 5.
    const CVector3 offset = (marker.GetLocalPosition() - origin) * 100;
    // The search is by address, and the place found picks the entry of markers_ that belongs to
    // this marker.
    const auto place =
        std::ranges::find(skeleton.GetMarkers(), &marker, &BoneMarkers::value_type::get);
    slots[slot] = {markers_[place - skeleton.GetMarkers().begin()],
                   FbxMirrored(offset + kActorJoints[joint].slot_shift)};
  };
  const BoneMarkers markers = MarkersOf(skeleton, *bone);
  const int count = static_cast<int>(markers.size());
  // Slots are first filled in the skeleton's order; the ankle's marker is moved afterwards, if
  // that is wanted.
  for (int slot = 0; slot < count; ++slot) put(slot, *markers[slot], {});
  if (!ankle_marker_on_foot) return;

  using enum SegmentCode;
  const CBone2* const parent = bone->GetParent();
  if ((bone->code == kLeftShin || bone->code == kRightShin) && count == 2) {
    for (const int slot : {0, 1}) {
      // The slot is emptied rather than closed up, so the marker that stays on the shin keeps its
      // number.
      if (IsFartherOnShin(markers, slot)) slots[slot].reset();
    }
  } else if ((bone->code == kLeftFoot || bone->code == kRightFoot) && parent != nullptr &&
             parent->GetMarkerCount() == 2) {
    const BoneMarkers on_shin = MarkersOf(skeleton, *parent);
    // The shin's farther marker goes behind the foot's own: with 3 of these it gets slot index 3,
    // the fourth. The foot's rest offset is subtracted to make its position relative to the foot.
    put(count, *on_shin[IsFartherOnShin(on_shin, 0) ? 0 : 1], bone->rest.offset);
  }
}

// Moves the next joint along one axis until it is level with the goal bone and notes the scale
// that goes with it. The other two axes keep the table's values, so the joint needn't meet the
// bone exactly.
void FbxActor::FitJoint(const CSkeleton2& skeleton, int joint) {
  const ActorJoint& rule = kActorJoints[joint];
  if (rule.stretch == 0) return;
  const CVector3 goal = FbxPlace(rule.reaches.In(skeleton)->GetWorldPosition());
  const CVector3 from = GetActorJointPosition(offsets_, joint);
  const CVector3 to = GetActorJointPosition(offsets_, joint + 1);
  const auto ratio = [](float wanted, float present) {
    // A joint that has no extent along the axis keeps the scale 1, which avoids a division by
    // zero.
    return present != 0 ? wanted / present : 1.0F;
  };
  if (rule.stretch == 'x') {
    scales_[joint].x = ratio(goal.x - from.x, to.x - from.x);
    // Example: with the collar at x = 8.9, the shoulder at 18.7 and the goal at 20.9, the scale is
    // 12.0 / 9.8, about 1.22, and the shoulder's offset grows from 9.8 to 12.0.
    offsets_[joint + 1].x += goal.x - to.x;
  } else {
    const float hip_height = FbxPlace(skeleton.GetBone(0)->GetWorldPosition()).y;
    scales_[joint].y = ratio(goal.y - from.y - hip_height, to.y - from.y - offsets_[0].y);
    offsets_[joint + 1].y += goal.y - to.y;
  }
}

void FbxActor::WriteMarkerSet(FbxText& text) const {
  text.Line(8, "Properties60:  {");
  text.Properties({{"MultiLayer", "bool"}});
  for (int joint = 0; joint < kActorJointCount; ++joint) {
    if (!kActorJoints[joint].HasSlots()) continue;
    // Empty slots are written and counted too, so that a slot's number depends on its place alone.
    for (int number = 1; const std::optional<Slot>& slot : slots_[joint]) {
      const std::string name = Format("%s%d", kActorJoints[joint].name, number++);
      // An empty slot is written from a default Slot, with Used as 0.
      const auto [marker, offset] = slot.value_or(Slot{});
      text.Line(12, R"(Property: "%s.Used", "bool", "",%d)", name.c_str(), slot.has_value());
      text.Line(12, R"(Property: "%s.Name", "KString", "", "%s")", name.c_str(),
                marker.name.c_str());
      text.Line(12, R"(Property: "%s.Model", "object", "")", name.c_str());
      text.Line(12, R"(Property: "%s.TOffset", "Vector3D", "",%0.5f,%0.5f,%0.5f)", name.c_str(),
                offset.x, offset.y, offset.z);
      text.Line(12, R"(Property: "%s.ROffset", "Vector3D", "",0.00000,0.00000,0.00000)",
                name.c_str());
      text.Line(12, R"(Property: "%s.Oriented", "bool", "",0)", name.c_str());
    }
  }
  text.Properties({{"ReferenceModel", "object", nullptr}});
  text.Lines(8, {"}", "MultiLayer: 0"});
}

void FbxActor::WriteConstraint(FbxText& text, bool active) const {
  text.Line(8, "Properties60:  {");
  text.Properties({{"MultiLayer", "bool"},
                   {"Active", "bool"},
                   {"Lock", "bool"},
                   {"Snap", "Action"},
                   {"Weight", "Weight", "100", "A"},
                   {"MeshColor", "ColorRGB", "0.4,0.4,0.5"},
                   {"BoneColor", "ColorRGB", "0.2,0.2,0.33"},
                   {"PivotColor", "ColorRGB", "1,0.5,0"},
                   {"MarkerSize", "double", "100"},
                   {"PivotSize", "double", "100"}});
  for (const ActorJoint& joint : kActorJoints) {
    // These are the table's offsets, not the fitted ones. The fit shows in the scales and node
    // states below.
    text.Line(12, R"(Property: "%sPosition", "Vector3D", "",%0.2f,%0.2f,%0.2f)", joint.name,
              joint.offset.x, joint.offset.y, joint.offset.z);
  }
  for (const char* const name : {"MarkerSet", "OutputMarkerSet", "LeftGlove", "RightGlove"}) {
    text.Properties({{name, "object", nullptr}});
  }
  text.Lines(8, {"}", "MultiLayer: 0", "VERSION: 101"});
  for (const NodeScale& scale : scales_) {
    text.Line(8, "NODESCALE: %0.4f,%0.4f,1.0000", scale.x, scale.y);
  }
  text.Line(8, "SKELETONSTATE:  {");
  // One identity matrix comes before those of the joints, so the list is one longer than the
  // table.
  text.Line(12, "SKELETONNODESTATE: 1,0,0,0,0,1,0,0,0,0,1,0,0,0,0,1");
  for (int joint = 0; joint < kActorJointCount; ++joint) {
    const CVector3 place = GetActorJointPosition(offsets_, joint);
    // Rotation stays the identity, and the fitted position in centimetres fills the last row of
    // the matrix.
    text.Line(12, "SKELETONNODESTATE: 1,0,0,0,0,1,0,0,0,0,1,0,%0.2f,%0.2f,%0.2f,1", place.x,
              place.y, place.z);
  }
  text.Line(8, "}");
  text.Line(8, "ACTIVE: %d", active);
}

void FbxActor::WriteSlotConnections(FbxText& text) const {
  for (int joint = 0; joint < kActorJointCount; ++joint) {
    for (int number = 0; const std::optional<Slot>& slot : slots_[joint]) {
      // Counted before the test below, so that skipped slots keep their numbers as in
      // WriteMarkerSet: if the chest's second slot is empty, its third still connects to
      // Chest3.Model.
      ++number;
      // A marker that isn't in the file has no model to connect to, though WriteMarkerSet still
      // writes its name.
      if (!slot || !slot->marker.is_in_file) continue;
      text.Line(4, R"(Connect: "OP", "Model::C3D:%s", "%s", "%s%d.Model")",
                slot->marker.name.c_str(), marker_set_name_.c_str(), kActorJoints[joint].name,
                number);
    }
  }
}
