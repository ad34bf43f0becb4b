/*
 * Tests the served filters from outside, through the function tables that a client would use.
 * Served obtains a filter by way of a factory, places it behind an appsrc in a pipeline and feeds
 * it buffers one at a time. Run has to come before Push or Transform, and a delivery buffer has to
 * be set before Run. A filter with no source pad, such as the renderer, ends the chain, so only
 * Push suits it.
 */
#include "av-library/api/filter_server.h"

#include <gst/app/gstappsink.h>
#include <gst/app/gstappsrc.h>

#include "av-library/common/graph_helpers.h"
#include "av-library/testing/video_fixture.h"
// After the test framework.
#include "av-library/testing/test_display.h"

namespace mediaweave {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// Four pixels of three bytes make a row of 12, so a picture of two rows takes 24 bytes.
constexpr char kTinyPicture[] = "video/x-raw, format=BGR, width=4, height=2, framerate=25/1";

// A served filter between a source and a sink that the test holds.
class Served {
 public:
  explicit Served(const MWGuid& class_id) {
    MWClassFactory* factory;
    DllGetClassObject(&class_id, &IID_MWClassFactory, reinterpret_cast<void**>(&factory));
    factory->CreateInstance(factory, nullptr, &IID_MWFilter, reinterpret_cast<void**>(&filter_));
    factory->unknown.Release(factory);
  }
  ~Served() {
    // GStreamer elements have to be in the null state before their last reference goes, and this
    // also stops streaming before the filter is released.
    gst_element_set_state(graph.get(), GST_STATE_NULL);
    filter_->unknown.Release(filter_);
  }

  template <class Interface>
  Interface* As(const MWGuid& id) {
    void* found = nullptr;
    // The new reference is given back at once. The pointer stays usable because filter_ keeps the
    // shared count above zero, so it must not outlive this Served.
    if (filter_->unknown.QueryInterface(filter_, &id, &found) == kOk)
      filter_->unknown.Release(found);
    return static_cast<Interface*>(found);
  }
  bool Accepts(const char* type) {
    return gst_pad_query_accept_caps(PadOf(filter_->GetElement(filter_), "sink").get(),
                                     Ref<GstCaps>(gst_caps_from_string(type)).get());
  }
  void Run(const char* type) {
    gst_util_set_object_arg(G_OBJECT(source_.get()), "caps", type);
    g_object_set(source_.get(), "format", GST_FORMAT_TIME, nullptr);
    g_object_set(sink_.get(), "sync", FALSE, nullptr);
    std::vector<GstElement*> chain = {source_.get(), filter_->GetElement(filter_)};
    if (PadOf(chain.back(), "src")) chain.push_back(sink_.get());
    ASSERT_EQ(AddChain(graph.get(), chain), kOk);
    gst_element_set_state(graph.get(), GST_STATE_PLAYING);
  }
  void Push(const std::string& bytes, GstClockTime time = 0) {
    GstBuffer* sample = gst_buffer_new_memdup(bytes.data(), bytes.size());
    sample->pts = time;
    gst_app_src_push_buffer(GST_APP_SRC(source_.get()), sample);
  }
  std::string Transform(const std::string& bytes, GstClockTime time = 0) {
    Push(bytes, time);
    const Ref<GstSample> sample(
        gst_app_sink_try_pull_sample(GST_APP_SINK(sink_.get()), 60 * GST_SECOND));
    // This text is seven bytes long, so a timeout can't pass for the empty sample that the decoder
    // test expects.
    if (!sample) return "nothing";
    const MappedBuffer mapped(gst_sample_get_buffer(sample.get()), GST_MAP_READ);
    return {mapped.Bytes().begin(), mapped.Bytes().end()};
  }

  Ref<GstElement> graph = MakeElement("pipeline");

 private:
  Ref<GstElement> source_ = MakeElement("appsrc");
  Ref<GstElement> sink_ = MakeElement("appsink");
  MWFilter* filter_ = nullptr;
};

using FilterServer = VideoFixture;

TEST_F(FilterServer, AProgramInCCodesAFrameAndTheLibraryStandsAlone) {
  EXPECT_EQ(OutputOf(FILTER_CLIENT " " MEDIAWEAVE_FILE " " + Path("frame.jpg")), "1 0");
  EXPECT_NEAR(DecodedVideo(Path("frame.jpg")).Colour(5, 5)[0], 200, 3);
  EXPECT_THAT(OutputOf("ldd " MEDIAWEAVE_FILE),
              testing::Not(testing::ContainsRegex("libQt|libVistrel|libworkstation")));
}

TEST_F(FilterServer, RefusesWhatItDoesNotServe) {
  void* object;
  EXPECT_EQ(DllGetClassObject(&IID_MWFilter, &IID_MWUnknown, &object),
            MW_CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_EQ(DllGetClassObject(&CLSID_MJPEGDecoder, &IID_MWFilter, &object), kNoInterface);
  ASSERT_EQ(DllGetClassObject(&CLSID_MJPEGDecoder, &IID_MWClassFactory, &object), kOk);
  auto* factory = static_cast<MWClassFactory*>(object);
  EXPECT_EQ(factory->CreateInstance(factory, &factory->unknown, &IID_MWFilter, &object),
            kNoInterface);
  EXPECT_EQ(factory->CreateInstance(factory, nullptr, &IID_IGrabberSample, &object), kNoInterface);
  factory->unknown.Release(factory);
  // Holds only if the refused creations above left no object behind.
  EXPECT_EQ(DllCanUnloadNow(), MW_S_OK);

  EXPECT_FALSE(Served(CLSID_MJPEGEncoder).Accepts("video/x-raw, format=YUY2, width=4, height=2"));
  Served sound(CLSID_AudioSampleGrabber);
  EXPECT_TRUE(
      sound.Accepts("audio/x-raw, format=S16LE, layout=interleaved, rate=8000, channels=1"));
  EXPECT_FALSE(
      sound.Accepts("audio/x-raw, format=F32LE, layout=interleaved, rate=8000, channels=1"));
}

TEST_F(FilterServer, TheDecoderAnswersDamageWithAnEmptySampleAndGoesOn) {
  const auto jpeg = [](const std::string& size) {
    return OutputOf("ffmpeg -v error -f lavfi -i testsrc=s=" + size + " -frames 1 -f mjpeg -");
  };
  const std::string whole = jpeg("66x64");
  Served decoder(CLSID_MJPEGDecoder);
  decoder.Run("image/jpeg, width=66, height=64, framerate=25/1");
  // No JPEG at all, a good picture of a size other than the agreed 66x64, and one cut off 400
  // bytes early. The whole picture after each shows that the decoder recovers.
  for (const std::string& damaged :
       {std::string("rubbish"), jpeg("128x128"), whole.substr(0, whole.size() - 400)}) {
    EXPECT_EQ(decoder.Transform(damaged).size(), 0);
    // A row of 66 pixels takes 198 bytes at three each, rounded up to 200 as a multiple of four.
    EXPECT_EQ(decoder.Transform(whole).size(), 200 * 64);
  }
}

TEST_F(FilterServer, TheGrabberDeliversIntoTheCallersBuffer) {
  Served served(CLSID_VideoSampleGrabber);
  auto* grabber = served.As<IGrabberSample>(IID_IGrabberSample);
  EXPECT_TRUE(served.Accepts("video/x-raw, format=YUY2"));
  grabber->SetAcceptedMediaType(grabber, Ref<GstCaps>(gst_caps_from_string(kPictureCaps)).get());
  EXPECT_FALSE(served.Accepts("video/x-raw, format=YUY2"));

  struct Seen {
    uint8_t buffer[24];
    std::vector<int64_t> facts;
  } seen;
  EXPECT_EQ(grabber->SetDeliveryBuffer(grabber, {2, 24, 1, 0}, seen.buffer), kInvalidArgument);
  EXPECT_EQ(grabber->SetDeliveryBuffer(grabber, {1, 24, 1, 0}, seen.buffer), kOk);
  const auto note = [](void* context, GstSample*, int64_t* start, int64_t*, int type_changed) {
    Seen& noted = *static_cast<Seen*>(context);
    // Notes the byte before raising it, so 'a' is recorded while 'b' goes downstream, which shows
    // that the filter sends on what the callback wrote into the caller's buffer.
    noted.facts.insert(noted.facts.end(), {noted.buffer[0]++, *start, type_changed});
    return kFail;
  };
  grabber->SetCallback(grabber, note, &seen);
  served.Run(kTinyPicture);
  // The same arguments passed before Run; once the filter is in a running graph they are refused.
  EXPECT_EQ(grabber->SetDeliveryBuffer(grabber, {1, 24, 1, 0}, seen.buffer), kInvalidArgument);
  EXPECT_EQ(served.Transform(std::string(24, 'a'))[0], 'b');
  EXPECT_EQ(served.Transform(std::string(24, 'x'), 5 * GST_SECOND)[0], 'y');
  // Times count units of 100 nanoseconds, so five seconds become 50'000'000. The first sample
  // alone is flagged as a change of type.
  EXPECT_THAT(seen.facts, ElementsAre('a', 0, 1, 'x', 50'000'000, 0));
}

TEST_F(FilterServer, TheRendererDrawsIntoAWindowThatTheUserCanClose) {
  TestDisplay display;
  const auto folder = std::filesystem::current_path();
  // The log is expected in this folder at the end. The working folder is switched only while the
  // filter is created, and restored right after.
  std::filesystem::current_path(Path(""));
  {
    Served served(CLSID_VideoRendererFilter);
    std::filesystem::current_path(folder);
    std::atomic<int> event = 0;
    HandleMessages(served.graph.get(), [&](GstMessage* message) {
      int code = 0;
      if (gst_message_has_name(message, "renderer-event")) {
        gst_structure_get_int(gst_message_get_structure(message), "code", &code);
      }
      if (code == 2) event = code;
    });
    auto* own = served.As<MWVideoWindow>(IID_MWVideoWindow);
    served.Run(kTinyPicture);
    served.Push(std::string(12, 0x11) + std::string(12, 0x22));
    served.Push(std::string(12, 0x33) + std::string(12, 0x44), GST_MSECOND);
    // Pixel 3 of row 1 is the last of the lower row, which turns 0x444444 only with the second
    // picture.
    EXPECT_TRUE(display.Eventually([&] { return display.Row(1)[3] == 0x444444; }));
    MWRect rect;
    EXPECT_EQ(own->GetSourceRect(own, &rect), kOk);
    rect = {0, 0, 1, 2};
    EXPECT_EQ(own->SetSourceRect(own, &rect), kOk);
    uint8_t pixels[6];
    int32_t size = 6;
    EXPECT_EQ(own->GetStaticImage(own, &size, pixels), kOk);
    // One pixel by two rows makes 6 bytes, with the lower row first and no padding.
    EXPECT_THAT(pixels, ElementsAre(0x44, 0x44, 0x44, 0x33, 0x33, 0x33));

    XEvent close{};
    close.xclient.type = ClientMessage;
    close.xclient.window = own->GetWindow(own);
    close.xclient.format = 32;
    close.xclient.data.l[0] = XInternAtom(display.x, "WM_DELETE_WINDOW", False);
    XSendEvent(display.x, close.xclient.window, False, 0, &close);
    EXPECT_TRUE(display.Eventually([&] { return display.Row(1)[3] != 0x444444 && event == 2; }));
  }
  // Read only after the inner block, once the filter has been released.
  EXPECT_THAT(ContentsOf(Path("VC_VideoRenderer.log")), HasSubstr("\t0\t1000\tI\t24\n"));
}

}  // namespace
}  // namespace mediaweave
