/*
 * Plays a user who clicks a bone and then Shift-clicks other things, and checks what the bone
 * receives. The fixture puts Ada left of the middle, which leaves the right half for markers and a
 * second model, and chooses the assign tool. Prompt answers are queued before the clicks, and the
 * questions asked are compared afterwards. The last tests use the same person for neighbouring
 * tools and commands: placing a joint by rays, and resetting poses.
 */
#include "workstation/view3d/tools/assigner.h"

#include "workstation/tracking/meshes/skinned_mesh.h"
#include "workstation/tracking/meshes/testing/character_for_tests.h"
#include "workstation/tracking/solvers/retargeting.h"
#include "workstation/view3d/testing/tools_for_tests.h"
#include "workstation/view3d/tools/edit_commands.h"
#include "workstation/view3d/views/custom_view.h"

namespace {

class AssignerTest : public ToolsTest {
 protected:
  // The members below are initialised before this body runs, so Ada already stands in the scene
  // when the tool is chosen.
  AssignerTest() {
    HandleEditCommands(commands_);
    ChooseMouseTool(Command::kAssignTool);
  }

  CommandHub commands_;
  CSkeleton2& person_ = AddPerson("Ada", -0.5f);
  CBone2& thigh_ = BoneOf(person_, SegmentCode::kRightThigh);
};

TEST_F(AssignerTest, EachShiftClickedMarkerBecomesABoneMarkerWithItsOwnUndo) {
  // A turned bone makes the world position differ from the local one by more than a shift, so a
  // missing inverse matrix would show.
  thigh_.SetRotation(QuaternionFromAxis({0, 0, 1}, 0.3f));
  person_.BumpReaders();
  const std::vector<CVector3> places = {{0.5f, 0.5f, 0}, {0.7f, 0.6f, 0.1f}};
  AddFrame(places);
  DrawFrame();
  // A plain click makes the thigh the first entry, and the Shift clicks then add to it.
  Click(At(MiddleOf(thigh_)));
  for (const CVector3& place : places) {
    Click(At(place), Qt::ShiftModifier);
    // A hasty second click is no second marker.
    Mouse(QEvent::MouseButtonDblClick, At(place), Qt::ShiftModifier);
    Mouse(QEvent::MouseButtonRelease, At(place), Qt::ShiftModifier);
  }
  ASSERT_EQ(thigh_.GetMarkerCount(), 2);
  for (const int i : {0, 1}) {
    EXPECT_EQ(thigh_.GetMarkers()[i]->GetName(), thigh_.GetName() + std::to_string(i + 1));
    EXPECT_THAT(thigh_.GetMarkers()[i]->GetWorldPosition(), IsPointNear(places[i], 1e-5));
  }
  // Undo takes back the later marker first: one is left after the first run and none after the
  // second.
  for (const int left : {1, 0}) {
    EXPECT_TRUE(commands_.Run(Command::kUndo));
    EXPECT_EQ(person_.GetMarkerCount(), left);
  }
  // The double clicks must not have left entries of their own.
  EXPECT_FALSE(commands_.GetState(Command::kUndo).enabled);
}

// Its trajectories would come along with it.
TEST_F(AssignerTest, ANewMarkerDoesntInheritTheIdOfADeletedOne) {
  AddBoneMarker(thigh_, {0.3f, 0, 0});
  // The highest place is freed on purpose, since counting on from the markers that remain could
  // hand out the same id again.
  const int32_t deleted = AddBoneMarker(thigh_, {0.5f, 0, 0}).GetId();
  thigh_.RemoveMarker(deleted);
  AddFrame({{0.5f, 0.5f, 0}});
  DrawFrame();
  Click(At(MiddleOf(thigh_)));
  Click(At({0.5f, 0.5f, 0}), Qt::ShiftModifier);
  // One old marker that stayed and the new one.
  ASSERT_EQ(thigh_.GetMarkerCount(), 2);
  EXPECT_NE(thigh_.GetMarkers().back()->GetId(), deleted);
}

TEST_F(AssignerTest, ASelectedBoneMarkerOutlivesTheComingOfAnother) {
  const CBoneMarker& marker = AddBoneMarker(thigh_, {0.5f, 0, 0});
  AddFrame({{0.5f, 0.5f, 0}});
  DrawFrame();
  Click(At(MiddleOf(thigh_)));
  // A bone marker is nothing that can be given, so this click just selects it as entry 1.
  Click(At(marker.GetWorldPosition()), Qt::ShiftModifier);
  // The marker at (0.5, 0.5, 0) is seen at x = 400 + 150 = 550 and y = 300 + 90 = 390, inside this
  // rectangle.
  Drag({500, 300}, {600, 450}, Qt::ShiftModifier);
  ASSERT_EQ(thigh_.GetMarkerCount(), 2);
  DrawFrame();
  // Addresses are compared: the entry must still lead to the very same marker, not to a copy made
  // when the other one was added.
  EXPECT_EQ(selection_.GetObjectAt(1).get(), &marker);
}

TEST_F(AssignerTest, ABoneOfAnotherModelIsLinkedAfterAsking) {
  CSkeleton2& other = AddPerson("Bob", 0.5f);
  other.SetScale(0.8f);
  other.BumpReaders();
  // Clicks the same bone of both people, Ada's first so that she leads. The record of questions is
  // emptied, so that each call is judged alone.
  const auto link = [&](SegmentCode code, std::deque<Answer> answers) {
    prompt_.asked.clear();
    prompt_.answers = answers;
    DrawFrame();
    Click(At(MiddleOf(BoneOf(person_, code))));
    Click(At(MiddleOf(BoneOf(other, code))), Qt::ShiftModifier);
  };
  // After a No the question about scale must not follow.
  link(SegmentCode::kLeftThigh, {Answer::kNo});
  EXPECT_THAT(prompt_.asked, testing::ElementsAre("Retarget motion from Ada to Bob ?"));
  EXPECT_FALSE(person_.IsLinkedTo(other));
  // Linked but not scaled, so Bob keeps his 0.8.
  link(SegmentCode::kLeftThigh, {Answer::kYes, Answer::kNo});
  EXPECT_TRUE(person_.IsLinkedTo(other));
  EXPECT_FLOAT_EQ(other.GetScale(), 0.8f);
  // They are linked by now, so the single Yes answers the question about scale. Both people come
  // from one template, and aligning brings Bob from 0.8 back to 1.
  link(SegmentCode::kRightThigh, {Answer::kYes});
  EXPECT_THAT(prompt_.asked, testing::ElementsAre("Scale Bob to align with Ada?"));
  EXPECT_NEAR(other.GetScale(), 1, 1e-4);
  EXPECT_TRUE(other.IsRetargetScaled());
}

TEST_F(AssignerTest, WhoWasLinkedTheWrongWayRoundIsTrackedAgainOnceHeLeads) {
  AddBoneMarker(thigh_, {0.3f, 0, 0});
  CSkeleton2& character = AddPerson("Hero", 0.5f);
  const auto link = [&](CSkeleton2& leader, SegmentCode code, CSkeleton2& repeater) {
    prompt_.answers = {Answer::kYes, Answer::kNo};
    DrawFrame();
    Click(At(MiddleOf(BoneOf(leader, code))));
    Click(At(MiddleOf(BoneOf(repeater, code))), Qt::ShiftModifier);
  };
  link(person_, SegmentCode::kRightThigh, character);
  // Now Ada repeats the Hero, and her own markers must stop driving her.
  link(character, SegmentCode::kLeftThigh, person_);
  EXPECT_FALSE(person_.marker_driven);
  // Leading again through another bone has to drop the Hero's link to Ada and hand her back to her
  // markers.
  link(person_, SegmentCode::kRightShin, character);
  EXPECT_TRUE(person_.marker_driven);
  EXPECT_FALSE(character.IsLinkedTo(person_));
  EXPECT_THAT(thigh_.GetAttachedBones(), testing::SizeIs(1)) << "The right links stay.";
}

TEST_F(AssignerTest, ACharacterFollowsTheBoneItIsLinkedToAndCanKeepThatAsItsTPose) {
  const auto hero = std::make_shared<CSkinnedMesh>();
  hero->LoadFromFile(WriteCharacter(folder_.path()));
  CBone2& thigh = BoneOf(AddModel(hero, "Hero", 0.5f), SegmentCode::kRightThigh);
  // The way from hip to knee tells how the thigh is turned, wherever the model stands.
  const auto knee = [&thigh] {
    return thigh.GetFirstChild()->GetWorldPosition() - thigh.GetWorldPosition();
  };
  const CVector3 down = knee();
  prompt_.answers = {Answer::kYes, Answer::kNo};
  Click(At(MiddleOf(thigh_)));
  Click(At(MiddleOf(thigh)), Qt::ShiftModifier);

  const CQuaternion lifted = QuaternionFromAxis({1, 0, 0}, -1);
  thigh_.SetRotation(QuaternionProduct(thigh_.GetRotation(), lifted));
  RetargetFrom(person_);
  // The Hero must make the same turn of one radian, seen from his own rest direction.
  const CVector3 raised = TransformNormal(down, RotationMatrixFromQuaternion(lifted));
  EXPECT_THAT(knee(), IsPointNear(raised, 1e-4));

  // Ada's thigh was entry 0. Without it the Hero's thigh comes first, and the T-pose command works
  // on the model of the first selected bone.
  selection_.RemoveAt(0);
  // No must come before Yes, because Yes replaces the reference pose that the reset returns to.
  for (const auto& [answer, kept] : {std::pair(Answer::kNo, down), {Answer::kYes, raised}}) {
    // The reset at the end of the round before has undone the pose, so it is fetched again.
    RetargetFrom(person_);
    prompt_.answers = {answer};
    document_->SetModifiedFlag(false);
    commands_.Run(Command::kSetTPose);
    EXPECT_EQ(document_->IsModified(), answer == Answer::kYes);
    commands_.Run(Command::kResetPose);
    EXPECT_THAT(knee(), IsPointNear(kept, 1e-4));
  }
}

TEST_F(AssignerTest, AViewRidesOnItsBoneAndComesBackWithTheModel) {
  pane_.AddCustomView("Knee");
  Click(At(MiddleOf(thigh_)));
  // The view stands in the middle of the window. A few pixels beside its centre still have to hit
  // it.
  Click(At({0, 0.8f, 0}) + QPoint(2, 1), Qt::ShiftModifier);
  ASSERT_EQ(selection_.GetTypeAt(1), SceneItemType::kCustomView);
  document_->SetModifiedFlag(false);
  DrawFrame();
  // Drawing places the view on its bone, and that alone must not count as an edit.
  EXPECT_FALSE(document_->IsModified());
  window_.FindCustomView(selection_.GetIdAt(1))->SetPosition({0, 0.9f, 0});
  EXPECT_TRUE(document_->IsModified()) << "the model's file holds it";
  // One copy was moved by hand above, so all of them are put back to the same place before the
  // ride is measured.
  for (CCustomView* const copy : GetToolPane().GetCopiesOfCustomView(selection_.GetIdAt(1))) {
    copy->SetPosition({0, 0.8f, 0});
  }
  // Where the view sits in the bone's space. This point must hold for whatever pose the bone
  // takes.
  const CVector3 on_bone = TransformPoint({0, 0.8f, 0}, thigh_.GetWorldMatrix().Inverse());
  const auto eye = [this] { return pane_.GetWindow(3).GetViews().back()->GetEye(); };
  thigh_.SetRotation(QuaternionFromAxis({0, 0, 1}, 1));
  DrawFrame();
  EXPECT_THAT(eye(), IsPointNear(TransformPoint(on_bone, thigh_.GetWorldMatrix()), 1e-4));

  const std::shared_ptr<CSkeleton2> loaded = person_.Clone();
  loaded->ResetToReference();
  // The clone brings its own view, which is now the last in window 3, so eye() reads that one from
  // here on.
  pane_.AddAttachedViews(*loaded);
  CBone2& thigh = BoneOf(*loaded, SegmentCode::kRightThigh);
  // Turned about another axis than Ada's thigh, so the eye can't be right by still following hers.
  thigh.SetRotation(QuaternionFromAxis({1, 0, 0}, 1));
  DrawFrame();
  EXPECT_THAT(eye(), IsPointNear(TransformPoint(on_bone, thigh.GetWorldMatrix()), 1e-4));

  prompt_.answers = {Answer::kYes};
  selection_.DeleteSelected();
  EXPECT_THAT(person_.attached_views, testing::IsEmpty());
  // Deleting takes Ada's view from her, while the clone's view of the same name stays.
  EXPECT_EQ(window_.GetViews().back()->GetName(), "Knee");
}

TEST_F(AssignerTest, RaysFromTwoWindowsPlaceTheSelectedJoint) {
  CRaySelector& tool = GetMouseTools().ray_placement;
  ActivateMouseTool(tool);
  CBone2& knee = *thigh_.GetFirstChild();
  selection_.AddNew(knee);
  C3DWnd& side = pane_.GetWindow(2);
  // The pane is laid out for one window, so the projection of this one is set by hand before
  // points are projected through it.
  side.GetCurrentView()->SetupProjection(2, 800, 600);
  const CVector3 place{-0.2f, 0.6f, 0.2f};
  const QPoint from_side = side.GetCurrentView()->Project(place)->toPoint();

  // Five pixels of movement make it a drag, and a drag places no ray.
  Drag(At(place), At(place) + QPoint(5, 0), Qt::ControlModifier);
  EXPECT_EQ(tool.GetRayCount(), 0);
  Click(At(place), Qt::ControlModifier);
  // Mouse() sends to window 0, so the events for the side window are handed to the tool directly.
  tool.OnLButtonDown(side, {.control = true}, from_side);
  tool.OnLButtonUp(side, {.control = true}, from_side);
  // The Front ray settles x and y, and the side ray adds the depth. The tolerance allows for
  // clicks rounded to whole pixels.
  EXPECT_THAT(knee.GetWorldPosition(), IsPointNear(place, 0.002));

  tool.OnRButtonDown(side, {}, from_side);
  tool.OnRButtonUp(side, {}, from_side);
  // Rays are kept by window: a right click takes away the one of its own window and leaves the
  // other.
  EXPECT_TRUE(tool.GetRay(0) && !tool.GetRay(2));
  // A click without Ctrl on an empty spot drops the remaining ray.
  Click({700, 100});
  EXPECT_EQ(tool.GetRayCount(), 0);
}

TEST_F(AssignerTest, ThePoseIsResetFromTheSelectedBoneOrEverywhere) {
  CBone2& root = *person_.GetRootBone();
  CBone2& shin = *thigh_.GetFirstChild();
  // Which of the three are still turned afterwards.
  const auto reset = [&](Command command) {
    // A turn of one radian gives the quaternion an x of sin(0.5), about 0.48, well above the 0.1
    // tested below.
    for (CBone2* bone : {&root, &thigh_, &shin})
      bone->SetRotation(QuaternionFromAxis({1, 0, 0}, 1));
    commands_.Run(command);
    std::string turned;
    for (CBone2* bone : {&root, &thigh_, &shin}) turned += bone->GetRotation().x > 0.1f ? 'x' : '-';
    return turned;
  };
  EXPECT_EQ(reset(Command::kResetPose), "---");
  // Letters stand for root, thigh and shin: the root keeps its turn, and what hangs from it is
  // reset.
  EXPECT_EQ(reset(Command::kResetPoseOfChildren), "x--");
  selection_.AddNew(thigh_);
  // The thigh's own mode is off, so it is reset along with its child in spite of the command.
  EXPECT_EQ(reset(Command::kResetPoseOfChildren), "x--");
  thigh_.modes.children_reset = true;
  EXPECT_EQ(reset(Command::kResetPose), "x--");
  // With the mode on, the thigh keeps its turn and the shin alone is reset.
  EXPECT_EQ(reset(Command::kResetPoseOfChildren), "xx-");
  // Only characters have a T-pose to set.
  EXPECT_EQ(reset(Command::kSetTPose), "xxx");
  // The type of the model is checked before the question, so nobody is asked in vain.
  EXPECT_THAT(prompt_.asked, testing::IsEmpty());
}

}  // namespace
