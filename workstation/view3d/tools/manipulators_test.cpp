/*
 * Drags the gizmo's arrows, planes and rings with the mouse and measures where bones, markers,
 * views and lines end up. Points are given in metres from the gizmo's origin and turned into
 * pixels of the Front view, so x runs to the right, y upwards, and z along the line of sight.
 * Expected values follow from the drag itself: a shift by its length, or a turn by the angle
 * between two points on the ring. One fixture works on a person in the document, and one derived
 * from it on a model that stands in the scene alone. Tolerances leave room for pixel rounding.
 */
#include "workstation/view3d/tools/manipulators.h"

#include <QPushButton>
#include <cmath>

#include "workstation/base/archive.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/line_3d.h"
#include "workstation/document/testing/tracks_for_tests.h"
#include "workstation/document/tracks/track_operations.h"
#include "workstation/view3d/testing/tools_for_tests.h"
#include "workstation/view3d/tools/edit_commands.h"
#include "workstation/view3d/views/custom_view.h"

namespace {

using testing::ElementsAre;

class ManipulatorsTest : public ToolsTest {
 protected:
  // Replaces the selection, so the item is the sole candidate for the gizmo.
  void Manipulate(CData& item, Command tool) {
    selection_.RemoveAll();
    selection_.AddNew(item);
    ChooseMouseTool(tool);
  }
  // Both points are given from the gizmo's origin, along the world's axes.
  void DragGizmo(const CVector3& from, const CVector3& to, Qt::KeyboardModifiers keys = {}) {
    // Read anew for each drag, so a test can repeat the same offsets after the item has moved.
    const CVector3 origin = C3DModifier::ComputeGizmoFrame(*ManipulatedItem()).GetTranslation();
    Drag(At(origin + from), At(origin + to), keys);
  }
  // On the ring that faces the Front view.
  static CVector3 OnRing(float degrees) {
    const float angle = degrees * std::numbers::pi_v<float> / 180;
    // 0 degrees lies to the right and 90 above. The radius of 0.4 m is 120 pixels, so half a pixel
    // of rounding turns by less than a quarter of a degree.
    return CVector3{std::cos(angle), std::sin(angle), 0} * 0.4f;
  }
  // What a drag from there to there turns by.
  static CMatrix4 TurnOf(float degrees) {
    return CMatrix4::RotationZ(degrees * std::numbers::pi_v<float> / 180);
  }
  static CVector3 DirectionOf(const CBone2& bone) {
    return Normalized(MiddleOf(bone) - bone.GetWorldPosition());
  }

  // The bones below are looked up in this model, so it must be declared before them.
  CSkeleton2& person_ = AddPerson();
  CBone2& root_ = *person_.GetRootBone();
  CBone2& left_arm_ = BoneOf(person_, SegmentCode::kLeftUpperArm);
  CBone2& right_arm_ = BoneOf(person_, SegmentCode::kRightUpperArm);
};

TEST_F(ManipulatorsTest, ARootMovesAlongTheDraggedArrowOrPlaneAndOtherBonesStay) {
  const CVector3 start = root_.GetWorldPosition();
  document_->SetModifiedFlag(false);
  Manipulate(root_, Command::kMoveTool);
  const QPoint arrow = At(start + CVector3{0.37f, 0, 0});
  // The 25 pixels upwards must be ignored, since the x arrow was grabbed. 60 pixels are 0.2 m.
  Drag(arrow, arrow + QPoint(60, -25));
  EXPECT_THAT(root_.GetWorldPosition(), IsPointNear(start + CVector3{0.2f, 0, 0}, 1e-4));
  EXPECT_TRUE(document_->IsModified());
  // Between the arrows lies the handle of the xy plane, which follows both directions: -0.2 in x
  // undoes the first drag, and 0.1 in y is added.
  DragGizmo({0.1f, 0.1f, 0}, {-0.1f, 0.2f, 0});
  EXPECT_THAT(root_.GetWorldPosition(), IsPointNear(start + CVector3{0, 0.1f, 0}, 1e-4));

  // The z arrow points at the eye, and numbers that aren't any lead nowhere.
  const CVector3 place = root_.GetWorldPosition();
  // Just beside the origin the z arrow is hit end on. A drag across the screen says nothing about
  // the way along it, so the root has to stay.
  DragGizmo({-0.013f, -0.013f, 0}, {-0.5f, -0.5f, 0});
  // The drag must have been taken by the gizmo and not have changed the selection.
  ASSERT_EQ(selection_.Find(root_), 0);
  // Drags can't be relied on to yield such a number, so it is passed in directly.
  GetMouseTools().move.ApplyVector({NAN, 0, 0});
  Manipulate(left_arm_, Command::kMoveTool);
  const CVector3 shoulder = left_arm_.GetWorldPosition();
  // Outside the edit modes a bone other than the root stays at its joint, and it must not pull the
  // root along either.
  DragGizmo({0, 0.37f, 0}, {0, 0.2f, 0});
  EXPECT_EQ(left_arm_.GetWorldPosition(), shoulder);
  EXPECT_EQ(root_.GetWorldPosition(), place);
}

TEST_F(ManipulatorsTest, TheGizmoShowsItsHandleAndStandsInTheChosenSpace) {
  // The bones would cover the pixel that is looked at.
  ShowRenderObjectType(RenderType::kSkeleton, false);
  // A quarter turn makes the root's own x axis point up. The same pixel then shows x, red, in
  // local space and y, green, in world space.
  root_.SetRotation(QuaternionFromAxis({0, 0, 1}, std::numbers::pi_v<float> / 2));
  ChooseMouseTool(Command::kMoveTool);
  const QPoint above = At(root_.GetWorldPosition() + CVector3{0, 0.37f, 0});
  // The tool is chosen but nothing is selected, so there is no gizmo yet.
  EXPECT_THAT(DrawFrame().pixelColor(above), IsColour(0, 0, 0));
  Manipulate(root_, Command::kMoveTool);
  EXPECT_THAT(DrawFrame().pixelColor(above), IsColour(255, 0, 0));
  ApplyCoordinateSpace(GizmoSpace::kWorld);
  EXPECT_THAT(DrawFrame().pixelColor(above), IsColour(0, 255, 0));
  // Moving with a button held is no hovering, and the arrow must keep its colour.
  Mouse(QEvent::MouseMove, above, {}, Qt::RightButton);
  EXPECT_THAT(DrawFrame().pixelColor(above), IsColour(0, 255, 0));
  Hover(above);
  EXPECT_THAT(DrawFrame().pixelColor(above), IsColour(255, 255, 0));
  ChooseMouseTool(Command::kMoveTool, false);
  EXPECT_THAT(DrawFrame().pixelColor(above), IsColour(0, 0, 0));
}

TEST_F(ManipulatorsTest, AnArmTurnsWithItsRingAndWithShiftTheOtherAsItsMirrorImage) {
  const CVector3 left = DirectionOf(left_arm_);
  const CVector3 right = DirectionOf(right_arm_);
  const CMatrix4 turn = TurnOf(30);
  Manipulate(left_arm_, Command::kRotateTool);
  // From 30 to 60 degrees on the ring is a turn by 30. Without Shift the other arm mustn't move.
  DragGizmo(OnRing(30), OnRing(60));
  EXPECT_THAT(DirectionOf(left_arm_), IsPointNear(TransformNormal(left, turn), 0.02));
  EXPECT_EQ(DirectionOf(right_arm_), right);

  // Back by 15 degrees, which leaves 15 of the 30. The right arm missed the first drag, yet it
  // must end as the mirror image of the left, so the whole pose is mirrored and not just the step.
  DragGizmo(OnRing(75), OnRing(60), Qt::ShiftModifier);
  const CVector3 now = DirectionOf(left_arm_);
  EXPECT_THAT(now, IsPointNear(TransformNormal(left, TurnOf(15)), 0.02));
  EXPECT_THAT(DirectionOf(right_arm_), IsPointNear(CVector3{-now.x, now.y, now.z}, 1e-4));
}

TEST_F(ManipulatorsTest, ThePersonTurnsAsFarAsTheRingIsDragged) {
  Manipulate(root_, Command::kRotateTool);
  // The turns follow one another on the same root. 150 and -120 go beyond a right angle, where a
  // wrong formula would fold the angle back or lose its sign.
  for (const float degrees : {30.0f, 60.0f, 90.0f, 150.0f, -120.0f}) {
    const CVector3 before = TransformNormal({1, 0, 0}, root_.GetWorldMatrix());
    DragGizmo(OnRing(20), OnRing(20 + degrees));
    EXPECT_THAT(TransformNormal({1, 0, 0}, root_.GetWorldMatrix()),
                IsPointNear(TransformNormal(before, TurnOf(degrees)), 0.02))
        << degrees;
  }
}

TEST_F(ManipulatorsTest, TheGizmoGoesWhereItsItemGoes) {
  ShowRenderObjectType(RenderType::kSkeleton, false);
  CoordinateSpace = GizmoSpace::kWorld;
  Manipulate(root_, Command::kMoveTool);
  DrawFrame();
  const CVector3 start = root_.GetWorldPosition();
  const CVector3 arrow{0.37f, 0, 0};
  // The pose is changed without the tool, as playback might do.
  root_.SetPosePosition(start + CVector3{0, 0.5f, 0});
  EXPECT_THAT(DrawFrame().pixelColor(At(start + arrow)), IsColour(0, 0, 0));
  // The handle has to be drawn at the new place, and the drag below must find it there too.
  EXPECT_THAT(DrawFrame().pixelColor(At(root_.GetWorldPosition() + arrow)), IsColour(255, 0, 0));
  DragGizmo(arrow, arrow + CVector3{0.2f, 0, 0});
  EXPECT_THAT(root_.GetWorldPosition(), IsPointNear(start + CVector3{0.2f, 0.5f, 0}, 1e-3));
}

TEST_F(ManipulatorsTest, WhatWasMeasuredHasNoGizmo) {
  const auto camera = std::make_shared<CCameraBase>(101);
  DocAddCamera(camera);
  C3DMarker marker(1, {0.5f, 1, 0});
  // A marker and a camera come from measurement. They get no gizmo alone, and with the root added
  // the gizmo skips them and goes to the root.
  for (CData* const item : std::initializer_list<CData*>{&marker, camera.get()}) {
    Manipulate(*item, Command::kMoveTool);
    EXPECT_FALSE(GetMouseTools().move.IsActive());
    selection_.AddNew(root_);
    ChooseMouseTool(Command::kRotateTool);
    ASSERT_TRUE(GetMouseTools().rotate.IsActive());
    EXPECT_EQ(ManipulatedItem()->GetBone().get(), &root_);
  }
}

TEST_F(ManipulatorsTest, AfterADragTheFirstUndoOnlySaysThatItStays) {
  CommandHub commands;
  HandleEditCommands(commands);
  AddRisingTake("a", 60, 100);
  // Cutting a gap and filling it leaves one ordinary edit that can be undone.
  CutGaps(0, {{20, 5}});
  const auto is_filled = [] { return TrackAt(0).GetSegments().empty(); };
  DocPlay(PlayedData::k3D);
  ASSERT_TRUE(FillGaps({10, GapFill::kLinear, TrackChoice::kAll}));

  Manipulate(left_arm_, Command::kRotateTool);
  DragGizmo(OnRing(30), OnRing(60));
  const CVector3 turned = DirectionOf(left_arm_);
  // The drag came last but can't be taken back. The first undo says so and touches neither the gap
  // nor the arm.
  EXPECT_TRUE(commands.Run(Command::kUndo));
  EXPECT_THAT(shown_, ElementsAre("Moving, turning and scaling in the 3D windows can't be undone. "
                                  "Undo again to take back the edit before it."));
  EXPECT_TRUE(is_filled());
  EXPECT_EQ(DirectionOf(left_arm_), turned);

  // The second undo reaches the filled gap, and then the list is empty.
  EXPECT_TRUE(commands.Run(Command::kUndo));
  EXPECT_FALSE(is_filled());
  EXPECT_FALSE(commands.Run(Command::kUndo));

  // What stays where it is needs no word.
  Manipulate(left_arm_, Command::kMoveTool);
  // An arm can't be moved outside the edit modes, so this drag changes nothing and leaves no
  // notice behind.
  DragGizmo({0.37f, 0, 0}, {0.57f, 0, 0});
  EXPECT_FALSE(commands.Run(Command::kUndo));
  Manipulate(root_, Command::kMoveTool);
  DragGizmo({0.37f, 0, 0}, {0.57f, 0, 0});
  EXPECT_TRUE(commands.Run(Command::kUndo));
  // No earlier edit is left, so the part about undoing again is missing from the text.
  EXPECT_EQ(shown_.back(), "Moving, turning and scaling in the 3D windows can't be undone.");
}

TEST_F(ManipulatorsTest, InWorldSpaceABoneTurnsAboutTheWorldsAxisHoweverItsParentStands) {
  // The parent is tilted, so its z axis and the world's differ. A turn that isn't taken into the
  // parent's frame would swing the arm in a slanted plane.
  root_.SetRotation(QuaternionFromYawPitchRoll(0.7f, 0.4f, 0));
  const CVector3 before = DirectionOf(left_arm_);
  CoordinateSpace = GizmoSpace::kWorld;
  Manipulate(left_arm_, Command::kRotateTool);
  DragGizmo(OnRing(30), OnRing(60));
  EXPECT_THAT(DirectionOf(left_arm_), IsPointNear(TransformNormal(before, TurnOf(30)), 0.02));
}

TEST_F(ManipulatorsTest, ARingSeenEdgeOnTurnsAHundredthOfARadianForEachPixel) {
  Manipulate(root_, Command::kRotateTool);
  // Along the x axis the ring about y is seen as a line. 0.1 m is 30 pixels, which makes 0.3
  // radians.
  DragGizmo({0.1f, 0, 0}, {0.2f, 0, 0});
  // What is nearest to the eye goes with the mouse.
  EXPECT_THAT(TransformNormal({0, 0, -1}, root_.GetWorldMatrix()),
              IsPointNear(CVector3{std::sin(0.3f), 0, -std::cos(0.3f)}, 0.005));
}

TEST_F(ManipulatorsTest, TheEditModeSaysWhatOfABoneMoves) {
  // With the root turned and the gizmo in world space, a mix-up of local and world directions
  // would show in each of the three modes.
  root_.SetRotation(QuaternionFromAxis({0, 1, 0}, 1));
  CoordinateSpace = GizmoSpace::kWorld;
  CBone2& elbow = *left_arm_.GetFirstChild();
  const CBoneMarker& marker = AddBoneMarker(elbow, {0, 0.05f, 0});
  const CVector3 joint = elbow.GetWorldPosition();
  const CVector3 wrist = elbow.GetFirstChild()->GetWorldPosition();
  const CVector3 worn = marker.GetWorldPosition();
  const auto lower = [&] {
    Manipulate(elbow, Command::kMoveTool);
    // Drags the y arrow down by 0.1 m.
    DragGizmo({0, 0.37f, 0}, {0, 0.27f, 0});
  };

  // The joint moves alone: the next joint and the marker keep their places in the world.
  person_.SetOriginEditMode(true);
  lower();
  EXPECT_THAT(elbow.GetWorldPosition(), IsPointNear(joint - CVector3{0, 0.1f, 0}, 1e-4));
  EXPECT_THAT(elbow.GetFirstChild()->GetWorldPosition(), IsPointNear(wrist, 1e-4));
  EXPECT_THAT(marker.GetWorldPosition(), IsPointNear(worn, 1e-4));

  person_.SetPolygonEditMode(true);
  // The shape is put away from its joint, so that a gizmo standing at the joint would miss it.
  elbow.SetShapePosition(wrist);
  lower();
  // The shape's matrix is relative to the bone, so the product gives its place in the world.
  EXPECT_THAT((elbow.shape.matrix * elbow.GetWorldMatrix()).GetTranslation(),
              IsPointNear(wrist - CVector3{0, 0.1f, 0}, 1e-4));

  elbow.modes = {.fit = true};
  lower();
  // In fit mode the joint itself goes down again, 0.1 from the first drag and 0.1 from this one.
  // The drag of the shape between them didn't count.
  EXPECT_THAT(elbow.GetWorldPosition(), IsPointNear(joint - CVector3{0, 0.2f, 0}, 1e-3));
}

// One that the document doesn't have yet.
class WizardsModelTest : public ManipulatorsTest {
 protected:
  WizardsModelTest() {
    AddModelObject(model_);
    DrawFrame();
  }
  // The document doesn't know the model, so the fixture has to take it out of the scene itself.
  ~WizardsModelTest() override { RemoveModelObject(*model_); }

  const std::shared_ptr<CSkeleton2> model_ = LoadSkeletonTemplate(SkeletonTemplate::kSkeleton);
  CBone2& made_root_ = *model_->GetRootBone();
};

TEST_F(WizardsModelTest, BoneMarkersMoveAloneAndSwingTogether) {
  CBoneMarker& first = AddBoneMarker(made_root_, {0.6f, 0, 0});
  const CBoneMarker& second = AddBoneMarker(made_root_, {0, -0.6f, -0.3f});
  Manipulate(first, Command::kMoveTool);
  // The marker goes from 0.6 to 0.7 along x, and the second one, which isn't selected yet, isn't
  // concerned.
  DragGizmo({0.37f, 0, 0}, {0.47f, 0, 0});
  EXPECT_THAT(first.GetLocalPosition(), IsPointNear(CVector3{0.7f, 0, 0}, 1e-4));
  EXPECT_EQ(first.GetInitialLocalPosition(), (CVector3{0.6f, 0, 0})) << "a reset goes back there";

  ChooseMouseTool(Command::kRotateTool);
  DrawFrame();
  // Ctrl adds the second marker to the selection while the first keeps the gizmo.
  Click(At(second.GetWorldPosition()), Qt::ControlModifier);
  DragGizmo(OnRing(30), OnRing(60));
  const CMatrix4 turn = TurnOf(30);
  EXPECT_THAT(first.GetLocalPosition(), IsPointNear(TransformPoint({0.7f, 0, 0}, turn), 0.01));
  // Its z of -0.3 must survive, since the turn is about z.
  EXPECT_THAT(second.GetLocalPosition(),
              IsPointNear(TransformPoint({0, -0.6f, -0.3f}, turn), 0.01));
}

TEST_F(WizardsModelTest, BoneMarkersStayWhileTheOriginOrTheMeshIsEdited) {
  CBoneMarker& marker = AddBoneMarker(made_root_, {0.6f, 0, 0});
  const CVector3 worn = marker.GetWorldPosition();
  const CVector3 arrow = made_root_.GetWorldPosition() + CVector3{0.37f, 0, 0};
  // Both modes are set through pointers to members, one at a time, and switched off again before
  // the other is tried.
  for (const auto set_mode : {&CSkeleton2::SetOriginEditMode, &CSkeleton2::SetPolygonEditMode}) {
    (model_.get()->*set_mode)(true);
    for (const Command tool : {Command::kMoveTool, Command::kRotateTool}) {
      Manipulate(marker, tool);
      // Pulls where the marker's arrow would be. Moving the joint or mesh belongs to these modes,
      // and the marker must stay within 0.01 mm.
      Drag(At(arrow), At(arrow + CVector3{0.1f, 0, 0}));
      EXPECT_THAT(marker.GetWorldPosition(), IsPointNear(worn, 1e-5));
    }
    (model_.get()->*set_mode)(false);
  }
}

TEST_F(WizardsModelTest, BoneMarkersSwingAlikeHoweverTheirBonesStand) {
  CBone2& left_arm = BoneOf(*model_, SegmentCode::kLeftUpperArm);
  made_root_.SetRotation(QuaternionFromYawPitchRoll(0.7f, 0.4f, 0));
  left_arm.SetRotation(QuaternionFromAxis({0, 0, 1}, 0.3f));
  CoordinateSpace = GizmoSpace::kWorld;
  CBoneMarker& first = AddBoneMarker(left_arm, {0.2f, 0.1f, 0});
  // On the other arm, which wasn't turned itself, so the two bones stand differently in the world.
  CBoneMarker& second = AddBoneMarker(*left_arm.GetMirrorBone(), {0, 0.1f, 0.2f});
  const auto from_joint = [](CBoneMarker& marker) {
    return marker.GetWorldPosition() - marker.GetBone()->GetWorldPosition();
  };
  const CVector3 before[] = {from_joint(first), from_joint(second)};
  Manipulate(first, Command::kRotateTool);
  selection_.AddNew(second);
  DragGizmo(OnRing(30), OnRing(60));
  const CMatrix4 turn = TurnOf(30);
  // Seen from their own joints, both markers make the same turn about the world's z axis, although
  // their local offsets change in different ways.
  EXPECT_THAT(from_joint(first), IsPointNear(TransformNormal(before[0], turn), 0.01));
  EXPECT_THAT(from_joint(second), IsPointNear(TransformNormal(before[1], turn), 0.01));
}

// They are looked for there from then on, so an accident must not be for good.
TEST_F(ManipulatorsTest, MarkersOfAFinishedModelMoveOnTheirBonesAndUndoTakesEachDragBack) {
  CBoneMarker& on_root = AddBoneMarker(root_, {0.6f, 0, 0});
  CBoneMarker& on_arm = AddBoneMarker(left_arm_, {0.1f, 0.1f, 0});
  // The model as it would be saved. Comparing bytes catches whatever an undo fails to restore, not
  // just positions.
  const auto record = [this] {
    std::vector<uint8_t> bytes;
    CArchive file(&bytes);
    person_.Serialize(file);
    file.Close();
    return bytes;
  };
  // One record is taken before each of the three edits to come: the move, the swing and the
  // deletion.
  std::vector<std::vector<uint8_t>> saved = {record()};
  const CVector3 worn = on_arm.GetWorldPosition();
  const CVector3 shoulder = left_arm_.GetWorldPosition();
  Manipulate(on_arm, Command::kMoveTool);
  DragGizmo({0, 0.37f, 0}, {0, 0.27f, 0});
  EXPECT_THAT(on_arm.GetWorldPosition(), IsPointNear(worn - CVector3{0, 0.1f, 0}, 1e-4));
  // The marker slides on the arm, and the arm itself stays.
  EXPECT_EQ(left_arm_.GetWorldPosition(), shoulder);

  saved.push_back(record());
  ChooseMouseTool(Command::kRotateTool);
  // Two markers are turned by one drag, and a single undo has to bring both back.
  selection_.AddNew(on_root);
  DragGizmo(OnRing(30), OnRing(60));
  EXPECT_THAT(on_root.GetLocalPosition(),
              IsPointNear(TransformPoint({0.6f, 0, 0}, TurnOf(30)), 0.01));
  selection_.RemoveAll();
  selection_.AddNew(on_arm);
  saved.push_back(record());
  // A click on the marker must add no undo, or the count of three below would be off.
  Click(At(on_arm.GetWorldPosition()));  // which moves nothing

  // A marker that was deleted comes back as a copy.
  CSelectObject::DeleteAnswers answers{.bone_markers = true};
  ASSERT_TRUE(selection_.GetAt(0)->Delete(answers));
  // The newest record is compared first: undoing the deletion gives the state after the swing, the
  // next undo that after the move, and the last the beginning.
  for (; !saved.empty(); saved.pop_back()) {
    DocUndo();
    EXPECT_TRUE(record() == saved.back()) << saved.size();
  }
  EXPECT_EQ(DocGetUndoCount(UndoType::kAny), 0);
}

TEST_F(ManipulatorsTest, AViewMovesAndTurnsInEveryWindowAndALineAsAWhole) {
  pane_.AddCustomView("Mine");
  const auto line = std::make_shared<C3DLine>(1, std::vector<CVector3>{});
  line->position = {0, 0.8f, 0};
  // Dragging is done in window 0, while this copy in window 2 is measured, so the change has to
  // reach the other windows.
  const auto& view = static_cast<const CCustomView&>(*pane_.GetWindow(2).GetViews().back());
  for (const bool of_view : {true, false}) {
    selection_.RemoveAll();
    selection_.Add(of_view ? CSelectObject::OfView(*window_.GetViews().back())
                           : CSelectObject::OfLine(line));
    ChooseMouseTool(Command::kMoveTool);
    DragGizmo({0.37f, 0, 0}, {0.57f, 0, 0});
    ChooseMouseTool(Command::kRotateTool);
    DragGizmo(OnRing(30), OnRing(60));
    // The point 1 m along x checks place and turn at once: 0.2 from the move, then 30 degrees,
    // gives about (1.07, 1.3, 0).
    EXPECT_THAT(
        TransformPoint({1, 0, 0}, of_view ? view.GetWorldMatrix() : line->pose),
        IsPointNear(CVector3{0.2f, 0.8f, 0} + TransformNormal({1, 0, 0}, TurnOf(30)), 0.02));
  }
}

struct StandInCharacter : CSkeleton2 {
  // Tools tell a character by its type code, so this is enough to be treated as one without
  // loading a mesh.
  SceneItemType GetTypeCode() const override { return SceneItemType::kSkinnedMesh; }
};

TEST_F(ManipulatorsTest, AShapeScalesInPolygonEditModeAndACharacterNeverToNothing) {
  Manipulate(root_, Command::kScaleTool);
  const CVector3 start = root_.shape.scale;
  // Neither a character nor in polygon-edit mode, so the drag must have no effect.
  DragGizmo({0.4f, 0, 0}, {0.5f, 0, 0});
  EXPECT_EQ(root_.shape.scale, start);
  person_.SetPolygonEditMode(true);
  DragGizmo({0.4f, 0, 0}, {0.5f, 0, 0});
  // 0.1 m along the x arrow adds twice as much, 0.2 of the starting size, and the other two axes
  // keep theirs.
  EXPECT_THAT(root_.shape.scale, IsPointNear(CVector3{start.x * 1.2f, start.y, start.z}, 1e-3));

  for (const float scale : {1.0f, 0.002f}) {  // which may bring a mesh in millimetres to metres
    const auto character = std::make_shared<StandInCharacter>();
    character->SetScale(scale);
    CBone2& hips =
        *character->AddBone(std::make_shared<CBone2>(1, "Hip", CVector3{0, 0.8f, 0}), nullptr);
    Manipulate(hips, Command::kScaleTool);
    // Grabbing a plane scales evenly. Up by 0.1 m gives 1.2 times the start, at either scale.
    DragGizmo({0.05f, 0.05f, 0}, {0.05f, 0.15f, 0});
    EXPECT_NEAR(character->GetScale(), 1.2 * scale, 0.02 * scale);
    // Down by 0.75 m asks for a growth of -1.5, which taken as it is would turn the scale
    // negative.
    DragGizmo({0.05f, 0.05f, 0}, {0.05f, -0.7f, 0});
    EXPECT_GT(character->GetScale(), 0);
  }
}

TEST_F(ManipulatorsTest, AMarkerOfACharacterMovesAlone) {
  const auto character = std::make_shared<StandInCharacter>();
  CBone2& hips =
      *character->AddBone(std::make_shared<CBone2>(1, "Hip", CVector3{0, 0.8f, 0}), nullptr);
  DocAddSkeleton(character);
  CBoneMarker& marker = AddBoneMarker(hips, {0.6f, 0, 0});
  Manipulate(marker, Command::kMoveTool);
  // For a character too, the move goes to the marker and not to the figure.
  DragGizmo({0.37f, 0, 0}, {0.47f, 0, 0});
  EXPECT_THAT(marker.GetLocalPosition(), IsPointNear(CVector3{0.7f, 0, 0}, 1e-4));
}

TEST_F(ManipulatorsTest, TheMoveFormShowsThePositionAndAppliesWhatIsTyped) {
  CMoveModifierDlg& form = GetMouseTools().move.GetForm();
  form.OpenDialog(&pane_);
  Manipulate(root_, Command::kMoveTool);
  DragGizmo({0.37f, 0, 0}, {0.57f, 0, 0});
  // Only y is typed. The 0.2 in x must come from the drag, which proves that the form followed it.
  EnterInto(form.Item(CMoveModifierDlg::kYField), "2");
  EXPECT_THAT(root_.GetWorldPosition(), IsPointNear(CVector3{0.2f, 2, 0}, 1e-3));
  // The form belongs to a tool that outlives this test's pane, so it must not stay open.
  form.Close();
}

TEST_F(ManipulatorsTest, TheTargetLiesBetweenTwoItemsAndABoneAimsOrGoesThere) {
  C3DMarker marker(1, root_.GetWorldPosition() + CVector3{2, 0, 0});
  Manipulate(root_, Command::kTargetTool);
  selection_.AddNew(marker);
  const CVector3 target = root_.GetWorldPosition() + CVector3{0.5f, 0, 0};
  CTargetDlg& form = GetMouseTools().target.GetForm();
  // A quarter of the 2 m between root and marker puts the target 0.5 m from the root.
  TypeInto(form.Item(CTargetDlg::kPercentField), "25");
  form.Item<QPushButton>(CTargetDlg::kCreateButton)->click();
  // Aiming comes before going there, since a bone that stands on the target has no direction to
  // it.
  form.Item<QPushButton>(CTargetDlg::kRotateButton)->click();
  EXPECT_THAT(DirectionOf(root_), IsPointNear(CVector3{1, 0, 0}, 1e-3));
  form.Item<QPushButton>(CTargetDlg::kMoveButton)->click();
  EXPECT_THAT(root_.GetWorldPosition(), IsPointNear(target, 1e-4));
  ChooseMouseTool(Command::kSelectTool);
  EXPECT_FALSE(form.HasWindow());
  // A global that the typed 25 has changed, put back for the tests that follow.
  TargetPercent = 50;
}

}  // namespace
