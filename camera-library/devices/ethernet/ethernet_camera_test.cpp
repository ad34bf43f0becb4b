/*
 * Feeds hand-made datagrams to a camera and checks the frames that come out and the commands that
 * go back. Deliver cuts a payload into fragments for IncomingData, and NextObjects or GetFrame
 * fetches the result. Commands are tested by putting settings in with Store, calling an Internal_
 * operation directly and reading what RecordingInput has kept. Frames must be released, since some
 * tests count those left in the pool. The CameraManager is shared by the whole process, so rates
 * reported to it have to be removed after each test.
 */
#include "camera-library/devices/ethernet/ethernet_camera.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <mutex>

#include "camera-library/core/math/distortion_model.h"
#include "camera-library/core/toolkit/error.h"
#include "camera-library/devices/camera_manager.h"
#include "camera-library/devices/startup_settings.h"
#include "camera-library/devices/sync_settings.h"

namespace Vistrel {
namespace {

using testing::ElementsAre;
using testing::Pair;

using Datagram = std::vector<std::uint8_t>;

// Keeps what the camera sends.
class RecordingInput : public cInputBase {
 public:
  // Reports the full size, as if the whole message had been accepted.
  int Write(Bytes data) override {
    std::lock_guard guard(mutex_);
    sent_.emplace_back(data.begin(), data.end());
    return static_cast<int>(data.size());
  }
  int WriteDirect(Bytes data) override {
    direct_.emplace_back(data.begin(), data.end());
    return static_cast<int>(data.size());
  }
  bool IsDisconnected() const override { return false; }
  int ConnectionType() const override { return InputManager::kEthernet; }
  int DeviceRevision() const override { return 11; }
  // Each TestCamera gives this same text, which lets two of them pass for one device before and
  // after a restart.
  std::string DeviceSerialText() const override { return "HM123456"; }

  std::vector<Datagram> TakeSent() {
    std::lock_guard guard(mutex_);
    // Takes the messages out, so the next call sees just those sent after this one.
    return std::exchange(sent_, {});
  }
  // Type and 32-bit value of every message since the last call.
  std::vector<std::pair<int, int>> TakeValues() {
    // The value is read as an integer whatever it was sent as, so a float such as the frame rate
    // shows up as its bit pattern and has to be compared through bit_cast.
    std::vector<std::pair<int, int>> values;
    for (const Datagram& message : TakeSent()) {
      values.emplace_back(ReadLittle<std::uint16_t>(message, 0),
                          ReadLittle<std::int32_t>(message, 4));
    }
    return values;
  }
  // Kept apart from the queued messages, so a test can tell an immediate answer from a command. It
  // has no lock, unlike sent_.
  std::vector<Datagram> direct_;

 private:
  std::mutex mutex_;
  std::vector<Datagram> sent_;
};

// A camera whose input is there but which was never initialised by its command thread.
class TestCamera : public CameraRev11 {
 public:
  TestCamera() {
    // The input is a member of this derived class, so it exists by the time the constructor's body
    // runs, but not while the base class is being constructed.
    input_ = &input;
    SetImagerSize(kImagePixels, kImagePixels);
  }
  // The input is destroyed before the base class, so whatever might still use it is stopped here.
  ~TestCamera() override { StopActivity(); }

  // Tests call the operations themselves; nothing may run beside them.
  void SendCommand(std::shared_ptr<cCameraCommand> /*command*/) override {}

  // Writes the settings past the setters and their checks, and sends nothing. That is how a test
  // gets a frame rate of 0, which SetFrameRate refuses.
  void Store(eVideoMode mode, int frame_rate, int exposure, int intensity) {
    video_type_ = mode;
    frame_rate_ = frame_rate;
    exposure_ = exposure;
    intensity_ = intensity;
  }

  RecordingInput input;
};

class EthernetCamera : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // Keeps the manager from looking for real devices, which could disturb the rates that the
    // tests check.
    cVistrelStartupSettings::X().EnableEthernetDevices(false);
    cVistrelStartupSettings::X().EnableUSBDevices(false);
  }
  static void TearDownTestSuite() { CameraManager::DestroyInstance(); }
  // The manager outlives the fixture's camera, and a rate left behind would count in the next
  // test.
  void TearDown() override { CameraManager::X().RemoveEthernetRate(camera.UID()); }

  // Delivers a message in fragments of at most `payload_size` bytes: all of them, or those that
  // arrive, in their order.
  void Deliver(std::uint16_t type, int frame_id, const Datagram& payload,
               std::size_t payload_size = 1400, std::vector<int> arriving = {}) {
    // Rounds up, so 119 bytes in pieces of 33 make four fragments. An empty payload still makes
    // one, which carries the header and the end flag.
    const int count = static_cast<int>(
        std::max<std::size_t>(1, (payload.size() + payload_size - 1) / payload_size));
    if (arriving.empty()) {
      for (int i = 0; i < count; ++i) arriving.push_back(i);
    }
    for (const int i : arriving) {
      // The header has 24 bytes, with the type at 0, the fragment's index at 18 and the frame ID
      // at 20.
      Datagram fragment(24);
      WriteLittle(fragment, 0, type);
      // The top bit marks the last fragment of the whole message, whichever fragments are
      // delivered and in whatever order.
      WriteLittle(fragment, 18, static_cast<std::uint16_t>(i | (i == count - 1 ? 0x8000 : 0)));
      WriteLittle(fragment, 20, frame_id);
      const auto begin = payload.begin() + static_cast<std::ptrdiff_t>(i * payload_size);
      fragment.insert(fragment.end(), begin,
                      std::min(begin + static_cast<std::ptrdiff_t>(payload_size), payload.end()));
      camera.IncomingData(fragment);
    }
  }

  // The next frame's blobs as (x, y, area); the frame goes back to its pool.
  std::vector<std::array<float, 3>> NextObjects() {
    std::vector<std::array<float, 3>> objects;
    Frame* frame = camera.GetFrame();
    // No frame and a frame without blobs both give an empty list. Tests that care about the
    // difference call GetFrame themselves.
    if (frame == nullptr) return objects;
    for (int i = 0; i < frame->ObjectCount(); ++i) {
      const cObject& object = *frame->Object(i);
      objects.push_back({object.X(), object.Y(), object.Area()});
    }
    frame->Release();
    return objects;
  }

  TestCamera camera;
};

Datagram ObjectRecord(float x, float y, float area) {
  Datagram record(20);
  WriteLittle(record, 0, x);
  WriteLittle(record, 4, y);
  WriteLittle(record, 8, 1.0f);
  // The area travels as an integer in steps of 1/255, so an area of 9 is sent as 2295.
  WriteLittle(record, 12, static_cast<std::int32_t>(std::lround(area * 255)));
  return record;
}

// Puts the low byte first, so 0x8005 becomes 05 80.
Datagram Words(std::initializer_list<std::uint16_t> words) {
  Datagram bytes;
  for (const std::uint16_t word : words) {
    bytes.push_back(static_cast<std::uint8_t>(word));
    bytes.push_back(static_cast<std::uint8_t>(word >> 8));
  }
  return bytes;
}

TEST_F(EthernetCamera, SendsFrameRateExposureAndBrightnessTogetherAndWithinTheirLimits) {
  struct Case {
    const char* what;
    eVideoMode mode;
    int frame_rate, exposure, intensity;
    float sent_rate;
    int sent_exposure;
  };
  // At 200 frames a second an exposure of 9000 is cut to 4800, and compressed images bring a rate
  // of 200 down to 125. The stored settings are the wishes; the limits apply to what is sent.
  for (const Case& c :
       {Case{"plain", eVideoMode::kObject, 120, 500, 12, 120, 500},
        Case{"exposure longer than a frame", eVideoMode::kObject, 200, 9000, 12, 200, 4800},
        Case{"compressed images are slower", eVideoMode::kMJPEG, 200, 500, 12, 125, 500},
        Case{"dark", eVideoMode::kObject, 120, 500, 0, 120, 500}}) {
    SCOPED_TRACE(c.what);
    camera.Store(c.mode, c.frame_rate, c.exposure, c.intensity);
    camera.Internal_SetFrameRateExposureIntensity();
    const auto sent = camera.input.TakeValues();
    ASSERT_EQ(sent.size(), 3u);
    EXPECT_EQ(sent[0], std::pair(10, std::bit_cast<int>(c.sent_rate)));
    EXPECT_EQ(sent[1], std::pair(11, c.sent_exposure));
    EXPECT_EQ(sent[2].first, 12);
    // Just whether there is light is compared, since the device's scale for brightness differs
    // from the setting's and isn't pinned down here.
    EXPECT_EQ(sent[2].second > 0, c.intensity > 0);
  }
  camera.Store(eVideoMode::kObject, 0, 500, 12);
  camera.Internal_SetFrameRateExposureIntensity();
  EXPECT_TRUE(camera.input.TakeSent().empty()) << "a frame rate of 0 is no frame rate";
  camera.SetFrameRate(120);
  camera.SetFrameRate(0);
  EXPECT_EQ(camera.FrameRate(), 120) << "or the light could not be switched off any more";
}

TEST_F(EthernetCamera, ResendsTheRatesOnASwitchToAndFromCompressedImages) {
  const auto types = [this] {
    std::vector<int> result;
    for (const auto& [type, value] : camera.input.TakeValues()) result.push_back(type);
    return result;
  };
  camera.Store(eVideoMode::kMJPEG, 200, 500, 12);
  camera.Internal_SetVideoType(eVideoMode::kMJPEG);
  // Messages 10, 11 and 12 carry rate, exposure and brightness, 17 the video type. On the way to
  // compressed images the lower rate goes out first, and on the way back the type does, so the
  // device isn't asked for compressed images at a rate too high for them.
  EXPECT_THAT(types(), ElementsAre(10, 11, 12, 17));
  camera.Internal_SetVideoType(eVideoMode::kMJPEG);
  // Without a change of type there is no new rate limit, so the rates aren't repeated.
  EXPECT_THAT(types(), ElementsAre(17));
  camera.Store(eVideoMode::kObject, 120, 500, 12);
  camera.Internal_SetVideoType(eVideoMode::kObject);
  EXPECT_THAT(types(), ElementsAre(17, 10, 11, 12));
}

TEST_F(EthernetCamera, TellsTheDeviceWhoSetsTheFrameRate) {
  sSyncSettings goggles, internal;
  goggles.mode = eSyncMode::kGoggles;
  internal.mode = eSyncMode::kCustom;
  camera.Store(eVideoMode::kObject, 120, 500, 12);
  // The new settings come first, the old ones second. Message 44 goes out when the mode changes,
  // with 0 for the camera's own rate and 1 for the goggles'. The other three messages are rate,
  // exposure and brightness, which matter just when the camera sets its own pace.
  camera.Internal_ApplySyncSettings(internal, goggles);
  const auto sent = camera.input.TakeValues();
  ASSERT_EQ(sent.size(), 4u);
  EXPECT_EQ(sent[0], std::pair(44, 0));
  camera.Internal_ApplySyncSettings(internal, internal);
  EXPECT_EQ(camera.input.TakeValues().size(), 3u);
  camera.Internal_ApplySyncSettings(goggles, internal);
  EXPECT_THAT(camera.input.TakeValues(), ElementsAre(Pair(44, 1)));
}

TEST_F(EthernetCamera, DeliversTheWindowThatItIsTold) {
  camera.Internal_SetWindow(10, 20, 109, 9999);
  std::vector<std::pair<int, int>> registers;
  for (const Datagram& message : camera.input.TakeSent()) {
    EXPECT_EQ(message.at(0), 18);
    registers.emplace_back(ReadLittle<int>(message, 4), ReadLittle<int>(message, 8));
  }
  // The registers count from 1 and include both ends, so columns 10 to 109 are sent as 11 and 110.
  // The bottom row 9999 is cut to 831 and sent as 832, which leaves 831 - 20 + 1 = 812 rows.
  EXPECT_THAT(registers, ElementsAre(Pair(8, 11), Pair(9, 110), Pair(10, 21), Pair(11, 832)));
  const Window window = camera.ImageWindow();
  EXPECT_EQ(window.Width(), 100);
  EXPECT_EQ(window.Height(), 812);
}

TEST_F(EthernetCamera, UploadsFirmwareInChunksBetweenBeginAndEnd) {
  camera.Internal_LoadFirmware();
  const std::vector<Datagram> sent = camera.input.TakeSent();
  ASSERT_EQ(sent.size(), 43u);  // 58,344 bytes are 40 chunks of 1,448 and one of 424.
  EXPECT_EQ(ReadLittle<int>(sent.front(), 4), 1);
  EXPECT_EQ(ReadLittle<int>(sent.back(), 4), 3);
  EXPECT_EQ(sent[1].size(), 16u + 1448u);
  // Index 0 is the begin message and 1 to 41 are the chunks, so this is the last, shorter one. Its
  // length stands at offset 12 and its data starts at 16.
  EXPECT_EQ(ReadLittle<int>(sent[41], 12), 424);
  EXPECT_EQ(sent[41].size(), 16u + 424u);
}

TEST_F(EthernetCamera, WritesTheFactorySettingsOnlyForASerialNumberThatFits) {
  camera.Internal_FlashSettings(123456, 7, 1);
  const Datagram block = camera.input.TakeSent().at(0);
  ASSERT_EQ(block.size(), 84u);
  EXPECT_STREQ(reinterpret_cast<const char*>(&block[8]), "M123456");
  // The serial number is in the block twice, as text and as a number with its high byte first:
  // 123456 is 0x01E240.
  EXPECT_THAT(std::vector(block.begin() + 28, block.begin() + 34),
              ElementsAre(0, 0x25, 2, 0x01, 0xE2, 0x40));
  // Seven digits don't fit, and the error has to come before anything is sent, or the device would
  // be left with half a change.
  EXPECT_THROW(camera.Internal_FlashSettings(1000000, 7, 1), Error);
  EXPECT_TRUE(camera.input.TakeSent().empty());
}

TEST_F(EthernetCamera, AnswersTelemetry) {
  Datagram telemetry(32);
  telemetry[0] = 7;
  WriteLittle(telemetry, 12, 41.5f);
  WriteLittle(telemetry, 16, 8000);
  camera.IncomingData(telemetry);
  EXPECT_TRUE(camera.IsCameraTempValid());
  EXPECT_EQ(camera.CameraTemp(), 41.5f);
  // The fan's raw value is eight times its speed, so 8000 reads as 1000.
  EXPECT_EQ(camera.CameraFanSpeed(), 1000);
  EXPECT_THAT(camera.input.direct_, ElementsAre(ElementsAre(7, 0, 0x90, 0)));

  // A temperature of 0 stands for no reading. The message is otherwise whole, so it is answered
  // like the first one.
  WriteLittle(telemetry, 12, 0.0f);
  camera.IncomingData(telemetry);
  EXPECT_FALSE(camera.IsCameraTempValid());
  camera.IncomingData(Bytes(telemetry).first(20));
  // Two answers belong to the two whole messages; the one cut to 20 bytes gets none.
  EXPECT_EQ(camera.input.direct_.size(), 2u) << "a cut message is no telemetry";
}

TEST_F(EthernetCamera, DeliversObjectsWhereTheyAreHoweverLargeTheyAre) {
  Datagram payload;
  const std::vector<std::array<float, 3>> blobs{
      {10.25f, 20.5f, 9}, {830.5f, 815.25f, 9000}, {100, 700, 1}};
  for (const auto& [x, y, area] : blobs) {
    const Datagram record = ObjectRecord(x, y, area);
    payload.insert(payload.end(), record.begin(), record.end());
  }
  // A blob without area and one with impossible coordinates must vanish without costing their
  // neighbours.
  const Datagram empty_blob = ObjectRecord(5, 5, 0);
  payload.insert(payload.end(), empty_blob.begin(), empty_blob.end());
  Datagram lost_blob = ObjectRecord(std::nanf(""), 1e30f, 50);
  payload.insert(payload.end(), lost_blob.begin(), lost_blob.end());
  payload.resize(payload.size() + 19);  // a record that isn't complete
  // Pieces of 33 bytes cut through the 20-byte records, so blobs come out right only if the
  // fragments are joined before the records are read.
  Deliver(0x1005, 7, payload, 33);

  const auto objects = NextObjects();
  ASSERT_EQ(objects.size(), blobs.size());
  for (std::size_t i = 0; i < blobs.size(); ++i) {
    EXPECT_NEAR(objects[i][0], blobs[i][0], 0.002);
    EXPECT_NEAR(objects[i][1], blobs[i][1], 0.002);
    EXPECT_NEAR(objects[i][2], blobs[i][2], 0.01 * blobs[i][2]);
  }
}

TEST_F(EthernetCamera, TroubledFragmentsCostTheirOwnMessageAndNoOther) {
  const struct {
    const char* trouble;
    std::vector<int> arriving;  // of three
    bool is_lost;
  } cases[] = {
      {"the first is lost", {1, 2}, true},
      {"the middle one is lost", {0, 2}, true},
      {"the last is lost", {0, 1}, true},
      {"two are swapped", {1, 0, 2}, true},
      {"the last ones are swapped", {0, 2, 1}, true},
      {"each comes twice", {0, 0, 1, 1, 2, 2}, false},
      {"one comes again later", {0, 1, 2, 1}, false},
  };
  Datagram payload;
  for (int i = 0; i < 3; ++i) {
    const Datagram record = ObjectRecord(10.0f * static_cast<float>(i), 5, 9);
    payload.insert(payload.end(), record.begin(), record.end());
  }
  int frame_id = 0;
  for (const auto& [trouble, arriving, is_lost] : cases) {
    SCOPED_TRACE(trouble);
    // With 20 bytes a fragment, each one holds exactly one blob, and a whole message has three.
    Deliver(0x1005, ++frame_id, payload, 20, arriving);
    EXPECT_EQ(NextObjects().size(), is_lost ? 0u : 3u);
    Deliver(0x1005, ++frame_id, payload, 20);
    EXPECT_EQ(NextObjects().size(), 3u) << "of the next frame";
    // Remains of the troubled message must not turn up as an extra frame.
    EXPECT_EQ(camera.GetFrame(), nullptr);
  }
}

TEST_F(EthernetCamera, NeverJoinsFragmentsOfDifferentFrames) {
  Datagram payload = ObjectRecord(10, 5, 9);
  const Datagram second = ObjectRecord(20, 5, 9);
  payload.insert(payload.end(), second.begin(), second.end());
  Deliver(0x1005, 1, payload, 20, {0});
  // Fragment 1 is just the one that is due after fragment 0 of frame 1, so the frame ID alone
  // tells that they don't belong together.
  Deliver(0x1005, 2, payload, 20, {1});
  EXPECT_EQ(camera.GetFrame(), nullptr);
  Deliver(0x1005, 3, payload, 20);
  EXPECT_EQ(NextObjects().size(), 2u);
}

TEST_F(EthernetCamera, JoinsSegmentsAndDropsRunsThatCannotBe) {
  camera.Store(eVideoMode::kSegment, 120, 500, 12);
  // The run from 400 to 399 is reversed, the one from 831 to 832 leaves the image, and the 7 at
  // the end has no partner. These three are dropped.
  Deliver(0x1000, 1,
          Words({0x8000 | 5, 10, 13, 0x8000 | 6, 11, 12, 400, 399, 831, 832, 0x8000 | 300, 829, 831,
                 7}));
  const auto objects = NextObjects();
  ASSERT_EQ(objects.size(), 2u);
  // Rows 5 and 6 hold 4 and 2 pixels, so the blob's y is (4 * 5 + 2 * 6) / 6 = 32 / 6.
  EXPECT_THAT(objects[0], ElementsAre(11.5f, 32.0f / 6, 6));
  EXPECT_THAT(objects[1], ElementsAre(830, 300, 3));

  camera.Store(eVideoMode::kPrecision, 120, 500, 12);
  Deliver(0x1000, 2, Words({0x8000 | 5, 10, 13}));
  // The message is dropped before a frame is taken for it, so all ten are still in the pool.
  EXPECT_EQ(camera.AvailableFrames(), 10)
      << "what is still under way after a switch is not decoded";
}

// A blob of grey pixels, brightest in its middle, as the records of a precision message.
Datagram PrecisionBlob(int x, int y) {
  // The pattern is symmetric, so its centroid lies at (x + 2, y + 1) however the pixels are
  // weighed.
  const std::uint8_t rows[3][5] = {
      {40, 90, 210, 90, 40}, {90, 220, 250, 220, 90}, {40, 90, 210, 90, 40}};
  Datagram records;
  for (int row = 0; row < 3; ++row) {
    const Datagram place =
        Words({static_cast<std::uint16_t>(x), static_cast<std::uint16_t>(y + row)});
    records.insert(records.end(), place.begin(), place.end());
    records.insert(records.end(), std::begin(rows[row]), std::end(rows[row]));
    // A zero ends the record, which has no length of its own.
    records.push_back(0);
  }
  return records;
}

TEST_F(EthernetCamera, PrecisionFramesCarryCentroidsAndACleanImage) {
  const auto deliver_blob = [this](int id, int x, int y) {
    Datagram payload{200};  // the threshold
    const Datagram records = PrecisionBlob(x, y);
    payload.insert(payload.end(), records.begin(), records.end());
    Deliver(0x1002, id, payload);
  };
  // Dim pixels, more than a frame keeps records of.
  Datagram dim{200};
  // The pixels lie two apart in both directions, so no two touch and each needs a record of its
  // own. At 50 they stay below the threshold of 200 and must not make blobs.
  for (int i = 0; i < 5000; ++i) {
    const Datagram place =
        Words({static_cast<std::uint16_t>(i % 100 * 2), static_cast<std::uint16_t>(i / 100 * 2)});
    dim.insert(dim.end(), place.begin(), place.end());
    dim.insert(dim.end(), {50, 0});
  }
  Deliver(0x1002, 0, dim);
  EXPECT_TRUE(NextObjects().empty());
  // More frames than the pool has, so that every buffer is used again.
  for (int id = 0; id < 25; ++id) {
    // Every blob is 20 pixels further right than the one before, so leftovers of an older frame
    // would lie beside it and raise the count of lit pixels.
    deliver_blob(id, 100 + 20 * id, 50);
    Frame* frame = camera.GetFrame();
    ASSERT_NE(frame, nullptr);
    ASSERT_EQ(frame->ObjectCount(), 1);
    EXPECT_NEAR(frame->Object(0)->X(), 102 + 20 * id, 1e-3);
    EXPECT_NEAR(frame->Object(0)->Y(), 51, 1e-3);
    const std::uint8_t* image = frame->GetGrayscaleData();
    int lit = 0;
    for (std::size_t i = 0; i < frame->GetGrayscaleDataSize(); ++i) lit += image[i] != 0;
    // All 3 * 5 pixels are in the image, including those below the threshold, which don't take
    // part in finding the blob.
    EXPECT_EQ(lit, 15) << "nothing of older frames is left";
    frame->Release();
  }
}

TEST_F(EthernetCamera, ALongThinBlobAroundALargeBrightOneHasACentroid) {
  // A corner, 300 pixels wide and high, with a square between its arms.
  Datagram payload{100};
  const auto add_record = [&payload](int x, int y, int length) {
    const Datagram place = Words({static_cast<std::uint16_t>(x), static_cast<std::uint16_t>(y)});
    payload.insert(payload.end(), place.begin(), place.end());
    payload.insert(payload.end(), static_cast<std::size_t>(length), 255);
    payload.push_back(0);
  };
  // The top arm and the left column form the corner. The square starts at 510 in both directions,
  // so nine dark rows and columns keep the two apart as separate blobs.
  add_record(500, 500, 300);
  for (int y = 501; y < 800; ++y) {
    add_record(500, y, 1);
    if (y >= 510) add_record(510, y, 290);
  }
  Deliver(0x1002, 1, payload);
  const auto objects = NextObjects();
  ASSERT_EQ(objects.size(), 2u);
  for (const auto& [x, y, area] : objects) {
    // The corner's own pixels would balance at about 575, so the expected 650 shows that the
    // square between its arms weighs in its centroid too. Brightness times column adds up to some
    // 14 billion over the square, more than 32 bits hold.
    EXPECT_NEAR(x, 650, 10);
    EXPECT_NEAR(y, 650, 10);
  }
}

TEST_F(EthernetCamera, APrecisionRecordAtTheEdgeStaysInItsRow) {
  Datagram payload{100};
  const Datagram place = Words({830, 10});
  payload.insert(payload.end(), place.begin(), place.end());
  // Five pixels from column 830 on, of which just 830 and 831 are inside the row. The others would
  // land at the start of row 11, which is where row[832] points.
  payload.insert(payload.end(), {250, 250, 250, 250, 250, 0});
  Deliver(0x1002, 1, payload);
  Frame* frame = camera.GetFrame();
  ASSERT_NE(frame, nullptr);
  EXPECT_EQ(frame->GetDrawSegment(0)->length, 6);
  const std::uint8_t* row = frame->GetGrayscaleData() + 10 * 832;
  EXPECT_EQ(row[831], 250);
  EXPECT_EQ(row[832], 0);
  frame->Release();
}

TEST_F(EthernetCamera, MissingGreyRowsAreWhite) {
  camera.Store(eVideoMode::kGrayscale, 120, 500, 12);
  for (const int row : {0, 1, 3, 831}) {
    // Grey fragments have a shorter header of 22 bytes, with the index at offset 2, and carry one
    // row of 832 pixels each.
    Datagram fragment(22 + 832, 77);
    WriteLittle<std::uint16_t>(fragment, 0, 0x1001);
    WriteLittle(fragment, 2, static_cast<std::uint16_t>(row | (row == 831 ? 0x8000 : 0)));
    camera.IncomingData(fragment);
  }
  Frame* frame = camera.GetFrame();
  ASSERT_NE(frame, nullptr);
  const std::uint8_t* image = frame->GetGrayscaleData();
  // Rows 2 and 4 never came. Row 831 did, and as the last one it had the white rows filled in
  // before it and the image finished.
  EXPECT_THAT(
      (std::vector{image[0], image[1 * 832], image[2 * 832], image[3 * 832], image[4 * 832]}),
      ElementsAre(77, 77, 255, 77, 255));
  frame->Release();
}

TEST_F(EthernetCamera, TheLensOfEachModelSeesAsMuch) {
  const std::pair<int, int> pixels_by_revision[] = {{11, 832}, {26, 2048}};
  for (const auto& [revision, pixels] : pixels_by_revision) {
    const OwnedCamera model(CameraManager::CameraFactory(revision, false, 0));
    Core::DistortionModel lens;
    model->GetDistortionModel(lens);
    // Focal length divided by image width fixes the angle of view, so both models must share the
    // ratio. For 2048 pixels that means about 1910.
    EXPECT_NEAR(lens.fx / pixels, 776.0 / 832, 0.001) << revision;
    EXPECT_EQ(lens.fy, lens.fx);
  }
}

TEST_F(EthernetCamera, ReplaysAStoredFrame) {
  // Makes the frame keep its message, which the stored copy needs in order to be decoded again.
  camera.IncludePacketData(true);
  // The frame ID is larger than 16 bits can hold.
  Deliver(0x1005, 70000, ObjectRecord(400.5f, 300.25f, 20));
  Frame* live = camera.GetFrame();
  ASSERT_NE(live, nullptr);
  const CompressedFrame stored(*live);
  live->Release();
  Frame* replayed = camera.DecompressFrame(stored);
  ASSERT_NE(replayed, nullptr);
  ASSERT_EQ(replayed->ObjectCount(), 1);
  EXPECT_NEAR(replayed->Object(0)->X(), 400.5, 0.002);
  EXPECT_EQ(replayed->TimeStamp(), stored.TimeStamp());
  EXPECT_GT(replayed->PacketDataSize(), 0) << "it can be recorded again";
  // This frame was made for the caller, who deletes it. Frames from GetFrame are released to the
  // pool instead.
  DeleteFrame(replayed);

  camera.SetLatestFrameID(5);
  // With the pool in use the replayed frame isn't returned but queued, and the next call to
  // GetFrame delivers it.
  EXPECT_EQ(camera.IncomingCompressedFrame(stored, true), nullptr);
  EXPECT_EQ(NextObjects().size(), 1u);
  EXPECT_EQ(camera.LatestFrameID(), 5) << "only live frames tell which one comes next";
  EXPECT_EQ(camera.AvailableFrames(), 10);
}

TEST_F(EthernetCamera, ExpectsOnlyTheFrameIDsThatItsRateReaches) {
  CameraManager& manager = CameraManager::X();
  camera.Store(eVideoMode::kObject, 50, 500, 12);
  camera.Internal_Start();
  // Stands for a second, faster camera. Frame IDs follow the fastest one, so at 50 against 100
  // this camera sees every other ID: after 10 comes 12, not 13.
  manager.ReportEthernetRate(-1, 100);
  camera.SetLatestFrameID(10);
  EXPECT_TRUE(camera.ExpectFrameID(12));
  EXPECT_FALSE(camera.ExpectFrameID(13));
  manager.RemoveEthernetRate(-1);
  // Now this camera is the fastest itself and no ID is skipped.
  EXPECT_TRUE(camera.ExpectFrameID(13));
  camera.Store(eVideoMode::kObject, 0, 500, 12);
  EXPECT_FALSE(camera.ExpectFrameID(12));
}

TEST_F(EthernetCamera, ARestartedDeviceCountsWhenItsOldObjectGoes) {
  TestCamera restarted;
  for (TestCamera* object : {&camera, &restarted}) {
    object->Store(eVideoMode::kObject, 120, 500, 12);
    object->Internal_SetFrameRateExposureIntensity();
    // The first object finds no rate at all, the second finds the 120 of the first, which is
    // running by then.
    EXPECT_EQ(CameraManager::X().EthernetFastestCameraRate(), object == &camera ? 0 : 120)
        << "one that doesn't run paces nobody";
    object->Internal_Start();
  }
  ASSERT_EQ(camera.Serial(), restarted.Serial());
  camera.IncomingDisconnect();
  // Both objects have the same serial number, so the rates must be kept per object. Otherwise the
  // old one's disconnect would take away the rate of the one that has replaced it.
  EXPECT_EQ(CameraManager::X().EthernetFastestCameraRate(), 120);
  restarted.IncomingDisconnect();
  EXPECT_EQ(CameraManager::X().EthernetFastestCameraRate(), 0);
}

}  // namespace
}  // namespace Vistrel
