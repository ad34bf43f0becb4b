/*
 * Tests the camera through its public methods: pixels and rays, framing, dragging, the wheel, the
 * eye path and following a bone. The expected numbers follow from the first stance of the front
 * and User views, whose eye is at (0, 0.8, -3), and from the steps per pixel and per notch. Most
 * tests set a window size first, because panning, zooming and projecting depend on it.
 */
#include "workstation/view3d/views/view.h"

#include <gtest/gtest.h>

#include <QRectF>
#include <array>
#include <cmath>
#include <thread>

#include "camera-library/core/math/distortion_model.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/main_window.h"
#include "workstation/view3d/views/camera_view.h"
#include "workstation/view3d/views/custom_view.h"

namespace {

// Does a whole drag in a single move from (400, 300), the middle of a window of 800 by 600.
void DragView(C3DView& view, ViewDrag mode, int right, int down) {
  view.NavBegin(mode, {400, 300});
  view.NavDrag(QPoint(400 + right, 300 + down));
  view.NavEnd();
}

TEST(View, APointLiesOnTheRayThroughItsPixelAndFollowsAPan) {
  // With z = 0 it lies on the plane through the target that the pan works on. Only there does a
  // point move by just as many pixels as the mouse in perspective too.
  const CVector3 point = {0.5f, 1.3f, 0};
  for (const int preset : {C3DView::kFront, C3DView::kBack, C3DView::kUser}) {
    C3DView view(preset);
    view.SetupProjection(0, 800, 600);
    const auto pixel = view.Project(point).value();
    const C3DView::Ray ray = view.Unproject(pixel);
    // The direction has unit length, so the length of the cross product is the distance of the
    // point from the ray.
    EXPECT_LT(Cross(point - ray.origin, ray.direction).Length(), 1e-4) << preset;
    DragView(view, ViewDrag::kPan, 70, -30);
    EXPECT_NEAR(view.Project(point)->x(), pixel.x() + 70, 0.1) << preset;
    EXPECT_NEAR(view.Project(point)->y(), pixel.y() - 30, 0.1) << preset;
  }
  C3DView user(C3DView::kUser);
  user.SetupProjection(0, 800, 600);
  // One metre behind the eye.
  EXPECT_FALSE(user.Project({0, 0.8f, -4}));
}

TEST(View, FramesPointsWhereverTheyAreAndHoweverNear) {
  for (const int preset : {C3DView::kFront, C3DView::kTop, C3DView::kUser}) {
    // In the narrow window the aspect is 0.5, so the width decides how far the view steps back.
    for (const auto& [width, height] : {std::pair(800, 600), {300, 600}}) {
      for (const float size : {0.15F, 4.0F}) {
        C3DView view(preset);
        view.SetupProjection(0, width, height);
        const CVector3 corner{7, 0.5F, -2};
        const std::array points{corner, corner + CVector3{size, 0, 0},
                                corner + CVector3{0, 0.3F * size, size}};
        view.Frame(points);
        QRectF seen;
        for (const CVector3& point : points) {
          const QPointF pixel = view.Project(point).value();
          EXPECT_TRUE(QRectF(0, 0, width, height).contains(pixel)) << preset << " " << size;
          // Uniting rectangles ignores null ones, so each point gets an extent of one pixel.
          seen |= QRectF(pixel, QSizeF(1, 1));
        }
        EXPECT_GT(seen.width(), width / 4.0) << preset << " " << size;
      }
    }
  }
}

TEST(View, TurnsAboutItsTargetAndStopsShortOfThePole) {
  C3DView view(C3DView::kUser);
  // 314 * 0.005 = 1.57 radians, a quarter turn. Turning needs no window size, as it counts pixels
  // only.
  DragView(view, ViewDrag::kRotate, 314, 0);
  EXPECT_LT(Distance(view.GetEye(), {-3, 0.8f, 0}), 0.01);
  // 25 radians upwards, which are cut to the steepest angle.
  DragView(view, ViewDrag::kRotate, 0, 5000);
  EXPECT_NEAR(view.GetEye().y, 0.8 + 3 * std::sin(1.4707963), 1e-4);
}

TEST(View, NoZoomTakesItThroughItsTargetOrTurnsItOver) {
  C3DView view(C3DView::kFront);
  view.SetupProjection(0, 800, 600);
  // Half a notch, which does nothing.
  view.NavWheel(60);
  EXPECT_EQ(view.GetEye().z, -3);
  for (int i = 0; i < 50; ++i) view.NavWheel(120);
  // Steps of 0.2 m end at 0.4 or 0.2 m from the target, depending on how the rounding falls at the
  // limit of 0.4. The tolerance admits both.
  EXPECT_NEAR(view.GetEye().z, -0.3, 0.11);
  DragView(view, ViewDrag::kZoom, 0, 5000);
  EXPECT_LT(view.GetEye().z, 0);
  // A negative orthographic height would turn the picture over and show here as a negative scale.
  EXPECT_GT(view.GetProjection().m[1][1], 0);
  // 100 steps of 0.01 exceed the 0.698 radians it starts with, so only the clamp keeps the angle
  // positive.
  for (int i = 0; i < 100; ++i) DragView(view, ViewDrag::kFieldOfView, 0, 1);
  EXPECT_GT(view.GetStance().field_of_view, 0);
}

TEST(View, TheEyeFliesRoundItsPathAndRestartsWhenTimeRunsBack) {
  C3DView view(C3DView::kUser);
  view.SetEyePath({{0, 1, -3}, {4, 1, -3}});
  // The path takes 4 s. At 13.5 the eye is three quarters of the way back, at 15 the path starts
  // over, and at 3 the time has run back, which starts it over again.
  const std::pair<float, float> times_and_x[] = {{10, 0}, {11, 2}, {13.5, 1}, {15, 0},
                                                 {16, 2}, {3, 0},  {4, 2}};
  for (const auto& [time, x] : times_and_x) {
    view.AnimateEye(time);
    EXPECT_FLOAT_EQ(view.GetEye().x, x) << time;
  }
}

TEST(View, FollowsABoneThatAnotherThreadMovesUntilEitherIsGone) {
  auto model = std::make_shared<CSkeleton2>();
  CBone2* const bone = model->AddBone(std::make_shared<CBone2>(1, "Root"), nullptr);
  C3DView view(C3DView::kUser);
  view.Follow(*bone);
  {
    CCustomView rider(1000, "Rider");
    rider.SetPosition({0, 0, 1});
    rider.Follow(*bone);
    std::thread([bone] { bone->SetPosePosition({2, 0, 0}); }).join();
    // The bone has moved, but the view goes after it only in FollowBone.
    EXPECT_EQ(view.GetEye().x, 0);
    view.FollowBone();
    EXPECT_LT(Distance(view.GetEye(), {2, 0.8f, -3}), 1e-5);
    bone->SetRotation(QuaternionFromAxis({0, 1, 0}, 1.5707963f));
    rider.FollowBone();
    // The rider turns with the bone as well: its offset of 1 m along z becomes 1 m along x from
    // the bone at x = 2, and it still looks 5 m ahead.
    EXPECT_LT(Distance(rider.GetEye(), {3, 0, 0}), 1e-4);
    EXPECT_LT(Distance(rider.GetTarget(), {8, 0, 0}), 1e-4);
  }
  // The rider's end has taken it off the bone's list, and the other view remains.
  EXPECT_EQ(bone->views.GetCount(), 1);
  // The bone goes with its skeleton, so the plain pointer must not be used from here on.
  model.reset();
  view.FollowBone();
  EXPECT_FALSE(view.IsFollowing());
}

TEST(View, RidesOnWhileItIsTurned) {
  auto model = std::make_shared<CSkeleton2>();
  CBone2* const bone = model->AddBone(std::make_shared<CBone2>(1, "Root"), nullptr);
  C3DView user(C3DView::kUser);
  CCustomView rider(1000, "Rider");
  rider.SetPosition({0, 0.8f, -3});
  for (C3DView* const view : std::initializer_list<C3DView*>{&user, &rider}) {
    // The first view's three drags leave the bone 9 m along x, so it goes back for the second.
    bone->SetPosePosition({0, 0.8f, 0});
    view->SetupProjection(0, 800, 600);
    view->Follow(*bone);
    for (const ViewDrag mode : {ViewDrag::kRotate, ViewDrag::kPan, ViewDrag::kRoll}) {
      view->NavBegin(mode, {400, 300});
      const float distance = Distance(view->GetEye(), bone->GetWorldPosition());
      for (int step = 1; step <= 30; ++step) {
        bone->SetPosePosition(bone->GetWorldPosition() + CVector3{0.1f, 0, 0});
        view->FollowBone();
        // The mouse trembles by one pixel and ends where it began, while the bone travels 3 m in
        // each drag. The distance holds only if the drag's start travels too.
        view->NavDrag(QPoint(400 + step % 2, 300));
      }
      view->NavEnd();
      EXPECT_NEAR(Distance(view->GetEye(), bone->GetWorldPosition()), distance, 0.05)
          << view->GetName() << " " << static_cast<int>(mode);
    }
  }
}

using CameraViewTest = DocumentTest;

TEST_F(CameraViewTest, SeesWhatTheCameraSeesAndSnapsBackAfterADrag) {
  Core::DistortionModel lens;
  lens.fx = 500, lens.fy = 520, lens.cx = 300, lens.cy = 250;
  const auto camera = std::make_shared<CCameraBase>(7);
  DocAddCamera(camera);
  camera->SetCalibrationFromParts(640, 480, lens, {1, 2, -3}, {-1, 0, 0, 0, 1, 0, 0, 0, -1});
  CCameraView view(0, 7);
  view.SetupProjection(0, 640, 480);
  // Seen from the camera it is 2 m deep, 0.4 m to the right and 0.2 m up, hence the slopes 0.2 and
  // 0.1 below and the pixel (400, 198).
  const CVector3 point = {1.4f, 2.2f, -1};
  view.NavBegin(ViewDrag::kPan, {0, 0});
  view.NavDrag({50, 0});
  EXPECT_GT(view.Project(point)->x(), 450);
  view.NavEnd();
  EXPECT_NEAR(view.Project(point)->x(), 300 + 500 * 0.2, 0.01);
  EXPECT_NEAR(view.Project(point)->y(), 250 - 520 * 0.1, 0.01);
}

}  // namespace
