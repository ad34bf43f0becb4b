// Writes one recording into a capture file beside its output, and moves it there when it is whole.
//
// It runs a pipeline of its own, so a slow or full disk never reaches the picture. The file keeps
// step with time: where frames were lost the one before is repeated, and gaps in the sound become
// silence. Otherwise the video would run ahead of whatever was recorded with it.
#pragma once

#include <gst/audio/audio.h>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "av-library/common/gstreamer.h"
#include "av-library/files/avi_header.h"

namespace mediaweave {

class AviWriter {
 public:
  struct Settings {
    std::string output;
    GstElement* compressor = nullptr;  // null: uncompressed. Borrowed until Finish
    std::vector<CustomHeaderEntry> header;
    bool has_sound = false;
    std::optional<GstAudioInfo> sound_format;  // of a device's, from which nothing may come
    bool is_live = false;                      // a device can't be made to wait for the disk
    std::function<void(const std::string& reason)> on_failure;  // once, on any thread
  };

  // Null after a failure.
  static std::unique_ptr<AviWriter> Start(Settings settings);
  ~AviWriter();

  // For the streaming threads. Times count from the file's start, in nanoseconds.
  void AddPicture(GstBuffer* picture, GstCaps* type, int64_t time);
  void AddSound(GstBuffer* sound, GstCaps* type, int64_t time);
  // `source_has_ended` when no picture will come any more.
  void EndPictures(bool source_has_ended = false);
  void EndSound();

  // False after a failure and after the pictures' end.
  bool TakesPictures();

  // Frames beyond this many are left out. When the source ends before and `fills_up`, its last
  // frames were dropped, and the last picture is repeated for them.
  void LimitTo(int64_t frames, bool fills_up);
  // Ends the file at `time`, and waits for the pictures before it that are still on their way, for
  // each at most `limit`. When no more come, the last one is repeated if the file `fills_up`.
  void CatchUpWith(int64_t time, std::chrono::seconds limit, bool fills_up);
  // True as soon as the file has this many frames; false when no more will come, or not in time.
  bool WaitForFrames(int64_t count, std::chrono::seconds limit);
  // False when the streams haven't ended in time.
  bool WaitForEnd(std::chrono::seconds limit);
  // Completes the file. After a failure the capture file stays, unless it holds no frame.
  bool Finish();
  // Replaces an older output file in one step.
  bool MoveToOutput();

  const std::string& CaptureFile() const { return capture_file_; }
  const std::string& Output() const { return settings_.output; }
  int64_t Frames() const { return frames_; }
  int64_t RepeatedFrames() const { return repeated_frames_; }

 private:
  explicit AviWriter(Settings settings) : settings_(std::move(settings)) {}
  bool CreateCaptureFile();
  bool BuildPipeline();
  void WriteHeaderThrough(GstElement* muxer);
  void StopPipeline();
  void Fail(const std::string& reason);

  bool HasRoom() const;
  bool MakeRoom();
  // These need the lock.
  int64_t TimeOfFrame(int64_t frame) const;
  void WriteFrame();
  void RepeatFrameUntil(double frame);
  void SetSoundFormat(const GstAudioInfo& format);
  void WriteSound(Ref<GstBuffer> sound);
  void FillSoundUntil(int64_t time);
  void CloseSound();

  Settings settings_;
  std::string capture_file_;
  Ref<GstElement> pipeline_;
  Ref<GstElement> picture_input_;
  Ref<GstElement> sound_input_;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::atomic<bool> failed_ = false;
  std::atomic<bool> complete_ = false;
  std::atomic<int64_t> written_buffers_ = 0;  // tells a slow disk from a stuck one

  int64_t pictures_ = 0;  // that have come, also from before the file's start
  Ref<GstBuffer> last_picture_;
  int64_t last_picture_time_ = 0;
  PictureSize size_;
  int rate_ = 30;  // frames in `scale_` seconds
  int scale_ = 1;
  std::atomic<int64_t> frames_ = 0;
  std::atomic<int64_t> repeated_frames_ = 0;
  int64_t frame_limit_ = INT64_MAX;
  bool fills_up_ = false;
  bool pictures_ended_ = false;

  std::optional<GstAudioInfo> sound_format_;
  int64_t sound_samples_ = 0;
  bool sound_ended_ = false;
};

}  // namespace mediaweave
