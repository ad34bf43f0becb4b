/*
 * Lets a 3D line be selected, moved and turned like other things. The entry only watches the line
 * through a weak pointer, so it counts as gone once the line's last owner lets go. It has no rows
 * for the information table, and scaling leaves the line as it is.
 */
#include "workstation/data/scene/line_3d.h"
#include "workstation/view3d/selection/select_object.h"

namespace {

class SelectedLine final : public CSelectObject {
 public:
  explicit SelectedLine(const std::shared_ptr<C3DLine>& line) : CSelectObject(*line), line_(line) {}

  std::shared_ptr<CData> GetObject() const override { return line_.lock(); }
  std::vector<InfoRow> GetInfo(InfoOptions) const override { return {}; }
  // The line must still exist here and in the two changes below. The factors can't be swapped: a
  // turned line away from the origin would generally get another translation.
  CMatrix4 GetFrame() const override {
    const std::shared_ptr<C3DLine> line = line_.lock();
    return RotationMatrixFromQuaternion(line->rotation) * CMatrix4::Translation(line->position);
  }

 private:
  bool MoveItem(const CVector3& position) override {
    const std::shared_ptr<C3DLine> line = line_.lock();
    line->position = position;
    line->UpdateMatrix();
    return true;
  }
  bool TurnItem(const Turning& turning) override {
    const std::shared_ptr<C3DLine> line = line_.lock();
    // Only the orientation reached so far counts; where the drag began doesn't matter for a line.
    line->rotation = turning.to;
    line->UpdateMatrix();
    return true;
  }

  const std::weak_ptr<C3DLine> line_;
};

}  // namespace

std::unique_ptr<CSelectObject> CSelectObject::OfLine(const std::shared_ptr<C3DLine>& line) {
  return std::make_unique<SelectedLine>(line);
}
