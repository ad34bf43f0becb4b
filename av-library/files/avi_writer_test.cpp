#include "av-library/files/avi_writer.h"

#include "av-library/testing/video_fixture.h"

namespace mediaweave {
namespace {

// The milliseconds at which a device has taken pictures, counted from the film's start, and which
// of them the film at 30 frames a second then shows.
struct Film {
  std::vector<int> times;
  std::vector<int> shown;
};

std::vector<int> NumbersIn(const Film& film, const std::string& path) {
  constexpr int kWidth = 64, kHeight = 16;
  const Ref<GstCaps> type(
      gst_caps_from_string("video/x-raw, format=BGR, width=64, height=16, framerate=30/1"));
  const auto writer =
      AviWriter::Start({.output = path,
                        .header = {},
                        .sound_format = {},
                        .is_live = true,
                        .on_failure = [](const std::string& reason) { ADD_FAILURE() << reason; }});
  for (int number = 0; const int time : film.times) {
    const Ref<GstBuffer> picture(gst_buffer_new_allocate(nullptr, kWidth * kHeight * 3, nullptr));
    const MappedBuffer pixels(picture.get(), GST_MAP_WRITE);
    for (size_t i = 0; i < pixels.Bytes().size(); ++i) {
      const int bar = int(i) / 3 % kWidth * 16 / kWidth;
      pixels.Bytes()[i] = number >> (15 - bar) & 1 ? 255 : 0;
    }
    writer->AddPicture(picture.get(), type.get(), time * GST_MSECOND);
    ++number;
  }
  EXPECT_TRUE(writer->Finish());
  EXPECT_TRUE(writer->MoveToOutput());
  return DecodedVideo(path).numbers;
}

TEST(AviWriter, BeginsWithThePictureThatIsNearestToTheFilmsStart) {
  const SimulatedVideo machine;
  ASSERT_TRUE(StartGStreamer());
  const Film kFilms[] = {
      {{0, 33, 67}, {0, 1, 2}},
      {{-80, -47, -13, 20, 53}, {2, 3, 4}},
      // The machine was busy, and the camera has lost some.
      {{-233, -200, 33, 67}, {2, 2, 3}},
      {{-200, 100, 133}, {1, 1, 1, 1, 2}},
      {{-30, 100, 133}, {0, 0, 0, 1, 2}},
  };
  for (const Film& film : kFilms) {
    EXPECT_EQ(NumbersIn(film, machine.Path("film.avi")), film.shown) << film.times[0];
  }
}

}  // namespace
}  // namespace mediaweave
