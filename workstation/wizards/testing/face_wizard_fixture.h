/*
 * Simulates a face with markers for tests of the face wizard and drives the wizard's pages up to
 * the creation of bones. Wear fills worn_ from a template, MarkersAt moves those markers for a
 * given frame, and the base class turns them into takes or camera pictures. A marker's index in
 * worn_ is its place in MarkersAt, which is what the selecting helpers expect.
 */
#pragma once

#include "workstation/wizards/face/route_pages.h"
#include "workstation/wizards/face/template_pages.h"
#include "workstation/wizards/testing/model_wizard_fixture.h"

// A face that is turned by 15 degrees and is a little unlike its template. It holds still, and then
// turns further and opens its jaw.
class FaceWizardTest : public ModelWizardTest {
 protected:
  using Creation = CFaceWizCreateDlg;
  enum Control : int {
    kFromNewTake = 1544,
    kFromCurrentTake = 1545,
    kFromFile = 1546,
    kFile = 1548,
  };

  FaceWizardTest() {
    PlaceCameras({{0.7F, 1, 0.7F}, {-0.2F, 1.3F, 0.9F}, {-0.6F, 0.6F, 0.8F}, {0.3F, 0.4F, 0.9F}},
                 {0, 0.8F, 0});
    SetCaptureSpace(CaptureSpace::kFacial);  // takes keep the settings that they were made with
    Wear(FaceKind::k23Markers);
  }

  // Each marker is shifted by up to 0.002 on each axis, by an amount that depends only on its
  // index, so runs are repeatable. Marker 0 stays put; marker 1 moves by about (-0.0019, 0.0013,
  // -0.002). Clearing first restarts the index when another kind is worn.
  void Wear(FaceKind kind) {
    const auto preview = LoadSkeletonTemplate(*FacePreview(kind));
    worn_.clear();
    for (const auto& marker : preview->GetMarkers()) {
      const auto n = static_cast<float>(worn_.size());
      const CVector3 off = CVector3{std::sin(5 * n), std::sin(7 * n), std::sin(11 * n)} * 0.002F;
      worn_.push_back({marker->GetName(), marker->GetLocalPosition() + off});
    }
  }

  std::vector<CVector3> MarkersAt(int frame) override {
    // This is 0 up to frame 30, 0.5 at frame 45 and 29/30 at the last frame, 59. The head's angle
    // thus runs from 0.26 to about -0.13 radians.
    const float moved = static_cast<float>(std::max(frame - kFrames / 2, 0)) / (kFrames / 2);
    const CMatrix4 head =
        CMatrix4::RotationY(0.26F - 0.4F * moved) * CMatrix4::Translation({0, 0.8F, 0});
    std::vector<CVector3> markers;
    for (const auto& [name, place] : worn_) {
      // The jaw markers sink by up to 0.0145 along the head's own axis, since the shift comes
      // before the head's transform.
      const bool on_jaw = name.ends_with("Chin") || name.ends_with("LowerLip");
      markers.push_back(TransformPoint(place - CVector3{0, on_jaw * 0.015F * moved, 0}, head));
    }
    return markers;
  }

  // For each marker of a standard template, the place of the worn one that has its name.
  std::vector<int> PlacesByName(const CSkeleton2& face) const {
    std::vector<int> places;
    for (const auto& marker : face.GetMarkers()) {
      const auto worn = std::ranges::find(worn_, marker->GetName(), &Worn::name);
      // A name that isn't worn gives the end position, which the remainder turns into place 0, so
      // the index stays in range.
      places.push_back(static_cast<int>(worn - worn_.begin()) % std::ssize(worn_));
    }
    return places;
  }

  void ChooseType(FaceKind kind) {
    // The kind must be in kFaceLayouts, because the result of the search is used unchecked.
    Press(std::ranges::find(kFaceLayouts, kind, &FaceLayout::kind)->radio);
  }
  // The page must lie ahead on the route. A fatal failure in a press leaves the loop.
  void GoOnTo(int page) {
    while (PageId() != page) ASSERT_NO_FATAL_FAILURE(Press(kNext));
  }
  void OpenCreatePage(FaceKind kind, const std::string& take) {
    ASSERT_TRUE(Run(Command::kFaceWizard));
    Press(kNext);
    Press(kFromFile);
    TypeInto(Find(kFile), QString::fromStdString(take));
    Press(kNext);
    ChooseType(kind);
    ASSERT_NO_FATAL_FAILURE(GoOnTo(FacePage::kCreate));
  }
  void GoToCreatePage(FaceKind kind, const std::string& take) {
    ASSERT_NO_FATAL_FAILURE(OpenCreatePage(kind, take));
    // CreateOf selects among the markers on view, so frame 0 has to be there first.
    ShowFrame(0);
  }
  void CreateOf(const std::vector<int>& places) {
    Select(places);
    Press(Creation::kCreate);
  }
  void DeleteBone(CBone2& bone) {
    // The list is emptied first, so that the key deletes this bone alone.
    GetSelectList().RemoveAll();
    GetSelectList().AddNew(bone);
    PressKey(Wizard().GetViewWindow(0), Qt::Key_Delete);
  }

  const std::shared_ptr<CSkeleton2>& Face() {
    return Wizard().GetWizardModel(CWizardMainDlg::Slot::kFaceTemplate);
  }

  struct Worn {
    std::string name;
    CVector3 place;  // on the head
  };
  std::vector<Worn> worn_;
  const std::vector<int> cap_ = {0, 1, 2, 3};
};
