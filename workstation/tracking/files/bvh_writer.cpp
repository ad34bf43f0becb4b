/*
 * Turns a skeleton into BVH text: the constructor writes the hierarchy and the head of the motion,
 * and WriteFrame adds one line of channels. AddJoint walks the bones depth first and records in
 * joints_ what belongs to the channels just declared; WriteFrame goes through the same list, so
 * the numbers meet their joints. The angles of the last frame stay in joints_ too, so frames have
 * to come in their order.
 */
#include "workstation/tracking/files/bvh_writer.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <numbers>
#include <string_view>

#include "workstation/base/archive.h"
#include "workstation/base/text.h"
#include "workstation/data/scene/axis.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

void AddBvhLine(std::string& text, int depth, std::string_view line) {
  text.append(depth, '\t').append(line).append("\r\n");
}

// One word, which no reader takes for the start or the end of a block.
std::string BvhJointName(const CBone2& bone) {
  std::string name = bone.GetName();
  std::ranges::replace_if(
      name, [](unsigned char c) { return c <= ' ' || c == '{' || c == '}'; }, '_');
  return name.empty() ? Format("Bone%d", bone.GetId()) : name;
}

bool IsToeBone(const CBone2& bone) {
  return bone.code == SegmentCode::kLeftToes || bone.code == SegmentCode::kRightToes;
}

bool IsUpperArmBone(const CBone2& bone) {
  return bone.code == SegmentCode::kLeftUpperArm || bone.code == SegmentCode::kRightUpperArm;
}

// The root is left alone, as WriteFrame takes the position channels from the first joint's bone.
bool CarriesOnlyTheChest(const CBone2& bone) {
  return bone.code == SegmentCode::kAbdomen && !bone.IsRoot() && bone.GetChildren().size() == 1 &&
         bone.GetFirstChild()->code == SegmentCode::kChest;
}

CVector3 InBvhAxes(const CVector3& offset, const CQuaternion& axes) {
  return TransformPoint(offset, RotationMatrixFromQuaternion(axes));
}

}  // namespace

CVector3 MirroredEulerAngles(const CQuaternion& rotation) {
  const auto [x, y, z, w] = rotation;
  // Mirroring x makes (x, -y, -z, w) of a rotation. This is the conjugate of that, while the
  // matrix below is built from the mirrored one itself.
  const CVector3 angles = QuaternionToEuler({-x, y, z, w});
  constexpr float kNearPole = 1.5F;  // radians
  if (std::abs(angles.x) < kNearPole) return angles;

  // There QuaternionToEuler snaps to the quarter turn, which would move the foot of a sitting
  // person by some millimetres. Whatever y comes out as, z makes up for it.
  const CMatrix4 matrix = RotationMatrixFromQuaternion({x, -y, -z, w});
  const auto& m = matrix.m;
  const float about_y = std::atan2(m[2][0], m[2][2]);
  const float sine = std::sin(about_y);
  const float cosine = std::cos(about_y);
  return {std::atan2(-m[2][1], sine * m[2][0] + cosine * m[2][2]), about_y,
          std::atan2(sine * m[1][2] - cosine * m[1][0], cosine * m[0][0] - sine * m[0][2])};
}

CVector3 NearestEulerAngles(const CVector3& angles, const CVector3& before) {
  constexpr float kHalfTurn = std::numbers::pi_v<float>;
  const auto wound_on = [&](CVector3 result) {
    for (const Axis axis : {Axis::kX, Axis::kY, Axis::kZ}) {
      float& angle = Coordinate(result, axis);
      // Adds the whole turns that bring the angle within half a turn of the one before: -179
      // degrees after 179 becomes 181.
      angle += 2 * kHalfTurn * std::round((Coordinate(before, axis) - angle) / (2 * kHalfTurn));
    }
    return result;
  };
  const CVector3 same = wound_on(angles);
  // These three give the same rotation. If a bend about x grows from 88 to 92 degrees, it arrives
  // as (88, 180, 180); this makes (92, 360, 360) of it, wound back to (92, 0, 0).
  const CVector3 other =
      wound_on({kHalfTurn - angles.x, angles.y + kHalfTurn, angles.z + kHalfTurn});
  return Distance(other, before) < Distance(same, before) ? other : same;
}

BvhWriter::BvhWriter(CArchive& archive, const CSkeleton2& skeleton, const BvhOptions& options,
                     int frame_count, int frame_rate)
    : archive_(archive), skeleton_(skeleton), options_(options) {
  std::string text;
  AddBvhLine(text, 0, "HIERARCHY");
  {
    std::lock_guard guard(skeleton.GetLock());
    AddJoint(*skeleton.GetBone(0), {}, 0, text);
  }
  AddBvhLine(text, 0, "MOTION");
  // The count goes out before any frame does, so WriteFrame has to be called just that often.
  AddBvhLine(text, 0, Format("Frames: %d", frame_count));
  AddBvhLine(text, 0, Format("Frame Time: %.9f", 1.0 / frame_rate));
  archive_.WriteBytes(text.data(), text.size());
}

// With all that hangs on it.
void BvhWriter::AddJoint(const CBone2& first, const CQuaternion& parent_axes, int depth,
                         std::string& text) {
  const bool merges = options_.single_joint_torso && CarriesOnlyTheChest(first);
  const CBone2& bone = merges ? *first.GetFirstChild() : first;
  // An offset starts at the bone's parent, so 0.1 up to the abdomen and 0.15 on to the chest make
  // 0.25.
  const CVector3 offset = merges ? first.GetOffset() + bone.GetOffset() : bone.GetOffset();

  CQuaternion axes = parent_axes;
  const bool arms_hang = options_.hands_downward || options_.arms_downward;
  if (arms_hang && IsUpperArmBone(bone) && bone.GetFirstChild() != nullptr) {
    // The turn that brings the forearm straight down. It is passed on to the children, so what
    // hangs on the upper arm turns with it; WriteFrame takes it out again.
    axes = QuaternionFromVectors(bone.GetFirstChild()->GetOffset(), {0, -1, 0});
  }
  joints_.push_back(
      {bone.shared_from_this(), merges ? first.shared_from_this() : nullptr, axes, parent_axes});

  const bool is_root = depth == 0;
  AddBvhLine(text, depth, (is_root ? "ROOT " : "JOINT ") + BvhJointName(bone));
  AddBvhLine(text, depth, "{");
  AddBvhLine(text, depth + 1,
             "OFFSET " + PlaceAsText(is_root ? CVector3{} : InBvhAxes(offset, parent_axes)));
  AddBvhLine(text, depth + 1,
             is_root ? "CHANNELS 6 Xposition Yposition Zposition Yrotation Xrotation Zrotation"
                     : "CHANNELS 3 Yrotation Xrotation Zrotation");
  for (const CBone2* const child : bone.GetChildren()) {
    // Without toes the foot ends where the toe bone begins, and what hangs on that bone is left
    // out.
    if (child->IsEndSite() || (IsToeBone(*child) && !options_.toes)) {
      AddEndSite(InBvhAxes(child->GetOffset(), axes), depth + 1, text);
    } else {
      AddJoint(*child, axes, depth + 1, text);
    }
  }
  if (bone.GetChildren().empty()) AddEndSite({}, depth + 1, text);  // readers insist on one
  AddBvhLine(text, depth, "}");
}

void BvhWriter::AddEndSite(const CVector3& offset, int depth, std::string& text) const {
  AddBvhLine(text, depth, "End Site");
  AddBvhLine(text, depth, "{");
  AddBvhLine(text, depth + 1, "OFFSET " + PlaceAsText(offset));
  AddBvhLine(text, depth, "}");
}

// At scale 1, a place of (0.5, 1, 0) metres becomes "-50.000000 100.000000 0.000000".
std::string BvhWriter::PlaceAsText(const CVector3& place) const {
  constexpr double kCentimetres = 100;
  const double factor = kCentimetres * options_.scale;
  // Negating alone would make "-0.000000" of a zero.
  return Format("%.6f %.6f %.6f", 0 - place.x * factor, place.y * factor, place.z * factor);
}

void BvhWriter::WriteFrame() {
  constexpr double kDegrees = 180 / std::numbers::pi;
  std::string line;
  {
    // Held for the whole line, so that it shows a single pose.
    std::lock_guard guard(skeleton_.GetLock());
    line = PlaceAsText(joints_.front().bone->GetPosition());
    for (Joint& joint : joints_) {
      // The factors lead from the file's axes of the bone to its own, through its turn and the
      // merged parent's, to the parent's axes in the file. For an unturned upper arm that hangs in
      // the file, the inverse of own_axes remains and lifts it back.
      CQuaternion turn = QuaternionProduct(joint.own_axes.Conjugate(), joint.bone->GetRotation());
      if (joint.merged_parent) turn = QuaternionProduct(turn, joint.merged_parent->GetRotation());
      turn = QuaternionProduct(turn, joint.parent_axes);
      turn.Normalize();
      CVector3 angles = MirroredEulerAngles(turn);
      if (joint.angles) angles = NearestEulerAngles(angles, *joint.angles);
      joint.angles = angles;
      // y comes before x, as the CHANNELS lines name them.
      line +=
          Format(" %.6f %.6f %.6f", angles.y * kDegrees, angles.x * kDegrees, angles.z * kDegrees);
    }
  }
  line += "\r\n";
  archive_.WriteBytes(line.data(), line.size());
}
