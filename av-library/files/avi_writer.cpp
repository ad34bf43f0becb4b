/*
 * Feeds pictures, and sound if there is any, through application sources into a multiplexer and a
 * file sink. AddPicture and AddSound run under one lock and turn uneven time stamps into numbered
 * frames and an unbroken count of samples. MakeRoom bounds the pictures' queue and waits without
 * the lock. Finish ends both streams, waits until the end has passed through the pipeline, stops
 * it and flushes the file; MoveToOutput comes after that.
 */
#include "av-library/files/avi_writer.h"

#include <fcntl.h>
#include <gst/app/gstappsrc.h>
#include <unistd.h>

#include <cmath>
#include <thread>
#include <utility>

#include "av-library/common/graph_helpers.h"
#include "av-library/common/texts.h"

namespace mediaweave {
namespace {

using namespace std::chrono_literals;

// Pictures that may wait for the compressor and the disk: three seconds of 1280 x 720 for a device.
constexpr uint64_t kLiveBacklogBytes = 256 << 20;
// A source that can wait is held back in MakeRoom. At 1280 x 720 and three bytes a pixel a picture
// has 2764800 bytes, so about six fit.
constexpr uint64_t kFileBacklogBytes = 16 << 20;
// More than half a frame, so that a device's jitter doesn't drop and repeat frames by turns.
constexpr double kFrameTolerance = 0.75;
constexpr int64_t kSoundTolerance = 40 * GST_MSECOND;
// Without sound for so long, the microphone is away.
constexpr int64_t kLongestSoundDelay = GST_SECOND;
// A longer gap is a broken time stamp, and filling it would fill the disk.
constexpr int64_t kLongestGap = 3600 * GST_SECOND;
constexpr auto kStuckAfter = 15s;

// Tells for how long a counter has stood still.
class Standstill {
 public:
  explicit Standstill(const std::atomic<int64_t>& counter) : counter_(counter) {}

  // The first call sees a change, as the counters start at 0 and `count_` at -1, so the time runs
  // from that call and not from the construction.
  std::chrono::steady_clock::duration Duration() {
    const auto now = std::chrono::steady_clock::now();
    if (const int64_t count = counter_; std::exchange(count_, count) != count) since_ = now;
    return now - since_;
  }

 private:
  const std::atomic<int64_t>& counter_;
  int64_t count_ = -1;
  std::chrono::steady_clock::time_point since_;
};

Ref<GstElement> MakeInput() {
  Ref<GstElement> input = MakeElement("appsrc");
  if (input) g_object_set(input.get(), "format", GST_FORMAT_TIME, "max-bytes", guint64{0}, nullptr);
  return input;
}

bool FlushToDisk(const std::string& path) {
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) return false;
  const bool flushed = fsync(file) == 0 || errno == EINVAL;
  close(file);
  return flushed;
}

}  // namespace

std::unique_ptr<AviWriter> AviWriter::Start(Settings settings) {
  std::unique_ptr<AviWriter> writer(new AviWriter(std::move(settings)));
  if (!writer->CreateCaptureFile()) return nullptr;
  if (writer->BuildPipeline()) return writer;
  writer->Fail("The compressor and the multiplexer cannot be connected.");
  unlink(writer->capture_file_.c_str());
  return nullptr;
}

AviWriter::~AviWriter() { StopPipeline(); }

// The file lies in the output's folder, so that the later rename stays within one file system.
// O_EXCL makes test and creation one step; a name already taken gives EEXIST, and another is
// tried.
bool AviWriter::CreateCaptureFile() {
  std::error_code ignored;
  // The working directory may change while the recording runs.
  settings_.output = std::filesystem::absolute(settings_.output, ignored);
  const auto folder = std::filesystem::path(settings_.output).parent_path();
  int file;
  do {
    capture_file_ = folder / Format("dv%u.avi", g_random_int());
    file = open(capture_file_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  } while (file < 0 && errno == EEXIST);
  if (file < 0) {
    const char* reason = g_strerror(errno);
    Fail(Format("%s: %s", folder.c_str(), reason));
    return false;
  }
  close(file);
  return true;
}

bool AviWriter::BuildPipeline() {
  pipeline_ = Hold(gst_pipeline_new(nullptr));
  HandleMessages(pipeline_.get(), [this](GstMessage* message) {
    if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_ERROR) Fail(ErrorTextOf(message));
    if (GST_MESSAGE_TYPE(message) == GST_MESSAGE_EOS) complete_ = true;
  });
  picture_input_ = MakeInput();
  const auto converter = MakeElement("videoconvert");
  const auto uncompressed = MakeCapsFilter(kPictureCaps);
  const auto muxer = MakeElement("avimux");
  const auto file = MakeElement("filesink");
  GstElement* compressor = settings_.compressor ? settings_.compressor : uncompressed.get();
  if (Failed(AddChain(pipeline_.get(), {picture_input_.get(), converter.get(), compressor,
                                        muxer.get(), file.get()}))) {
    return false;
  }
  // Without sound the stream counts as ended from the start, so that nothing touches the null
  // `sound_input_` and WaitForEnd waits for the pictures only.
  sound_ended_ = !settings_.has_sound;
  if (settings_.has_sound) {
    sound_input_ = MakeInput();
    gst_bin_add(GST_BIN(pipeline_.get()), sound_input_.get());
    if (!gst_element_link_pads(sound_input_.get(), "src", muxer.get(), "audio_%u")) return false;
    if (settings_.sound_format) SetSoundFormat(*settings_.sound_format);
  }
  g_object_set(file.get(), "location", capture_file_.c_str(), "sync", FALSE, "async", FALSE,
               nullptr);
  // What has been recorded is in the file also when the program dies.
  gst_util_set_object_arg(G_OBJECT(file.get()), "buffer-mode", "unbuffered");
  WriteHeaderThrough(muxer.get());
  return gst_element_set_state(pipeline_.get(), GST_STATE_PLAYING) != GST_STATE_CHANGE_FAILURE;
}

// The multiplexer knows no 'DISP'. A comment reserves the room, and the chunks take its place each
// time that the header is written: at the start and at the end.
void AviWriter::WriteHeaderThrough(GstElement* muxer) {
  std::vector<uint8_t> chunks = MakeHeaderChunks(settings_.header);
  gst_tag_setter_add_tags(GST_TAG_SETTER(muxer), GST_TAG_MERGE_REPLACE, GST_TAG_COMMENT,
                          std::string(chunks.size(), '-').c_str(), nullptr);
  gst_tag_setter_set_tag_merge_mode(GST_TAG_SETTER(muxer), GST_TAG_MERGE_KEEP_ALL);
  AddProbe(muxer, "src", GST_PAD_PROBE_TYPE_BUFFER, [this, chunks](GstPad*, GstPadProbeInfo* info) {
    ++written_buffers_;
    GstBuffer* buffer = gst_pad_probe_info_get_buffer(info);
    // The header begins with "RIFF", a length of four bytes that isn't compared, and "AVI LIST",
    // 16 bytes together. Other buffers go through untouched.
    if (gst_buffer_get_size(buffer) > 16 && gst_buffer_memcmp(buffer, 0, "RIFF", 4) == 0 &&
        gst_buffer_memcmp(buffer, 8, "AVI LIST", 8) == 0) {
      // This may return a copy, and the pipeline goes on with whatever `info->data` holds, so both
      // must be set.
      info->data = buffer = gst_buffer_make_writable(buffer);
      if (!ReplaceInfoList(MappedBuffer(buffer, GST_MAP_READWRITE).Bytes(), chunks)) {
        Fail("Unable to write file header");
      }
    }
    return GST_PAD_PROBE_OK;
  });
}

// The state change comes first: it ends the streaming threads, so that nothing runs in the
// borrowed compressor when it is discarded. The exchange hands it over only once.
void AviWriter::StopPipeline() {
  if (!pipeline_) return;
  gst_element_set_state(pipeline_.get(), GST_STATE_NULL);
  DiscardFilter(std::exchange(settings_.compressor, nullptr));
}

void AviWriter::Fail(const std::string& reason) {
  if (!failed_.exchange(true)) settings_.on_failure(reason);
  changed_.notify_all();
}

bool AviWriter::HasRoom() const {
  return gst_app_src_get_current_level_bytes(GST_APP_SRC(picture_input_.get())) <
         (settings_.is_live ? kLiveBacklogBytes : kFileBacklogBytes);
}

// Sleeps without the lock, so that sound and the pictures' end can still come in. A full queue
// costs a live source this picture, whose place RepeatFrameUntil can fill later; other sources
// wait for room, the end or a failure.
bool AviWriter::MakeRoom() {
  for (Standstill standstill(written_buffers_); !failed_ && !HasRoom();) {
    {
      std::lock_guard lock(mutex_);
      if (pictures_ended_) return false;
      // The multiplexer takes no picture while it waits for sound that has stalled or ended early.
      if (settings_.is_live || standstill.Duration() > 1s) {
        // Where the sound's format is still unknown, the stream is ended for good. Otherwise
        // silence up to the frames already queued lets the multiplexer go on, and later sound can
        // follow.
        if (!sound_format_) CloseSound();
        FillSoundUntil(TimeOfFrame(frames_));
      }
    }
    if (settings_.is_live) return false;
    if (standstill.Duration() > kStuckAfter) Fail("The disk takes no more data.");
    std::this_thread::sleep_for(1ms);
  }
  return !failed_;
}

// Counts from the start instead of adding up durations, so that rounding doesn't accumulate: at 30
// frames a second, frame 1 is at 33333333 ns and frame 3 at exactly 100000000.
int64_t AviWriter::TimeOfFrame(int64_t frame) const {
  return gst_util_uint64_scale(frame, scale_ * GST_SECOND, rate_);
}

void AviWriter::AddPicture(GstBuffer* picture, GstCaps* type, int64_t time) {
  if (!MakeRoom()) return;
  std::lock_guard lock(mutex_);
  if (pictures_ended_ || time > TimeOfFrame(frames_) + kLongestGap) return;
  if (!last_picture_) {
    size_ = SizeOf(type);
    int rate = 0, scale = 1;
    gst_structure_get_fraction(gst_caps_get_structure(type, 0), "framerate", &rate, &scale);
    // The first picture settles size and rate for the whole file. A variable rate, 0/1, leaves the
    // default of 30/1.
    if (rate > 0) rate_ = rate, scale_ = scale;
    const Ref<GstCaps> timed(gst_caps_copy(type));
    gst_caps_set_simple(timed.get(), "framerate", GST_TYPE_FRACTION, rate_, scale_, nullptr);
    gst_app_src_set_caps(GST_APP_SRC(picture_input_.get()), timed.get());
    last_picture_.reset(gst_buffer_ref(picture));
  }
  if (SizeOf(type) != size_) return;
  ++pictures_;
  const double frame = double(time) * rate_ / scale_ / GST_SECOND;
  // Where a device has lost pictures at the file's start, the one before may be much too old.
  const bool is_nearer_to_start = std::abs(time) < std::abs(last_picture_time_);
  // With pictures at -200 and 100 ms, the second is nearer to 0 and also fills frames 0 to 2
  // before its own frame 3. With -30 and 100 ms, the first fills them.
  if (settings_.is_live && frames_ == 0 && is_nearer_to_start) {
    last_picture_.reset(gst_buffer_ref(picture));
  }
  RepeatFrameUntil(frame);
  last_picture_.reset(gst_buffer_ref(picture));
  last_picture_time_ = time;
  // A picture more than 0.75 frames early isn't written but kept to fill a gap. At 30 frames a
  // second, -30 ms is frame -0.9 and waits; -13 ms is -0.39 and becomes frame 0.
  if (frame >= frames_ - kFrameTolerance && frames_ < frame_limit_) WriteFrame();
  // The multiplexer takes no picture without the sound before it.
  if (settings_.is_live) FillSoundUntil(TimeOfFrame(frames_) - kLongestSoundDelay);
  changed_.notify_all();
}

// Leaves the nearest frame to the caller: for 3.0 with none written it adds frames 0, 1 and 2. A
// whole limit is reached exactly: 10 is above 9.75, so the tenth is still written.
void AviWriter::RepeatFrameUntil(double frame) {
  while (frame > frames_ + kFrameTolerance && frames_ < frame_limit_) {
    WriteFrame();
    ++repeated_frames_;
  }
}

void AviWriter::WriteFrame() {
  GstBuffer* frame = gst_buffer_copy(last_picture_.get());  // shares the pixels
  frame->pts = frame->dts = TimeOfFrame(frames_);
  frame->duration = TimeOfFrame(++frames_) - frame->pts;
  gst_app_src_push_buffer(GST_APP_SRC(picture_input_.get()), frame);
}

void AviWriter::AddSound(GstBuffer* sound, GstCaps* type, int64_t time) {
  std::lock_guard lock(mutex_);
  GstAudioInfo format;
  if (failed_ || sound_ended_ || !gst_audio_info_from_caps(&format, type)) return;
  if (!sound_format_) SetSoundFormat(format);
  const int64_t late = time - sound_samples_ * int64_t{GST_SECOND} / sound_format_->rate;
  if (!gst_audio_info_is_equal(&format, &*sound_format_) || late > kLongestGap) return;
  if (last_picture_ && frame_limit_ != INT64_MAX && time >= TimeOfFrame(frame_limit_)) return;
  size_t skipped = 0;
  // The first sound is always put in its place. After that, buffers simply join on to each other
  // unless they are more than 40 ms off.
  if (sound_samples_ == 0 || std::abs(late) > kSoundTolerance) {
    FillSoundUntil(time);
    // At 48000 Hz and 4 bytes a sample, sound that overlaps by 50 ms loses 2400 samples, 9600
    // bytes. Counting whole samples first keeps the channels aligned.
    if (late < 0) skipped = gst_util_uint64_scale(-late, format.rate, GST_SECOND) * format.bpf;
  }
  if (skipped >= gst_buffer_get_size(sound)) return;
  WriteSound(Ref<GstBuffer>(gst_buffer_copy_region(sound, GST_BUFFER_COPY_MEMORY, skipped, -1)));
}

void AviWriter::SetSoundFormat(const GstAudioInfo& format) {
  sound_format_ = format;
  gst_app_src_set_caps(GST_APP_SRC(sound_input_.get()),
                       Ref<GstCaps>(gst_audio_info_to_caps(&format)).get());
}

void AviWriter::WriteSound(Ref<GstBuffer> sound) {
  const auto now = [this] {
    return gst_util_uint64_scale(sound_samples_, GST_SECOND, sound_format_->rate);
  };
  sound->pts = sound->dts = now();
  sound_samples_ += gst_buffer_get_size(sound.get()) / sound_format_->bpf;
  sound->duration = now() - sound->pts;
  gst_app_src_push_buffer(GST_APP_SRC(sound_input_.get()), sound.release());
}

// Does nothing when the sound has already got that far. Silence goes out in pieces of at most a
// second: 2.5 s make three.
void AviWriter::FillSoundUntil(int64_t time) {
  if (!sound_format_ || sound_ended_ || time <= 0) return;
  const int64_t samples = gst_util_uint64_scale(time, sound_format_->rate, GST_SECOND);
  while (sound_samples_ < samples) {
    const size_t size =
        std::min<int64_t>(samples - sound_samples_, sound_format_->rate) * sound_format_->bpf;
    Ref<GstBuffer> silence(gst_buffer_new_allocate(nullptr, size, nullptr));
    gst_buffer_memset(silence.get(), 0, 0, size);
    WriteSound(std::move(silence));
  }
}

void AviWriter::CloseSound() {
  if (sound_ended_) return;
  // The file has its sound stream already, and players refuse the whole of it over an empty one.
  if (!sound_format_) {
    GstAudioInfo any;
    gst_audio_info_set_format(&any, GST_AUDIO_FORMAT_S16LE, 44100, 1, nullptr);
    SetSoundFormat(any);
  }
  if (sound_samples_ == 0) FillSoundUntil(TimeOfFrame(std::max<int64_t>(frames_, 1)));
  sound_ended_ = true;
  gst_app_src_end_of_stream(GST_APP_SRC(sound_input_.get()));
  changed_.notify_all();
}

void AviWriter::EndSound() {
  std::lock_guard lock(mutex_);
  CloseSound();
}

// The first call decides, and the one from Finish may find nothing left to do. Repeats must
// precede the end of stream, after which the input takes no buffers. A live source's sound ends
// here too; other sound goes on until EndSound.
void AviWriter::EndPictures(bool source_has_ended) {
  std::lock_guard lock(mutex_);
  if (std::exchange(pictures_ended_, true)) return;
  if (source_has_ended && fills_up_ && last_picture_) RepeatFrameUntil(double(frame_limit_));
  gst_app_src_end_of_stream(GST_APP_SRC(picture_input_.get()));
  changed_.notify_all();
  if (!settings_.is_live) return;
  FillSoundUntil(TimeOfFrame(frames_));
  CloseSound();
}

bool AviWriter::TakesPictures() {
  std::lock_guard lock(mutex_);
  return !failed_ && !pictures_ended_;
}

void AviWriter::LimitTo(int64_t frames, bool fills_up) {
  std::lock_guard lock(mutex_);
  frame_limit_ = frames;
  fills_up_ = fills_up;
}

// The limit is rounded to the nearest frame: 333333333 ns at 30 frames a second give 10. Each
// picture counted in `pictures_` starts the wait anew, even if it adds no frame. Only a wait that
// ran out leads to repeats; after the end or a failure `come` stays true.
void AviWriter::CatchUpWith(int64_t time, std::chrono::seconds limit, bool fills_up) {
  std::unique_lock lock(mutex_);
  if (!last_picture_) return;
  frame_limit_ = std::llround(double(time) * rate_ / scale_ / GST_SECOND);
  bool come = true;
  while (come && frames_ < frame_limit_ && !pictures_ended_ && !failed_) {
    // On a slow machine the first to come may be older than the file.
    const int64_t before = pictures_;
    come = changed_.wait_for(lock, limit,
                             [&] { return pictures_ > before || pictures_ended_ || failed_; });
  }
  if (!come && fills_up) RepeatFrameUntil(double(frame_limit_));
}

bool AviWriter::WaitForFrames(int64_t count, std::chrono::seconds limit) {
  std::unique_lock lock(mutex_);
  changed_.wait_for(lock, limit, [&] { return frames_ >= count || pictures_ended_ || failed_; });
  return frames_ >= count && !failed_;
}

bool AviWriter::WaitForEnd(std::chrono::seconds limit) {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, limit,
                           [&] { return (pictures_ended_ && sound_ended_) || failed_; });
}

bool AviWriter::Finish() {
  EndPictures();
  EndSound();
  if (frames_ == 0) Fail("No picture has arrived.");

  // The end-of-stream message sets `complete_` once the sink has everything. Time counts from the
  // last written buffer, so a slow disk may take longer in all.
  for (Standstill standstill(written_buffers_); !complete_ && !failed_;) {
    std::this_thread::sleep_for(2ms);
    if (standstill.Duration() > kStuckAfter) Fail("The file was not finished in time.");
  }
  StopPipeline();
  std::error_code ignored;
  if (frames_ == 0 || std::filesystem::file_size(capture_file_, ignored) == 0) {
    unlink(capture_file_.c_str());
  }
  // The data must be on the disk before MoveToOutput replaces an older output, or a power failure
  // could leave neither of them whole.
  if (!failed_ && !FlushToDisk(capture_file_)) Fail(g_strerror(errno));
  return !failed_;
}

bool AviWriter::MoveToOutput() {
  return rename(capture_file_.c_str(), settings_.output.c_str()) == 0;
}

}  // namespace mediaweave
