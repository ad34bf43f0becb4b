/*
 * Turns frame groups into text, either one group as a line of JSON or the sums of a period as a
 * few lines for people. Both go through ForEachFrame, which visits the frames of a group in order.
 * Add collects the sums and Report prints them and sets them back to zero.
 */
#include "tools/monitor/statistics.h"

#include <algorithm>

#include "camera-library/core/frame.h"
#include "camera-library/core/frame_camera.h"
#include "camera-library/core/frame_group.h"
#include "tools/monitor/json_line.h"
#include "workstation/base/text.h"

namespace {

// Calls `visit` with every frame of the group.
template <typename Visit>
void ForEachFrame(Vistrel::FrameGroup& group, Visit&& visit) {
  for (int i = 0; i < group.Count(); ++i) {
    // The frame is released right after the visit, so a visitor must copy what it needs and not
    // keep the reference.
    Vistrel::Frame* frame = group.GetFrame(i);
    visit(*frame);
    frame->Release();
  }
}

}  // namespace

std::string GroupAsJson(Vistrel::FrameGroup& group) {
  JsonLine line;
  ForEachFrame(group, [&](const Vistrel::Frame& frame) {
    line.SetFrameID(frame.FrameID());
    line.BeginCamera(frame.GetCamera()->Serial());
    for (int i = 0; i < frame.ObjectCount(); ++i) {
      const Vistrel::cObject& object = *frame.Object(i);
      line.AddBlob(object.X(), object.Y(), object.Area());
    }
  });
  return line.Finish(group.TimeStamp(), group.Mode(), group.TimeSpread());
}

void Statistics::Add(Vistrel::FrameGroup& group) {
  ++groups_;
  if (group.Mode() == Vistrel::FrameGroup::kHardware) ++complete_mode_groups_;
  largest_spread_ = std::max(largest_spread_, group.TimeSpread());
  ForEachFrame(group, [&](Vistrel::Frame& frame) {
    // A name seen for the first time gets an entry of zeros.
    CameraFigures& camera = cameras_[frame.GetCamera()->Name()];
    ++camera.frames;
    camera.objects += frame.ObjectCount();
  });
}

std::string Statistics::Report(double seconds) {
  // The percentage is a whole number rounded down: 2 of 3 groups give 66%.
  std::string text =
      Format("%.1f groups/s, %d%% in step, time spread up to %.1f ms\n", groups_ / seconds,
             groups_ == 0 ? 0 : 100 * complete_mode_groups_ / groups_, largest_spread_ * 1000);
  for (const auto& [name, camera] : cameras_) {
    text += Format("  %-24s %6.1f frames/s %6.1f objects\n", name.c_str(), camera.frames / seconds,
                   static_cast<double>(camera.objects) / camera.frames);
  }
  *this = {};
  return text;
}
