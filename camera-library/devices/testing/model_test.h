#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <memory>

#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/startup_settings.h"
#include "camera-library/devices/testing/shown_text.h"
#include "camera-library/devices/testing/usb_packets.h"
#include "camera-library/devices/testing/usb_test_device.h"

// A model on a scripted input, without its initialisation: the test calls the operations itself.
template <typename Model>
class OnScript : public Model {
 public:
  using Messages = std::vector<ScriptedInput::Message>;
  using FrameHolder = std::unique_ptr<Vistrel::Frame, void (*)(Vistrel::Frame*)>;

  explicit OnScript(ScriptedInput::Script script = nullptr) : input(std::move(script)) {
    this->input_ = &input;
    input.SetListener(this);
    input.Open();
    this->SendInvalidFrames(true);
  }
  ~OnScript() override { this->EndCalls(); }

  using Model::junctra_connectivity_;
  using Model::running_;

  void Configure(int serial = 1234, int sub_model = 0, int model = 0) {
    usb_packets::Packet reply;
    usb_packets::Append(reply, {0x40, model, sub_model, serial >> 16, serial >> 8, serial, 0, 0});
    this->Internal_ParseConfigData(reply);
    input.TakeWritten();
  }

  // What was written since the last time, once the queued commands have run.
  Messages Written() {
    const auto barrier = std::make_shared<Vistrel::cCommand_Barrier>();
    this->SendCommand(barrier);
    EXPECT_TRUE(Eventually([&] { return barrier->IsComplete(); }));
    return input.TakeWritten();
  }

  // The same as the last value of each FPGA register.
  std::map<int, int> Registers() {
    std::map<int, int> registers;
    for (const auto& message : Written()) {
      if (message[0] == 0x19) registers[message[1]] = message[3] << 8 | message[4];
    }
    return registers;
  }

  // The frame that a running camera makes of the block, or null.
  FrameHolder Receive(const usb_packets::Packet& block) {
    running_ = true;
    this->IncomingData(block);
    return Take();
  }
  FrameHolder Take() {
    return {this->GetFrame(), [](Vistrel::Frame* frame) { frame->Release(); }};
  }

  bool Shows(std::string_view text) { return ShowsText(*this, text); }

  ScriptedInput input;
};

// With a camera manager that searches nothing.
class ModelTest : public testing::Test {
 protected:
  using Messages = std::vector<ScriptedInput::Message>;
  using Registers = std::map<int, int>;

  ModelTest() {
    cVistrelStartupSettings::X().EnableEthernetDevices(false);
    cVistrelStartupSettings::X().EnableUSBDevices(false);
  }
  ~ModelTest() override {
    Vistrel::CameraManager::DestroyInstance();
    cVistrelStartupSettings::DestroyInstance();
  }

  template <typename Model>
  static std::unique_ptr<OnScript<Model>> Make(int serial = 1234, int sub_model = 0) {
    auto camera = std::make_unique<OnScript<Model>>();
    camera->Configure(serial, sub_model);
    return camera;
  }
};
