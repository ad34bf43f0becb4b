#include "workstation/wizards/rigid-body/rigid_body_wizard.h"

#include <QLabel>
#include <QLineF>

#include "workstation/base/testing/small_disk_for_tests.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/view3d/pane/window.h"
#include "workstation/view3d/views/view.h"
#include "workstation/wizards/frame/take_files.h"
#include "workstation/wizards/testing/rigid_body_wizard_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST_F(RigidBodyWizardTest, MakesATrackedBodyWithItsOriginOnAMarker) {
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage());
  Select({0, 1});
  // Selected too, but not part of the shown frame, so it must not make up the third marker that is
  // missing.
  C3DMarker of_another_frame(9999, {0, 2, 0});
  GetSelectList().AddNew(of_another_frame);
  Press(kCreateButton);
  EXPECT_THAT(TakeMessages(), ElementsAre("Not enough markers selected"));
  EXPECT_FALSE(CanPress(kNext));

  TypeInto(Find(kName), "Club");
  CreateBody();
  TypeInto(Find(kName), "Bat");
  const CBone2& bone = *Body().GetRootBone();
  // Until the user sets it, the origin lies amid the four markers.
  EXPECT_LT(Distance(bone.GetWorldPosition(), {0.015F, 1.0275F, 0.0425F}), 2e-4);
  std::vector<CVector3> places;
  for (const auto& marker : Body().GetMarkers()) {
    // The size of places is the index of the marker at hand, and picked_ turns that into its index
    // in the frame. After the push the same size is the number in the name, so the first marker is
    // "root1".
    EXPECT_LT(Distance(marker->position, MarkersAt(0)[picked_[places.size()]]), 2e-4);
    places.push_back(marker->position);
    EXPECT_EQ(marker->GetName(), "root" + std::to_string(places.size()));
  }

  Press(kNext);
  // None and two are refused with a message each; the single marker 3 is accepted without one.
  for (const std::vector<int>& selection : {std::vector<int>{}, {0, 1}, {3}}) {
    Select(selection);
    Press(kSetOrigin);
  }
  EXPECT_THAT(TakeMessages(), ElementsAre("No marker selected", "More than one marker selected"));
  // Setting the origin moves the bone but none of the markers.
  for (int i = 0; i < 4; ++i) EXPECT_LT(Distance(Body().GetMarker(i)->position, places[i]), 1e-5);
  EXPECT_TRUE(bone.modes.origin_edit);

  Press(kNext);
  ChoosePolygon(3);
  Press(kNext);
  // Leaving the origin and polygon pages has to end their edit modes.
  EXPECT_FALSE(bone.modes.origin_edit || bone.modes.polygon_edit);
  for (const int frame : {10, 40, 59}) ASSERT_TRUE(KeepsLabels(Body(), picked_, frame));
  // The origin was put on marker 3 in frame 0 and has to follow it through the take.
  EXPECT_LT(Distance(Body().GetRootPosition(), MarkersAt(59)[3]), 0.001);
  EXPECT_EQ(Find<QLabel>(1044)->text(), "59");  // the timeline's counter

  Press(kNext);
  prompt_.files = {folder_ / "bat.rgb"};
  Press(kFinish);
  const auto saved = ReadModelFile(folder_ / "bat.rgb").model;
  EXPECT_EQ(saved->GetName(), "Bat");
  EXPECT_EQ(saved->mesh_id, 298);
  // Marker 2 of the body is the one that carries the origin, so its place relative to the bone is
  // zero.
  EXPECT_LT(saved->GetMarker(2)->GetLocalPosition().Length(), 1e-5);
  ASSERT_EQ(DocGetSkeletonCount(), 1);
  SetAppMode(AppMode::kEdit);
  EXPECT_TRUE(KeepsLabels(*DocHoldSkeleton(0), picked_, 45));
  EXPECT_FALSE(document_->GetSkeletons()->IsModified(0)) << "closing it would ask to save it";
  document_->SaveFile(folder_ / "again.rgb", 0);
  // Saving the document's copy gives the same bytes, so nothing was lost between the wizard and
  // the document.
  EXPECT_EQ(ContentOf(folder_ / "again.rgb"), ContentOf(folder_ / "bat.rgb"));
  EXPECT_THAT(prompt_.told, IsEmpty());
}

// A pole along the x axis. Its first three markers lie within 5 mm of one line, which still counts
// as lying on it; the fourth stands 3 cm above.
class PoleWizardTest : public RigidBodyWizardTest {
 public:
  std::vector<CVector3> MarkersAt(int) override {
    return {{0, 1, 0}, {0.1F, 1, 0.005F}, {0.4F, 1, 0}, {0.2F, 1.03F, 0}};
  }
};

TEST_F(PoleWizardTest, MarkersOnOneLineAreNoticed) {
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage());
  for (const std::vector<int>& markers : {std::vector{0, 1, 2}, {0, 1, 2, 3}}) {
    Select(markers);
    Press(kCreateButton);
    // The three in line bring the warning. With the fourth added there is none, since it shows how
    // the pole turns.
    EXPECT_EQ(TakeMessages().size(), markers.size() == 3 ? 1U : 0U);
    EXPECT_TRUE(CanPress(kNext)) << "its place can be tracked";
  }
}

TEST_F(RigidBodyWizardTest, TheViewFramesThePropAndNoReflectionFarFromIt) {
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage());
  const C3DWnd& window = *Wizard().GetViewWindow(0);
  const auto is_in_sight = [&](const CVector3& marker) {
    const std::optional<QPointF> at = window.GetCurrentView()->Project(marker);
    return at && QRectF(window.rect()).contains(*at);
  };
  constexpr int kReflection = 4;
  // The view may need some time to get there, so the condition is tried while the application goes
  // on working.
  EXPECT_TRUE(WorkUntil([&] { return !is_in_sight(MarkersAt(0)[kReflection]); }));
  for (const int marker : picked_) EXPECT_TRUE(is_in_sight(MarkersAt(0)[marker])) << marker;

  // Then it steps back for the axes of the origin.
  const auto size_of_prop = [&] {
    const auto& view = *window.GetCurrentView();
    return QLineF(*view.Project(MarkersAt(0)[0]), *view.Project(MarkersAt(0)[1])).length();
  };
  const qreal size = size_of_prop();
  CreateBody();
  Press(kNext);
  // A smaller picture of the same two markers means that the view has moved away.
  EXPECT_TRUE(WorkUntil([&] { return size_of_prop() < 0.9 * size; }));
}

TEST_F(RigidBodyWizardTest, TheOriginLiesOnItsMarkerInWhateverFrameThatIsChosen) {
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage());
  CreateBody();
  // Making a body must leave the selection as it is, or the second press would find too few
  // markers.
  for (int again = 0; again < 2; ++again) Press(kCreateButton);  // with the same selection
  EXPECT_THAT(TakeMessages(), IsEmpty());
  Press(kNext);
  // The body was made in frame 0, so it has to be put onto the markers of frame 59 before the
  // origin can be set there.
  ASSERT_NO_FATAL_FAILURE(ShowFrame(59));
  Select({3}, 59);
  Press(kSetOrigin);
  EXPECT_THAT(TakeMessages(), IsEmpty());
  EXPECT_LT(Distance(Body().GetRootPosition(), MarkersAt(59)[3]), 0.001);
  for (int i = 0; i < 4; ++i) {
    EXPECT_LT(Distance(Body().GetMarker(i)->position, MarkersAt(59)[picked_[i]]), 0.001);
  }
}

TEST_F(RigidBodyWizardTest, OnlyAMeshThatCanBeReadReplacesTheFormer) {
  constexpr int kStick = 2, kImport = 5;
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage());
  CreateBody();
  Press(kNext);
  Press(kNext);
  ChoosePolygon(kStick);
  // Breaks off after the three corners. As "cut.x" it can't be read; with the face and the closing
  // brace added it becomes the complete "large.x".
  const std::string mesh = "xof 0303txt 0032\nMesh { 3; 0.0;0.0;0.0;, 0.0;4.0;0.0;, 3.0;0.0;0.0;;";
  WriteContent(folder_ / "cut.x", mesh);
  WriteContent(folder_ / "large.x", mesh + " 1; 3;0,1,2;; }\n");

  prompt_.files = {folder_ / "cut.x"};
  ChoosePolygon(kImport);
  // The list held one file name and the call before has used it up, so this request is answered
  // with none. That must change nothing and bring no message.
  ChoosePolygon(kImport);  // cancelled
  EXPECT_THAT(TakeMessages(), ElementsAre(HasSubstr("cut.x")));
  EXPECT_EQ(Body().mesh_id, 245);
  EXPECT_EQ(Find<QListWidget>(PolygonPage::kList)->currentRow(), kStick);

  prompt_.files = {folder_ / "large.x"};
  ChoosePolygon(kImport);
  EXPECT_EQ(Body().mesh_path, folder_ / "large.x");
  // The longest side of the mesh is 4.0, which this scale brings down to 0.8.
  EXPECT_FLOAT_EQ(Body().GetRootBone()->shape.scale.x, 0.2F);

  std::filesystem::copy_file(folder_ / "large.x", folder_ / "other.x");
  prompt_.files = {folder_ / "other.x"};
  auto* const list = Find<QListWidget>(PolygonPage::kList);
  const QPointF entry = list->visualItemRect(list->item(kImport)).center();
  // A press and release on one spot is a click. The import entry is current already, so choosing
  // it again has to ask for another file although the row doesn't change.
  DragMouse(list->viewport(), entry, entry);
  QApplication::processEvents();
  EXPECT_EQ(Body().mesh_path, folder_ / "other.x");

  ChoosePolygon(kStick);
  // A built-in shape drops the path and the scale of the imported one.
  EXPECT_EQ(Body().mesh_path, "");
  EXPECT_EQ(Body().GetRootBone()->shape.scale.x, 1);
  EXPECT_EQ(Find<QLabel>(PolygonPage::kChosenName)->text(), "Stick");
  // Two for the file that was cut short, counting the cancelled one, and one each for "large.x"
  // and "other.x".
  EXPECT_EQ(prompt_.file_requests.size(), 4U);
  EXPECT_THAT(prompt_.told, IsEmpty());
}

TEST_F(RigidBodyWizardTest, ARecordedBodyOutlastsATakenNameAndAFullDisk) {
  // One of these is in lower case, to show that names are compared without regard to case: neither
  // "Rigid Body" nor "Rigid Body1" is free, so 2 is the next number.
  for (const char* const name : {"Rigid Body1", "rigid body"}) {
    const auto other = std::make_shared<CSkeleton2>();
    other->SetName(name);
    DocAddSkeleton(other);
  }
  ConnectCameras();
  ASSERT_TRUE(Run(Command::kRigidBodyWizardButton));
  Press(kNext);
  Press(kNext);
  ASSERT_NO_FATAL_FAILURE(Record());
  Press(kNext);
  ASSERT_NO_FATAL_FAILURE(ShowFrame(5));
  EXPECT_EQ(Find<QLineEdit>(kName)->text(), "Rigid Body2");
  CreateBody();
  while (PageId() != RigidBodyPage::kSave) ASSERT_NO_FATAL_FAILURE(Press(kNext));

  TypeInto(Find(kSavedName), "Rigid Body1");
  Press(kFinish);
  EXPECT_THAT(TakeMessages(), ElementsAre("Please enter a different name."));
  TypeInto(Find(kSavedName), "Bat");
  // The typed name has to survive leaving the page and coming back.
  Press(kBack);
  Press(kNext);
  EXPECT_EQ(Find<QLineEdit>(kSavedName)->text(), "Bat");
  // One name for each press of Finish: the first file fails on the full disk, the second is
  // written once that is gone.
  prompt_.files = {folder_ / "full.rgb", folder_ / "bat.rgb"};
  {
    // It lasts until the end of this block, so the next press of Finish finds room again.
    const SmallDisk disk(100);
    Press(kFinish);
  }
  EXPECT_THAT(TakeMessages(), ElementsAre(HasSubstr("full.rgb")));
  Find<QLineEdit>(kSavedName)->clear();
  Press(kFinish);
  EXPECT_THAT(TakeMessages(), IsEmpty());
  // An empty name must not leave a lone underscore before the extension of the suggested file.
  EXPECT_EQ(prompt_.file_requests.back().path.find("_."), std::string::npos);
  // The two that were there before and the new one.
  ASSERT_EQ(DocGetSkeletonCount(), 3) << "a nameless one, too";
  EXPECT_EQ(DocGetSkeletonTitle(2), "");
  EXPECT_EQ(ReadModelFile(folder_ / "bat.rgb").model->GetMarkerCount(), 4);
}

// --- The project's own takes ---

class ProjectWithTakes : public RigidBodyWizardTest {
 protected:
  // Two takes, of which the first is current, and a wizard that has recorded a third.
  void RecordBesideThem() {
    ConnectCameras();
    for (int i = 0; i < 2; ++i) document_->LoadFile(WriteTake(), i, i == 0);
    ASSERT_TRUE(Run(Command::kRigidBodyWizard));
    Press(kNext);
    Press(kNext);
    ASSERT_NO_FATAL_FAILURE(Record());
    Press(kNext);
    ASSERT_EQ(PageId(), RigidBodyPage::kCreate);
    ASSERT_EQ(DocGet2DTakeCount(), 3);
  }
  // Of the first camera, as it is shown.
  static float Height() { return DocGetCamera(0)->Shown().position.y; }
  // The live ones stand one metre higher than those of the take, whose height is returned.
  float ShowATakeBesideHigherCameras() {
    ConnectCameras();
    const float own = Height();
    // Ends at the first index for which there is no camera.
    for (int i = 0; const auto camera = DocGetCamera(i); ++i) {
      camera->ApplyGroundPlane(CMatrix4(), 1, 1);
    }
    // Loaded after the live cameras were raised, so that the two calibrations differ by one metre
    // and Height tells which is shown.
    document_->LoadFile(WriteTake());
    return own;
  }
  void ExpectTheFirstTake() {
    EXPECT_EQ(DocGet2DTakeCount(), 2);
    EXPECT_EQ(DocGet2DCurrentTakeIndex(), 0);
    // The right index alone doesn't prove that the take can be played, so a frame is fetched and
    // the length of the stream is compared.
    DocSetPlaybackTime(0.1F);
    ASSERT_NE(DocGet2DCurrentFrame(), nullptr);
    EXPECT_EQ(document_->Get2DTakes()->GetTakeStream().GetCount(), kFrames);
  }
};

TEST_F(ProjectWithTakes, IsPlayedAgainAfterAWizardThatRecorded) {
  ASSERT_NO_FATAL_FAILURE(RecordBesideThem());
  ExitWizard();
  ExpectTheFirstTake();
}

TEST_F(ProjectWithTakes, KeepsBothCalibrationsWhenAnotherIsCancelled) {
  const float own = ShowATakeBesideHigherCameras();
  ASSERT_EQ(CurrentAppMode, AppMode::kEdit);
  EXPECT_FLOAT_EQ(Height(), own);
  ASSERT_TRUE(Run(Command::kCalibrationWizard));
  Press(kNext);  // to the list of connected cameras
  ExitWizard();
  EXPECT_FLOAT_EQ(Height(), own);
  SetAppMode(AppMode::kCapture);
  // Capture mode shows the live cameras and edit mode those of the take; neither height may have
  // changed through the cancelled wizard.
  EXPECT_FLOAT_EQ(Height(), own + 1);
  SetAppMode(AppMode::kEdit);
  EXPECT_FLOAT_EQ(Height(), own);
}

TEST_F(ProjectWithTakes, IsSavedWithoutWhatAWizardHasRecordedForItself) {
  ASSERT_NO_FATAL_FAILURE(RecordBesideThem());
  const std::string project = folder_ / "project.mcp";
  document_->SaveFile(project);
  // The wizard's own recording must not be written beside the project.
  EXPECT_FALSE(std::filesystem::exists(folder_ / "untitled.pt2"));
  EXPECT_EQ(DocGet2DTakeCount(), 3) << "the wizard goes on with it";
  ExitWizard();
  ExpectTheFirstTake();
  ASSERT_TRUE(document_->OnOpenDocument(project));
  ExpectTheFirstTake();
}

TEST_F(ProjectWithTakes, GivesTheLiveCalibrationToWhatAWizardRecordsWhileATakeWithItsOwnIsShown) {
  const float own = ShowATakeBesideHigherCameras();
  ASSERT_TRUE(Run(Command::kRigidBodyWizard));
  Press(kNext);
  Press(kNext);
  ASSERT_NO_FATAL_FAILURE(Record());
  Press(kNext);
  // The recording came from the live cameras, so their height applies although the project's take
  // has another.
  EXPECT_FLOAT_EQ(Height(), own + 1);
  prompt_.files = {folder_ / "recorded.pt2"};
  EXPECT_TRUE(SaveScratchTake("Save", ""));
  document_->SaveFile(folder_ / "project.mcp");
  ExitWizard();
  EXPECT_FLOAT_EQ(Height(), own);

  ASSERT_TRUE(document_->OnOpenDocument(folder_ / "project.mcp"));
  // The project holds its own take alone, with its own calibration.
  EXPECT_EQ(DocGet2DTakeCount(), 1);
  EXPECT_FLOAT_EQ(Height(), own);
  document_->LoadFile(folder_ / "recorded.pt2", 1);
  // The live calibration was saved within the recorded take and comes back with it.
  EXPECT_FLOAT_EQ(Height(), own + 1);
}

TEST_F(ProjectWithTakes, IsWhatTheWizardUsesOnceThatIsChosen) {
  ASSERT_NO_FATAL_FAILURE(RecordBesideThem());
  // Back over the capture page to the choice of data, with a recording already made.
  Press(kBack);
  Press(kBack);
  Press(kFromCurrentTake);
  Press(kNext);
  ASSERT_EQ(PageId(), RigidBodyPage::kCreate);
  // Choosing the project's take gives up the recording, so two takes are left.
  ExpectTheFirstTake();
}

}  // namespace
