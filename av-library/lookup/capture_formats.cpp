/*
 * Turns a device's caps into a plain list of formats and picks the one to offer first.
 * ListCaptureFormats splits the caps into single alternatives, fixes what is still a range, and
 * merges entries that differ in nothing but the rate. A format's type text is itself valid caps,
 * from which Description and Caps build their results.
 */
#include "av-library/lookup/capture_formats.h"

#include <algorithm>

#include "av-library/common/graph_helpers.h"
#include "av-library/common/texts.h"

namespace mediaweave {
namespace {

double FramesPerSecond(const CaptureFormat& format) { return double(format.rate) / format.scale; }

// A capture card may offer ranges; of those the full picture counts.
CaptureFormat FormatOf(GstStructure* capability) {
  // A range gives its value nearest to the wish, so 160 to 4096 becomes 1920; a fixed size stays
  // as it is.
  gst_structure_fixate_field_nearest_int(capability, "width", 1920);
  gst_structure_fixate_field_nearest_int(capability, "height", 1080);
  // No usual rate reaches 1000, so a range yields its highest: 1 to 60 gives 60.
  gst_structure_fixate_field_nearest_fraction(capability, "framerate", 1000, 1);
  CaptureFormat format;
  gst_structure_get_int(capability, "width", &format.size.width);
  gst_structure_get_int(capability, "height", &format.size.height);
  gst_structure_get_fraction(capability, "framerate", &format.rate, &format.scale);
  format.type = gst_structure_get_name(capability);
  if (const char* pixels = gst_structure_get_string(capability, "format")) {
    format.type += Format(", format=%s", pixels);
  }
  return format;
}

}  // namespace

std::string CaptureFormat::Description() const {
  const Ref<GstCaps> caps(gst_caps_from_string(type.c_str()));
  const MediaTypeNames names = GetMediaTypeNames(gst_caps_get_structure(caps.get(), 0));
  return Format("%dx%d,%s,%s", size.width, size.height, names.major.c_str(), names.subtype.c_str());
}

std::string CaptureFormat::Caps() const {
  const std::string sized =
      Format("%s, width=%d, height=%d", type.c_str(), size.width, size.height);
  return Format("%s, framerate=%d/%d; %s", sized.c_str(), rate, scale, sized.c_str());
}

std::vector<CaptureFormat> ListCaptureFormats(const GstCaps* capabilities) {
  std::vector<CaptureFormat> formats;
  if (!capabilities) return formats;
  // Normalizing expands lists into one structure for each combination. It consumes its argument,
  // hence the copy.
  const Ref<GstCaps> single(gst_caps_normalize(gst_caps_copy(capabilities)));
  for (unsigned i = 0; i < gst_caps_get_size(single.get()); ++i) {
    GstStructure* capability = gst_caps_get_structure(single.get(), i);
    const CaptureFormat format = FormatOf(capability);
    if (format.size.width <= 0 || format.size.height <= 0) continue;
    if (!format.IsJpeg() && !gst_structure_has_name(capability, "video/x-raw")) continue;
    const auto same = std::ranges::find_if(formats, [&](const CaptureFormat& other) {
      return other.size == format.size && other.type == format.type;
    });
    if (same == formats.end()) {
      formats.push_back(format);
    } else if (FramesPerSecond(format) > FramesPerSecond(*same)) {
      *same = format;
    }
  }
  return formats;
}

void PutBestFormatFirst(std::vector<CaptureFormat>& formats) {
  // Formats that don't suit count as 0, and the first of equals wins, so the order stays when none
  // suits.
  const auto best = std::ranges::max_element(formats, {}, [](const CaptureFormat& format) {
    const bool suits =
        format.size.width <= 1920 && format.size.height <= 1080 && FramesPerSecond(format) >= 25;
    return suits ? format.size.width * format.size.height : 0;
  });
  // The others keep their order: A, B, C with C as the best becomes C, A, B. An empty list has no
  // best.
  if (best != formats.end()) std::rotate(formats.begin(), best, best + 1);
}

}  // namespace mediaweave
