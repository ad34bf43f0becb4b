/*
 * Feeds three points per frame to the wand module until samples come out, then empties the
 * document and checks that the engine is gone and the camera's reference count is 0.
 */
#include <gtest/gtest.h>

#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/document/testing/document_for_tests.h"

namespace {

using WandInDocument = DocumentTest;

TEST_F(WandInDocument, GetsTheFrameGroupsUntilTheDocumentIsEmptied) {
  AddDevice(1);
  DocRebuildActiveCameras();
  StartStopAllCameras(true);
  cModuleCorvCalibration& module = *DocGetWandModule();
  module.SetSettings({.samplingSpeed = 100, .stationaryMarkers = 0});
  module.StartWanding();
  module.GetEngine()->modeCheckDone = true;
  ASSERT_TRUE(Eventually([&] {
    Deliver([](size_t) { return Points{{300, 400}, {335, 400}, {400, 400}}; });
    return !DocGetRecentWandSamples(1, 10).empty();
  }));
  // The points went in by rising x and come out by falling x.
  EXPECT_EQ(DocGetRecentWandSamples(1, 10)[0],
            (std::array<float, 6>{400, 400, 335, 400, 300, 400}));

  document_->OnNewDocument();
  EXPECT_FALSE(module.GetEngine());
  EXPECT_EQ(devices_[0]->GetCamera().RefCount(), 0);
  WandOverlayMode = WandOverlay::kOff;
  ExpectedObjectCount = -1;
}

}  // namespace
