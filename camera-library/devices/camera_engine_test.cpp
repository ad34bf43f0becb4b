/*
 * Checks the command queue, its thread and the handling of replies by running a TestCamera against
 * a ScriptedInput, which plays the device and records what is written to it. Commands run on the
 * camera's own thread, so a test polls with Eventually for what that thread brings about, and uses
 * a Gate to hold it while the queue behind is arranged. After StopActivity or Shutdown the results
 * are read directly. Whatever a queued command refers to must live until the command has run.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/devices/camera_command.h"
#include "camera-library/devices/testing/usb_test_device.h"

namespace Vistrel {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;
using usb_device::Message;

// Runs a piece of the test on the command thread.
class RunCommand : public cCameraCommand {
 public:
  explicit RunCommand(std::function<void()> run) : run_(std::move(run)) {}
  void Execute() override { run_(); }

 private:
  std::function<void()> run_;
};

// Holds the command thread back until it is opened.
struct Gate {
  // The thread sets reached when it arrives, and the test sets open to let it go on. The command
  // keeps a pointer to the gate, which must therefore outlive the command's run.
  std::atomic<bool> reached{false}, open{false};
  std::shared_ptr<cCameraCommand> Command() {
    return std::make_shared<RunCommand>([this] {
      reached = true;
      Eventually([this] { return open.load(); });
    });
  }
};

TEST(CameraEngine, InitialisesADeviceThatHasItsImage) {
  ScriptedInput input(usb_device::Working());
  TestCamera camera;
  camera.AttachInput(&input);
  ASSERT_TRUE(Eventually([&] { return camera.IsInitilized(); }));
  EXPECT_EQ(camera.Serial(), 0x012345);
  EXPECT_EQ(camera.Revision(), 7);
  EXPECT_THAT(input.TakeWritten(),
              ElementsAre(Message{0x14, 1},                                   // video off
                          Message{0x14, 1}, Message{0x12},                    // configuration
                          Message{0x14, 1}, Message{0x19, 4, 15, 0, 0},       //
                          Message{0x1E, 2, 0}, Message{0x12}, Message{0x13},  //
                          Message{0x17, 1},                                   //
                          Message{0x12}, Message{0x13}, Message{0x1D}));      // status
}

TEST(CameraEngine, LoadsTheImageIntoADeviceThatHasAnother) {
  // Flipping the lowest bit gives a checksum that is sure to differ from that of the image, so the
  // camera has to load it.
  ScriptedInput input(usb_device::Working(usb_device::ImageChecksum() ^ 1));
  TestCamera camera;
  camera.AttachInput(&input);
  ASSERT_TRUE(Eventually([&] { return camera.IsInitilized(); }));
  Message image;
  for (const Message& message : input.TakeWritten()) {
    if (message[0] != 0x1C) continue;
    // The second byte counts the payload behind the two leading bytes: with a count of 60 the
    // message has 62 bytes.
    ASSERT_EQ(message.size(), message[1] + 2u);
    image.insert(image.end(), message.begin() + 2, message.end());
  }
  EXPECT_EQ(image, DeviceImage("camera.bit", 72745));
}

TEST(CameraEngine, AReplyCompletesTheCommandsThatItPassesOver) {
  TestCamera camera;
  const auto config = std::make_shared<cCommand_ReadConfigData>();
  const auto reg = std::make_shared<cCommand_RegRead>(5);
  const auto later = std::make_shared<cCommand_RegRead>(6);
  for (const std::shared_ptr<cCameraCommand>& command :
       std::initializer_list<std::shared_ptr<cCameraCommand>>{config, reg, later}) {
    command->SetCameraReference(&camera);
    // Queued by hand instead of through SendCommand, so nothing is executed and the order of the
    // expected replies is fixed.
    camera.response_queue_.Push(command);
  }
  camera.IncomingComm(Message{0});                       // too short for a type
  camera.IncomingComm(Message{0, 0x05, 1, 1, 1, 1, 1});  // no reply
  camera.IncomingComm(Message{0, 0x10, 1, 1, 1, 1, 1});  // frame data
  EXPECT_EQ(camera.response_queue_.Size(), 3);

  // A register reply that is a byte short still shows that the device has gone past config, which
  // completes without a serial number, while reg goes on waiting for a whole reply.
  camera.IncomingComm(Message{0, 0x20, 0, 0, 1});  // cut off
  EXPECT_TRUE(config->IsComplete());
  EXPECT_EQ(camera.Serial(), 0);
  EXPECT_FALSE(reg->IsComplete());
  camera.IncomingComm(Message{0, 0x20, 0, 0, 1, 2});
  // The high byte comes first: 1 and 2 give 0x102.
  EXPECT_EQ(reg->Value(), 0x102);
  EXPECT_FALSE(later->IsComplete());

  // A reply that matches no command passes over the whole queue, so later completes without a
  // value and still reads -1.
  camera.IncomingComm(Message{0, 0x70, 0, 0, 1, 2});  // expected by nobody
  EXPECT_TRUE(later->IsComplete());
  EXPECT_EQ(later->Value(), -1);
  EXPECT_TRUE(camera.response_queue_.IsEmpty());
}

TEST(CameraEngine, RegistersAreReadWhileTheCallerWaits) {
  ScriptedInput input(usb_device::Working());
  TestCamera camera;
  EXPECT_EQ(camera.FPGARegRead(3), 0);  // nobody there
  camera.AttachInput(&input);
  ASSERT_TRUE(Eventually([&] { return camera.IsInitilized(); }));
  EXPECT_TRUE(Eventually([&] { return camera.FPGARegRead(3) == 0x1203; }));
}

TEST(CameraEngine, ADeviceThatDoesNotAnswerCountsAsGone) {
  // Nothing is scripted here, so the first reply that is waited for runs into the 3000 ms limit,
  // and GiveDeviceUp closes the input.
  ScriptedInput input;
  TestCamera camera;
  camera.AttachInput(&input);
  EXPECT_TRUE(Eventually([&] { return camera.IsDisconnected(); }));
  EXPECT_TRUE(Eventually([&] { return input.close_count == 1; })) << "nobody else could have it";
  // The first ones may still be dropped with the device.
  std::atomic<bool> ran{false};
  // Each round sends a fresh command, because one that is queued just before IncomingDisconnect
  // empties the queue is completed without running.
  EXPECT_TRUE(Eventually([&] {
    camera.SendCommand(std::make_shared<RunCommand>([&] { ran = true; }));
    return ran.load();
  }));
  camera.StopActivity();
  EXPECT_TRUE(camera.IsCommandQueueEmpty());
  EXPECT_TRUE(camera.response_queue_.IsEmpty());
}

TEST(CameraEngine, CommandsBehindTheInitialisationRunBeforeItEnds) {
  ScriptedInput input(usb_device::Working());
  TestCamera camera;
  camera.Use(input);
  input.Open();
  // The first gate holds the thread until the initialisation, the read and the second gate are
  // queued. At the second gate the read is done, but the queue has not yet run empty, so the
  // initialisation is still open.
  Gate before, behind;
  camera.SendCommand(before.Command());
  camera.SendCommand(std::make_shared<cCommand_InitializeCamera>());
  const auto read = std::make_shared<cCommand_RegRead>(9);
  camera.SendCommand(read);
  camera.SendCommand(behind.Command());
  before.open = true;
  ASSERT_TRUE(Eventually([&] { return behind.reached.load(); }));
  EXPECT_EQ(read->Value(), 0x1209);
  EXPECT_EQ(camera.State(), eCameraState::kInitializingSettings);
  behind.open = true;
  EXPECT_TRUE(Eventually([&] { return camera.IsInitilized(); }));
}

TEST(CameraEngine, ADisconnectDuringTheInitialisationIsFinal) {
  ScriptedInput input(usb_device::Working());
  TestCamera camera;
  camera.Use(input);
  input.Open();
  Gate gate;
  camera.SendCommand(std::make_shared<cCommand_InitializeCamera>());
  camera.SendCommand(gate.Command());
  const auto waiting = std::make_shared<cCommand_RegRead>(9);
  camera.SendCommand(waiting);
  ASSERT_TRUE(Eventually([&] { return gate.reached.load(); }));
  // The thread is held at the gate, so it is the disconnect itself that completes the waiting
  // read, by emptying the queue.
  input.Deliver([](cInputListener& listener) { listener.IncomingDisconnect(); });
  EXPECT_TRUE(Eventually([&] { return waiting->IsComplete(); }));
  gate.open = true;
  // A second initialisation must not bring the camera back. The command behind it shows that the
  // queue is still served after a disconnect.
  camera.SendCommand(std::make_shared<cCommand_InitializeCamera>());
  std::atomic<bool> ran{false};
  camera.SendCommand(std::make_shared<RunCommand>([&] { ran = true; }));
  EXPECT_TRUE(Eventually([&] { return ran.load(); }));
  camera.StopActivity();
  EXPECT_TRUE(camera.IsDisconnected());
}

TEST(CameraEngine, WhatACommandThrowsIsReportedAndTheNextOneRuns) {
  ScriptedInput input(usb_device::Working());
  TestCamera camera;
  DebugTexts texts;
  camera.AttachModule(&texts);
  camera.Use(input);
  camera.SendCommand(std::make_shared<RunCommand>([] { throw Error("no goggles here"); }));
  camera.SetThreshold(44);
  EXPECT_TRUE(Eventually([&] { return camera.Threshold() == 44; }));
  EXPECT_THAT(texts.Texts(), ElementsAre("no goggles here"));
  // The module is destroyed before the camera, so the thread is stopped and the module detached
  // while both still exist.
  camera.StopActivity();
  camera.RemoveModule(&texts);
}

TEST(CameraEngine, TheLastValueThatIsAskedForStaysHoweverQuicklyItComes) {
  const struct {
    const char* name;
    void (Camera::*set)(int);
    std::function<int(const Camera&)> get;
  } settings[] = {{"threshold", &Camera::SetThreshold, &Camera::Threshold},
                  {"precision cap", &Camera::SetPrecisionCap, &Camera::PrecisionCap},
                  {"shutter delay", &Camera::SetShutterDelay, &Camera::ShutterDelay},
                  {"exposure", &Camera::SetExposure, &Camera::Exposure}};
  for (const auto& setting : settings) {
    TestCamera camera;
    Gate before_first, before_second;
    camera.SendCommand(before_first.Command());
    (camera.*setting.set)(160);
    camera.SendCommand(before_second.Command());
    (camera.*setting.set)(200);
    before_first.open = true;
    // At the second gate 160 has been applied and 200 is still queued. A setter that compared the
    // next 160 only with the applied value would drop it, and 200 would win in the end.
    ASSERT_TRUE(Eventually([&] { return before_second.reached.load(); }));
    (camera.*setting.set)(160);  // as the device still has it
    before_second.open = true;
    camera.StopActivity();
    EXPECT_EQ(setting.get(camera), 160) << setting.name;
  }
}

TEST(CameraEngine, AQueueOfMoreThan50CommandsIsReported) {
  for (const int count : {50, 51}) {
    Gate gate;
    bool shown = false;
    TestCamera camera;
    camera.SendCommand(gate.Command());
    ASSERT_TRUE(Eventually([&] { return gate.reached.load(); }));
    // The report lives for half a second only, so the thread that makes it looks.
    camera.SendCommand(
        std::make_shared<RunCommand>([&] { shown = camera.Shows("Large Camera Command Queue"); }));
    // Counting starts at 1 because the command that looks is queued too. With 50, that one and 49
    // others are waiting when the size is taken just before the pop, which is not above the limit;
    // with 51 it is.
    for (int i = 1; i < count; ++i) camera.SetAGC(true);
    gate.open = true;
    // The command thread writes shown, a plain bool, so it may be read only after this call.
    camera.StopActivity();
    EXPECT_EQ(shown, count > 50);
  }
}

TEST(CameraEngine, AHostControllerErrorRestartsTheDataPipe) {
  ScriptedInput input(usb_device::Working());
  TestCamera camera;
  camera.AttachInput(&input);
  ASSERT_TRUE(Eventually([&] { return camera.IsInitilized(); }));
  input.Deliver([](cInputListener& listener) { listener.IncomingXACTError(); });
  // RestartDataPipe aborts before it resets, so once the start is counted the stop needs no
  // waiting.
  EXPECT_TRUE(Eventually([&] { return input.start_count == 1; }));
  EXPECT_EQ(input.stop_count, 1);
  EXPECT_TRUE(camera.Shows("Host Controller Error"));
}

TEST(CameraEngine, TheLastUserLeavesAnIdleDevice) {
  ScriptedInput input(usb_device::Working());
  TestCamera camera;
  camera.AttachInput(&input);
  ASSERT_TRUE(Eventually([&] { return camera.IsInitilized(); }));
  camera.AddRef();
  camera.AddRef();
  camera.Start();
  ASSERT_TRUE(Eventually([&] { return camera.IsCameraRunning(); }));
  camera.Release();
  EXPECT_TRUE(camera.IsCameraRunning());
  // Discards what was recorded so far, so that the message found below stems from the last
  // Release.
  input.TakeWritten();
  camera.Release();
  EXPECT_FALSE(camera.IsCameraRunning());
  EXPECT_TRUE(Eventually([&] { return camera.IsInitilized(); }));
  EXPECT_THAT(input.TakeWritten(), Contains(Message{0x14, 1}));
  camera.Release();  // one too many
  EXPECT_EQ(camera.RefCount(), 0);

  camera.AddRef();
  // With the device gone, the last Release closes the input instead of leaving the camera idle.
  input.disconnected = true;
  camera.Release();
  EXPECT_TRUE(camera.IsDisconnected());
  EXPECT_EQ(input.close_count, 1);
}

TEST(CameraEngine, ShutdownRunsWhatIsQueuedAndThenPutsTheDeviceToRest) {
  ScriptedInput input(usb_device::Working());
  TestCamera camera;
  camera.Use(input);
  Gate gate;
  camera.SendCommand(gate.Command());
  camera.SetIntensity(5);
  gate.open = true;
  camera.Shutdown();
  EXPECT_THAT(input.TakeWritten(), ElementsAre(Message{0x19, 4, 15, 0, 5},
                                               Message{0x19, 4, 15, 0, 0}, Message{0x1E, 2, 0}));
  EXPECT_TRUE(camera.IsDisconnected());
  EXPECT_EQ(input.close_count, 1);
  EXPECT_EQ(input.Listener(), nullptr);

  const auto late = std::make_shared<cCommand_RegRead>(1);
  // After the shutdown SendCommand completes the command on the caller's thread, so no Eventually
  // is needed.
  camera.SendCommand(late);
  EXPECT_TRUE(late->IsComplete());
}

TEST(CameraEngine, AnInputThatAnotherDeviceObjectTookOverStaysOpen) {
  ScriptedInput input(usb_device::Working());
  TestCamera camera;
  {
    // The probe is destroyed at the end of the block and must not close the input, which the other
    // camera has taken over by then.
    const auto probe = std::make_unique<TestCamera>();
    probe->AttachInput(&input);
    ASSERT_TRUE(Eventually([&] { return probe->IsInitilized(); }));
    camera.TransferInput(probe.get(), &input);
  }
  EXPECT_TRUE(Eventually([&] { return camera.IsInitilized(); }));
  EXPECT_EQ(input.open_count, 1);
  EXPECT_EQ(input.close_count, 0);
}

}  // namespace
}  // namespace Vistrel
