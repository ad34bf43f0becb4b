/*
 * Has the tracker work on a document's models while the test loads, edits, solves and deletes
 * them. Frames come from a feeder thread in one test and from playback of a take in the other. For
 * each frame a sender reads the models under their locks and leaves its result in two atomics,
 * which the first test polls to see that tracking has caught up with a change. In the second test,
 * the pose is checked only while the tracker is paused.
 */
#include <chrono>
#include <thread>

#include "workstation/document/testing/document_for_tests.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/frame_sender.h"
#include "workstation/tracking/solvers/testing/stage_for_tests.h"
#include "workstation/tracking/tracker.h"

namespace {

// Reads all models as the stream does.
class ModelReadingSender : public FrameSender {
 public:
  void SendStreamingFrame(float, const C3DMarkerSet*, int) override {
    int tracked = 0;
    for (const auto& model : DocHoldSkeletons()) {
      std::lock_guard guard(model->GetLock());
      tracked += model->GetBoneCount() > 0 && model->GetRootBone()->IsTracked();
    }
    // Stored before the frame counter rises, so whoever sees a new count reads a result at least
    // as new.
    tracked_models = tracked;
    ++frames;
  }

  std::atomic<int> tracked_models{0};
  std::atomic<int> frames{0};
};

class ModelsInUse : public DocumentTest {
 protected:
  ModelsInUse() {
    WriteModelFile(folder_ / "person.skl", {"Person", "", stage_.Add(MakeStagePerson()).model});
    WriteModelFile(folder_ / "prop.rgb", {"Prop", "", stage_.Add(MakeStageProp()).model});
    GetTracker().SetFrameSender(sender_);
  }
  ~ModelsInUse() override {
    GetTracker().Stop();
    GetTracker().SetFrameSender(nullptr);
  }

  void LoadModels() {
    document_->LoadFile(folder_ / "person.skl");
    document_->LoadFile(folder_ / "prop.rgb");
  }
  std::shared_ptr<C3DMarkerSet> MakeFrame(int frame) {
    const float time = static_cast<float>(frame) / 100;
    stage_.actors[0].Dance(time, {});
    stage_.actors[1].Place({2, 1, std::sin(time)}, QuaternionFromAxis({0, 1, 0}, time));
    return stage_.MakeFrame(time);
  }
  bool IsTracking(int models) {
    const int frames = sender_->frames;
    // A frame begun before the change may still raise the count once. With 7 frames read, the
    // result counts from the 9th on.
    return Eventually(
        [&] { return sender_->frames > frames + 1 && sender_->tracked_models == models; });
  }

  Stage stage_;
  const std::shared_ptr<ModelReadingSender> sender_ = std::make_shared<ModelReadingSender>();
};

TEST_F(ModelsInUse, AreLoadedEditedAndDeletedWhileFramesAreTracked) {
  const std::jthread feeder([&](const std::stop_token& stop) {
    for (int frame = 0; !stop.stop_requested(); ++frame) {
      DocAdd3DFrame(MakeFrame(frame));
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  });
  for (int round = 0; round < 10; ++round) {
    LoadModels();
    const auto mesh = MakeStagePerson(1, SkeletonTemplate::kSkeleton);
    DocAddSkeleton(mesh);
    const auto person = DocHoldSkeleton(0);
    person->GetRootBone()->AttachBone(*mesh->GetRootBone());
    // Of the three models two are expected, as the mesh was never added to the stage.
    ASSERT_TRUE(IsTracking(2)) << round;

    person->RemoveBoneById(10);  // the left hand
    DocHoldSkeleton(1)->SetEnabled(false);
    document_->SaveFile(folder_ / "saved.skl", 0);
    DocDeleteSkeleton(2);
    ASSERT_TRUE(IsTracking(1)) << round;

    DocDeleteSkeleton(0);
    // The prop is still there, but was disabled above.
    ASSERT_TRUE(IsTracking(0)) << round;
    // The prop has moved up to index 0. Either way, the next round begins without models.
    round % 2 == 0 ? DocDeleteSkeleton(0) : document_->OnNewDocument();
  }
}

TEST_F(ModelsInUse, AreSolvedByOthersAndLoseTheirTakeWhileItIsPlayed) {
  CurrentAppMode = AppMode::kEdit;
  C3DTrackStreamArray& takes = *document_->Get3DTakes();
  for (int round = 0; round < 5; ++round) {
    LoadModels();
    GetTracker().Stop();
    takes.ProcessTake(true);
    ModelTracker batch(DocHoldSkeletons());
    for (int frame = 0; frame < 20; ++frame) {
      const auto markers = MakeFrame(frame);
      batch.Track(*markers);
      for (const auto& model : DocHoldSkeletons()) {
        takes.AddFrame(frame, markers->GetTimeStamp(), *model);
      }
    }
    takes.ProcessTake(false);
    GetTracker().Start();

    for (int frame = 0; frame < 20; ++frame) {
      DocSetPlaybackTime(static_cast<float>(frame) / 100);
      if (frame == 10) DocDeleteSkeleton(1);
      // Playback runs from frame 0 to 19 while this thread solves the same models from 19 down to
      // 0.
      DocGetModelSolver()->SolveSkeletonsAtFrame(19 - frame, 2);
    }
    {
      const TrackerPause pause;
      DocGetModelSolver()->SolveSkeletonsAtFrame(3, 2);
      DocSetPlaybackTime(0.15f);
      // Puts the actors back to frame 3, the one solved last. Playback time was moved to frame 15,
      // which mustn't touch the models during the pause.
      MakeFrame(3);
      EXPECT_LT(Distance(DocHoldSkeleton(0)->GetRootPosition(),
                         stage_.actors[0].truth->GetRootPosition()),
                0.002f);
    }
    DocSetPlaybackTime(0);
    takes.RemoveCurrentTake();
    DocDeleteSkeleton(0);
  }
}

}  // namespace
