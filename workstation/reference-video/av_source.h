#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "av-library/av_device.h"
#include "workstation/base/math3d.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/reference-video/frame_style.h"
#include "workstation/reference-video/scene_video_source.h"

class VideoRecording;
enum class DeviceProperty : int;

// A video camera or a video file in the scene: it shows its pictures in a window, keeps the last
// one and the latest sound for the 3D windows, and has a camera of its own that says from where it
// films. The document owns all of them and reaches them through doc.h.
//
// For the user interface's thread, but what plays and records is called on that of Host::DoOnDisk.
// Pictures and sound come on the library's threads; what these read or write is atomic or lies
// under the source's lock. The device is never called under that lock, because stopping waits for
// the callbacks.
class CAVSource : public SceneVideoSource {
 public:
  using Region = FrameRegion;

  CAVSource();
  ~CAVSource() override;
  CAVSource(const CAVSource&) = delete;
  CAVSource& operator=(const CAVSource&) = delete;

  virtual bool IsFile() const { return false; }
  // By its name, a camera of the makers of the marker cameras. A file never is one.
  virtual bool IsOwnCameraSource() const;

  // --- Opening: Initialize, InstallCallbacks, Open, in this order ---

  // The window must live until Uninitialize. False when the device can't work with it.
  bool Initialize(AVWindow* window);
  bool InstallCallbacks(bool grab_video);
  // The name of a device, or the path of a file. The source keeps the id.
  virtual bool Open(const std::string& name, int32_t id);
  // Opens the same again, with its id, and goes on playing.
  bool Reopen();
  // Finishes a recording first.
  bool Uninitialize();
  bool IsOpen() const { return open_; }

  bool Play();
  bool Stop();
  bool IsPlaying() const { return playing_; }

  // --- Recording, into a temporary file of its own that nobody else uses ---

  // The file's header gets the source's calibration. `take_recording` is the file into which the
  // markers are recorded meanwhile, see VideoRecording. False when nothing will be written.
  bool Record(const std::string& take_recording = {});
  bool IsRecording() const { return recording_; }
  // Whether no more pictures come, as when it was unplugged.
  bool HasFailed() const { return device_.HasFailed(); }
  // Goes on in the same recording when the device is back, with its last picture until then. One
  // that couldn't be written ends where it is: another would take its place.
  bool ResumeRecording();
  // The recording keeps step with a take in which it is this time, in seconds, or which hasn't
  // begun yet.
  void FollowTake(std::optional<double> take_time);
  // Where the recording is, or was left when it couldn't be finished; empty when there is none.
  std::string GetOutputFilename() const;
  // Ends the recording; a camera goes on playing. Null when there is none. `whole` tells whether it
  // could be finished and pictures came until now.
  std::unique_ptr<VideoRecording> StopRecording(bool& whole);
  // In one sentence, what the last recording lacks of the microphone's sound; empty for nothing.
  std::string TellMissingSound() const;

  // --- What it is ---

  const std::string& GetName() const { return name_; }
  void SetName(const std::string& name) { name_ = name; }
  int32_t GetID() const { return id_; }
  void SetID(int32_t id) { id_ = id; }
  AVDevice& GetDevice() { return device_; }
  // The device takes one call at a time. This is held while it begins or ends something, which may
  // take seconds.
  std::mutex& GetDeviceLock() { return device_lock_; }
  // Where it stands and how it sees. Always there.
  CCameraBase& GetCalibrationCamera() { return *calibration_camera_; }
  const CCameraBase& GetCalibrationCamera() const { return *calibration_camera_; }
  // From the source to the world; that of the calibration camera for a live one.
  virtual CMatrix4 GetTransform() const { return transform_; }
  virtual void SetTransform(const CMatrix4& transform) { transform_ = transform; }
  // From where it films, as files keep it. A source without an id is placed by hand: what the user
  // has set tells it.
  StoredCalibResult GetFilmedFrom() const;
  virtual void SetFilmedFrom(const StoredCalibResult& calibration);
  // Width and height in pixels; 0 until it is open. Takes the lock.
  std::pair<int, int> GetSourceSize() const;
  void SetRegion(const Region& region);
  double GetFieldOfView() const { return field_of_view; }

  // --- For whoever shows it elsewhere: everything here is read under the lock ---

  std::mutex& GetLock() const override { return lock_; }
  std::pair<int, int> GetFrameSize() const override { return {frame_width_, frame_height_}; }
  uint64_t GetFrameCounter() const override { return frame_counter_; }
  std::span<const uint8_t> GetFrameBuffer() const override { return frame_buffer_; }
  Sound GetSound() const override { return {left_samples_, sound_position_}; }
  double GetOpacity() const override { return opacity; }

  // --- For the library, which calls these with the source that installed them ---

  static void OnVideoFrame(double time, unsigned char* data, long size, int width, int height,
                           void* source);
  static void OnAudioFrame(double time, unsigned char* data, long size, int channels,
                           int bits_per_sample, int samples_per_second, int block_align,
                           void* source);

  // --- Settings, which forms edit in place ---

  FrameStyle style;
  std::atomic<double> view_plane_distance{450.0};  // millimetres to the subject
  std::atomic<double> x_offset{0.0};               // of the picture's plane, world coordinates
  std::atomic<double> y_offset{0.0};
  std::atomic<double> z_offset{0.0};
  std::atomic<double> opacity{1.0};         // of the picture behind the scene, 0 to 1
  std::atomic<double> field_of_view{46.0};  // between top and bottom, degrees
  int32_t frame_offset = 0;                 // frames by which the video lags behind the markers
  int32_t frame_decimation = 0;             // every 2 to the power of this
  bool audio_synched_playback = false;
  bool enable_clock = true;
  double waveform_scale = 1.0;

  // What the device itself was last set to.
  int32_t exposure = 55;
  int32_t led_intensity = 1;
  int32_t video_type = 0;
  int32_t size_decimation = 0;
  int32_t ir_filter = 1;
  std::string audio_source;  // the microphone that records along; empty for none
  std::map<DeviceProperty, int32_t> waiting_settings;  // were changed while the device was closed

  CVector3 position;            // of the matching marker camera, metres
  float horizontal_factor = 1;  // of the lens, as the view through the active source takes it
  float lens_scale = 0;

 protected:
  bool burns_in_time_ = true;  // settled before the first picture

 private:
  void TakeFrame(double time, FramePicture picture);
  void TakeSound(std::span<const uint8_t> data, int channels, int bits_per_sample,
                 int samples_per_second, int block_align);

  using Clock = std::chrono::steady_clock;

  AVDevice device_;
  std::mutex device_lock_;
  std::string name_;
  int32_t id_ = -1;
  bool open_ = false;
  bool playing_ = false;
  bool recording_ = false;
  std::unique_ptr<VideoRecording> video_;  // what was recorded last
  const std::unique_ptr<CCameraBase> calibration_camera_;
  CMatrix4 transform_;

  mutable std::mutex lock_;
  std::vector<uint8_t> frame_buffer_;
  int frame_width_ = 0;  // pixels
  int frame_height_ = 0;
  uint64_t frame_counter_ = 0;
  Clock::time_point last_picture_came_;
  Clock::time_point last_sound_came_;
  Clock::duration longest_silence_{};  // of the recording
  bool was_heard_ = false;             // in the recording
  std::vector<int32_t> left_samples_;
  int sound_position_ = 0;
  Region region_;
};

// A live video device, by the name that the system lists.
class CAVCamera : public CAVSource {
 public:
  // It plays at once when the cameras run.
  bool Open(const std::string& name, int32_t id) override;
  // Whether the device can be opened now. It is, without a window, for that.
  static bool IsAvailable(const std::string& name);
  CMatrix4 GetTransform() const override { return GetCalibrationCamera().pose; }
};
