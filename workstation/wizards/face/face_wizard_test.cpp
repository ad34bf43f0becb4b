/*
 * Walks through the facial wizard by pressing its buttons, and checks the route, the messages and
 * the face that results. Most tests write a take of the worn markers, open the create page on it
 * and pick markers by index with CreateOf, the head's four first. In a standard layout that one
 * step yields the whole face, while a custom face gets its segments one by one. TakeMessages hands
 * over what was said since it was last called, so its place among the steps matters.
 */
#include "workstation/wizards/face/face_wizard.h"

#include <QComboBox>
#include <QTest>
#include <QTreeWidget>
#include <filesystem>
#include <numeric>

#include "workstation/base/app_mode.h"
#include "workstation/base/timeline_values.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/tracking/awaited_progress.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/tracker.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/wizards/testing/face_wizard_fixture.h"
#include "workstation/wizards/testing/stored_model_for_tests.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

TEST_F(FaceWizardTest, TheRouteFollowsTheSourceAndTheType) {
  using enum FaceKind;
  // A row holds the source button, the layout and the pages expected after the template type page.
  // All rows share one run of the wizard, so each must also overwrite the links that the row
  // before left behind.
  const std::tuple<int, FaceKind, std::vector<int>> routes[] = {
      {kFromNewTake, k37Markers, {402, 357, 356}}, {kFromCurrentTake, k23Markers, {403, 356}},
      {kFromNewTake, k33Markers, {404, 357, 356}}, {kFromNewTake, kCustom, {357, 356}},
      {kFromCurrentTake, kCustom, {356}},
  };
  SetCaptureSpace(CaptureSpace::kFullBody);
  // The rows switch between a new take and the current one, so both cameras and a loaded take are
  // needed.
  ConnectCameras();
  document_->LoadFile(WriteTake());
  ASSERT_TRUE(Run(Command::kFaceWizardButton));
  EXPECT_EQ(CurrentCaptureSpace, CaptureSpace::kFacial);
  Press(kNext);
  for (const auto& [source, kind, route] : routes) {
    Press(source);
    Press(kNext);
    EXPECT_FALSE(CanPress(1606));
    ChooseType(kind);
    for (const int page : route) {
      Press(kNext);
      ASSERT_EQ(PageId(), page);
      if (page != FacePage::kCapture) continue;
      ASSERT_NO_FATAL_FAILURE(Record());
    }
    EXPECT_EQ(Find(Creation::kCustomInstructions)->isVisible(), kind == kCustom);
    // One step more than the route is long leads back to the source page. From 356 on the first
    // route that is four steps: 357, 402, 390, 359.
    for (size_t i = 0; i <= route.size(); ++i) Press(kBack);
  }
  ExitWizard();
  // The welcome page switched to the facial space; leaving the wizard has to bring the former one
  // back.
  EXPECT_EQ(CurrentCaptureSpace, CaptureSpace::kFullBody);
  EXPECT_EQ(GetReconstructionSettings().residual, 10);
}

TEST_F(FaceWizardTest, WithoutATakeItSaysWhatIsMissingAndGoesNoFurther) {
  ConnectCameras();
  ASSERT_TRUE(Run(Command::kFaceWizard));
  Press(kNext);
  Press(kFromCurrentTake);
  Press(kNext);
  EXPECT_EQ(PageId(), FacePage::kDataSource);
  EXPECT_THAT(TakeMessages(), ElementsAre(HasSubstr("The project has no take")));
  Press(kFromNewTake);
  GoOnTo(FacePage::kCapture);
  // Next is tried before anything is recorded, and has to stay on the page.
  Press(kNext);
  EXPECT_EQ(PageId(), FacePage::kCapture);
  EXPECT_THAT(TakeMessages(), ElementsAre(HasSubstr("Nothing has been recorded")));
  ASSERT_NO_FATAL_FAILURE(Record());
  Press(kNext);
  EXPECT_EQ(PageId(), FacePage::kCreate);
}

TEST_F(FaceWizardTest, EveryLayoutGivesATemplateWhoseLabelsStay) {
  using enum FaceKind;
  // The numbers are the segments expected under the head and the face kind expected in the saved
  // file.
  for (const auto& [kind, segments, stored_kind] :
       {std::tuple(k23Markers, 11U, 1), {k33Markers, 14, 4}, {k37Markers, 17, 2}}) {
    SCOPED_TRACE(segments);
    document_->OnNewDocument();
    Wear(kind);
    ASSERT_NO_FATAL_FAILURE(GoToCreatePage(kind, WriteTake()));
    CreateOf(cap_);
    ASSERT_NE(Face(), nullptr);
    // The four cap markers were enough to build the face, so pressing the button once more must be
    // refused.
    Press(Creation::kCreate);
    EXPECT_THAT(TakeMessages(), ElementsAre("There are already head markers selected."));
    const CBone2& head = *Face()->GetRootBone();
    EXPECT_EQ(head.GetChildren().size(), segments);
    EXPECT_EQ(Face()->GetMarkerCount(), std::ssize(worn_));
    const CVector3 mesh_origin = TransformPoint(head.shape.position, head.GetWorldMatrix());
    EXPECT_LT(Distance(mesh_origin, {0, 0.8F, 0}), 0.004);

    // A standard layout goes from Labels straight to Polygon, past Freedom and Origin, so two
    // steps are enough.
    Press(kNext);
    Press(kNext);
    ASSERT_EQ(PageId(), FacePage::kPolygon);
    Press(kNext);
    // Samples every fifth frame from 29 on. Markers are paired with the worn ones by name, so
    // their order in the face does not matter.
    for (int frame = 29; frame < kFrames; frame += 5) {
      ASSERT_TRUE(KeepsLabels(*Face(), PlacesByName(*Face()), frame));
    }
    GoOnTo(FacePage::kSave);
    prompt_.files = {folder_ / "face.fct"};
    Press(kFinish);
    // The face just added is the last one, and writing it to a file must leave it unmodified.
    EXPECT_FALSE(document_->GetSkeletons()->IsModified(DocGetSkeletonCount() - 1));
    const StoredModel saved(folder_ / "face.fct");
    EXPECT_EQ(saved.face_kind, stored_kind);
    // Distances between pairs are compared instead of places, so it does not matter where the file
    // puts its origin or how it turns its axes.
    for (const Worn& marker : worn_) {
      for (const Worn& other : worn_) {
        EXPECT_NEAR(Distance(saved.parts.at(marker.name).place, saved.parts.at(other.name).place),
                    Distance(marker.place, other.place), 0.001);
      }
    }
  }
}

TEST_F(FaceWizardTest, MarkersThatAreNoSuchFaceKeepNextOff) {
  // Four markers on the head and 23 on the face take the indices 0 to 26, so the stray gets 27.
  worn_.push_back({"stray", {0.15F, -0.1F, 0}});
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage(FaceKind::k23Markers, WriteTake()));
  const auto hide = [this](const std::vector<int>& places) {
    SceneDirty = true;
    GetRenderObject<CRO3DMarkers>()->Update();
    Select(places);
    Press(Creation::kHideSelected);
  };
  // One marker is too few for a head. Then the head is right, but with 10 hidden along with the
  // stray, the face lacks a marker and is not recognized.
  CreateOf({0});
  hide({10, 27});
  CreateOf(cap_);
  EXPECT_THAT(TakeMessages(),
              ElementsAre("Not enough markers selected", HasSubstr("Could not identify markers.")));
  Press(kBack);
  Press(kNext);
  EXPECT_FALSE(CanPress(kNext));

  ShowFrame(0);
  hide({27});
  CreateOf({0, 1, 2, 3});
  EXPECT_TRUE(CanPress(kNext)) << "only the stray is hidden by now";

  // Two steps back lead over the placement page to the template type page. Choosing the same
  // layout keeps the face; choosing 33 markers drops it, as the page clears a face of another kind
  // when it is left.
  for (const FaceKind kind : {FaceKind::k23Markers, FaceKind::k33Markers}) {
    Press(kBack);
    Press(kBack);
    ChooseType(kind);
    GoOnTo(FacePage::kCreate);
    EXPECT_EQ(CanPress(kNext), kind == FaceKind::k23Markers);
  }
  EXPECT_EQ(Face(), nullptr);
}

// Frames 0 to 2 of the take show no markers at all, so frame 3 is the first that the create page
// can use.
class LateFaceTest : public FaceWizardTest {
 public:
  std::vector<CVector3> MarkersAt(int frame) override {
    return frame < 3 ? std::vector<CVector3>{} : FaceWizardTest::MarkersAt(frame);
  }
};

TEST_F(LateFaceTest, TheCreatePageOpensOnTheFirstFrameThatShowsMarkers) {
  ASSERT_NO_FATAL_FAILURE(OpenCreatePage(FaceKind::k23Markers, WriteTake()));
  // The frame and its points may arrive after the page has opened, so the test waits for both.
  EXPECT_TRUE(WorkUntil([this] {
    return CurrentFrame == 3 && CReconstruct3D::GetPointCount() == std::ssize(worn_);
  }));
}

TEST_F(FaceWizardTest, AMissingMarkerIsNoticedInEveryLayout) {
  for (const FaceKind kind : {FaceKind::k23Markers, FaceKind::k33Markers, FaceKind::k37Markers}) {
    SCOPED_TRACE(static_cast<int>(kind));
    document_->OnNewDocument();
    Wear(kind);
    worn_.pop_back();
    ASSERT_NO_FATAL_FAILURE(GoToCreatePage(kind, WriteTake()));
    CreateOf(cap_);
    EXPECT_THAT(TakeMessages(), ElementsAre(HasSubstr("Could not identify markers.")));
    EXPECT_FALSE(CanPress(kNext));

    // With all markers selected, the message must speak of the selection and not of the marker
    // that is missing.
    std::vector<int> all(worn_.size());
    std::iota(all.begin(), all.end(), 0);
    CreateOf(all);
    EXPECT_THAT(TakeMessages(), ElementsAre(HasSubstr("Select the head markers only.")));
    ExitWizard();
  }
}

TEST_F(FaceWizardTest, TrajectoriesOfA3DTakeCanBeHiddenToo) {
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage(FaceKind::k23Markers, WriteTake()));
  CreateOf(cap_);
  GoOnTo(FacePage::kSave);
  Press(1552);  // "Save Template"
  Press(kFinish);
  // Turns the 2D take into a 3D one, with the new face in the project. The work has to be finished
  // before the take is saved.
  AwaitedProgress progress;
  GetTracker().StartTrajectorize(progress, 0, {});
  ASSERT_TRUE(progress.Await());
  ASSERT_TRUE(document_->SaveFile(folder_ / "face.pt3"));
  document_->OnNewDocument();

  ASSERT_NO_FATAL_FAILURE(GoToCreatePage(FaceKind::k23Markers, folder_ / "face.pt3"));
  GetRenderObject<CRO3DMarkers>()->Update();
  // Marker 3 belongs to the head. The three others still make a head, and 26 of the 27 markers
  // remain.
  Select({3});
  Press(Creation::kHideSelected);
  CreateOf({0, 1, 2});
  ASSERT_NE(Face(), nullptr);
  EXPECT_EQ(Face()->GetMarkerCount(), 26);
}

TEST_F(FaceWizardTest, LabelsAreTypedOrLoadedAndSaved) {
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage(FaceKind::k23Markers, WriteTake()));
  CreateOf(cap_);
  Press(kNext);
  auto* const list = Find<QTreeWidget>(CFaceWizMarkersDlg::kList);
  const auto type = [list](int row, const QString& text) {
    // Editors closed earlier may still wait for their deletion, and findChild could return one of
    // those instead of the new one.
    QApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    const QPoint place = list->visualItemRect(list->topLevelItem(row)).center();
    QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, place);
    auto* const editor = list->viewport()->findChild<QLineEdit*>();
    TypeInto(editor, text);
    return editor;
  };
  // Escape must drop the text and nothing more: no question about leaving the wizard may come up.
  QTest::keyClick(type(5, "Mistake"), Qt::Key_Escape);
  EXPECT_THAT(prompt_.asked, IsEmpty());

  Select(cap_);
  // A face of the four cap markers alone, so its file has fewer labels than the list has rows.
  const auto shorter = CreateBareFace(FaceKind::kCustom, *GetSelectedMarkers(*GetCurrentMarkers()));
  shorter->GetMarker(3)->SetName("Crown");
  WriteModelFile(folder_ / "cut.fct", {"", "", shorter});
  std::filesystem::resize_file(folder_ / "cut.fct",
                               std::filesystem::file_size(folder_ / "cut.fct") - 9);
  WriteModelFile(folder_ / "shorter.fct", {"", "", shorter});
  // The prompts take these in order: two for loading labels, the last for saving on Finish.
  prompt_.files = {folder_ / "cut.fct", folder_ / "shorter.fct", folder_ / "face.fct"};
  Press(CFaceWizMarkersDlg::kLoadLabels);
  EXPECT_THAT(TakeMessages(), ElementsAre(HasSubstr("cut.fct")));
  // A file that cannot be read must leave the labels as they were.
  EXPECT_EQ(list->topLevelItem(3)->text(0), "Head4");
  Press(CFaceWizMarkersDlg::kLoadLabels);
  type(4, "Scar");  // and no Enter

  DocAddSkeleton(shorter);  // which has the same name
  GoOnTo(FacePage::kSave);
  Press(kFinish);
  const auto saved = ReadModelFile(folder_ / "face.fct").model;
  // Label 3 comes from the loaded file and 4 from the editor that was left open. Label 5 lies
  // beyond the loaded labels and was given up with Escape, so it keeps its first name.
  EXPECT_EQ(saved->GetMarker(3)->GetName(), "Crown");
  EXPECT_EQ(saved->GetMarker(4)->GetName(), "Scar");
  EXPECT_EQ(saved->GetMarker(5)->GetName(), "RForehead");
  EXPECT_EQ(DocGetSkeletonCount(), 2);
}

TEST_F(FaceWizardTest, AnotherTakeGetsAFaceOfItsOwn) {
  ConnectCameras();
  const std::string take = WriteTake();
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage(FaceKind::k23Markers, take));
  CreateOf(cap_);
  const auto go_back_to = [this](int page) {
    while (PageId() != page) ASSERT_NO_FATAL_FAILURE(Press(kBack));
  };
  go_back_to(FacePage::kWelcome);
  GoOnTo(FacePage::kCreate);
  EXPECT_TRUE(CanPress(kNext)) << "it is the same take";

  // The second round replaces one recorded take by another, which must drop the face just as the
  // change from a file did.
  for (int recording = 0; recording < 2; ++recording) {
    go_back_to(FacePage::kDataSource);
    Press(kFromNewTake);
    GoOnTo(FacePage::kCapture);
    ASSERT_NO_FATAL_FAILURE(Record());
    Press(kNext);
    ASSERT_NO_FATAL_FAILURE(ShowFrame(0));
    EXPECT_FALSE(CanPress(kNext)) << recording;
    CreateOf(cap_);
    EXPECT_THAT(TakeMessages(), IsEmpty());
    EXPECT_TRUE(CanPress(kNext));
  }
}

TEST_F(FaceWizardTest, ASegmentOfALaterFrameJoinsTheHeadAsItStandsThere) {
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage(FaceKind::kCustom, WriteTake()));
  CreateOf(cap_);
  constexpr int kTurned = 59;
  ASSERT_NO_FATAL_FAILURE(ShowFrame(kTurned));
  Select({6, 7}, kTurned);
  Press(Creation::kCreate);
  EXPECT_THAT(TakeMessages(), IsEmpty());
  ASSERT_EQ(Face()->GetMarkerCount(), 6);
  // Pairs a marker of the face with a worn one. The segment's markers follow the four of the head,
  // so 4 and 5 are the worn 6 and 7. The head was made on an earlier frame, yet it has to stand
  // where frame 59 shows it.
  for (const auto& [marker, place] : {std::pair(0, 0), {3, 3}, {4, 6}, {5, 7}}) {
    EXPECT_LT(Distance(Face()->GetMarker(marker)->position, MarkersAt(kTurned)[place]), 0.001);
  }
}

TEST_F(FaceWizardTest, ACustomFaceGetsItsSegmentsTheirFreedomAndAnOrigin) {
  ASSERT_NO_FATAL_FAILURE(GoToCreatePage(FaceKind::kCustom, WriteTake()));
  CreateOf(cap_);
  CreateOf({6, 25});  // a slip
  DeleteBone(*Face()->GetRootBone()->GetChildren()[0]);
  EXPECT_EQ(Face()->GetMarkerCount(), 4);
  // Without its head the face is gone, and the page notices that a little later.
  DeleteBone(*Face()->GetRootBone());
  EXPECT_TRUE(WorkUntil([this] { return !CanPress(kNext); }));
  EXPECT_THAT(prompt_.asked, IsEmpty());

  // Two of these fail, as two markers make no head and one makes no segment. The other three give
  // the head and its two segments.
  for (const std::vector<int>& places : {std::vector{0, 1}, cap_, {6}, {6, 7}, {25, 26}}) {
    CreateOf(places);
  }
  EXPECT_THAT(TakeMessages(), testing::SizeIs(2));
  // All three are refused: the head exists, 6 and 7 are taken, and in the last set 7 and 25 are.
  for (const std::vector<int>& places : {cap_, {6, 7}, {7, 25, 8}}) CreateOf(places);
  EXPECT_THAT(TakeMessages(), testing::SizeIs(3)) << "a marker has one place in the face";
  CBone2& head = *Face()->GetRootBone();
  ASSERT_EQ(head.GetChildren().size(), 2U);
  EXPECT_EQ(Find<QLabel>(Creation::kDone)->text(), "Head and 2 segments created");
  GoOnTo(FacePage::kFreedom);

  auto* const choice = Find<QComboBox>(CFaceWizDOFDlg::kChoice);
  const auto select = [&](int segment, const QString& shown) {
    GetSelectList().RemoveAll();
    GetSelectList().AddNew(*head.GetChildren()[segment]);
    return WorkUntil([&] { return choice->currentText() == shown; });
  };
  EXPECT_EQ(choice->currentText(), "Large") << "as they are made";
  for (CBone2* const segment : head.GetChildren()) SetFaceFreedom(*segment, kSmallFreedom);
  ASSERT_TRUE(select(1, "Small"));
  // End picks the last entry, "Large", for the selected segment alone; the other one has to stay
  // "Small".
  PressKey(choice, Qt::Key_End);
  const BoneLimits& chin = head.GetChildren()[1]->limits;
  EXPECT_THAT((std::array{chin.max_rest_distance, chin.lower_factor, chin.upper_factor}),
              ElementsAre(0.5F, 0.5F, 2));
  EXPECT_TRUE(select(0, "Small"));
  EXPECT_TRUE(select(1, "Large"));

  Press(kNext);
  EXPECT_THAT(GetSelectList().GetBones(), ElementsAre(head.shared_from_this()));
  ASSERT_TRUE(head.modes.origin_edit);
  // Moves the head's origin, after which the labels must still hold. The places below are the four
  // of the head, then the two pairs of the segments.
  head.SetOffset({0, 0.78F, 0});
  GoOnTo(FacePage::kReview);
  for (int frame = 29; frame < kFrames; frame += 5) {
    ASSERT_TRUE(KeepsLabels(*Face(), {0, 1, 2, 3, 6, 7, 25, 26}, frame));
  }
}

}  // namespace
