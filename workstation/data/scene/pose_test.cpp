/*
 * Checks playback of recorded poses, the arithmetic of a single pose and the transform of a line.
 * The stream test attaches a model that logs the calls it gets, then seeks through frames at 0, 1
 * and 2 and compares the log after the seeks. Taking the log also empties it, so a comparison
 * covers just the calls since the one before.
 */
#include "workstation/data/scene/pose.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "workstation/data/scene/line_3d.h"
#include "workstation/data/scene/model.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Writes down what happens to it.
class Skeleton : public CModel {
 public:
  int32_t GetId() const override { return 1; }
  std::string GetName() const override { return {}; }
  bool IsEnabled() const override { return true; }
  SceneItemType GetTypeCode() const override { return SceneItemType::kSkeleton; }
  int GetMarkerCount() const override { return 0; }
  ModelMarker* GetMarker(int /*index*/) override { return nullptr; }
  ModelBone* GetMarkerBone(int /*index*/) override { return nullptr; }
  ModelBone* GetRootBone() override { return nullptr; }
  CMatrix4 GetRootMatrix() const override { return {}; }
  CVector3 GetRootPosition() const override { return {}; }
  ModelRecordingOptions GetRecordingOptions() const override { return {}; }
  void ClearAssignedMarkers() override { log.push_back("clear markers"); }
  void ResetRootToReference() override { log.push_back("reset root"); }
  void BumpReaders() override { log.push_back("tell readers"); }

  std::vector<std::string> TakeLog() { return std::exchange(log, {}); }

 private:
  std::vector<std::string> log;
};

TEST(PoseSetStream, PreparesItsSkeletonForEachNewFrame) {
  Skeleton skeleton;
  CPoseSetStream stream;
  stream.SetSkeleton(&skeleton);
  // The stream has no frame yet, so the seek fails even with a model attached.
  EXPECT_FALSE(stream.SeekTime(0));
  for (const float time : {0.0F, 1.0F, 2.0F}) {
    auto frame = std::make_shared<CPoseSet>();
    frame->Add(std::make_shared<CPose>());
    frame->SetTimeStamp(time);
    stream.AddLoadedFrame(frame);
  }
  EXPECT_FALSE(stream.SeekTime(1)) << "only during playback";
  stream.SetMode(StreamMode::kPlayback);

  // The frame at 0 lasts until the one at 1, so 0.5 changes nothing and the model isn't called.
  EXPECT_FALSE(stream.SeekTime(0.5F)) << "still the first frame";
  EXPECT_THAT(skeleton.TakeLog(), IsEmpty());
  EXPECT_TRUE(stream.SeekTime(1));
  EXPECT_THAT(skeleton.TakeLog(), ElementsAre("clear markers", "tell readers"));
  EXPECT_TRUE(stream.SeekTime(0));
  EXPECT_THAT(skeleton.TakeLog(), ElementsAre("reset root", "tell readers"));

  // A stream without a model still seeks and reports the new frame.
  stream.SetSkeleton(nullptr);
  EXPECT_TRUE(stream.SeekTime(2));
}

TEST(Pose, KeepsRotationsAtLengthOne) {
  CPose pose;
  pose.SetRotation({0, 0, 0, 2});
  EXPECT_EQ(pose.GetRotation(), CQuaternion());
  // The length is 5, so x becomes 3 / 5 = 0.6.
  pose.SetRotation({3, 0, 4, 0});
  EXPECT_FLOAT_EQ(pose.GetRotation().x, 0.6F);

  pose.SetId(7);
  pose.SetPosition({1, 2, 3});
  CPose copy;
  copy.CopyFrom(pose);
  EXPECT_EQ(copy.GetId(), 7);
  EXPECT_EQ(copy.GetPosition(), CVector3(1, 2, 3));
  EXPECT_EQ(copy.GetRotation(), pose.GetRotation());
}

TEST(Line, TurnsBeforeItMoves) {
  C3DLine line(1, {{1, 0, 0}, {2, 0, 0}});
  line.position = {10, 0, 0};
  line.rotation = QuaternionFromAxis({0, 0, 1}, 1.5707964F);
  line.UpdateMatrix();
  // A quarter turn about z takes (2, 0, 0) to (0, 2, 0), and the move then gives (10, 2, 0).
  // Moving first would end at (0, 12, 0).
  EXPECT_LT(Distance(TransformPoint(line.points[1], line.pose), {10, 2, 0}), 1e-5F);
}

}  // namespace
