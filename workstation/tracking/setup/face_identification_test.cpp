/*
 * Checks the sorting of face markers, and the face template built from it, on simulated faces of
 * the three standard layouts. A WornMarkers holds a template's markers, whose positions the tests
 * displace, scale or turn before it makes a frame of them. In that frame, ids 1 to 4 are the cap's
 * and the face's follow from 5 in the order of the groups, so ids alone tell whether a marker was
 * sorted rightly. FaceIdentification picks out the cap by these ids and runs the function that
 * suits the layout.
 */
#include "workstation/tracking/setup/face_identification.h"

#include <gtest/gtest.h>

#include <array>
#include <numbers>

#include "workstation/tracking/setup/face_setup.h"
#include "workstation/tracking/setup/testing/worn_markers.h"

namespace {

struct FaceLayoutCase {
  FaceKind kind;
  SkeletonTemplate id;
  int markers;
  int groups;
};

// The counts must agree with the extents of the spans in the header, since FaceIdentification
// chooses the function by `markers` and the tests walk the first `groups` sets.
constexpr FaceLayoutCase kFaceLayoutCases[] = {
    {FaceKind::k23Markers, SkeletonTemplate::kFace23Markers, 23, 11},
    {FaceKind::k33Markers, SkeletonTemplate::kFace33Markers, 33, 15},
    {FaceKind::k37Markers, SkeletonTemplate::kFace37Markers, 37, 17},
};
constexpr int kMarkersOnCap = 4;

void SelectCap(const C3DMarkerSet& frame, C3DMarkerSet& cap) {
  for (int id = 1; id <= kMarkersOnCap; ++id) cap.Add(frame.FindById(id));
}

struct FaceIdentification {
  FaceIdentification(const FaceLayoutCase& layout, const C3DMarkerSet& frame) {
    C3DMarkerSet cap;
    SelectCap(frame, cap);
    // Made from a std::array, the span has a static extent of 17, so it fits the largest layout as
    // it is, and first<11>() or first<15>() fits the smaller ones.
    const std::span all(groups);
    result = layout.markers == 23   ? IdentifyFaceMarkers23(frame, cap, all.first<11>(), axes)
             : layout.markers == 33 ? IdentifyFaceMarkers33(frame, cap, all.first<15>(), axes)
                                    : IdentifyFaceMarkers37(frame, cap, all, axes);
  }

  std::array<C3DMarkerSet, 17> groups;
  CMatrix4 axes;
  int result;
};

// Three independent normal values favour no direction, whereas uniform ones would crowd towards
// the corners of a cube.
CVector3 AnyDirection(std::mt19937& random) {
  std::normal_distribution<float> normal;
  return Normalized({normal(random), normal(random), normal(random)});
}

TEST(IdentifyFaceMarkers, SortsTurnedScaledAndDisplacedFacesWhereverTheHeadMarkersAre) {
  constexpr float kDegree = std::numbers::pi_v<float> / 180;
  std::mt19937 random(5);
  std::uniform_real_distribution<float> fraction;
  for (const FaceLayoutCase& layout : kFaceLayoutCases) {
    for (int trial = 0; trial < 25; ++trial) {
      SCOPED_TRACE(testing::Message() << layout.markers << " markers, trial " << trial);
      WornMarkers worn(layout.id);
      for (CVector3& position : worn.Positions()) position += 0.003f * AnyDirection(random);
      // All on one spot, on any side of the head.
      const CVector3 spot = CVector3{0, 0.4f, 0.03f} + 0.12f * AnyDirection(random);
      // Trial 0 keeps the cap where the template has it; the later ones put each of its markers 2
      // cm from the spot.
      for (int i = 0; trial > 0 && i < kMarkersOnCap; ++i) {
        worn.Positions()[i] = spot + 0.02f * AnyDirection(random);
      }
      // The tilt comes first and the turn about the vertical second, so the face may look anywhere
      // while its up axis stays within 20 degrees of the vertical. The functions need an upright
      // face.
      const CMatrix4 turn = CMatrix4::RotationAxis(AnyDirection(random), 20 * kDegree) *
                            CMatrix4::RotationY(360 * kDegree * fraction(random));
      const float scale = 0.9f + 0.2f * fraction(random);
      const auto frame = worn.Frame(CMatrix4::Scaling({scale, scale, scale}) * turn *
                                    CMatrix4::Translation({1, 1.2f, -2}));

      const FaceIdentification found(layout, *frame);
      ASSERT_EQ(found.result, 0);
      // With 23 markers, the expected ids run from 5 to 27 across the 11 groups. Counting on from
      // group to group checks the order within a group as well as its members, and the total after
      // the loop shows that none is left over.
      int32_t next_id = kMarkersOnCap + 1;
      for (int i = 0; i < layout.groups; ++i) {
        EXPECT_GE(found.groups[i].GetCount(), 2);
        for (const auto& marker : found.groups[i].GetAll()) EXPECT_EQ(marker->GetId(), next_id++);
      }
      EXPECT_EQ(next_id - 1, kMarkersOnCap + layout.markers);
      // The ends of two unit vectors that differ by a small angle lie about that angle in radians
      // apart, here less than 0.052. `turn` holds no scale, so the axes found must be close to
      // unit length too.
      for (const CVector3& axis : {CVector3{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}) {
        EXPECT_LT(Distance(TransformNormal(axis, found.axes), TransformNormal(axis, turn)),
                  3 * kDegree);
      }
    }
  }
}

TEST(IdentifyFaceMarkers, RefusesAnotherNumberOfMarkersAndWhatIsNoFace) {
  std::mt19937 random(6);
  for (const FaceLayoutCase& layout : kFaceLayoutCases) {
    SCOPED_TRACE(layout.markers);
    WornMarkers worn(layout.id);
    const auto frame = worn.Frame();
    // One face marker fewer, with the whole cap still there, makes the number wrong.
    frame->RemoveById(worn.IdOf("LNostril"));
    EXPECT_EQ(FaceIdentification(layout, *frame).result, -1);

    // The number is right in both rounds. The first moves each marker by 3 cm, which destroys the
    // layout; the second puts them all on the origin, where a face has neither size nor direction.
    for (const float spread : {0.03f, 0.0f}) {
      for (CVector3& position : worn.Positions()) {
        position = spread > 0 ? position + spread * AnyDirection(random) : CVector3{};
      }
      const FaceIdentification found(layout, *worn.Frame());
      EXPECT_EQ(found.result, -1);
      EXPECT_EQ(found.groups[0].GetCount(), 0);
    }
  }
}

TEST(IdentifyFaceMarkers, RefusesAFaceMarkerThatWasSelectedInPlaceOfOneOnTheCap) {
  for (const FaceLayoutCase& layout : kFaceLayoutCases) {
    WornMarkers worn(layout.id);
    for (int on_face = kMarkersOnCap + 1; on_face <= kMarkersOnCap + layout.markers; ++on_face) {
      // Goes round the cap: face marker 5 stands in for 2, 6 for 3, 7 for 4 and 8 for 1.
      const int on_cap = on_face % kMarkersOnCap + 1;
      SCOPED_TRACE(testing::Message() << layout.markers << ": " << on_face << " for " << on_cap);
      const auto frame = worn.Frame();
      // The cap's marker moves to an unused id first, or two markers would share one id for a
      // moment. The frame keeps its number of markers, so only their places can give the mistake
      // away.
      frame->FindById(on_cap)->SetId(on_face + 100);
      frame->FindById(on_face)->SetId(on_cap);
      EXPECT_EQ(FaceIdentification(layout, *frame).result, -1);
    }
  }
}

TEST(CreateStandardFace, NamesEveryMarkerAfterItsPlaceAndHangsTheSegmentsOnTheHead) {
  const CMatrix4 turn = CMatrix4::RotationX(0.2f) * CMatrix4::RotationY(2);
  for (const FaceLayoutCase& layout : kFaceLayoutCases) {
    SCOPED_TRACE(layout.markers);
    WornMarkers worn(layout.id);
    const auto frame = worn.Frame(turn);
    C3DMarkerSet cap;
    SelectCap(*frame, cap);
    EXPECT_EQ(CreateStandardFace(FaceKind::kCustom, *frame, cap), nullptr);
    const auto face = CreateStandardFace(layout.kind, *frame, cap);
    ASSERT_NE(face, nullptr);
    face->Refresh();

    EXPECT_EQ(face->GetMarkerCount(), kMarkersOnCap + layout.markers);
    // A marker is named after its place, so the template's marker of the same name must lie on the
    // same spot once it is turned.
    for (const auto& marker : face->GetMarkers()) {
      EXPECT_LT(Distance(marker->position, TransformPoint(worn[marker->GetName()], turn)), 1e-5)
          << marker->GetName();
    }
    const CBone2& head = *face->GetRootBone();
    // The layout of 33 adds the two ear markers to the four of the head, which makes six, and so
    // gets 14 segments from its 15 groups.
    const int ear_groups = layout.markers == 33 ? 1 : 0;
    EXPECT_EQ(head.GetMarkerCount(), kMarkersOnCap + 2 * ear_groups);
    EXPECT_LT(Distance(head.GetWorldPosition(), TransformPoint({0, 0.31f, 0.01f}, turn)), 0.03);
    ASSERT_EQ(std::ssize(head.GetChildren()), layout.groups - ear_groups);
    for (const CBone2* segment : head.GetChildren()) {
      C3DMarkerSet markers;
      for (const auto& marker : segment->GetMarkers()) markers.Add(marker);
      EXPECT_LT(Distance(segment->GetFirstChild()->GetWorldPosition(), markers.GetCentroid()),
                1e-5);
      // These two names stand for the large freedom and for that of the brows, and show that a
      // group got the values planned for it.
      const std::string name = segment->GetMarkers()[0]->GetName();
      if (name == "LLowerLip" || name == "LBrowInner") {
        EXPECT_EQ(segment->limits.max_rest_distance, name == "LLowerLip" ? 0.5f : 0.2f);
        EXPECT_EQ(segment->limits.upper_factor, 2);
      }
    }
  }
}

}  // namespace
