// Frame numbers and times of a video file.
#pragma once

#include "av-library/common/gstreamer.h"

namespace mediaweave {

struct FileTiming {
  int rate = 0;  // frames in `scale` seconds; 0 until a file has been opened
  int scale = 1;
  int32_t frame_count = 100000;
  int32_t last_frame = 100000;
  bool is_counted = false;  // the file itself states the count
  bool is_cut_off = false;  // an AVI file lacks its end
  // By how much a container may have rounded its time stamps, in nanoseconds.
  GstClockTime rounding = 0;

  // From the header of an AVI file, else from the stream that enters `tee` and its duration.
  static FileTiming Read(const std::string& path, GstElement* tee);

  double FrameRate() const { return double(rate) / scale; }
  // A time that lies in this frame, as early as possible.
  GstClockTime StartOf(int64_t frame) const;
  GstClockTime MiddleOf(int64_t frame) const;
  // The frame that begins nearest to the time.
  int32_t FrameAt(GstClockTime time) const;
};

}  // namespace mediaweave
