/*
 * Simulates a performer with a marker suit for tests of the skeleton wizard and drives the wizard
 * from its start to the assigned skeleton. Dress builds the performer from a standard template and
 * alters its proportions, and MarkersAt poses it for a frame and reads off the markers. The
 * performer keeps the pose of the latest MarkersAt call, which WornOn and Follows rely on.
 */
#pragma once

#include <QLabel>
#include <QSpinBox>

#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/wizards/shared/current_markers.h"
#include "workstation/wizards/skeleton/fitting_pages.h"
#include "workstation/wizards/skeleton/height_page.h"
#include "workstation/wizards/skeleton/layout_page.h"
#include "workstation/wizards/skeleton/skeleton_run.h"
#include "workstation/wizards/skeleton/skeleton_wizard.h"
#include "workstation/wizards/skeleton/t_pose_pages.h"
#include "workstation/wizards/testing/model_wizard_fixture.h"

// A performer of 1.65 m with long thighs, who holds a T-pose and then lowers the left arm, before
// four calibrated cameras.
class SkeletonWizardTest : public ModelWizardTest {
 protected:
  SkeletonWizardTest() {
    parts_.edit_skeleton = [this](WizardFrame&, int index) {
      EditSkeletonInWizard(Wizard(), index);
    };
    PlaceCameras({{4, 2, 1}, {-1, 2.5F, 4}, {-4, 3, -1.5F}, {1, 1, -4}}, {0, 1, 0});
    Dress(36);
  }
  // The hook captures this fixture, so it is removed before the fixture goes.
  ~SkeletonWizardTest() override { parts_.edit_skeleton = nullptr; }

  // The layout is also the number of markers, which Follows checks; any value but 34 and 36
  // selects the suit of 38. It must be set before GoToSourcePage, which picks the matching button.
  void Dress(int layout) {
    layout_ = layout;
    performer_ = LoadSkeletonTemplate(layout == 34   ? SkeletonTemplate::kBody34Markers
                                      : layout == 36 ? SkeletonTemplate::kBody36Markers
                                                     : SkeletonTemplate::kBody38Markers);
    // The factor is about 0.917. The thighs are lengthened afterwards, so the scale doesn't shrink
    // the added 0.04.
    performer_->SetScale(165.0F / 180);
    for (const SegmentCode code : {SegmentCode::kLeftThigh, SegmentCode::kRightThigh}) {
      CBone2& thigh = *performer_->GetBones().FindByCode(code);
      const CVector3 longer{0, -0.04F, 0};
      // The vector points down, with y at -0.04, so subtracting it makes the bone longer by 0.04.
      // The thigh's markers move down by as much.
      thigh.SetLength(thigh.GetLength() - longer.y);
      for (const auto& marker : thigh.GetMarkers()) {
        marker->SetLocalPosition(marker->GetLocalPosition() + longer);
      }
    }
    CBone2& hip = *performer_->GetRootBone();
    // The hip goes up by the 0.04 that the thighs gained, which keeps the feet at their height.
    // The sideways shift and the turn of 0.5 radians, about 29 degrees, take the performer away
    // from the template's own place.
    hip.SetAllPoses(hip.GetOffset() + CVector3{0.2F, 0.04F, -0.1F},
                    QuaternionFromMatrix(CMatrix4::RotationY(0.5F)));
  }

  // Poses the performer too.
  std::vector<CVector3> MarkersAt(int frame) override {
    // The arm's angle is 0 up to frame 30, 0.3 radians at frame 40 and 0.87 at frame 59. With
    // ends_in_t_pose_ it starts at 0.9 and reaches 0 at frame 30.
    const int from_t_pose = frame - kFrames / 2;
    const float lowered =
        0.03F * static_cast<float>(std::max(ends_in_t_pose_ ? -from_t_pose : from_t_pose, 0));
    performer_->GetBones()
        .FindByCode(SegmentCode::kLeftUpperArm)
        ->SetRotation(QuaternionFromMatrix(CMatrix4::RotationZ(lowered)));
    CBone2& hip = *performer_->GetRootBone();
    // The divisor is 0.9, so walk_ is scaled by 0 to 1 along with the arm. Starting from the
    // reference offset keeps repeated calls from adding up.
    hip.SetPosePosition(hip.reference.offset + walk_ * (lowered / (0.03F * kFrames / 2)));
    // Strays come first, so the performer's first marker has the place strays_.size().
    std::vector<CVector3> markers = strays_;
    for (const auto& marker : performer_->GetMarkers()) markers.push_back(marker->position);
    return markers;
  }

  std::shared_ptr<C3DMarkerSet> FrameAt(int frame) {
    auto markers = std::make_shared<C3DMarkerSet>();
    // These markers are exact and don't pass through the cameras. They are numbered from 1, strays
    // included.
    for (const CVector3& place : MarkersAt(frame)) {
      markers->AddMarker(std::make_shared<C3DMarker>(markers->GetCount() + 1, place));
    }
    return markers;
  }

  void GoToSourcePage() {
    ASSERT_TRUE(Run(Command::kSkeletonWizard));
    Press(kNext);
    Press(layout_ == 34 ? 1026 : layout_ == 36 ? 1032 : 1029);
    Press(CSkelWizSelTypeDlg::kSkipInstructions);
    Press(kNext);
  }
  void GoToHeightPage(const std::string& take) {
    GoToSourcePage();
    Press(CSkelWizTPoseSourceDlg::kOtherFile);
    TypeInto(Find(CSkelWizTPoseSourceDlg::kFileField), QString::fromStdString(take));
    // With a file as the source, the wizard goes past the capture page straight to the height
    // page.
    Press(kNext);
    ASSERT_EQ(PageId(), SkeletonPage::kHeight);
  }
  // From the height page to the assign page.
  void FitAndAssign(const QString& height = "165") {
    EnterInto(Find(CSkelWizHeightDlg::kHeight.centimetres), height);
    Press(kNext);
    ASSERT_TRUE(WaitForStatus("T-Pose Found"));
    Press(CSkelWizFitDlg::kFit);
    Press(kNext);
    // The assign page watches for the T-pose anew, so a second wait is needed before assigning.
    ASSERT_TRUE(WaitForStatus("T-Pose Found"));
    Press(CSkelWizAssignDlg::kAutoAssign);
  }
  bool WaitForStatus(const QString& text) {
    // The label is looked up once, on the page that is open now, so call this after changing
    // pages.
    const QLabel* const status = Find<QLabel>(TPoseWatchPage::kStatus);
    if (WorkUntil([&] { return status->text() == text; })) return true;
    ADD_FAILURE() << "The status is " << status->text().toStdString();
    return false;
  }

  // Whether the tracker gets every marker of the model onto one that the performer wears on that
  // bone.
  testing::AssertionResult Follows(CSkeleton2& model, int frame) {
    // Called only to pose the performer, so that WornOn compares with this frame.
    MarkersAt(frame);
    std::string astray;
    WorkUntil([&] {
      Wizard().GoToFrame(frame);
      const std::lock_guard guard(model.GetLock());
      // The text starts afresh on each try, so a failure reports only what was wrong in the last
      // one.
      astray = model.GetMarkerCount() == layout_ ? "" : "their number ";
      for (const auto& marker : model.GetMarkers()) {
        const C3DMarker* const seen = marker->GetAssignedMarker();
        if (seen == nullptr) astray += marker->GetName() + " (lost) ";
        // A marker may sit on another one of the same bone; only a different bone counts as
        // astray.
        if (seen != nullptr && WornOn(seen->position) != marker->GetBone()->code) {
          astray += marker->GetName() + " ";
        }
      }
      return astray.empty();
    });
    return testing::AssertionResult(astray.empty())
           << astray << "among " << GetCurrentMarkers()->GetCount();
  }
  SegmentCode WornOn(const CVector3& place) const {
    for (const auto& worn : performer_->GetMarkers()) {
      // The first worn marker within 0.01 decides. A stray further than that from all of them
      // gives kUnknown, which Follows then reports unless the model's bone has that code too.
      if (Distance(worn->position, place) < 0.01F) return worn->GetBone()->code;
    }
    return SegmentCode::kUnknown;
  }

  CSkeleton2& Skeleton() { return *Wizard().GetWizardModel(CWizardMainDlg::Slot::kSkeleton); }
  CBone2& Bone(SegmentCode code) { return *Skeleton().GetBones().FindByCode(code); }
  int Shown(int field) { return Find<QSpinBox>(field)->value(); }

  int layout_ = 0;
  std::shared_ptr<CSkeleton2> performer_;
  std::vector<CVector3> strays_;
  bool ends_in_t_pose_ = false;  // the take runs the other way round
  CVector3 walk_;                // while the arm is lowered
};
