/*
 * Checks that choosing trajectories makes the recording they came from current, with its cameras
 * but without its frames, and that a calibration opened beside them is saved with that recording.
 * The fixture fills one document with two pairs of takes, each test moves between them by
 * SetCurrentTake, and the cameras are read back through the document's functions.
 */
#include <gmock/gmock.h>

#include "workstation/document/items/current_take.h"
#include "workstation/document/testing/take_files_for_tests.h"
#include "workstation/document/testing/takes_2d_for_tests.h"

namespace {

using testing::ElementsAre;

// Two recordings of different cameras, and trajectories that were made from them.
class RecordingsOfTrajectories : public PropTakesTest {
 protected:
  RecordingsOfTrajectories() {
    for (const std::string title : {"walk", "run"}) {
      AddTake(title, {.first_serial = title == "walk" ? 1 : 11});
      document_->LoadFile(Write3DTakeFile(folder_ / title + ".pt3", title, kFrames));
    }
    // Both tests start at "walk" with its frames loaded, so that choosing its own trajectories
    // first has nothing to unload.
    SetCurrentTake(DataKind::k2DTake, 0);
  }
  static std::vector<int32_t> CalibratedCameras() {
    std::vector<int32_t> ids;
    // Ends at the first slot without a camera.
    for (int slot = 0; const auto camera = DocGetCamera(slot); ++slot) {
      if (camera->Shown().calibrated) ids.push_back(camera->GetId());
    }
    return ids;
  }
  bool HasFrames() { return !takes_.GetTakeStream().IsEmpty(); }

  C2DStreamManager& takes_ = *document_->Get2DTakes();
};

TEST_F(RecordingsOfTrajectories, ShowTheirCamerasAndLoadNoFramesThatNobodySees) {
  SetCurrentTake(DataKind::k3DTake, 0);
  EXPECT_TRUE(HasFrames()) << "they were there already";
  SetCurrentTake(DataKind::k3DTake, 1);
  EXPECT_EQ(DocGet2DTakeTitle(-1), "run");
  EXPECT_FALSE(HasFrames());
  EXPECT_THAT(CalibratedCameras(), ElementsAre(11, 12, 13, 14));
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), kFrames);

  SetAppMode(AppMode::kCapture);
  SetCurrentTake(DataKind::k3DTake, 0);
  ChooseAppMode(AppMode::kEdit);
  EXPECT_FALSE(HasFrames());
  EXPECT_THAT(CalibratedCameras(), ElementsAre(1, 2, 3, 4));

  SetCurrentTake(DataKind::k2DTake, 0);
  EXPECT_TRUE(HasFrames());
}

TEST_F(RecordingsOfTrajectories, AreSavedWithTheCalibrationThatWasOpenedBesideThem) {
  const auto height = [] { return DocFindCamera(11, true)->Shown().position.y; };
  const std::string calibration = folder_ / "higher.cal";
  SetCurrentTake(DataKind::k2DTake, 1);
  const float own_height = height();
  for (int slot = 0; const auto camera = DocGetCamera(slot); ++slot) {
    const CCameraBase shown = camera->Shown();  // which is a part of it
    *camera = shown;
    // Raises the camera by 0.5, the difference that the heights below are compared with.
    camera->ApplyGroundPlane(CMatrix4(), 1, 0.5F);
  }
  document_->SaveFile(calibration);

  // Going to "walk" and back drops the raised calibration. The check of own_height proves it, so
  // the later 0.5 can come only from the calibration file.
  SetCurrentTake(DataKind::k2DTake, 0);
  SetCurrentTake(DataKind::k3DTake, 1);
  ASSERT_FLOAT_EQ(height(), own_height);
  document_->LoadFile(calibration);
  ASSERT_FLOAT_EQ(height(), own_height + 0.5F);
  document_->SaveFile(folder_ / "run.pt2", 1);
  ASSERT_TRUE(document_->OnOpenDocument(folder_ / "run.pt2"));
  EXPECT_FLOAT_EQ(height(), own_height + 0.5F);
}

}  // namespace
