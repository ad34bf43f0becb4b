#pragma once

#include <initializer_list>
#include <memory>
#include <optional>

#include "workstation/view3d/objects/gizmos.h"
#include "workstation/view3d/tools/selector.h"

// Along which axes the gizmos stand.
enum class GizmoSpace : int { kWorld = 0, kLocal = 1 };
inline GizmoSpace CoordinateSpace = GizmoSpace::kLocal;

// The entry that the manipulators work on; null when it has left the selection.
std::shared_ptr<CSelectObject> ManipulatedItem();

// A tool that selects, and puts a gizmo at the first selected item. It turns a drag of a handle
// into two points on that handle's axis or plane; what they mean is the derived tool's business.
// Undo takes back only what became of bone markers.
class C3DModifier : public C3DSelector, public GizmoOwner {
 public:
  void OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point) override;
  void OnLButtonUp(const SceneWindow& window, MouseFlags flags, QPoint point) override;
  void OnMouseMove(const SceneWindow& window, MouseFlags flags, QPoint point) override;
  // Only while it has an item.
  bool IsActive() const override;
  // It takes up what is selected already.
  void SetActive(bool on) override;

  bool LoadGizmoMesh();
  void SetCoordinateSpace(GizmoSpace space);
  std::optional<RenderType> GetGizmoType() const override;
  const gfx::Mesh* GetGizmoMesh() const override { return mesh_; }
  const CMatrix4& GetGizmoMatrix() const override { return gizmo_matrix_; }
  GizmoHandle GetActiveHandle() const override { return handle_; }
  // It stays where a drag has begun.
  void FollowItem() override;

  // These change the manipulated item. What isn't finite changes nothing.
  virtual void ApplyVector(const CVector3&) {}
  virtual void ApplyOrientation(const CQuaternion&) {}

  static CMatrix4 ComputeGizmoFrame(const CSelectObject& item);

 protected:
  struct Gizmo {
    RenderType type;
    int mesh_id;
  };
  // The second subset counts where the first is missed.
  struct HandlePart {
    GizmoHandle handle;
    int subset;
    int second_subset = -1;
  };

  C3DModifier(ToolKind kind, std::optional<Gizmo> gizmo, int type_filter);

  virtual GizmoHandle HitTestHandle(const C3DView&, QPoint) const { return GizmoHandle::kNone; }
  // Before the first step of a drag.
  virtual void OnDragBegins() { ManipulatedItem()->KeepForUndo(); }
  // One step of a drag, from start_point_ to current_point_.
  virtual void OnDrag(const C3DView&, QPoint) {}

  // The nearest under the point; none when two are equally near.
  GizmoHandle FindNearestHandle(const C3DView& view, QPoint point,
                                std::initializer_list<HandlePart> parts) const;
  // For the gizmos with three axes and three planes; the axes go first.
  GizmoHandle FindAxisOrPlane(const C3DView& view, QPoint point) const;
  static float DistanceToLine(const CVector3& on_line, const CVector3& direction,
                              const CVector3& point);

  GizmoHandle handle_ = GizmoHandle::kNone;
  CMatrix4 gizmo_matrix_;
  CVector3 plane_normal_{0, 0, 1};  // of the constraint plane, which passes the gizmo's origin
  CVector3 start_point_;            // in the world, both
  CVector3 current_point_;
  CVector3 item_start_position_;
  CQuaternion item_start_orientation_;
  bool shift_held_ = false;

 private:
  void AttachGizmo(const std::shared_ptr<CSelectObject>& item, const C3DView& view, QPoint point);
  void PlaceGizmo();
  void ShowGizmo(bool show) const;
  // Where the point of the window lies on the handle's axis or plane. Nothing when the view looks
  // along it.
  std::optional<CVector3> ProjectToConstraint(const C3DView& view, QPoint point) const;
  std::optional<CVector3> IntersectConstraintPlane(const C3DView& view, QPoint point) const;
  std::optional<CVector3> ClosestPointOnAxis(const C3DView& view, QPoint point,
                                             const CVector3& axis) const;

  const std::optional<Gizmo> gizmo_;
  const gfx::Mesh* mesh_ = nullptr;
  bool has_start_point_ = false;
  bool dragging_ = false;     // the press has noted where the item was
  bool has_dragged_ = false;  // since then
};
