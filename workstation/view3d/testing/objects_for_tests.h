/*
 * Gives tests a document with its render objects and a canvas to draw them on, without a window on
 * the screen. The constructor creates the objects, AddFrame supplies markers, and Render takes the
 * objects through update, drawing and reading back. Much of the display state is global, so the
 * destructor resets it for the next test.
 */
#pragma once

#include <gtest/gtest.h>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/gfx/device.h"
#include "workstation/gfx/testing/pixels_for_tests.h"
#include "workstation/reconstruction/reconstruction_settings.h"
#include "workstation/ui/main_window.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/stage/capture_volume.h"
#include "workstation/view3d/stage/rays.h"
#include "workstation/view3d/views/view.h"

// The render objects of a document, drawn without the pane.
class RenderObjectsTest : public DocumentTest {
 protected:
  RenderObjectsTest() {
    gfx::Device::Get().Restore();
    CreateRenderObjects(true);
  }
  ~RenderObjectsTest() override {
    CreateRenderObjects(false);
    SetMarkerDiameter(22);
    MarkersOnTop = false;
    GetSceneLights() = {};
    SceneDisplay = {};
    VolumeDisplay = {};
    // The ray masks are globals, not members of CRORays, and outlive the objects deleted above.
    SelectedRaysMask = 0;
    UntrackedRaysMask = 0;
    SetBackgroundColour(Qt::black);
  }

  // With the ids 1, 2 and so on.
  static std::shared_ptr<C3DMarkerSet> AddFrame(const std::vector<CVector3>& positions) {
    auto frame = std::make_shared<C3DMarkerSet>();
    for (const CVector3& position : positions) {
      // The count is read before the marker is added, so the first gets 1.
      frame->Add(std::make_shared<C3DMarker>(frame->GetCount() + 1, position));
    }
    DocAdd3DFrame(frame);
    return frame;
  }

  // One frame of 800 x 600 on black. From the front a metre has 300 pixels, and (0, 0.8, 0) is in
  // the middle.
  QImage Render(int preset = C3DView::kFront, int window = 0) {
    C3DView view(preset);
    return Render(view, window);
  }
  // Takes the caller's view, so that a test can keep one over several frames.
  QImage Render(C3DView& view, int window = 0) {
    view.SetupProjection(window, 800, 600);
    EXPECT_TRUE(UpdateRenderObjects());
    // Cleared only after the update, in which objects such as CRORays read it to decide whether to
    // fetch again.
    SceneDirty = false;
    EXPECT_TRUE(canvas_.Begin({800, 600}, 1, {},
                              GetSceneLights().SetupLights(view.GetTarget() - view.GetEye())));
    DrawRenderObjects(window, canvas_, view);
    EXPECT_TRUE(canvas_.End());
    return canvas_.GetPicture().image;
  }

  gfx::Canvas canvas_;
  ScriptedPrompt prompt_;
};
