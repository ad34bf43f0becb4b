/*
 * Plays a recorded video in step with a take. Opening it reads the frame rate and, from a custom
 * header, the calibration of the camera that filmed it. Whether that header is there also decides
 * how Seek rounds a time to a frame and which frame offset a new file starts with.
 */
#include "workstation/reference-video/av_file.h"

#include <algorithm>
#include <utility>

#include "workstation/reference-video/calibration_block.h"
#include "workstation/reference-video/unseen_window.h"

namespace {

// From where the video was filmed; nothing when its header doesn't tell.
std::optional<StoredCalibResult> ReadFilmedFrom(AVDevice& device) {
  void* data = nullptr;
  int size = 0;
  if (!device.File_GetCustomHeaderData(kCalibrationBlockName, &data, &size)) return {};
  const auto cameras = ReadCalibrationBlock(
      {static_cast<const uint8_t*>(data), static_cast<size_t>(std::max(size, 0))}, true);
  // The data is the device's, so it is given back after the block has been read and before either
  // return.
  device.File_ReleaseCustomHeaderData(data);
  if (!cameras) return {};
  return cameras->front().calibration;
}

}  // namespace

CAVFile::CAVFile() {
  view_plane_distance = 0;
  frame_offset = 2;
  burns_in_time_ = false;
  GetDevice().AddFilter("Corvane MJPEG Decoder", "Corvane MJPEG Decoder-1", 1);
}

bool CAVFile::Open(const std::string& path, int32_t id) {
  // Seek skips the frame that is already current; with -1, even frame 0 gets shown after opening.
  current_frame_ = -1;  // none is shown yet
  if (!CAVSource::Open(path, id)) return false;
  AVFileInfo info;
  if (GetDevice().GetFileInfo(&info) && info.frameRate > 0) frame_rate_ = info.frameRate;
  const auto filmed_from = ReadFilmedFrom(GetDevice());
  if (filmed_from) SetFilmedFrom(*filmed_from);
  keeps_step_ = filmed_from.has_value();
  // The offset drops from 2 to 0 at the first opening that finds a calibration. Opening the file
  // again leaves an offset that was set since.
  if (keeps_step_ && std::exchange(is_new_, false)) frame_offset = 0;
  tells_filmed_from_ = filmed_from && GetCalibrationCamera().calibrated;
  return true;
}

void CAVFile::SetFilmedFrom(const StoredCalibResult& calibration) {
  CAVSource::SetFilmedFrom(calibration);
  const CCameraBase& camera = GetCalibrationCamera();
  if (!camera.calibrated) return;
  // The base class takes over position and field of view; the whole pose, the pixel aspect and the
  // skew are added here.
  SetTransform(camera.pose);
  horizontal_factor = camera.pixel_aspect;
  lens_scale = camera.skew;
}

bool CAVFile::IsPlayable(const std::string& path) {
  UnseenWindow window;
  CAVFile file;
  const bool is_playable = file.Initialize(&window) && file.Open(path, 0);
  file.Uninitialize();  // before the window goes
  return is_playable;
}

int CAVFile::GetFrameCount() { return static_cast<int>(GetDevice().GetFrameCount()); }

void CAVFile::SetCurrentFrame(int frame) {
  // A frame that the device refuses doesn't become current, so the next Seek tries again.
  if (IsOpen() && GetDevice().SetCurrentFrame(frame)) current_frame_ = frame;
}

void CAVFile::Seek(float take_time) {
  constexpr float kStart = 0.0001F;   // seconds
  constexpr double kRounding = 0.01;  // frames by which a time may fall short of its own frame
  if (IsPlaying()) {
    // While it plays, the video runs by itself; just a time at the very start of the take, below
    // 0.1 ms, rewinds it.
    if (take_time >= kStart) return;
    Stop();
    SetCurrentFrame(0);
    Play();
    return;
  }
  // Each step of decimation halves the rate: 30 frames per second become 15 at 1, and 0.94 at 5.
  const double rate = frame_rate_ / (1 << std::clamp(frame_decimation, 0, 5));
  const double nearest = keeps_step_ ? 0.5 : kRounding;
  // At 30 frames per second, 0.09 s is 2.7 frames. A file that keeps step rounds to 3; another one
  // cuts 2.71 down to 2, and an offset of 2 makes that frame 4. Times before the start count as 0.
  const auto frames_on = static_cast<int>(std::max(take_time * rate + nearest, 0.0));
  const int frame = std::clamp(frame_offset + frames_on, 0, std::max(GetFrameCount() - 1, 0));
  if (frame != current_frame_) SetCurrentFrame(frame);
}
