#pragma once

#include <memory>

#include "workstation/base/math3d.h"
#include "workstation/ui/form.h"

class CSkeleton2;
template <typename T>
struct Binding;

// "Set Shape": makes the parts of a character's mesh thicker, thinner or longer, bone by bone.
class CSkeletonShapeDlg : public Form {
 public:
  enum ItemId { kBones = 1003, kScaleX = 1267, kScaleY = 1274, kScaleZ = 1280 };

  CSkeletonShapeDlg() : Form(423, "Set Shape") {}

  // Beside the other windows. Nothing happens while it is open, or for what is no character.
  void Open(const std::shared_ptr<CSkeleton2>& model, QWidget* parent);
  // When it shows this model.
  void CloseFor(const CSkeleton2& model);

 private:
  void Build(FormRows& rows) override;
  Binding<double> ScaleAlong(float CVector3::*axis);

  std::weak_ptr<CSkeleton2> model_;
  int bone_ = 0;  // the place of the chosen one
};
