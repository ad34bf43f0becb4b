/*
 * Wraps a camera or a custom view as the selected object of the 3D scene. Neither wrapper adds an
 * owning pointer: the camera is looked up in the document by its id at each call, and the view is
 * reached through a weak pointer. The two factories at the end create them. Changes to a view go
 * through the tool pane, since its copies in the other windows have to follow.
 */
#include "workstation/base/text.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/model/geometry.h"
#include "workstation/ui/prompt.h"
#include "workstation/view3d/selection/select_object.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/views/custom_view.h"

namespace {

CSelectObject::InfoRow FieldOfViewRow(float radians) {
  // An angle of 0.7854 radians is shown as 45.000.
  return {"FOV(deg)", Format("%0.3f", radians * kDegreesInRadian)};
}

class SelectedCamera final : public CSelectObject {
 public:
  explicit SelectedCamera(const CCameraBase& camera) : CSelectObject(camera) {}

  std::shared_ptr<CData> GetObject() const override { return GetCamera(); }

  std::vector<InfoRow> GetInfo(InfoOptions) const override {
    const std::shared_ptr<CCameraBase> camera = GetCamera();
    if (camera == nullptr) return {};  // cameras go at any time
    const CCameraBase& shown = camera->Shown();
    return {{"Type", "Lumora Camera"},
            {"ID", std::to_string(GetId())},
            {"Resolution", Format("%d, %d", shown.image_width, shown.image_height)},
            PositionRow(shown.position),
            FieldOfViewRow(shown.field_of_view),
            {"FPS", std::to_string(camera->GetFrameRate())}};
  }

 private:
  std::shared_ptr<CCameraBase> GetCamera() const { return DocFindCamera(GetId(), true); }
};

// Its copies in all windows change with it.
class SelectedView final : public CSelectObject {
 public:
  explicit SelectedView(const CCustomView& view) : CSelectObject(view), view_(view.Watch()) {}

  std::shared_ptr<CData> GetObject() const override { return GetView(); }

  std::vector<InfoRow> GetInfo(InfoOptions) const override {
    const std::shared_ptr<CCustomView> view = GetView();
    return {{"Type", "View"},
            {"Name", view->GetName()},
            PositionRow(view->GetEye()),
            FieldOfViewRow(view->GetStance().field_of_view)};
  }

  CMatrix4 GetFrame() const override { return GetView()->GetWorldMatrix(); }

  // A refusal returns false with nothing changed. After consent the pane is given the id, which
  // the copies share, and then the edit is noted.
  bool Delete(DeleteAnswers&) override {
    if (!GetPrompt().Confirm("Delete currently selected view?")) return false;
    GetToolPane().DeleteCustomView(GetId());
    NoteLastingEdit("Deleting a view");
    return true;
  }

 private:
  // The cast needs no check, because the constructor accepts nothing but a CCustomView. The result
  // is null once the view is gone.
  std::shared_ptr<CCustomView> GetView() const {
    return std::static_pointer_cast<CCustomView>(view_.lock());
  }

  // Goes by id instead of the weak pointer, which leads to one copy alone. Without copies the loop
  // does nothing and the answer is still true.
  bool MoveItem(const CVector3& position) override {
    for (CCustomView* const view : GetToolPane().GetCopiesOfCustomView(GetId())) {
      view->SetPosition(position);
    }
    return true;
  }
  // Sets the final orientation, not a difference, so the copies end up equal even if they weren't
  // before.
  bool TurnItem(const Turning& turning) override {
    for (CCustomView* const view : GetToolPane().GetCopiesOfCustomView(GetId())) {
      view->SetOrientation(turning.to);
    }
    return true;
  }

  const std::weak_ptr<C3DView> view_;
};

}  // namespace

std::unique_ptr<CSelectObject> CSelectObject::OfCamera(const CCameraBase& camera) {
  return std::make_unique<SelectedCamera>(camera);
}

std::unique_ptr<CSelectObject> CSelectObject::OfView(const C3DView& view) {
  // A view of another class gives null, so callers must be ready for no object.
  const auto* const custom = dynamic_cast<const CCustomView*>(&view);
  return custom != nullptr ? std::make_unique<SelectedView>(*custom) : nullptr;
}
