/*
 * Checks the solver on takes whose truth is known. A stage poses one skeleton, the truth, frame by
 * frame; the positions of its markers are recorded as trajectories, with chosen markers left out,
 * and the solver then poses a second skeleton, the model, from what is left. The tests compare
 * joints or the root of the two. As the truth moves on with each frame, its joints are noted while
 * a take is recorded, or it is posed once more before the comparison. A take is recorded in full
 * before it is solved, because the solver also looks at frames before and after the one asked for.
 */
#include "workstation/tracking/solvers/labelled_solver.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <ctime>
#include <optional>
#include <string>
#include <vector>

#include "workstation/data/trajectories/track_stream.h"
#include "workstation/tracking/solvers/rigged_model.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

// The joint must be one that the skeleton has, as the result of the lookup is used unchecked.
CVector3 PlaceOf(const CSkeleton2& model, const std::string& joint) {
  return model.GetBones().FindByName(joint)->GetWorldPosition();
}

// The trajectories of a performer, as labelled in a take.
class LabelledTake {
 public:
  explicit LabelledTake(CSkeleton2& model)
      : rigged_(model), samples_(rigged_.GetRig().GetMarkerCount()) {
    // These pointers lead into `samples_`, whose size is fixed before this loop. Resizing it later
    // would leave them dangling.
    for (const C3DTrackStream& track : samples_) tracks_.push_back(&track);
    BeginAnew();
  }

  // With a solver that knows nothing of the take.
  void BeginAnew() { solver_.emplace(rigged_.GetRig(), true); }

  // `see` gives the place of a marker, by its index in the model, and nothing when it is hidden.
  template <typename See>
  void AddFrame(int frame, const See& see) {
    for (int marker = 0; marker < std::ssize(samples_); ++marker) {
      // The solver counts markers as the rig does, while `see` wants the model's index, so each is
      // translated here.
      const std::optional<CVector3> seen = see(rigged_.GetModelIndex(marker));
      // A hidden marker writes nothing. When a frame is added a second time, such a marker keeps
      // the sample it had.
      if (seen) samples_[marker].SetAtGrow(frame, C3DTrack(0, *seen));
    }
  }
  // Puts the model into the frame.
  void Solve(int frame) {
    const std::optional<Posture> posture = solver_->Solve(tracks_, frame);
    const std::vector<const C3DMarker*> none(samples_.size());
    // Without a posture, Write gets null instead of a stale one. The list holds a null for each
    // marker.
    rigged_.Write(posture ? &*posture : nullptr, none);
  }

 private:
  // Order matters: the samples are sized by the rig, and the solver keeps a reference to that rig,
  // so `rigged_` comes first and is destroyed last.
  RiggedModel rigged_;
  std::vector<C3DTrackStream> samples_;
  std::vector<const C3DTrackStream*> tracks_;
  std::optional<LabelledSolver> solver_;
};

// Nobody wears markers to the millimetre. What is left of an upper arm's three must not take that
// for a shoulder that has moved.
TEST(LabelledSolver, KnowsTheElbowOfAnUpperArmThatHasLostAMarker) {
  // One marker is gone from frame 20 to the end, so the nearest frame that shows more of the arm
  // is 19, on one side only. At frame 75 that is 56 frames away, and the joint's play has grown to
  // 0.03 * 56 = 1.68 radians: the old posture hardly helps, and the two markers left have to tell.
  constexpr int kFrames = 80, kLost = 20;
  using enum SkeletonTemplate;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody38Markers}) {
    int solved = 0, misplaced = 0;
    for (int trial = 0; trial < 30; ++trial) {
      Stage stage;
      stage.random.seed(trial);
      StageActor& actor = stage.Add(MakeStagePerson(1, layout));
      for (const auto& bone : actor.truth->GetBones()) {
        // One shift is shared by all markers of a bone and a smaller one is each marker's own.
        // Only the truth is changed, so its markers sit elsewhere than the model has them.
        const CVector3 miss = stage.Scatter(0.01F);
        for (const auto& marker : bone->GetMarkers()) {
          marker->SetLocalPosition(marker->GetLocalPosition() + miss + stage.Scatter(0.008F));
        }
      }
      CBone2& arm = *actor.truth->GetBones().FindByName("LUArm");
      CBone2& forearm = *actor.truth->GetBones().FindByName("LFArm");
      // Each of the three markers is the lost one in ten of the thirty trials.
      const std::string lost = arm.GetMarkers()[trial % 3]->GetName();
      LabelledTake take(*actor.model);
      std::vector<CVector3> elbows;
      for (int frame = 0; frame < kFrames; ++frame) {
        const float time = 0.1F * static_cast<float>(frame);
        arm.PointAt(arm.GetWorldPosition() + CVector3{-0.4F, -0.7F * std::cos(time),
                                                      0.5F + 0.5F * std::sin(1.7F * time)},
                    false);
        forearm.PointAt(forearm.GetWorldPosition() + CVector3{0.5F, std::cos(2 * time), 1}, false);
        actor.Place({0, 1, 0}, {});
        take.AddFrame(frame, [&](int index) -> std::optional<CVector3> {
          const CBoneMarker& marker = *actor.truth->GetMarker(index);
          if (frame >= kLost && marker.GetName() == lost) return {};
          return marker.position + stage.Scatter(0.003F);
        });
        elbows.push_back(PlaceOf(*actor.truth, "LFArm"));
      }
      for (int frame = kLost; frame < kFrames; frame += 5) {
        take.Solve(frame);
        misplaced += Distance(PlaceOf(*actor.model, "LFArm"), elbows[frame]) > 0.05F;
        ++solved;
      }
    }
    // Twelve frames in each of thirty trials make 360 per layout, so at most 29 elbows may be more
    // than 5 cm off.
    EXPECT_LT(misplaced * 12, solved) << static_cast<int>(layout);
  }
}

// A marker has been away for a second when others of the limb are hidden for an instant, too. The
// frames around it tell where the limb is, and nobody sees it jump.
TEST(LabelledSolver, KeepsALimbOnItsWayWhileMoreOfItIsHiddenForAnInstant) {
  // Three frames, 59 to 61, lack the hidden markers as well. Frame 60 should be bridged from 58
  // and 62, which show more of the limb: that allows a play of 0.002 * 2 * 2 = 0.008 radians. From
  // frames 0 and 119, which alone show all of it, the play would be about 0.9 radians, far too
  // loose to hold the limb.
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
      LabelledTake take(*actor.model);
      std::vector<CVector3> places;
      for (int frame = 0; frame < kFrames; ++frame) {
        // Trials begin a second apart in the dance, so each meets the gap in another posture.
        actor.Dance(static_cast<float>(trial) + static_cast<float>(frame) / 120, {});
        places.push_back(PlaceOf(*actor.truth, joint));
        take.AddFrame(frame, [&](int index) -> std::optional<CVector3> {
          const CBoneMarker& marker = *actor.truth->GetMarker(index);
          // Seen in the first and the last frame only, so that the limb is fully shown somewhere,
          // but far from the gap.
          const bool is_away = frame > 0 && frame < kFrames - 1 &&
                               std::ranges::find(away, marker.GetName()) != away.end();
          const bool is_hidden = frame >= kFirstHidden && frame < kEndHidden &&
                                 std::ranges::find(hidden, marker.GetName()) != hidden.end();
          if (is_away || is_hidden) return {};
          return marker.position;
        });
      }
      for (int frame = kFirstHidden; frame < kEndHidden; ++frame) {
        take.Solve(frame);
        summed_error += Distance(PlaceOf(*actor.model, joint), places[frame]);
        ++count;
      }
    }
    EXPECT_LT(summed_error / static_cast<float>(count), 0.005F) << joint;
  }
}

// Nor does a joint jump where no frame shows all of the arm, because a marker was missing from the
// start: what is left allows several ways to bend it, and it keeps to one.
TEST(LabelledSolver, KeepsAnArmSteadyOfWhichAMarkerIsMissingInTheWholeTake) {
  constexpr int kFrames = 130;
  const std::string joints[] = {"LUArm", "LFArm", "LHand"};
  using enum SkeletonTemplate;
  for (const SkeletonTemplate layout :
       {kBody34Markers, kBody36Markers, kBody38Markers, kBody45Markers}) {
    // Serves only to list the markers. Each missing one gets a stage and a performer of its own.
    const auto wearer = MakeStagePerson(1, layout);
    for (const auto& missing : wearer->GetMarkers()) {
      const std::string bone = missing->GetBone()->GetName();
      if (bone != "LShoulder" && bone != "LUArm" && bone != "LHand") continue;
      SCOPED_TRACE(missing->GetName() + " of " + std::to_string(wearer->GetMarkerCount()));
      Stage stage;
      StageActor& actor = stage.Add(MakeStagePerson(1, layout));
      for (const auto& marker : actor.truth->GetMarkers()) {
        marker->SetLocalPosition(marker->GetLocalPosition() + stage.Scatter(0.005F));
      }
      const auto turn = [&](const char* name, const CQuaternion& rotation) {
        actor.truth->GetBones().FindByName(name)->pose.SetRotation(rotation);
      };
      LabelledTake take(*actor.model);
      std::vector<CVector3> places[std::size(joints)];  // by frame
      for (int frame = 0; frame < kFrames; ++frame) {
        // She shrugs and reaches out, with arms that hang down in between.
        const float time = static_cast<float>(frame) / 60;
        // Goes from 0 to 1 and back in about 126 frames, so the take holds one whole reach. At
        // frame 0 the upper arm aims at (-0.2, -1, 0), downwards; near frame 63, at (-0.2, 0, 1),
        // forwards.
        const float reach = 0.5F - 0.5F * std::cos(3 * time);
        const CVector3 aim{-0.2F, reach - 1, reach};
        turn("LShoulder", QuaternionFromVectors({-1, 0, 0}, {-1, 0.3F * reach, 0.1F}));
        turn("LUArm", QuaternionFromVectors({-1, 0, 0}, Normalized(aim)));
        turn("LFArm", QuaternionFromVectors({-1, 0, 0}, Normalized({-1, 0, 1.5F - reach})));
        turn("LHand",
             QuaternionFromVectors({-1, 0, 0}, Normalized({-1, 0.3F * std::sin(4 * time), 0})));
        actor.Place({0, 1, 0}, {});
        take.AddFrame(frame, [&](int index) -> std::optional<CVector3> {
          const CBoneMarker& marker = *actor.truth->GetMarker(index);
          if (marker.GetName() == missing->GetName()) return {};
          return marker.position + stage.Scatter(stage.noise);
        });
        for (size_t i = 0; i < std::size(joints); ++i) {
          places[i].push_back(PlaceOf(*actor.truth, joints[i]));
        }
      }
      int misplaced = 0;
      int jumps = 0;
      CVector3 last_misses[std::size(joints)];
      for (int frame = 0; frame < kFrames; ++frame) {
        take.Solve(frame);
        for (size_t i = 0; i < std::size(joints); ++i) {
          const CVector3 miss = PlaceOf(*actor.model, joints[i]) - places[i][frame];
          misplaced += miss.Length() > 0.06F;
          // A jump is a change of the error, not of the place: the arm's own movement cancels out,
          // and a steady offset doesn't count. Frame 0 has no error before it to compare with.
          jumps += frame > 0 && Distance(miss, last_misses[i]) > 0.03F;
          last_misses[i] = miss;
        }
      }
      EXPECT_EQ(jumps, 0);
      // 130 / 20 is 6 in whole numbers, so at most 5 of the 390 joints checked may be more than 6
      // cm off.
      EXPECT_LT(misplaced, kFrames / 20);
    }
  }
}

// As after a click near the end of the timeline.
TEST(LabelledSolver, ShowsAFarFrameAtOnceAndAsItIsWhenTheTakeIsPlayed) {
  constexpr int kFrames = 24'000;
  Stage stage;
  StageActor& actor = stage.Add(MakeStagePerson());
  LabelledTake take(*actor.model);
  for (int frame = 0; frame < kFrames; ++frame) {
    actor.Dance(static_cast<float>(frame) / 120, {});
    take.AddFrame(frame, [&](int index) -> std::optional<CVector3> {
      const CBoneMarker& marker = *actor.truth->GetMarker(index);
      if (marker.GetName() == "LElbow") return {};
      return marker.position;
    });
  }
  const auto solve = [&](int frame) {
    take.Solve(frame);
    return PlaceOf(*actor.model, "LFArm");
  };
  const std::clock_t start = std::clock();
  // 800 frames are 100 waypoints, less than the 500 beyond which the solver would begin anew. So
  // the waypoints are followed from the take's start without a break, as in playing.
  for (int frame = 0; frame < kFrames; frame += 800) solve(frame);
  const CVector3 played = solve(kFrames - 1);
  const std::clock_t jump = std::clock();
  take.BeginAnew();
  // The new solver starts 500 waypoints before the one it needs, at 2499 instead of 0. After such
  // a run-up it must agree to a tenth of a millimetre, though not to the bit.
  EXPECT_LT(Distance(solve(kFrames - 1), played), 0.0001F);
  // Measured in processor time: the jump must take less than a third of what playing took.
  EXPECT_LT((std::clock() - jump) * 3, jump - start);
}

// Remembered waypoints must give way to edited samples, and only from the first that differs.
// Frame 99 lies between the waypoints at 96 and 104, and its own samples stay untouched, so an
// edit can reach it only through other frames.
TEST(LabelledSolver, GoesOnFromFramesAsTheyAreAfterAnEdit) {
  Stage stage;
  StageActor& actor = stage.Add(MakeStagePerson());
  LabelledTake take(*actor.model);
  const auto add = [&](int frame, float shift) {
    actor.Dance(static_cast<float>(frame) / 120, {});
    take.AddFrame(frame, [&](int index) -> std::optional<CVector3> {
      const CBoneMarker& marker = *actor.truth->GetMarker(index);
      if (marker.GetName() == "LElbow") return {};
      return marker.position + CVector3{0, marker.GetName() == "LUArmTop" ? shift : 0, 0};
    });
  };
  const auto solve = [&] {
    take.Solve(99);
    return PlaceOf(*actor.model, "LFArm");
  };
  for (int frame = 0; frame < 120; ++frame) add(frame, 0);
  const CVector3 original = solve();
  // Of the waypoints, those at frames 56 to 96 are changed. The ones up to 48 still match their
  // samples and are kept; from 56 on they are solved again.
  for (int frame = 50; frame < 97; ++frame) add(frame, 0.05F);
  const CVector3 edited = solve();
  EXPECT_NE(edited, original);
  take.BeginAnew();
  // Compared exactly: a solver that remembers the take from before the edit must give the same as
  // one that has just met it.
  EXPECT_EQ(solve(), edited);
  for (int frame = 50; frame < 97; ++frame) add(frame, 0);
  EXPECT_EQ(solve(), original);
}

// The hip is hidden until the take ends, as by a chair, or but for one marker.
TEST(LabelledSolver, LetsAHiddenHipTurnWithTheChest) {
  constexpr int kFrames = 200, kFirstHidden = 10;
  for (const std::string still_seen : {"", "WaistFront"}) {
    Stage stage;
    StageActor& turner = stage.Add(MakeStagePerson());
    LabelledTake take(*turner.model);
    const auto place = [&](int frame) {
      // By the last frame the body has turned by almost 10 radians, over one and a half turns. The
      // hip was last seen whole in frame 9, so its rotation from there is of no use unless the
      // chest corrects it.
      turner.Place({0, 1, 0}, QuaternionFromAxis({0, 1, 0}, 0.05F * static_cast<float>(frame)));
    };
    for (int frame = 0; frame < kFrames; ++frame) {
      place(frame);
      take.AddFrame(frame, [&](int index) -> std::optional<CVector3> {
        const CBoneMarker& marker = *turner.truth->GetMarker(index);
        const bool is_hidden = marker.GetBone()->IsRoot() && marker.GetName() != still_seen;
        if (is_hidden && frame >= kFirstHidden) return {};
        return marker.position + stage.Scatter(stage.noise);
      });
    }
    for (int frame = kFirstHidden; frame < kFrames; ++frame) {
      // The error is taken against the truth as it stands now, which recording has left in the
      // last frame.
      place(frame);
      take.Solve(frame);
      ASSERT_LT(turner.GetRootDegreesOff(), 10) << frame << still_seen;
    }
  }
}

}  // namespace
