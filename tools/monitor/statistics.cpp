#include "tools/monitor/statistics.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "camera-library/core/frame.h"
#include "camera-library/core/frame_camera.h"
#include "camera-library/core/frame_group.h"

namespace {

constexpr int kFrameIDMask = 0xFFFFFF;

void Append(std::string& text, const char* format, ...) {
  char buffer[256];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(buffer, sizeof(buffer), format, arguments);
  va_end(arguments);
  text += buffer;
}

// Calls `visit` with every frame of the group.
template <typename Visit>
void ForEachFrame(Vistrel::FrameGroup& group, Visit&& visit) {
  for (int i = 0; i < group.Count(); ++i) {
    Vistrel::Frame* frame = group.GetFrame(i);
    visit(*frame);
    frame->Release();
  }
}

}  // namespace

std::string GroupAsJson(Vistrel::FrameGroup& group) {
  std::string cameras;
  int frame_id = 0;
  ForEachFrame(group, [&](Vistrel::Frame& frame) {
    frame_id = frame.FrameID() & kFrameIDMask;
    Append(cameras, "%s\"%d\": [", cameras.empty() ? "" : ", ", frame.GetCamera()->Serial());
    for (int i = 0; i < frame.ObjectCount(); ++i) {
      const Vistrel::cObject& object = *frame.Object(i);
      Append(cameras, "%s[%.4f, %.4f, %.2f]", i == 0 ? "" : ", ", object.X(), object.Y(),
             object.Area());
    }
    cameras += "]";
  });
  std::string line;
  Append(line, "{\"frame\": %d, \"mode\": %d, \"time\": %.9f, \"spread\": %.6f, \"cameras\": {",
         frame_id, group.Mode(), group.TimeStamp(), group.TimeSpread());
  return line + cameras + "}}";
}

void Statistics::Add(Vistrel::FrameGroup& group) {
  ++groups_;
  if (group.Mode() == Vistrel::FrameGroup::kHardware) ++complete_mode_groups_;
  largest_spread_ = std::max(largest_spread_, group.TimeSpread());
  ForEachFrame(group, [&](Vistrel::Frame& frame) {
    CameraFigures& camera = cameras_[frame.GetCamera()->Name()];
    ++camera.frames;
    camera.objects += frame.ObjectCount();
  });
}

std::string Statistics::Report(double seconds) {
  std::string text;
  Append(text, "%.1f groups/s, %d%% in step, time spread up to %.1f ms\n", groups_ / seconds,
         groups_ == 0 ? 0 : 100 * complete_mode_groups_ / groups_, largest_spread_ * 1000);
  for (const auto& [name, camera] : cameras_) {
    Append(text, "  %-24s %6.1f frames/s %6.1f objects\n", name.c_str(), camera.frames / seconds,
           static_cast<double>(camera.objects) / camera.frames);
  }
  *this = {};
  return text;
}
