#include "workstation/tracking/setup/face_identification.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>
#include <tuple>
#include <utility>
#include <vector>

#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/rigid_fit.h"

namespace {

// How the markers of the templates, in their order, fall into groups.
constexpr int kGroupSizesOf23[] = {2, 2, 2, 2, 2, 3, 2, 2, 2, 2, 2};
constexpr int kGroupSizesOf33[] = {2, 2, 3, 3, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 3};
constexpr int kGroupSizesOf37[] = {2, 2, 2, 3, 3, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 3};

// The markers of a face around their centroid, brought to a mean squared distance of 1 from it.
// Since both faces have the same markers, this leaves only the rotation to be found.
using FaceShape = std::vector<CVector3>;

float SizeOfFace(const C3DMarkerSet& face) {
  const CVector3 centroid = face.GetCentroid();
  float squares = 0;
  for (const auto& marker : face.GetAll()) squares += (marker->position - centroid).SquaredLength();
  return std::sqrt(squares / static_cast<float>(face.GetCount()));
}

// Markers as they lie about a face.
FaceShape ShapeAbout(const C3DMarkerSet& face, const C3DMarkerSet& markers) {
  const CVector3 centroid = face.GetCentroid();
  const float size = SizeOfFace(face);
  if (!std::isnormal(size)) return {};
  FaceShape shape;
  for (const auto& marker : markers.GetAll()) {
    shape.push_back((marker->position - centroid) / size);
  }
  return shape;
}

FaceShape ShapeOfFace(const C3DMarkerSet& face) { return ShapeAbout(face, face); }

// The template's last markers; those before them are on its cap.
FaceShape ShapeOfTemplate(SkeletonTemplate id, int count) {
  const auto face = LoadSkeletonTemplate(id);
  C3DMarkerSet markers;
  for (const auto& marker : std::span(face->GetMarkers()).last(count)) markers.Add(marker);
  return ShapeOfFace(markers);
}

// From each point to its nearest neighbour.
float MeanSpacing(const FaceShape& shape) {
  float sum = 0;
  for (const CVector3& point : shape) {
    float nearest = std::numeric_limits<float>::max();
    for (const CVector3& other : shape) {
      if (&other != &point) nearest = std::min(nearest, Distance(point, other));
    }
    sum += nearest;
  }
  return sum / static_cast<float>(shape.size());
}

struct FaceMatch {
  CQuaternion rotation;      // from the template to the world
  std::vector<int> partner;  // the seen marker of each of the template's
  float mean_error = std::numeric_limits<float>::max();
};

// Pairs the nearest two first, and each marker once.
std::vector<int> PairGreedily(const FaceShape& model, const CQuaternion& rotation,
                              const FaceShape& seen) {
  const int count = static_cast<int>(model.size());
  std::vector<std::tuple<float, int, int>> pairs;
  for (int i = 0; i < count; ++i) {
    const CVector3 turned = Rotated(model[i], rotation);
    for (int j = 0; j < count; ++j) pairs.emplace_back((seen[j] - turned).SquaredLength(), i, j);
  }
  std::ranges::sort(pairs);
  std::vector<int> partner(count, -1);
  std::vector<bool> taken(count);
  for (const auto& [squared_distance, i, j] : pairs) {
    if (partner[i] >= 0 || taken[j]) continue;
    partner[i] = j;
    taken[j] = true;
  }
  return partner;
}

const CVector3& NearestOf(const FaceShape& shape, const CVector3& point) {
  return *std::ranges::min_element(
      shape, {}, [&](const CVector3& other) { return (other - point).SquaredLength(); });
}

// Turns the template until each marker of either face is as near to one of the other as it gets.
CQuaternion SettleOnFace(const FaceShape& model, CQuaternion rotation, const FaceShape& seen) {
  constexpr int kMostRounds = 20;
  constexpr float kStandstill = 1e-3f;  // radians
  for (int round = 0; round < kMostRounds; ++round) {
    PointPairs pairs;
    for (const CVector3& point : model) {
      pairs.push_back({point, NearestOf(seen, Rotated(point, rotation))});
    }
    for (const CVector3& point : seen) {
      pairs.push_back({NearestOf(model, Rotated(point, rotation.Conjugate())), point});
    }
    const CQuaternion before = std::exchange(rotation, FitRigid(pairs).rotation);
    if (TurnBetween(before, rotation).Length() < kStandstill) break;
  }
  return rotation;
}

FaceMatch MatchFaceFrom(const FaceShape& model, const CQuaternion& start, const FaceShape& seen) {
  FaceMatch match;
  match.partner = PairGreedily(model, SettleOnFace(model, start, seen), seen);
  PointPairs pairs;
  for (std::size_t i = 0; i < model.size(); ++i)
    pairs.push_back({model[i], seen[match.partner[i]]});
  match.rotation = FitRigid(pairs).rotation;
  float sum = 0;
  for (const PointPair& pair : pairs)
    sum += Distance(Rotated(pair.local, match.rotation), pair.world);
  match.mean_error = sum / static_cast<float>(pairs.size());
  return match;
}

// The best match from an upright start at this heading and from those that are tilted against it.
FaceMatch MatchFaceAround(const FaceShape& model, float heading, const FaceShape& seen) {
  constexpr float kTilt = 15 * std::numbers::pi_v<float> / 180;
  constexpr CVector3 kTiltAxes[] = {{},         {1, 0, 0}, {-1, 0, 0}, {0, 1, 0},
                                    {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
  FaceMatch best;
  for (const CVector3& axis : kTiltAxes) {
    const CQuaternion start =
        QuaternionProduct(QuaternionFromAxis(axis, kTilt), QuaternionFromAxis({0, 1, 0}, heading));
    FaceMatch match = MatchFaceFrom(model, start, seen);
    if (match.mean_error < best.mean_error) best = std::move(match);
  }
  return best;
}

// Whether one of the head markers is rather a face marker that was taken for one: then another had
// to take its place, and lies far from it.
bool HaveFaceMarker(const FaceShape& head, const FaceShape& model, const FaceMatch& match,
                    const FaceShape& seen, float largest_error) {
  for (std::size_t i = 0; i < model.size(); ++i) {
    const CVector3 place = Rotated(model[i], match.rotation);
    const float error = Distance(seen[match.partner[i]], place);
    if (error > largest_error && Distance(NearestOf(head, place), place) < error / 2) return true;
  }
  return false;
}

int IdentifyFaceMarkers(SkeletonTemplate id, std::span<const int> group_sizes,
                        const C3DMarkerSet& frame, const C3DMarkerSet& head_markers,
                        std::span<C3DMarkerSet> groups, CMatrix4& head_axes) {
  const int count = std::accumulate(group_sizes.begin(), group_sizes.end(), 0);
  C3DMarkerSet face;
  face.AssignRange(frame);
  face.RemoveIdsOf(head_markers);
  if (frame.GetCount() != count + head_markers.GetCount() || face.GetCount() != count) return -1;
  const FaceShape seen = ShapeOfFace(face);
  if (seen.empty()) return -1;
  const FaceShape model = ShapeOfTemplate(id, count);

  // A face mostly looks away from the head markers. When they are all on one side or on the
  // forehead it doesn't, so other headings are tried until one fits.
  constexpr float kHeadingStep = std::numbers::pi_v<float> / 3;
  const CVector3 away = face.GetCentroid() - head_markers.GetCentroid();
  const float largest_error = MeanSpacing(model) / 3;
  const FaceShape head = ShapeAbout(face, head_markers);
  for (const float steps : {0.0f, 1.0f, -1.0f, 2.0f, -2.0f, 3.0f}) {
    const FaceMatch match =
        MatchFaceAround(model, std::atan2(away.x, away.z) + steps * kHeadingStep, seen);
    if (match.mean_error > largest_error) continue;
    if (HaveFaceMarker(head, model, match, seen, largest_error)) return -1;

    auto partner = match.partner.begin();
    for (std::size_t i = 0; i < groups.size(); ++i) {
      groups[i].RemoveAll();
      while (groups[i].GetCount() < group_sizes[i]) groups[i].Add(face.GetAt(*partner++));
    }
    head_axes = RotationMatrixFromQuaternion(match.rotation);
    head_axes.SetTranslation(face.GetCentroid());
    return 0;
  }
  return -1;
}

}  // namespace

int IdentifyFaceMarkers23(const C3DMarkerSet& frame, const C3DMarkerSet& head_markers,
                          std::span<C3DMarkerSet, 11> groups, CMatrix4& head_axes) {
  return IdentifyFaceMarkers(SkeletonTemplate::kFace23Markers, kGroupSizesOf23, frame, head_markers,
                             groups, head_axes);
}

int IdentifyFaceMarkers33(const C3DMarkerSet& frame, const C3DMarkerSet& head_markers,
                          std::span<C3DMarkerSet, 15> groups, CMatrix4& head_axes) {
  return IdentifyFaceMarkers(SkeletonTemplate::kFace33Markers, kGroupSizesOf33, frame, head_markers,
                             groups, head_axes);
}

int IdentifyFaceMarkers37(const C3DMarkerSet& frame, const C3DMarkerSet& head_markers,
                          std::span<C3DMarkerSet, 17> groups, CMatrix4& head_axes) {
  return IdentifyFaceMarkers(SkeletonTemplate::kFace37Markers, kGroupSizesOf37, frame, head_markers,
                             groups, head_axes);
}
