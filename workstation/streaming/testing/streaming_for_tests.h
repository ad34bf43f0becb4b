#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "workstation/base/settings.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/document/testing/document_for_tests.h"
#include "workstation/streaming/streaming.h"
#include "workstation/streaming/testing/clients_for_tests.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"

// One bone, id 1, with the markers "A" to "C" at an eighth of a metre along each of its axes.
inline std::shared_ptr<CSkeleton2> MakeStreamedBox(const std::string& name,
                                                   const CVector3& position = {}) {
  auto model = std::make_shared<CSkeleton2>();
  model->SetName(name);
  CBone2* const bone = model->AddBone(std::make_shared<CBone2>(1, "root", position), nullptr);
  model->AddMarker(std::make_shared<CBoneMarker>("A", bone, CVector3{0.125F, 0, 0}), bone);
  model->AddMarker(std::make_shared<CBoneMarker>("B", bone, CVector3{0, 0.125F, 0}), bone);
  model->AddMarker(std::make_shared<CBoneMarker>("C", bone, CVector3{0, 0, 0.125F}), bone);
  model->Refresh();
  return model;
}

// "Upper" at (1, 2, 3), "Lower" half a metre along x with the marker "Wrist out" a quarter of a
// metre further, and the end site "Tip" with the id -3 another quarter further.
inline std::shared_ptr<CSkeleton2> MakeStreamedArm(const std::string& name) {
  auto model = std::make_shared<CSkeleton2>();
  model->SetName(name);
  const CVector3 half{0.5F, 0, 0};
  CBone2* bone = model->AddBone(std::make_shared<CBone2>(1, "Upper", CVector3{1, 2, 3}), nullptr);
  bone = model->AddBone(std::make_shared<CBone2>(2, "Lower", half), bone);
  model->AddBone(std::make_shared<CBone2>(-3, "Tip", half), bone);
  model->AddMarker(std::make_shared<CBoneMarker>("Wrist out", bone, half / 2), bone);
  model->Refresh();
  return model;
}

// A document whose models stand as the test puts them, and default settings but for free ports.
class StreamingTest : public DocumentTest {
 protected:
  StreamingTest() {
    GetTracker().Stop();
    GetSettings().SetString("SkyvelServer", StreamingConnection::kThisComputer);
    SetStreamingOptions({});
    SetStreamingConnection(Connection());
    ResetStreamFrameNumber();
  }

  StreamingConnection Connection(bool multicast = true) const {
    return {.command_port = ports_.command.text(),
            .data_port = ports_.data.text(),
            .multicast = multicast};
  }
  // Returns the model; ids count from 1.
  static std::shared_ptr<CSkeleton2> Add(std::shared_ptr<CSkeleton2> model) {
    DocAddSkeleton(model);
    return model;
  }

  const StreamPorts ports_;
  const RawClient client_{ports_.command};
  const StreamingLifetime streaming_;
};
