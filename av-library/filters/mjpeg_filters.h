// The Motion-JPEG codec as two filters. A frame that fails gives a sample of length 0, and the
// stream goes on.
#pragma once

#include "av-library/filters/element.h"
#include "av-library/filters/mjpeg_codec.h"

namespace mediaweave {

inline constexpr char kMJPEGCodecName[] = "Corvane MJPEG Codec";
inline constexpr char kMJPEGDecoderName[] = "Corvane MJPEG Decoder";

class DSMJPEGEncoderFilter : public TransformFilter {
 public:
  // Its kernel-streaming properties.
  enum Property { kQuality = 31, kLogging = 32, kStills = 33 };

  static constexpr char kTypeName[] = "MediaweaveMJPEGEncoder";
  static void DescribeClass(GstElementClass* element_class);
  explicit DSMJPEGEncoderFilter(GstElement* element) : TransformFilter(element) {}

 private:
  Ref<GstCaps> SetInputType(GstCaps* type) override;
  Ref<GstBuffer> Transform(Ref<GstBuffer> sample) override;
  bool SetProperty(int id, const void* data, int size);
  int GetProperty(int id, void* data, int size) const;

  MJPEGEncoderCore core_;
};

class DSMJPEGDecoderFilter : public TransformFilter {
 public:
  static constexpr char kTypeName[] = "MediaweaveMJPEGDecoder";
  static void DescribeClass(GstElementClass* element_class);
  explicit DSMJPEGDecoderFilter(GstElement* element) : TransformFilter(element) {}

  // Before the first frame.
  void DisableLog() { core_.logging = false; }

 private:
  Ref<GstCaps> SetInputType(GstCaps* type) override;
  Ref<GstBuffer> Transform(Ref<GstBuffer> sample) override;

  MJPEGDecoderCore core_;
  PictureSize size_;
};

}  // namespace mediaweave
