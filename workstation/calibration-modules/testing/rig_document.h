/*
 * Test fixture that stands in for both the document and the host of a wand module. Its constructor
 * fills a camera array from the simulated devices and registers the fixture in both roles. Deliver
 * then pulls frames from the rig and hands them to the module, whose questions about cameras are
 * answered from that array and whose messages gather in a list for the test to check. The
 * destructor undoes the registrations, since they outlast a single test.
 */
#pragma once

#include <gtest/gtest.h>

#include <tuple>
#include <vector>

#include "camera-library/core/modules/frame_group.h"
#include "workstation/calibration-modules/testing/live_rig.h"
#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/cameras/camera_array.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/reconstruction/reconstruct_3d.h"

// A wand module before a rig, with a document that has the rig's cameras, uncalibrated, and a host
// that keeps what it is sent.
class RigDocumentTest : public testing::Test, public DocumentAccess, public Host {
 protected:
  static constexpr int kCameras = 3;

  RigDocumentTest() {
    for (const auto& device : live_.devices) {
      const auto camera = std::make_shared<CCameraBase>(device->Serial());
      camera->Reset();
      cameras_.Add(camera);
    }
    live_.step = 10;
    CWandCalibrationSettings settings;
    settings.samplingSpeed = 100;
    module_.SetSettings(settings);
    SetCurrentDocument(this);
    SetHost(this);
  }
  // The engine goes first, while document and host are still registered. The overlay mode and the
  // object count are globals, so they are put back for the next test.
  ~RigDocumentTest() override {
    module_.DiscardEngine();
    CReconstruct3D::Stop();
    WandOverlayMode = WandOverlay::kOff;
    ExpectedObjectCount = -1;
    SetHost(nullptr);
    SetCurrentDocument(nullptr);
  }

  void Deliver(int groups) {
    Vistrel::FrameGroup group;
    // One group object serves all rounds, so it is emptied before each; a count of zero or less
    // delivers nothing.
    while (groups-- > 0) {
      group.Clear();
      for (Vistrel::Frame* const frame : live_.NextFrames()) {
        if (frame->RefCount() == 0) frame->AddRef();  // its device's, for good
        group.AddFrame(0, frame);
      }
      group.SetTimeStamp(live_.GetTime());
      module_.OnFrameGroup(0, group);
    }
  }

  // The document.
  std::shared_ptr<CCameraBase> GetCamera(int n, SceneItemType kind, bool) override {
    // A request for another kind gets null, even when the index is valid.
    return kind == kAnyCamera ? cameras_.GetAt(n) : nullptr;
  }
  std::shared_ptr<CCameraBase> FindCamera(int32_t id, bool) override { return cameras_.Find(id); }
  bool IsCalibrated() override { return cameras_.IsCalibrated(); }
  void SetCalibrationLoaded(bool loaded) override { cameras_.SetCalibrated(loaded); }
  std::optional<std::array<uint32_t, 6>> GetSyncInputPeriods() override { return periods_; }
  cModuleCorvCalibration* GetWandModule() override { return &module_; }

  // The host.
  void ShowMessage(const std::string&) override {}
  std::optional<std::string> ChooseVideoCodec(const std::vector<std::string>&,
                                              std::string_view) override {
    return {};
  }
  int SendMessage(HostMessage message, int first, int) override {
    sent_.emplace_back(static_cast<int>(message), first);
    return 0;
  }

  // Members are destroyed in reverse order, so the module goes before the cameras and the rig that
  // are declared above it.
  LiveRig live_{WandRig::Ring(kCameras, 1)};
  CCameraArray cameras_;
  std::optional<std::array<uint32_t, 6>> periods_;
  std::vector<std::pair<int, int>> sent_;  // messages and their first values
  cModuleCorvCalibration module_;
};
