/*
 * Runs video sources against a simulated machine and a window that nobody sees. The fixture opens
 * a source in the required order, and the tests then seek in a numbered file, feed sound straight
 * into the callback, or let a simulated camera play. Results are read back from the source itself:
 * the frame number from bars in the last picture, progress from the picture counter.
 */
#include "workstation/reference-video/av_source.h"

#include <gmock/gmock.h>

#include "av-library/testing/video_fixture.h"
#include "camera-library/devices/testing/eventually.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/reference-video/unseen_window.h"

namespace {

class SceneVideoSources : public testing::Test {
 protected:
  bool Open(CAVSource& source, const std::string& name, int32_t id = 0) {
    source.SetName(name);
    return source.Initialize(&window_) && source.InstallCallbacks(true) && source.Open(name, id);
  }
  // The number that the bars of the last picture spell.
  static int ShownNumber(const CAVSource& source) {
    const std::lock_guard guard(source.GetLock());
    const auto [width, height] = source.GetFrameSize();
    if (source.GetFrameBuffer().empty()) return -1;
    // The buffer begins with the bottom row, so its row height - 2 is the second from the top: row
    // 46 of 48.
    return ReadBars(source.GetFrameBuffer().data() + (height - 2) * width * 3, width, 3);
  }
  static uint64_t CountPictures(const CAVSource& source) {
    const std::lock_guard guard(source.GetLock());
    return source.GetFrameCounter();
  }

  SimulatedVideo machine_;
  UnseenWindow window_;
};

TEST_F(SceneVideoSources, AFileShowsTheFrameThatBelongsToATakesTime) {
  const std::string path = machine_.Path("numbers.avi");
  MakeNumberedVideo(path, 100, 160, 48, "-c:v mjpeg -q:v 3", "25");
  CAVFile file;
  ASSERT_TRUE(Open(file, path));
  EXPECT_EQ(file.GetFrameRate(), 25);
  EXPECT_EQ(file.GetSourceSize(), std::pair(160, 48));
  EXPECT_FALSE(file.GetCalibrationCamera().calibrated);
  EXPECT_EQ(file.GetCalibrationCamera().image_height, 48);

  const struct {
    float time;
    int offset, decimation, frame;
  } cases[] = {
      {2.0F, 2, 0, 52},  {0, 2, 0, 2},     {0, 0, 0, 0},     {0.04F, 0, 0, 1},
      {1.56F, 0, 0, 39}, {2.0F, 0, 1, 25}, {2.0F, 2, 5, 3},  {100, 2, 0, 99},
      {0.1F, -5, 0, 0},  {-1, 1, 0, 1},    {2.0F, 2, 0, 52},
  };
  // The expected frame is the time times 25, divided by 2 to the power of the decimation, plus the
  // offset, within 0 to 99. For 2 s, offset 2 and decimation 5 that is 50 / 32 = 1, plus 2, so 3.
  // A time before 0 counts as 0 before the offset is added. 1.56F lies a little below 1.56, yet
  // must give 39 and not 38.
  for (const auto& c : cases) {
    file.frame_offset = c.offset;
    file.frame_decimation = c.decimation;
    file.Seek(c.time);
    EXPECT_EQ(ShownNumber(file), c.frame) << c.time;
    const uint64_t shown = CountPictures(file);
    file.Seek(c.time);
    EXPECT_EQ(CountPictures(file), shown) << "it is shown already";
  }
}

TEST_F(SceneVideoSources, KeepTheLastTenSecondsOfTheLeftChannel) {
  // Eight bits are unsigned around 127, so 255 is kept as 128. Sixteen bits, low byte first, are
  // divided by 256 towards zero: -255 gives 0, where a shift would give -1, and -32768 gives -128.
  const struct {
    std::vector<uint8_t> sound;  // one sample of each channel
    int channels, bits, kept;
  } cases[] = {
      {{127}, 1, 8, 0},          {{255, 127}, 2, 8, 128},           {{0x01, 0xFF}, 1, 16, 0},
      {{0x00, 0xFF}, 1, 16, -1}, {{0x00, 0x80, 1, 1}, 2, 16, -128},
  };
  for (const auto& c : cases) {
    CAVCamera camera;
    const int block = std::ssize(c.sound);
    std::vector<uint8_t> second;
    for (int i = 0; i < 44100; ++i) second.insert(second.end(), c.sound.begin(), c.sound.end());
    const auto deliver = [&](int samples) {
      CAVSource::OnAudioFrame(0, second.data(), samples * block, c.channels, c.bits, 44100, block,
                              &camera);
    };
    deliver(100);
    EXPECT_EQ(camera.GetSound().samples.size(), 441'000U);
    EXPECT_EQ(camera.GetSound().write_position, 100);
    EXPECT_EQ(camera.GetSound().samples[99], c.kept);
    // Ten seconds are exactly the 441000 samples of the buffer, so the position comes back to 100.
    for (int i = 0; i < 10; ++i) deliver(44100);
    EXPECT_EQ(camera.GetSound().write_position, 100) << "once round";
  }
  CAVCamera camera;
  std::vector<uint8_t> sound(64);
  // Neither 24 bits nor a block of 0 bytes is taken, and no buffer is made for them.
  CAVSource::OnAudioFrame(0, sound.data(), 64, 2, 24, 44100, 6, &camera);
  CAVSource::OnAudioFrame(0, sound.data(), 64, 2, 16, 44100, 0, &camera);
  EXPECT_TRUE(camera.GetSound().samples.empty());
}

TEST_F(SceneVideoSources, CamerasOfTheMakersDeliverTheirVideoFormat) {
  CAVCamera camera;
  ASSERT_TRUE(Open(camera, "Lumora Camera2001", 2001));
  EXPECT_STREQ(camera.GetDevice().GetFormat(), "640x480,MEDIATYPE_Video,MEDIASUBTYPE_YUY2");
  EXPECT_EQ(camera.GetSourceSize(), std::pair(640, 480));
  EXPECT_EQ(camera.GetCalibrationCamera().image_width, 640);
  // 46 degrees, the initial field of view, in radians.
  EXPECT_NEAR(camera.GetCalibrationCamera().field_of_view, 0.80285, 1e-5);

  ASSERT_TRUE(camera.Play());
  ASSERT_TRUE(Eventually([&] { return CountPictures(camera) > 2; }));
  ASSERT_TRUE(camera.Reopen());
  EXPECT_EQ(camera.GetID(), 2001);
  EXPECT_TRUE(camera.IsPlaying());
  // Counted after reopening, so that pictures from before can't pass for new ones.
  const uint64_t before = CountPictures(camera);
  EXPECT_TRUE(Eventually([&] { return CountPictures(camera) > before; }));
  EXPECT_TRUE(camera.Uninitialize());

  CAVFile file;
  file.SetName("/videos/Lumora.avi");
  EXPECT_FALSE(file.IsOwnCameraSource());
  camera.SetName("lumora");
  EXPECT_FALSE(camera.IsOwnCameraSource());
}

}  // namespace
