#include <gtest/gtest.h>

#include "workstation/tracking/model_tracker.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"

namespace {

TEST(Retargeting, AnotherBuildWithOtherAxesRepeatsTheTrackedMotion) {
  Stage stage;
  StageActor& source = stage.Add(MakeStagePerson());
  const auto target = MakeStagePerson(0.5f, SkeletonTemplate::kSkeleton);
  for (const auto& bone : target->GetBones()) bone->SetBaseRotation(stage.AnyRotation());
  for (int i = 0; i < 24; ++i) source.model->GetBone(i)->AttachBone(*target->GetBone(i));
  ModelTracker tracker({source.model, target});

  const struct {
    bool aligned;
    CVector3 drag;
    float root_scale;
  } cases[] = {{false, {}, 0.5f}, {true, {}, 1}, {true, {1, 0, 2}, 1}};
  float time = 0;
  for (const auto& [aligned, drag, root_scale] : cases) {
    target->SetRetargetScaled(aligned);
    target->GetRootBone()->Translate(target->GetRootPosition() + drag);
    source.Dance(time += 0.01f, {1, 0, -1});
    tracker.Track(*stage.MakeFrame(time));
    ASSERT_TRUE(source.IsTracked());

    const CVector3 root = source.model->GetRootPosition();
    for (int i = 0; i < 24; ++i) {
      const CVector3 expected =
          root * root_scale + drag + (source.model->GetBone(i)->GetWorldPosition() - root) * 0.5f;
      EXPECT_LT(Distance(target->GetBone(i)->GetWorldPosition(), expected), 1e-4f) << i;
    }
  }
}

}  // namespace
