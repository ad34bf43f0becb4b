// One source's pipeline:
//
//   device, or file -> decoder -> BGR -> user filters -> "SampleGrabber" -> "Video Tee" -> renderer
//   microphone, or the file's sound -> PCM -> "Audio Tee" -> loudspeaker, "Audio Grabber"
//
// A recording takes what enters the two tees. Filters are added and removed only while halted.
//
// Microphone and loudspeaker have pipelines of their own, so that no sound device that fails costs
// a picture.
#pragma once

#include <atomic>

#include "av-library/engine/engine_log.h"
#include "av-library/engine/film_entrance.h"
#include "av-library/engine/loudspeaker.h"
#include "av-library/engine/microphone.h"
#include "av-library/engine/video_renderer_window.h"
#include "av-library/files/avi_writer.h"
#include "av-library/filters/picture_gate.h"
#include "av-library/lookup/capture_formats.h"

namespace mediaweave {

class MediaGraph {
 public:
  MediaGraph(EngineLog& log, uintptr_t owner_window, bool is_live);
  ~MediaGraph();

  GstElement* Pipeline() const { return pipeline_.get(); }
  GstElement* VideoTee() const { return video_tee_.get(); }
  GstElement* AudioTee() const { return audio_tee_.get(); }
  VideoRendererWindow& Renderer() { return renderer_; }
  bool IsLive() const { return is_live_; }

  // One of these two, once. A decoder is used when it fits the file's video.
  Result ConnectDevice(GstElement* device, const CaptureFormat& format);
  Result ConnectFile(const std::string& path, std::vector<Ref<GstElement>> decoders);
  // Known after the first Preroll.
  bool FileHasSound() const { return file_has_sound_; }
  // From a microphone, or with null from the file. Nothing is left after a failure.
  Result AddSound(std::unique_ptr<Microphone> microphone);
  // A recording has one format of sound. What the microphone delivers, also when it is away at
  // first, is converted to this one from the first call on. Empty without a microphone.
  std::optional<GstAudioInfo> SettleSoundFormat();
  // Behind the audio tee, on a thread of its own.
  Result AddSoundSink(GstElement* sink);
  void SetMuted(bool muted) { muted_ = muted; }
  void UseClock(bool use);
  // Also those of microphone and loudspeaker, while these are there.
  Ref<GstElement> FindFilter(const std::string& name) const;

  // Stops all streaming; a device stays open. Clears a failure.
  Result Halt();
  // For a file: pauses, and waits until a picture stands in the renderer.
  Result Preroll();
  // Pauses a file at the picture that is seen at `start`, from where it will run until `stop`.
  // Pictures that follow each other cost only their decoding. kNotFound when the file ends before.
  Result Show(GstClockTime start, GstClockTime stop);
  // Whether a file lacks its end, and with it what was seen there.
  void SetCutOff(bool is_cut_off);
  Result Pause();
  // For a device, `waits` a while for its first picture: only then is it known to be free.
  Result Run(bool waits = true);
  bool IsRunning() const;
  bool IsHalted() const;
  // Since it last sought.
  bool HasPicture() const { return has_picture_; }
  // Whether the picture that comes in has been shown before, and comes only for its sound.
  bool IsRepeating() const { return is_repeating_; }
  // Whether no more pictures will come.
  bool HasFailed() const { return failure_ != kOk; }
  // Nanoseconds for which a device has run since it was halted.
  int64_t RunningTime() const;
  // When it began, by the machine's clock, in nanoseconds.
  int64_t StartTime() const;
  // Of the last picture that entered the tee.
  GstClockTime Position() const { return position_; }

  // The writer gets everything from `origin` on; of a file, what is seen from when it next runs.
  void Record(std::shared_ptr<AviWriter> writer, int64_t origin);

 private:
  enum Stream { kPictures, kSound };

  Result ConnectPictures(std::vector<GstElement*> source);
  void OnMessage(GstMessage* message);
  void OnFileStream(GstPad* stream);
  GstElement* DecoderFor(const GstCaps* type) const;
  Result Seek();
  void Tap(GstElement* tee, Stream stream);
  void OnTapped(Stream stream, GstPad* pad, GstPadProbeInfo* info);
  void OnSoundDue(GstBuffer* sound, GstPad* pad);
  void RunSoundDevices(bool on);
  Result AwaitState(GstClockTime limit);
  Result AwaitPicture();
  void PassSoundOver();

  EngineLog& log_;
  const bool is_live_;
  Ref<GstElement> pipeline_;
  VideoRendererWindow renderer_;
  Ref<GstElement> device_;
  Ref<GstElement> splitter_;
  FilmEntrance entrance_;  // of a file, as the next
  Ref<GstElement> gate_;
  std::vector<Ref<GstElement>> decoders_;
  Ref<GstElement> picture_converter_;
  Ref<GstElement> video_tee_;
  Ref<GstElement> sound_converter_;
  Ref<GstElement> sound_format_;
  Ref<GstElement> audio_tee_;
  Ref<GstElement> sound_timer_;
  std::vector<Ref<GstElement>> sound_sinks_;
  std::unique_ptr<Microphone> microphone_;
  std::unique_ptr<Loudspeaker> loudspeaker_;
  std::optional<GstAudioInfo> settled_format_;
  bool muted_ = false;
  bool uses_clock_ = true;
  GstClockTime start_ = 0;  // of what was last shown
  GstClockTime stop_ = GST_CLOCK_TIME_NONE;
  bool must_seek_ = false;  // before it runs, for the sound or a recording
  std::atomic<bool> is_repeating_ = false;

  std::atomic<Result> failure_ = kOk;
  std::atomic<bool> file_has_sound_ = false;
  std::atomic<GstClockTime> position_ = 0;
  std::atomic<bool> has_picture_ = false;  // since the last halt or seek

  std::mutex mutex_;
  bool file_has_pictures_ = false;
  std::shared_ptr<AviWriter> writer_;
  int64_t origin_ = 0;
  bool awaits_seek_[2] = {};
};

}  // namespace mediaweave
