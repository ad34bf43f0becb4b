/*
 * Opens a video device, plays and records with it, and takes in the pictures and sound that it
 * delivers. Pictures and sound arrive on the library's threads through static callbacks, which get
 * the source as a plain pointer. What they share with the other methods, such as the frame buffer,
 * the region and the times of the last picture and sound, is guarded by lock_. Play and the
 * starting, resuming and ending of a recording hold device_lock_. Record starts a recording,
 * FollowTake passes the take's time on, and StopRecording judges the result and hands it over.
 */
#include "workstation/reference-video/av_source.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numbers>
#include <tuple>

#include "camera-library/core/math/distortion_model.h"
#include "workstation/base/archive.h"
#include "workstation/base/log.h"
#include "workstation/base/text.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/reference-video/calibration_block.h"
#include "workstation/reference-video/source_settings.h"
#include "workstation/reference-video/unseen_window.h"
#include "workstation/reference-video/video_recording.h"

namespace {

// The library counts in units of 100 ns, so 25,000,000 of them are 2.5 s.
constexpr double kLibraryTime = 1e-7;  // seconds
constexpr int kSoundSeconds = 10;
// Longer than any exposure; who stays away longer was unplugged.
constexpr std::chrono::seconds kLongestPause{2};

constexpr double kDegree = std::numbers::pi / 180;
// GetFilmedFrom also compares with this to tell whether somebody changed the view.
constexpr float kUsualFieldOfView = 46;  // between top and bottom, degrees
constexpr float kUsualPixelAspect = 1.4F;

int16_t Sample16(const uint8_t* bytes) {
  int16_t sample = 0;
  // The bytes needn't be aligned for an int16_t, so they are copied and not read through a cast
  // pointer.
  std::memcpy(&sample, bytes, sizeof(sample));
  return sample;
}

}  // namespace

CAVSource::CAVSource() : calibration_camera_(std::make_unique<CCameraBase>()) {
  calibration_camera_->Reset();
  // The calibration camera works in radians, while the source's own field_of_view is in degrees.
  calibration_camera_->field_of_view = kUsualFieldOfView * std::numbers::pi_v<float> / 180;
  calibration_camera_->pixel_aspect = kUsualPixelAspect;
}

// Closes the device while the buffers that its callbacks fill still exist.
CAVSource::~CAVSource() { Uninitialize(); }

bool CAVSource::IsOwnCameraSource() const { return name_.find("Lumora") != std::string::npos; }

// --- Opening ---

bool CAVSource::Initialize(AVWindow* window) {
  if (!device_.Initialize(window)) return false;
  device_.EnableClock(enable_clock);
  return device_.SetCompressor("Corvane MJPEG Codec");
}

bool CAVSource::InstallCallbacks(bool grab_video) {
  // The device gets a plain pointer to this source, which therefore must stay at its address for
  // as long as callbacks can come.
  device_.SetFrameCallback(&CAVSource::OnVideoFrame, this);
  device_.EnableSampleGrabber(grab_video);
  device_.EnableAudioSampleGrabber(true);
  device_.SetAudioFrameCallback(&CAVSource::OnAudioFrame, this);
  return true;
}

bool CAVSource::Open(const std::string& name, int32_t id) {
  id_ = id;
  playing_ = false;
  open_ = device_.SetSource(name.c_str());
  // Their first format is for marker cameras. One that can't change may need to be opened anew.
  if (open_ && IsOwnCameraSource() && !device_.SetFormat(1)) {
    open_ = device_.SetSource(name.c_str());
  }
  if (open_) RestoreDeviceSettings(*this);
  AVRect size;
  device_.GetSourceRect(size);
  {
    // The callbacks write these too. The old picture is dropped, since it may not fit the new
    // size.
    const std::lock_guard guard(lock_);
    frame_width_ = std::abs(size.Width());
    frame_height_ = std::abs(size.Height());
    frame_buffer_.clear();
  }
  // A calibration belongs to its own image size, so a calibrated camera keeps it.
  if (!calibration_camera_->calibrated) {
    calibration_camera_->image_width = std::abs(size.Width());
    calibration_camera_->image_height = std::abs(size.Height());
  }
  return open_;
}

bool CAVSource::Reopen() {
  const bool was_playing = playing_;
  Stop();
  // Stop has cleared playing_, so the earlier state was kept. An override of Open may have started
  // the device already; then Play isn't called again.
  return Open(name_, id_) && (!was_playing || playing_ || Play());
}

bool CAVSource::Uninitialize() {
  open_ = playing_ = recording_ = false;
  return device_.Uninitialize();
}

bool CAVSource::Play() {
  const std::lock_guard in_use(device_lock_);
  playing_ = device_.Play(0, 0, 0);
  return playing_;
}

bool CAVSource::Stop() {
  const bool finished = device_.Stop();
  recording_ = false;
  // Asks the device, since stopping may have failed. A recording counts as ended in either case,
  // so a later StopRecording reports it as not whole.
  playing_ = device_.IsPlaying();
  return finished;
}

bool CAVCamera::Open(const std::string& name, int32_t id) {
  if (!CAVSource::Open(name, id)) return false;
  // Whether playing succeeds doesn't change the result; the camera is open anyway.
  if (CamerasRunning && ScenePreviewEnabled) Play();
  return true;
}

bool CAVCamera::IsAvailable(const std::string& name) {
  UnseenWindow window;
  AVDevice device;
  const bool is_available = device.Initialize(&window) && device.SetSource(name.c_str());
  device.Uninitialize();  // before the window goes
  return is_available;
}

// --- Where it stands ---

StoredCalibResult CAVSource::GetFilmedFrom() const {
  const CMatrix4 pose = GetTransform();
  const bool was_placed = pose != CMatrix4() || field_of_view != kUsualFieldOfView;
  // A pose set by hand counts just for sources with id 0. The others, and one that was never
  // placed, give their stored calibration.
  if (id_ != 0 || !was_placed) return calibration_camera_->calib_result;
  auto [width, height] = GetSourceSize();
  // Before a size is known, 640 by 480 stands in, so that the centre and focal length don't become
  // zero.
  if (width < 1 || height < 1) std::tie(width, height) = std::pair(640, 480);
  Core::DistortionModel lens;
  lens.cx = width / 2.0;
  lens.cy = height / 2.0;
  // Half the height over the tangent of half the angle: 240 / tan(23°) is about 565 pixels for 480
  // lines and 46°. The clamp keeps the tangent finite and above zero.
  lens.fy = lens.cy / std::tan(std::clamp<double>(field_of_view, 1, 179) * kDegree / 2);
  lens.fx = lens.fy / horizontal_factor;
  std::array<float, 9> orientation;
  for (int axis = 0; axis < 3; ++axis) {
    // Ours point right, up and forward.
    const float sign = axis == 1 ? 1 : -1;
    // Row `axis` of the pose becomes column `axis` here, with x and z negated: m[2][1] goes to
    // orientation[5] with its sign turned.
    for (int i = 0; i < 3; ++i) orientation[axis + 3 * i] = sign * pose.m[axis][i];
  }
  // A temporary camera does the conversion, so calibration_camera_ stays as it is.
  CCameraBase camera;
  camera.SetCalibrationFromParts(width, height, lens, pose.GetTranslation(), orientation);
  return camera.calib_result;
}

void CAVSource::SetFilmedFrom(const StoredCalibResult& calibration) {
  calibration_camera_->ApplyCalibResult(calibration);
  // Without a valid calibration, the position and view set so far are kept.
  if (!calibration_camera_->calibrated) return;
  position = calibration_camera_->position;
  field_of_view = calibration_camera_->field_of_view / kDegree;
}

// --- Recording ---

bool CAVSource::Record(const std::string& take_recording) {
  const std::lock_guard in_use(device_lock_);
  // A file can't be recorded, and a second call during a recording must not replace video_.
  if (!open_ || IsFile() || recording_) return false;
  try {
    video_ = std::make_unique<VideoRecording>(id_, take_recording);
  } catch (const ArchiveError& error) {
    LogWarning("%s", error.what());
    return false;
  }
  const FilmedFrom filmed_from{id_, GetFilmedFrom()};
  // Enciphered, as CAVFile expects when it reads this header back.
  const std::vector<uint8_t> block = MakeCalibrationBlock({&filmed_from, 1}, true);
  const bool keeps_stills = false;
  constexpr int kStillsProperty = 33;
  device_.SetKSProperty("Compressor", kStillsProperty, &keeps_stills, 1);
  {
    const std::lock_guard guard(lock_);
    // The pauses are counted from the start of this recording; an older time would make a source
    // that was idle look unplugged.
    last_picture_came_ = last_sound_came_ = Clock::now();
    longest_silence_ = {};
    was_heard_ = false;
  }
  // The order matters: the calibration has to be in the header before recording starts. The first
  // step that fails ends the chain.
  recording_ = device_.SetOutputFilename(video_->GetOutputPath().c_str()) &&
               device_.File_AddCustomHeaderData(kCalibrationBlockName, block.data(),
                                                static_cast<int>(block.size())) &&
               device_.Record();
  // A recording device also runs, but a recording that fails to start doesn't end a preview.
  playing_ = playing_ || recording_;
  return recording_;
}

bool CAVSource::ResumeRecording() {
  const std::lock_guard in_use(device_lock_);
  return recording_ && device_.CanContinueRecording() && device_.Record();
}

void CAVSource::FollowTake(std::optional<double> take_time) {
  constexpr double kNotSoon = -1e6;  // seconds
  // Without a time, the device is told one about eleven days before the start.
  if (recording_) device_.SetRecordingTime(take_time.value_or(kNotSoon));
}

std::unique_ptr<VideoRecording> CAVSource::StopRecording(bool& whole) {
  const std::lock_guard in_use(device_lock_);
  {
    const std::lock_guard guard(lock_);
    whole = !HasFailed() && Clock::now() - last_picture_came_ < kLongestPause;
    // TakeSound measures a gap when the next sound arrives. A microphone that fell silent and
    // stayed so until the end is noticed here.
    longest_silence_ = std::max(longest_silence_, Clock::now() - last_sound_came_);
  }
  // One that was closed meanwhile has ended its recording already.
  whole = recording_ && device_.FinishRecording() && whole;
  recording_ = false;
  // Handed over even if it isn't whole. This leaves video_ null, so GetOutputFilename gives an
  // empty string afterwards.
  return std::move(video_);
}

std::string CAVSource::TellMissingSound() const {
  const std::lock_guard guard(lock_);
  // No microphone was chosen, or sound came without a gap of two seconds or more.
  if (audio_source.empty() || (was_heard_ && longest_silence_ < kLongestPause)) return {};
  return Format(was_heard_ ? "For a part of the take no sound came from the microphone \"%s\"."
                           : "The take has no sound, as none came from the microphone \"%s\".",
                audio_source.c_str());
}

std::string CAVSource::GetOutputFilename() const { return video_ ? video_->Find() : std::string(); }

// --- What the library delivers, on its threads ---

std::pair<int, int> CAVSource::GetSourceSize() const {
  const std::lock_guard guard(lock_);
  return GetFrameSize();
}

void CAVSource::SetRegion(const Region& region) {
  const std::lock_guard guard(lock_);
  region_ = region;
}

void CAVSource::OnVideoFrame(double time, unsigned char* data, long size, int width, int height,
                             void* source) {
  // Divides so that width times height can't overflow; the tests before it rule out a division by
  // zero. 640 by 480 needs 921,600 bytes: one fewer gives 479 lines and the frame is dropped.
  const bool is_whole = width > 0 && height > 0 && size / 3 / width >= height;
  if (data == nullptr || source == nullptr || !is_whole) return;
  const auto bytes = size_t{3} * static_cast<size_t>(width) * static_cast<size_t>(height);
  static_cast<CAVSource*>(source)->TakeFrame(time * kLibraryTime, {{data, bytes}, width, height});
}

void CAVSource::TakeFrame(double time, FramePicture picture) {
  Region region;
  {
    const std::lock_guard guard(lock_);
    // Copied so that the drawing below runs without the lock and doesn't hold up those who read
    // the frame.
    region = region_;
  }
  ApplyDisplayStyle(style, region, picture);
  if (burns_in_time_) BurnInTime(style.time_stamp, time, picture);
  // Drawn last, so that the display style doesn't alter the outline.
  OutlineRegion(region, picture);

  const std::lock_guard guard(lock_);
  // The picture lies in the library's memory, so it is copied before the callback returns.
  frame_buffer_.assign(picture.bytes.begin(), picture.bytes.end());
  frame_width_ = picture.width;
  frame_height_ = picture.height;
  last_picture_came_ = Clock::now();
  ++frame_counter_;
}

void CAVSource::OnAudioFrame(double /*time*/, unsigned char* data, long size, int channels,
                             int bits_per_sample, int samples_per_second, int block_align,
                             void* source) {
  if (data == nullptr || source == nullptr || size <= 0) return;
  static_cast<CAVSource*>(source)->TakeSound({data, static_cast<size_t>(size)}, channels,
                                             bits_per_sample, samples_per_second, block_align);
}

void CAVSource::TakeSound(std::span<const uint8_t> data, int channels, int bits_per_sample,
                          int samples_per_second, int block_align) {
  const bool is_known =
      (channels == 1 || channels == 2) && (bits_per_sample == 8 || bits_per_sample == 16);
  const int sample_bytes = bits_per_sample / 8;
  // A block that holds at least one sample per channel, 4 bytes for 16-bit stereo, keeps reads
  // inside the data and the step above zero; with a step of zero the loop below would never end.
  // Sound that is refused here doesn't count as heard.
  if (!is_known || samples_per_second <= 0 || block_align < channels * sample_bytes) return;
  const auto level = [sample_bytes](const uint8_t* sample) {
    // Brings both formats to about the same range: 8 bits give -127 to 128, 16 bits give -128 to
    // 127.
    return sample_bytes == 1 ? *sample - 127 : Sample16(sample) / 256;
  };

  const std::lock_guard guard(lock_);
  // The gap must be measured before the time of the last sound is replaced.
  longest_silence_ = std::max(longest_silence_, Clock::now() - last_sound_came_);
  last_sound_came_ = Clock::now();
  was_heard_ = true;
  if (left_samples_.empty()) {
    // A ring of ten seconds, sized by the rate of the first sound: 480,000 samples at 48,000 per
    // second.
    left_samples_.resize(size_t{kSoundSeconds} * static_cast<size_t>(samples_per_second));
  }
  const auto step = static_cast<size_t>(block_align);
  // Reads the first sample of each block, the left one in stereo, and leaves out an incomplete
  // block at the end. The position wraps, so the oldest samples are overwritten.
  for (; data.size() >= step; data = data.subspan(step)) {
    left_samples_[sound_position_] = level(data.data());
    sound_position_ = (sound_position_ + 1) % static_cast<int>(left_samples_.size());
  }
}
