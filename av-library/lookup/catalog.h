// The machine's devices, compressors and filters by their friendly names. Names are compared
// exactly, and the first of two equal ones counts.
#pragma once

#include <vector>

#include "av-library/common/gstreamer.h"

namespace mediaweave {

inline constexpr char kH264CodecName[] = "Halvard H264 Codec";

std::vector<std::string> EnumerateVideoInputDevices();
std::vector<std::string> EnumerateAudioInputDevices();
// The video encoders whose output fits into an AVI file.
std::vector<std::string> EnumerateVideoCompressors();
// Whether any of the three lists holds the text.
bool IsDeviceName(const std::string& text);

struct CaptureDevice {
  Ref<GstElement> filter;  // opened; null when there is no such device or it can't be opened
  Ref<GstCaps> capabilities;
};
CaptureDevice FindCaptureDevice(const std::string& name);
CaptureDevice FindAudioCaptureDevice(const std::string& name);
// For threads that look for one again and again: quietly, and as long as the sound server takes.
CaptureDevice AwaitAudioCaptureDevice(const std::string& name);

// Null when there is none.
Ref<GstElement> FindAndCreateCompressionFilter(const std::string& name);
Ref<GstElement> FindFilterByFriendlyName(const std::string& name);

}  // namespace mediaweave
