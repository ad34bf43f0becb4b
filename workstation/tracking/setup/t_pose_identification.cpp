#include "workstation/tracking/setup/t_pose_identification.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>
#include <memory>

#include "workstation/tracking/model/skeleton.h"

namespace {

using Marker = C3DMarkerSet::Marker;

// How many markers a layout has, and where.
struct TPoseCounts {
  int upper = 18;  // above the hip
  int lower = 16;  // the hip and the legs
  int head = 3;
  int hip = 4;
  int hand = 3;       // of each side
  int upper_arm = 3;  // of each side
};

// Metres, for a performer of 1.8 m. A size is the largest distance within a group.
constexpr float kHeadSize = 0.5f;
constexpr float kHandSize = 0.5f;
constexpr float kHipSize = 0.8f;
constexpr float kUpperArmSize = 0.8f;
constexpr float kBackSize = 0.8f;
constexpr float kShinSize = 1.0f;
constexpr float kFootSize = 0.6f;
constexpr float kHalfArmSpan = 0.9f;
constexpr float kLowestHand = 0.45f;         // below the head
constexpr float kShoulderBladeStep = 0.08f;  // from the height of one to that of the other

constexpr CVector3 kOneMetreUp{0, 1, 0};
constexpr float kAnyDistance = 100000;

CVector3 OnTheFloor(const CVector3& point) { return {point.x, 0, point.z}; }

CPlane PlaneThrough(const CVector3& point, const CVector3& direction) {
  const CVector3 normal = Normalized(direction);
  return {normal.x, normal.y, normal.z, -Dot(normal, point)};
}

// Markers are told apart by what they are, so that a frame needn't have unique ids.
Marker TakeOut(C3DMarkerSet& set, const Marker& marker) {
  std::vector<Marker> markers = set.GetAll();
  std::erase(markers, marker);
  set.SetAll(std::move(markers));
  return marker;
}

void TakeOut(C3DMarkerSet& set, const C3DMarkerSet& group) {
  for (const Marker& marker : group.GetAll()) TakeOut(set, marker);
}

// The set must not be empty.
Marker TakeNearest(C3DMarkerSet& set, const CVector3& point) {
  return TakeOut(set, set.FindNearest(point, kAnyDistance));
}

void MoveHighest(C3DMarkerSet& from, C3DMarkerSet& to, int count) {
  from.SortByAxisDescending(to, Axis::kY, count);
  TakeOut(from, to);
}

// Puts the marker that is nearest to the first point in front, of the others the one nearest to the
// second point behind it, and so on.
void LeadWithNearest(C3DMarkerSet& set, std::initializer_list<CVector3> points) {
  std::vector<Marker> leaders;
  for (const CVector3& point : points) leaders.push_back(TakeNearest(set, point));
  for (int i = 0; i < std::ssize(leaders); ++i) set.InsertAt(i, leaders[i]);
}

// The same, but they go to the end of the set.
void EndWithNearest(C3DMarkerSet& set, std::initializer_list<CVector3> points) {
  std::vector<Marker> last;
  for (const CVector3& point : points) last.push_back(TakeNearest(set, point));
  for (const Marker& marker : last) set.Add(marker);
}

// False when the frame doesn't yield exactly that many.
bool ChooseTPoseCandidates(const C3DMarkerSet& frame, std::span<const int32_t> selected_ids,
                           int count, C3DMarkerSet& candidates) {
  if (frame.GetCount() > count && std::ssize(selected_ids) >= count) {
    for (const int32_t id : selected_ids) {
      const Marker marker = id != 0 ? frame.FindById(id) : nullptr;
      if (marker != nullptr && candidates.FindById(id) == nullptr) candidates.Add(marker);
    }
  } else {
    candidates.AssignRange(frame);
    struct Box {
      float reach;  // from the middle of the room, along x and z
      float top;
    };
    for (const auto [reach, top] : {Box{2.5f, 2.5f}, Box{2, 2.2f}, Box{1.5f, 2}}) {
      if (candidates.GetCount() <= count) break;
      candidates.CropToBox(-reach, reach, -0.2f, top, -reach, reach);
    }
  }
  // The searches rely on finding a nearest marker, which a damaged position would defeat.
  return candidates.GetCount() == count &&
         std::ranges::all_of(candidates.GetAll(), [](const Marker& marker) {
           return marker->position.Length() < kAnyDistance / 4;
         });
}

// One attempt to identify a T-pose. The steps take their markers out of `upper_` and `lower_`.
// Those that are virtual stand here as the layout 34 needs them; the others say below what they do
// differently.
class TPoseSearch {
 public:
  explicit TPoseSearch(const TPoseCounts& counts = {}) : counts_(counts) {}
  virtual ~TPoseSearch() = default;

  int GetMarkerCount() const { return counts_.upper + counts_.lower; }

  // The scale is the performer's height over 1.8 m.
  TPoseResult Run(const C3DMarkerSet& candidates, float scale) {
    scale_ = scale;
    candidates.SortByAxisDescending(upper_, Axis::kY, counts_.upper);
    candidates.SortByAxisAscending(lower_, Axis::kY, counts_.lower);
    if (!FindHead()) return TPoseResult::kNoHead;
    if (!FindHip()) return TPoseResult::kNoHip;
    if (!FindHands()) return TPoseResult::kNoHand;
    if (!FindUpperArms()) return TPoseResult::kNoUpperArm;
    if (const TPoseResult torso = FindTorsoAndAxes(); torso != TPoseResult::kFound) return torso;
    OrderHead(head_centre_ + found_.forward, head_centre_ + kOneMetreUp);
    return FindLegs();
  }

  void WriteTo(TPoseGroups& out) const {
    for (const auto group : {&TPoseGroups::head, &TPoseGroups::back, &TPoseGroups::hip}) {
      (out.*group).AssignRange(found_.*group);
    }
    for (const auto group : {&TPoseSide::arm, &TPoseSide::shoulder, &TPoseSide::upper_arm,
                             &TPoseSide::hand, &TPoseSide::thigh, &TPoseSide::shin,
                             &TPoseSide::foot, &TPoseSide::toe, &TPoseSide::side}) {
      (out.d.*group).AssignRange(found_.d.*group);
      (out.e.*group).AssignRange(found_.e.*group);
    }
    out.side_flag = found_.side_flag;
    out.forward = found_.forward;
    out.lateral = found_.lateral;
  }

 protected:
  using SideGroup = C3DMarkerSet TPoseSide::*;

  // --- What a layout may do in its own way ---

  virtual TPoseResult FindTorsoAndAxes() {
    if (!FindBack()) return TPoseResult::kNoBack;
    if (!FindHipSides()) return TPoseResult::kNoHip;
    FaceAndOrderHip();
    return OrderTorso() ? TPoseResult::kFound : TPoseResult::kNoBack;
  }
  virtual bool FindBack() {
    if (upper_.GetCount() != 3) return false;
    found_.back.AssignRange(upper_);
    LeadWithNearest(found_.back, {head_centre_});
    return IsWithin(found_.back, kBackSize) && IsEvenTriangle(found_.back);
  }
  virtual void FaceAndOrderHip() {
    FaceAwayFromBack();
    found_.hip.InsertAt(2, TakeNearest(found_.hip, hip_middle_ + found_.forward));
  }
  virtual bool OrderTorso() {
    LeadWithNearest(found_.back, {head_centre_, HandOf(found_.Left())});
    return true;
  }

  virtual void OrderHead(const CVector3& in_front, const CVector3& /*above*/) {
    EndWithNearest(found_.head, {in_front});
  }

  virtual void SortLeg(C3DMarkerSet& leg, TPoseSide& side) const {
    MoveHighest(leg, side.thigh, 2);
    MoveHighest(leg, side.shin, 1);
    side.shin.Add(TakeNearest(leg, hip_middle_ - found_.forward));
    side.foot.AssignRange(leg);
    EndWithNearest(side.foot, {HandOf(side)});
  }
  virtual bool AreShinsShort() const { return BothAreWithin(&TPoseSide::shin, kShinSize); }

  // --- Tools for that ---

  std::array<TPoseSide*, 2> Sides() { return {&found_.d, &found_.e}; }
  static CVector3 HandOf(const TPoseSide& side) { return side.hand.GetCentroid(); }

  bool IsWithin(const C3DMarkerSet& group, float size) const {
    return group.GetMaxPairDistance() <= (size * scale_) * (size * scale_);
  }
  bool BothAreWithin(SideGroup group, float size) const {
    return IsWithin(found_.d.*group, size) && IsWithin(found_.e.*group, size);
  }

  // Both sides choose from the same markers. When they want the same one, too many are left over.
  void MoveNearestToHands(SideGroup group, int count) {
    for (TPoseSide* side : Sides()) {
      SortMarkersByDistance(side->*group, upper_, HandOf(*side), count);
    }
    for (TPoseSide* side : Sides()) TakeOut(upper_, side->*group);
  }

  // The two lowest markers, and the one that the groups at the shoulders leave over.
  bool FindBackBetween(SideGroup group, int count) {
    upper_.SortByAxisAscending(found_.back, Axis::kY, 2);
    TakeOut(upper_, found_.back);
    if (upper_.GetCount() != 2 * count + 1) return false;
    MoveNearestToHands(group, count);
    found_.back.AddMarkers(upper_);
    return found_.back.GetCount() == 3 && IsWithin(found_.back, kBackSize);
  }

  // Whether the second and the third marker are about level and equally far from the first.
  bool IsEvenTriangle(const C3DMarkerSet& back) const {
    constexpr float kLargestRatio = 1.2f;
    const CVector3 top = back.GetAt(0)->position;
    const CVector3 one = back.GetAt(1)->position;
    const CVector3 other = back.GetAt(2)->position;
    const float to_one = Distance(top, one);
    const float to_other = Distance(top, other);
    return std::abs(one.y - other.y) <= kShoulderBladeStep * scale_ &&
           to_one <= kLargestRatio * to_other && to_other <= kLargestRatio * to_one;
  }

  // False when one marker is the nearest to both hands: then the hip has no direction.
  bool FindHipSides() {
    C3DMarkerSet& hip = found_.hip;
    if (hip.FindNearest(HandOf(found_.d), kAnyDistance) ==
        hip.FindNearest(HandOf(found_.e), kAnyDistance)) {
      return false;
    }
    LeadWithNearest(hip, {HandOf(found_.d), HandOf(found_.e)});
    hip_middle_ = Lerp(hip.GetAt(0)->position, hip.GetAt(1)->position, 0.5f);
    // Level, because a metre further down, at the feet, every millimetre between them would count.
    hip_towards_d_ = Normalized(OnTheFloor(hip.GetAt(0)->position - hip.GetAt(1)->position));
    return true;
  }

  // The rough facing only decides which side is the right one; the hip gives the directions.
  void FaceTowards(const CVector3& roughly) {
    const CVector3 span = HandOf(found_.d) - HandOf(found_.e);
    const bool d_is_right = roughly.z * span.x - roughly.x * span.z > 0;
    found_.side_flag = d_is_right ? TPoseGroups::kDIsRight : TPoseGroups::kDIsLeft;
    found_.lateral = d_is_right ? hip_towards_d_ : -hip_towards_d_;
    found_.forward = Normalized({-found_.lateral.z, 0, found_.lateral.x});
  }
  void FaceAwayFromBack() {
    FaceTowards(head_centre_ - (2 * found_.back.GetCentroid() - hip_middle_));
  }

  C3DMarkerSet upper_;  // highest first
  C3DMarkerSet lower_;  // lowest first
  TPoseGroups found_;
  CVector3 head_centre_;
  CVector3 hip_middle_;     // between the markers at its sides
  CVector3 hip_towards_d_;  // level, unit length

 private:
  // --- The same for everybody ---

  bool FindHead() {
    MoveHighest(upper_, found_.head, counts_.head);
    head_centre_ = found_.head.GetCentroid();
    return IsWithin(found_.head, kHeadSize);
  }

  bool FindHip() {
    for (int i = 1; i <= counts_.hip; ++i) found_.hip.Add(lower_.GetAt(counts_.lower - i));
    TakeOut(lower_, found_.hip);
    return IsWithin(found_.hip, kHipSize);
  }

  bool FindHands() {
    C3DMarkerSet outermost;
    upper_.SortByLineDistance(outermost, 2 * counts_.hand, found_.hip.GetCentroid(), head_centre_);
    if (outermost.GetCount() != 2 * counts_.hand) return false;
    TakeOut(upper_, outermost);
    const Marker first = outermost.GetAt(0);
    for (const Marker& marker : outermost.GetAll()) {
      const bool beside_first =
          counts_.hand > 1 && Distance(marker->position, first->position) < kHalfArmSpan * scale_;
      (marker == first || beside_first ? found_.d : found_.e).hand.Add(marker);
    }
    return found_.d.hand.GetCount() == counts_.hand && BothAreWithin(&TPoseSide::hand, kHandSize) &&
           head_centre_.y - kLowestHand * scale_ <= HandOf(found_.d).y;
  }

  bool FindUpperArms() {
    MoveNearestToHands(&TPoseSide::upper_arm, counts_.upper_arm);
    return BothAreWithin(&TPoseSide::upper_arm, kUpperArmSize);
  }

  TPoseResult FindLegs() {
    C3DMarkerSet leg_d, leg_e;
    lower_.SplitByPlane(leg_d, leg_e, PlaneThrough(hip_middle_, hip_towards_d_));
    if (leg_d.GetCount() != leg_e.GetCount()) return TPoseResult::kNoLegs;
    SortLeg(leg_d, found_.d);
    SortLeg(leg_e, found_.e);
    if (!AreShinsShort()) return TPoseResult::kNoShin;
    return BothAreWithin(&TPoseSide::foot, kFootSize) ? TPoseResult::kFound : TPoseResult::kNoFoot;
  }

  const TPoseCounts counts_;
  float scale_ = 1;
};

class TPoseSearch28 : public TPoseSearch {
 public:
  TPoseSearch28() : TPoseSearch({.lower = 18, .hand = 1, .upper_arm = 2}) {}

 private:
  bool FindBack() override { return FindBackBetween(&TPoseSide::arm, 3); }

  // Two markers are at the hip's sides, two behind it.
  void FaceAndOrderHip() override {
    C3DMarkerSet rear;
    rear.AssignRange(found_.hip, 2);
    LeadWithNearest(rear, {HandOf(found_.d)});
    TakeOut(found_.hip, rear);
    found_.hip.AddMarkers(rear);
    FaceTowards(hip_middle_ - rear.GetCentroid());
  }

  bool OrderTorso() override {
    TPoseSearch::OrderTorso();
    const CVector3 before_face = head_centre_ + found_.forward;
    for (TPoseSide* side : Sides()) {
      LeadWithNearest(side->arm, {before_face, before_face});
      LeadWithNearest(side->upper_arm, {100 * kOneMetreUp});
    }
    return IsEvenTriangle(found_.back);
  }

  void OrderHead(const CVector3& /*in_front*/, const CVector3& /*above*/) override {
    LeadWithNearest(found_.head, {HandOf(found_.Left()), HandOf(found_.Right())});
  }

  void SortLeg(C3DMarkerSet& leg, TPoseSide& side) const override {
    MoveHighest(leg, side.thigh, 2);
    side.thigh.SwapItems(0, 1);
    MoveHighest(leg, side.shin, 1);
    const CVector3 behind = OnTheFloor(hip_middle_ - found_.forward);
    const Marker heel = TakeNearest(leg, behind);
    side.shin.InsertAt(0, TakeNearest(leg, behind));
    side.foot.AssignRange(leg);
    EndWithNearest(side.foot, {OnTheFloor(HandOf(side))});
    side.foot.Add(heel);
  }
  bool AreShinsShort() const override { return true; }
};

class TPoseSearch36 : public TPoseSearch {
 public:
  TPoseSearch36() : TPoseSearch({.upper = 20, .upper_arm = 2}) {}

 private:
  bool FindBack() override { return FindBackBetween(&TPoseSide::shoulder, 2); }

  void FaceAndOrderHip() override {
    FaceAwayFromBack();
    C3DMarkerSet& hip = found_.hip;
    const CVector3 in_front = hip_middle_ + found_.forward;
    if (found_.side_flag == TPoseGroups::kDIsRight) hip.SwapItems(0, 1);
    if (Distance(hip.GetAt(3)->position, in_front) <= Distance(hip.GetAt(2)->position, in_front)) {
      hip.SwapItems(2, 3);
    }
  }

  bool OrderTorso() override {
    for (TPoseSide* side : Sides()) {
      LeadWithNearest(side->shoulder, {side->shoulder.GetCentroid() + kOneMetreUp});
    }
    return TPoseSearch::OrderTorso();
  }

  void OrderHead(const CVector3& in_front, const CVector3& above) override {
    LeadWithNearest(found_.head, {above, in_front});
  }
};

class TPoseSearch38 : public TPoseSearch {
 public:
  TPoseSearch38() : TPoseSearch({.lower = 20}) {}

 private:
  void SortLeg(C3DMarkerSet& leg, TPoseSide& side) const override {
    MoveHighest(leg, side.thigh, 2);
    side.toe.Add(TakeNearest(leg, OnTheFloor(hip_middle_ + found_.forward)));
    MoveHighest(leg, side.shin, 2);
    const Marker heel = TakeNearest(leg, hip_middle_ - found_.forward);
    side.foot.AssignRange(leg);
    EndWithNearest(side.foot, {HandOf(side)});
    side.foot.Add(heel);
  }
};

class TPoseSearch40 : public TPoseSearch {
 public:
  TPoseSearch40() : TPoseSearch({.upper = 24}) {}

 private:
  // Each half of the torso has three markers in front and, far from them, one on the shoulder
  // blade.
  bool FindBack() override {
    MoveHighest(upper_, found_.back, 1);
    const auto elbow = [](const TPoseSide& side) { return side.upper_arm.GetAt(0)->position; };
    upper_.SplitByPlane(
        found_.d.side, found_.e.side,
        PlaneThrough(found_.back.GetAt(0)->position, elbow(found_.d) - elbow(found_.e)));
    for (TPoseSide* side : Sides()) {
      if (side->side.GetCount() != 4) return false;
      found_.back.Add(TakeOut(side->side, side->side.FindFarthestFromCentroid()));
      side->side.QuickSortByDistance(elbow(*side));
    }
    return IsWithin(found_.back, kBackSize) && IsEvenTriangle(found_.back);
  }
  bool OrderTorso() override { return true; }
};

class TPoseSearch45 : public TPoseSearch {
 public:
  TPoseSearch45() : TPoseSearch({.upper = 22, .lower = 23, .head = 4, .hip = 5}) {}

 private:
  // Markers in front of and behind the chest don't tell the facing, but the hip does.
  TPoseResult FindTorsoAndAxes() override {
    if (!FindHipSides() || !FaceTowardsLoneHipMarker()) return TPoseResult::kNoHip;
    return FindChest() ? TPoseResult::kFound : TPoseResult::kNoBack;
  }

  // One marker is in front of the line between the hip's sides, two are behind it.
  bool FaceTowardsLoneHipMarker() {
    C3DMarkerSet& hip = found_.hip;
    C3DMarkerSet others, one_half, other_half;
    others.AssignRange(hip, 2);
    others.SplitByPlane(one_half, other_half,
                        PlaneThrough(hip_middle_, Cross(hip_towards_d_, kOneMetreUp)));
    if (one_half.GetCount() == 0 || other_half.GetCount() == 0) return false;
    const Marker lone = (one_half.GetCount() == 1 ? one_half : other_half).GetAt(0);
    hip.InsertAt(2, TakeOut(hip, lone));
    FaceTowards(lone->position - hip_middle_);
    return true;
  }

  bool FindChest() {
    if (upper_.GetCount() != 6) return false;
    C3DMarkerSet rear;
    SortMarkersByDistance(rear, upper_, upper_.GetCentroid() - found_.forward, 3);
    LeadWithNearest(rear, {head_centre_});
    found_.back.Add(TakeOut(upper_, rear.GetAt(0)));
    found_.back.AddMarkers(upper_);
    return IsWithin(found_.back, kBackSize) && IsEvenTriangle(rear);
  }

  void OrderHead(const CVector3& in_front, const CVector3& above) override {
    EndWithNearest(found_.head, {in_front, above});
  }

  void SortLeg(C3DMarkerSet& leg, TPoseSide& side) const override {
    MoveHighest(leg, side.thigh, 3);
    MoveHighest(leg, side.shin, 2);
    SortMarkersByDistance(side.foot, leg, leg.GetCentroid() + found_.forward, 2);
    TakeOut(leg, side.foot);
    side.shin.Add(TakeNearest(leg, HandOf(side)));
    side.foot.AddMarkers(leg);
  }
};

// Null when there is no such layout.
std::unique_ptr<TPoseSearch> MakeTPoseSearch(int layout) {
  if (layout == 28) return std::make_unique<TPoseSearch28>();
  if (layout == 34) return std::make_unique<TPoseSearch>();
  if (layout == 36) return std::make_unique<TPoseSearch36>();
  if (layout == 38) return std::make_unique<TPoseSearch38>();
  if (layout == 40) return std::make_unique<TPoseSearch40>();
  if (layout == 45) return std::make_unique<TPoseSearch45>();
  return nullptr;
}

}  // namespace

std::string_view TPoseResultText(TPoseResult result) {
  constexpr std::string_view kTexts[] = {"T-Pose Found",
                                         "Can Not Find T-Pose",
                                         "Wrong Marker Count",
                                         "Can Not Find Hip Markers",
                                         "Can Not Find Back Markers",
                                         "Can Not Find Head Markers",
                                         "Can Not Find Upper Arm Markers",
                                         "Can Not Find Hand Markers",
                                         "Can Not Find Thigh Markers",
                                         "Can Not Find Shin Markers",
                                         "Can Not Find Foot Markers",
                                         "Wrong Height",
                                         "Can Not Find Leg Markers"};
  const int index = -static_cast<int>(result);
  return index >= 0 && index < std::ssize(kTexts) ? kTexts[index] : std::string_view();
}

TPoseResult IdentifyTPoseMarkers(int layout, const CSkeleton2* skeleton, const C3DMarkerSet* frame,
                                 TPoseGroups* out, std::span<const int32_t> selected_ids) {
  const std::unique_ptr<TPoseSearch> search = MakeTPoseSearch(layout);
  if (search == nullptr || skeleton == nullptr) return TPoseResult::kNoTPose;
  C3DMarkerSet candidates;
  if (frame == nullptr ||
      !ChooseTPoseCandidates(*frame, selected_ids, search->GetMarkerCount(), candidates)) {
    return TPoseResult::kWrongMarkerCount;
  }
  const TPoseResult result = search->Run(candidates, skeleton->GetScale());
  if (result == TPoseResult::kFound && out != nullptr) {
    search->WriteTo(*out);
    out->layout = layout;
  }
  return result;
}
