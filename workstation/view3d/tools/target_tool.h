#pragma once

#include "workstation/ui/form.h"
#include "workstation/view3d/tools/modifier.h"

// How far the target lies on the way from the first selected item to the second.
inline int TargetPercent = 50;

class CTargetModifier;

class CTargetDlg : public Form {
 public:
  static constexpr int kPercentField = 1168;
  static constexpr int kCreateButton = 1170, kMoveButton = 1015, kRotateButton = 1014;

  explicit CTargetDlg(CTargetModifier& owner) : Form(166, "Target"), owner_(owner) {}

 private:
  void Build(FormRows& rows) override;

  CTargetModifier& owner_;
};

// Puts a point at a selected item or between two, and moves or aims a bone there. Its form is open
// while it is the active tool.
class CTargetModifier : public C3DModifier {
 public:
  CTargetModifier() : C3DModifier(ToolKind::kSelect, std::nullopt, 0) {}

  void SetActive(bool on) override;
  const CMatrix4& GetGizmoMatrix() const override { return target_matrix_; }
  CTargetDlg& GetForm() { return form_; }

  void CreateTarget();
  // These do nothing unless the manipulated item is a bone.
  void MoveToTarget();
  void PointAtTarget();

 private:
  CTargetDlg form_{*this};
  CMatrix4 target_matrix_;
};
