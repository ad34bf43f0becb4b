/*
 * Simulates a rigid prop and two stray markers for tests of the rigid body wizard, and takes the
 * wizard to its create page with a freshly written take. The prop rests for the first half of the
 * take and then moves and turns, while the strays stay where they are.
 */
#pragma once

#include <QListWidget>

#include "workstation/wizards/rigid-body/rigid_body_wizard.h"
#include "workstation/wizards/shared/polygon_page.h"
#include "workstation/wizards/testing/model_wizard_fixture.h"

// A prop with four markers, which lies still and is then carried off, and two stray markers.
class RigidBodyWizardTest : public ModelWizardTest {
 protected:
  enum Control : int {
    kFromCurrentTake = 1027,
    kFromFile = 1314,
    kFile = 1316,
    kName = 1302,
    kCreateButton = 1301,
    kSetOrigin = 1497,
    kSavedName = 1487,
  };

  RigidBodyWizardTest() {
    PlaceCameras({{4, 2, 1}, {-1, 2.5F, 4}, {-4, 3, -1.5F}, {1, 1, -4}}, {0, 1, 0});
  }

  std::vector<CVector3> MarkersAt(int frame) override {
    // This is 0 up to frame 30 and 0.1 at frame 40, where the prop has moved by 0.1 and turned by
    // 0.2 radians.
    const float moved = 0.01F * static_cast<float>(std::max(frame - kFrames / 2, 0));
    const CMatrix4 pose = CMatrix4::RotationY(2 * moved) * CMatrix4::Translation({moved, 1, 0});
    // The six distances between these markers all differ, so no two of them can be swapped
    // unnoticed.
    std::vector<CVector3> markers = {
        {0, 0, 0}, {0.12F, 0, 0}, {0, 0.02F, 0.17F}, {-0.06F, 0.09F, 0}};
    for (CVector3& marker : markers) marker = TransformPoint(marker, pose);
    // The strays are added after the transform, so they don't move with the prop; their places are
    // 4 and 5.
    markers.insert(markers.end(), {{0.5F, 0.3F, 0.2F}, {-0.4F, 1.4F, 0.3F}});
    return markers;
  }

  void GoToCreatePage() {
    ASSERT_TRUE(Run(Command::kRigidBodyWizard));
    Press(kNext);
    Press(kFromFile);
    TypeInto(Find(kFile), QString::fromStdString(WriteTake()));
    Press(kNext);
    ASSERT_EQ(PageId(), RigidBodyPage::kCreate);
    ShowFrame(0);
  }
  void CreateBody() {
    Select(picked_);
    Press(kCreateButton);
  }
  void ChoosePolygon(int entry) {
    Find<QListWidget>(PolygonPage::kList)->setCurrentRow(entry);
    QApplication::processEvents();
  }

  CSkeleton2& Body() { return *Wizard().GetWizardModel(CWizardMainDlg::Slot::kRigidBody); }

  // These are all markers of the prop, deliberately not in the order of MarkersAt, and neither
  // stray.
  const std::vector<int> picked_ = {2, 0, 3, 1};
};
