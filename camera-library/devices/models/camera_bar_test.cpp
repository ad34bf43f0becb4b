/*
 * Drives a three-imager bar and its two children against a scripted device and checks the messages
 * that reach the input. The fixture's Answer plays the storage: it serves reads from memory_,
 * stores writes there and can break off either after a set number. Calls named Internal_ act at
 * once, so their messages are compared directly, while several public setters and Release take
 * effect later and are awaited with Eventually. Written() also empties the record, so a bare call
 * to it discards what the setup has sent.
 */
#include "camera-library/devices/models/camera_bar.h"

#include <random>

#include "camera-library/core/toolkit/error.h"
#include "camera-library/devices/testing/model_test.h"

namespace Vistrel {
namespace {

using testing::Contains;
using usb_packets::Packet;

class BarTest : public ModelTest {
 protected:
  BarTest() {
    // The children are added before Configure, which gives the bar the serial number 77 that
    // theirs derive from.
    bar_->AddChild(*middle_, 1, bar_->input);
    bar_->AddChild(*last_, 2, bar_->input);
    bar_->Configure(77);
  }
  ~BarTest() override {
    middle_.reset();  // before the input, which stands in the bar
    last_.reset();
  }

  // Lays out the storage as the bar expects it: a 1 at byte 0, the length at byte 4 and the data
  // from byte 8.
  void Store(const Packet& data) {
    memory_.assign(8192, 0);
    WriteLittle(memory_, 0, 1);
    WriteLittle(memory_, 4, static_cast<int>(data.size()));
    std::ranges::copy(data, memory_.begin() + 8);
  }

  Packet Answer(const Packet& message) {
    if (message[0] != 0x2A && message[0] != 0x2B) return {};
    // The offset comes high byte first, as the bar's two chunk messages send it.
    const auto at = memory_.begin() + (message[1] << 8 | message[2]);
    if (message[0] == 0x2B) {
      std::copy(message.begin() + 3, message.end(), at);
      // The write that uses up the count is still stored; the next one is refused.
      if (--writes_left_ == 0) bar_->input.refuses_writes = true;
      return {};
    }
    // With reads_left_ at 1 the first read is answered and the second finds the device gone.
    if (--reads_left_ < 0) {
      bar_->input.Deliver([](cInputListener& listener) { listener.IncomingDisconnect(); });
      return {};
    }
    Packet reply = {0, 0x70, 0, 0, 0};
    usb_packets::Append(reply, Packet(at, at + message[3]));
    return reply;
  }

  // Declared before the bar, whose script uses the memory and the counters, so they are destroyed
  // after it.
  Packet memory_;
  int reads_left_ = 1000, writes_left_ = 1000;
  std::unique_ptr<OnScript<CameraRev16>> bar_ = std::make_unique<OnScript<CameraRev16>>(
      [this](const Packet& message) { return Answer(message); });
  std::unique_ptr<CameraRev16Child, CameraDeleter> middle_{new CameraRev16Child};
  std::unique_ptr<CameraRev16Child, CameraDeleter> last_{new CameraRev16Child};
};

TEST_F(BarTest, InitialisesTheChildrenThatNobodyHolds) {
  EXPECT_EQ(middle_->State(), eCameraState::kUninitialized);
  EXPECT_EQ(middle_->Name(), "Merlin:Ondrel 77b");
  EXPECT_EQ(middle_->Serial(), static_cast<int>(0x8000004D));
  EXPECT_EQ(last_->Serial(), 0x4000004D);
  // Goggles that it refuses must not keep it from coming up.
  CameraManager::X().ApplySyncSettings({.mode = eSyncMode::kGoggles, .videoFrameRate = 7});
  bar_->Internal_InitializeCamera();
  EXPECT_TRUE(middle_->IsInitilized() && last_->IsInitilized());

  // The reference makes the next initialisation pass over the middle child, which keeps its
  // threshold and goes on running. The last child has none and is reset.
  middle_->AddRef();
  for (CameraRev16Child* child : {middle_.get(), last_.get()}) {
    child->Internal_SetThreshold(90);
    child->Internal_Start();
  }
  bar_->Internal_InitializeCamera();
  EXPECT_TRUE(middle_->IsCameraRunning());
  EXPECT_EQ(middle_->Threshold(), 90);
  EXPECT_FALSE(last_->IsCameraRunning());

  bar_->Written();
  middle_->Release();
  EXPECT_TRUE(Eventually([&] { return middle_->IsInitilized(); }));
  // The run bits of imager 1 cleared under mask 0x0700, which shows that letting go of the child
  // stopped it.
  EXPECT_THAT(bar_->Written(), Contains(Packet{0x28, 16, 0x10, 0, 0, 0x07, 0}));
  bar_->IncomingDisconnect();
  EXPECT_TRUE(middle_->IsDisconnected() && last_->IsDisconnected());
}

TEST_F(BarTest, LightsTheLongestInfraredExposure) {
  bar_->Internal_InitializeCamera();
  bar_->Written();
  // The longest exposure rises from 50 to 100, so the drive level falls to 22 and the other rises
  // to 166. No switches are sent, as no imager runs yet.
  middle_->Internal_SetExposure(100);
  EXPECT_EQ(bar_->Written(),
            (Messages{{0x26, 0x90, 0x0B, 0, 100}, {0x23, 0x50, 0, 166}, {0x23, 0x50, 0x10, 22}}));
  last_->Internal_Start();
  EXPECT_EQ(bar_->Written(), (Messages{{0x28, 16, 0x10, 0, 1, 0, 7}, {0x19, 4, 16, 0, 0x0F}}));

  middle_->SetIRFilter(false);
  // The setter works through another thread, so messages are gathered until the expected four have
  // come.
  Messages written;
  EXPECT_TRUE(Eventually([&] {
    for (const Packet& message : bar_->input.TakeWritten()) written.push_back(message);
    return written.size() >= 4;
  }));
  // Without its filter imager 1 no longer counts, so the levels are those for exposure 50, and the
  // switches gain 0x400.
  EXPECT_EQ(written, (Messages{{0x28, 2, 0x10, 0, 0, 0, 4},
                               {0x23, 0x50, 0, 153},
                               {0x23, 0x50, 0x10, 37},
                               {0x19, 4, 16, 0x04, 0x0F}}));
  last_->SetContinuousIR(true);
  // The light goes out first, then come the levels for an exposure of 490, and only then the
  // switches with 0x80 added.
  EXPECT_EQ(bar_->Written(), (Messages{{0x19, 4, 16, 0, 0},
                                       {0x23, 0x50, 0, 179},
                                       {0x23, 0x50, 0x10, 7},
                                       {0x19, 4, 16, 0x04, 0x8F}}));
}

TEST_F(BarTest, ImagersInMJPEGModeTakeTurns) {
  bar_->SetVideoType(eVideoMode::kObject);
  // The bar replaces object mode with precision mode, whose 4 lands in imager 0's bits as 0x40.
  EXPECT_EQ(bar_->Written(), (Messages{{0x28, 3, 0x10, 0, 0x40, 0, 0x70}}));
  bar_->Internal_SetVideoType(eVideoMode::kMJPEG);
  bar_->Internal_Start();
  bar_->SetLatestFrameID(0x1FF);
  EXPECT_TRUE(bar_->ExpectFrameID(0x200));
  // With two imagers in MJPEG mode the step becomes 2, so 0x1FF is followed by 0x201 instead of
  // 0x200.
  last_->SetVideoType(eVideoMode::kMJPEG);
  EXPECT_TRUE(Eventually([&] { return !bar_->ExpectFrameID(0x200); }));
  EXPECT_TRUE(bar_->ExpectFrameID(0x201));
  EXPECT_TRUE(middle_->ExpectFrameID(0x55));
}

TEST_F(BarTest, WritesTheRegistersOfEachSyncMode) {
  constexpr eSyncMode kCustom = eSyncMode::kCustom;
  // The second case falls back to 120 Hz and turns 1000 microseconds into 1003 ticks. In the
  // third, 8 Hz would need a period of 78375 and 70000 microseconds an offset of 70210, so both
  // saturate. Goggles leave the period register alone, hence three registers in the last.
  const std::pair<sSyncSettings, Registers> cases[] = {
      {{}, {{27, 5}, {28, 4}, {33, 5225}, {34, 0}}},
      {{.mode = kCustom, .internalSyncFrequency = 0, .globalSyncOffset = 1000},
       {{27, 0}, {28, 0}, {33, 5225}, {34, 1003}}},
      {{.mode = kCustom,
        .inputSource = 2,
        .inputDivider = 2,
        .internalSyncFrequency = 8,
        .globalSyncOffset = 70000,
        .output1Pulse = 2,
        .recording = true},
       {{27, 0x23}, {28, 0x102}, {33, 65535}, {34, 65535}}},
      {{.mode = eSyncMode::kGoggles, .goggleType = 2, .videoFrameRate = 240, .cameraExposure = 48},
       {{27, 20}, {28, 1}, {34, 1067}}},
  };
  for (const auto& [settings, expected] : cases) {
    bar_->Internal_ApplySyncSettings(settings, {});
    EXPECT_EQ(bar_->Registers(), expected);
  }
  // Half of 120 is far below the limit of 120.5, so the refusal comes from looking up the goggle
  // timing.
  EXPECT_THROW(
      bar_->Internal_ApplySyncSettings({.mode = eSyncMode::kGoggles, .videoFrameRate = 120}, {}),
      Error);
}

TEST_F(BarTest, KeepsABareCalibrationWhenAFileIsSavedBesideIt) {
  const Packet calibration = {0xFF, 0x88, 1, 2, 3}, notes = {'h', 'i'};
  Store(calibration);
  const auto load = [&](const char* name) {
    Packet file(16);
    // LoadFile returns 0 for a file that isn't there, which leaves the packet empty.
    file.resize(bar_->LoadFile(name, file));
    return file;
  };
  EXPECT_EQ(load("calibration.cal"), calibration);
  EXPECT_EQ(load("notes.txt"), Packet{});
  ASSERT_TRUE(bar_->SaveFile("notes.txt", notes));
  // Byte 8 is the first byte of data, so the storage now holds a zip archive in place of the bare
  // calibration.
  EXPECT_EQ(memory_[8], 'P');
  EXPECT_EQ(load("calibration.cal"), calibration);
  EXPECT_EQ(load("notes.txt"), notes);
}

TEST_F(BarTest, WritesNothingWhenTheCalibrationMightBeLost) {
  const auto refuses = [&](const Packet& stored, const Packet& file) {
    Store(stored);
    const Packet before = memory_;
    return !bar_->SaveFile("notes.txt", file) && memory_ == before;
  };
  // Random bytes hardly compress, so 6000 of them can't fit into the 5628 that the storage takes.
  // The calibration is longer than one read can fetch, as the length is a single byte, so one
  // answered read leaves it incomplete.
  Packet calibration(300, 0x88), noise(6000);
  calibration[0] = 0xFF;
  std::ranges::generate(noise, std::mt19937());
  EXPECT_TRUE(refuses(calibration, noise));
  EXPECT_TRUE(refuses({'P', 'K', 3, 4, 9, 9, 9}, {1}));
  reads_left_ = 1;
  EXPECT_TRUE(refuses(calibration, {1}));
}

TEST_F(BarTest, ASaveThatBreaksOffIsNoSuccess) {
  Store({0xFF, 0x88, 1, 2, 3});
  // An archive of two files takes more than two chunks of 32 bytes, so the refusal comes in the
  // middle of the save.
  writes_left_ = 2;
  EXPECT_FALSE(bar_->SaveFile("notes.txt", Packet{1}));
}

TEST_F(BarTest, AChildOutlivesItsBar) {
  // Declared first and so destroyed last, because the child signs off from the input when it is
  // freed.
  ScriptedInput input;
  std::unique_ptr<CameraRev17, CameraDeleter> bar{new CameraRev17};
  const std::unique_ptr<CameraRev16Child, CameraDeleter> child{new CameraRev16Child};
  bar->AddChild(*child, 2, input);
  bar->Internal_PopulateKnownConfigInfo();
  EXPECT_EQ(child->Name(), "Merlin:Gemel 0b");
  bar.reset();
  // With the bar gone this has no effect, and initialising the child must still run through
  // without a device.
  child->SetFrameDecimation(1);
  child->Internal_InitializeCamera();
  EXPECT_EQ(child->FrameDecimation(), 0);
  EXPECT_EQ(child->DevicePath(), "");
}

}  // namespace
}  // namespace Vistrel
