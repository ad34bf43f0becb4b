/*
 * Puts the tracker through staged performances and compares labels, joints and frame counts with
 * the known truth. Each actor pairs a truth, which is posed and has markers hidden, with the model
 * that the tracker fills in. The fixture shares one stage, clock and tracker among its helpers:
 * Dance and Stand build the tracker from the actors on the stage if there is none, so actors are
 * added first and the tracker is reset for a new cast. Several tests judge a single frame with a
 * temporary tracker instead, so that no tracking state carries over between trials. Where chance
 * decides, they bound the number of failures over many trials.
 */
#include <gtest/gtest.h>

#include <array>

#include "workstation/tracking/model_tracker.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

class SkeletonTracking : public testing::Test {
 protected:
  // On an empty stage, with chances of its own.
  void BeginTrial(int trial) {
    // Both must go: a tracker that was kept would still be the one built for the former cast. The
    // clock, the spacing and the stage's other settings stay as they are.
    stage_.actors.clear();
    tracker_.reset();
    stage_.random.seed(trial);
  }
  // One frame of the dance, with the actors side by side.
  void Dance(int frames = 1) {
    if (tracker_ == nullptr) tracker_ = std::make_unique<ModelTracker>(stage_.GetModels());
    for (int i = 0; i < frames; ++i) {
      // Frames are 1/120 s apart, so 60 of them make the half second and 120 the full second that
      // the tests speak of.
      time_ += 1.0f / 120;
      float x = 0;
      // The sum starts at zero in each frame and is raised before use: with 1.5 m the first actor
      // dances at x = 1.5 and the second at x = 3.
      for (StageActor& actor : stage_.actors) actor.Dance(time_, {x += spacing_, 0, 0});
      tracker_->Track(*stage_.MakeFrame(time_));
    }
  }
  void Stand(int frames = 1) {
    if (tracker_ == nullptr) tracker_ = std::make_unique<ModelTracker>(stage_.GetModels());
    // Only time passes here. Whoever wants a new pose sets it on the truth before the call.
    for (int i = 0; i < frames; ++i) tracker_->Track(*stage_.MakeFrame(time_ += 1.0f / 120));
  }
  // Half a second long one shin of each of two people is hidden, then the other, and so on. `hide`
  // says what is hidden besides, `look` is called after each frame.
  struct Sides {
    // These are the first letters of marker names, "L" or "R", to which "Shin" and the like are
    // added.
    std::string hidden;
    std::string other;
  };
  // The sides are taken by value because they are exchanged after each round. Both callbacks see
  // them as they stand in the current round.
  template <typename Hide, typename Look>
  void DanceWithHiddenShins(Sides sides, const Hide& hide, const Look& look) {
    spacing_ = 0.5f;
    // Forty rounds of 60 watched frames with two actors give 4800 calls of `look`, against which
    // the callers' limits are to be read.
    for (int round = 0; round < 40; ++round, std::swap(sides.hidden, sides.other)) {
      for (StageActor& actor : stage_.actors) actor.Hide("", false);
      Dance(10);
      for (int frame = 0; frame < 60; ++frame) {
        for (StageActor& actor : stage_.actors) {
          for (const char* name : {"Shin", "Ankle", "BigToe"}) actor.Hide(sides.hidden + name);
          // Called before the frame is made, so what it hides is already missing in that frame.
          // `frame` starts at 0 in each round.
          hide(actor, sides, frame);
        }
        Dance();
        for (const StageActor& actor : stage_.actors) look(actor);
      }
    }
  }
  // The name must be one of the model's, as the result of the search is dereferenced without a
  // check. The reference is to the model's own marker, so changes through it stay.
  static CBoneMarker& Marker(CSkeleton2& model, std::string_view name) {
    return **std::ranges::find(model.GetMarkers(), name, &CBoneMarker::GetName);
  }

  Stage stage_;
  std::unique_ptr<ModelTracker> tracker_;
  float time_ = 0;
  float spacing_ = 1.5f;  // metres
};

TEST_F(SkeletonTracking, FollowsADancerOfWhomATenthIsMissing) {
  StageActor& dancer = stage_.Add(MakeStagePerson());
  // The first frame comes before any marker goes missing, so the dancer is found whole and the
  // loop tests only the following.
  Dance();
  stage_.missing = 0.1f;
  double squared_errors = 0;
  int count = 0;
  for (int frame = 0; frame < 1200; ++frame) {
    Dance();
    // Compared with what is shown, not with 36: a missing marker costs nothing, but each visible
    // one must have its own label.
    ASSERT_EQ(dancer.CountRightLabels(), dancer.shown_count) << frame;
    for (int bone = 0; bone < 24; ++bone) {
      if (dancer.model->GetBone(bone)->IsEndSite()) continue;
      squared_errors += std::pow(dancer.GetJointError(bone), 2);
      ++count;
    }
  }
  // The root mean square over all frames and joints, in metres: 1.5 mm.
  EXPECT_LT(std::sqrt(squared_errors / count), 0.0015);
  // Tracking may turn the joints but not stretch the bones, so the offsets must be exactly equal.
  // The root's is left out.
  for (int bone = 1; bone < 24; ++bone) {
    EXPECT_EQ(dancer.model->GetBone(bone)->GetOffset(), dancer.truth->GetBone(bone)->GetOffset());
  }
}

TEST_F(SkeletonTracking, AcquiresAnyPoseBesideAnotherPersonAndStrays) {
  using enum SkeletonTemplate;
  // With nothing missing every trial must succeed. With a twentieth missing, 150 of 200 are
  // enough, so a quarter may fail.
  const struct {
    SkeletonTemplate layout;
    float missing;
    int trials;
    int least_found;
  } cases[] = {
      {kBody36Markers, 0, 200, 200}, {kBody36Markers, 0.05f, 200, 150}, {kBody34Markers, 0, 30, 30},
      {kBody38Markers, 0, 30, 30},   {kBody45Markers, 0, 30, 30},
  };
  for (const auto& [layout, missing, trials, least_found] : cases) {
    Stage stage;
    stage.missing = missing;
    StageActor& wanted = stage.Add(MakeStagePerson(1, layout));
    StageActor& other = stage.Add(MakeStagePerson(0.92f, layout));
    int found = 0;
    for (int trial = 0; trial < trials; ++trial) {
      stage.ScatterStrays(20);
      stage.StrikeAnyPose(wanted, {0, 1, 0});
      stage.StrikeAnyPose(other, {0.8f, 1, 0});
      // The tracker lives for one frame and knows only one of the two models, so the other
      // person's markers are as foreign to it as the strays. The result is read from the model
      // afterwards.
      ModelTracker({wanted.model}).Track(*stage.MakeFrame(0));
      // A trial counts only without a single wrong label. Labels that are lacking don't spoil it,
      // but with no marker missing the next check forbids those too.
      found += wanted.IsTracked() && wanted.CountWrongLabels() == 0;
      if (missing == 0) {
        EXPECT_EQ(wanted.CountRightLabels(), wanted.shown_count) << trial;
      }
    }
    EXPECT_GE(found, least_found) << static_cast<int>(layout) << " with " << missing;
  }
}

TEST_F(SkeletonTracking, TakesNobodyElseForThePerformer) {
  StageActor& absent = stage_.Add(MakeStagePerson());
  StageActor& other = stage_.Add(MakeStagePerson(0.9f));
  absent.Hide("");
  // This person's markers stay in view while the model is switched off, so the absent one is
  // tempted by a complete human figure.
  other.model->SetEnabled(false);
  stage_.ScatterStrays(100);
  Dance(300);
  // Below zero the count runs through the frames without tracking, and it starts anew when that
  // state changes. So this exact value also rules out that the performer was taken as found for a
  // moment in between.
  EXPECT_EQ(absent.model->GetRootBone()->tracked_frames, -306);
}

// Five centimetres less, and markers that are worn a little elsewhere, look much like moved skin.
TEST_F(SkeletonTracking, SeldomTakesSomebodyAlmostAsTallForThePerformerWhoIsAway) {
  using enum SkeletonTemplate;
  int taken = 0;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody38Markers}) {
    for (int trial = 0; trial < 100; ++trial) {
      Stage stage;
      stage.random.seed(trial);
      StageActor& absent = stage.Add(MakeStagePerson(1, layout));
      absent.Hide("");
      StageActor& other = stage.Add(MakeStagePerson(0.97f, layout));
      for (const auto& marker : other.truth->GetMarkers()) {
        // Only the truth's markers move. The model that is tracked belongs to the absent performer
        // and keeps its own layout.
        marker->SetLocalPosition(marker->GetLocalPosition() + stage.Scatter(0.003f));
      }
      stage.StrikeAnyPose(other, {0, 1, 0});
      ModelTracker({absent.model}).Track(*stage.MakeFrame(0));
      taken += absent.IsTracked();
    }
  }
  // Of 200 trials, 100 for each layout, fewer than 15 percent may go wrong.
  EXPECT_LT(taken, 30);
}

TEST_F(SkeletonTracking, FindsALimbAgainWhereverItHasGone) {
  StageActor& dancer = stage_.Add(MakeStagePerson());
  stage_.ScatterStrays(20);
  const std::vector<std::string_view> cases[] = {
      {"LWrist", "LHand"},
      {"RWrist", "RHand", "RElbow", "RUArm"},
      {"RElbow", "RUArm"},
      {"Head"},
      {"LThigh", "LKnee", "LShin", "LAnkle", "LBigToe", "LLittleToe"},
      {"RBigToe", "RLittleToe", "LBigToe", "LLittleToe"},
      {"Waist", "LWaist", "RWaist"},
      {"Back", "LBack", "RBack", "LShoulder", "RShoulder", "Head"},
  };
  for (int round = 0; round < 3; ++round) {
    for (const auto& names : cases) {
      Dance(5);
      for (const std::string_view name : names) dancer.Hide(name);
      // The dance goes on while the limb is hidden, so after 70 frames it comes back in another
      // place than where it was last seen.
      Dance(70);
      // Guards the test itself: if the names hid fewer than two of the 36 markers, the checks
      // below would pass without having tested much.
      ASSERT_LE(dancer.shown_count, 34);
      // The case of the waist may lose the whole skeleton, since it takes markers from the root.
      // With all the others the rest of the body must go on.
      ASSERT_TRUE(dancer.IsTracked() || names[0] == "Waist") << names[0];
      dancer.Hide("", false);
      // Five frames leave room for the pause after a limb search in vain: with 3 to wait, Repair
      // skips the bone three times and searches at the fourth.
      Dance(5);
      ASSERT_EQ(dancer.CountRightLabels(), 36) << names[0];
      ASSERT_LT(dancer.GetLargestJointError(), 0.01f) << names[0];
    }
  }
}

// Where a foot may be whose shin is hidden there are also the other foot, hands and other people.
TEST_F(SkeletonTracking, TakesNobodyElsesMarkersForAFootWhoseShinIsHidden) {
  stage_.Add(MakeStagePerson());
  stage_.Add(MakeStagePerson(0.95f));
  int misplaced = 0;
  const auto hide = [](StageActor& actor, const Sides& sides, int frame) {
    actor.Hide(sides.hidden + "LittleToe");
    // These are lost now and then.
    actor.Hide(sides.other + "BigToe", frame % 20 < 3);
    // A false second argument shows the marker again, which is why these calls are repeated in
    // every frame. Here the toe is away for 3 frames of 20.
    actor.Hide(sides.other + "LittleToe", frame % 20 < 3);
    // The two hands take turns, 15 frames each, so one of these markers is always there to be
    // mistaken for a foot's.
    actor.Hide("LHandOut", frame % 30 < 15);
    actor.Hide("RHandOut", frame % 30 >= 15);
  };
  DanceWithHiddenShins({"L", "R"}, hide, [&](const StageActor& actor) {
    for (int bone = 0; bone < actor.model->GetBoneCount(); ++bone) {
      // A bone that is given up counts for nothing here. Only one that claims to be tracked and is
      // more than 10 cm off does.
      misplaced += actor.model->GetBone(bone)->IsTracked() && actor.GetJointError(bone) > 0.1f;
    }
  });
  EXPECT_LT(misplaced, 10);
}

// While a hip's marker is out of its place, the whole skeleton is looked for again and again.
TEST_F(SkeletonTracking, TakesNoSingleMarkerForAFootWhoseShinIsHidden) {
  stage_.Add(MakeStagePerson());
  stage_.Add(MakeStagePerson(0.95f));
  for (const StageActor& actor : stage_.actors) {
    CBoneMarker& slipped = Marker(*actor.truth, "WaistFront");
    slipped.SetLocalPosition(slipped.GetLocalPosition() + CVector3{0.01f, 0, 0});
  }
  int wrong = 0;
  const auto hide = [](StageActor& actor, const Sides& sides, int frame) {
    // In frames 10 to 19 of every 20 the little toe is shown while the shin, ankle and big toe of
    // that side are hidden: a foot with a single marker, which is easily confused with a stray
    // one.
    actor.Hide(sides.hidden + "LittleToe", frame % 20 < 10);
    actor.Hide(sides.other + "BigToe", frame % 20 < 5);
    actor.Hide(sides.other + "LittleToe", frame % 20 < 3);
  };
  DanceWithHiddenShins({"R", "L"}, hide,
                       [&](const StageActor& actor) { wrong += actor.CountWrongLabels(); });
  EXPECT_LT(wrong, 500);
}

// Else the legs' markers are looked for in wrong places once they come back.
TEST_F(SkeletonTracking, LetsAHipWithASingleMarkerTurnWithTheChest) {
  StageActor& turner = stage_.Add(MakeStagePerson());
  ModelTracker tracker({turner.model});
  for (int frame = 0; frame < 240; ++frame) {
    const float time = static_cast<float>(frame) / 120;
    // The angle equals the time, so the body turns by one radian per second, nearly 2 radians in
    // all.
    turner.Place({0, 1, 0}, QuaternionFromAxis({0, 1, 0}, time));
    // Twenty frames are tracked whole first. The hiding is done once and lasts, as nothing below
    // shows the markers again.
    if (frame == 20) {
      for (const auto& marker : turner.truth->GetMarkers()) {
        const std::string bone = marker->GetBone()->GetName();
        const bool is_of_leg =
            bone.ends_with("Thigh") || bone.ends_with("Shin") || bone.ends_with("Foot");
        turner.Hide(marker->GetName(), is_of_leg || bone == "Hip");
      }
      // Must follow the loop, which has just hidden this marker with the others of the hip.
      turner.Hide("WaistFront", false);
    }
    tracker.Track(*stage_.MakeFrame(time));
    // Holds for the hidden legs as well. From frame 20 to 239 the body turns by another 1.8
    // radians, so a hip that kept its last rotation would carry the legs far away. This is why
    // Solve adds no pull for bone 0.
    ASSERT_LT(turner.GetLargestJointError(), 0.02F) << frame;
  }
}

// A hanging arm's elbow was taken for the hip, and one leg for the other.
TEST_F(SkeletonTracking, KnowsTheLegsOnceAHipIsSeenThatWasHiddenFromTheStart) {
  using enum SkeletonTemplate;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody36Markers, kBody38Markers}) {
    for (int trial = 0; trial < 10; ++trial) {
      BeginTrial(trial);
      StageActor& actor = stage_.Add(MakeStagePerson(stage_.Uniform(0.85f, 1.05f), layout));
      for (const char* name : {"LUArm", "RUArm", "LThigh", "RThigh"}) {
        CBone2& limb = *actor.truth->GetBones().FindByName(name);
        // The limbs hang nearly straight down, up to 0.3 forwards or backwards for each 1 down,
        // which brings the elbows near the hip.
        limb.PointAt(limb.GetWorldPosition() + CVector3{0, -1, stage_.Uniform(-0.3f, 0.3f)}, false);
      }
      for (const auto& marker : actor.truth->GetRootBone()->GetMarkers()) {
        actor.Hide(marker->GetName());
      }
      actor.Place({0, 1, 0}, {});
      // Half a second without the hip is time enough to settle on a wrong guess, which the tracker
      // must then give up by itself.
      Stand(60);
      actor.Hide("", false);
      // Longer than the pause of 10 frames that RepairAll sets after a root search in vain, so at
      // least one more search fits in.
      Stand(20);
      EXPECT_EQ(actor.CountRightLabels(), actor.shown_count)
          << static_cast<int>(layout) << ", " << trial;
    }
  }
}

TEST_F(SkeletonTracking, CountsEachBoneAndLetsUnmarkedOnesTakeTheirParents) {
  StageActor& dancer = stage_.Add(MakeStagePerson());
  Dance(4);
  EXPECT_EQ(tracker_->GetTrackedSegmentCount(), 19);
  dancer.Hide("LWrist");
  dancer.Hide("LHand");
  dancer.Hide("RWristBack");
  dancer.Hide("WaistBack");
  Dance(2);

  const CBoneSet& bones = dancer.model->GetBones();
  // The counts go on over both calls of Dance, 4 + 2 = 6, for a bone that stays tracked. The hand
  // has lost its markers and starts anew at -1, -2.
  EXPECT_EQ(bones.FindByName("LFArm")->tracked_frames, 6);
  EXPECT_EQ(bones.FindByName("LHand")->tracked_frames, -2);
  // The end of the hand has no markers of its own and follows its parent's count.
  EXPECT_EQ(bones.FindByName("LHandEnd")->tracked_frames, -2);
  EXPECT_EQ(bones.FindByName("RHand")->tracked_frames, 6);
  // Hand and hand end are both lost, yet the number falls by one only: the end isn't counted as a
  // segment.
  EXPECT_EQ(tracker_->GetTrackedSegmentCount(), 18);
  CVector3 solved;
  // Being tracked isn't enough for a bone to tell where its hidden marker is. The right hand still
  // counts as tracked but gives no place for this one, while the hip does, to within 2 mm.
  EXPECT_FALSE(Marker(*dancer.model, "RWristBack").GetSolvedPosition(solved));
  ASSERT_TRUE(Marker(*dancer.model, "WaistBack").GetSolvedPosition(solved));
  EXPECT_LT(Distance(solved, Marker(*dancer.truth, "WaistBack").position), 0.002f);
}

TEST_F(SkeletonTracking, BridgesAShortBlackoutAndFindsWhoComesBackLater) {
  StageActor& dancer = stage_.Add(MakeStagePerson());
  Dance(10);
  // Too little for a search, but enough to go on with.
  dancer.Hide("");
  Dance(3);
  // The blackout shows in the count at once, even though it is short enough to be bridged.
  EXPECT_EQ(dancer.model->GetRootBone()->tracked_frames, -3);
  dancer.Hide("", false);
  dancer.Hide("RWrist");
  dancer.Hide("Head");
  Dance();
  // The first frame after the blackout must label everything that is shown. Two names hide five
  // markers here, 36 - 5 = 31, because one name covers all that begin with it.
  EXPECT_EQ(dancer.CountRightLabels(), 31);

  dancer.Hide("");
  Dance(100);
  // Moves the dancer from x = 1.5 to x = -2, 3.5 m away. That is far beyond kRootRepairRadius, but
  // PlanSearch sets no limit to the distance for somebody who isn't found.
  spacing_ = -2;
  dancer.Hide("", false);
  Dance(10);
  EXPECT_EQ(dancer.CountRightLabels(), 36);
}

// As after a click on the timeline, where the take then rests.
TEST_F(SkeletonTracking, FindsWhoWasAwayInTheOneFrameAfterAJump) {
  StageActor& dancer = stage_.Add(MakeStagePerson());
  Dance();
  EXPECT_EQ(dancer.CountRightLabels(), 36) << "in the first frame of all";
  for (const float jump : {-0.2f, 3.0f}) {
    // Three successive lengths, so that the result doesn't hang on which frame of a repeating
    // order of searches the return happens to meet.
    for (int away = 101; away < 104; ++away) {
      dancer.Hide("");
      Dance(away);
      dancer.Hide("", false);
      time_ += jump;
      // Just one frame: whoever isn't found in it stays missing on a timeline that rests.
      Dance();
      EXPECT_EQ(dancer.CountRightLabels(), 36) << away << " frames, " << jump << " s";
    }
  }

  // There the frame is made anew when other settings or another calibration show more of it.
  dancer.Hide("");
  Dance(101);
  dancer.Hide("", false);
  // Calls the tracker directly because Dance and Stand would both advance the clock, and the point
  // is a second frame with the same time.
  tracker_->Track(*stage_.MakeFrame(time_));
  EXPECT_EQ(dancer.CountRightLabels(), 36);
}

// Muscles carry the markers of a hanging arm a centimetre away from where the T-pose had them.
TEST_F(SkeletonTracking, FindsHangingArmsWhoseSkinHasMovedInOneFrame) {
  using enum SkeletonTemplate;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody36Markers, kBody38Markers}) {
    for (int trial = 0; trial < 40; ++trial) {
      Stage stage;
      stage.random.seed(trial);
      StageActor& actor = stage.Add(MakeStagePerson(stage.Uniform(0.9f, 1.1f), layout));
      for (const char* name : {"LUArm", "RUArm"}) {
        CBone2& arm = *actor.truth->GetBones().FindByName(name);
        for (const auto& marker : arm.GetMarkers()) {
          // Done on the truth alone, so the model still expects the markers where the T-pose had
          // them.
          marker->SetLocalPosition(marker->GetLocalPosition() + stage.Scatter(0.005f));
        }
        arm.PointAt(arm.GetWorldPosition() + CVector3{0, -1, stage.Uniform(-0.2f, 0.2f)}, false);
      }
      actor.Place({0, 1, 0}, QuaternionFromAxis({0, 1, 0}, stage.Uniform(0, 6.28f)));
      ModelTracker({actor.model}).Track(*stage.MakeFrame(0));
      // One of them may be too far away for this frame.
      EXPECT_GE(actor.CountRightLabels(), actor.shown_count - 1)
          << static_cast<int>(layout) << ", " << trial;
      EXPECT_LT(actor.GetLargestJointError(), 0.03f) << static_cast<int>(layout) << ", " << trial;
    }
  }
}

// On the second morning the markers sit some millimetres from where the model has them. Two of a
// hand then fit better when it is turned over than all three do.
TEST_F(SkeletonTracking, TurnsNoHandOverWhoseMarkersWerePutOnAnew) {
  using enum SkeletonTemplate;
  constexpr int kTrials = 60;
  int turned = 0;
  for (const SkeletonTemplate layout : {kBody36Markers, kBody45Markers}) {
    for (int trial = 0; trial < kTrials; ++trial) {
      BeginTrial(trial);
      StageActor& performer = stage_.Add(MakeStagePerson(1, layout));
      for (const auto& marker : performer.truth->GetMarkers()) {
        marker->SetLocalPosition(marker->GetLocalPosition() + stage_.Scatter(0.004f));
      }
      performer.Place({0, 1, 0}, {});
      Stand(5);
      turned += std::ranges::any_of(std::array{"LHand", "RHand"}, [&](const char* name) {
        const auto rotation = [&](const CSkeleton2& person) {
          return person.GetBones().FindByName(name)->GetWorldRotation();
        };
        // The limit lies between the small errors that shifted markers cause and the 180 degrees
        // or so of a hand that is turned over.
        return DegreesBetween(rotation(*performer.model), rotation(*performer.truth)) > 60;
      });
    }
  }
  EXPECT_EQ(turned, 0);
}

// Its wrist's markers lie as well to the third when they have changed places.
TEST_F(SkeletonTracking, TurnsAHandBackThatWasTakenTurnedOver) {
  const auto model = MakeStagePerson();
  CBoneMarker& tip = Marker(*model, "LHandOut");
  tip.SetLocalPosition({tip.GetLocalPosition().x, tip.GetLocalPosition().y, 0});
  StageActor& actor = stage_.Add(model);
  CBone2& hand = *actor.truth->GetBones().FindByName("LHand");
  const auto twist = [&](float degrees) {
    hand.pose.SetRotation(QuaternionFromAxis({1, 0, 0}, degrees * kStageDegree));
    actor.Place({0, 1, 0}, {});
    Stand();
  };
  twist(130);
  // Makes sure that the mistake is there to be mended. Otherwise the rest would pass without
  // testing anything.
  ASSERT_EQ(actor.CountWrongLabels(), 2) << "the palm looks up as if it looked down";
  // One frame for each 5 degrees. With the wrist's markers exchanged the hand seems turned by half
  // a circle more: a true 130 degrees look like about 50, but a true 0 like about 180. So the
  // wrong reading grows ever less likely, until IsStrained sees a joint turned beyond its usual
  // range and the limb is searched.
  for (float degrees = 130; degrees >= 0; degrees -= 5) twist(degrees);
  EXPECT_EQ(actor.CountRightLabels(), 36);
}

// The two that are left say no more the right way round, but turn the hand less.
TEST_F(SkeletonTracking, TurnsAHandBackThatHasLostAMarker) {
  for (int trial = 0; trial < 10; ++trial) {
    BeginTrial(trial);
    StageActor& actor = stage_.Add(MakeStagePerson());
    CBoneMarker& slipped = Marker(*actor.truth, "WaistFront");
    // Keeps the hip from fitting well, so the hand has to be mended while the root isn't at ease
    // either.
    slipped.SetLocalPosition(slipped.GetLocalPosition() + CVector3{0.02f, 0, 0});
    actor.Hide("LHandOut");
    CBone2& hand = *actor.truth->GetBones().FindByName("LHand");
    const auto twist = [&](float degrees) {
      hand.pose.SetRotation(QuaternionFromAxis({1, 0, 0}, degrees * kStageDegree));
      actor.Place({0, 1, 0}, {});
      Stand();
    };
    float degrees = stage_.Uniform(110, 150);
    twist(degrees);
    ASSERT_EQ(actor.CountWrongLabels(), 2) << "the palm looks up as if it looked down";
    for (; degrees > 0; degrees -= 5) twist(degrees);
    // The loop ends with the palm almost straight. These frames allow for the pauses between limb
    // searches that have brought nothing better.
    Stand(20);
    // All but the one that is hidden, 36 - 1.
    EXPECT_EQ(actor.CountRightLabels(), 35) << trial;
  }
}

// With joints that turn farther than most, the left one's markers nearly fit the right one.
TEST_F(SkeletonTracking, TakesNeitherOfTwoFoldedArmsForTheOther) {
  using enum SkeletonTemplate;
  int exchanged = 0;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody38Markers}) {
    for (int trial = 0; trial < 100; ++trial) {
      Stage stage;
      stage.random.seed(trial);
      StageActor& actor = stage.Add(MakeStagePerson(1, layout));
      for (const auto& marker : actor.truth->GetMarkers()) {
        marker->SetLocalPosition(marker->GetLocalPosition() + stage.Scatter(0.003f));
      }
      const auto point = [&](const char* name, const CVector3& way) {
        CBone2& bone = *actor.truth->GetBones().FindByName(name);
        bone.PointAt(bone.GetWorldPosition() + way, false);
      };
      // The upper arms come first, as turning them later would carry the forearms along and spoil
      // their direction.
      point("LUArm", {-0.09f, 0.07f, 0.25f});
      point("RUArm", {0.09f, 0.07f, 0.25f});
      // The left forearm points to the right and the right one to the left, so they lie folded in
      // front of the chest as mirror images.
      point("LFArm", {0.93f, -0.21f, -0.07f});
      point("RFArm", {-0.93f, -0.21f, -0.07f});
      actor.Place({0, 1, 0}, {});
      ModelTracker({actor.model}).Track(*stage.MakeFrame(0));
      // Exchanged arms bring more than five wrong labels. A few wrong ones from other causes
      // aren't counted.
      exchanged += actor.CountWrongLabels() > 5;
    }
  }
  EXPECT_LT(exchanged, 10);
}

// A hidden upper arm swings about the shoulder, which the collar bone keeps in its place, or its
// markers would fit nowhere when they are back.
TEST_F(SkeletonTracking, KnowsTheShoulderOfAnUpperArmThatWasHiddenFromTheStart) {
  using enum SkeletonTemplate;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody36Markers, kBody38Markers}) {
    for (int trial = 0; trial < 20; ++trial) {
      Stage stage;
      stage.random.seed(trial);
      StageActor& actor = stage.Add(MakeStagePerson(1, layout));
      CBone2& arm = *actor.truth->GetBones().FindByName("LUArm");
      arm.PointAt(arm.GetWorldPosition() + CVector3{-0.3f, -1, stage.Uniform(-0.5f, 0.5f)}, false);
      actor.Place({0, 1, 0}, QuaternionFromAxis({0, 1, 0}, stage.Uniform(0, 6.28f)));
      for (const auto& marker : arm.GetMarkers()) actor.Hide(marker->GetName());
      ModelTracker({actor.model}).Track(*stage.MakeFrame(0));
      EXPECT_TRUE(actor.IsTracked());
      const CBone2& found = *actor.model->GetBones().FindByName("LUArm");
      // An upper arm's own position is its shoulder. None of its markers was ever seen, so what
      // keeps it within 10 cm is the pull on the collar bone towards its usual rotation.
      EXPECT_LT(Distance(found.GetWorldPosition(), arm.GetWorldPosition()), 0.1f)
          << static_cast<int>(layout) << ", " << trial;
    }
  }
}

// Without a marker on the collar bone, an upper arm's markers also fit in another order, about a
// shoulder that is far from its place.
TEST_F(SkeletonTracking, TakesNoUpperArmsMarkersForEachOtherWhoseSkinHasMoved) {
  using enum SkeletonTemplate;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody38Markers}) {
    int wrong = 0;
    for (int trial = 0; trial < 100; ++trial) {
      BeginTrial(trial);
      StageActor& actor = stage_.Add(MakeStagePerson(1, layout));
      const auto hide = [&](const std::string& bone, bool hide) {
        for (const auto& marker : actor.truth->GetBones().FindByName(bone)->GetMarkers()) {
          actor.Hide(marker->GetName(), hide);
        }
      };
      for (const std::string side : {"L", "R"}) {
        CBone2& arm = *actor.truth->GetBones().FindByName(side + "UArm");
        for (const auto& marker : arm.GetMarkers()) {
          marker->SetLocalPosition(marker->GetLocalPosition() + stage_.Scatter(0.014f));
        }
        // Outwards on either side: the left arm towards negative x, the right one towards positive
        // x.
        const CVector3 hanging{side == "L" ? -0.3f : 0.3f, -1, stage_.Uniform(-0.5f, 0.8f)};
        arm.PointAt(arm.GetWorldPosition() + hanging, false);
        hide(side + "UArm", true);
        hide(side + "Hand", true);
      }
      actor.Place({0, 1, 0}, {});
      Stand(30);
      // The hands stay hidden, so the order of an upper arm's markers has to be told without help
      // from below the elbow.
      hide("LUArm", false);
      hide("RUArm", false);
      Stand(30);
      wrong += actor.CountWrongLabels();
    }
    // Wrong labels are summed over 100 trials here, so not even one trial with two exchanged arms
    // would be likely to pass unnoticed.
    EXPECT_LT(wrong, 5) << static_cast<int>(layout);
  }
}

// Its joint says what the third would.
TEST_F(SkeletonTracking, FindsAnUpperArmAgainOfWhichOneMarkerStaysHidden) {
  using enum SkeletonTemplate;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody38Markers}) {
    stage_.actors.clear();
    tracker_.reset();
    StageActor& dancer = stage_.Add(MakeStagePerson(1, layout));
    const CBone2& arm = *dancer.truth->GetBones().FindByName("LUArm");
    int lost = 0;
    int misplaced = 0;
    for (int round = 0; round < 60; ++round) {
      Dance(5);
      for (const auto& marker : arm.GetMarkers()) dancer.Hide(marker->GetName());
      Dance(60);
      for (const auto& marker : arm.GetMarkers()) dancer.Hide(marker->GetName(), false);
      // Each of the three markers has its turn, in 20 of the 60 rounds. All are shown before, or
      // the one from this round couldn't be the only one hidden.
      dancer.Hide(arm.GetMarkers()[round % 3]->GetName());
      Dance(10);
      // Judged only after ten frames, not during the search. A quarter of the rounds, 15 of 60,
      // may fail.
      lost += dancer.CountRightLabels() < dancer.shown_count;
      misplaced += dancer.GetLargestJointError() > 0.1f;
      dancer.Hide("", false);
    }
    EXPECT_LE(lost, 15) << static_cast<int>(layout);
    EXPECT_LE(misplaced, 15) << static_cast<int>(layout);
  }
}

// Nobody wears markers to the millimetre. The two that are left must not take that for a shoulder
// that moves away little by little, and the elbow with it.
TEST_F(SkeletonTracking, KnowsTheElbowOfAnUpperArmThatHasLostAMarker) {
  using enum SkeletonTemplate;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody38Markers}) {
    constexpr int kTrials = 12, kFrames = 400;
    int misplaced = 0;
    for (int trial = 0; trial < kTrials; ++trial) {
      BeginTrial(trial);
      StageActor& dancer = stage_.Add(MakeStagePerson(1, layout));
      const CBone2& arm = *dancer.truth->GetBones().FindByName("LUArm");
      for (const auto& marker : arm.GetMarkers()) {
        marker->SetLocalPosition(marker->GetLocalPosition() + stage_.Scatter(0.008f));
      }
      // While all three markers are seen, the usual rotation of the collar bone follows by 0.005
      // at each Solve. With one per frame it covers about 39 percent of the way in 100 frames, as
      // 0.995 to the power of 100 is about 0.61.
      Dance(100);
      const CBone2& elbow = *dancer.truth->GetBones().FindByName("LFArm");
      const CBone2& found = *dancer.model->GetBones().FindByName("LFArm");
      dancer.Hide(arm.GetMarkers()[trial % 3]->GetName());
      // Long enough for a slow drift to show. The pull against it is stronger than stillness: for
      // a collar bone of 0.2 m, say, it weighs 0.2 * 0.04 = 0.008 against 0.001.
      for (int frame = 0; frame < kFrames; ++frame) {
        Dance();
        misplaced += Distance(found.GetWorldPosition(), elbow.GetWorldPosition()) > 0.05f;
      }
    }
    // One percent of 12 * 400 frames: fewer than 48 may have the elbow more than 5 cm off.
    EXPECT_LT(misplaced, kTrials * kFrames / 100) << static_cast<int>(layout);
  }
}

// The other two of the upper arm fit as well when it is turned over.
TEST_F(SkeletonTracking, SeldomBendsAnElbowTheWrongWayWhoseMarkerWasHiddenFromTheStart) {
  using enum SkeletonTemplate;
  for (const SkeletonTemplate layout : {kBody34Markers, kBody38Markers}) {
    int misplaced = 0;
    for (int trial = 0; trial < 24; ++trial) {
      BeginTrial(trial);
      StageActor& actor = stage_.Add(MakeStagePerson(1, layout));
      CBone2& arm = *actor.truth->GetBones().FindByName("LUArm");
      for (const auto& marker : arm.GetMarkers()) {
        marker->SetLocalPosition(marker->GetLocalPosition() + stage_.Scatter(0.005f));
      }
      actor.Hide("LElbow");
      const CVector3 hanging{-0.3f, -1, stage_.Uniform(-0.2f, 0.6f)};
      arm.PointAt(arm.GetWorldPosition() + hanging, false);
      CBone2& forearm = *actor.truth->GetBones().FindByName("LFArm");
      // Always forwards, as an elbow bends, so a forearm found bent backwards shows up in the
      // elbow's place.
      const CVector3 forwards{0, stage_.Uniform(-0.8f, 0.5f), 1};
      forearm.PointAt(forearm.GetWorldPosition() + forwards, false);
      actor.Place({0, 1, 0}, {});
      Stand(30);
      const CBone2& found = *actor.model->GetBones().FindByName("LFArm");
      // Counts only trials in which every label is right, so that what is measured is the posture
      // and not a mistake in the assignment.
      misplaced += actor.CountRightLabels() == actor.shown_count &&
                   Distance(found.GetWorldPosition(), forearm.GetWorldPosition()) > 0.1f;
    }
    EXPECT_LT(misplaced, 5) << static_cast<int>(layout);
  }
}

// Those who are away look for their performers in turns, but when some come back they all compare.
TEST_F(SkeletonTracking, FindsEachOfSeveralAmongManyWhoAreAway) {
  // The sizes run from 1.06 down to 0.85 in steps of 0.03, so neighbours differ little and each is
  // a tempting match for the next.
  for (int i = 0; i < 8; ++i) stage_.Add(MakeStagePerson(1.06f - 0.03f * static_cast<float>(i)));
  for (StageActor& actor : stage_.actors) actor.Hide("");
  Dance(50);
  // Numbers 5 and 6, of sizes 0.91 and 0.88, are neighbours, which makes them the hardest to tell
  // apart.
  for (const int back : {6, 2, 5}) stage_.actors[back].Hide("", false);
  Dance(40);
  for (int i = 0; i < 8; ++i) {
    const bool is_back = i == 2 || i == 5 || i == 6;
    // Those who are still away must have taken nothing from the three who came back.
    EXPECT_EQ(stage_.actors[i].CountRightLabels(), is_back ? 36 : 0) << i;
    EXPECT_EQ(stage_.actors[i].IsTracked(), is_back) << i;
  }
}

// Their models differ by less than the noise, but they are near where they were.
TEST_F(SkeletonTracking, TwinsWhoWereAwayComeBackAsThemselves) {
  for (int trial = 0; trial < 12; ++trial) {
    stage_.actors.clear();
    tracker_.reset();
    time_ = 0;
    stage_.random.seed(trial);
    for (int i = 0; i < 2; ++i) {
      const auto model = MakeStagePerson();
      for (const auto& marker : model->GetMarkers()) {
        marker->SetLocalPosition(marker->GetLocalPosition() + stage_.Scatter(0.0002f));
      }
      stage_.Add(model);
    }
    Dance(20);
    // Twins may have been taken for each other from the first frame on, which is no fault here. So
    // the number from before the absence is the measure, not 36.
    const int right_before = stage_.actors[0].CountRightLabels();
    for (StageActor& actor : stage_.actors) actor.Hide("");
    Dance(130);
    for (StageActor& actor : stage_.actors) actor.Hide("", false);
    Dance(30);
    EXPECT_EQ(stage_.actors[0].CountRightLabels(), right_before) << trial;
  }
}

// Their arms pass through each other all the time, and markers stay hidden for up to a second.
TEST_F(SkeletonTracking, NoWrongLabelLastsBetweenTwinsWhoDanceCloseTogether) {
  stage_.Add(MakeStagePerson());
  stage_.Add(MakeStagePerson());
  spacing_ = 0.45f;
  stage_.ScatterStrays(10);
  Dance();
  StageActor& first = stage_.actors[0];
  StageActor& second = stage_.actors[1];
  // Which twin got which model in the first frame is arbitrary. If they were taken the other way
  // round, the models change places, or all that follows would count as wrong.
  if (first.CountRightLabels() == 0) std::swap(first.model, second.model);

  int wrong = 0;
  for (int round = 0; round < 12; ++round) {
    for (int frame = 0; frame < 120; ++frame) {
      for (StageActor& actor : stage_.actors) {
        for (size_t i = 0; i < actor.hidden.size(); ++i) {
          // In each frame a hidden marker comes back with a chance of 2 percent and a shown one
          // vanishes with 0.5. So a gap lasts 50 frames on average, and in the long run 0.005 /
          // 0.025, a fifth, is hidden.
          if (stage_.Uniform(0, 1) < (actor.hidden[i] ? 0.02f : 0.005f)) actor.hidden[i].flip();
        }
      }
      Dance();
      wrong += first.CountWrongLabels() + second.CountWrongLabels();
    }
    for (StageActor& actor : stage_.actors) actor.Hide("", false);
    Dance(10);
    // Whatever was mixed up during the round must be right within ten frames of full view, so no
    // mistake is carried into the next one.
    ASSERT_EQ(first.CountRightLabels(), 36) << round;
    ASSERT_EQ(second.CountRightLabels(), 36) << round;
  }
  // 12 * 120 frames with 72 markers are 103680 labels. One in 200 makes 518.
  EXPECT_LT(wrong, 12 * 120 * 72 / 200);
}

TEST_F(SkeletonTracking, AForearmDoesNotWindUpOverTime) {
  StageActor& waver = stage_.Add(MakeStagePerson());
  // Going round a cone adds a little twist each time to a joint that only ever takes the shortest
  // way.
  for (int frame = 0; frame < 400; ++frame) {
    // 400 steps of 0.1 radians go round the cone more than six times. With a tilt of 0.7 radians,
    // a joint that took only the shortest way would gain about 85 degrees of twist in each round,
    // so winding up can't hide below the limit of 2 degrees.
    const float angle = static_cast<float>(frame) * 0.1f;
    waver.truth->GetBones().FindByName("RFArm")->SetRotation(
        QuaternionFromAxis({0, std::cos(angle), std::sin(angle)}, 0.7f));
    Stand();
  }
  EXPECT_LT(DegreesBetween(waver.model->GetBones().FindByName("RFArm")->GetRotation(),
                           waver.truth->GetBones().FindByName("RFArm")->GetRotation()),
            2);
}

TEST_F(SkeletonTracking, FixSwapExchangesNeighboursThatWereTakenForEachOther) {
  // The two are 20 mm apart, and a step of 22 mm takes the one to where the other is expected.
  auto model = MakeStagePerson();
  CBone2* const hip = model->GetRootBone();
  const CVector3 offset = Marker(*model, "WaistFront").GetLocalPosition() + CVector3{0.02f, 0, 0};
  model->AddMarker(std::make_shared<CBoneMarker>("Buckle", hip, offset), hip);
  StageActor& actor = stage_.Add(model);
  // The search would mend it too, but can't see the hip.
  const auto step = [&](const TrackingSettings& settings) {
    SetTrackingSettings(settings);
    // A new tracker each time, so the second run doesn't profit from what the first has learnt.
    tracker_.reset();
    actor.Hide("", false);
    actor.Place({0, 1, 0}, {});
    Stand(3);
    // Only after three frames in full view, in which the actor was found with both neighbours
    // labelled.
    for (const char* name : {"Head", "LWrist", "RWrist", "LHand", "RHand", "LElbow", "RElbow"}) {
      actor.Hide(name);
    }
    // A step of 18 mm puts the front marker 2 mm from where the other was a frame ago, much nearer
    // than to its own last place.
    actor.Place({0.018f, 1, 0}, {});
    Stand();
    return actor.CountWrongLabels();
  };
  EXPECT_EQ(step({}), 0);
  // Shows that the step really provokes the exchange, so the zero above is due to the setting.
  EXPECT_EQ(step({.fix_swap = false}), 2);
}

TEST_F(SkeletonTracking, SnapToCloudTakesWhatLiesAtTheSolvedPlace) {
  StageActor& actor = stage_.Add(MakeStagePerson());
  CBoneMarker& slipped = Marker(*actor.truth, "WaistBack");
  const CVector3 offset = slipped.GetLocalPosition();
  // Too far for the prediction, and no search knows it by its distances.
  const auto slip = [&](const TrackingSettings& settings) {
    SetTrackingSettings(settings);
    tracker_.reset();
    // The previous call has left the marker displaced, and each run has to start from the model's
    // own layout.
    slipped.SetLocalPosition(offset);
    Stand(3);
    slipped.SetLocalPosition(offset + CVector3{0, 0, -0.05f});
    Stand();
    return actor.CountRightLabels();
  };
  // Neither setting is enough alone. Only a snap that is switched on and also reaches the 5 cm of
  // the slip brings back the last of the 36.
  EXPECT_EQ(slip({.snap_distance = 60}), 35);
  EXPECT_EQ(slip({.snap_to_cloud = true}), 35);
  EXPECT_EQ(slip({.snap_to_cloud = true, .snap_distance = 60}), 36);
}

}  // namespace
