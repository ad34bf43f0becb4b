/*
 * Tests selecting, measuring, hiding and deleting by sending mouse and key events to a pane and
 * reading back the selection, the drawn texts and single pixels. In the front view 300 pixels make
 * a metre, with x = 0 at pixel 400 and y = 0 at pixel 540, from which the literal positions
 * follow. Markers have their place in the frame plus one as id. The live tests send camera points
 * through the reconstruction, which runs on its own, so they wait for its result before they look.
 */
#include <QLabel>
#include <QMenu>
#include <random>

#include "workstation/cameras/capture_state.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"
#include "workstation/tracking/tracker.h"
#include "workstation/view3d/testing/tools_for_tests.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;

using SelectingTest = ToolsTest;

// The markers lie at pixels (400, 240), (475, 240) and (550, 90). The first two are 75 pixels
// apart, which is 0.25 m or the 250.0mm that is drawn.
TEST_F(SelectingTest, TwoMarkersShowTheirDistanceAndTheLatestItsValues) {
  AddFrame({{0, 1, 0}, {0.25f, 1, 0}, {0.5f, 1.5f, 0}});
  Click({400, 240});
  Click({475, 240}, Qt::ShiftModifier);
  EXPECT_THAT(DrawnTexts(), IsSupersetOf({"250.0mm", "3D Marker", "2", "0.250, 1.000, 0.000"}));
  // Shift on a marker that is already selected leaves it in, as the three ids after the next click
  // show. With three selected, no distance is drawn any more.
  Click({475, 240}, Qt::ShiftModifier);
  Click({550, 90}, Qt::ControlModifier);
  EXPECT_THAT(SelectedIds(), ElementsAre(1, 2, 3));
  EXPECT_THAT(DrawnTexts(), Not(Contains(testing::EndsWith("mm"))));
  Click({550, 90});
  EXPECT_THAT(SelectedIds(), ElementsAre(3));
  Click({554, 90});  // 13 mm beside it
  EXPECT_THAT(SelectedIds(), IsEmpty());
}

TEST_F(SelectingTest, AClickWithAnUnsteadyHandSelectsWhatItHits) {
  AddFrame({{1, 1, 0}, {1, 1.5f, 0}});
  CSkeleton2& person = AddPerson();
  CBone2& hip = *person.GetRootBone();
  CBone2& chest = BoneOf(person, SegmentCode::kChest);
  DrawFrame();
  // A little beside the middle, as clicks are.
  const QPoint beside(2, 1);
  for (const auto& [at, id] : {std::pair(At(MiddleOf(hip)), hip.GetId()),
                               {At(MiddleOf(chest)), chest.GetId()},
                               {At({1, 1, 0}), 1},
                               {At({1, 1.5f, 0}), 2}}) {
    Mouse(QEvent::MouseButtonPress, at + beside);
    // The mouse goes from (2, 1) beside the middle to (4, 2) and (6, 3) with the button down. So
    // small a movement has to count as a click and not as a rubber band.
    for (const int tremble : {2, 3}) Mouse(QEvent::MouseMove, at + tremble * beside);
    Mouse(QEvent::MouseButtonRelease, at + 3 * beside);
    EXPECT_THAT(SelectedIds(), ElementsAre(id));
  }
}

TEST_F(SelectingTest, ASelectedMarkerBlinks) {
  AddFrame({{0.5f, 1.3f, 0}});
  Click({550, 150});
  EXPECT_THAT(DrawFrame().pixelColor(550, 150), IsColour(0, 255, 255));
  // The blink timer switches the colour while events are processed. The marker is cyan in one
  // phase and white in the other, where the value is -1.
  ASSERT_TRUE(WorkUntil([] { return SelectionBlinkColour == -1; }));
  EXPECT_THAT(DrawFrame().pixelColor(550, 150), IsColour(255, 255, 255));
}

TEST_F(SelectingTest, ARubberBandTakesExactlyWhatIsSeenInsideIt) {
  // A fixed seed gives the same cloud in every run.
  std::mt19937 random(7);
  std::uniform_real_distribution<float> metres(-1, 1);
  std::vector<CVector3> positions(200);
  for (CVector3& position : positions)
    position = {metres(random), metres(random) + 1, metres(random)};
  AddFrame(positions);
  pane_.RunViewCommand(Command::kViewUser);
  C3DView& view = *window_.GetCurrentView();
  // A hundred steps turn the view away from the axes, so that depth matters to where a marker
  // appears and the two projections differ.
  for (int step = 0; step < 100; ++step) view.AutoRotateStep(true);
  const QRectF band(QPointF(250, 130), QPointF(520, 380));

  for (const bool perspective : {true, false}) {
    view.SetPerspective(perspective);
    std::vector<int32_t> inside;
    for (int i = 0; i < std::ssize(positions); ++i) {
      // The expected ids come from projecting each marker on its own, apart from the selecting
      // code. They are in ascending order, and so must the selection be.
      if (band.contains(*view.Project(positions[i]))) inside.push_back(i + 1);
    }
    // With next to nothing inside the band, the comparison below would prove little.
    ASSERT_GT(inside.size(), 20);
    // The same rectangle is drawn from its left and from its right corner, as the direction must
    // not matter.
    for (const QLine drag : {QLine(250, 130, 520, 380), QLine(520, 130, 250, 380)}) {
      Drag(drag.p1(), drag.p2());
      EXPECT_EQ(SelectedIds(), inside) << perspective;
    }
  }
  // A band without height encloses nothing, and without Shift it also drops the earlier selection.
  Drag({250, 130}, {520, 130});
  EXPECT_THAT(SelectedIds(), IsEmpty());
}

// The markers are at x = 100, 400 and 550. The band to 600 takes the second and third, and drawing
// it back to 450 gives up the third but not the first, which was selected before it.
TEST_F(SelectingTest, ARubberBandIsSeenWhileItLastsAndWithShiftTakesBackOnlyItsOwn) {
  ShowRenderObjectType(RenderType::kFloor, false);
  ShowRenderObjectType(RenderType::kAxis, false);
  AddFrame({{-1, 1, 0}, {0, 1, 0}, {0.5f, 1, 0}});
  Click({100, 240});
  Mouse(QEvent::MouseButtonPress, {300, 200}, Qt::ShiftModifier);
  Mouse(QEvent::MouseMove, {600, 300}, Qt::ShiftModifier);
  EXPECT_THAT(SelectedIds(), ElementsAre(1, 2, 3));
  Mouse(QEvent::MouseMove, {450, 300}, Qt::ShiftModifier);
  EXPECT_THAT(SelectedIds(), ElementsAre(1, 2));
  // The cut starts at x = 200, so the band's edges at 300 and 450 are found at 100 and 250. It
  // leaves out the outer markers.
  const QRect band = AreaOf(DrawFrame().copy(200, 0, 300, 600), QColor(77, 77, 77));
  EXPECT_LE((band.topLeft() - QPoint(100, 200)).manhattanLength(), 2);
  EXPECT_LE((band.bottomRight() - QPoint(250, 300)).manhattanLength(), 2);
  Mouse(QEvent::MouseButtonRelease, {450, 300}, Qt::ShiftModifier);
  EXPECT_FALSE(IsRenderObjectTypeInWindow(kAllWindows, RenderType::kSelector));
}

// Stands in for the list widget and registers itself for as long as it lives. It notes the rows it
// is told about, whatever state they are given.
struct NotingMarkerList : MarkerList {
  NotingMarkerList() { SetMarkerList(this); }
  ~NotingMarkerList() override { SetMarkerList(nullptr); }
  void SetListItemState(int row, bool) override { checked.insert(row); }
  void ClearListItemStates() override { checked.clear(); }
  std::optional<HoveredTrack> GetHoveredTrack() const override { return {{1, "Tip"}}; }

  std::set<int> checked;
};

TEST_F(SelectingTest, TrajectoriesGoByTheirRowsInTheMarkerList) {
  C3DTrackStreamArray& takes = *document_->Get3DTakes();
  // Row 0 gets a track that begins at frame 1 and row 1 one that begins at frame 0. At frame 0
  // only the second has a position, so a mix-up of rows would show in the ids.
  for (const int first_frame : {1, 0}) {
    auto track = std::make_unique<C3DTrackStream>(1, "Wand", 2 - first_frame, "Tip");
    track->SetAtGrow(first_frame, C3DTrack(first_frame / 100.0f, CVector3{0.5f, 1.3f, 0}));
    takes.AppendToCurrentTake(std::move(track));
  }
  takes.SetCurrentFrame(0);
  DocSet3DDataActive(true);
  AddFrame({{0, 1, 0}, {0, 1, 0}, {0, 1, 0}});  // unseen
  NotingMarkerList list;
  EXPECT_THAT(DrawnTexts(), Contains("Tip"));

  Drag({100, 100}, {700, 500});
  EXPECT_THAT(SelectedIds(), ElementsAre(2));
  // A drag of 20 by 20 pixels is still too small for a band and leaves row 1 checked. One of 21 by
  // 20 counts, and as it encloses nothing, it clears the list.
  Drag({100, 100}, {120, 120});
  EXPECT_THAT(list.checked, ElementsAre(1));
  Drag({100, 100}, {121, 120});
  EXPECT_THAT(list.checked, IsEmpty());
  Click({550, 150});
  EXPECT_THAT(list.checked, ElementsAre(1));
  Mouse(QEvent::MouseButtonDblClick, {100, 100});
  EXPECT_THAT(list.checked, IsEmpty());

  // A model's label doesn't cover it.
  const auto prop = MakeStageProp();
  prop->SetName("Prop");
  AddModelObject(prop);
  EXPECT_THAT(DrawnTexts(), IsSupersetOf({"Prop", "Tip"}));
  const std::vector<std::string> texts = DrawnTexts();
  // What is drawn later lies on top, so the model's label has to come before the trajectory's.
  EXPECT_LT(std::ranges::find(texts, "Prop"), std::ranges::find(texts, "Tip"));
}

// The track is selected at its place in frame 0. The text must then give the position in the
// current frame, so it has to be looked up anew and not kept from the click.
TEST_F(SelectingTest, ASelectedTrajectoryTellsWhereItIsNow) {
  auto track = std::make_unique<C3DTrackStream>(1, "Wand", 1, "Tip");
  track->SetAtGrow(0, C3DTrack(0, CVector3{0.5f, 1.3f, 0}));
  track->SetAtGrow(1, C3DTrack(0.01f, CVector3{0.5f, 1, 0}));
  C3DTrackStreamArray& takes = *document_->Get3DTakes();
  takes.AppendToCurrentTake(std::move(track));
  takes.SetCurrentFrame(0);
  DocSet3DDataActive(true);
  EXPECT_THAT(DrawnTexts(), Not(Contains("3D Marker")));
  Click({550, 150});
  takes.SetCurrentFrame(1);
  EXPECT_THAT(DrawnTexts(), Contains("0.500, 1.000, 0.000"));
}

class LiveSelectingTest : public StudioTest, public UserAtPane {
 protected:
  // Frames come only now and then, and the markers must not go meanwhile.
  LiveSelectingTest() { CamerasRunning = false; }
  ~LiveSelectingTest() override {
    // The reconstruction stops before the globals that it may read are put back. The ray masks
    // would otherwise stay on for later tests.
    CReconstruct3D::Stop();
    CamerasRunning = true;  // for them to be stopped
    SelectedRaysMask = 0;
    UntrackedRaysMask = 0;
  }
  void MoveMarkerTo(const CVector3& place) {
    Deliver(Show(place));
    // The reconstruction delivers later, so this waits until a marker lies within 2 mm of the
    // place. A failed ASSERT leaves only this helper, without drawing, and the calling test goes
    // on.
    ASSERT_TRUE(WorkUntil([&] {
      const auto frame = DocGet3DMarkerSet(-1);
      return frame != nullptr && frame->FindNearest(place, 0.002f) != nullptr;
    }));
    DrawFrame();
  }
};

TEST_F(LiveSelectingTest, AMarkerStaysSelectedAsItMovesAndShowsARayOfEachCamera) {
  ShowRenderObjectType(RenderType::kRays, true);
  CRORays& rays = *GetRenderObject<CRORays>();
  rays.SetItemChecked(kAllWindows, CRORays::kSelectedItem, true);
  CReconstruct3D::Start();
  CVector3 place{0.2f, 1, 0};
  MoveMarkerTo(place);
  Click(At(place));
  // Five steps of 5 mm take the marker from x = 0.2 to 0.225. The selection has to follow it from
  // frame to frame, although it was clicked only once.
  for (int step = 0; step < 5; ++step) MoveMarkerTo(place += {0.005f, 0, 0});
  ASSERT_EQ(selection_.GetCount(), 1);
  EXPECT_THAT(*selection_.GetPositionAt(0), IsPointNear(place, 0.002));
  // A ray is a line of two vertices, one of them at its camera, hence two for each camera.
  ASSERT_EQ(rays.GetSelectedRays().size(), 2 * kCameras);
  for (int i = 0; i < kCameras; ++i) {
    EXPECT_THAT(rays.GetSelectedRays(),
                Contains(testing::Field(&gfx::Vertex::position,
                                        IsPointNear(DocGetCamera(i)->position, 0.001))));
  }
}

TEST_F(LiveSelectingTest, WhatOnlyOneCameraSeesIsAnUntrackedRayAlsoWithoutAnyMarker) {
  ShowRenderObjectType(RenderType::kRays, true);
  CRORays& rays = *GetRenderObject<CRORays>();
  rays.SetItemChecked(kAllWindows, CRORays::kUntrackedItem, true);
  CReconstruct3D::Start();
  const CVector3 place{0.2f, 1, 0};
  MoveMarkerTo(place);
  EXPECT_THAT(rays.GetUntrackedRays(), IsEmpty());

  // Only device 1 still sees the point, and one camera alone can't fix a place in space.
  Deliver([&](size_t device) { return device == 1 ? Show(place)(device) : Points(); });
  // Waiting for an empty set makes sure that the picture isn't drawn from the previous frame,
  // which still had the marker.
  ASSERT_TRUE(WorkUntil([] { return DocGet3DMarkerSet(-1)->GetCount() == 0; }));
  DrawFrame();
  ASSERT_EQ(rays.GetUntrackedRays().size(), 2u);
  EXPECT_THAT(rays.GetUntrackedRays()[0].position, IsPointNear(DocGetCamera(1)->position, 0.001));
}

TEST_F(SelectingTest, AChildIsPickedWhereItsForearmIsDrawnUnlessOnlyMarkersAreWanted) {
  CSkeleton2& child = AddPerson();
  child.SetScale(1.2f / 1.8f);
  child.BumpReaders();
  const CBone2& forearm = BoneOf(child, SegmentCode::kLeftForearm);
  const QPoint spot = At(MiddleOf(forearm));
  EXPECT_THAT(DrawFrame().pixelColor(spot), Not(IsColour(0, 0, 0)));
  Click(spot);
  EXPECT_EQ(selection_.Find(forearm), 0);
  // 12 pixels are 40 mm at this scale. That is beyond the arm of a figure shrunk to two thirds, so
  // picking has to use the scaled thickness.
  Click(spot + QPoint(0, 12));  // a grown-up's arm would be that thick
  EXPECT_EQ(selection_.GetCount(), 0);

  // With this tool the figure is only drawn translucent and lets clicks through. Going back to the
  // general tool has to undo both.
  ChooseMouseTool(Command::kSelectMarkersTool);
  EXPECT_EQ(FindModelObject(child)->GetDisplayMode(), SkeletonDisplayMode::kTranslucent);
  Click(spot);
  EXPECT_EQ(selection_.GetCount(), 0);
  ChooseMouseTool(Command::kSelectTool);
  EXPECT_EQ(FindModelObject(child)->GetDisplayMode(), SkeletonDisplayMode::kNormal);
}

TEST_F(SelectingTest, TheMeasuringToolTellsDistanceAndAngle) {
  AddFrame({{0, 1, 0}, {0.25f, 1, 0}, {0.5f, 1.5f, 0}});
  ChooseMouseTool(Command::kMeasureTool);
  const QLabel& message = *pane_.findChild<QLabel*>("1055");
  Click({400, 240});
  Click({475, 240}, Qt::ShiftModifier);
  EXPECT_EQ(message.text(), "Distance between 1 and 2 = 250.00 mm");
  // The vectors from the first marker are (0.25, 0) and (0.5, 0.5), which enclose 45 degrees. The
  // first marker clicked is the corner of the angle, so the order of the clicks matters.
  Click({550, 90}, Qt::ShiftModifier);
  EXPECT_EQ(message.text(),
            "Distance between 1 and 2 = 250.00 mm"
            "  Angle between vector (2 - 1) and vector (3 - 1) = 45.00 deg");
  // A plain click leaves a single marker, which has no distance to tell, so the old message must
  // go.
  Click({550, 90});
  EXPECT_EQ(message.text(), "");
}

TEST_F(SelectingTest, ARightClickHidesAndShowsTheBonesOfTheSelectedModel) {
  // Without the floor, a pixel where no bone is drawn is black, which the checks below rely on.
  ShowRenderObjectType(RenderType::kFloor, false);
  CSkeleton2& person = AddPerson();
  const QPoint left = At(MiddleOf(BoneOf(person, SegmentCode::kLeftThigh)));
  const QPoint right = At(MiddleOf(BoneOf(person, SegmentCode::kRightThigh)));
  Click(left, {}, Qt::RightButton);
  EXPECT_EQ(QApplication::activePopupWidget(), nullptr);
  Click(left);
  // A drag with the right button isn't a click, so it opens no menu even though a bone is
  // selected.
  DragMouse(&window_, left, left + QPoint(6, 0), Qt::RightButton);
  EXPECT_EQ(QApplication::activePopupWidget(), nullptr);

  // The choices hide the selected bone, show it alone, hide the whole figure and show it again.
  // Each starts from the result of the one before: the second has to bring back the left thigh
  // that the first took away.
  for (const auto& [choice, shows_left, shows_right] :
       {std::tuple(0, false, true), {1, true, false}, {2, false, false}, {3, true, true}}) {
    Click(left, {}, Qt::RightButton);
    auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_NE(menu, nullptr);
    menu->actions().at(choice)->trigger();
    menu->close();
    const QImage image = DrawFrame();
    EXPECT_EQ(image.pixelColor(left) != Qt::black, shows_left) << choice;
    EXPECT_EQ(image.pixelColor(right) != Qt::black, shows_right) << choice;
  }
}

TEST_F(SelectingTest, AHiddenFigureComesBackAlsoWhenNothingIsSelectedAnyMore) {
  ShowRenderObjectType(RenderType::kFloor, false);
  CSkeleton2& person = AddPerson();
  const QPoint hip = At(MiddleOf(*person.GetRootBone()));
  Click(hip);
  window_.GetCommands().Run(Command::kHideAll);
  // A click beside the figure empties the selection, after which the hidden figure can no longer
  // be selected by clicking.
  Click({20, 500});
  Click(hip);
  ASSERT_THAT(SelectedIds(), IsEmpty()) << "it is out of the markers' way";
  EXPECT_EQ(DrawFrame().pixelColor(hip), Qt::black);

  Click(hip, {}, Qt::RightButton);
  auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  ASSERT_NE(menu, nullptr);
  // The first entry needs a selected bone, the last one doesn't. The menu still opens because
  // something is hidden, and once everything shows again it has no reason to.
  EXPECT_FALSE(menu->actions().front()->isEnabled());
  menu->actions().back()->trigger();
  menu->close();
  EXPECT_NE(DrawFrame().pixelColor(hip), Qt::black);
  Click(hip, {}, Qt::RightButton);
  EXPECT_EQ(QApplication::activePopupWidget(), nullptr);
}

// --- Deleting ---

class DeletingTest : public ToolsTest {
 protected:
  // Notes the question about saving and gives the answer that the test has set. It is kNo unless
  // changed, so that closing an edited model writes no file.
  Answer AskYesNoCancel(const std::string& question) override {
    offered_.push_back(question);
    return answer_;
  }

  std::vector<std::string> offered_;
  Answer answer_ = Answer::kNo;
};

TEST_F(DeletingTest, EachModelIsAskedAboutOnceAndTrackingGoesOn) {
  for (const Answer second : {Answer::kYes, Answer::kNo}) {
    CSkeleton2& person = AddPerson();
    CSkeleton2& prop = AddModel(LoadSkeletonTemplate(SkeletonTemplate::kRigidBody), "Prop");
    // Two bones of one model and one of another make three selected items but only two models, and
    // so only two questions.
    for (CBone2* bone : {person.GetBone(1), person.GetBone(2), prop.GetBone(0)}) {
      selection_.AddNew(*bone);
    }
    GetTracker().Start();
    prompt_.asked.clear();
    prompt_.answers = {Answer::kYes, second};
    PressKey(&window_, Qt::Key_Delete);
    EXPECT_THAT(prompt_.asked, ElementsAre("Close currently selected rigid body?",
                                           "Close currently selected skeleton?"));
    // The rigid body is asked about first and goes in both rounds. The second answer decides about
    // the skeleton, so either nothing or one model is left.
    EXPECT_EQ(DocGetSkeletonCount(), second == Answer::kYes ? 0 : 1);
    EXPECT_EQ(DocGetUndoCount(UndoType::kLastingEdit), 1) << "Undo says that it can't";
    EXPECT_TRUE(GetTracker().IsRunning());
    DrawFrame();
    GetTracker().Stop();
  }
}

TEST_F(DeletingTest, EditsOfAModelAreOfferedForSavingFirst) {
  CSkeleton2& prop = AddModel(LoadSkeletonTemplate(SkeletonTemplate::kRigidBody), "Prop");
  const std::string file = folder_ / "prop.rgb";
  ASSERT_TRUE(document_->SaveFile(file, 0));
  prop.GetRootBone()->SetName("Handle");
  selection_.AddNew(*prop.GetRootBone());
  // Cancelling must leave the model and the selection as they were, since the second round presses
  // Delete without selecting again. Loading the file afterwards proves that the yes did save the
  // new name.
  for (const Answer answer : {Answer::kCancel, Answer::kYes}) {
    answer_ = answer;
    prompt_.answers = {Answer::kYes};
    PressKey(&window_, Qt::Key_Delete);
    EXPECT_EQ(offered_.back(), "Save changes to " + file + "?");
    EXPECT_EQ(DocGetSkeletonCount(), answer == Answer::kCancel ? 1 : 0);
  }
  document_->LoadFile(file);
  EXPECT_EQ(DocHoldSkeleton(0)->GetRootBone()->GetName(), "Handle");
}

TEST_F(DeletingTest, AModelThatAWizardIsMakingStaysWithoutAQuestion) {
  AddPerson();
  const std::shared_ptr<CSkeleton2> made = LoadSkeletonTemplate(SkeletonTemplate::kRigidBody);
  // This model isn't in the document, which holds only the person. Delete has to pass it over
  // instead of asking or closing something else.
  selection_.AddNew(*made->GetRootBone());
  PressKey(&window_, Qt::Key_Delete);
  EXPECT_THAT(prompt_.asked, IsEmpty());
  EXPECT_EQ(DocGetSkeletonCount(), 1);
}

TEST_F(DeletingTest, AnEditedSkeletonLosesOnlyItsSelectedBones) {
  CSkeleton2& person = AddPerson();
  person.editing = true;
  CBone2& forearm = BoneOf(person, SegmentCode::kLeftForearm);
  // The forearm, its marker and its parent overlap, because removing the upper arm takes along
  // what hangs from it. None of them may be touched again once it is gone.
  selection_.AddNew(forearm);
  selection_.AddNew(AddBoneMarker(forearm, {}));
  selection_.AddNew(*forearm.GetParent());
  PressKey(&window_, Qt::Key_Delete);
  EXPECT_EQ(person.GetBones().FindByCode(SegmentCode::kLeftUpperArm), nullptr);
  EXPECT_NE(person.GetBones().FindByCode(SegmentCode::kRightUpperArm), nullptr);
  EXPECT_EQ(selection_.GetCount(), 0);
  // Drawing shows that nothing still refers to the removed bones.
  DrawFrame();

  selection_.AddNew(*person.GetRootBone());
  PressKey(&window_, Qt::Key_Delete);
  // A skeleton can't lose its last bone, so one remains even when the root is deleted.
  EXPECT_EQ(person.GetBoneCount(), 1);
  EXPECT_THAT(prompt_.asked, IsEmpty());
}

TEST_F(DeletingTest, BoneMarkersGoOnlyWithTheAssignmentToolAndComeBackWithUndo) {
  CBone2& root = *AddPerson().GetRootBone();
  for (const float x : {0.5f, 0.7f}) selection_.AddNew(AddBoneMarker(root, {x, 0, 0}));
  // With the tool that is active at the start, the key leaves the markers alone; the first round
  // below still finds both.
  PressKey(&window_, Qt::Key_Delete);
  ChooseMouseTool(Command::kAssignTool);
  prompt_.answers = {Answer::kNo, Answer::kYes};
  // The first answer is no and keeps both markers, the second is yes and removes both.
  for (const int left : {2, 0}) {
    PressKey(&window_, Qt::Key_Delete);
    EXPECT_EQ(root.GetMarkerCount(), left);
    EXPECT_EQ(selection_.GetCount(), left);
  }
  EXPECT_THAT(prompt_.asked, testing::Each("Delete the selected 2 control marker(s)?"));
  DocUndo();
  // The two markers come back after two undos.
  DocUndo();
  EXPECT_EQ(root.GetMarkerCount(), 2);
}

TEST_F(DeletingTest, KeepingAViewEndsItThereAndADeletedOneLeavesEveryWindow) {
  selection_.AddNew(*AddPerson().GetRootBone());
  pane_.AddCustomView("Mine");
  C3DWnd& other = pane_.GetWindow(1);
  other.GetCommands().Run(Command::kFirstListedView);
  selection_.AddNew(*window_.GetViews().back());
  // With no answer prepared, the question isn't agreed to. The deletion ends there, so the bone
  // that is also selected brings no second question.
  EXPECT_FALSE(selection_.DeleteSelected());
  EXPECT_THAT(prompt_.asked, ElementsAre("Delete currently selected view?"));

  prompt_.answers = {Answer::kYes, Answer::kNo};
  // The view goes and the skeleton stays. That still counts as a deletion, and the root bone
  // remains selected.
  EXPECT_TRUE(selection_.DeleteSelected());
  EXPECT_EQ(other.GetCurrentView()->GetName(), "User");
  EXPECT_EQ(other.GetViews().size(), C3DView::kPresetCount);
  EXPECT_EQ(selection_.GetCount(), 1);
}

TEST_F(DeletingTest, AModelThatIsFollowedAndManipulatedCanBeClosed) {
  CBone2& root = *AddPerson().GetRootBone();
  EXPECT_FALSE(window_.GetCommands().GetState(Command::kFollow).enabled);
  selection_.AddNew(root);
  ChooseMouseTool(Command::kMoveTool);
  pane_.RunViewCommand(Command::kFollow);
  const CVector3 eye = window_.GetCurrentView()->GetEye();
  // The tool is given the place where the bone shall be, 0.3 m to the side. A following view must
  // move its eye by the same amount.
  GetMouseTools().move.ApplyVector(root.GetWorldPosition() + CVector3{0.3f, 0, 0});
  DrawFrame();
  EXPECT_THAT(window_.GetCurrentView()->GetEye(), IsPointNear(eye + CVector3{0.3f, 0, 0}, 1e-4));

  // The mouse rests on a handle of the moving tool when its bone is deleted, so both the tool and
  // the following view have to let go of the bone before the next picture.
  Hover(At(root.GetWorldPosition() + CVector3{0, 0.3f, 0}));
  DocDeleteSkeleton(0);
  DrawFrame();
  EXPECT_EQ(ManipulatedItem(), nullptr);
  EXPECT_FALSE(window_.GetCurrentView()->IsFollowing());
  // The handle that the mouse was over doesn't stand in the way of the next click.
  CBone2& thigh = BoneOf(AddPerson(), SegmentCode::kLeftThigh);
  Click(At(MiddleOf(thigh)));
  EXPECT_EQ(selection_.Find(thigh), 0);
}

}  // namespace
