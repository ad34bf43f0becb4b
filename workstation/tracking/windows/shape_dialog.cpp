/*
 * Lets the user pick a bone of a skinned mesh and scale its shape along each axis, with every
 * entry going to the model at once. The dialog holds the model weakly, so it doesn't keep it
 * alive, and each access locks the pointer and then the model. The chosen row is the bone's index,
 * which the three scale fields look up anew whenever they read or write.
 */
#include "workstation/tracking/windows/shape_dialog.h"

#include <QDoubleSpinBox>
#include <QListWidget>
#include <mutex>

#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"

void CSkeletonShapeDlg::Open(const std::shared_ptr<CSkeleton2>& model, QWidget* parent) {
  if (HasWindow() || model == nullptr || model->GetTypeCode() != SceneItemType::kSkinnedMesh)
    return;
  // Set before the dialog opens, because Build lists this model's bones and selects the first.
  model_ = model;
  bone_ = 0;
  OpenDialog(parent);
}

void CSkeletonShapeDlg::CloseFor(const CSkeleton2& model) {
  // A model that is gone gives null here, which equals no model's address.
  if (model_.lock().get() == &model) Close();
}

void CSkeletonShapeDlg::Build(FormRows& rows) {
  auto* const bones = new QListWidget;
  bones->setAccessibleName("Bones");
  if (const std::shared_ptr<CSkeleton2> model = model_.lock()) {
    std::lock_guard guard(model->GetLock());
    rows.Heading(ToQt(model->GetName()));
    for (const auto& bone : model->GetBones()) bones->addItem(ToQt(bone->GetName()));
  }
  // Selected before the signal is connected, so this first choice doesn't count as an edit.
  bones->setCurrentRow(bone_);
  rows.Add(kBones, {}, bones, true);
  QObject::connect(bones, &QListWidget::currentRowChanged,
                   rows.Edited([this, bones] { bone_ = bones->currentRow(); }));

  rows.Heading("Scale");
  const DecimalRange range{0.1, 10};
  rows.Decimal(kScaleX, "X", range, ScaleAlong(&CVector3::x))->setSingleStep(0.1);
  rows.Decimal(kScaleY, "Y", range, ScaleAlong(&CVector3::y))->setSingleStep(0.1);
  rows.Decimal(kScaleZ, "Z", range, ScaleAlong(&CVector3::z))->setSingleStep(0.1);
}

// The member pointer lets one function serve all three axes. Both returned functions hold copies
// of what they need, but these still refer to the dialog and must not outlive it.
Binding<double> CSkeletonShapeDlg::ScaleAlong(float CVector3::*axis) {
  // Under the model's lock, and not at all when the model or the bone is gone.
  const auto with_bone = [this](const auto& work) {
    const std::shared_ptr<CSkeleton2> model = model_.lock();
    if (model == nullptr) return;
    std::lock_guard guard(model->GetLock());
    if (CBone2* const bone = model->GetBone(bone_)) work(*bone);
  };
  return {[=] {
            // What the field shows when there is no bone to read.
            double factor = 1;
            with_bone([&](CBone2& bone) { factor = bone.shape.scale.*axis; });
            return factor;
          },
          [=](double factor) {
            with_bone([&](CBone2& bone) {
              // The other two axes are carried over: {1, 1, 3} with 2 entered for y becomes {1, 2,
              // 3}.
              CVector3 scale = bone.shape.scale;
              scale.*axis = static_cast<float>(factor);
              bone.SetShapeScale(scale);
              bone.GetOwner()->BumpReaders();
            });
            // Comes after with_bone has returned, so the model's lock is no longer held.
            CurrentDocument().SetModifiedFlag(true);
          }};
}
