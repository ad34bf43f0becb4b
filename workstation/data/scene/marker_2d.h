#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "workstation/base/event.h"
#include "workstation/data/scene/data_set_stream.h"
#include "workstation/data/scene/scene_item.h"

class CMoCapArchive;

// A centroid in a camera's image.
class C2DMarker : public CData {
 public:
  C2DMarker() = default;
  C2DMarker(int32_t id, float pixel_x, float pixel_y) : CData(id), x(pixel_x), y(pixel_y) {}
  SceneItemType GetTypeCode() const override { return SceneItemType::k2DMarker; }

  float x = 0;  // pixels
  float y = 0;  // pixels
};

// What one camera saw in one frame. It is filled by one thread and only read once it is in a
// stream.
class C2DMarkerSet {
 public:
  // Drops all markers and makes room for n.
  void Reserve(int n);
  // False when there is no more room.
  bool AddMarker(int32_t id, float x, float y);
  // A set of its own with the markers from first up to, but not including, last; all from first
  // when last is negative.
  std::shared_ptr<C2DMarkerSet> CloneRange(int first = 0, int last = -1) const;

  int GetCount() const { return static_cast<int>(markers_.size()); }
  const std::vector<C2DMarker>& GetMarkers() const { return markers_; }

  // Seconds.
  float GetTimeStamp() const { return time_stamp_; }
  void SetTimeStamp(float value) { time_stamp_ = value; }

  int32_t camera_index = -1;

 private:
  std::vector<C2DMarker> markers_;
  size_t room_ = 0;
  float time_stamp_ = 0;
};

// The recorded markers of one camera. Playing them back feeds them to the reconstruction.
class C2DMarkerSetStream : public CDataSetStream<C2DMarkerSet> {
 public:
  C2DMarkerSetStream() : CDataSetStream(100) {}

  // False unless in playback. Forward in time, the reconstruction gets the frame at this time, or
  // no points when there is none near enough. Backward it gets nothing.
  bool SeekTime(float time) override;
  // Returns the engine's frame counter; 0 when it didn't take the frame.
  int FeedReconstruction(const C2DMarkerSet& set);
  // Nothing while the stream is disabled.
  void SignalNewFrame();
  CEvent& GetNewFrameEvent() { return new_frame_event_; }

  // Loading makes the camera known to the document when it isn't, and changes to playback; the
  // archive says whether the frames are wanted or only passed over. Throws an ArchiveError; the
  // stream then keeps the frames that it had.
  void Serialize(CMoCapArchive& archive);

  int32_t camera_id = 0;      // its serial number
  int32_t camera_number = 0;  // on the camera's display
  int32_t image_width = 0;    // pixels
  int32_t image_height = 0;   // pixels
  int32_t stored_frames = 0;  // in the file last written or read

 private:
  void Store(CMoCapArchive& archive);
  void Load(CMoCapArchive& archive);
  void MakeCameraKnown() const;

  CEvent new_frame_event_;
  float last_seek_time_ = 0;  // seconds
};
