// Opening, seeking, playing, showing and converting files.
#include <gst/gst.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <random>

#include "av-library/testing/video_fixture.h"
// After the test framework.
#include "av-library/testing/test_display.h"

namespace {

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::Gt;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Lt;

// Counts what the video decoders of this process take in.
class DecodedPictures {
 public:
  // An emission hook sees the signal from all bins of the process, so decoders are found wherever
  // the device puts them, without access to its graph.
  DecodedPictures() {
    hook_ = g_signal_add_emission_hook(signal_, 0, WatchDecoder, &count_, nullptr);
  }
  ~DecodedPictures() { g_signal_remove_emission_hook(signal_, hook_); }

  // Reads and resets in one step, since streaming threads may be counting at the same time.
  int Take() { return count_.exchange(0); }

 private:
  static gboolean WatchDecoder(GSignalInvocationHint*, guint, const GValue* values, void* count) {
    // The first value is the bin that sends the signal, the second the element added to it.
    auto* const filter = static_cast<GstElement*>(g_value_get_object(&values[1]));
    GstElementFactory* const factory = gst_element_get_factory(filter);
    // Both flags have to fit, so decoders for sound are passed over, as are elements made without
    // a factory.
    if (factory &&
        gst_element_factory_list_is_type(
            factory, GST_ELEMENT_FACTORY_TYPE_DECODER | GST_ELEMENT_FACTORY_TYPE_MEDIA_VIDEO)) {
      GstPad* const input = gst_element_get_static_pad(filter, "sink");
      const auto note = [](GstPad*, GstPadProbeInfo*, void* pictures) {
        // Runs on the streaming thread, once for each compressed buffer that goes into the
        // decoder.
        ++*static_cast<std::atomic<int>*>(pictures);
        return GST_PAD_PROBE_OK;
      };
      if (!input) return TRUE;
      gst_pad_add_probe(input, GST_PAD_PROBE_TYPE_BUFFER, note, count, nullptr);
      gst_object_unref(input);
    }
    // Returning FALSE would remove the hook after the first element.
    return TRUE;
  }

  const guint signal_ = g_signal_lookup("element-added", GST_TYPE_BIN);
  gulong hook_;
  std::atomic<int> count_ = 0;
};

class Playback : public VideoFixture {
 protected:
  void PlayToTheEnd(long frame, long start, long stop) {
    // Read before playing starts, or the event for the end could arrive unnoticed and the wait
    // would never finish.
    const int events = window.Read().graph_events;
    device.EnableClock(false);
    ASSERT_TRUE(device.Play(frame, start, stop)) << Log();
    ASSERT_TRUE(window.WaitUntil([&](const Notes& notes) { return notes.graph_events > events; }));
  }
  // The fixed seed gives the same jumps in each run, forward and backward over the whole range.
  // Each must deliver one picture, the right one. Frames not taken before the call would spoil the
  // first comparison.
  void ExpectExactSeeks(int frames, int seeks) {
    std::mt19937 random(1);
    for (int i = 0; i < seeks; ++i) {
      const int frame = random() % frames;
      ASSERT_TRUE(device.SetCurrentFrame(frame)) << Log();
      ASSERT_THAT(window.TakeFrames(), ElementsAre(frame));
      ASSERT_EQ(device.GetCurrentFrame(), frame);
    }
  }

  const std::string video = Path("numbers.avi");
};

TEST_F(Playback, SeeksAndPlaysExactlyTheFramesAskedFor) {
  std::string path = Path("Größe über älles ");
  // Pads the name to 196 bytes, so that the path has 200 with its ending. The size counts bytes,
  // and the umlauts take two each in UTF-8.
  path += std::string(196 - path.size(), 'x') + ".avi";
  MakeNumberedVideo(path, 300);
  UseOwnDecoder();
  ASSERT_TRUE(device.SetSource(path.c_str())) << Log();
  // Opening a file must not deliver a picture by itself.
  EXPECT_THAT(window.TakeFrames(), IsEmpty());
  EXPECT_THAT(Log(), HasSubstr("Seeking support : forward, backward, absolute."));
  AVFileInfo info;
  ASSERT_TRUE(device.GetFileInfo(&info));
  EXPECT_DOUBLE_EQ(info.frameRate, 30000.0 / 1001);
  EXPECT_EQ(info.frameCount, 300);
  char name[kAVTextSize];
  device.GetFormatMinor(name);
  EXPECT_STREQ(name, "MEDIASUBTYPE_RGB24");

  ExpectExactSeeks(300, 400);
  // Positions outside the film are moved to its ends: -5 gives frame 0 and 1000 gives frame 299.
  // DrawPoster in between delivers frame 0 again and then frame 1.
  device.SetCurrentFrame(-5);
  device.DrawPoster();
  device.SetCurrentFrame(1000);
  // Times are in units of 100 ns: frame 299 is due after 299 * 1001 / 30000 seconds, or about
  // 99766333 units. The tolerance of 1 allows for rounding.
  EXPECT_NEAR(window.Read().times.back(), 299 * 1001e7 / 30000, 1);
  EXPECT_THAT(window.TakeFrames(), ElementsAre(0, 0, 1, 299));

  device.SetCurrentFrame(290);
  // A frame of -1 plays on from the current place.
  PlayToTheEnd(-1, 0, 0);
  EXPECT_EQ(window.TakeFrames(), Numbers(290, 299));
  // Frame 0 lies before the range, so playing begins at 10. The end counts too, which makes eleven
  // frames.
  PlayToTheEnd(0, 10, 20);
  EXPECT_EQ(window.TakeFrames(), Numbers(10, 20));
  device.SetCurrentFrame(17);  // a seek leaves the range's end alone
  PlayToTheEnd(-1, 0, 0);
  EXPECT_EQ(window.TakeFrames(), Numbers(17, 20));
  EXPECT_TRUE(device.Rewind());
  EXPECT_EQ(device.GetCurrentFrame(), 0);
  EXPECT_TRUE(device.IsPlaying());
  EXPECT_TRUE(device.Stop());
  EXPECT_FALSE(device.IsPlaying());
}

TEST_F(Playback, SeeksExactlyWhateverTheCodecContainerAndRate) {
  // The codecs are a mixture of some whose pictures all stand alone and some whose pictures depend
  // on others, also on later ones (-bf 2). One frame lasts from 10 ms at rate 100 to a whole
  // second at rate 1.
  const struct {
    const char *file, *options, *rate;
  } kCases[] = {{"a.avi", "-c:v mjpeg", "100"},
                {"b.avi", "-c:v mpeg4 -q:v 3", "25"},
                {"c.mkv", "-c:v mjpeg", "30000/1001"},
                {"d.mp4", "-c:v mpeg4 -q:v 3", "30000/1001"},
                {"e.avi", "-c:v libx264 -pix_fmt yuv420p", "25"},
                // Some pictures lean on the key frame that follows them.
                {"f.avi", "-c:v mpeg4 -bf 2 -q:v 3", "25"},
                {"g.avi", "-c:v mpeg2video -bf 2 -q:v 3", "25"},
                {"slow.avi", "-c:v mpeg4 -bf 2 -q:v 3", "1"},
                {"h.mp4", "-c:v mpeg4 -bf 2 -q:v 3", "30000/1001"},
                {"i.mp4", "-c:v libx264 -pix_fmt yuv420p -g 12", "10"}};
  for (const auto& [file, options, rate] : kCases) {
    SCOPED_TRACE(file);
    MakeNumberedVideo(Path(file), 60, 160, 48, options, rate);
    ASSERT_TRUE(device.SetSource(Path(file).c_str())) << Log();
    ExpectExactSeeks(60, 30);
    UseOwnDecoder();  // which the later ones use or pass over
  }
}

TEST_F(Playback, SeeksExactlyThroughADecoderThatTheCallerHasNamed) {
  MakeNumberedVideo(video, 60, 160, 48, "-c:v mpeg4 -bf 2 -q:v 3", "25");
  // Added before the source is opened, so the graph has to be built around this decoder from the
  // start.
  device.AddFilter("libav MPEG-4 part 2 decoder", "Named", 1);
  ASSERT_TRUE(device.SetSource(video.c_str())) << Log();
  ExpectExactSeeks(60, 30);
}

// Only the index tells which pictures can be decoded without others.
TEST_F(Playback, SeeksExactlyInFilmsWithoutTheirIndexOrEnd) {
  for (const char* codec : {"mjpeg", "mpeg4 -bf 2 -g 20", "libx264 -pix_fmt yuv420p -g 20"}) {
    SCOPED_TRACE(codec);
    MakeNumberedVideo(video, 120, 160, 48, std::string("-q:v 3 -c:v ") + codec, "25");
    const std::string bytes = ContentsOf(video);
    // In an AVI file "movi" opens the list of pictures and "idx1" the index behind it. The last
    // match is taken, as the letters might also turn up within picture data.
    const size_t begin = bytes.find("movi"), end = bytes.rfind("idx1");
    std::string unindexed = bytes, unannounced = bytes;
    // Readers skip a JUNK chunk. The name has the same length, so no offset in the file moves.
    unindexed.replace(end, 4, "JUNK");
    // The flags lie 20 bytes after the start of "avih": four for the name, four for the size and
    // three fields of four. Bit 0x10 announces an index, which is still there but no longer
    // mentioned.
    unannounced[bytes.find("avih") + 20] &= ~0x10;
    for (const std::string& film : {unindexed, unannounced}) {
      // The temporary stream closes at the end of the statement, so the file is complete before it
      // is opened.
      std::ofstream(video) << film;
      ASSERT_TRUE(device.SetSource(video.c_str())) << Log();
      ExpectExactSeeks(120, 30);
    }

    // Two thirds of the data hold roughly 80 of the 120 pictures. Frames below 70 should thus be
    // there and frame 110 not, with room for pictures of unequal size.
    std::ofstream(video) << bytes.substr(0, begin + (end - begin) * 2 / 3);
    ASSERT_TRUE(device.SetSource(video.c_str())) << Log();
    ExpectExactSeeks(70, 30);
    EXPECT_FALSE(device.SetCurrentFrame(110));
    PlayToTheEnd(0, 0, 0);
    EXPECT_THAT(window.TakeFrames(), Contains(70));
    // The failed seek and the sudden end must not have spoilt the graph for later seeks.
    ExpectExactSeeks(70, 10);
  }
}

TEST_F(Playback, ShowsTheLastPictureWhereOnlySoundIsLeft) {
  // The 60 pictures last 2 seconds, and each sound track goes on for longer, from 0.1 to 2
  // seconds.
  const std::pair<const char*, const char*> kFilms[] = {{"a.mp4", "d=2.1 -c:a aac"},
                                                        {"b.mp4", "d=4 -c:a aac"},
                                                        {"c.mov", "d=2.4 -c:a pcm_s16le"},
                                                        {"d.mkv", "d=2.4 -c:a pcm_s16le"}};
  for (const auto& [file, sound] : kFilms) {
    SCOPED_TRACE(file);
    MakeNumberedVideo(Path(file), 60, 160, 48,
                      std::string("-f lavfi -i sine=") + sound + " -c:v libx264 -pix_fmt yuv420p",
                      "30");
    ASSERT_TRUE(device.SetSource(Path(file).c_str())) << Log();
    // The count is expected to follow the longer sound: 2.1 seconds at 30 a second are about 63
    // frames. Those from 60 on have no picture of their own and must show picture 59.
    const long last = device.GetFrameCount();
    ASSERT_GT(last, 60);
    // By a step, and by jumps.
    for (const auto& [frame, shown] : {std::pair(59L, 59), {60, 59}, {5, 5}, {last, 59}, {9, 9}}) {
      EXPECT_TRUE(device.SetCurrentFrame(frame)) << Log();
      EXPECT_THAT(window.TakeFrames(), ElementsAre(shown)) << frame;
    }
  }
}

TEST_F(Playback, ShowsTheLastPictureThatIsLeftOfAFilm) {
  const std::string film = Path("film.mkv");
  MakeNumberedVideo(film, 120, 160, 48, "-c:v libx264 -pix_fmt yuv420p -g 20", "25");
  const std::string bytes = ContentsOf(film);
  // The header still promises 120 frames, but the data ends about halfway.
  std::ofstream(film) << bytes.substr(0, bytes.size() / 2);
  ASSERT_TRUE(device.SetSource(film.c_str())) << Log();
  ASSERT_TRUE(device.SetCurrentFrame(115)) << Log();
  // Half the bytes needn't be half the pictures, so any last picture between 31 and 79 will do.
  EXPECT_THAT(window.TakeFrames(), ElementsAre(AllOf(Gt(30), Lt(80))));
}

TEST_F(Playback, DecodesPicturesThatAreShownOneAfterTheOtherOnlyOnce) {
  // All hangs on one key frame, and there is more sound than may wait for its time.
  const std::string film = Path("film.mov");
  MakeNumberedVideo(film, 250, 160, 48,
                    "-f lavfi -i sine=r=48000:d=25 -ac 2 -c:v libx264 -pix_fmt yuv420p "
                    "-c:a pcm_s16le",
                    "10");
  // Has to exist before the source is opened, or it would miss the decoder being added.
  DecodedPictures decoded;
  device.EnableAudioSampleGrabber(true);
  ASSERT_TRUE(device.SetSource(film.c_str())) << Log();
  // Drops what was decoded while opening, which isn't part of the measurement.
  decoded.Take();
  // Steps by one up to 150 and then by two, so that small leaps are covered as well; the last
  // frame sought is 198.
  for (int frame = 0; frame < 200; frame += frame < 150 ? 1 : 2) {
    ASSERT_TRUE(device.SetCurrentFrame(frame)) << Log();
    ASSERT_THAT(window.TakeFrames(), ElementsAre(frame));
    ASSERT_EQ(device.GetCurrentFrame(), frame);
  }
  // Reaching frame 198 takes about 200 pictures. Starting again at the key frame for each seek
  // would take more than 11000 for the first 150 alone. The lower bound shows that the counting
  // works.
  EXPECT_THAT(decoded.Take(), AllOf(Gt(150), Lt(400)));

  // The sound of what is played is there all the same.
  EXPECT_THAT(window.Read().sound, IsEmpty());
  PlayToTheEnd(-1, 0, 0);
  EXPECT_EQ(window.TakeFrames(), Numbers(199, 249));
  // One second of stereo sound at 48 kHz has 96000 samples. From frame 198 to the end at 250 there
  // are 52 frames, at 10 a second 5.2 seconds.
  EXPECT_NEAR(window.Read().sound.size() / 96000.0, 5.2, 0.2);
}

// AVI stores pictures in decoding order and without times of display. With pictures that lean on
// later ones, the order of showing has to be worked out, both for single steps and for a
// conversion.
TEST_F(Playback, KnowsWhenReorderedPicturesOfAnAviFileAreShown) {
  MakeNumberedVideo(video, 60, 160, 48, "-c:v mpeg4 -bf 2 -q:v 3", "25");
  ASSERT_TRUE(device.SetSource(video.c_str())) << Log();
  for (int frame = 0; frame < 60; ++frame) {
    ASSERT_TRUE(device.SetCurrentFrame(frame)) << Log();
    EXPECT_THAT(window.TakeFrames(), ElementsAre(frame));
  }
  const std::string output = Path("converted.avi");
  EXPECT_EQ(device.Convert(video.c_str(), output.c_str(), kOwnCodec, 0, 0, nullptr, nullptr), 60);
  EXPECT_EQ(DecodedVideo(output).numbers, Numbers(0, 59));
}

TEST_F(Playback, FetchesNothingForAVideoThatIsReallyAPlaylist) {
  // Without blocking, accept returns -1 at once when nobody has called.
  const int listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(listen(listener, 5), 0);
  // The port was left at 0, so the system has chosen a free one, which is read back here for the
  // playlists.
  getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
  const std::string url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/";
  const std::pair<const char*, std::string> kPlaylists[] = {
      {"HLS", "#EXTM3U\n#EXT-X-TARGETDURATION:9\n#EXTINF:9,\n" + url + "a.ts\n#EXT-X-ENDLIST\n"},
      {"HLS of lists",
       "#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1,CODECS=\"avc1.42e00a\"\n" + url + "a.m3u8\n"},
      {"DASH",
       "<?xml version=\"1.0\"?><MPD xmlns=\"urn:mpeg:dash:schema:mpd:2011\" type=\"static\" "
       "mediaPresentationDuration=\"PT9S\" minBufferTime=\"PT1S\"><BaseURL>" +
           url +
           "</BaseURL><Period><AdaptationSet mimeType=\"video/mp4\"><Representation id=\"1\" "
           "bandwidth=\"1\"><BaseURL>a.mp4</BaseURL></Representation></AdaptationSet></Period>"
           "</MPD>"},
  };
  for (const auto& [what, playlist] : kPlaylists) {
    std::ofstream(video) << playlist;
    EXPECT_FALSE(device.SetSource(video.c_str())) << what;
    // A connection would wait in the listener's queue even if the caller had given up since, so
    // looking after SetSource is early enough.
    EXPECT_EQ(accept(listener, nullptr, nullptr), -1) << what;
  }
  close(listener);
}

TEST_F(Playback, DeliversPackedRowsBottomUpAtAnOddWidth) {
  // A row has 642 * 3 = 1926 bytes, which isn't a multiple of four. Rows padded to 1928 would fail
  // the size check below.
  MakeNumberedVideo(video, 3, 642, 48);
  UseOwnDecoder();
  ASSERT_TRUE(device.SetSource(video.c_str()));
  ASSERT_TRUE(device.SetCurrentFrame(2));
  const Notes notes = window.Read();
  ASSERT_EQ(notes.last_frame.size(), 642 * 48 * 3);
  EXPECT_EQ(notes.width, 642);
  EXPECT_NEAR(notes.last_frame[0], 100, 3);
  // With the bottom row first, rows 24 to 47 in memory are the upper half of the picture, where
  // the bars with the frame number are.
  for (int y = 24; y < 48; ++y) EXPECT_EQ(ReadBars(&notes.last_frame[y * 642 * 3], 642, 3), 2);
}

TEST_F(Playback, HandsOverAndConvertsAFilesSound) {
  MakeNumberedVideo(video, 60, 160, 48, "-f lavfi -i sine=1000:d=2 -c:v mjpeg -c:a pcm_s16le",
                    "30");
  // There is no source yet whose sound could be grabbed.
  EXPECT_FALSE(device.EnableAudioSampleGrabber(true));
  ASSERT_TRUE(device.SetSource(video.c_str())) << Log();
  PlayToTheEnd(0, 0, 0);
  EXPECT_EQ(window.TakeFrames(), Numbers(0, 59));
  // Two seconds of mono sound at 44100 Hz, down to the last sample.
  EXPECT_EQ(window.Read().sound.size(), 88200);
  ExpectExactSeeks(60, 20);

  const std::string output = Path("part.avi");
  ASSERT_EQ(device.Convert(video.c_str(), output.c_str(), kOwnCodec, 15, 45, nullptr, nullptr), 30);
  // Frames 15 to 44 last one second. The raw output has two bytes a sample, and 2205 samples are 5
  // percent of tolerance for the encoded blocks.
  EXPECT_NEAR(OutputOf("ffmpeg -v error -i " + output + " -f s16le -").size() / 2, 44100, 2205);
}

TEST_F(Playback, AFileMayLackSoundButNotPictures) {
  const std::string sound = Path("sound.avi");
  OutputOf("ffmpeg -v error -f lavfi -i sine=d=0.5 " + sound);
  EXPECT_FALSE(device.SetSource(sound.c_str()));
  // After a failed opening there must be nothing left to play.
  EXPECT_FALSE(device.Play(0, 0, 0));

  MakeNumberedVideo(video, 15);
  ASSERT_TRUE(device.SetSource(video.c_str())) << Log();
  // Not done by PlayToTheEnd, as that would switch off the clock.
  const int events = window.Read().graph_events;
  ASSERT_TRUE(device.Play(0, 0, 0)) << Log();
  EXPECT_TRUE(window.WaitUntil([&](const Notes& notes) { return notes.graph_events > events; }));
  // At the end the last of the 15 frames stays the current one.
  EXPECT_EQ(device.GetCurrentFrame(), 14);
}

TEST_F(Playback, RefusesPicturesThatNoCameraFilms) {
  // That is 100.8 million pixels, though the compressed file is small. It is tried twice, without
  // and with the own decoder, and the latter has to name the reason.
  OutputOf(
      "ffmpeg -v error -f lavfi -i nullsrc=s=16000x6300,format=yuvj420p -frames:v 1 -c:v mjpeg " +
      video);
  EXPECT_FALSE(device.SetSource(video.c_str()));
  UseOwnDecoder();
  EXPECT_FALSE(device.SetSource(video.c_str()));
  EXPECT_THAT(Log(), HasSubstr("too large"));
}

TEST_F(Playback, CopesWithSoundThatIsLongerOrShorterThanThePicture) {
  const std::string longer = Path("longer.mkv");
  MakeNumberedVideo(longer, 30, 160, 48, "-f lavfi -i sine=d=1.5 -c:v mjpeg -c:a pcm_s16le", "30");
  ASSERT_TRUE(device.SetSource(longer.c_str())) << Log();
  // The sound lasts half a second longer than the 30 pictures, yet a seek far behind the end must
  // still find the last picture.
  EXPECT_TRUE(device.SetCurrentFrame(1000)) << Log();
  EXPECT_THAT(window.TakeFrames(), ElementsAre(29));

  const std::string output = Path("silent.avi");
  MakeNumberedVideo(video, 60, 160, 48, "-f lavfi -i sine=d=0.5 -c:v mjpeg -c:a pcm_s16le", "30");
  // The sound ends after 0.5 seconds, while frame 40 is due at 1.33. The conversion must not wait
  // for sound that won't come.
  ASSERT_EQ(device.Convert(video.c_str(), output.c_str(), "", 40, 50, nullptr, nullptr), 10);
  EXPECT_EQ(DecodedVideo(output).numbers, Numbers(40, 49));
}

TEST_F(Playback, FiltersComeAndGoWithoutLosingThePlace) {
  MakeNumberedVideo(video, 20);
  UseOwnDecoder();
  ASSERT_TRUE(device.SetSource(video.c_str()));
  device.SetCurrentFrame(7);
  EXPECT_EQ(device.AddFilter("No such filter", "x", 0), -1);
  // This filter exists, but it can't take pictures.
  EXPECT_EQ(device.AddFilter("Audio converter", "x", 0), -1);
  EXPECT_EQ(device.AddFilter("Video flipper", "Turn", 0), 1) << Log();
  // Adding a filter must show the current frame again and not go back to the start.
  EXPECT_EQ(window.TakeFrames().back(), 7);

  // Called from ShowFilterProperties. A word that isn't among the choices has to be refused
  // without harm to the one set after it.
  window.on_properties = [](std::vector<AVProperty>& properties) {
    const auto turn = std::ranges::find(properties, "video-direction", &AVProperty::name);
    ASSERT_NE(turn, properties.end());
    EXPECT_FALSE(turn->set("sideways"));
    EXPECT_TRUE(turn->set("horiz"));
  };
  EXPECT_TRUE(device.ShowFilterProperties("Turn"));
  EXPECT_FALSE(device.ShowFilterProperties("Decoder"));
  EXPECT_THAT(Log(), HasSubstr("Unable to locate property pages for  Decoder"));
  device.SetCurrentFrame(1);
  // The bars form a 16-bit number. Mirrored, the lowest bit of frame 1 ends up as the highest,
  // 0x8000.
  EXPECT_THAT(window.TakeFrames(), ElementsAre(0x8000));

  // Without the grabber seeks still succeed, but no picture is handed over.
  EXPECT_TRUE(device.EnableSampleGrabber(false));
  EXPECT_TRUE(device.SetCurrentFrame(2));
  EXPECT_THAT(window.TakeFrames(), IsEmpty());
}

TEST_F(Playback, ConvertsExactlyTheFramesAskedFor) {
  MakeNumberedVideo(video, 300, 162);
  const std::string output = Path("converted.avi");
  // The last frame is exclusive here, unlike in Play, and 0 stands for the end: from 290 on, 10 of
  // the 300 frames remain.
  const struct {
    const char* compressor;
    long first, last, count;
  } kCases[] = {{kOwnCodec, 0, 0, 300},
                {kOwnCodec, 100, 200, 100},
                {"", 290, 0, 10},
                {"libav MPEG-4 part 2 encoder", 5, 25, 20}};
  for (const auto& [compressor, first, last, count] : kCases) {
    SCOPED_TRACE(compressor);
    std::vector<float> reports;
    const auto report = [](float fraction, void* list) {
      static_cast<std::vector<float>*>(list)->push_back(fraction);
    };
    ASSERT_EQ(
        device.Convert(video.c_str(), output.c_str(), compressor, first, last, report, &reports),
        count)
        << Log();
    EXPECT_EQ(DecodedVideo(output).numbers, Numbers(first, first + count - 1));
    ASSERT_EQ(reports.size(), count);
    // Each report gives the part done before its frame, so the last of 10 frames reports 0.9 and
    // not 1.
    EXPECT_FLOAT_EQ(reports.back(), (count - 1.0) / count);
  }
  // One event for each converted frame: 300 + 100 + 10 + 20.
  EXPECT_EQ(window.Read().step_events, 430);
  EXPECT_THAT(CaptureFiles(), IsEmpty());

  const std::string before = ContentsOf(output);
  // A range that runs backward or beyond the 300 frames is an error; an empty one converts nothing
  // and returns 0.
  for (const auto& [first, last, result] : {std::array{20, 10, -1}, {20, 20, 0}, {295, 400, -1}}) {
    EXPECT_EQ(device.Convert(video.c_str(), output.c_str(), "", first, last, nullptr, nullptr),
              result);
  }
  // Stops the device from within its own progress report, as a cancel button would.
  const auto give_up = [](float, void* converter) { static_cast<AVDevice*>(converter)->Stop(); };
  EXPECT_EQ(device.Convert(video.c_str(), output.c_str(), "", 0, 0, give_up, &device), -1);
  // None of the failed attempts may have touched the earlier output. Comparing inside EXPECT_TRUE
  // keeps a failure from printing whole files.
  EXPECT_TRUE(ContentsOf(output) == before);
}

TEST_F(Playback, PassesOverADamagedFrameAndReportsATruncatedFile) {
  MakeNumberedVideo(video, 100);
  std::string bytes = ContentsOf(video);
  size_t frame = 0;
  // Each JPEG picture begins with these bytes. Six searches, each starting behind the last match,
  // lead to frame 5.
  for (int i = 0; i <= 5; ++i) frame = bytes.find("\xFF\xD8\xFF", frame + 1);
  bytes[frame + 1] = 0;
  // Keeps about 66 of the 100 frames and loses the index at the end. Frame 10 is still there,
  // frame 95 isn't.
  std::ofstream(video) << bytes.substr(0, bytes.size() * 2 / 3);
  UseOwnDecoder();
  ASSERT_TRUE(device.SetSource(video.c_str())) << Log();

  EXPECT_TRUE(device.SetCurrentFrame(5));
  // The seek counts as done although the damaged frame yields no picture.
  EXPECT_THAT(window.TakeFrames(), IsEmpty());
  PlayToTheEnd(0, 3, 7);
  EXPECT_THAT(window.TakeFrames(), ElementsAre(3, 4, 6, 7));
  EXPECT_FALSE(device.SetCurrentFrame(95));
  EXPECT_TRUE(device.SetCurrentFrame(10)) << Log();
  // A conversion of the whole film must report the missing part and not deliver a shorter film as
  // if it were complete.
  EXPECT_EQ(device.Convert(video.c_str(), Path("o.avi").c_str(), "", 0, 0, nullptr, nullptr), -1);
}

// As many capture programs store them, the frames 10 to 14 and 116 to 119 are empty.
TEST_F(Playback, ShowsThePictureBeforeFramesThatWereDropped) {
  MakeNumberedVideo(video, 120, 160, 48,
                    "-vf \"select='not(between(n,10,14)+between(n,116,118))'\" -vsync passthrough "
                    "-c:v mjpeg",
                    "30");
  std::string bytes = ContentsOf(video);
  const size_t index = bytes.find("idx1");
  // Frame 119 was still encoded, since a gap at the very end would just make the film shorter. It
  // is emptied by hand, in the data and in the index.
  const size_t last_frame = bytes.rfind("00dc", index), last_entry = bytes.rfind("00dc");
  ASSERT_TRUE(index != bytes.npos && last_frame > 4 && last_entry > index);
  // A chunk has its size right after the four letters of its name. The picture's bytes stay in the
  // file, so no offset changes.
  std::fill_n(&bytes[last_frame + 4], 4, 0);
  // An index entry consists of name, flags, offset and size, four bytes each, so the size begins
  // at 12.
  std::fill_n(&bytes[last_entry + 12], 4, 0);
  std::ofstream(video) << bytes;

  UseOwnDecoder();
  ASSERT_TRUE(device.SetSource(video.c_str())) << Log();
  ASSERT_EQ(device.GetFrameCount(), 120);
  const std::pair<long, int> kShown[] = {{12, 9},  {10, 9},    {9, 9},     {14, 9},
                                         {15, 15}, {117, 115}, {119, 115}, {50, 50}};
  // The order matters: the first seek lands inside a gap without having passed frame 9, and later
  // ones come from both sides.
  for (const auto& [frame, shown] : kShown) {
    EXPECT_TRUE(device.SetCurrentFrame(frame)) << Log();
    EXPECT_THAT(window.TakeFrames(), ElementsAre(shown)) << frame;
    // The place is the frame asked for, not the one whose picture stands in for it.
    EXPECT_EQ(device.GetCurrentFrame(), frame);
  }
  device.SetCurrentFrame(14);
  device.DrawPoster();
  EXPECT_EQ(window.TakeFrames().back(), 15);

  std::vector<int> whole = Numbers(0, 119);
  std::fill(&whole[10], &whole[15], 9);
  std::fill(&whole[116], &whole[119] + 1, 115);
  const std::string output = Path("converted.avi");
  // One range begins within the first gap and needs picture 9 from before it, one ends within that
  // gap, and one runs into the gap at the film's end.
  for (const auto& [first, last] : {std::pair(0, 0), {12, 20}, {5, 13}, {110, 0}}) {
    SCOPED_TRACE(first);
    const int end = last != 0 ? last : 120;
    EXPECT_EQ(
        device.Convert(video.c_str(), output.c_str(), kOwnCodec, first, last, nullptr, nullptr),
        end - first)
        << Log();
    EXPECT_EQ(DecodedVideo(output).numbers,
              std::vector(whole.begin() + first, whole.begin() + end));
  }
}

TEST_F(Playback, JumpsToThePictureBeforeFramesThatAreMissing) {
  // Frames 40 to 59 are left out. Coming back from 100 to 58 must show 39, the picture before the
  // gap, and neither the next one nor the one shown last.
  for (const char* const film : {"a.avi", "b.mkv"}) {
    SCOPED_TRACE(film);
    MakeNumberedVideo(Path(film), 120, 160, 48,
                      "-vf \"select='not(between(n,40,59))'\" -vsync passthrough -c:v huffyuv "
                      "-pix_fmt yuv422p",
                      "30");
    ASSERT_TRUE(device.SetSource(Path(film).c_str())) << Log();
    for (const auto& [frame, shown] :
         {std::pair(100L, 100), {58, 39}, {80, 80}, {40, 39}, {5, 5}}) {
      EXPECT_TRUE(device.SetCurrentFrame(frame)) << Log();
      EXPECT_THAT(window.TakeFrames(), ElementsAre(shown)) << frame;
    }
  }
}

// KINETRA_DAMAGED_FILES asks for more of them.
TEST_F(Playback, SurvivesFlippedBitsInTheHeader) {
  MakeNumberedVideo(video, 5);
  device.File_AddCustomHeaderData("DISP/0000000008", "block", 5);
  // Converts the file onto itself, which brings the custom block into its header.
  ASSERT_EQ(device.Convert(video.c_str(), video.c_str(), kOwnCodec, 0, 0, nullptr, nullptr), 5);
  const std::string whole = ContentsOf(video);
  // Flips are confined to the bytes up to shortly after the block, so they hit the header and its
  // sizes.
  const size_t header = whole.find("block") + 16;
  const char* wanted = getenv("KINETRA_DAMAGED_FILES");
  UseOwnDecoder();
  // With a fixed seed a failing file can be made again by running the test with the same count or
  // a higher one.
  std::mt19937 random(2);
  for (int file = 0; file < (wanted ? atoi(wanted) : 50); ++file) {
    std::string bytes = whole;
    // Makes one to four flips: file 6 gets three, as 6 % 4 is 2 and the loop includes it. Flips
    // may hit the same bit twice.
    for (int flips = 0; flips <= file % 4; ++flips) bytes[random() % header] ^= 1 << random() % 8;
    const std::string path = Path(std::to_string(file) + ".avi");
    std::ofstream(path) << bytes;
    if (!device.SetSource(path.c_str())) {
      ASSERT_THAT(Log(), HasSubstr("Build from file " + path + " failed."));
      continue;
    }
    // The result doesn't matter; the seek just has to return.
    device.SetCurrentFrame(3);
    void* block = nullptr;
    int size = 0;
    device.File_GetCustomHeaderData("DISP/0000000008", &block, &size);
    // A damaged size field must not lead to a block as large as the file. When the block isn't
    // found, the size stays 0.
    EXPECT_LT(size, whole.size());
    device.File_ReleaseCustomHeaderData(block);
  }
}

TEST_F(Playback, ShowsTheSoughtFrameFittedIntoTheWindow) {
  constexpr uint32_t kOwnerColour = 0x0000FF;
  TestDisplay display;
  MakeNumberedVideo(video, 12, 640, 480);
  window.handle = display.Show(900, 500, kOwnerColour);
  // The owner listens for clicks itself, to see below whether they get through the picture.
  XSelectInput(display.x, window.handle, ButtonPressMask);
  UseOwnDecoder();
  EXPECT_TRUE(device.SetSource(video.c_str()));
  EXPECT_TRUE(device.SetCurrentFrame(11));

  const auto expect_picture = [&](const AVRect& place) {
    AVRect told;
    device.GetDisplayRect(told);
    EXPECT_EQ(told, place);
    // Drawing happens in another process or thread, so the screen is looked at repeatedly. The top
    // row must show the bars of frame 11 and the bottom corners the plain shade.
    EXPECT_TRUE(display.Eventually([&] {
      const auto top = display.Row(place.top), bottom = display.Row(place.bottom - 1);
      return ReadBars(reinterpret_cast<const uint8_t*>(&top[place.left]), place.Width(), 4) == 11 &&
             std::abs(int(bottom[place.left] & 0xFF) - 100) < 4 &&
             std::abs(int(bottom[place.right - 1] & 0xFF) - 100) < 4;
    }));
    // Right and bottom are exclusive, so the pixels there must still have the owner's colour.
    EXPECT_EQ(display.Row(place.top)[place.right], kOwnerColour);
    EXPECT_EQ(display.Row(place.bottom)[place.left], kOwnerColour);
  };
  expect_picture({0, 46, 400, 346});
  // The height limits both: 300 rows of a 4:3 picture are 400 wide, 450 rows 600. The left edges
  // expected are 4 less than the exact middle, 196 for 200 and 96 for 100.
  for (const auto& [client, place] : {std::array<AVRect, 2>{{{0, 0, 800, 300}, {196, 0, 596, 300}}},
                                      {{{0, 0, 800, 450}, {96, 0, 696, 450}}}}) {
    window.client = client;
    device.ResizeWindow();
    expect_picture(place);
  }
  // Another window covers the picture and goes away. The picture has to come back without a new
  // frame being sought.
  XDestroyWindow(display.x, display.Show(900, 500, 0xFFFFFF));
  expect_picture({96, 0, 696, 450});

  OutputOf("xdotool mousemove 300 200 click 1");
  EXPECT_TRUE(display.Eventually([&] { return XPending(display.x) > 0; }));

  // Twice the size: the upper left quarter fills the place.
  device.SetScaleRect({0, 0, 1280, 960});
  // Row 440 of 450 now shows row 234 of the film, which is in the upper half with its bars.
  // Before, the plain lower half was there.
  EXPECT_TRUE(display.Eventually([&] { return (display.Row(440)[100] & 0xFF) < 10; }));

  device.SetScaleRect({});
  EXPECT_TRUE(device.SetSource("Lumora Camera") && device.Play(0, 0, 0));
  EXPECT_TRUE(display.Eventually([&] { return (display.Row(440)[690] >> 8 & 0xFF) > 170; }));
  window.client = {0, 0, 200, 158};
  device.ResizeWindow();
  EXPECT_TRUE(display.Eventually([&] { return (display.Row(140)[190] >> 8 & 0xF0) == 0xB0; }));
  EXPECT_TRUE(device.Uninitialize());
  // The picture must go with the device and leave the owner's window as it was.
  EXPECT_TRUE(display.Eventually([&] { return display.Row(100)[100] == kOwnerColour; }));
}

TEST_F(Playback, ShowsInterlacedAndUncompressedFilmsInAWindow) {
  // The width of 322 gives rows that aren't a multiple of four bytes in the packed 24-bit and the
  // grey film, so their padding has to be handled.
  const struct {
    const char *file, *options;
    int width, height;
  } kFilms[] = {
      {"dv.avi", "-c:v dvvideo -pix_fmt yuv420p", 720, 576},
      {"mpeg2.mkv", "-c:v mpeg2video -q:v 3 -flags +ildct+ilme", 320, 240},
      {"h264.mp4", "-c:v libx264 -flags +ildct+ilme -pix_fmt yuv420p", 640, 480},
      {"top-down.avi", "-vf setsar=1 -c:v rawvideo -pix_fmt bgr24", 322, 48},
      {"alpha.avi", "-vf setsar=1 -c:v rawvideo -pix_fmt bgra", 322, 48},
      {"grey.avi", "-c:v rawvideo -pix_fmt gray", 322, 48},
      {"planes.avi", "-c:v rawvideo -pix_fmt yuv420p", 322, 48},
  };
  TestDisplay display;
  window.handle = display.Show(900, 500, 0x0000FF);
  for (const auto& [file, options, width, height] : kFilms) {
    SCOPED_TRACE(file);
    MakeNumberedVideo(Path(file), 10, width, height, options, "25");
    window.client = {0, 0, 400, 300};
    ASSERT_TRUE(device.SetSource(Path(file).c_str())) << Log();
    ASSERT_TRUE(device.SetCurrentFrame(7)) << Log();
    EXPECT_EQ(window.TakeFrames().back(), 7);
    EXPECT_NEAR(window.Read().last_frame[0], 100, 5) << "the bottom row comes first";
    // One row is too little for a sensible picture in the window, yet the frames handed over must
    // stay right.
    window.client = {0, 0, 400, 1};
    device.ResizeWindow();
    EXPECT_TRUE(device.SetCurrentFrame(8)) << Log();
    EXPECT_EQ(window.TakeFrames().back(), 8);
  }
  EXPECT_TRUE(device.Uninitialize());
}

// As GStreamer has no colours for them.
TEST_F(Playback, RefusesAFileNoneOfWhosePicturesCanBeShown) {
  MakeNumberedVideo(video, 10, 160, 48, "-c:v rawvideo -pix_fmt pal8");
  EXPECT_FALSE(device.SetSource(video.c_str()));
  EXPECT_THAT(Log(), HasSubstr("Build from file " + video + " failed."));
}

}  // namespace
