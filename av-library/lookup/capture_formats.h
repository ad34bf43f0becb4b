// The formats in which a capture device can deliver.
#pragma once

#include <vector>

#include "av-library/common/gstreamer.h"

namespace mediaweave {

// One size and pixel format, at its highest rate.
struct CaptureFormat {
  PictureSize size;
  std::string type;  // as caps, without size and rate
  int rate = 0;      // frames in `scale` seconds
  int scale = 1;

  bool IsJpeg() const { return type.starts_with("image/jpeg"); }
  // "640x480,MEDIATYPE_Video,MEDIASUBTYPE_YUY2"
  std::string Description() const;
  // This format, and failing that the same at whichever rate the device has been set to.
  std::string Caps() const;
};

// The uncompressed and the JPEG formats, in the device's order.
std::vector<CaptureFormat> ListCaptureFormats(const GstCaps* capabilities);
// Moves the largest picture up to 1920 x 1080 with at least 25 frames a second to the front.
void PutBestFormatFirst(std::vector<CaptureFormat>& formats);

}  // namespace mediaweave
