/*
 * Checks the preview from the outside: which bones have their markers shown, where the eye is,
 * what colours reach the picture and who is allowed to blink. The fixture keeps one visible window
 * for a whole test, and TurnTo plays the wizard by making the page calls in their order. Because
 * pose and masks carry over from page to page, the order of pages within a test is part of what is
 * tested.
 */
#include "workstation/view3d/preview/helper_window.h"

#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/selection/mouse_handler.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/testing/objects_for_tests.h"

namespace {

class PreviewTest : public RenderObjectsTest {
 protected:
  PreviewTest() {
    preview_.resize(320, 240);
    preview_.show();
  }
  // The tool is a global, so it is put back for the tests that follow.
  ~PreviewTest() override { ActiveMouseTool = &NavigationTool; }

  void TurnTo(int page) {
    preview_.SetPageView(page);
    preview_.SetPagePose(page);
    preview_.SetPageHighlight(page);
    // Time 0 puts the eye at the beginning of its flight.
    preview_.Update(0);
  }
  CBone2& Bone(SegmentCode code) {
    return *preview_.GetTemplateObject()->GetModel()->GetBones().FindByCode(code);
  }
  // The names of the bones whose markers are shown.
  std::set<std::string> GetMarkedBones() {
    CMouseHandler tool(ToolKind::kAssign);
    ActiveMouseTool = &tool;
    std::set<std::string> names;
    // Asks for one hit after another until there is none. Several markers of one bone leave a
    // single name in the set.
    for (int i = 0; const auto entry = preview_.GetTemplateObject()->PickInVolume(i, {}); ++i) {
      names.insert(entry->GetBone()->GetName());
    }
    // The tool lives on this method's stack, so the global must let go of it before the return.
    ActiveMouseTool = &NavigationTool;
    return names;
  }
  QImage Picture() {
    EXPECT_TRUE(preview_.Render());
    return preview_.grab().toImage();
  }

  C3DHelperWnd preview_;
};

// Page 7 is in no row of the table and falls back to bone 0, the hip. The rigid body has no bones
// 9 and 14, so page 193 leaves it without markers.
TEST_F(PreviewTest, EachPageShowsTheMarkersThatItTalksAbout) {
  using enum SkeletonTemplate;
  const struct {
    SkeletonTemplate id;
    int layout;
    int page;
    std::set<std::string> bones;
  } cases[] = {{kBody34Markers, 34, 189, {"Head"}},
               {kBody34Markers, 34, 193, {"LHand", "RHand"}},
               {kBody34Markers, 34, 194, {"LThigh", "RThigh"}},
               {kBody38Markers, 38, 194, {"LThigh", "RThigh"}},
               {kBody38Markers, 38, 387, {"LFoot", "LToes", "RFoot", "RToes"}},
               {kBody36Markers, 36, 214, {"LShoulder", "RShoulder"}},
               {kBody45Markers, 45, 344, {"LShin", "RShin"}},
               {kBody45Markers, 45, 345, {"LFoot", "RFoot"}},
               {kBody45Markers, 45, 7, {"Hip"}},
               {kFace23Markers, 0, 402, {"Head"}},
               {kRigidBody, 38, 193, {}}};
  for (const auto& [id, layout, page, bones] : cases) {
    preview_.LoadTemplate(id);
    preview_.SetTemplateSetting(layout);
    // Page 212 shows the markers of all bones, so the next page has to narrow them down by itself.
    TurnTo(212);
    TurnTo(page);
    EXPECT_EQ(GetMarkedBones(), bones) << page;
  }
}

TEST_F(PreviewTest, ThePagesMarkersStayInSightDuringTheFlight) {
  preview_.LoadTemplate(SkeletonTemplate::kBody34Markers);
  for (const int page : {189, 190, 191, 192, 193, 194, 195, 216}) {
    TurnTo(page);
    const std::set<std::string> bones = GetMarkedBones();
    for (int time = 1; time <= 10; ++time) {
      preview_.Update(static_cast<float>(time));
      for (const auto& marker : preview_.GetTemplateObject()->GetModel()->GetMarkers()) {
        // Markers of other bones are hidden on this page and may leave the window.
        if (!bones.contains(marker->GetBone()->GetName())) continue;
        const QPointF place = preview_.GetCurrentView()->Project(marker->position).value();
        EXPECT_TRUE(preview_.rect().contains(place.toPoint()))
            << marker->GetName() << " on page " << page << " at " << time;
      }
    }
  }
}

TEST_F(PreviewTest, TheArmsPointForwardUntilAPageResetsThem) {
  preview_.LoadTemplate(SkeletonTemplate::kBody34Markers);
  // Page 193 bends the arms, 212 takes the pose as it finds it, and 194 asks for the stored one.
  for (const auto& [page, forward] : {std::pair{193, true}, {212, true}, {194, false}}) {
    TurnTo(page);
    for (const SegmentCode hand : {SegmentCode::kLeftHand, SegmentCode::kRightHand}) {
      EXPECT_EQ(Bone(hand).GetWorldPosition().z > 0.45f, forward) << page;
    }
  }
}

TEST_F(PreviewTest, TheEyeFliesRoundThePartAndItsMarkersBlink) {
  preview_.LoadTemplate(SkeletonTemplate::kBody34Markers);
  TurnTo(189);
  const C3DView& view = *preview_.GetCurrentView();
  preview_.Update(4);
  // The third point of the head's path, reached after 4 seconds.
  EXPECT_LT(Distance(view.GetEye(), {0.6f, 2.1f, 0}), 1e-4);
  EXPECT_EQ(view.GetTarget(), (CVector3{0, 1.6f, 0}));
  // A negative colour is the dark half of a blink. Hiding the window in that half must bring the
  // selection colour back, so the picture after the next show has cyan at once.
  ASSERT_TRUE(WorkUntil([] { return SelectionBlinkColour < 0; }));
  EXPECT_TRUE(AreaOf(Picture(), Qt::cyan).isEmpty());
  EXPECT_FALSE(AreaOf(Picture(), Qt::red).isEmpty());
  preview_.hide();
  preview_.show();
  EXPECT_FALSE(AreaOf(Picture(), Qt::cyan).isEmpty());

  preview_.LoadTemplate(SkeletonTemplate{1});
  TurnTo(7);
  preview_.Update(3);
  // Page 7 has no path, so the eye still rests at the default place after 3 seconds.
  EXPECT_EQ(view.GetEye(), (CVector3{0.5f, 0.5f, 1}));
  EXPECT_FALSE(LitArea(Picture()).isEmpty());  // the floor
}

TEST_F(PreviewTest, WhatIsSelectedElsewhereDoesNotBlinkMeanwhile) {
  struct : ToolPane {
    void SetBlinking(bool on) override { blinks = on; }
    bool blinks = false;
  } pane;
  SetToolPane(&pane);
  C3DMarker marker(1, {});
  GetSelectList().AddNew(marker);
  // One marker is selected, so hiding hands the blinking back to the pane.
  preview_.hide();
  EXPECT_TRUE(pane.blinks);
  preview_.show();
  EXPECT_FALSE(pane.blinks);
  GetSelectList().RemoveAll();
  // The pane is local, while the fixture's window hides itself later, in its destructor, and calls
  // the tool pane again.
  SetToolPane(nullptr);
}

}  // namespace
