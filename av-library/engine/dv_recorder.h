// The engine behind an AVDevice: what the caller has asked for, and the graph of the current
// source. av_device.h says what the operations do. The files beside this one divide them by
// subject.
#pragma once

#include "av-library/common/graph_helpers.h"
#include "av-library/engine/file_timing.h"
#include "av-library/engine/media_graph.h"
#include "av-library/filters/sample_grabbers.h"

namespace mediaweave {

class DVRecorder {
 public:
  enum class PlayState { kStopped = 0, kPlaying = 1, kPaused = 2, kRecording = 3 };

  ~DVRecorder();

  // dv_recorder.cpp: life, sources, formats, the window.
  Result Initialize(AVWindow* window);
  Result Teardown();
  Result SetSource(const std::string& text);
  const std::string& GetSource() const { return source_; }
  Result SetAudioSource(const std::string& name, bool may_be_away);
  Result SetFormat(int index);
  const std::string& GetFormat();
  std::vector<std::string> EnumerateSourceFormats() const;
  const MediaTypeNames& GetFormatNames() const { return format_names_; }
  PictureSize GetSourceSize() const { return source_size_; }
  void FitVideoWindow();
  void SetScaleRect(const AVRect& rect);
  AVRect GetDisplayRect() const { return display_rect_; }
  EngineLog& GetLog() { return log_; }

  // dv_recorder_transport.cpp
  void UseGraphClock(bool use) { use_clock_ = use; }
  Result VideoPlay(long frame, long start, long stop);
  Result Pause();
  Result Stop();
  // A device goes on playing.
  Result EndRecording();
  Result Rewind();
  Result SeekFrame(long frame);
  Result StepFrames(int count);
  void Redraw();
  long GetCurrentFrame() const;
  PlayState GetPlayState() const { return play_state_; }
  bool HasFailed() const { return graph_ && graph_->HasFailed(); }
  const FileTiming& GetFileTiming() const { return timing_; }

  // dv_recorder_recording.cpp
  void SetCompressor(const std::string& name);
  const std::string& GetCompressor() const { return compressor_name_; }
  Result SetOutputFilename(const std::string& name);
  const std::string& GetOutputFilename() const { return output_; }
  Result Record();
  bool CanContinueRecording() const;  // by Record, in the same file
  void SetRecordingTime(double seconds);
  // Of the current source; the number of frames, or -1.
  long Convert(long first, long last, AVProgressCallback progress, void* user);
  bool AddCustomHeaderData(const std::string& name, std::span<const uint8_t> data);
  std::optional<std::vector<uint8_t>> GetCustomHeaderData(const std::string& name) const;
  void ClearCustomHeaderData() { custom_header_.clear(); }

  // dv_recorder_filters.cpp: grabbers, user filters, properties.
  void SetFrameCallback(AVFrameCallback callback, void* user);
  Result AddSampleGrabber();
  Result RemoveSampleGrabber();
  void SetAudioFrameCallback(AVAudioFrameCallback callback, void* user);
  Result AddAudioSampleGrabber();
  void RemoveAudioSampleGrabber() { audio_grabber_wanted_ = false; }
  int AddFilter(const std::string& filter_name, const std::string& display_name, int mode);
  Result ShowFilterProperties(const std::string& name);
  // Null when there is none.
  GstElement* GetCaptureDevice() const { return device_.get(); }
  Ref<GstElement> FindFilter(const std::string& name) const;

 private:
  struct UserFilterRecord {
    std::string display_name;
    std::string filter_name;
    int mode;  // 0: in front of the grabber; else a decoder for files
  };

  Result BuildGraph(const std::string& name, bool is_device);
  Result BuildPreviewWriter(const std::string& device_name);
  Result BuildFilePreviewWriter(const std::string& path);
  void LogSeekingSupport();
  Result Rebuild();
  void DropGraph();
  bool IsFile() const { return graph_ && !graph_->IsLive(); }
  // Halts the graph, which ends a recording, and afterwards puts it back where it was.
  Result WhileHalted(const std::function<Result()>& change);

  // Prerolls a file's graph without the callback seeing its first frame.
  Result OpenQuietly();
  // Pauses a file there. Playing on will end with the stop frame, if that lies ahead.
  Result ShowFrame(long frame);
  // Where playing will end; none for the file's end.
  GstClockTime StopTime() const;
  // Of a file; the recording gets its pictures from this frame on.
  Result RecordFrom(long frame);
  Result RunGraph(bool waits = true);  // see MediaGraph::Run

  void CreateCompressor();
  std::vector<CustomHeaderEntry> HeaderEntries() const;
  Result StartWriter();
  // Some compressors refuse a size or a rate only with the first frame, or write what nobody can
  // read.
  bool CompressorWorks();
  // Success when nothing is being recorded. Without `may_replace` an older output file stays.
  Result FinishRecording(bool may_replace = true);
  // For calls whose result is about something else. The next of EndRecording and Stop reports
  // a failure.
  void InterruptRecording();
  Result ContinueRecording();

  Result InsertGrabber();
  Result InsertAudioGrabber();
  Result InsertFilter(const UserFilterRecord& record);
  void InsertUserFilters();
  std::vector<Ref<GstElement>> CreateDecoders();
  void OnVideoSample(const DSVideoSampleGrabber::Sample& sample);

  EngineLog log_;
  AVWindow* window_ = nullptr;  // null while not initialised
  AVRect scale_rect_;
  AVRect display_rect_;

  std::string source_;
  std::string source_parameter_;  // what followed the name of a camera of ours
  std::string open_file_;
  PictureSize source_size_;
  MediaTypeNames format_names_;
  FileTiming timing_;
  Ref<GstElement> device_;
  std::vector<CaptureFormat> formats_;
  int format_index_ = 0;
  std::string format_text_;

  PlayState play_state_ = PlayState::kStopped;
  bool use_clock_ = true;
  long current_frame_ = 0;          // the last one sought
  std::optional<long> stop_frame_;  // of the last range that was played
  bool can_resume_ = false;         // the file's graph stands where playing should go on

  std::string output_ = "videovelk.avi";
  std::string compressor_name_;
  Ref<GstElement> compressor_;
  std::vector<CustomHeaderEntry> custom_header_;
  std::shared_ptr<AviWriter> writer_;
  Result interrupted_recording_ = kOk;
  bool is_converting_ = false;
  int64_t recording_origin_ = 0;  // the source's time at the file's start, in nanoseconds

  std::vector<UserFilterRecord> user_filters_;
  bool video_grabber_wanted_ = false;
  bool audio_grabber_wanted_ = false;
  Ref<GstElement> audio_grabber_;
  AVAudioFrameCallback audio_callback_ = nullptr;
  void* audio_user_ = nullptr;
  std::atomic<bool> deliver_frames_ = true;
  std::mutex frame_callback_mutex_;  // for the next three
  AVFrameCallback frame_callback_ = nullptr;
  void* frame_user_ = nullptr;
  std::vector<uint8_t> bottom_up_frame_;

  std::unique_ptr<MediaGraph> graph_;  // null without a source
};

}  // namespace mediaweave
