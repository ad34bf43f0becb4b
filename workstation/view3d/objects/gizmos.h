#pragma once

#include <optional>

#include "workstation/view3d/objects/render_object.h"

// Metres for each unit of a gizmo's mesh; it follows the capture space.
inline float GizmoScale = 0.004f;

// The part of a gizmo that the mouse is over or drags. A ring is the handle of its plane.
enum class GizmoHandle : int {
  kNone = 0,
  kX = 1,
  kY = 2,
  kZ = 3,
  kXY = 4,
  kYZ = 5,
  kZX = 6,
  kAll = 7,
};

// What a tool has when it shows a gizmo.
class GizmoOwner {
 public:
  virtual ~GizmoOwner() = default;
  // Nothing for a tool that shows none.
  virtual std::optional<RenderType> GetGizmoType() const = 0;
  // Null until it is loaded. Subsets 0 to 5 are two for each axis; then come the three planes.
  virtual const gfx::Mesh* GetGizmoMesh() const = 0;
  virtual const CMatrix4& GetGizmoMatrix() const = 0;
  virtual GizmoHandle GetActiveHandle() const = 0;
  // Once a frame: the gizmo goes where its item has gone.
  virtual void FollowItem() = 0;
};

// Draws the active tool's gizmo, when that is of its type and has an item.
class GizmoObject : public CRenderObject {
 public:
  GizmoObject(RenderType type, std::string name)
      : CRenderObject(type, std::move(name), Layer::kFront) {}

  bool Update() override;
  void Draw(gfx::Canvas& canvas, const C3DView& view) override;
  TreeItems AddTreeItems(int) const override { return {}; }
};

class CRO3DMover : public GizmoObject {
 public:
  CRO3DMover() : GizmoObject(RenderType::kMover, "3DMover") {}
};

class CRO3DRotateModifier : public GizmoObject {
 public:
  CRO3DRotateModifier() : GizmoObject(RenderType::kRotator, "3DRotateModifier") {}
};

class CRO3DScaleModifier : public GizmoObject {
 public:
  CRO3DScaleModifier() : GizmoObject(RenderType::kScaler, "3DScale") {}
};

// All three, in all windows.
void HideGizmoObjects();
