/*
 * Sends synthetic waves through ChooseWandSamples and CalibrateFromWand and checks what the
 * operator would hear of them. The fixture collects the warnings and errors from the output
 * callback, and the WandFailure tells which cameras are blamed. Simple mishaps use its own ring of
 * five cameras, whose spots a test can change frame by frame. Pushed cameras, drift and a flat
 * wave use a WandRig, which also knows the true positions to compare a result with.
 */
#include "workstation/calibration-modules/wand_calibration.h"

#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <memory>
#include <string>

#include "workstation/calibration-modules/testing/marker_wave.h"
#include "workstation/data/takes-2d/point_set_take.h"
#include "workstation/data/testing/cameras_for_tests.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// WaveAndCalibrate clears the collected lines before it calibrates; a test that calls
// CalibrateFromWand itself and reads them has to do so on its own. The failure is written only
// when a calibration fails, so it means nothing after a success.
class WandVerdict : public testing::Test {
 protected:
  static constexpr int kRingCameras = 5;
  static constexpr s2DPoint kReflection{.x = 100, .y = 700};
  // Changes what a camera, counted from 1, sees in a frame.
  using Mishap = std::function<void(int number, std::vector<s2DPoint>& points)>;

  WandVerdict() {
    // The engine's other lines go through the same callback; without this filter the exact lists
    // that the tests expect wouldn't match.
    SetOutputCallback([](int, const char* text) {
      const std::string line = text;
      if (line.find("[ERROR]") != line.npos || line.find("[WARNING]") != line.npos) {
        verdict_.push_back(line);
      }
    });
  }
  // The callback is global, so it is taken back before the next test.
  ~WandVerdict() override { SetOutputCallback(nullptr); }

  static std::vector<StoredCalibResult> WaveAndCalibrate(int frames, const Mishap& mishap = {}) {
    C2DTakeBody take;
    std::vector<SyntheticCamera> cameras;
    for (uint32_t number = 1; number <= kRingCameras; ++number) {
      const auto n = static_cast<float>(number);
      cameras.emplace_back(CVector3{4 * std::cos(1.2F * n), 1 + 0.3F * n, 4 * std::sin(1.2F * n)},
                           CVector3{0.4F * std::sin(5 * n), 1, 0.4F * std::cos(3 * n)},
                           SyntheticCamera::Optics{});
      // The serials follow from the numbers, so camera 3 is expected as "serial 1003".
      take.cameras.push_back({1000 + number, number, 832, 832});
    }
    for (int i = 0; i < frames; ++i) {
      const auto t = static_cast<float>(i);
      // The steps are large, about a radian per frame, so that the marker doesn't count as
      // resting.
      const CVector3 marker{std::sin(0.9F * t), 1 + 0.8F * std::sin(1.3F * t), std::cos(1.7F * t)};
      auto frame = std::make_shared<C2DPointSetArray>(kRingCameras);
      // Frames are 20 ms apart, just the interval at which instants are chosen, so none is dropped
      // for being too close: 100 frames can give 100 instants.
      frame->SetTimeStamp(t / 50);
      for (int camera = 0; camera < kRingCameras; ++camera) {
        auto set = std::make_unique<CS2DPointSet>();
        const auto [x, y] = cameras[camera].Project(marker);
        set->points.push_back({.x = static_cast<float>(x), .y = static_cast<float>(y)});
        if (mishap) mishap(camera + 1, set->points);
        // A set that the mishap has emptied is left out, which counts as a camera that saw
        // nothing.
        if (!set->points.empty()) frame->SetAt(camera, std::move(set));
      }
      take.frames.push_back(std::move(frame));
    }
    // One camera may be missing at an instant, so spoiling a single one leaves the instants to the
    // other four.
    constexpr int kMinimum = kRingCameras - 1;
    verdict_.clear();
    // The sets get no frame IDs here, hence images are matched by their frame alone.
    return CalibrateFromWand(
        ChooseWandSamples(take, {.minimum_cameras = kMinimum, .match_frame_ids = false}), kMinimum,
        {.cancel = {}, .seed = 1}, &failure_);
  }

  // Static, because the callback captures nothing and could reach no member of an object.
  static inline WandFailure failure_;
  static inline std::vector<std::string> verdict_;
};

TEST_F(WandVerdict, NamesTheCameraWithoutUsableSamplesAndTheLikelyReason) {
  struct Case {
    const char* reason;
    std::function<void(std::vector<s2DPoint>&)> spoil;
  };
  const Case cases[] = {
      {"several spots", [](auto& points) { points.push_back(kReflection); }},
      {"didn't move", [](auto& points) { points = {kReflection}; }},
      {"saw nothing", [](auto& points) { points.clear(); }},
  };
  // Four good cameras keep all the instants, so there is no complaint about their number. Camera 3
  // is left with no usable sample, or with one where the reflection rests, as its first sighting
  // counts as a move. That is below the eight it needs, and the engine isn't started.
  for (const Case& c : cases) {
    const auto third = [&](int number, auto& points) {
      if (number == 3) c.spoil(points);
    };
    EXPECT_THAT(WaveAndCalibrate(100, third), IsEmpty());
    EXPECT_THAT(verdict_, ElementsAre(AllOf(HasSubstr("[ERROR] Camera 3 (serial 1003)"),
                                            HasSubstr(c.reason))));
    EXPECT_THAT(failure_.cameras, ElementsAre(3));
  }
}

TEST_F(WandVerdict, NamesTheCameraThatIsOutOfStep) {
  // Holds the spot of the frame before: the swap shows it to camera 4 and keeps the current one
  // for the next frame, so the camera lags by 20 ms. The reflection merely fills the first frame.
  std::vector<s2DPoint> late = {kReflection};
  const auto fourth = [&](int number, auto& points) {
    if (number == 4) points.swap(late);
  };
  EXPECT_THAT(WaveAndCalibrate(200, fourth), IsEmpty());
  // Camera 4 has plenty of usable samples, so this line comes from the engine's failure and not
  // from the count of samples.
  EXPECT_THAT(verdict_, ElementsAre(HasSubstr("[ERROR] Camera 4 (serial 1004): ")));
  EXPECT_THAT(failure_.cameras, ElementsAre(4));
  EXPECT_THAT(failure_.reason, HasSubstr("other cameras"));
}

TEST_F(WandVerdict, NamesOnlyTheCulpritsWhenNoInstantIsLeft) {
  const auto reflections = [](int number, auto& points) {
    if (number == 1 || number == 4) points.push_back(kReflection);
  };
  // Three cameras with a single spot are below the minimum of four, so no instant is left and all
  // five have 0 usable samples. Only cameras 1 and 4 never saw the marker alone, which tells them
  // from the others.
  EXPECT_THAT(WaveAndCalibrate(100, reflections), IsEmpty());
  EXPECT_THAT(verdict_, ElementsAre(HasSubstr("only 0 instants"), HasSubstr("Camera 1 "),
                                    HasSubstr("Camera 4 ")));
  // Here all saw the marker equally often, so no camera is named.
  EXPECT_THAT(WaveAndCalibrate(15), IsEmpty());
  EXPECT_THAT(verdict_, ElementsAre(HasSubstr("only 15 instants")));
}

TEST_F(WandVerdict, SpeaksOfAWandAndNotOfReflectionsWhereAllSeeThreeMarkers) {
  const auto wand = [](int, auto& points) {
    // Both spots lie at the height of the marker, so the three form a straight line as on a wand.
    for (const float distance : {14.0F, 40.0F}) {
      points.push_back({.x = points[0].x + distance, .y = points[0].y});
    }
  };
  EXPECT_THAT(WaveAndCalibrate(100, wand), IsEmpty());
  // No camera is listed, since the line about three markers takes the place of those about
  // reflections.
  EXPECT_THAT(verdict_, ElementsAre(HasSubstr("only 0 instants"), HasSubstr("three markers")));
  EXPECT_TRUE(failure_.shows_three_markers);
}

TEST_F(WandVerdict, TakesAMarkerBesideTwoReflectionsForNoWand) {
  // Three spots again, but two stay where they are while the marker moves, so they are seldom in a
  // line.
  const auto lamps = [](int, auto& points) {
    points.insert(points.end(), {kReflection, {.x = 640, .y = 90}});
  };
  EXPECT_THAT(WaveAndCalibrate(100, lamps), IsEmpty());
  EXPECT_THAT(verdict_, testing::Contains(HasSubstr("several spots, probably a reflection")));
  EXPECT_FALSE(failure_.shows_three_markers);
}

TEST_F(WandVerdict, WarnsOfAResultFromFewSamples) {
  // 29 is enough to calibrate, being more than 20, but below the 100 from which a result is called
  // reliable. The second wave has exactly 100 and must be silent.
  EXPECT_THAT(WaveAndCalibrate(29), SizeIs(kRingCameras));
  EXPECT_THAT(verdict_, ElementsAre(HasSubstr("[WARNING] Only 29 samples")));
  EXPECT_THAT(WaveAndCalibrate(100), SizeIs(kRingCameras));
  EXPECT_THAT(verdict_, IsEmpty());
}

TEST_F(WandVerdict, WarnsOfPointsWhereNoMarkerWasWaved) {
  for (const unsigned seed : {1, 3, 6}) {
    WandRig rig = WandRig::Ceiling(8, seed);
    // The marker hardly leaves one height, so little is known about the points above and below.
    rig.reach.y = 0.02;
    constexpr int kMinimum = 4;
    verdict_.clear();
    const auto results = CalibrateFromWand(
        ChooseWandSamples(WaveMarker(rig), {.samples = 300, .minimum_cameras = kMinimum}), kMinimum,
        {.cancel = {}, .seed = 1});
    ASSERT_THAT(results, SizeIs(8)) << seed;
    // The result may be far off, but it is one; the warning has to tell of the rest of the volume.
    EXPECT_LT(CompareWithTruth(rig, results), 150) << seed;
    EXPECT_THAT(verdict_, ElementsAre(HasSubstr("Wave it also near the floor"))) << seed;
  }
}

// Unless it is calibrated as it stood afterwards.
TEST_F(WandVerdict, NamesTheCameraThatWasPushed) {
  // Counts the refusals among the nine waves. Without it the test would pass if no push were ever
  // noticed.
  int named = 0;
  for (const double distance : {0.01, 0.03, 0.1}) {
    for (const unsigned seed : {1, 2, 3}) {
      WandRig rig = WandRig::Ring(8, seed);
      RigCamera& pushed = rig.cameras[3];
      // Called for one camera after the other in a frame. Slot 7 is the last of the eight, so
      // `frame` counts whole frames and the push comes between two of them.
      const C2DTakeBody take = WaveMarker(rig, [&, frame = 0](size_t slot, auto&) mutable {
        if (slot != 7 || ++frame != 1500) return;
        pushed.position = pushed.position + pushed.right * distance;
      });
      const auto results =
          CalibrateFromWand(ChooseWandSamples(take, {.samples = 300, .minimum_cameras = 7}), 7,
                            {.cancel = {}, .seed = 1}, &failure_);
      if (!results.empty()) {
        // The rig keeps the pushed position, so a result is compared with where the camera stood
        // afterwards.
        EXPECT_LT(CompareWithTruth(rig, results), 10) << distance << " " << seed;
        continue;
      }
      ++named;
      EXPECT_THAT(failure_.reason, HasSubstr("moved"));
      // The camera at index 3 has the number 4.
      EXPECT_THAT(failure_.cameras, ElementsAre(4));
    }
  }
  EXPECT_GT(named, 3);
}

// Hardly any of the samples tells of it.
TEST_F(WandVerdict, NamesTheCameraThatWasPushedInTheLastSeconds) {
  for (const int cameras : {3, 8}) {
    // With 3000 frames in a wave, 250, 150 or 75 of them come after the push. The samples are
    // spread over the whole wave, so it is the additional ones from its end that show the move.
    for (const int frame : {2750, 2850, 2925}) {
      for (const unsigned seed : {1, 2}) {
        WandRig rig = WandRig::Ring(cameras, seed);
        RigCamera& pushed = rig.cameras[1];
        const C2DTakeBody take = WaveMarker(rig, [&, calls = 0](size_t, auto&) mutable {
          // Counts calls and not frames: with 8 cameras, frame 2750 ends at call 22000.
          if (++calls == cameras * frame) pushed.position = pushed.position + pushed.right * 0.03;
        });
        EXPECT_THAT(CalibrateFromWand(ChooseWandSamples(take, {.minimum_cameras = cameras - 1}),
                                      cameras - 1, {.cancel = {}, .seed = 1}, &failure_),
                    IsEmpty());
        EXPECT_THAT(failure_.cameras, ElementsAre(2)) << cameras << " " << frame << " " << seed;
      }
    }
  }
}

// Another wave wouldn't go better.
TEST_F(WandVerdict, TakesNoCameraForPushedWhereAllWarmUp) {
  constexpr double kDrift = 1.8;  // pixels, in the whole wave
  for (const unsigned seed : {1, 2, 3}) {
    WandRig rig = WandRig::Ring(8, seed);
    const C2DTakeBody take = WaveMarker(rig, [calls = 0](size_t slot, auto& pixel) mutable {
      // Counted before the marker is looked for, so the drift grows with time even where a camera
      // doesn't see it: call 12000 of 24000 gives 0.9 pixels. The cameras drift in different
      // directions, 2.4 radians from one to the next.
      const double drift = kDrift * ++calls / (8 * 3000),
                   direction = 2.4 * static_cast<double>(slot);
      if (!pixel) return;
      (*pixel)[0] += drift * std::cos(direction);
      (*pixel)[1] += drift * std::sin(direction);
    });
    // All eight must be calibrated: a slow drift that they share in size is no reason to ask for
    // new samples.
    EXPECT_THAT(CalibrateFromWand(ChooseWandSamples(take, {.samples = 300, .minimum_cameras = 7}),
                                  7, {.cancel = {}, .seed = 1}, &failure_),
                SizeIs(8))
        << failure_.reason;
  }
}

}  // namespace
