#include "workstation/tracking/solvers/labelled_solver.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <string>
#include <vector>

#include "workstation/data/trajectories/track_stream.h"
#include "workstation/tracking/solvers/rigged_model.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

// Nobody wears markers to the millimetre. What is left of an upper arm's three must not take that
// for a shoulder that has moved.
TEST(LabelledSolver, KnowsTheElbowOfAnUpperArmThatHasLostAMarker) {
  constexpr int kFrames = 80, kLost = 20;
  using enum SkeletonTemplate;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody38Markers}) {
    int solved = 0, misplaced = 0;
    for (int trial = 0; trial < 30; ++trial) {
      Stage stage;
      stage.random.seed(trial);
      StageActor& actor = stage.Add(MakeStagePerson(1, layout));
      for (const auto& bone : actor.truth->GetBones()) {
        const CVector3 miss = stage.Scatter(0.01F);
        for (const auto& marker : bone->GetMarkers()) {
          marker->SetLocalPosition(marker->GetLocalPosition() + miss + stage.Scatter(0.008F));
        }
      }
      CBone2& arm = *actor.truth->GetBones().FindByName("LUArm");
      CBone2& forearm = *actor.truth->GetBones().FindByName("LFArm");
      std::vector<std::vector<CVector3>> markers;  // by frame
      std::vector<CVector3> elbows;
      for (int frame = 0; frame < kFrames; ++frame) {
        const float time = 0.1F * static_cast<float>(frame);
        arm.PointAt(arm.GetWorldPosition() + CVector3{-0.4F, -0.7F * std::cos(time),
                                                      0.5F + 0.5F * std::sin(1.7F * time)},
                    false);
        forearm.PointAt(forearm.GetWorldPosition() + CVector3{0.5F, std::cos(2 * time), 1}, false);
        actor.Place({0, 1, 0}, {});
        markers.emplace_back();
        for (const auto& marker : actor.truth->GetMarkers()) {
          markers.back().push_back(marker->position + stage.Scatter(0.003F));
        }
        elbows.push_back(forearm.GetWorldPosition());
      }

      RiggedModel rigged(*actor.model);
      const std::string lost = arm.GetMarkers()[trial % 3]->GetName();
      std::vector<C3DTrackStream> samples(rigged.GetRig().GetMarkerCount());
      std::vector<const C3DTrackStream*> tracks;
      for (int marker = 0; marker < std::ssize(samples); ++marker) {
        const int index = rigged.GetModelIndex(marker);
        const bool is_lost = actor.model->GetMarker(index)->GetName() == lost;
        for (int frame = 0; frame < (is_lost ? kLost : kFrames); ++frame) {
          samples[marker].SetAtGrow(frame, C3DTrack(0, markers[frame][index]));
        }
        tracks.push_back(&samples[marker]);
      }
      LabelledSolver solver(rigged.GetRig(), true);
      const std::vector<const C3DMarker*> none(rigged.GetRig().GetMarkerCount());
      for (int frame = kLost; frame < kFrames; frame += 5) {
        const std::optional<Posture> posture = solver.Solve(tracks, frame);
        ASSERT_TRUE(posture);
        rigged.Write(&*posture, none);
        const CBone2& found = *actor.model->GetBones().FindByName("LFArm");
        misplaced += Distance(found.GetWorldPosition(), elbows[frame]) > 0.05F;
        ++solved;
      }
    }
    EXPECT_LT(misplaced * 12, solved) << static_cast<int>(layout);
  }
}

// A marker has been away for a second when others of the limb are hidden for an instant, too. The
// frames around it tell where the limb is, and nobody sees it jump.
TEST(LabelledSolver, KeepsALimbOnItsWayWhileMoreOfItIsHiddenForAnInstant) {
  constexpr int kFrames = 120, kFirstHidden = 59, kEndHidden = 62;
  struct Case {
    std::vector<std::string> away;
    std::vector<std::string> hidden;
    std::string joint;
  };
  const Case cases[] = {{{"LThighFront"}, {"LKnee", "LShinFront"}, "LShin"},
                        {{"LShoulderBack", "LElbow", "LUArmTop"},
                         {"LWristFront", "LHandOut", "LWristBack"},
                         "LHand"}};
  for (const auto& [away, hidden, joint] : cases) {
    float summed_error = 0;
    int count = 0;
    for (int trial = 0; trial < 20; ++trial) {
      Stage stage;
      StageActor& actor = stage.Add(MakeStagePerson());
      RiggedModel rigged(*actor.model);
      std::vector<C3DTrackStream> samples(rigged.GetRig().GetMarkerCount());
      std::vector<CVector3> places;
      for (int frame = 0; frame < kFrames; ++frame) {
        actor.Dance(static_cast<float>(trial) + static_cast<float>(frame) / 120, {});
        places.push_back(actor.truth->GetBones().FindByName(joint)->GetWorldPosition());
        for (int marker = 0; marker < std::ssize(samples); ++marker) {
          const auto& seen = actor.truth->GetMarker(rigged.GetModelIndex(marker));
          const bool is_away = frame > 0 && frame < kFrames - 1 &&
                               std::ranges::find(away, seen->GetName()) != away.end();
          const bool is_hidden = frame >= kFirstHidden && frame < kEndHidden &&
                                 std::ranges::find(hidden, seen->GetName()) != hidden.end();
          if (!is_away && !is_hidden) samples[marker].SetAtGrow(frame, C3DTrack(0, seen->position));
        }
      }
      std::vector<const C3DTrackStream*> tracks;
      for (const C3DTrackStream& track : samples) tracks.push_back(&track);
      LabelledSolver solver(rigged.GetRig(), true);
      const std::vector<const C3DMarker*> none(samples.size());
      for (int frame = kFirstHidden; frame < kEndHidden; ++frame) {
        const std::optional<Posture> posture = solver.Solve(tracks, frame);
        ASSERT_TRUE(posture);
        rigged.Write(&*posture, none);
        const CBone2& found = *actor.model->GetBones().FindByName(joint);
        summed_error += Distance(found.GetWorldPosition(), places[frame]);
        ++count;
      }
    }
    EXPECT_LT(summed_error / static_cast<float>(count), 0.005F) << joint;
  }
}

}  // namespace
