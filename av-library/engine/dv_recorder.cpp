/*
 * Decides what a source text means, builds the matching graph and keeps it in step with the
 * caller's wishes. SetSource leads to BuildGraph, which drops the old graph and fills a new one by
 * way of the device or the file builder. Later changes either go through WhileHalted, which alters
 * the graph in place, or through Rebuild, which sets the same source again. The wishes, such as
 * the format index and the user filters, outlive a graph; graph_ is null while there is none.
 * Initialize has to succeed first, since building needs the window.
 */
#include "av-library/engine/dv_recorder.h"

#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <utility>

#include "av-library/api/ks_property_set.h"
#include "av-library/common/texts.h"
#include "av-library/lookup/catalog.h"

namespace mediaweave {
namespace {

// One device name stands for all cameras of ours; a property chooses among them.
constexpr std::string_view kOwnCameraName = "Lumora Camera";
constexpr int kCameraNumberProperty = 32;
constexpr char kIndexNotSupported[] = "[DVRecorder] Index not supported by device.";

}  // namespace

DVRecorder::~DVRecorder() { DropGraph(); }

Result DVRecorder::Initialize(AVWindow* window) {
  DropGraph();
  log_.SetWindow(window);
  // Stays null if GStreamer doesn't start, and BuildGraph then refuses to work.
  window_ = nullptr;
  if (!StartGStreamer()) {
    log_.Log(
        Format("Unable to create Could not create DirectShow Graph Builder object [hr=0x%x].  "
               "Skpping Creation.",
               unsigned(kFail)));
    return kFail;
  }
  window_ = window;
  return kOk;
}

Result DVRecorder::Teardown() {
  DropGraph();
  window_ = nullptr;
  // Comes after DropGraph, so that messages about an interrupted recording still have their
  // window.
  log_.SetWindow(nullptr);
  // Hands over a failure kept from an interrupted recording, once, and clears it.
  return std::exchange(interrupted_recording_, kOk);
}

// Forgets what belongs to the current graph but keeps the caller's wishes, so that Rebuild can
// apply them again. The recording ends first, while the graph it draws from still exists.
void DVRecorder::DropGraph() {
  InterruptRecording();
  graph_.reset();
  DiscardFilter(device_.get());
  device_.reset();
  compressor_.reset();
  audio_grabber_.reset();
  formats_.clear();
  open_file_.clear();
  display_rect_ = {};
  play_state_ = PlayState::kStopped;
  current_frame_ = 0;
  stop_frame_.reset();
  can_resume_ = false;
}

// The order of the tests matters: a device name may contain a dot, and so may a URL, while a dot
// is all that marks a file. An empty text changes nothing and succeeds.
Result DVRecorder::SetSource(const std::string& text) {
  if (text.empty()) return kOk;
  // The camera's name followed by "3" is split into the bare name, which finds the device, and the
  // parameter "3". With ".avi" in it, the text is taken for a file.
  const bool is_own_camera = text.starts_with(kOwnCameraName) && text.find(".avi") == text.npos;
  source_parameter_ = is_own_camera ? text.substr(kOwnCameraName.size()) : "";
  source_ = is_own_camera ? std::string(kOwnCameraName) : text;

  // Looking for devices takes its time, and the path of a file that is there names none.
  std::error_code ignored;
  const bool is_path =
      source_.starts_with('/') && std::filesystem::is_regular_file(source_, ignored);
  if (!is_path && IsDeviceName(source_)) {
    log_.Log("Adding Camera : " + source_);
    if (output_.empty()) output_ = StateFile("videovelk.avi");
    return BuildGraph(source_, true);
  }
  if (IsUrlSource(source_)) {
    log_.Log("Adding URL : " + source_);
    DropGraph();
    log_.Log(Format("Build from URL %s failed.", source_.c_str()));
    return kFail;
  }
  if (IsFileSource(source_)) {
    log_.Log("Adding File : " + source_);
    if (output_.empty()) output_ = StateFile("VideoVelk.tmp");
    return BuildGraph(source_, false);
  }
  log_.Log("Unable to detect source type from source string : " + source_);
  return kFail;
}

// Leaves either a complete graph or none: a builder's failure drops what was made so far. The old
// graph goes before the new one is made, so a failure doesn't bring it back.
Result DVRecorder::BuildGraph(const std::string& name, bool is_device) {
  if (!window_) {
    log_.Log("Warning : Attepting to build graph without a valid window.  skipping.");
    return kFail;
  }
  DropGraph();
  source_size_ = {};
  graph_ = std::make_unique<MediaGraph>(log_, window_->GetNativeHandle(), is_device);
  if (Failed(is_device ? BuildPreviewWriter(name) : BuildFilePreviewWriter(name))) {
    if (!is_device) log_.Log(Format("Build from file %s failed.", name.c_str()));
    DropGraph();
    return kFail;
  }
  CreateCompressor();
  FitVideoWindow();
  return kOk;
}

Result DVRecorder::BuildPreviewWriter(const std::string& device_name) {
  CaptureDevice device = FindCaptureDevice(device_name);
  if (!device.filter) {
    log_.Log("Failed to create capture device");
    return kFail;
  }
  device_ = std::move(device.filter);
  gst_object_set_name(GST_OBJECT(device_.get()), "VideoVelk Video Capture");
  if (!source_parameter_.empty()) {
    const int32_t camera = int32_t(std::strtol(source_parameter_.c_str(), nullptr, 10));
    SetKsProperty(device_.get(), kCameraNumberProperty, &camera, sizeof camera);
  }

  formats_ = ListCaptureFormats(device.capabilities.get());
  // Callers of a device with numbered properties know its formats by their numbers too.
  if (!HasKsPropertySet(device_.get())) PutBestFormatFirst(formats_);
  if (formats_.empty()) {
    log_.PostLogText("[DVRecorder] Unable to get device format descriptor.");
    return kFail;
  }
  // A negative index becomes a huge size_t, so one comparison covers both ends. With 5 formats,
  // index 7 is reported and format 0 used. The check for an empty list above makes that fallback
  // possible.
  const bool supported = size_t(format_index_) < formats_.size();
  if (!supported) log_.PostLogText(kIndexNotSupported);
  const CaptureFormat& format = formats_[supported ? format_index_ : 0];
  if (const Result result = graph_->ConnectDevice(device_.get(), format); Failed(result)) {
    log_.Log("Couldn't add camera to filter graph");
    return result;
  }
  source_size_ = format.size;
  if (video_grabber_wanted_) InsertGrabber();
  // The result isn't asked for: a camera without one of its user filters is still of use.
  InsertUserFilters();
  return kOk;
}

// Opens the file up to twice, first for the picture and then, if it has sound, with the sound
// branch added. The grabber goes in even when the caller hasn't asked for one.
Result DVRecorder::BuildFilePreviewWriter(const std::string& path) {
  std::ofstream build_log(StateFile("graphbuilder.log"));
  build_log << "Source Filter: " << path << '\n';
  std::error_code ignored;
  // Opening a pipe or a terminal could wait for ever.
  if (!std::filesystem::is_regular_file(path, ignored) || access(path.c_str(), R_OK) != 0) {
    // Tells a path that names nothing from one that is there but is no readable regular file, such
    // as a folder.
    const bool exists = std::filesystem::exists(path, ignored);
    log_.PostLogText("[DVRecorder] Error!  Unable to add source filter.  " +
                     GetAddSourceErrorText(exists ? kCannotLoadSource : kNotFound));
    return kFail;
  }
  Result result = graph_->ConnectFile(path, CreateDecoders());
  if (!Failed(result)) result = InsertGrabber();
  if (!Failed(result)) {
    InsertUserFilters();
    result = OpenQuietly();
  }
  // Only the opened file tells whether it has sound, and only a halted graph can take a branch.
  if (!Failed(result) && graph_->FileHasSound()) {
    graph_->Halt();
    if (!Failed(graph_->AddSound(nullptr)) && audio_grabber_wanted_) {
      if (const Result added = InsertAudioGrabber(); Failed(added)) {
        log_.Log(" Add audio sample grabber failed in BuildPreviewWriter: " + GetErrorText(added));
      }
    }
    // Needed even if the sound could not be added, because the graph was halted for the attempt.
    result = OpenQuietly();
  }
  const bool has_picture = !Failed(result) && graph_->HasPicture();
  // The tee's caps are known once a picture has arrived, so null here stands for every way of
  // getting none.
  const Ref<GstCaps> type(
      has_picture ? gst_pad_get_current_caps(PadOf(graph_->VideoTee(), "sink").get()) : nullptr);
  if (!type) {
    // A timeout is reported as such; other causes are described as an unknown file type. The
    // caller gets kFail either way.
    log_.PostFailure("Error: Could not connect file source to grabber.",
                     result == kTimeout ? result : kUnknownFileType);
    return kFail;
  }
  build_log << "Video Tee: " << TakeText(gst_caps_to_string(type.get())) << '\n'
            << "Audio Tee: " << (graph_->AudioTee() ? "connected" : "no sound") << '\n';
  open_file_ = std::filesystem::absolute(path, ignored);
  format_names_ = GetMediaTypeNames(gst_caps_get_structure(type.get(), 0));
  source_size_ = SizeOf(type.get());
  timing_ = FileTiming::Read(path, graph_->VideoTee());
  graph_->SetCutOff(timing_.is_cut_off);
  LogSeekingSupport();
  return kOk;
}

void DVRecorder::LogSeekingSupport() {
  const Ref<GstQuery> query(gst_query_new_seeking(GST_FORMAT_TIME));
  // Stays FALSE if nobody answers the query, which is then logged as a stream that cannot seek.
  gboolean seekable = FALSE;
  if (gst_element_query(graph_->Renderer().Sink(), query.get())) {
    gst_query_parse_seeking(query.get(), nullptr, &seekable, nullptr, nullptr);
  }
  log_.Log(seekable ? "Seeking support : forward, backward, absolute."
                    : "Seeking support : The stream cannot seek.");
}

// Needs a graph. Position and state are noted before the halt, because they are restored from
// these copies. The result is that of the change; trouble in resuming isn't reported here.
Result DVRecorder::WhileHalted(const std::function<Result()>& change) {
  InterruptRecording();
  const bool was_running = graph_->IsRunning();
  const bool was_shown = can_resume_;
  const long frame = GetCurrentFrame();
  graph_->Halt();
  can_resume_ = false;
  const Result result = change();
  // A file that stood at a frame returns to it; one that had merely been opened is opened again,
  // without the callback seeing a frame.
  if (IsFile() && was_shown) {
    ShowFrame(frame);
  } else if (IsFile()) {
    OpenQuietly();
  }
  if (was_running) RunGraph();
  return result;
}

// Joins the name and the parameter that SetSource had split, so that it splits them again. The
// compressor is taken out first because DropGraph would release it, and then replaces the one
// BuildGraph made.
Result DVRecorder::Rebuild() {
  const bool was_running = graph_ && graph_->IsRunning();
  Ref<GstElement> compressor = std::move(compressor_);  // with what the caller has set in it
  const Result result = SetSource(source_ + source_parameter_);
  if (graph_) compressor_ = std::move(compressor);
  return was_running && !Failed(result) ? VideoPlay(0, 0, 0) : result;
}

// An empty name removes the sound by rebuilding the graph without it. Sound can be added to a
// device only, and not while the graph already has some.
Result DVRecorder::SetAudioSource(const std::string& name, bool may_be_away) {
  constexpr std::chrono::seconds kFirstSampleLimit{3};
  if (name.empty()) return Rebuild();
  if (!device_) {
    log_.Log("Unable to add audio source.  Error : " + GetErrorText(kNotConnected));
    return kNotConnected;
  }
  if (graph_->AudioTee()) return kFail;
  // One that may be away opens on a thread of its own, which may wait for the sound server.
  Ref<GstElement> opened = may_be_away ? nullptr : FindAudioCaptureDevice(name).filter;
  if (!opened && !may_be_away) {
    log_.Log("Failed to create capture device");
    return kFail;
  }
  auto microphone = std::make_unique<Microphone>(name, std::move(opened), log_);
  if (!may_be_away) {
    // One that opens may still fail to deliver.
    microphone->Device().Run(true);
    // Tried out before WhileHalted, so a microphone that stays silent for 3 seconds fails the call
    // without interrupting a recording.
    if (!microphone->Device().WaitForStart(kFirstSampleLimit)) {
      log_.Log("Unable to connect audio source.  Error : " + GetErrorText(kFail));
      return kFail;
    }
    microphone->Device().Run(false);  // until the camera does
  }
  return WhileHalted([&] {
    const Result result = graph_->AddSound(std::move(microphone));
    if (Failed(result)) {
      log_.Log("Unable to connect audio source.  Error : " + GetErrorText(result));
    } else if (audio_grabber_wanted_) {
      // A failure here is logged but doesn't undo the sound itself.
      InsertAudioGrabber();
    }
    return result;
  });
}

Result DVRecorder::SetFormat(int index) {
  if (!device_) return kFail;
  if (size_t(index) >= formats_.size()) {
    log_.PostLogText(kIndexNotSupported);
    return kFail;
  }
  // Rebuild reads the index, so it has to be set beforehand. On failure the old index returns,
  // ready for the next build.
  const int before = std::exchange(format_index_, index);
  const Result result = Rebuild();
  if (Failed(result)) format_index_ = before;
  return result;
}

// The reference is to a member that the next call overwrites; copy the text to keep it.
const std::string& DVRecorder::GetFormat() {
  format_text_.clear();
  if (size_t(format_index_) < formats_.size()) {
    format_text_ = formats_[format_index_].Description();
  } else if (device_) {
    log_.PostLogText(kIndexNotSupported);
  }
  return format_text_;
}

// A position in this list is the index that SetFormat takes. A file gives an empty list.
std::vector<std::string> DVRecorder::EnumerateSourceFormats() const {
  std::vector<std::string> descriptions;
  for (const CaptureFormat& format : formats_) descriptions.push_back(format.Description());
  return descriptions;
}

void DVRecorder::SetScaleRect(const AVRect& rect) {
  scale_rect_ = rect;
  FitVideoWindow();
}

// Works out where the picture goes in the window and how large it is drawn, then has a still
// picture drawn again. The size that arrives at the tee wins over the one noted when building.
void DVRecorder::FitVideoWindow() {
  if (!window_) return;
  // A user filter may have changed the size.
  const PictureSize arriving = graph_ ? GetVideoSize(graph_->VideoTee()) : PictureSize{};
  if (arriving.height > 0) source_size_ = arriving;
  const PictureSize source = graph_ ? source_size_ : PictureSize{};
  log_.Log(Format("Video Width %d  Video Height %d", source.width, source.height));
  display_rect_ = FitPicture(source, window_->GetClientRect());
  // The size is empty without a graph, so this also protects the uses of graph_ below, and the
  // division by the height.
  if (source.height <= 0) return;

  PictureSize size{display_rect_.Width(), display_rect_.Height()};
  if (scale_rect_.Width() > 0 && scale_rect_.Height() > 0) {
    // The scale rectangle is in source pixels. For a 640x480 source displayed at 320x240, a
    // rectangle of 1280x960 gives 1280 * 320 / 640 = 640 by 960 * 240 / 480 = 480.
    size = {int(double(scale_rect_.Width()) * size.width / source.width),
            int(double(scale_rect_.Height()) * size.height / source.height)};
  }
  if (!graph_->Renderer().Place(display_rect_, size)) return;
  if (graph_->IsLive() && graph_->IsHalted()) graph_->Renderer().DrawAgain();
  if (!IsFile() || graph_->IsRunning() || writer_) return;
  // A file that stands still has to deliver its frame again for the new size.
  const bool was_shown = can_resume_;
  // The callback gets the repeated frame only if the file already stood at a shown one; otherwise
  // the first frame after opening would slip through.
  deliver_frames_ = was_shown;
  ShowFrame(GetCurrentFrame());
  deliver_frames_ = true;
  // Drawing anew for a size must not make a file that was merely opened look like one to resume.
  can_resume_ &= was_shown;
}

}  // namespace mediaweave
