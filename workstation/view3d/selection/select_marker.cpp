/*
 * Selects a measured 3D marker by keeping a copy of it, so the entry doesn't depend on the marker
 * it was made from and never counts as gone. FollowMarker swaps in a new copy for a later frame,
 * while the entry and its id stay the same. Position and table rows are read from the latest copy.
 */
#include "workstation/base/text.h"
#include "workstation/data/scene/marker_3d.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/view3d/selection/select_object.h"

namespace {

// Half the mean gap between two of its rays, in metres. Parallel rays count as meeting.
float ResidualOfRays(const C3DMarker& marker) {
  const auto rays = marker.rays.GetAll();
  float gaps = 0;
  int pairs = 0;
  for (size_t i = 0; i < rays.size(); ++i) {
    for (size_t j = i + 1; j < rays.size(); ++j, ++pairs) {
      gaps += Distance(rays[i]->ClosestPointToRay(*rays[j]), rays[j]->ClosestPointToRay(*rays[i]));
    }
  }
  // Three gaps of 2, 4 and 6 mm add up to 12, and 12 / (2 * 3) gives 2 mm. Without a pair the
  // residual is 0.
  return pairs > 0 ? gaps / (2 * pairs) : 0;
}

// What was measured never changes.
class SelectedMarker final : public CSelectObject {
 public:
  explicit SelectedMarker(const C3DMarker& marker) : CSelectObject(marker) {
    // Fills the copy at once, as the other methods use it without a null test.
    SelectedMarker::FollowMarker(marker);
  }

  std::shared_ptr<CData> GetObject() const override { return copy_; }
  // It is asked for every marker that is drawn.
  bool IsPresent() const override { return true; }
  std::optional<CVector3> GetMarkerPosition() const override { return copy_->position; }

  std::vector<InfoRow> GetInfo(InfoOptions) const override {
    const int32_t id = GetId();
    std::vector<InfoRow> rows = {{"Type", "3D Marker"},
                                 {"ID", std::to_string(id < 0 ? id : id & 0xFFFF)},
                                 PositionRow(copy_->position)};
    if (ResidualOption != 0) {
      rows.push_back({"Residual(mm)", Format("%0.3f", ResidualOfRays(*copy_) * 1000)});
    }
    return rows;
  }

  void FollowMarker(const C3DMarker& marker) override {
    // The rays are needed only for the residual. While that is off, a lighter copy with id,
    // position and camera mask will do.
    copy_ = ResidualOption != 0
                ? marker.Clone()
                : std::make_shared<C3DMarker>(GetId(), marker.position, marker.camera_mask);
  }

 private:
  std::shared_ptr<C3DMarker> copy_;
};

}  // namespace

std::unique_ptr<CSelectObject> CSelectObject::OfMarker(const C3DMarker& marker) {
  return std::make_unique<SelectedMarker>(marker);
}
