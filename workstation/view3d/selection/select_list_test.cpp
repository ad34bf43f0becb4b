/*
 * Checks how the selection tells things apart, how entries vanish and return with their objects,
 * and what the information table says of each kind. The tests change the document, the models or
 * the views directly and then read the selection, without telling it of the change. That way they
 * show that each entry finds out for itself.
 */
#include "workstation/view3d/selection/select_list.h"

#include "workstation/data/scene/camera_base.h"
#include "workstation/view3d/testing/tools_for_tests.h"

namespace {

using SelectListTest = ToolsTest;

TEST_F(SelectListTest, EqualIdsOnOtherModelsBonesOrKindsAreOtherThings) {
  CBone2& first = *AddPerson().GetRootBone();
  CBone2& second = *AddPerson("Bob").GetRootBone();
  CBoneMarker& marker = AddBoneMarker(first, {});
  const CBoneMarker& other_marker = AddBoneMarker(second, {});
  // Without equal ids the searches below would prove nothing, since the markers would differ by id
  // alone.
  ASSERT_EQ(marker.GetId(), other_marker.GetId());
  selection_.AddNew(first);
  selection_.AddNew(marker);
  EXPECT_EQ(selection_.Find(first), 0);
  // A clone is another object, so this hit can come only from comparing what it stands for.
  EXPECT_EQ(selection_.Find(*marker.CloneBoneMarker()), 1);
  EXPECT_EQ(selection_.Find(second), -1);
  EXPECT_EQ(selection_.Find(other_marker), -1);
  // Same id but another kind, so it must not be taken for the bone marker.
  EXPECT_EQ(selection_.Find(C3DMarker(marker.GetId())), -1);
  EXPECT_EQ(selection_.GetAt(2), nullptr);
}

TEST_F(SelectListTest, AnEntryLeavesWithItsObjectAndReadersHearOfIt) {
  // Nobody but a wizard knows of this one.
  auto model = LoadSkeletonTemplate(SkeletonTemplate::kSkeleton);
  CBone2& root = *model->GetRootBone();
  const auto camera = std::make_shared<CCameraBase>(101);
  DocAddCamera(camera);
  pane_.AddCustomView("Mine");
  // This pointer keeps the bone alive after the model has dropped it. Its entry must leave all the
  // same, so being alive isn't enough to be present.
  const std::shared_ptr<CBone2> held_bone = model->GetBone(3)->shared_from_this();
  selection_.AddNew(root);
  selection_.AddNew(AddBoneMarker(root, {}));
  selection_.AddNew(*held_bone);
  selection_.AddNew(*camera);
  selection_.AddNew(*window_.GetViews().back());

  // Each step ends one entry, from the last picked to the first: view, camera, bone, bone marker
  // and root. The model goes last, as the steps before it still use it.
  const std::function<void()> ends[] = {[&] { window_.ResetViews(); },
                                        [&] { DocRemoveCamera(101, true); },
                                        [&] { model->RemoveBoneById(held_bone->GetId()); },
                                        [&] { root.RemoveAllMarkers(); }, [&] { model.reset(); }};
  int left = std::size(ends);
  for (const auto& end : ends) {
    const std::vector<CSelectList::Entry> seen = selection_.GetAll();
    // With that many entries present the index is just past the end, so nothing visible may be
    // removed. What went in the round before is dropped from storage here.
    selection_.RemoveAt(left);
    EXPECT_EQ(selection_.GetAll(), seen);
    end();
    EXPECT_NE(selection_.GetAll(), seen);
    EXPECT_EQ(selection_.GetCount(), --left);
  }
}

TEST_F(SelectListTest, WhoeverLooksAtItWhileACameraIsAwayChangesNothing) {
  const auto camera = std::make_shared<CCameraBase>(101);
  DocAddCamera(camera);
  selection_.AddNew(*camera);
  // The first round reads nothing while the camera is away, the second asks for the count. The
  // entry has to be back at index 0 in both, which fails if a reader drops what is gone.
  for (const bool looks : {false, true}) {
    DocRemoveCamera(101, true);
    if (looks) {
      EXPECT_EQ(selection_.GetCount(), 0);
    }
    DocAddCamera(camera);
    EXPECT_EQ(selection_.Find(*camera), 0) << looks;
  }
}

TEST_F(SelectListTest, ANewProjectBeginsWithNothingSelected) {
  const auto camera = std::make_shared<CCameraBase>(101);
  DocAddCamera(camera);
  selection_.AddNew(*camera);
  C3DMarker marker(1);
  // This entry has its own copy of the marker and is always present. It can't vanish by itself
  // like the camera's, so a count of 0 at the end shows that the selection was really emptied.
  selection_.AddNew(marker);
  EXPECT_THAT(DrawnTexts(), testing::Contains("3D Marker"));
  pane_.ReleaseScene();
  document_->DeleteContents();
  pane_.CreateScene();
  DrawFrame();
  EXPECT_EQ(selection_.GetCount(), 0);
}

TEST_F(SelectListTest, EachKindIsDescribed) {
  // Has to be set before the marker is selected, because its entry copies the rays only while the
  // residual is shown.
  ResidualOption = 1;
  // The id is 65536 + 5, so the table shows 5. The rays pass each other at a distance of 0.003 m,
  // half of which is 1.500 mm.
  C3DMarker marker(65541, {1, 2, 3},
                   std::make_shared<CMarkerRay>(CVector3{0, 0, 0}, CVector3{1, 0, 0}),
                   std::make_shared<CMarkerRay>(CVector3{1, 0.003f, -1}, CVector3{0, 0, 1}));
  C3DMarker bare(-3);
  CBone2& bone = *AddModel(LoadSkeletonTemplate(SkeletonTemplate::kRigidBody), "Prop").GetBone(0);
  bone.SetName("Handle");
  bone.SetAllPoses({0, 1, 0}, {});
  // The bone is at height 1 and the marker 0.5 above it, which gives 1.500. The turn of 0.5
  // radians, or 28.65 degrees, is about the vertical axis and doesn't move it.
  CBoneMarker& spot = AddBoneMarker(bone, {0, 0.5f, 0});
  bone.SetRotation(QuaternionFromAxis({0, 1, 0}, 0.5f));
  bone.rigid_body_error = 0.0012f;
  const auto camera = std::make_shared<CCameraBase>(101);
  camera->image_width = 640;
  camera->image_height = 480;
  camera->position = {1, 2, -3};
  camera->field_of_view = 1;
  camera->SetFrameRate(120);
  DocAddCamera(camera);
  pane_.AddCustomView("Mine");

  const std::tuple<CData*, const char*, std::string> cases[] = {
      {&marker, "Type;ID;Position(m);Residual(mm);", "3D Marker;5;1.000, 2.000, 3.000;1.500;"},
      {&bare, "Type;ID;Position(m);Residual(mm);", "3D Marker;-3;0.000, 0.000, 0.000;0.000;"},
      {&bone,
       "Type;Name;No. of Markers;Position(m);Rotation(deg);Tracked Frames;Rigid Body Error(mm);",
       "Rigid Body;Handle;1;0.000, 1.000, 0.000;0.00, -28.65, 0.00;-6;1.200;"},
      {&spot, "Type;Name;Position(m);", "3D Marker;Spot;0.000, 1.500, 0.000;"},
      {window_.GetViews().back().get(), "Type;Name;Position(m);FOV(deg);",
       "View;Mine;0.000, 0.800, 0.000;40.000;"},
      {camera.get(), "Type;ID;Resolution;Position(m);FOV(deg);FPS;",
       "Lumora Camera;101;640, 480;1.000, 2.000, -3.000;57.296;120;"}};
  for (const auto& [object, labels, values] : cases) {
    const CSelectList::Entry entry = selection_.GetAt(selection_.AddNew(*object));
    // The options add two rows to the bone and change nothing for the other kinds.
    EXPECT_EQ(entry->GetInfoHeader({true, true}), labels);
    EXPECT_EQ(entry->GetInfoText({true, true}), values);
  }
  // The entry isn't made anew, so the 2.500 shows that a bone marker's place is read from its bone
  // at each call.
  bone.SetPosePosition({0, 2, 0});
  EXPECT_EQ(selection_.GetAt(selection_.Find(spot))->GetInfoText(),
            "3D Marker;Spot;0.000, 2.500, 0.000;");
}

}  // namespace
