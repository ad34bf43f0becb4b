#pragma once

#include <array>
#include <atomic>

namespace Vistrel {

class Frame;
class cModuleSync;

// The frames of all synchronised cameras for one instant, each with the value that was registered
// for its camera.
//
// Groups belong to the synchroniser and are counted by their holders. The last Release gives the
// frames back to their cameras and the group back to the synchroniser.
class FrameGroup {
 public:
  // How the frames were found to belong together.
  enum Modes : int {
    kNone = 0,
    kSoftware = 1,  // by time stamp
    kHardware = 2,  // by frame ID
  };

  static constexpr int kMaxFrames = 255;
  static constexpr int kMaxCameras = 256;

  FrameGroup() = default;
  FrameGroup(const FrameGroup&) = delete;
  FrameGroup& operator=(const FrameGroup&) = delete;

  int Count() const { return count_; }
  // The frame with one more reference, which the caller releases. Null outside the range.
  Frame* GetFrame(int index) const;
  // 0 outside the range.
  int GetFrameUserData(int index) const;

  // Takes over the caller's reference to the frame. False, with nothing taken, when the group is
  // full.
  bool AddFrame(int user_data, Frame* frame);
  // Empties the group without releasing anything.
  void Clear();

  void AddRef() { ++ref_count_; }
  int RefCount() const { return ref_count_; }
  void Release();

  void SetSyncModule(cModuleSync* value) { sync_module_ = value; }
  int Mode() const { return mode_; }
  void SetMode(int value) { mode_ = value; }
  // Seconds. What they count from is the synchroniser's time-stamp mode.
  double TimeStamp() const { return time_stamp_; }
  void SetTimeStamp(double value) { time_stamp_ = value; }
  double EarliestTimeStamp() const { return earliest_time_stamp_; }
  void SetEarliestTimeStamp(double value) { earliest_time_stamp_ = value; }
  // Seconds between the arrival of the first and of the last frame.
  double TimeSpread() const { return time_spread_; }
  void SetTimeSpread(double value) { time_spread_ = value; }
  // Seconds by which the frame of the camera at this position of the synchroniser came after the
  // mean of all frames; 0 for a camera without a frame in the group.
  double TimeSpreadDeviation(int camera_position) const;
  void SetIndividualTimeSpreadDeviation(int camera_position, double value);

 private:
  std::array<Frame*, kMaxFrames> frames_{};
  std::array<int, kMaxFrames> user_data_{};
  std::array<double, kMaxCameras> deviations_{};  // seconds, by camera position
  int count_ = 0;
  int mode_ = kNone;
  double time_spread_ = 0;          // seconds
  double time_stamp_ = 0;           // seconds
  double earliest_time_stamp_ = 0;  // seconds
  std::atomic<int> ref_count_{0};
  cModuleSync* sync_module_ = nullptr;
};

}  // namespace Vistrel
