#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "camera-library/core/frames/time_code.h"
#include "workstation/base/event.h"
#include "workstation/base/frame_queue.h"
#include "workstation/base/math3d.h"
#include "workstation/data/scene/axis.h"
#include "workstation/data/scene/data_set.h"
#include "workstation/data/scene/data_set_stream.h"
#include "workstation/data/scene/marker_3d.h"

// The markers of one reconstructed frame, or a selection from them, with the geometrical questions
// that tracking, wizards and tools ask. Of markers that answer a question equally well, the first
// one counts. Distances are in metres; a transform, where one is given, is applied to each position
// first.
class C3DMarkerSet : public CDataSet<C3DMarker> {
 public:
  using Marker = std::shared_ptr<C3DMarker>;

  // A new set that shares these markers and has the same time and rays; ranges as in AssignRange.
  std::shared_ptr<C3DMarkerSet> CloneRange(int first = 0, int last = -1) const;

  // That of the live 2D frame which it was made from; set before the frame is shared.
  std::optional<std::chrono::steady_clock::time_point> arrival;
  // That of the 2D frame; set as early.
  Vistrel::sTimeCode timecode;

  // The frame's rays that no marker used, or null.
  std::shared_ptr<CMarkerRaySetList> GetRayList() const;
  void SetRayList(std::shared_ptr<CMarkerRaySetList> rays);

  // With a merge radius, the first marker that isn't farther away takes over the new one's rays
  // instead. Returns the count.
  int AddMarker(Marker marker, std::optional<float> merge_radius = {});
  // AddMarker for each: the same markers, or copies that belong to this set alone.
  int AddMarkers(const C3DMarkerSet& source, std::optional<float> merge_radius = {});
  int AddClones(const C3DMarkerSet& source, std::optional<float> merge_radius = {});
  // AddMarker at a place of the caller's choice; later markers move up.
  int InsertMarker(int index, Marker marker, std::optional<float> merge_radius = {});
  // Removes what lies outside; the bounds themselves are inside.
  void CropToBox(float x_min, float x_max, float y_min, float y_max, float z_min, float z_max);

  // --- Nearest, farthest, at a distance ---

  // Null when none is within the radius.
  Marker FindNearest(const CVector3& point, float radius) const;
  // The same within a kilometre.
  Marker FindNearestAny(const CVector3& point) const;
  // Infinite for an empty set.
  float DistanceToNearest(const CVector3& point) const;
  // The origin for an empty set.
  CVector3 GetCentroid() const;
  // Null when the set is empty.
  Marker FindFarthestFromCentroid() const;
  // The marker whose distance to the point comes nearest to the wanted one; null when none differs
  // by at most the tolerance, a fraction of the wanted distance.
  Marker FindAtDistance(const CVector3& point, float squared_distance, float tolerance) const;
  // Fills the set with both markers of every pair at this distance. Returns the number of pairs.
  int FindPairsAtDistance(C3DMarkerSet& pairs, float squared_distance, float tolerance) const;
  // The largest squared distance between two markers, and their indices; -1 for fewer than two.
  float GetMaxPairDistance(int* first = nullptr, int* second = nullptr) const;

  // --- Into other sets ---
  // The markers are shared. The target keeps what it has, but at most `keep` markers in all, and
  // its count is returned.

  // Highest coordinate first; equal ones in the order of this set.
  int SortByAxisDescending(C3DMarkerSet& target, Axis axis, int keep,
                           const CMatrix4* transform = nullptr) const;
  int SortByAxisAscending(C3DMarkerSet& target, Axis axis, int keep,
                          const CMatrix4* transform = nullptr) const;
  // Farthest from the endless line through a and b first.
  int SortByLineDistance(C3DMarkerSet& target, int keep, const CVector3& a,
                         const CVector3& b) const;
  // Appends the markers on the side of the normal to one set, those on the plane and behind it to
  // the other.
  void SplitByPlane(C3DMarkerSet& above, C3DMarkerSet& below, const CPlane& plane,
                    const CMatrix4* transform = nullptr) const;

  // This set becomes those markers of the source that are members, the other set the rest.
  void SplitByMembership(const C3DMarkerSet& source, const C3DMarkerSet& members,
                         C3DMarkerSet& others);

  // --- Order within the set ---

  void SortCopyOf(const C3DMarkerSet& source, Axis axis, const CMatrix4* transform = nullptr);
  // Equal coordinates keep their order.
  void InsertionSortByAxis(Axis axis, bool descending, const CMatrix4* transform = nullptr);
  // Nearest first, from index first to last, both included; to the end when last is -1.
  void QuickSortByDistance(const CVector3& point, int first = 0, int last = -1);

  // --- Neighbours: markers that follow each other in the set ---

  // The index in front of the largest gap; 0 with fewer than three markers.
  int GetMaxNeighbourGap(Axis axis) const;
  // Between markers i and i + 1; 0 when there is no such pair.
  float GetNeighbourGap(Axis axis, int i) const;
  // The index in front of the first marker that lies beyond the value: -1 when that is the first
  // one or the set is empty, and the last index when there is none.
  int FindAxisPosition(Axis axis, float value) const;
  float GetAxisValue(int index, Axis axis, const CMatrix4* transform = nullptr) const;

 private:
  // Under the lock. False when no marker is near enough to take over its rays.
  bool MergeIntoNeighbour(const C3DMarker& marker, float radius);

  std::shared_ptr<CMarkerRaySetList> ray_list_;  // under the lock
};

// The target becomes the `keep` markers of the source that are nearest to the point, nearest first.
// Returns their number.
int SortMarkersByDistance(C3DMarkerSet& target, const C3DMarkerSet& source, const CVector3& point,
                          int keep);

// The document's reconstructed frames, also those in which nothing was found. The current one tells
// everybody which markers there are now.
class C3DMarkerSetStream : public CDataSetStream<C3DMarkerSet> {
 public:
  C3DMarkerSetStream() : CDataSetStream(100) {}

  // AddFrame, then the event. Returns the current index.
  int AddFrameAndSignal(Frame frame);

  // For whoever needs each frame as soon as it is there. The event wakes one thread only, and is
  // the tracker's, as are the frames that wait.
  CEvent& GetNewFrameEvent() { return new_frame_event_; }
  FrameQueue<C3DMarkerSet>& GetNewFrames() { return new_frames_; }
  // Of all frames until now; it never goes back.
  uint64_t GetTotal() const;
  // The total as soon as it is above the given one, or when the time has passed.
  uint64_t WaitForNewer(uint64_t total, std::chrono::milliseconds timeout) const;

 private:
  CEvent new_frame_event_;
  FrameQueue<C3DMarkerSet> new_frames_{"Tracking"};
  mutable std::mutex total_lock_;
  mutable std::condition_variable total_changed_;
  uint64_t total_ = 0;  // under its lock
};
