// The grabbers and their callbacks, user filters, and filters' properties.
#include <algorithm>

#include "av-library/common/texts.h"
#include "av-library/engine/dv_recorder.h"
#include "av-library/filters/mjpeg_filters.h"
#include "av-library/lookup/catalog.h"
#include "av-library/lookup/property_pages.h"

namespace mediaweave {
namespace {

constexpr char kGrabberName[] = "SampleGrabber";
constexpr char kAudioGrabberName[] = "Audio Grabber";

}  // namespace

// The compressor is kept apart in compressor_, so its fixed name is answered from there. Without
// one, the name is looked up in the graph like any other.
Ref<GstElement> DVRecorder::FindFilter(const std::string& name) const {
  if (name == "Compressor" && compressor_) return Hold(compressor_.get());
  return graph_ ? graph_->FindFilter(name) : nullptr;
}

void DVRecorder::SetFrameCallback(AVFrameCallback callback, void* user) {
  // OnVideoSample holds this lock during the callback. Once this returns, the old callback is no
  // longer running and won't be called again; calling this from inside the callback would
  // deadlock.
  std::lock_guard lock(frame_callback_mutex_);
  frame_callback_ = callback;
  frame_user_ = user;
}

// Turns the picture upside down into a packed copy, lets the callback read or change that, and
// copies it back, so that changes travel on down the graph. Without a callback or its user pointer
// the picture passes untouched.
void DVRecorder::OnVideoSample(const DSVideoSampleGrabber::Sample& sample) {
  std::lock_guard lock(frame_callback_mutex_);
  if (!frame_callback_ || !frame_user_ || !deliver_frames_) return;
  const PictureSize size = SizeOf(sample.type);
  const MappedBuffer picture(sample.buffer, GST_MAP_READWRITE);
  // Too short for the size in its caps; the copies below would run past the end.
  if (picture.Bytes().size() < size.Bytes()) return;

  const size_t row_bytes = size_t(size.width) * 3;
  bottom_up_frame_.resize(row_bytes * size.height);
  const auto row = [&](int y) { return &picture.Bytes()[size_t(y) * PictureStride(size.width)]; };
  const auto callers_row = [&](int y) {
    // In a picture 5 wide and 4 high a row has 15 bytes, and row 0 goes to (4 - 1 - 0) * 15 = 45,
    // the last place.
    return &bottom_up_frame_[(size.height - 1 - y) * row_bytes];
  };
  for (int y = 0; y < size.height; ++y) std::copy_n(row(y), row_bytes, callers_row(y));
  frame_callback_(double(sample.start), bottom_up_frame_.data(), long(bottom_up_frame_.size()),
                  size.width, size.height, frame_user_);
  for (int y = 0; y < size.height; ++y) std::copy_n(callers_row(y), row_bytes, row(y));
}

Result DVRecorder::InsertGrabber() {
  if (FindFilter(kGrabberName)) return kOk;
  const Ref<GstElement> filter = Element<DSVideoSampleGrabber>::Create(kGrabberName);
  DSVideoSampleGrabber& grabber = Element<DSVideoSampleGrabber>::Of(filter.get());
  grabber.SetAcceptedMediaType(Ref<GstCaps>(gst_caps_from_string(kPictureCaps)).get());
  // Captures the graph itself, because graph_ is already null while reset() destroys the graph,
  // and a sample may still arrive then. Frames that the graph repeats are kept from the callback.
  grabber.SetCallback([this, graph = graph_.get()](const DSVideoSampleGrabber::Sample& sample) {
    if (!graph->IsRepeating()) OnVideoSample(sample);
  });
  // GStreamer links elements only within a common parent, so adding comes before inserting.
  gst_bin_add(GST_BIN(graph_->Pipeline()), filter.get());
  const Result result = InsertFilterBefore(graph_->VideoTee(), filter.get());
  if (Failed(result)) {
    log_.PostLogText("[DVHELPER] " + GetGraphErrorText(result));
    log_.Log("Could not insert Sample Grabber into the filter graph");
    DiscardFilter(filter.get());
  }
  return result;
}

Result DVRecorder::AddSampleGrabber() {
  // Noted even without a graph: the next device graph then gets its grabber while it is built.
  video_grabber_wanted_ = true;
  if (!graph_ || FindFilter(kGrabberName)) return kOk;
  return WhileHalted([this] { return InsertGrabber(); });
}

Result DVRecorder::RemoveSampleGrabber() {
  video_grabber_wanted_ = false;
  const Ref<GstElement> grabber = FindFilter(kGrabberName);
  if (!grabber) return kFail;
  return WhileHalted([&] {
    const Result result = RemoveFilterAndReconnect(grabber.get());
    if (Failed(result)) log_.PostLogText("[DVHELPER] " + GetGraphErrorText(result));
    // Discarded even if reconnecting failed, since the caller no longer wants it.
    DiscardFilter(grabber.get());
    return result;
  });
}

// Keeps the callback in members as well, so that a grabber made later can be given it.
void DVRecorder::SetAudioFrameCallback(AVAudioFrameCallback callback, void* user) {
  audio_callback_ = callback;
  audio_user_ = user;
  if (audio_grabber_) {
    Element<DSAudioSampleGrabberFilter>::Of(audio_grabber_.get()).SetCallback(callback, user);
  }
}

Result DVRecorder::InsertAudioGrabber() {
  audio_grabber_ = Element<DSAudioSampleGrabberFilter>::Create(kAudioGrabberName);
  SetAudioFrameCallback(audio_callback_, audio_user_);
  const Result result = graph_->AddSoundSink(audio_grabber_.get());
  if (Failed(result)) {
    log_.Log("Unable to connect audio tee to audio grabber.  Error : " + GetErrorText(result));
    // A grabber that isn't connected must not stay here: AddAudioSampleGrabber takes any grabber
    // as proof that the work is done.
    audio_grabber_.reset();
  }
  return result;
}

Result DVRecorder::AddAudioSampleGrabber() {
  audio_grabber_wanted_ = true;
  if (audio_grabber_) return kOk;
  // The wish stays noted despite the failure, and is met when sound is added later.
  if (!graph_ || !graph_->AudioTee()) return kFail;
  return WhileHalted([this] { return InsertAudioGrabber(); });
}

// Returns the filter's index in the list, 0 for the first, or -1. Mode 0 goes into the current
// graph at once; other modes are noted unchecked and take effect when the next file is opened.
int DVRecorder::AddFilter(const std::string& filter_name, const std::string& display_name,
                          int mode) {
  const UserFilterRecord record{display_name, filter_name, mode};
  if (mode == 0) {
    // A name that is wrong must not end a recording, nor wait for the next source to fail.
    if (!FindFilterByFriendlyName(filter_name)) {
      log_.PostLogText("[DVRecorder] InsertFilter failed to create filter " + filter_name);
      return -1;
    }
    video_grabber_wanted_ = true;
    if (!graph_) log_.PostLogText("[DVRecorder] InsertFilter failed to find insertion point.");
    if (graph_ && Failed(WhileHalted([&] { return InsertFilter(record); }))) return -1;
    if (graph_) FitVideoWindow();
  }
  // Reached only if the insertion succeeded or wasn't due, so a filter that failed isn't tried
  // again with every new graph.
  user_filters_.push_back(record);
  return int(user_filters_.size()) - 1;
}

// Puts the filter directly in front of the grabber, which it inserts first if need be. Filters A
// and B, added in that order, therefore run as A, B, grabber, and the callback sees the work of
// both.
Result DVRecorder::InsertFilter(const UserFilterRecord& record) {
  if (const Result result = InsertGrabber(); Failed(result)) return result;
  const auto fail = [&](const char* step, Result result) {
    log_.PostLogText(Format("[DVRecorder] InsertFilter failed to %s filter %s", step,
                            record.filter_name.c_str()));
    return result;
  };
  const Ref<GstElement> filter = FindFilterByFriendlyName(record.filter_name);
  if (!filter) return fail("create", kFail);
  // Filters are looked up by display name, so a second one of the same name is refused.
  if (FindFilter(record.display_name)) return fail("add", kInvalidArgument);
  gst_object_set_name(GST_OBJECT(filter.get()), record.display_name.c_str());

  // The filter needn't work in our pixel format.
  const auto before = MakeElement("videoconvert");
  const auto after = MakeElement("videoconvert");
  const auto format = MakeCapsFilter(kPictureCaps);
  // The second converter and the caps filter bring the picture back to the format that the grabber
  // accepts.
  const Ref<GstElement> chain = MakeChain({before.get(), filter.get(), after.get(), format.get()});
  Result result = chain ? AddChain(graph_->Pipeline(), {chain.get()}) : kCannotConnect;
  if (!Failed(result)) result = InsertFilterBefore(FindFilter(kGrabberName).get(), chain.get());
  if (!Failed(result)) return kOk;
  DiscardFilter(chain.get());
  log_.PostLogText("[DVHELPER] " + GetGraphErrorText(result));
  return fail("insert", result);
}

// Follows the order in which the filters were added. One that fails logs its reason and doesn't
// keep the others out.
void DVRecorder::InsertUserFilters() {
  for (const UserFilterRecord& record : user_filters_) {
    if (record.mode == 0) InsertFilter(record);
  }
}

// Gathers the decoders to offer when a file is opened, in the order they were added. A name that
// isn't found is logged and left out, so the file can still open without it.
std::vector<Ref<GstElement>> DVRecorder::CreateDecoders() {
  std::vector<Ref<GstElement>> decoders;
  bool has_own = false;
  for (const UserFilterRecord& record : user_filters_) {
    if (record.mode == 0) continue;
    if (record.filter_name == kMJPEGDecoderName) {
      // A caller may name it anew before every file.
      if (!has_own) decoders.push_back(Element<DSMJPEGDecoderFilter>::Create("Decoder"));
      has_own = true;
    } else if (Ref<GstElement> decoder = FindFilterByFriendlyName(record.filter_name)) {
      gst_object_set_name(GST_OBJECT(decoder.get()), record.display_name.c_str());
      decoders.push_back(std::move(decoder));
    } else {
      log_.Log("Couldn't find Filter : " + record.filter_name);
    }
  }
  return decoders;
}

Result DVRecorder::ShowFilterProperties(const std::string& name) {
  if (name.empty()) return kFail;
  // By its own name too, the compressor in use is the one whose settings are meant.
  Ref<GstElement> filter = FindFilter(name == compressor_name_ ? "Compressor" : name);
  // A compressor that isn't in use is created just to list its properties.
  if (!filter) filter = FindAndCreateCompressionFilter(name);
  if (!filter) {
    log_.Log("Show Filter Properties couldn't find filter : " + name);
    return kFail;
  }
  std::vector<AVProperty> properties = ListFilterProperties(filter.get());
  if (properties.empty() || !window_) {
    log_.Log("Unable to locate property pages for  " + name);
    return kFail;
  }
  window_->ShowPropertyPages(name, std::move(properties));
  return kOk;
}

}  // namespace mediaweave
