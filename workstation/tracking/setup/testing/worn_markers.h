/*
 * Supplies named marker places and turns them into shuffled frames, so that tests can set up a
 * performer without a recording and still tell which marker is which. An id is the marker's index
 * in two parallel lists plus one, which leads from a marker seen in a frame back to its name. The
 * places come from a skeleton template or from the table below, may be edited by name or index,
 * and are read anew whenever a frame is made. The stances at the end give matrices that carry a
 * whole layout to its place in the world.
 */
#pragma once

#include <algorithm>
#include <memory>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/skeleton.h"

// Named markers, and the frames in which a camera system would see them.
class WornMarkers {
 public:
  // The order of the model's markers fixes the ids, beginning with 1.
  explicit WornMarkers(SkeletonTemplate id) {
    const auto model = LoadSkeletonTemplate(id);
    for (const auto& marker : model->GetMarkers()) Add(marker->GetName(), marker->position);
  }

  // Someone who is built like the skeleton templates, in a T-pose at the origin.
  static WornMarkers OfLayout(int layout) {
    if (layout == 28) return OfLayout28();
    WornMarkers worn(layout == 36   ? SkeletonTemplate::kBody36Markers
                     : layout == 38 ? SkeletonTemplate::kBody38Markers
                     : layout == 45 ? SkeletonTemplate::kBody45Markers
                                    : SkeletonTemplate::kBody34Markers);
    // Forty has no template of its own: it takes the fallback, and three pairs add six markers to
    // that.
    if (layout == 40) {
      worn.AddBoth("BreastLow", {0.07f, 1.26f, 0.13f});
      worn.AddBoth("BreastOut", {0.14f, 1.31f, 0.10f});
      worn.AddBoth("BreastTop", {0.08f, 1.35f, 0.11f});
    }
    return worn;
  }

  // Doesn't look for duplicates: of two equal names, IdOf finds the first.
  void Add(const std::string& name, const CVector3& position) {
    names_.push_back(name);
    positions_.push_back(position);
  }
  // The third name gives 3. An unknown one throws, so operator[] may subtract one without a check.
  int32_t IdOf(const std::string& name) const {
    const auto found = std::ranges::find(names_, name);
    if (found == names_.end()) throw std::out_of_range("no marker " + name);
    return static_cast<int32_t>(found - names_.begin()) + 1;
  }
  // The reference points into the vector, so a later Add may leave it dangling.
  CVector3& operator[](const std::string& name) { return positions_[IdOf(name) - 1]; }
  // Change places only: adding or removing here would put them out of step with the names.
  std::vector<CVector3>& Positions() { return positions_; }

  // In no order that could help.
  std::shared_ptr<C3DMarkerSet> Frame(const CMatrix4& world_from_body = {}) const {
    std::vector<C3DMarkerSet::Marker> markers;
    for (const CVector3& position : positions_) {
      // Ids are given before the shuffle, so they still follow the lists.
      markers.push_back(std::make_shared<C3DMarker>(static_cast<int32_t>(markers.size()) + 1,
                                                    TransformPoint(position, world_from_body)));
    }
    // The fixed seed gives the same order in each run.
    std::ranges::shuffle(markers, std::mt19937(7));
    auto frame = std::make_shared<C3DMarkerSet>();
    frame->SetAll(markers);
    return frame;
  }

  // Id 0 and ids past the last throw out_of_range.
  const std::string& NameOf(const C3DMarker& seen) const { return names_.at(seen.GetId() - 1); }
  // With blanks between them.
  std::string NamesOf(const C3DMarkerSet& group) const {
    std::string names;
    for (const auto& marker : group.GetAll()) names += (names.empty() ? "" : " ") + NameOf(*marker);
    return names;
  }

 private:
  WornMarkers() = default;

  // Mirrors in x: a right place at 0.14 gives a left one at -0.14, which gets the lower id.
  void AddBoth(const std::string& name, const CVector3& right) {
    Add("L" + name, {-right.x, right.y, right.z});
    Add("R" + name, right);
  }

  static WornMarkers OfLayout28() {
    WornMarkers worn;
    worn.Add("HeadBack", {0, 1.72f, -0.062f});
    worn.Add("BackTop", {0, 1.45f, -0.105f});
    worn.AddBoth("Head", {0.085f, 1.705f, 0.04f});
    worn.AddBoth("Back", {0.10f, 1.25f, -0.12f});
    worn.AddBoth("ShoulderFront", {0.187f, 1.44f, 0.06f});
    worn.AddBoth("ShoulderTop", {0.17f, 1.50f, -0.005f});
    worn.AddBoth("ShoulderBack", {0.18f, 1.44f, -0.08f});
    worn.AddBoth("ElbowTop", {0.449f, 1.48f, -0.022f});
    worn.AddBoth("ElbowUnder", {0.449f, 1.40f, -0.022f});
    worn.AddBoth("Wrist", {0.714f, 1.46f, -0.018f});
    worn.AddBoth("WaistFront", {0.14f, 1.04f, 0.07f});
    worn.AddBoth("WaistBack", {0.06f, 1.05f, -0.12f});
    worn.AddBoth("ThighTop", {0.17f, 0.972f, 0});
    worn.AddBoth("Knee", {0.156f, 0.509f, -0.004f});
    worn.AddBoth("ShinFront", {0.096f, 0.42f, 0.05f});
    worn.AddBoth("Ankle", {0.136f, 0.076f, -0.026f});
    worn.AddBoth("Heel", {0.096f, 0.03f, -0.09f});
    worn.AddBoth("BigToe", {0.096f, 0.03f, 0.10f});
    worn.AddBoth("LittleToe", {0.15f, 0.03f, 0.07f});
    return worn;
  }

  std::vector<std::string> names_;
  std::vector<CVector3> positions_;
};

// How large a performer is, and where and how they stand.
struct TPoseStance {
  float scale = 1;
  float heading = 0;  // radians about y
  CVector3 place;

  CMatrix4 Matrix() const {
    // Scale and rotation could trade places, as the scale is the same on all axes, but neither may
    // pass the translation without changing where the performer ends up.
    return CMatrix4::Scaling({scale, scale, scale}) * CMatrix4::RotationY(heading) *
           CMatrix4::Translation(place);
  }
};

inline constexpr int kTPoseLayouts[] = {28, 34, 36, 38, 40, 45};
inline constexpr TPoseStance kTPoseStances[] = {
    {1, 0, {}},
    {0.6f, 1.1f, {1.5f, 0, -0.7f}},
    {0.9f, 3.14159265f, {-0.3f, 0, 2}},
    {1.15f, -2.2f, {-3, 0, -1}},
};
