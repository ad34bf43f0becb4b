// Recording and converting, and the header of the files that they write.
#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "av-library/common/texts.h"
#include "av-library/engine/dv_recorder.h"
#include "av-library/filters/mjpeg_filters.h"
#include "av-library/lookup/catalog.h"

namespace mediaweave {
namespace {

constexpr size_t kMaxCustomHeaderEntries = 10;
constexpr std::chrono::seconds kStepLimit{20};
constexpr std::chrono::seconds kFirstFrameLimit{3};
constexpr std::chrono::seconds kFramesInFlightLimit{1};
constexpr int kStepCompleteEvent = 36;

bool IsWmvName(const std::string& name) {
  return name.find(".wmv") != name.npos || name.find(".WMV") != name.npos;
}

}  // namespace

void DVRecorder::SetCompressor(const std::string& name) {
  if (std::exchange(compressor_name_, name) != name && graph_) CreateCompressor();
}

// Leaves compressor_ null both for an empty name and for one that is not found. CompressorWorks
// lets null pass without a trial.
void DVRecorder::CreateCompressor() {
  compressor_.reset();
  if (compressor_name_.empty()) return;
  compressor_ = FindAndCreateCompressionFilter(compressor_name_);
  if (compressor_) {
    gst_object_set_name(GST_OBJECT(compressor_.get()), "Compressor");
  } else {
    log_.Log("Couldn't find compression Filter : " + compressor_name_);
  }
}

// The name counts from the next StartWriter on. A writer already at work keeps its own, and
// CanContinueRecording compares the two, so Record begins a new file after a change of name.
Result DVRecorder::SetOutputFilename(const std::string& name) {
  if (name.size() >= kAVTextSize) return kInvalidArgument;
  output_ = name;
  return kOk;
}

bool DVRecorder::AddCustomHeaderData(const std::string& name, std::span<const uint8_t> data) {
  if (!IsHeaderEntryName(name)) return false;
  auto entry = std::ranges::find(custom_header_, name, &CustomHeaderEntry::name);
  // A name that is already listed gets its data replaced, even when the list is full. Only an
  // eleventh name is refused.
  if (entry == custom_header_.end()) {
    if (custom_header_.size() == kMaxCustomHeaderEntries) return false;
    // Insertion can move the entries in memory, so the iterator is taken anew before the data goes
    // in.
    entry = custom_header_.insert(entry, {name, {}});
  }
  entry->data.assign(data.begin(), data.end());
  return true;
}

std::optional<std::vector<uint8_t>> DVRecorder::GetCustomHeaderData(const std::string& name) const {
  return open_file_.empty() ? std::nullopt : ReadHeaderEntry(open_file_, name);
}

std::vector<CustomHeaderEntry> DVRecorder::HeaderEntries() const {
  std::vector<CustomHeaderEntry> entries;
  const auto add_text = [&](const std::string& name, std::string_view text) {
    // The caller's own entries win: with a custom INFO/ISFT the default is left out, and the name
    // does not appear twice.
    if (std::ranges::count(custom_header_, name, &CustomHeaderEntry::name) > 0) return;
    entries.push_back({name, {text.begin(), text.end()}});
  };
  add_text("INFO/ISFT", "Halvard");
  if (compressor_name_ == kMJPEGCodecName || compressor_name_ == kH264CodecName) {
    add_text("INFO/ISRC", compressor_name_);
  }
  entries.insert(entries.end(), custom_header_.begin(), custom_header_.end());
  return entries;
}

Result DVRecorder::StartWriter() {
  if (output_.empty() || IsWmvName(output_)) {
    log_.Log("SetRecordOutput warning : no video hookup to restore.");
    return kFail;
  }
  if (!CompressorWorks()) {
    log_.Log("Unable to build output chain.  Error : " + compressor_name_ +
             " can't compress these pictures.");
    return kFail;
  }
  writer_ = AviWriter::Start({.output = output_,
                              .compressor = compressor_.get(),
                              .header = HeaderEntries(),
                              .has_sound = graph_->AudioTee() != nullptr,
                              .sound_format = graph_->SettleSoundFormat(),
                              .is_live = graph_->IsLive(),
                              .on_failure = [this](const std::string& reason) {
                                log_.Log("File recording error.  " + reason);
                                log_.Post({AVMessageId::kGraphEvent, "", ""});
                              }});
  if (writer_) {
    // Forgets the result of an earlier take, so that EndRecording reports on this one.
    interrupted_recording_ = kOk;
    return kOk;
  }
  if (IsFile()) {
    log_.PostFailure("Error: Could not build file writer chain", kFail);
  } else {
    log_.Log("Unable to build output chain.  Error : " + GetErrorText(kFail));
  }
  return kFail;
}

// Tries the compressor for real: one black picture is written to a trial file, which a separate
// graph then has to open and show. Having no compressor, or the MJPEG one, counts as working
// without a trial.
bool DVRecorder::CompressorWorks() {
  if (!compressor_ || compressor_name_ == kMJPEGCodecName) return true;
  auto [rate, scale] = std::pair(timing_.rate, timing_.scale);
  if (!IsFile()) {
    // An index outside the list, also a negative one, which the cast makes huge, falls back to the
    // first format. The list needs at least one entry.
    const CaptureFormat& format =
        formats_[size_t(format_index_) < formats_.size() ? format_index_ : 0];
    std::tie(rate, scale) = std::pair(format.rate, format.scale);
  }
  const Ref<GstCaps> type(gst_caps_from_string(
      Format(
          "video/x-raw, format=BGR, width=%d, height=%d, framerate=%d/%d, pixel-aspect-ratio=1/1",
          source_size_.width, source_size_.height, rate, scale)
          .c_str()));
  const Ref<GstBuffer> black(gst_buffer_new_allocate(nullptr, source_size_.Bytes(), nullptr));
  // Newly allocated buffers hold arbitrary bytes, so the black has to be written.
  gst_buffer_memset(black.get(), 0, 0, source_size_.Bytes());
  const auto trial = AviWriter::Start({.output = StateFile("trial.avi"),
                                       .compressor = compressor_.get(),
                                       .header = {},
                                       .sound_format = {},
                                       .on_failure = [this](const std::string& reason) {
                                         log_.Log("File recording error.  " + reason);
                                       }});
  if (!trial) return false;
  trial->AddPicture(black.get(), type.get(), 0);
  bool works = trial->Finish();
  if (works) {
    // Has neither window nor callback, so that failures of the trial reach neither.
    EngineLog unheard;
    MediaGraph reader(unheard, 0, false);
    works = !Failed(reader.ConnectFile(trial->CaptureFile(), {})) &&
            !Failed(reader.Show(0, GST_CLOCK_TIME_NONE));
  }
  // The trial file goes whether or not the compressor passed. The reader has gone out of scope by
  // now and no longer holds it.
  std::error_code ignored;
  std::filesystem::remove(trial->CaptureFile(), ignored);
  return works;
}

bool DVRecorder::CanContinueRecording() const {
  std::error_code ignored;
  return writer_ && graph_ && graph_->IsLive() && writer_->TakesPictures() &&
         writer_->Output() == std::filesystem::absolute(output_, ignored);
}

// A graph that runs well needs nothing, and one that merely stands is run again. After a failure
// the device's running time starts over, so the origin is reckoned anew to keep the file's time
// line going.
Result DVRecorder::ContinueRecording() {
  if (graph_->IsRunning() && !graph_->HasFailed()) return kOk;
  if (!graph_->HasFailed()) return RunGraph();
  // The file's time has gone on without the device, whose own begins anew.
  const int64_t start = graph_->StartTime() + recording_origin_;
  // Detached during the restart, or pictures with the new running time would be placed by the old
  // origin.
  graph_->Record(nullptr, 0);
  const Result result = RunGraph(false);  // in the middle of a take
  // The origin is the running time at which the file has its zero. Started at 100 s with origin 5
  // s, the file's zero lies at 105 s. After a restart at 130 s the origin becomes -25 s, and a
  // picture at running time 2 s lands at 27 s.
  recording_origin_ = start - graph_->StartTime();
  graph_->Record(writer_, recording_origin_);
  return result;
}

// A file is positioned and gets its writer before the graph runs, so that the recording starts at
// a chosen frame. A device has to run first, since its origin is the running time at that moment.
Result DVRecorder::Record() {
  if (!graph_) return kFail;
  // A new recording would replace the one that has been made so far.
  if (CanContinueRecording()) {
    const Result result = ContinueRecording();
    if (!Failed(result)) play_state_ = PlayState::kRecording;
    return result;
  }
  InterruptRecording();
  if (graph_->HasFailed() && !IsFile()) graph_->Halt();
  if (Failed(StartWriter())) return kFail;

  Result result = kOk;
  if (IsFile()) {
    result = RecordFrom(GetCurrentFrame());
  }
  // A device that runs and is silent would hold up whatever is recorded with it, each time.
  if (!Failed(result)) result = RunGraph(IsFile() || !graph_->IsRunning());
  if (Failed(result)) {
    log_.Log("Record error : Unable to start the graph.\n");
    // A take that never began must not replace a file that is already there.
    FinishRecording(false);
    return result;
  }
  if (!IsFile()) {
    recording_origin_ = graph_->RunningTime();
    graph_->Record(writer_, recording_origin_);
  }
  play_state_ = PlayState::kRecording;
  return kOk;
}

void DVRecorder::SetRecordingTime(double seconds) {
  if (!writer_ || IsFile() || !graph_->IsRunning() || graph_->HasFailed()) return;
  // Moves the origin so that the present moment gets the time `seconds`: at running time 50 s, a
  // value of 20 puts the origin at 30 s.
  recording_origin_ = graph_->RunningTime() - std::llround(seconds * GST_SECOND);
  graph_->Record(writer_, recording_origin_);
}

Result DVRecorder::RecordFrom(long frame) {
  // The callback may draw into a frame, and has to do so when it is recorded.
  const bool was_delivering = deliver_frames_.exchange(false);
  const Result result = ShowFrame(frame);
  deliver_frames_ = was_delivering;
  if (Failed(result)) return result;
  // ShowFrame clamps: frame 500 of a file whose last is 99 shows 99, which is not what was to be
  // recorded.
  if (current_frame_ != frame) return kNotFound;
  graph_->Record(writer_, timing_.StartOf(frame));
  return kOk;
}

// Keeps the result for EndRecording, as the callers that end a recording in passing, such as
// SeekFrame, do not report it. A conversion that is cut short may not replace an existing file.
void DVRecorder::InterruptRecording() {
  if (writer_) interrupted_recording_ = FinishRecording(!is_converting_);
}

// Hands out the kept result once, then resets it, so a second call without a new recording returns
// kOk.
Result DVRecorder::EndRecording() {
  InterruptRecording();
  return std::exchange(interrupted_recording_, kOk);
}

// Order matters: the writer catches up with the device, is detached from the graph, completes its
// capture file, and only then is that file moved to the output name. Without `may_replace`, an
// existing output stays and the capture file is left where it is.
Result DVRecorder::FinishRecording(bool may_replace) {
  if (!writer_) return kOk;
  // Cleared first, so that a nested call finds nothing to finish. The local pointer keeps the
  // writer alive until the end.
  const std::shared_ptr<AviWriter> writer = std::exchange(writer_, nullptr);
  if (play_state_ == PlayState::kRecording) {
    play_state_ = graph_->IsRunning() ? PlayState::kPlaying : PlayState::kPaused;
  }
  if (graph_->IsLive() && graph_->IsRunning()) {
    const int64_t end = graph_->RunningTime() - recording_origin_;
    if (end > 0 && !graph_->HasFailed()) writer->WaitForFrames(1, kFirstFrameLimit);
    // Also what a camera has filmed until it was unplugged. Its file ends there.
    writer->CatchUpWith(end, kFramesInFlightLimit, !graph_->HasFailed());
  }
  // No picture may arrive any more once Finish closes the file.
  graph_->Record(nullptr, 0);

  const char* capture = writer->CaptureFile().c_str();
  const char* output = writer->Output().c_str();
  std::error_code ignored;
  if (!writer->Finish() || (!may_replace && std::filesystem::exists(output, ignored))) {
    if (std::filesystem::exists(capture, ignored)) {
      log_.Log(Format("The unfinished recording is in %s.", capture));
    }
    return kFail;
  }
  if (!writer->MoveToOutput()) {
    log_.Log(Format("Error renaming captured color video file %s to %s.  Employ manual override.",
                    capture, output));
    return kFail;
  }
  if (graph_->IsLive()) {
    // Frames() includes the repeated ones: 300 frames with 12 repeated are reported as 288
    // captured and 12 dropped.
    log_.Log(Format(
        "File written :\r\n\t     %s\r\n\t     Captured Frames : %d\r\n\t     Dropped "
        "Frames : %d\r\n\t",
        output, int(writer->Frames() - writer->RepeatedFrames()), int(writer->RepeatedFrames())));
  } else {
    log_.Log(Format("File written :\r\n\t\t%s", output));
  }
  return kOk;
}

// `last` is exclusive, and 0 means up to the end. With last_frame 249, Convert(100, 0) has end
// 250, count 150 and stop_frame_ 249. Returns the number of frames written, 0 for an empty range
// without touching any file, or -1 on failure.
long DVRecorder::Convert(long first, long last, AVProgressCallback progress, void* user) {
  const long end = last != 0 ? last : timing_.last_frame + 1;
  if (!IsFile() || first < 0 || first > end) return -1;
  if (first == end) return 0;
  if (first > timing_.last_frame || Failed(StartWriter())) return -1;

  const long count = end - first;
  graph_->SetMuted(true);
  // Without a clock the graph need not keep to playing speed. RunGraph would switch the clock back
  // to use_clock_, so Run is called directly below; the next RunGraph restores the setting.
  graph_->UseClock(false);
  writer_->LimitTo(count,
                   timing_.is_counted && !timing_.is_cut_off && end - 1 <= timing_.last_frame);
  stop_frame_ = end - 1;
  // `progress` may call back into the recorder and end or replace the recording. Holding the
  // writer lets the loop notice that by comparison.
  const std::shared_ptr<AviWriter> writer = writer_;
  is_converting_ = true;
  long done = 0;
  if (!Failed(RecordFrom(first)) && !Failed(graph_->Run())) {
    for (; done < count && writer_ == writer && writer->WaitForFrames(done + 1, kStepLimit);
         ++done) {
      log_.PostGraphEvent(kStepCompleteEvent, 0, 0);
      // Reported before `done` is raised, so 150 frames give 0/150 up to 149/150, and never 1.
      if (progress) progress(float(done) / float(count), user);
    }
  }
  is_converting_ = false;
  const bool was_given_up = writer_ != writer;
  // Outside an AVI header the length is only reckoned from the duration.
  const bool reached_end = last == 0 && !timing_.is_counted && done > 0;
  // A count that was only estimated may be too high, so a conversion to the end also passes with
  // fewer frames, provided that there is at least one and the graph has not failed.
  const bool complete = !was_given_up && (done == count || (reached_end && !graph_->HasFailed())) &&
                        writer->WaitForEnd(kStepLimit);
  if (!complete) log_.Log(Format("The conversion ended after %ld of %ld frames.", done, count));
  const Result finished = FinishRecording(complete);
  Stop();
  stop_frame_.reset();
  // Checked again, since `progress` has been running the caller's code in between.
  if (graph_) graph_->SetMuted(false);
  return complete && !Failed(finished) ? done : -1;
}

}  // namespace mediaweave
