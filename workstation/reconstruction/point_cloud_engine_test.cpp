/*
 * Runs the engine on images of synthetic cameras, where the true markers are known, and checks
 * what it finds. Studio tests play frames to one engine in order, since it carries ids from frame
 * to frame. SettingsTest places a few cameras by hand around a single marker, so that one limit at
 * a time decides whether it is found. The last tests look at the rays that come with a frame and
 * at cameras that can't be used.
 */
#include "workstation/reconstruction/point_cloud_engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <algorithm>
#include <memory>
#include <set>
#include <tuple>
#include <vector>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/reconstruction/testing/settings_for_tests.h"
#include "workstation/reconstruction/testing/studio_for_tests.h"

namespace {

class PointCloudEngineTest : public testing::Test {
 protected:
  // What the engine makes of the studio's first frames.
  ReconstructionScore Judge(SyntheticStudio& studio, int frames) {
    // Makes the engine forget the studio before, so that a test can judge several in a row.
    engine_.SetCameras(studio.GetCameraParams());
    ReconstructionScore score;
    for (int frame = 0; frame < frames; ++frame) {
      const auto seen = studio.MakeFrame(frame);
      score.Count(studio.GetMarkers(frame), *seen, *engine_.Reconstruct(*seen));
    }
    return score;
  }

  SettingsGuard guard_;
  PointCloudEngine engine_;
};

TEST_F(PointCloudEngineTest, FindsTheMarkersOfALargeStudio) {
  SyntheticStudio studio({.cameras = 24, .markers = 200, .visible = 0.6, .noise = 0.1});
  engine_.SetCameras(studio.GetCameraParams());
  ReconstructionScore score;
  for (int frame = 0; frame < 100; ++frame) {
    const auto seen = studio.MakeFrame(frame);
    const auto markers = engine_.Reconstruct(*seen);
    EXPECT_FLOAT_EQ(markers->GetTimeStamp(), static_cast<float>(frame) / studio.kFrameRate);
    score.Count(studio.GetMarkers(frame), *seen, *markers);
  }
  EXPECT_GE(score.GetFound(), 0.995);
  EXPECT_LE(score.GetFalse(), 0.01);
  // Positions are in metres, so this is half a millimetre.
  EXPECT_LE(score.GetRms(), 0.0005);
}

// The more cameras there are, the more rays cross by chance: those of reflections, and in the first
// frame those of all markers.
TEST_F(PointCloudEngineTest, ManyCamerasSeeNoGhosts) {
  for (const int strays : {3, 20}) {
    SyntheticStudio studio({.cameras = 64, .markers = 200, .strays = strays});
    const ReconstructionScore score = Judge(studio, 10);
    // Stricter rules would get rid of ghosts too, but at the cost of real markers; this keeps both
    // in balance.
    EXPECT_EQ(score.GetMissed(), 0);
    // Over ten frames, 0.5 allows five false markers in all.
    EXPECT_LE(score.GetFalsePerFrame(), 0.5) << strays << " strays";
  }
}

// Rays pass near other markers than their own, but no marker may lose its last ones to a neighbour.
TEST_F(PointCloudEngineTest, FewCamerasMissNoMarkerThatThreeOfThemSee) {
  SyntheticStudio studio({.cameras = 8, .markers = 200});
  const ReconstructionScore score = Judge(studio, 200);
  EXPECT_LE(score.GetMissed(), 0.001);
}

// Where cameras are far away, rays pass by their own markers farther off, but reflections meet less
// often.
TEST_F(PointCloudEngineTest, ReflectionsHideNoMarkerInAHall) {
  // With a quarter of the markers visible, a camera has some 25 real points among 60 strays, and a
  // marker gets about four of the 16 cameras, hardly more than the three it needs.
  SyntheticStudio studio(
      {.cameras = 16, .markers = 100, .visible = 0.25, .strays = 60, .radius = 8});
  const ReconstructionScore score = Judge(studio, 100);
  EXPECT_LE(score.GetMissed(), 0.01);
  EXPECT_LE(score.GetFalsePerFrame(), 1);
}

// Half of the cameras are a frame late, and markers that aren't there are found.
TEST_F(PointCloudEngineTest, FalseMarkersOfTheFirstFrameGo) {
  constexpr int kCameras = 8;
  // Whether rays cross by chance depends on where things are, so one studio might show nothing.
  for (uint32_t seed = 1; seed <= 20; ++seed) {
    SyntheticStudio studio(
        {.cameras = kCameras, .markers = 60, .noise = 0, .strays = 0, .seed = seed});
    engine_.SetCameras(studio.GetCameraParams());
    const auto seen = studio.MakeFrame(0);
    // Just cameras 0, 2, 4 and 6 have a set here. So few rays leave chance crossings that nothing
    // contradicts.
    C2DPointSetArray first(kCameras);
    for (int i = 0; i < kCameras; i += 2) {
      first.SetAt(i, std::make_unique<CS2DPointSet>(*seen->GetAt(i)));
    }
    engine_.Reconstruct(first);
    for (int frame = 1; frame < 5; ++frame) {
      // The same picture again, only later. A false marker thus has to go because the other
      // cameras' rays speak against it, not because the scene has moved on.
      seen->SetTimeStamp(frame / SyntheticStudio::kFrameRate);
      engine_.Reconstruct(*seen);
    }
    seen->SetTimeStamp(5 / SyntheticStudio::kFrameRate);
    ReconstructionScore score;
    // The sixth frame is the only one that is scored; the engine has had five to settle.
    score.Count(studio.GetMarkers(0), *seen, *engine_.Reconstruct(*seen));
    EXPECT_EQ(score.GetFalsePerFrame(), 0) << "seed " << seed;
  }
}

TEST_F(PointCloudEngineTest, IsTheSameBitForBitOnAnyNumberOfProcessors) {
  SyntheticStudio studio({.cameras = 64, .markers = 200, .noise = 0.3});
  std::vector<std::shared_ptr<C2DPointSetArray>> frames;
  // Covers both ways to find markers: frames 1 to 3 and 201 follow closely on another one, while 0
  // and 200 come without a recent one before them.
  for (const int frame : {0, 1, 2, 3, 200, 201}) frames.push_back(studio.MakeFrame(frame));
  const auto reconstruct = [&](size_t processors) {
    // Holds until the end of this call, so the next run can set its own limit.
    const tbb::global_control limit(tbb::global_control::max_allowed_parallelism, processors);
    // A new engine for each run. As ids are compared too, their numbering must start again with
    // each engine and not go on through the process.
    PointCloudEngine engine;
    engine.SetCameras(studio.GetCameraParams());
    std::vector<std::tuple<int32_t, float, float, float, uint32_t>> markers;
    for (const auto& frame : frames) {
      for (const auto& marker : engine.Reconstruct(*frame)->GetAll()) {
        const auto& [x, y, z] = marker->position;
        markers.emplace_back(marker->GetId(), x, y, z, marker->camera_mask);
      }
    }
    return markers;
  };
  const auto alone = reconstruct(1);
  // Two empty lists would be equal as well, so at least 6 * 200 = 1200 markers must be there.
  EXPECT_GE(alone.size(), 200 * frames.size());
  // Compares floats exactly, and the order of the markers with them: work that is shared out must
  // be put together in the same order.
  for (const size_t processors : {2, 3, 8}) EXPECT_EQ(reconstruct(processors), alone);
}

TEST_F(PointCloudEngineTest, MarkersKeepTheirIds) {
  constexpr int kMarkers = 40;
  SyntheticStudio studio({.cameras = 12, .markers = kMarkers, .visible = 0.9});
  engine_.SetCameras(studio.GetCameraParams());
  // By true marker, all ids that it had in any frame.
  std::vector<std::set<int32_t>> ids(kMarkers);
  for (int frame = 0; frame < 1000; ++frame) {
    const auto markers = engine_.Reconstruct(*studio.MakeFrame(frame));
    std::set<int32_t> in_frame;
    for (const auto& marker : markers->GetAll()) {
      EXPECT_GT(marker->GetId(), 1000);
      EXPECT_TRUE(in_frame.insert(marker->GetId()).second) << "two markers share an id";
    }
    const std::vector<CVector3> truth = studio.GetMarkers(frame);
    for (int i = 0; i < kMarkers; ++i) {
      // A marker that isn't found near its true place adds no id. A gap alone does no harm here,
      // but a new id after it does.
      const auto found = markers->FindNearest(truth[i], 0.01F);
      if (found != nullptr) ids[i].insert(found->GetId());
    }
  }
  const auto kept = std::ranges::count_if(ids, [](const auto& all) { return all.size() == 1; });
  // Integer division makes this 39 of 40, so one marker may change its id.
  EXPECT_GE(kept, kMarkers * 99 / 100);
}

// After a jump, old ids must not turn up at other markers.
TEST_F(PointCloudEngineTest, AJumpInTimeGivesNewIds) {
  SyntheticStudio studio({.cameras = 12, .markers = 20, .visible = 1});
  engine_.SetCameras(studio.GetCameraParams());
  std::set<int32_t> seen;
  // One jump forward by 50 frames and one back by 60. The ids of all three frames go into one set,
  // so an old id that returns at any marker fails.
  for (const int frame : {100, 150, 90}) {
    const auto markers = engine_.Reconstruct(*studio.MakeFrame(frame));
    ASSERT_EQ(markers->GetCount(), 20);
    for (const auto& marker : markers->GetAll()) EXPECT_TRUE(seen.insert(marker->GetId()).second);
  }
}

// --- Settings ---

// Cameras in a ring that all look at a point and see nothing else.
class SettingsTest : public PointCloudEngineTest {
 protected:
  void AddCamera(const CVector3& position, const CVector3& target = {0, 1, 0}) {
    cameras_.emplace_back(position, target, SyntheticCamera::Optics{});
  }

  // The last camera's image is off by some pixels.
  std::shared_ptr<C3DMarkerSet> Reconstruct(const CVector3& marker, float last_error = 0) {
    std::vector<CCameraParam> params;
    C2DPointSetArray frame(static_cast<int>(cameras_.size()));
    for (int i = 0; i < static_cast<int>(cameras_.size()); ++i) {
      params.emplace_back(*cameras_[i].MakeCamera(i));
      // The camera keeps its slot, without a set, so that the others stay at their positions.
      if (!cameras_[i].IsInImage(marker)) continue;
      const auto [x, y] = cameras_[i].Project(marker);
      // Shifts the image along y, by pixels, for the camera that was added last. The order of
      // AddCamera therefore matters to tests that use it.
      const float error = i + 1 == std::ssize(cameras_) ? last_error : 0;
      auto set = std::make_unique<CS2DPointSet>();
      set->points.push_back({1, static_cast<float>(x), static_cast<float>(y) + error, 20});
      frame.SetAt(i, std::move(set));
    }
    // Setting the cameras anew makes each call a first frame, so a marker from the call before
    // can't help this one.
    engine_.SetCameras(params);
    return engine_.Reconstruct(frame);
  }

  std::vector<SyntheticCamera> cameras_;
};

TEST_F(SettingsTest, AMarkerNeedsEnoughRays) {
  for (const CVector3& position : {CVector3{4, 1, 0}, {0, 2, 4}, {-3, 1, 2}}) AddCamera(position);
  EXPECT_EQ(Reconstruct({0, 1, 0})->GetCount(), 1);
  ReconstructionSettings settings;
  // One more than there are cameras, so even a perfect crossing isn't enough.
  settings.minimum_ray_count = 4;
  SetReconstructionSettings(settings);
  EXPECT_EQ(Reconstruct({0, 1, 0})->GetCount(), 0);
}

// The near cameras agree, and the far one passes by as all do: by a part of a pixel.
TEST_F(SettingsTest, AMarkerKeepsThreeRaysThatMeetWithinTheResidual) {
  // The first two are about 2.1 and 2.2 m from the marker, the last 7.1 m. The same error in
  // pixels thus moves its ray more than three times as far at the marker.
  for (const CVector3& position : {CVector3{2, 1.5F, 0}, {0, 2, 2}, {-7, 2, 1}}) {
    AddCamera(position);
  }
  EXPECT_EQ(Reconstruct({0, 1, 0}, 0.5F)->GetCount(), 1);
  // Now the far ray misses by too much, and the two near ones that still agree don't make a marker
  // by themselves.
  EXPECT_EQ(Reconstruct({0, 1, 0}, 3)->GetCount(), 0);
}

TEST_F(SettingsTest, MarkersBeyondTheLimitsDontCount) {
  // High above the middle of the volume. The cameras look straight at it, so that the limits and
  // not the images' borders decide.
  const CVector3 marker = {0, 2.6F, 0};
  for (const CVector3& position : {CVector3{4, 1, 0}, {0, 2, 4}, {-3, 1, 2}}) {
    AddCamera(position, marker);
  }
  CaptureVolumeLimits limits = CaptureVolumeLimits::Defaults(CaptureSpace::kFullBody);
  SetCaptureVolumeLimits(limits);
  EXPECT_EQ(Reconstruct(marker)->GetCount(), 0);
  // Just x is made empty, yet the marker counts again although the limits of y and z are as
  // before.
  limits.x_upper = limits.x_lower;  // Without all three axes there is no volume.
  SetCaptureVolumeLimits(limits);
  EXPECT_EQ(Reconstruct(marker)->GetCount(), 1);
}

TEST_F(SettingsTest, ACameraTooNearToTheMarkerDoesntCount) {
  for (const CVector3& position : {CVector3{4, 1, 0}, {0, 2, 4}, {-3, 1, 2}, {0, 1, -0.15F}}) {
    AddCamera(position);
  }
  const auto cameras_of = [](const C3DMarkerSet& markers) {
    // No marker and several both give 0, which neither expectation accepts.
    return markers.GetCount() == 1 ? markers.GetAt(0)->camera_mask : 0;
  };
  // The fourth camera is 15 cm away from the marker. Its bit is missing, but the other three still
  // make the marker.
  EXPECT_EQ(cameras_of(*Reconstruct({0, 1, 0})), 0b0111U);
  ReconstructionSettings settings;
  // In centimetres: 15 is now long enough. In metres, even the cameras 4 m away would be too near.
  settings.minimum_ray_length = 10;
  SetReconstructionSettings(settings);
  EXPECT_EQ(cameras_of(*Reconstruct({0, 1, 0})), 0b1111U);
}

TEST_F(SettingsTest, RaysMustMeetAtAnAngle) {
  // Seen from the marker, neighbours are about 1.4 degrees apart and the outer two 2.9, as 0.1 m
  // at 4 m is 1.43 degrees.
  for (const float x : {-0.1F, 0.0F, 0.1F}) AddCamera({x, 1, 4});
  EXPECT_EQ(Reconstruct({0, 1, 0})->GetCount(), 0);
  ReconstructionSettings settings;
  // The outer pair exceeds this and the neighbours don't, so one pair with a sufficient angle is
  // enough.
  settings.minimum_angle = 2;
  SetReconstructionSettings(settings);
  EXPECT_EQ(Reconstruct({0, 1, 0})->GetCount(), 1);
}

// --- Rays ---

float PassingDistance(const CMarkerRay& ray, const CVector3& point) {
  return Distance(ray.ClosestPointTo(point), point);
}

TEST_F(PointCloudEngineTest, MarkersHaveTheirRaysWhileSomebodyWantsThem) {
  SyntheticStudio studio({.cameras = 24, .markers = 100});
  engine_.SetCameras(studio.GetCameraParams());
  EXPECT_EQ(engine_.Reconstruct(*studio.MakeFrame(0))->GetAt(0)->rays.GetCount(), 0);

  // The engine asks again in each frame, so the change works without setting the cameras anew.
  SelectedRaysMask = 1;
  for (const auto& marker : engine_.Reconstruct(*studio.MakeFrame(1))->GetAll()) {
    EXPECT_GE(marker->rays.GetCount(), 3);
    const uint32_t mask = marker->camera_mask;
    // The engine made the mask from the solver's rays; the rays that are attached must lead to the
    // same one.
    marker->UpdateCameraMask();
    EXPECT_EQ(marker->camera_mask, mask);
    for (const auto& ray : marker->rays.GetAll()) {
      EXPECT_LE(PassingDistance(*ray, marker->position), 0.01F);
      EXPECT_LE(Distance(ray->end, marker->position), 0.01F);
    }
  }
}

TEST_F(PointCloudEngineTest, WithoutNoiseTheStrayPointsAreLeftOver) {
  constexpr int kCameras = 12, kStrays = 1;
  SyntheticStudio studio(
      {.cameras = kCameras, .markers = 40, .visible = 0.9, .noise = 0, .strays = kStrays});
  engine_.SetCameras(studio.GetCameraParams());
  for (int frame = 0; frame < 20; ++frame) {
    const auto markers = engine_.Reconstruct(*studio.MakeFrame(frame));
    ASSERT_EQ(markers->GetCount(), 40);
    const auto left_over = markers->GetRayList()->GetAll();
    // One set for each camera. The asserts end the test before the loop reaches for a set or ray
    // that isn't there.
    ASSERT_EQ(left_over.size(), kCameras);
    for (int i = 0; i < kCameras; ++i) {
      ASSERT_EQ(left_over[i]->GetCount(), kStrays);
      const auto ray = left_over[i]->GetAt(0);
      // The studio gives strays negative ids, so any other id is that of a point that a marker
      // should have used.
      EXPECT_LT(ray->GetId(), 0) << "a marker's point";
      EXPECT_EQ(ray->camera, i + 1);
      // No marker ends an unused ray, so it reaches as far as the settings allow, here 10 m.
      EXPECT_NEAR(Distance(ray->origin, ray->end), 10, 1e-4);
    }
  }
}

TEST_F(PointCloudEngineTest, AMarkersCloneOutlivesItsFrame) {
  SyntheticStudio studio({.cameras = 8, .markers = 5, .visible = 1});
  engine_.SetCameras(studio.GetCameraParams());
  SelectedRaysMask = 1;
  // The frame is a temporary that ends with this statement, so the clone has to keep its rays
  // alive by itself.
  const auto clone = engine_.Reconstruct(*studio.MakeFrame(0))->GetAt(0)->Clone();
  // The solver uses its memory again for each frame. Rays that still pointed into it would have
  // changed by now.
  for (int frame = 1; frame <= 1000; ++frame) engine_.Reconstruct(*studio.MakeFrame(frame));
  ASSERT_GE(clone->rays.GetCount(), 3);
  for (const auto& ray : clone->rays.GetAll()) {
    EXPECT_LE(PassingDistance(*ray, clone->position), 0.01F);
  }
}

// --- What cameras may do ---

TEST_F(PointCloudEngineTest, IgnoresCamerasWithoutAUsableCalibration) {
  SyntheticStudio studio({.cameras = 10, .markers = 30, .visible = 1});
  std::vector<CCameraParam> cameras = studio.GetCameraParams();
  cameras[2].calibrated = false;
  StoredCalibResult forged = studio.GetCameras()[5].Result();
  // NaN compares false with everything, so a check that looks for values out of range would let it
  // pass.
  std::fill(forged.slots.begin() + 4, forged.slots.end(), std::nanf(""));
  cameras[5].SetFromCalibResult(5, forged);
  forged = studio.GetCameras()[7].Result();
  // Finite, unlike NaN, but its square of 1e60 is beyond what a float can hold.
  std::fill(forged.slots.begin() + 25, forged.slots.end(), 1e30F);
  cameras[7].SetFromCalibResult(7, forged);
  engine_.SetCameras(cameras);
  const auto markers = engine_.Reconstruct(*studio.MakeFrame(0));
  EXPECT_EQ(markers->GetCount(), 30);
  // Bits 2, 5 and 7 are the three cameras changed above. The other seven must find all markers
  // without them.
  for (const auto& marker : markers->GetAll()) EXPECT_EQ(marker->camera_mask & 0b10100100, 0U);
}

}  // namespace
