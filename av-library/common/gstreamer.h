// GStreamer's objects in C++'s manner: owned references, mapped buffers, probes as functions.
#pragma once

#include <gst/gst.h>

#include <functional>
#include <memory>
#include <span>
#include <string>

namespace mediaweave {

struct Unref {
  void operator()(GstCaps* caps) const { gst_caps_unref(caps); }
  void operator()(GstBuffer* buffer) const { gst_buffer_unref(buffer); }
  void operator()(GstSample* sample) const { gst_sample_unref(sample); }
  void operator()(GstEvent* event) const { gst_event_unref(event); }
  void operator()(GstQuery* query) const { gst_query_unref(query); }
  void operator()(void* object) const { gst_object_unref(object); }
};
template <class T>
using Ref = std::unique_ptr<T, Unref>;

// Takes a floating reference, or else adds one.
Ref<GstElement> Hold(GstElement* element);

// Any number of times, on any thread. False when GStreamer can't be used.
bool StartGStreamer();
// To GStreamer's debug log, category "mediaweave".
void DebugOutput(const std::string& text);

// Null when the plug-in isn't installed, which the user is told.
Ref<GstElement> MakeElement(const char* factory, const char* name = nullptr);
Ref<GstElement> MakeCapsFilter(const std::string& caps);
Ref<GstPad> PadOf(GstElement* element, const char* name);
// Frees a text that GLib allocated.
std::string TakeText(char* text);
// What an error message of the bus says.
std::string ErrorTextOf(GstMessage* message);

using Probe = std::function<GstPadProbeReturn(GstPad* pad, GstPadProbeInfo* info)>;
void AddProbe(GstElement* element, const char* pad, int types, Probe probe);
// Every message goes to the handler on the thread that posts it, and none piles up on the bus.
void HandleMessages(GstElement* pipeline, std::function<void(GstMessage*)> handler);

class MappedBuffer {
 public:
  MappedBuffer(GstBuffer* buffer, GstMapFlags flags) : buffer_(buffer) {
    if (!gst_buffer_map(buffer, &map_, flags)) buffer_ = nullptr;
  }
  ~MappedBuffer() {
    if (buffer_) gst_buffer_unmap(buffer_, &map_);
  }
  MappedBuffer(const MappedBuffer&) = delete;
  MappedBuffer& operator=(const MappedBuffer&) = delete;

  // Empty when the buffer can't be mapped.
  std::span<uint8_t> Bytes() const {
    return buffer_ ? std::span(map_.data, map_.size) : std::span<uint8_t>();
  }

 private:
  GstBuffer* buffer_;
  GstMapInfo map_{};
};

// Pictures between the filters: blue, green, red; top row first; rows padded to 4 bytes.
inline constexpr char kPictureCaps[] =
    "video/x-raw, format=BGR, width=[1,16384], height=[1,16384], framerate=[0/1,2147483647/1]";
constexpr int PictureStride(int width) { return (width * 3 + 3) & ~3; }

struct PictureSize {
  int width = 0;
  int height = 0;

  size_t Bytes() const { return size_t(PictureStride(width)) * height; }
  bool operator==(const PictureSize&) const = default;
};
// 0 x 0 for null, or for caps without one size.
PictureSize SizeOf(const GstCaps* caps);

// In units of 100 ns; 0 for no time.
constexpr int64_t ToReferenceTime(GstClockTime time) {
  return GST_CLOCK_TIME_IS_VALID(time) ? int64_t(time / 100) : 0;
}
// Where a time stamp lies in the source, also when that is just before the segment's start.
GstClockTime PositionInSource(const GstSegment& segment, GstClockTime stamp);
// Leaves out what lies before this time in the source.
void BeginAt(GstClockTime start, GstSegment& segment);

}  // namespace mediaweave
