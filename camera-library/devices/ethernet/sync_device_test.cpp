#include "camera-library/devices/ethernet/sync_device.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "camera-library/devices/sync_settings.h"
#include "camera-library/devices/testing/scripted_input.h"

namespace Vistrel {
namespace {

// It has an input, but no command thread.
class BenchSyncDevice : public CameraRev23 {
 public:
  BenchSyncDevice() { input_ = &input; }
  ~BenchSyncDevice() override { StopActivity(); }
  void SendCommand(std::shared_ptr<cCameraCommand> /*command*/) override {}

  // As 32-bit words, of which the first is the type.
  std::vector<std::vector<int>> TakeMessages() {
    std::vector<std::vector<int>> messages;
    for (const ScriptedInput::Message& sent : input.TakeWritten()) {
      auto& words = messages.emplace_back(sent.size() / 4);
      std::memcpy(words.data(), sent.data(), sent.size());
    }
    return messages;
  }

  void HearStatus(std::uint32_t frame_id, std::uint32_t stated_length = 64,
                  std::size_t length = 64) {
    const std::uint32_t words[] = {0x3000 | stated_length << 16,
                                   frame_id,
                                   1,
                                   1,
                                   0x01020304,
                                   0x80000005,
                                   10,
                                   11,
                                   12,
                                   13,
                                   14,
                                   15,
                                   1,
                                   3,
                                   2000000,
                                   7};
    IncomingData({reinterpret_cast<const std::uint8_t*>(words), length});
  }

  ScriptedInput input;
};

TEST(SyncDevice, SendsTheSettingsInItsOwnCodes) {
  struct Case {
    sSyncSettings settings;
    std::vector<int> message;
    bool timing_follows;
  };
  constexpr eSyncMode kCustom = eSyncMode::kCustom;
  const Case cases[] = {
      {{.inputSource = 10}, {51, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, true},
      {{.mode = kCustom}, {51, 0, 0, 0, 1, 0, 1, 8, 0, 1, 8, 0, 0, 0, 1}, true},
      {{.mode = kCustom,
        .inputSource = 10,
        .inputTrigger = 4,
        .inputDivider = 200,
        .inputMultiplier = 3,
        .globalSyncOffset = 41.9f,
        .output1Pulse = 2,
        .output1Polarity = 5,
        .output2Pulse = 12,
        .recordTriggerSource = 11,
        .recordTriggerEdge = 6},
       {51, 1, 3, 1, 200, 41, 1, 10, 1, 1, 5, 0, 4, 3, 3},
       false},
      {{.mode = kCustom,
        .inputSource = 9,
        .inputTrigger = 2,
        .output1Pulse = 13,
        .output2Pulse = 7,
        .output2Polarity = 1,
        .recordTriggerSource = 9,
        .recordTriggerEdge = 4},
       {51, 1, 2, 2, 1, 0, 1, 8, 0, 1, 0, 1, 2, 1, 1},
       false},
      {{.mode = eSyncMode::kGoggles, .fineTune = -12.7, .inputSource = 11, .inputDivider = 5},
       {51, 2, 4, 2, 1, -12, 1, 6, 0, 1, 6, 0, 0, 0, 1},
       false},
  };
  BenchSyncDevice device;
  for (const Case& c : cases) {
    device.Internal_ApplySyncSettings(c.settings, {});
    const auto messages = device.TakeMessages();
    EXPECT_EQ(messages.at(0), c.message);
    EXPECT_EQ(messages.size() > 1, c.timing_follows);
  }
}

TEST(SyncDevice, SendsNoRateOrExposureOfZero) {
  BenchSyncDevice device;
  EXPECT_FALSE(device.IsFrameRateInitialized());
  device.SetFrameRate(device.FrameRate());
  EXPECT_TRUE(device.IsFrameRateInitialized());
  device.SetFrameRate(0);
  device.Internal_SetFrameRateExposureIntensity();
  EXPECT_EQ(device.TakeMessages(), (std::vector<std::vector<int>>{{12, 0}}));
  device.SetFrameRate(100);
  device.SetExposure(20000);
  device.Internal_SetFrameRateExposureIntensity();
  EXPECT_EQ(device.TakeMessages(),
            (std::vector<std::vector<int>>{{10, std::bit_cast<int>(100.0f)}, {11, 9800}, {12, 0}}));
}

TEST(SyncDevice, TheNewestStatusArrivesThoughNobodyFetchesAnyAndSurvivesStoring) {
  BenchSyncDevice device;
  device.SendEmptyFrames(false);
  device.IncludePacketData(true);
  for (std::uint32_t id = 1; id <= 11; ++id) device.HearStatus(id);
  Frame* const live = device.GetFrame();
  ASSERT_NE(live, nullptr);
  const std::unique_ptr<Frame> stored(device.DecompressFrame(CompressedFrame(*live)));
  ASSERT_NE(stored, nullptr);
  for (const Frame* frame : {live, stored.get()}) {
    EXPECT_EQ(frame->FrameID(), 11);
    EXPECT_TRUE(frame->IsExternalLocked() && frame->IsRecording() && frame->SyncRatesUpdated());
    EXPECT_EQ(frame->TimeCode().timeCodeWord, 0x01020304u);
    EXPECT_EQ(frame->TimeCode().SubFrame(), 5);
    EXPECT_EQ(frame->SyncInputPeriod(0), 10u);
    EXPECT_EQ(frame->SyncInputPeriod(5), 15u);
    EXPECT_EQ(frame->LockSource(), 3);
    EXPECT_EQ(frame->LockFrequency(), 50);
  }
  live->Release();
}

TEST(SyncDevice, AStatusOfTheWrongLengthIsInvalid) {
  for (const auto& [stated, real] : {std::pair{60, 64}, {60, 60}, {64, 8}}) {
    BenchSyncDevice device;
    device.HearStatus(1, stated, real);
    EXPECT_EQ(device.GetFrame(), nullptr);
    device.SendInvalidFrames(true);
    device.HearStatus(1, stated, real);
    Frame* const frame = device.GetFrame();
    ASSERT_NE(frame, nullptr);
    EXPECT_TRUE(frame->IsInvalid() && !frame->IsSynchInfoValid());
    frame->Release();
  }
}

}  // namespace
}  // namespace Vistrel
