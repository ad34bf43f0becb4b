#pragma once

#include "workstation/ui/form.h"
#include "workstation/view3d/tools/modifier.h"

// The manipulated item's position in numbers.
class CMoveModifierDlg : public Form {
 public:
  static constexpr int kXField = 1142, kYField = 1145, kZField = 1147;

  explicit CMoveModifierDlg(C3DModifier& owner) : Form(162, "Move"), owner_(owner) {}

  void SetValues(const CVector3& position);

 private:
  void Build(FormRows& rows) override;

  C3DModifier& owner_;
  CVector3 position_;
};

// Moves the item as a whole, or what the bone's edit mode says of a bone. A bone marker moves
// alone.
class C3DMoveModifier : public C3DModifier {
 public:
  C3DMoveModifier();

  void OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point) override;
  // A position in the world.
  void ApplyVector(const CVector3& position) override;
  CMoveModifierDlg& GetForm() { return form_; }

 private:
  GizmoHandle HitTestHandle(const C3DView& view, QPoint point) const override;
  void OnDrag(const C3DView& view, QPoint point) override;

  CMoveModifierDlg form_{*this};
};

// Turns the item about one of the gizmo's axes; with Shift a bone's mirror bone too. Bone markers
// swing about their joint, all selected ones together.
class C3DRotateModifier : public C3DModifier {
 public:
  C3DRotateModifier();

  void ApplyOrientation(const CQuaternion& rotation) override;

 private:
  GizmoHandle HitTestHandle(const C3DView& view, QPoint point) const override;
  void OnDragBegins() override;
  void OnDrag(const C3DView& view, QPoint point) override;
  // Radians; not finite when the drag tells none.
  float GetDraggedAngle(const C3DView& view, QPoint point) const;
};

// Scales a bone's piece of the mesh in polygon-edit mode, and else a character by its root.
class C3DScaleModifier : public C3DModifier {
 public:
  C3DScaleModifier();

  void OnLButtonDown(const SceneWindow& window, MouseFlags flags, QPoint point) override;
  void ApplyVector(const CVector3& scale) override;

 private:
  GizmoHandle HitTestHandle(const C3DView& view, QPoint point) const override;
  void OnDrag(const C3DView& view, QPoint point) override;

  CVector3 start_scale_{1, 1, 1};
};
