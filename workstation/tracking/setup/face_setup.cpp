/*
 * Builds the skeleton of a face: a head bone with the head markers, and child segments with the
 * groups of face markers. CreateStandardFace has the frame sorted into an IdentifiedFace, starts
 * from CreateBareFace, places the head by the centroids and axes found, and then lets
 * AddFaceSegment hang on it the groups that the layout's SegmentPlan table lists. CreateBareFace
 * and AddFaceSegment need no identification, so they can also put together a face of another kind.
 */
#include "workstation/tracking/setup/face_setup.h"

#include <array>
#include <span>

#include "workstation/tracking/model/face_segment.h"
#include "workstation/tracking/setup/face_identification.h"

namespace {

constexpr FaceFreedom kFreedomOfHead{-1, 0.6f, 1.3f};
constexpr FaceFreedom kFreedomOfBrows{0.2f, 0.3f, 2};
constexpr FaceFreedom kLargeFreedom{0.5f, 0.3f, 2};

struct SegmentPlan {
  int group;  // from 1
  FaceFreedom freedom = kMediumFreedom;
};

// In the order of the names of FaceMarkerName. The last segment is the chin.
// clang-format off
constexpr SegmentPlan kSegmentsOf23[] = {
    {1}, {2, kFreedomOfBrows}, {3, kFreedomOfBrows}, {4}, {5}, {6}, {7}, {8},
    {9, kLargeFreedom}, {10, kLargeFreedom}, {11, kLargeFreedom}};
// Group 10, the ears, is absent because CreateStandardFace gives it to the head. Group 12 comes
// after 14, so a segment's index here doesn't tell its group's number.
constexpr SegmentPlan kSegmentsOf33[] = {
    {1}, {2}, {3, kFreedomOfBrows}, {4, kFreedomOfBrows}, {5}, {6},
    {7, kSmallFreedom}, {8, kSmallFreedom}, {9, kSmallFreedom}, {11}, {13}, {14},
    {12, kLargeFreedom}, {15, kLargeFreedom}};
constexpr SegmentPlan kSegmentsOf37[] = {
    {1}, {2}, {3}, {4, kFreedomOfBrows}, {5, kFreedomOfBrows}, {6}, {7},
    {8, kSmallFreedom}, {9, kSmallFreedom}, {10, kSmallFreedom}, {11}, {12}, {13}, {15}, {16},
    {14, kLargeFreedom}, {17, kLargeFreedom}};
// clang-format on
constexpr int kEarGroupOf33 = 10;

struct IdentifiedFace {
  const C3DMarkerSet& Group(int number) const { return groups[number - 1]; }
  // Halfway between the two centroids, so a group of three markers weighs no more than one of two.
  CVector3 Between(int first, int second) const {
    return Lerp(Group(first).GetCentroid(), Group(second).GetCentroid(), 0.5f);
  }

  // Large enough for 37 markers; a smaller layout leaves the last sets empty.
  std::array<C3DMarkerSet, 17> groups;
  CMatrix4 axes;
  std::span<const SegmentPlan> segments;
  CVector3 forehead;
};

bool IdentifyStandardFace(FaceKind kind, const C3DMarkerSet& frame, const C3DMarkerSet& head,
                          IdentifiedFace& face) {
  const std::span groups(face.groups);
  // Stays -1 for a kind without a standard layout. The segments and the forehead are set even when
  // the markers are refused, so `face` counts only when this returns true.
  int result = -1;
  if (kind == FaceKind::k23Markers) {
    result = IdentifyFaceMarkers23(frame, head, groups.first<11>(), face.axes);
    face.segments = kSegmentsOf23;
    face.forehead = face.Group(1).GetCentroid();
  } else if (kind == FaceKind::k33Markers) {
    result = IdentifyFaceMarkers33(frame, head, groups.first<15>(), face.axes);
    face.segments = kSegmentsOf33;
    face.forehead = face.Between(1, 2);
  } else if (kind == FaceKind::k37Markers) {
    result = IdentifyFaceMarkers37(frame, head, groups, face.axes);
    face.segments = kSegmentsOf37;
    face.forehead = face.Between(2, 3);
  }
  return result == 0;
}

// About where the skull turns: above and behind the chin.
CVector3 JointOfHead(const IdentifiedFace& face) {
  // The distance grows with the face: with 0.12 m from forehead to chin, the joint lies 0.03 m
  // above and 0.06 m behind the chin, along the face's own axes. This relies on the chin being the
  // last segment of each plan.
  const CVector3 chin = face.Group(face.segments.back().group).GetCentroid();
  return chin +
         TransformNormal(CVector3{0, 0.25f, -0.5f} * Distance(face.forehead, chin), face.axes);
}

// Where the origin of the face's mesh must be for its skin to meet the markers, as in the preview.
CVector3 OriginOfFaceMesh(FaceKind kind, const IdentifiedFace& face) {
  constexpr int kMarkersOnCap = 4;
  // FacePreview has a value here, because the identification has succeeded and does so only for
  // the standard kinds.
  const auto preview = LoadSkeletonTemplate(*FacePreview(kind));
  // The preview lists its four cap markers first. They are skipped because a performer may wear
  // them elsewhere, while the origin of `axes` is the centroid of the face's markers alone.
  const auto skin = std::span(preview->GetMarkers()).subspan(kMarkersOnCap);
  CVector3 sum;
  for (const auto& marker : skin) sum += marker->GetLocalPosition();
  // The centroid of the real face is the origin of `axes`, so the mesh goes where the preview's
  // origin lies as seen from its own centroid. A centroid of (0, 0.3, 0.1) in the preview puts it
  // 0.3 below and 0.1 behind.
  return TransformPoint(-sum / static_cast<float>(skin.size()), face.axes);
}

}  // namespace

void SetFaceFreedom(CBone2& bone, const FaceFreedom& freedom) {
  bone.limits.max_rest_distance = freedom.max_rest_distance;
  bone.limits.lower_factor = freedom.lower_factor;
  bone.limits.upper_factor = freedom.upper_factor;
}

std::optional<SkeletonTemplate> FacePreview(FaceKind kind) {
  if (kind == FaceKind::k23Markers) return SkeletonTemplate::kFace23Markers;
  if (kind == FaceKind::k33Markers) return SkeletonTemplate::kFace33Markers;
  if (kind == FaceKind::k37Markers) return SkeletonTemplate::kFace37Markers;
  return {};
}

std::shared_ptr<CSkeleton2> CreateBareFace(FaceKind kind, const C3DMarkerSet& head_markers) {
  auto face = LoadSkeletonTemplate(SkeletonTemplate::kFace);
  face->face_kind = kind;
  face->mesh_id = 0;
  face->SetTrackCount(1);
  face->GetRootBone()->SetAllPoses(head_markers.GetCentroid(), {});
  face->GetRootBone()->AddBoneMarkers(head_markers);
  return face;
}

CBone2& AddFaceSegment(CSkeleton2& face, const C3DMarkerSet& markers) {
  CBone2& head = *face.GetRootBone();
  CBone2& segment =
      *face.AddBone(std::make_shared<CFaceSegment>(face, head.GetWorldMatrix()), &head);
  segment.AddBoneMarkers(markers);
  segment.CreateFaceSegment(markers, head.GetWorldMatrix());
  SetFaceFreedom(segment, kLargeFreedom);  // with less, a mouth that opens wide loses its markers
  face.SetTrackCount(1);
  return segment;
}

std::shared_ptr<CSkeleton2> CreateStandardFace(FaceKind kind, const C3DMarkerSet& frame,
                                               const C3DMarkerSet& head_markers) {
  IdentifiedFace identified;
  if (!IdentifyStandardFace(kind, frame, head_markers, identified)) return nullptr;

  auto face = CreateBareFace(kind, head_markers);
  CBone2& head = *face->GetRootBone();
  // The head gets its joint and axes before the loop, because AddFaceSegment builds each segment
  // on the head's world matrix.
  head.SetOffset(JointOfHead(identified));
  head.SetBaseRotation(QuaternionFromMatrix(identified.axes));
  head.SetShapePosition(OriginOfFaceMesh(kind, identified));
  if (kind == FaceKind::k33Markers) {
    head.AddBoneMarkers(identified.Group(kEarGroupOf33));
    head.NameEarMarkers();
  }
  SetFaceFreedom(head, kFreedomOfHead);
  for (const SegmentPlan& plan : identified.segments) {
    // Replaces the large freedom that AddFaceSegment has just set, so it has to come after.
    SetFaceFreedom(AddFaceSegment(*face, identified.Group(plan.group)), plan.freedom);
  }
  return face;
}
