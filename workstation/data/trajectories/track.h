#pragma once

#include <cstdint>

#include "workstation/base/math3d.h"
#include "workstation/data/scene/marker_3d.h"

// Where a marker was at one moment of a take.
struct C3DTrack {
  C3DTrack() = default;
  C3DTrack(float sample_time, const C3DMarker& marker)
      : C3DTrack(sample_time, marker.position, marker.camera_mask) {}
  // Without cameras for a sample that was computed.
  C3DTrack(float sample_time, const CVector3& marker_position, uint32_t cameras = 0)
      : position(marker_position), time(sample_time), camera_mask(cameras) {}

  bool operator==(const C3DTrack&) const = default;

  CVector3 position;         // metres
  float time = 0;            // seconds since the start of the take, never below 0
  uint32_t camera_mask = 0;  // bit n - 1 for camera n, which saw the marker
};

// A run of frames without samples.
struct TrackGap {
  int32_t start = 0;
  int32_t length = 0;  // frames

  int32_t End() const { return start + length; }  // the first frame after it
  bool operator==(const TrackGap&) const = default;
};
