/*
 * Lays markers out by frame or by trajectory, renders the scene and compares the lit pixels or the
 * written texts with what the positions call for. The fixture hides the floor and the axes, so
 * that they add nothing to the lit area, and fixes the diameter. The expected rectangles follow
 * from a front view of 300 pixels to a unit, with (0, 0.8, 0) at pixel (400, 300).
 */
#include "workstation/view3d/objects/markers.h"

#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/outside_calls.h"
#include "workstation/view3d/testing/objects_for_tests.h"

namespace {

class MarkersTest : public RenderObjectsTest {
 protected:
  MarkersTest() {
    ShowRenderObjectType(RenderType::kFloor, false);
    ShowRenderObjectType(RenderType::kAxis, false);
    // At 300 pixels to a unit, 100 millimetres come to the 30 pixels that the expected rectangles
    // measure.
    SetMarkerDiameter(100);
  }

  std::vector<std::string> Labels() {
    Render();
    std::vector<std::string> labels;
    for (const auto& text : canvas_.GetPicture().texts) labels.push_back(text.text.toStdString());
    return labels;
  }

  CRO3DMarkers& markers_ = *GetRenderObject<CRO3DMarkers>();
};

TEST_F(MarkersTest, AMarkerIsABallOfItsDiameterFromEverySide) {
  AddFrame({{0.5f, 1.3f, 0}});
  SetMarkerDiameter(0);
  EXPECT_EQ(LitArea(Render()), QRect(535, 135, 30, 30));
  for (const int preset : {C3DView::kLeft, C3DView::kRight, C3DView::kBack, C3DView::kTop}) {
    const QImage image = Render(preset);
    const QRect ball = LitArea(image);
    EXPECT_NEAR(ball.width(), ball.height(), 1) << preset;
    EXPECT_THAT(image.pixelColor(ball.center()), IsColour(255, 255, 255)) << preset;
  }
  markers_.SetItemColour("3D Markers", 0x0000FF);
  EXPECT_THAT(Render().pixelColor(550, 150), IsColour(255, 0, 0));
}

TEST_F(MarkersTest, FollowsTheFramesAndHoldsTheOneItDraws) {
  EXPECT_TRUE(LitArea(Render()).isEmpty());
  const auto frame = AddFrame({{0, 0.8f, 0}});
  EXPECT_EQ(LitArea(Render()), QRect(385, 285, 30, 30));
  // The object holds shared pointers to the markers it drew, so emptying the frame changes nothing
  // until another frame arrives.
  frame->RemoveAll();
  EXPECT_EQ(LitArea(Render()), QRect(385, 285, 30, 30));
  AddFrame({{0.5f, 1.3f, 0}});
  EXPECT_EQ(LitArea(Render()), QRect(535, 135, 30, 30));
}

TEST_F(MarkersTest, ShowsTheTrajectoriesWhileTheyDriveThePlayback) {
  C3DTrackStreamArray& takes = *document_->Get3DTakes();
  auto track = std::make_unique<C3DTrackStream>(1, "Wand", 1, "Tip");
  track->SetAtGrow(0, C3DTrack(0, CVector3{0.5f, 1.3f, 0}));
  // Index 1 gets no sample, so that frame 1 has nothing to draw.
  track->SetAtGrow(2, C3DTrack(0.02f, CVector3{-0.5f, 1.3f, 0}));
  takes.AppendToCurrentTake(std::move(track));
  DocSet3DDataActive(true);
  const auto show_frame = [&](int frame) {
    takes.SetCurrentFrame(frame);
    takes.BumpReaders();
    return LitArea(Render());
  };
  // This marker must stay out of sight until the trajectories cease to drive the playback.
  AddFrame({{0, 0.8f, 0}});
  EXPECT_EQ(show_frame(0), QRect(535, 135, 30, 30));
  EXPECT_TRUE(show_frame(1).isEmpty());
  EXPECT_EQ(show_frame(2), QRect(235, 135, 30, 30));
  EXPECT_EQ(LitArea(Render()), QRect(235, 135, 30, 30));
  DocSet3DDataActive(false);
  EXPECT_EQ(LitArea(Render()), QRect(385, 285, 30, 30));
}

TEST_F(MarkersTest, HiddenMarkersAreNotLabelledAndAreRemovedWhateverTheOrderOfHiding) {
  const auto frame = AddFrame({{0, 1, 0}, {0, 1, 0}, {0, 1, 0}, {0, 1, 0}});
  // 65541 is 65536 + 5 and is labelled 5, while a negative id keeps its sign.
  frame->GetAt(1)->SetId(65541);
  frame->GetAt(3)->SetId(-3);
  EXPECT_THAT(Labels(), testing::IsEmpty());
  markers_.SetItemChecked(2, "Labels", true);
  EXPECT_THAT(Labels(), testing::ElementsAre("1", "5", "3", "-3"));

  for (const int id : {3, 1}) {
    markers_.HideMarkers([id](const C3DMarker& marker) { return marker.GetId() == id; });
  }
  EXPECT_THAT(Labels(), testing::ElementsAre("5", "-3"));
  const auto next_frame = AddFrame({{0, 1, 0}, {0, 1, 0}, {0, 1, 0}});  // 1 has gone
  // The ids move up one place, so 3 now belongs to the second marker and has to stay hidden there.
  for (int i = 0; i < 3; ++i) next_frame->GetAt(i)->SetId(frame->GetAt(i + 1)->GetId());
  EXPECT_THAT(Labels(), testing::ElementsAre("5", "-3"));
  markers_.RemoveHiddenMarkers(*frame);
  ASSERT_EQ(frame->GetCount(), 2);
  EXPECT_EQ(frame->GetAt(0)->GetId(), 65541);
  EXPECT_EQ(frame->GetAt(1)->GetId(), -3);
}

}  // namespace
