// Tells GStreamer how the pixels of a file's uncompressed pictures really lie.
#pragma once

#include <gst/video/video.h>

#include "av-library/filters/element.h"

namespace mediaweave {

class PictureLayout : public TransformFilter {
 public:
  static constexpr char kTypeName[] = "MediaweavePictureLayout";
  static void DescribeClass(GstElementClass* element_class);
  explicit PictureLayout(GstElement* element);

 private:
  Ref<GstCaps> SetInputType(GstCaps* type) override;
  GstFlowReturn Receive(Ref<GstBuffer> picture) override;
  Ref<GstBuffer> Transform(Ref<GstBuffer> picture) override { return picture; }

  GstVideoInfo layout_;
};

}  // namespace mediaweave
