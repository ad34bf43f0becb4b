#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "camera-library/core/frames/time_code.h"

class CArchive;

namespace Vistrel {
class FrameCamera;
class FrameGroup;
}  // namespace Vistrel

// The centroid of a blob in a camera's image.
struct s2DPoint {
  int32_t id = 0;  // from 1, within its camera frame
  float x = 0;     // pixels
  float y = 0;     // pixels
  float area = 0;  // pixels; 0 in takes from before it was stored
};

// What one camera saw at one instant.
class CS2DPointSet {
 public:
  int GetCount() const { return static_cast<int>(points.size()); }
  // Resizes the set to this many points, new ones at (0, 0). Returns the count.
  int AddPoints(int count);
  // False outside the set.
  bool SetPoint(int index, int32_t id, float x, float y, float area);

  int32_t frame_id = 0;  // the camera's own
  // Seconds. Comparable with the sets of the other cameras, but not with the time of the frame: a
  // recording makes only that one relative to its start.
  double time_stamp = 0;
  std::vector<s2DPoint> points;
};

// A camera of 2D frames. Its place in their table is its slot in each of them.
struct C2DCamera {
  uint32_t serial = 0;
  uint32_t number = 0;  // on the camera's own display
  int32_t width = 0;    // pixels
  int32_t height = 0;   // pixels

  bool operator==(const C2DCamera&) const = default;
};

using C2DCameraTable = std::vector<C2DCamera>;

// What all cameras saw at one instant: one slot for each camera, in the order of the camera table.
// A camera that saw nothing has an empty slot.
class C2DPointSetArray {
 public:
  static constexpr int kMaxSlots = 256;

  explicit C2DPointSetArray(int slot_count = 0) : sets_(slot_count) {}

  int GetCount() const { return static_cast<int>(sets_.size()); }
  // Null for an empty slot and outside the frame. Camera -1 means the first slot with a set.
  const CS2DPointSet* GetAt(int camera) const;
  // The set of the camera with this serial number, wherever it stood when the frame was taken: the
  // live cameras' table changes while their last frame is still shown. Frames out of files have the
  // table of their take and none of their own; there the camera has the slot that is given.
  const CS2DPointSet* GetOf(uint32_t serial, int slot) const;
  // Adds slots when there are too few.
  void SetAt(int camera, std::unique_ptr<CS2DPointSet> set);
  void SetCameras(std::shared_ptr<const C2DCameraTable> cameras) { cameras_ = std::move(cameras); }
  // Moves the set of each slot to another one, or drops it for a slot of -1. The frame then has so
  // many slots.
  void Rearrange(const std::vector<int>& new_slots, int slot_count);

  // Seconds. Cameras may run for days, and only files have a float for it.
  double GetTimeStamp() const { return time_stamp_; }
  void SetTimeStamp(double value) { time_stamp_ = value; }
  const Vistrel::sTimeCode& GetTimecode() const { return timecode_; }
  void SetTimecode(const Vistrel::sTimeCode& value) { timecode_ = value; }
  // When the data of the last camera had arrived. Files don't keep it, so their frames have none.
  std::optional<std::chrono::steady_clock::time_point> GetArrival() const { return arrival_; }

  // What a group of camera frames brought.
  enum Content : int {
    kNothing = 0,       // no points and no synchronisation device
    kPoints = 1,        // points, without a synchronisation device
    kRecordingOn = 2,   // a synchronisation device reports its recording input on
    kRecordingOff = 3,  // it reports it off
  };
  // Fills the frame's slots with the blobs that pass the object filter. A camera's slot is the
  // value that was registered for it; cameras without a slot are left out. When a synchronisation
  // device is locked to an external signal, lock_frequency gets its rate in Hz. Gives the device
  // that has reported, too, if there is one.
  Content FromFrameGroup(const Vistrel::FrameGroup& group, std::optional<float>& lock_frequency,
                         const Vistrel::FrameCamera*& device);

  // One frame as a take stores it, its time counted from the start time.
  void Store(CArchive& archive, double start_time) const;
  // Reads a frame of a take of this version (4 and above). Throws when it is damaged.
  void Load(CArchive& archive, int version);
  // The least that a frame takes in such a file, in bytes.
  static size_t LeastSize(int version) { return version >= 9 ? 9 : 8; }

 private:
  // Those who look for a time among a long take's frames touch no more memory than this.
  double time_stamp_ = 0;
  Vistrel::sTimeCode timecode_;
  std::vector<std::unique_ptr<CS2DPointSet>> sets_;
  std::shared_ptr<const C2DCameraTable> cameras_;  // null when the frame doesn't know them
  std::optional<std::chrono::steady_clock::time_point> arrival_;
};
