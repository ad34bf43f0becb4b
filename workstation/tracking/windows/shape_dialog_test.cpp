/*
 * Opens the dialog on a plain skeleton and on a skinned mesh, edits one bone through the widgets
 * and checks the model right after. The hip serves as the bone that must stay as it was.
 */
#include "workstation/tracking/windows/shape_dialog.h"

#include <gtest/gtest.h>

#include <QDoubleSpinBox>
#include <QListWidget>

#include "workstation/tracking/meshes/skinned_mesh.h"
#include "workstation/ui/testing/user_for_tests.h"

namespace {

TEST(SkeletonShapeDialog, ScalesTheChosenBoneAtOnceAndClosesWithItsModel) {
  using Dialog = CSkeletonShapeDlg;
  const auto skeleton = std::make_shared<CSkeleton2>();
  const auto character = std::make_shared<CSkinnedMesh>();
  CBone2* const hip = character->AddBone(std::make_shared<CBone2>(1, "Hip"), nullptr);
  CBone2* const chest = character->AddBone(std::make_shared<CBone2>(2, "Chest"), hip);
  // A z other than the hip's shows below that choosing a row makes the fields read the new bone.
  chest->SetShapeScale({1, 1, 3});
  Dialog dialog;
  dialog.Open(skeleton, nullptr);
  EXPECT_FALSE(dialog.HasWindow());

  dialog.Open(character, nullptr);
  // From here on only later changes count for this reader, so the check below sees the edit alone.
  character->GetChanges().SetSeen(&dialog);
  dialog.Item<QListWidget>(Dialog::kBones)->setCurrentRow(1);
  EXPECT_EQ(dialog.Item<QDoubleSpinBox>(Dialog::kScaleZ)->value(), 3);
  EnterInto(dialog.Item(Dialog::kScaleY), "2");
  // The entered y takes effect while the earlier z of 3 is kept.
  EXPECT_EQ(TransformPoint({1, 1, 1}, chest->shape.matrix), (CVector3{1, 2, 3}));
  EXPECT_EQ(hip->shape.matrix, CMatrix4());
  EXPECT_TRUE(character->GetChanges().HasChanges(&dialog, 1, true));

  dialog.CloseFor(*skeleton);
  EXPECT_TRUE(dialog.HasWindow());
  dialog.CloseFor(*character);
  EXPECT_FALSE(dialog.HasWindow());
}

}  // namespace
