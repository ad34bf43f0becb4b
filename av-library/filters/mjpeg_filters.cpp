/*
 * Wraps the JPEG coder and decoder as GStreamer elements that turn each sample into one of the
 * other kind. A new input type first goes through SetInputType, which prepares for the picture
 * size and names the output type; Transform then relies on that size. TimedLike gives each result
 * the times of its input and puts an empty sample in place of a failed one. The encoder's settings
 * arrive through its property set and go to atomics of the core, so they take effect while frames
 * flow.
 */
#include "av-library/filters/mjpeg_filters.h"

#include <cstring>

#include "av-library/api/ks_property_set.h"
#include "av-library/common/texts.h"

namespace mediaweave {
namespace {

constexpr char kJpegCaps[] = "image/jpeg, width=[1,16384], height=[1,16384]";

// `kind` with the size and the rate of `type`.
Ref<GstCaps> SameVideoAs(const GstCaps* type, const char* kind) {
  const PictureSize size = SizeOf(type);
  // The null goes back through SetInputType, which refuses the type with it.
  if (size.width <= 0) return nullptr;
  // Stays 0/1 if the type names no rate, which in GStreamer means a variable one.
  int rate = 0;
  int scale = 1;
  gst_structure_get_fraction(gst_caps_get_structure(type, 0), "framerate", &rate, &scale);
  Ref<GstCaps> caps(gst_caps_from_string(kind));
  gst_caps_set_simple(caps.get(), "width", G_TYPE_INT, size.width, "height", G_TYPE_INT,
                      size.height, "framerate", GST_TYPE_FRACTION, rate, scale, nullptr);
  return caps;
}

Ref<GstBuffer> TimedLike(const Ref<GstBuffer>& input, Ref<GstBuffer> output) {
  if (!output) output.reset(gst_buffer_new());
  // Offset 0 and size -1 stand for the whole input; for a mere part GStreamer would leave out some
  // of the times.
  gst_buffer_copy_into(output.get(), input.get(), GST_BUFFER_COPY_TIMESTAMPS, 0, -1);
  return output;
}

void TraceSample(const char* label, const Ref<GstBuffer>& sample) {
  // Tested first, so that no text is built for each frame while nobody traces.
  if (!gst_debug_is_active() || _gst_debug_min < GST_LEVEL_INFO) return;
  const SplitTime time = SplitReferenceTime(ToReferenceTime(sample->pts));
  DebugOutput(Format("%s\t%s\t%u\t%u\n", label, GetWallClockText().c_str(), time.seconds,
                     time.microseconds));
}

}  // namespace

void DSMJPEGEncoderFilter::DescribeClass(GstElementClass* element_class) {
  using Self = Element<DSMJPEGEncoderFilter>;
  DescribeElement(element_class, "Corvane MJPEG Encoder", "Codec/Encoder/Video", kPictureCaps,
                  kJpegCaps);
  // The handlers get only the element, and Of finds the C++ object behind it.
  InstallKsPropertySet(
      element_class,
      [](GstElement* element, int id, const void* data, int size) -> gboolean {
        return Self::Of(element).SetProperty(id, data, size);
      },
      [](GstElement* element, int id, void* data, int size) {
        return Self::Of(element).GetProperty(id, data, size);
      });
}

Ref<GstCaps> DSMJPEGEncoderFilter::SetInputType(GstCaps* type) {
  // Starts afresh with each new type: the buffer fits the new size and the stills count from 0
  // again.
  core_.Initialize(SizeOf(type));
  return SameVideoAs(type, "image/jpeg");
}

Ref<GstBuffer> DSMJPEGEncoderFilter::Transform(Ref<GstBuffer> sample) {
  TraceSample("[Encoder In]", sample);
  // The mapping ends with this line, but `jpeg` lies in the core's own buffer. The next Encode
  // overwrites that, hence the copy below.
  const auto jpeg = core_.Encode(MappedBuffer(sample.get(), GST_MAP_READ).Bytes());
  Ref<GstBuffer> coded = TimedLike(
      sample,
      Ref<GstBuffer>(jpeg.empty() ? nullptr : gst_buffer_new_memdup(jpeg.data(), jpeg.size())));
  TraceSample("[Encoder Out]", coded);
  return coded;
}

// False only when `data` is too short: under 4 bytes for the quality, under 1 for a switch.
// Unknown ids are accepted and change nothing.
bool DSMJPEGEncoderFilter::SetProperty(int id, const void* data, int size) {
  if (id == kQuality) {
    int32_t quality;
    if (size < int(sizeof quality)) return false;
    std::memcpy(&quality, data, sizeof quality);
    core_.quality = quality;
  } else if (id == kLogging || id == kStills) {
    if (size < 1) return false;
    (id == kLogging ? core_.logging : core_.stills) = *static_cast<const uint8_t*>(data) != 0;
  }
  return true;
}

// Gives the number of bytes written, 4 for the quality; -1 if they don't fit, and 0 for ids that
// can't be read.
int DSMJPEGEncoderFilter::GetProperty(int id, void* data, int size) const {
  if (id != kQuality) return 0;
  const int32_t quality = core_.quality;
  if (size < int(sizeof quality)) return -1;
  std::memcpy(data, &quality, sizeof quality);
  return sizeof quality;
}

void DSMJPEGDecoderFilter::DescribeClass(GstElementClass* element_class) {
  DescribeElement(element_class, kMJPEGDecoderName, "Codec/Decoder/Video", kJpegCaps, kPictureCaps);
}

Ref<GstCaps> DSMJPEGDecoderFilter::SetInputType(GstCaps* type) {
  // Decode compares this with the size in each JPEG's header and fails if they differ.
  size_ = SizeOf(type);
  return SameVideoAs(type, "video/x-raw, format=BGR");
}

Ref<GstBuffer> DSMJPEGDecoderFilter::Transform(Ref<GstBuffer> sample) {
  return TimedLike(sample, core_.Decode(MappedBuffer(sample.get(), GST_MAP_READ).Bytes(), size_));
}

}  // namespace mediaweave
