/*
 * Attaches the bones of stage people and a prop to each other and checks where the repeaters end
 * up. The first and third tests copy poses and compare world positions with the leader's, scaled
 * or not as the sizes and the aligned setting demand. The other two send links through a project's
 * archive, load them while some or all models are absent, and call Resume once they are present.
 * There the order of storing, unlinking, loading and resuming decides what each expectation
 * proves.
 */
#include "workstation/tracking/solvers/retargeting.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <tuple>

#include "workstation/base/archive.h"
#include "workstation/tracking/model_tracker.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

TEST(Retargeting, AnotherBuildWithOtherAxesRepeatsTheTrackedMotion) {
  Stage stage;
  StageActor& source = stage.Add(MakeStagePerson());
  const auto target = MakeStagePerson(0.5f, SkeletonTemplate::kSkeleton);
  // Every bone gets axes of its own, so copying the leader's rotations as they are would put the
  // joints elsewhere. Only turns counted from each reference pose can match.
  for (const auto& bone : target->GetBones()) bone->SetBaseRotation(stage.AnyRotation());
  for (int i = 0; i < 24; ++i) source.model->GetBone(i)->AttachBone(*target->GetBone(i));
  ModelTracker tracker({source.model, target});
  const auto get_lowest_joint = [&] {
    float lowest = source.model->GetRootPosition().y;
    for (const auto& bone : source.model->GetBones()) {
      lowest = std::min(lowest, bone->GetWorldPosition().y);
    }
    return lowest;
  };
  // Measured before the first dance step, as the lambda reads the current pose and the lift below
  // needs the height at rest.
  const float standing = get_lowest_joint();

  const struct {
    bool aligned;
    CVector3 drag;
    CVector3 root_scale;  // his feet stay as high as the leader's
  } cases[] = {
      {false, {}, {0.5f, 0.5f, 0.5f}}, {true, {}, {1, 0.5f, 1}}, {true, {1, 0, 2}, {1, 0.5f, 1}}};
  float time = 0;
  for (const auto& [aligned, drag, root_scale] : cases) {
    target->SetRetargetScaled(aligned);
    target->GetRootBone()->Translate(target->GetRootPosition() + drag);
    source.Dance(time += 0.01f, {1, 0, -1});
    tracker.Track(*stage.MakeFrame(time));
    ASSERT_TRUE(source.IsTracked());

    const CVector3 root = source.model->GetRootPosition();
    // Halving the root's height would also halve how far the leader has left the ground, so the
    // other half is added. If the leader's hip rises with the whole body from 1 m to 1.2 m, then
    // 0.6 + 0.1 gives 0.7 m: the target's own hip height of 0.5 m and the full rise of 0.2 m.
    const float lift = aligned ? (get_lowest_joint() - standing) / 2 : 0;
    const CVector3 scaled = {root.x * root_scale.x, root.y * root_scale.y + lift,
                             root.z * root_scale.z};
    for (int i = 0; i < 24; ++i) {
      // Joints lie half as far from the root in either mode, since the target's build is half as
      // large. Only the root's place depends on the mode.
      const CVector3 expected =
          scaled + drag + (source.model->GetBone(i)->GetWorldPosition() - root) * 0.5f;
      EXPECT_LT(Distance(target->GetBone(i)->GetWorldPosition(), expected), 1e-4f) << i;
    }
  }
}

TEST(Retargeting, WhoIsBackDoesNotTakeARepeaterFromWhomTheUserGaveHimTo) {
  std::vector<std::shared_ptr<CSkeleton2>> models;
  for (const char* const name : {"Troll", "Anna", "Ben"}) {
    models.push_back(MakeStagePerson());
    models.back()->SetName(name);
  }
  // These names refer to the vector's elements, so once the loop further down replaces the models,
  // they and get_leaders mean the new ones.
  const auto [troll, anna, ben] = std::tie(models[0], models[1], models[2]);
  const auto get_leaders = [&] {
    return std::pair(anna->GetRootBone()->GetAttachedBones().size(),
                     ben->GetRootBone()->GetAttachedBones().size());
  };
  const auto store = [](RetargetingOfProject& project, RetargetingOfProject::Models present) {
    std::vector<uint8_t> bytes;
    CArchive archive(&bytes);
    project.Serialize(archive, present);
    return bytes;
  };
  const auto load = [](const std::vector<uint8_t>& bytes, RetargetingOfProject::Models present) {
    RetargetingOfProject project;
    CArchive archive(bytes);
    project.Serialize(archive, present);
    return project;
  };
  anna->GetRootBone()->AttachBone(*troll->GetRootBone());
  RetargetingOfProject nothing_waits;
  const std::vector<uint8_t> before = store(nothing_waits, models);

  const std::vector<std::shared_ptr<CSkeleton2>> without_anna = {troll, ben};
  RetargetingOfProject project = load(before, without_anna);
  // Anna's link to Troll is still waiting in the project at this point. The bytes stored next hold
  // Ben's link as well, and both compete for Troll when they are loaded.
  ben->GetRootBone()->AttachBone(*troll->GetRootBone());
  const std::vector<uint8_t> meanwhile = store(project, without_anna);
  project.Resume(models);
  EXPECT_EQ(get_leaders(), (std::pair<size_t, size_t>(0, 1)));

  for (auto& model : models) {
    const std::string name = model->GetName();
    model = MakeStagePerson();
    model->SetName(name);
  }
  const CVector3 place = {1, 1, 0};
  // Ben is moved before loading and no tracker runs, so Troll can only reach this place through
  // the loading itself. Both have the same build, hence no scale.
  ben->GetRootBone()->SetPosePosition(place);
  load(meanwhile, models);
  EXPECT_EQ(get_leaders(), (std::pair<size_t, size_t>(0, 1))) << "reopened";
  EXPECT_LT(Distance(troll->GetRootPosition(), place), 1e-4f) << "before any other frame comes";
}

TEST(Retargeting, WhoIsHeldInAHandGoesWhereThatIs) {
  const auto giant = MakeStagePerson(2);
  const auto puppet = MakeStagePerson();
  CBone2& hand = *giant->GetBones().FindByCode(SegmentCode::kLeftHand);
  hand.AttachBone(*puppet->GetRootBone());
  for (const bool aligned : {true, false}) {
    puppet->SetRetargetScaled(aligned);
    RetargetFrom(*giant);
    // The giant is twice the puppet's size, so unaligned the hand's place is halved, and aligned
    // it is taken as it is. A hand and a root are different parts of a body, so no standing height
    // enters.
    EXPECT_LT(Distance(puppet->GetRootPosition(), hand.GetWorldPosition() * (aligned ? 1 : 0.5f)),
              1e-4f);
  }
}

TEST(Retargeting, WhoWasPulledToTheFloorOrOntoAStageInAnOlderProjectStaysThere) {
  const std::vector<std::shared_ptr<CSkeleton2>> models = {MakeStagePerson(), MakeStagePerson(0.5f),
                                                           MakeStageProp()};
  const auto [anna, troll, sword] = std::tie(models[0], models[1], models[2]);
  anna->SetName("Anna");
  troll->SetName("Troll");
  sword->SetName("Sword");
  CBone2& hip = *anna->GetRootBone();
  CBone2& hand = *anna->GetBones().FindByCode(SegmentCode::kLeftHand);
  // Troll is half as tall, so with his hip as high as Anna's his feet hung half her hip height
  // above the floor. An old drag of -floated therefore only put him on the floor and becomes 0,
  // while 0.3 - floated put him on a stage and becomes 0.3. The remaining rows must keep their
  // drag.
  const float floated = anna->GetStandingHeight(hip) / 2;  // as his hip was as high as hers
  const struct {
    CBone2& source;
    CSkeleton2& repeater;
    bool is_old;
    bool is_scaled;
    float lift;
    float kept;
  } cases[] = {{hip, *troll, true, true, -floated, 0},
               {hip, *troll, true, true, 0.3f - floated, 0.3f},
               {hip, *troll, true, true, 0, 0},
               {hip, *troll, true, false, 0.3f, 0.3f},
               {hip, *troll, false, true, -0.5f, -0.5f},
               {hand, *troll, true, true, -0.5f, -0.5f},
               {hip, *sword, true, true, -0.5f, -0.5f},
               {*sword->GetRootBone(), *troll, true, true, -0.5f, -0.5f}};
  for (const auto& [source, repeater, is_old, is_scaled, lift, kept] : cases) {
    SCOPED_TRACE(source.GetName() + " leads " + repeater.GetName());
    CSkeleton2& leader = *source.GetOwner();
    CBone2& root = *repeater.GetRootBone();
    source.AttachBone(root);
    repeater.SetRetargetScaled(is_scaled);
    root.Translate(root.GetWorldPosition() + CVector3{1, lift, 2});
    std::vector<uint8_t> stored;
    const auto store = [&](RetargetingOfProject& project, RetargetingOfProject::Models present) {
      stored.clear();
      CArchive archive(&stored);
      project.Serialize(archive, present);
    };
    RetargetingOfProject project;
    store(project, models);
    // The link's flags start 32 bytes before the end. Writing 1 or 0 there leaves kIsScaled or
    // nothing, and so clears kStandsOnSoles, which is how an older project looks.
    if (is_old) stored[stored.size() - 8 * 4] = is_scaled;
    // Both sides let go, so that only Resume can bring the link back.
    leader.StopLeading(repeater);
    repeater.StopRepeating(leader);

    // It is opened and saved while they are away.
    for (int i = 0; i < 2; ++i) {
      // With no models given the link has to wait, and it must be saved again still marked as old
      // or new. Otherwise the drag would be converted twice or not at all.
      CArchive archive(stored);
      project.Serialize(archive, {});
      store(project, {});
    }
    project.Resume(models);
    EXPECT_LT(Distance(root.drag.offset, {1, kept, 2}), 1e-6f) << root.drag.offset.y;
    // All rows share the same three models, so each has to leave them unlinked for the next.
    leader.StopLeading(repeater);
    repeater.StopRepeating(leader);
  }
}

}  // namespace
