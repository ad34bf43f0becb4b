/*
 * Fits a skeleton to the marker groups of one T-pose, working from the hip outwards.
 * FitSkeletonToTPose checks its input, takes the skeleton's lock, lets MakeTPoseFit choose the
 * class for the layout, resets the pose and calls Run. Run has a fixed order, because each step
 * reads joints that earlier steps have placed; the classes for single layouts override only the
 * estimates of joints and a few steps. YawBoneToward also works alone and turns a foot without
 * tilting it.
 */
#include "workstation/tracking/setup/skeleton_fit.h"

#include <cmath>
#include <memory>
#include <mutex>

#include "workstation/tracking/model/skeleton.h"

namespace {

constexpr CVector3 kUpwards{0, 1, 0};
constexpr float kNoLength = 1e-5f;  // metres; what is shorter has no direction

CVector3 PlaceOf(const C3DMarkerSet& group, int index) { return group.GetAt(index)->position; }

CVector3 MiddleOf(const C3DMarkerSet& group, int first, int second) {
  return Lerp(PlaceOf(group, first), PlaceOf(group, second), 0.5f);
}

// The plane's normal, taken from the point, gives the second point of the line. Only its direction
// matters.
CVector3 FootOfPerpendicular(const CPlane& plane, const CVector3& point) {
  return IntersectLinePlane(plane, point, point - CVector3{plane.a, plane.b, plane.c});
}

// A distance of nearly zero would collapse the bone, so the bone keeps the length it has.
void SetLengthUnlessNone(CBone2& bone, float length) {
  if (length > kNoLength) bone.SetLength(length);
}

// Every step measures from joints that the steps before it have moved. Pairs of bones are named by
// the code of the left one. The distances between markers and joints are metres on a performer of
// 1.8 m. What is virtual stands here as the layouts 34 and 40 need it; the others say below what
// they do differently.
class TPoseFit {
 public:
  // The scale is read once, here, so it must be set before the fit is made. The lateral direction
  // runs from left to right, which is inwards for the left side and has to be negated for the
  // right one. The groups are held by reference and must outlive the fit.
  TPoseFit(CSkeleton2& skeleton, const TPoseGroups& groups)
      : skeleton_(skeleton),
        groups_(groups),
        left_{groups.Left(), groups.lateral * skeleton.GetScale()},
        right_{groups.Right(), groups.lateral * -skeleton.GetScale()},
        forward_(groups.forward * skeleton.GetScale()),
        up_(kUpwards * skeleton.GetScale()) {}
  virtual ~TPoseFit() = default;

  // Bone() dereferences what it finds, so this must have returned true before Run. The loop relies
  // on the codes from kHip to kRightToes being consecutive; missing toes matter only to a layout
  // that moves them.
  bool HasBones() const {
    for (int number = static_cast<int>(SegmentCode::kHip);
         number <= static_cast<int>(SegmentCode::kRightToes); ++number) {
      const auto code = static_cast<SegmentCode>(number);
      const bool toes = code == SegmentCode::kLeftToes || code == SegmentCode::kRightToes;
      if ((!toes || MovesToes()) && skeleton_.GetBones().FindByCode(code) == nullptr) return false;
    }
    return true;
  }

  // Parents come before children. The targets are worked out just before each step, so an estimate
  // may read joints that are already in place, as the knees of layout 28 and the neck of layout 36
  // do.
  void Run() {
    PlaceHip();
    Reach(SegmentCode::kLeftThigh, Knees());
    Reach(SegmentCode::kLeftShin, Ankles());
    FitFeet();
    FitSpine();
    // The neck is only turned; its length stays as it was.
    Bone(SegmentCode::kNeck).PointAt(Skull());
    FitShoulders();
    Reach(SegmentCode::kLeftUpperArm, Elbows());
    Reach(SegmentCode::kLeftForearm, Wrists());
  }

 protected:
  struct Side {
    const TPoseSide& markers;
    CVector3 inward;  // towards the midline, as long as the scale
  };
  struct Points {
    CVector3 left;
    CVector3 right;
  };

  // --- What a layout may do in its own way ---

  virtual void PlaceHip() { SolveHip(groups_.side_flag == TPoseGroups::kDIsRight ? 0 : 1); }

  // The marker sits outside the knee and the joint 6 cm further in, or 3 cm at a scale of 0.5.
  virtual Points Knees() const {
    return OnBothSides([](const TPoseSide& side, const CVector3& inward) {
      return LastOf(side.thigh) + 0.06f * inward;
    });
  }
  virtual Points Ankles() const {
    return OnBothSides([](const TPoseSide& side, const CVector3& inward) {
      return LastOf(side.shin) + 0.04f * inward;
    });
  }
  virtual void FitFeet() { YawFeet(Balls()); }
  virtual bool MovesToes() const { return false; }

  // The first back marker lies on the skin, and the joint 10 cm in front of it and 1 cm lower.
  virtual CVector3 BaseOfNeck() const {
    return PlaceOf(groups_.back, 0) + 0.1f * forward_ - 0.01f * up_;
  }
  virtual CVector3 Skull() const { return MiddleOf(groups_.head, 0, 1); }

  // Keeps the width that the operator gave.
  virtual void FitShoulders() { PointAt(SegmentCode::kLeftShoulder, Elbows()); }
  // Only the first marker of the upper arm counts here. Further ones may sit anywhere along the
  // arm.
  virtual Points Elbows() const {
    return OnBothSides([this](const TPoseSide& side, const CVector3&) {
      return PlaceOf(side.upper_arm, 0) + 0.02f * forward_ - 0.03f * up_;
    });
  }
  virtual Points Wrists() const {
    return OnBothSides([this](const TPoseSide& side, const CVector3& inward) {
      return MiddleOf(side.hand, 1, 2) + 0.03f * inward - 0.02f * up_;
    });
  }

  // --- Tools for that ---

  template <typename Estimate>
  Points OnBothSides(Estimate estimate) const {
    // One estimate serves both sides, because the inward vector it is given is already mirrored.
    return {estimate(left_.markers, left_.inward), estimate(right_.markers, right_.inward)};
  }
  Points BothMarkers(C3DMarkerSet TPoseSide::*group, int index) const {
    return {PlaceOf(left_.markers.*group, index), PlaceOf(right_.markers.*group, index)};
  }
  // Of a group in which it is the last: the marker outside the knee or the ankle.
  static CVector3 LastOf(const C3DMarkerSet& group) { return PlaceOf(group, group.GetCount() - 1); }
  Points Balls() const {
    return OnBothSides(
        [](const TPoseSide& side, const CVector3&) { return MiddleOf(side.foot, 0, 1); });
  }
  // The third point is one metre above the left one. The two points must not lie above each other,
  // or all three are on one line and fix no plane.
  static CPlane VerticalPlaneThrough(const Points& points) {
    return PlaneFromThreePoints(points.left, points.right, points.left + kUpwards);
  }

  CBone2& Bone(SegmentCode code) const { return *skeleton_.GetBones().FindByCode(code); }
  // The positions are those of this moment, so the result depends on which steps have been done.
  Points Joints(SegmentCode left) const {
    return {Bone(left).GetWorldPosition(), Bone(MirroredSegment(left)).GetWorldPosition()};
  }

  void SetLengths(SegmentCode left, float length) {
    SetLengthUnlessNone(Bone(left), length);
    SetLengthUnlessNone(Bone(MirroredSegment(left)), length);
  }
  // Changes lengths but turns nothing. With distances of 0.40 and 0.44 both bones become 0.42
  // long: one reaches 2 cm beyond its target, the other ends 2 cm short.
  void StretchTo(SegmentCode left, const Points& targets) {
    const Points joints = Joints(left);
    SetLengths(left,
               (Distance(joints.left, targets.left) + Distance(joints.right, targets.right)) / 2);
  }
  // The counterpart of StretchTo: it turns each bone to its own side's target and leaves the
  // lengths alone.
  void PointAt(SegmentCode left, const Points& targets) {
    Bone(left).PointAt(targets.left);
    Bone(MirroredSegment(left)).PointAt(targets.right);
  }
  void YawFeet(const Points& targets) {
    YawBoneToward(&Bone(SegmentCode::kLeftFoot), targets.left);
    YawBoneToward(&Bone(SegmentCode::kRightFoot), targets.right);
  }

  // From three markers that are put on the bone for the moment, beside its own. The group's first
  // two are at the sides.
  void SolveHip(int right_side) {
    // The argument is the index, 0 or 1, of the right marker among the first two; the other one is
    // then the left.
    const C3DMarker& right = *groups_.hip.GetAt(right_side);
    const C3DMarker& left = *groups_.hip.GetAt(1 - right_side);
    const C3DMarker& front = *groups_.hip.GetAt(2);
    const float half_width = Distance(right.position, left.position) / 2;
    const CVector3 to_front = front.position - MiddleOf(groups_.hip, 0, 1);
    // The hip joint is taken to lie 10 cm below the side markers, times the scale.
    const float above_joint = 0.1f * up_.y;

    CBone2& hip = Bone(SegmentCode::kHip);
    // The bone's own markers may still be assigned to measured ones and would pull on the
    // solution.
    hip.ClearAssignedMarkers();
    std::vector<int32_t> worn;
    const auto wear = [&](const char* name, const CVector3& offset, const C3DMarker& measured) {
      CBoneMarker* const marker =
          skeleton_.AddMarker(std::make_shared<CBoneMarker>(name, &hip, offset), &hip);
      marker->AssignMarker(&measured);
      // The ids are kept because the bone may wear markers of its own, which must survive the
      // removal below.
      worn.push_back(marker->GetId());
    };
    // In the bone's space the right side is at positive x.
    wear("Hip1", {half_width, above_joint, 0}, right);
    wear("Hip2", {-half_width, above_joint, 0}, left);
    wear("Hip3", {0, to_front.y + above_joint, to_front.Length()}, front);
    hip.SolvePose();
    // The temporary markers must go once the pose is solved, or they would stay in the skeleton as
    // if they belonged to it.
    for (const int32_t id : worn) hip.RemoveMarker(id);
  }

  CSkeleton2& skeleton_;
  const TPoseGroups& groups_;
  const Side left_;
  const Side right_;
  const CVector3 forward_;  // as long as the scale
  const CVector3 up_;       // as long as the scale

 private:
  // Each bone points at its own target, and both have the mean of the two distances.
  void Reach(SegmentCode left, const Points& targets) {
    // Shared lengths mean that a joint can miss its target when the limbs are uneven. The next
    // bone then starts from where the joint really is.
    StretchTo(left, targets);
    PointAt(left, targets);
  }

  void FitSpine() {
    const CVector3 neck = BaseOfNeck();
    CBone2& abdomen = Bone(SegmentCode::kAbdomen);
    abdomen.PointAt(neck);
    // Abdomen and chest share the way to the neck equally: 0.5 m gives 0.25 m each. The chest
    // isn't turned, so the neck arrives at its place as long as the chest continues the abdomen's
    // line.
    const float half = Distance(neck, abdomen.GetWorldPosition()) / 2;
    SetLengthUnlessNone(abdomen, half);
    SetLengthUnlessNone(Bone(SegmentCode::kChest), half);
  }
};

// This layout has its own estimate for each joint, mostly from pairs of markers or the middle of a
// group instead of fixed distances.
class TPoseFit28 : public TPoseFit {
 public:
  using TPoseFit::TPoseFit;

 private:
  void PlaceHip() override {
    const Points thighs = BothMarkers(&TPoseSide::thigh, 1);
    CBone2& hip = Bone(SegmentCode::kHip);
    hip.SetPosePosition(Lerp(thighs.left, thighs.right, 0.5f));
    hip.Refresh();
    // The product with the vertical is level, so the hip turns but never tilts. With the left
    // marker at x = -0.1 and the right one at 0.1, it is (0, 0, 0.2), which faces along z.
    const CVector3 facing = Cross(kUpwards, thighs.left - thighs.right);
    // Without a level distance between the markers there is no heading, and the hip keeps the one
    // it has.
    if (facing.Length() > kNoLength) {
      hip.SetRotation(QuaternionFromVectors({0, 0, 1}, facing, &kUpwards));
    }
  }

  // Straight legs pass from the hip joints to the markers on the front of the shins. That tells how
  // far apart the knees are.
  Points Knees() const override {
    const Points hips = Joints(SegmentCode::kLeftThigh);
    const Points knees = BothMarkers(&TPoseSide::thigh, 0);
    const Points shins = BothMarkers(&TPoseSide::shin, 1);
    const auto width = [](const Points& points) { return Distance(points.left, points.right); };
    // Mean height relative to the hip joints, negative below them. Only the ratio of two drops is
    // used, where the sign cancels.
    const auto drop = [&](const Points& points) {
      return (points.left.y + points.right.y - hips.left.y - hips.right.y) / 2;
    };
    // The division below needs shins at another height than the hips. Failing that, the knee
    // markers themselves are the best estimate.
    if (std::abs(drop(shins)) < kNoLength) return knees;
    // Hips 0.18 m apart, shins 0.22 m, and knees halfway down give 0.20 m. If the knee markers are
    // 0.26 m apart, each moves 3 cm towards the other. A negative inset moves them outwards.
    const float expected = std::lerp(width(hips), width(shins), drop(knees) / drop(shins));
    const CVector3 inset = Normalized(knees.right - knees.left) * ((width(knees) - expected) / 2);
    return {knees.left + inset, knees.right - inset};
  }
  Points Ankles() const override {
    return OnBothSides([](const TPoseSide& side, const CVector3&) {
      // The plane runs along the leg through one shin marker and two of the foot, and the other
      // shin marker is moved square onto it. The three must not lie on one line.
      const CPlane middle_of_leg =
          PlaneFromThreePoints(PlaceOf(side.shin, 1), PlaceOf(side.foot, 0), PlaceOf(side.foot, 2));
      return FootOfPerpendicular(middle_of_leg, PlaceOf(side.shin, 0));
    });
  }
  void FitFeet() override { YawFeet(BothMarkers(&TPoseSide::foot, 0)); }

  CVector3 BaseOfNeck() const override {
    const Points tops = BothMarkers(&TPoseSide::arm, 1);
    const Points fronts = BothMarkers(&TPoseSide::arm, 0);
    // The plane is upright, so this step moves the back marker only horizontally; the height is
    // then replaced by that of the front markers.
    CVector3 neck = FootOfPerpendicular(VerticalPlaneThrough(tops), PlaceOf(groups_.back, 0));
    neck.y = (fronts.left.y + fronts.right.y) / 2;
    return neck;
  }
  CVector3 Skull() const override { return groups_.head.GetCentroid(); }

  void FitShoulders() override {
    const Points ends = BothMarkers(&TPoseSide::arm, 0);
    // Half the distance goes to each shoulder: 0.40 m between the markers makes 0.20 m. The
    // shoulders aren't turned and keep their reference direction.
    SetLengths(SegmentCode::kLeftShoulder, Distance(ends.left, ends.right) / 2);
  }
  Points Elbows() const override {
    return OnBothSides(
        [](const TPoseSide& side, const CVector3&) { return side.upper_arm.GetCentroid(); });
  }
  Points Wrists() const override {
    return OnBothSides([this](const TPoseSide& side, const CVector3&) {
      return PlaceOf(side.hand, 0) - 0.02f * up_;
    });
  }
};

class TPoseFit36 : public TPoseFit {
 public:
  using TPoseFit::TPoseFit;

 private:
  void PlaceHip() override { SolveHip(1); }

  CVector3 BaseOfNeck() const override {
    const CVector3 hip = Bone(SegmentCode::kHip).GetWorldPosition();
    // The plane through head and hip divides left from right, so the neck needn't be halfway
    // between the shoulders. The hip must already be placed.
    const CPlane midplane = PlaneFromThreePoints(PlaceOf(groups_.head, 0), hip, hip + forward_);
    const Points shoulders = ShoulderJoints();
    return IntersectLinePlane(midplane, shoulders.left, shoulders.right);
  }
  CVector3 Skull() const override { return PlaceOf(groups_.head, 0); }

  void FitShoulders() override {
    const Points ends = ShoulderJoints();
    SetLengths(SegmentCode::kLeftShoulder, Distance(ends.left, ends.right) / 2);
    // The width is measured first, then the base class turns the shoulders towards the elbows
    // without changing it.
    TPoseFit::FitShoulders();
  }

  // One marker is on the joint's axis from back to front, the other says how far along it.
  Points ShoulderJoints() const {
    const CPlane plane = VerticalPlaneThrough(BothMarkers(&TPoseSide::shoulder, 0));
    return OnBothSides([&](const TPoseSide& side, const CVector3&) {
      const CVector3 on_axis = PlaceOf(side.shoulder, 1);
      // The second point only gives the direction of the line, so the length of the forward vector
      // doesn't matter.
      return IntersectLinePlane(plane, on_axis, on_axis + forward_);
    });
  }
};

class TPoseFit38 : public TPoseFit {
 public:
  using TPoseFit::TPoseFit;

 private:
  void FitFeet() override {
    YawFeet(BothMarkers(&TPoseSide::toe, 0));
    // The toe joints are read after the feet have turned. Taking their height instead of the
    // markers' keeps the markers' height above the joint out of the foot's length.
    const Points balls = Balls();
    const Points toes = Joints(SegmentCode::kLeftToes);
    StretchTo(SegmentCode::kLeftFoot, {{balls.left.x, toes.left.y, balls.left.z},
                                       {balls.right.x, toes.right.y, balls.right.z}});
  }
  // Makes HasBones insist on both toe bones, which FitFeet dereferences.
  bool MovesToes() const override { return true; }
};

class TPoseFit45 : public TPoseFit {
 public:
  using TPoseFit::TPoseFit;

 private:
  void FitFeet() override {
    constexpr CVector3 kMarkerHeight{0, 0.015f, 0};  // the same on feet of any size
    const Points balls = Balls();
    // Unlike YawFeet this also tilts the foot. At a scale of 0.5 the target moves 1 cm inwards but
    // still 15 mm down.
    PointAt(SegmentCode::kLeftFoot, {balls.left + 0.02f * left_.inward - kMarkerHeight,
                                     balls.right + 0.02f * right_.inward - kMarkerHeight});
  }
};

// Layouts without a class of their own get the base class. A new layout that differs from it needs
// a line here.
std::unique_ptr<TPoseFit> MakeTPoseFit(CSkeleton2& skeleton, const TPoseGroups& groups) {
  if (groups.layout == 28) return std::make_unique<TPoseFit28>(skeleton, groups);
  if (groups.layout == 36) return std::make_unique<TPoseFit36>(skeleton, groups);
  if (groups.layout == 38) return std::make_unique<TPoseFit38>(skeleton, groups);
  if (groups.layout == 45) return std::make_unique<TPoseFit45>(skeleton, groups);
  return std::make_unique<TPoseFit>(skeleton, groups);
}

}  // namespace

TPoseResult FitSkeletonToTPose(int layout, CSkeleton2* skeleton, const TPoseGroups& groups) {
  if (skeleton == nullptr || groups.side_flag == TPoseGroups::kUnknown || groups.layout != layout) {
    return TPoseResult::kNoTPose;
  }
  std::lock_guard guard(skeleton->GetLock());
  const std::unique_ptr<TPoseFit> fit = MakeTPoseFit(*skeleton, groups);
  // Has to come before the reset, so that a refused skeleton keeps its pose.
  if (!fit->HasBones()) return TPoseResult::kNoTPose;
  // The steps turn and measure from the reference pose; what an earlier fit or tracking left in
  // the joints would otherwise enter the result.
  skeleton->ResetToReference();
  fit->Run();
  skeleton->SetTrackCount(1);
  skeleton->BumpReaders();
  return TPoseResult::kFound;
}

void YawBoneToward(CBone2* bone, const CVector3& target) {
  if (bone == nullptr) return;
  const auto guard = bone->LockOwner();
  // The parent's rotation has to be cancelled below, and the first child's offset tells where the
  // tip is, so both are needed.
  if (bone->IsRoot() || bone->GetFirstChild() == nullptr) return;
  // Along the world's axes, the tip lies where its offset says.
  const CVector3 tip = bone->GetFirstChild()->GetOffset();
  const CVector3 wanted = target - bone->GetWorldPosition();
  // Only the level parts count, since a vertical direction has no heading.
  if (std::hypot(tip.x, tip.z) < kNoLength || std::hypot(wanted.x, wanted.z) < kNoLength) return;
  // Sine and cosine of the turn, both multiplied by the same lengths, which atan2 ignores. A tip
  // along z and a target along x give atan2(1, 0), a quarter turn.
  const float angle =
      std::atan2(wanted.x * tip.z - wanted.z * tip.x, wanted.x * tip.x + wanted.z * tip.z);
  // The parent's inverse rotation cancels whatever tilt the leg has, so only the turn about the
  // vertical is left in the world.
  bone->SetRotation(QuaternionProduct(QuaternionFromAxis(kUpwards, angle),
                                      bone->GetParent()->GetWorldRotation().Conjugate()));
}
