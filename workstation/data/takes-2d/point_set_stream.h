#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "camera-library/core/frames/time_code.h"
#include "workstation/base/event.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/data/takes-2d/point_set_take.h"
#include "workstation/data/takes/stream.h"

class CCameraBase;
class CMoCapArchive;

namespace Vistrel {
class FrameGroup;
}

// The 2D frames of the cameras: the latest ones while they are live, or those of a take, which is
// being recorded or played. Every frame has one slot for each camera of the stream's camera table.
// Any thread may call anything.
class C2DPointSetArrayStream final : public CFileStream<C2DPointSetArray> {
 public:
  // Points of a frame that keep their frame alive.
  using PointSet = std::shared_ptr<const CS2DPointSet>;

  static constexpr std::string_view kRecordingName = "temppt2.bin";

  explicit C2DPointSetArrayStream(int ring_length = 0) : CFileStream(kRecordingName, ring_length) {}
  ~C2DPointSetArrayStream() override { AbortWriter(); }

  // Turns a group of camera frames into the stream's next frame. A frame that a synchronisation
  // device marks as not recording stays out of a recording, but not out of a take in memory.
  C2DPointSetArray::Content AddFrameGroup(const Vistrel::FrameGroup& group);

  // The same in two steps, of which only the second changes the stream, and after which the event
  // is still to be signalled. The group's slots are those of this stream's cameras, or of
  // another's.
  struct GroupContent {
    Record frame;
    C2DPointSetArray::Content content = C2DPointSetArray::kNothing;
    std::optional<float> lock_frequency;  // Hz
    // The synchronisation device that has reported, if any; only to be compared.
    const Vistrel::FrameCamera* device = nullptr;
  };
  GroupContent ReadFrameGroup(const Vistrel::FrameGroup& group) {
    return ReadFrameGroup(group, *this);
  }
  GroupContent ReadFrameGroup(const Vistrel::FrameGroup& group,
                              const C2DPointSetArrayStream& slots);
  C2DPointSetArray::Content AddGroupContent(GroupContent group);

  bool SeekTime(float time) override;

  // Camera -1 means the first one that saw something, frame -1 the current frame. Null when there
  // is no such frame or the camera saw nothing.
  PointSet GetPointSet(int camera, int frame) const;
  // Of the frame in force at this time, unless it is farther from it than the tolerance in seconds.
  PointSet GetPointSetAtTime(int camera, float time, float tolerance) const;
  // See frame_id_search.h.
  int FindFrameByFrameId(int camera, float time, int frame_id, int tolerance) const;
  // The camera's points of this frame ID, when they were seen within half a second of the time.
  PointSet GetPointSetNearTime(int camera, float time, int frame_id) const;

  // Signalled whenever a frame becomes the current one.
  CEvent& GetNewFrameEvent() { return new_frame_event_; }

  // While it is on, the stream's timecode is that of the current frame.
  void SetTimecodeTracking(bool on);
  Vistrel::sTimeCode GetTimecode() const;

  // Frames per second as they arrive, or as an external signal dictates them.
  float GetMeasuredFrameRate() const { return measured_frame_rate_; }
  // The last frame's time from the start of the take, in seconds.
  float GetDuration() const { return static_cast<float>(last_time_ - GetStartTime()); }
  // The file version of the take that was loaded last.
  int GetVersion() const { return version_; }

  // The camera table. Adding returns the camera's slot, -1 when it has one already; removing moves
  // the cameras behind it up.
  int AddCamera(const C2DCamera& camera);
  void RemoveCamera(uint32_t serial);
  int GetCameraCount() const;
  std::vector<C2DCamera> GetCameras() const;
  void SetCameras(std::vector<C2DCamera> cameras);

  // Drops the take but for its camera table.
  void Clear();
  // Begins a take of these cameras, on the disk or in memory. Throws when nothing can be recorded;
  // the stream then keeps what it has.
  void BeginTake(std::vector<C2DCamera> cameras, int frame_rate, bool in_memory);

  // For the take that is being recorded.
  void SetSetup(C2DTakeSetup setup);
  C2DRecordedTake GetRecordedTake() const;

  // The take that the stream holds, or that it has just recorded.
  C2DTakeBody GetTake() const;
  void SetTake(C2DTakeBody take, int version = C2DTakeHeader::kVersion);
  // Loads or stores a take behind its header. False when a damaged file gave only the frames in
  // front of the damage; throws when it gave nothing, and then changes nothing.
  bool Serialize(CMoCapArchive& archive);

 protected:
  void WriteHead(CArchive& archive) override { GetRecordedTake().StoreHead(archive); }
  void WriteRecord(const C2DPointSetArray& record, CArchive& archive) override;

 private:
  std::shared_ptr<const C2DCameraTable> GetCameraTable() const;
  void MeasureFrameRate(double time);
  void FollowTimecode();

  CEvent new_frame_event_;
  // Its frames share it, so it never changes but is replaced; under the lock.
  std::shared_ptr<const C2DCameraTable> cameras_ = std::make_shared<C2DCameraTable>();
  C2DTakeSetup setup_;  // under the lock
  std::atomic<int> version_{C2DTakeHeader::kVersion};
  std::atomic<double> last_time_{0};  // of the newest frame of a take, seconds

  // Groups are counted for one second after another; under the lock.
  std::optional<double> window_start_;  // seconds
  int groups_in_window_ = 0;
  std::atomic<float> measured_frame_rate_{0};

  bool timecode_tracking_ = false;  // under the lock, as the timecode
  Vistrel::sTimeCode timecode_;
};
