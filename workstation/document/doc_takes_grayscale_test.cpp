/*
 * Tests image takes through the document's functions, with one compressing camera of serial 4000
 * in slot 0. One test checks when a take comes about and what is answered for unknown cameras; the
 * other records, saves, loads and draws.
 */
#include <gmock/gmock.h>

#include "camera-library/core/frames/bitmap.h"
#include "workstation/data/testing/grayscale_images_for_tests.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/doors/outside_calls.h"

namespace {

class GrayscaleTakes : public DocumentTest {
 protected:
  static constexpr int kWidth = 64, kHeight = 48;

  // The device is a member, so it is complete before this body hands it to the camera.
  GrayscaleTakes() { DocAddCamera(std::make_shared<CompressingCamera>(device_)); }

  ImageDevice device_{4000, kWidth, kHeight};
};

TEST_F(GrayscaleTakes, AreForCamerasWhoseImagesAreWanted) {
  DocPrepareGrayscaleRecording();
  DocAddGrayscaleTake(false);
  // There is no take to receive the title, and the call must do no harm.
  DocSetGrayscaleTakeTitle(-1, "none");
  EXPECT_EQ(DocGetGrayscaleTakeCount(), 0);

  DocSetGrayscaleCamera(0, *DocGetCamera(0), true);
  EXPECT_TRUE(DocAnyGrayscaleRecordingEnabled());
  DocSetCameraGrayscaleFrameDecimation(4000, 3);
  EXPECT_EQ(DocGetCameraGrayscaleFrameDecimation(4000), 3);
  EXPECT_EQ(DocGetCameraGrayscaleFrameDecimation(1), 2) << "not active";
  EXPECT_EQ(DocGetCameraGrayscaleSizeDecimation(1), 1);
  DocToggleGrayscaleRecording(4000);
  EXPECT_FALSE(DocIsGrayscaleRecordingEnabled(4000));
}

TEST_F(GrayscaleTakes, AreSavedAndPlayed) {
  DocSetGrayscaleCamera(0, *DocGetCamera(0), true);
  // With an interval of 1 each of the ten groups keeps its image.
  DocSetCameraGrayscaleFrameDecimation(4000, 1);
  ASSERT_TRUE(DocAddGrayscaleTake(false));
  FrameGroupMaker groups;
  for (int i = 0; i < 10; ++i) {
    SetRawImage(groups.Begin(i * 0.1).AddCamera(0, i, {}), device_, 0, i);
    DocOnFrameGroup(groups.Get());
  }
  ASSERT_TRUE(DocStopGrayscaleRecording());
  ASSERT_TRUE(document_->SaveFile(folder_ / "images.grs"));

  // The emptied document ensures that the take found below comes from the file.
  document_->OnNewDocument();
  document_->LoadFile(folder_ / "images.grs");
  ASSERT_EQ(DocGetGrayscaleTakeCount(), 1);
  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  // Frame 5 is at 0.5 s and frame 6 at 0.6 s; in between, the earlier one is expected.
  DocSetPlaybackTime(0.55F);
  Vistrel::Bitmap picture(kWidth, kHeight, 0, Vistrel::Bitmap::kDepth8);
  ASSERT_TRUE(DocDrawGrayscaleImage(0, picture));
  EXPECT_EQ(picture(20, 10), TestPixel(0, 5, 20, 10));
}

}  // namespace
