// Playing, pausing and seeking.
#include <algorithm>
#include <utility>

#include "av-library/common/texts.h"
#include "av-library/engine/dv_recorder.h"

namespace mediaweave {

Result DVRecorder::OpenQuietly() {
  deliver_frames_ = false;
  const Result result = graph_->Preroll();
  deliver_frames_ = true;
  return result;
}

// The end lies in the middle of the last wanted frame, which is thus included while the next is
// not. At 25 frames a second, frame 249 lasts from 9.96 s to 10 s and the stop is 9.98 s. There is
// no stop if stop_frame_ is unset, before the current frame or past the last.
GstClockTime DVRecorder::StopTime() const {
  const long last = stop_frame_.value_or(-1);
  const bool has_end = last >= current_frame_ && last <= timing_.last_frame;
  return has_end ? timing_.MiddleOf(last) : GST_CLOCK_TIME_NONE;
}

Result DVRecorder::ShowFrame(long frame) {
  if (graph_->HasFailed()) {
    graph_->Halt();
    OpenQuietly();
  }
  // Set before StopTime is called, which compares the stop frame with it.
  current_frame_ = std::clamp<long>(frame, 0, timing_.last_frame);
  const Result result = graph_->Show(timing_.StartOf(current_frame_), StopTime());
  // Lets VideoPlay go on from here without another seek.
  can_resume_ = !Failed(result);
  if (Failed(result)) {
    log_.Log(Format("Unable to seek to frame %ld.  Error : %s", current_frame_,
                    GetErrorText(result).c_str()));
  }
  return result;
}

Result DVRecorder::RunGraph(bool waits) {
  if (graph_->HasFailed()) graph_->Halt();
  // Set on each run, because Convert switches the clock off.
  graph_->UseClock(use_clock_);
  const Result result = graph_->Run(waits);
  if (Failed(result) && device_) {
    log_.Log(
        "Could not enable capture device.  Please confirm the capture device is not in use by "
        "another application and retry.");
  }
  return result;
}

// For a file, `start` and `stop` both 0 mean no range, and frame -1 means the present place.
// VideoPlay(-1, 0, 100) plays from 0 to 100, and a range with stop 0 has no end. A device ignores
// all three.
Result DVRecorder::VideoPlay(long frame, long start, long stop) {
  if (!graph_) return kFail;
  Result result = kOk;
  const bool has_range = start != 0 || stop != 0;
  // A plain resume skips this block and so leaves a recording going. Anything that needs a seek
  // ends it first.
  if (IsFile() && (has_range || frame != -1 || !can_resume_ || graph_->HasFailed())) {
    InterruptRecording();
    if (has_range) stop_frame_ = stop != 0 ? std::optional(stop) : std::nullopt;
    result = ShowFrame(has_range ? start : frame == -1 ? GetCurrentFrame() : frame);
  }
  if (!Failed(result)) result = RunGraph();
  if (Failed(result)) {
    log_.Log("Streaming video playback failed in VideoPlay. " + GetErrorText(result));
    return result;
  }
  play_state_ = PlayState::kPlaying;
  return kOk;
}

Result DVRecorder::Pause() {
  if (!graph_) return kOk;
  const Result result = IsFile() ? graph_->Preroll() : graph_->Pause();
  if (Failed(result)) {
    log_.Log(Format("\r\n*** Failed(%08x) in Stop()!\r\n", unsigned(result)));
    return result;
  }
  play_state_ = PlayState::kPaused;
  return kOk;
}

Result DVRecorder::Stop() {
  if (!window_) return kFail;
  // Comes before the graph is halted, as FinishRecording still needs its running time and its last
  // pictures.
  const Result finished = EndRecording();
  play_state_ = PlayState::kStopped;
  if (!graph_) return finished;
  if (IsFile()) {
    // It keeps its place and its picture. One that has failed stands still anyway.
    graph_->Preroll();
  } else if (const Result result = graph_->Halt(); Failed(result)) {
    log_.Log("Internal Video Error : Unable to stop filter graph");
    return result;
  }
  return finished;
}

Result DVRecorder::Rewind() {
  if (!graph_) return kOk;
  const Result finished = FinishRecording(!is_converting_);
  const Result result = IsFile() ? ShowFrame(0) : graph_->Halt();
  // The seek or halt is done even if finishing failed, but that failure is the one reported.
  return Failed(finished) ? finished : result;
}

Result DVRecorder::SeekFrame(long frame) {
  if (!graph_) return kFail;
  // A device has nowhere to go, and a pause would cut a hole into its recording.
  if (!IsFile()) return writer_ ? kOk : graph_->Pause();
  InterruptRecording();
  return ShowFrame(frame == -1 ? current_frame_ : frame);
}

Result DVRecorder::StepFrames(int count) {
  // Counts from the graph's position, as current_frame_ holds the frame last sought and does not
  // follow playback.
  return IsFile() ? SeekFrame(GetCurrentFrame() + count) : kOk;
}

void DVRecorder::Redraw() {
  // A new seek sends the picture through the graph again. During a recording that would disturb
  // the writer, so the renderer just repaints.
  if (IsFile() && !writer_) {
    ShowFrame(GetCurrentFrame());
  } else if (graph_) {
    graph_->Renderer().Repaint();
  }
}

long DVRecorder::GetCurrentFrame() const {
  return IsFile() ? timing_.FrameAt(graph_->Position()) : 0;
}

}  // namespace mediaweave
