/*
 * Plays a take frame by frame: it finds the markers of each frame, tracks the models on them, and
 * prints a line of JSON or adds to figures that are printed at the end. Models, take and
 * calibration are loaded into the document first, since the tracker and the marker search work
 * from what it then holds.
 */
#include "tools/monitor/take_player.h"

#include <chrono>
#include <cstdio>
#include <thread>
#include <vector>

#include "tools/common/calibration.h"
#include "tools/monitor/following.h"
#include "tools/monitor/frame_markers.h"
#include "tools/monitor/json_line.h"
#include "tools/monitor/model_figures.h"
#include "tools/monitor/options.h"
#include "workstation/base/timeline_values.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/streaming/streaming.h"

namespace {

// Goes to the frame, as whoever looks at the take does. Frames of old takes may share one time, and
// then only the last of them is to be seen.
FrameMarkers::Answer SeekMarkers(FrameMarkers& markers, const C2DPointSetArray& frame) {
  // Of several frames with one time the document shows a single one. The comparison of addresses
  // tells whether it is this frame; the markers of the others are found anew.
  DocSetPlaybackTime(frame.GetTimeStamp());
  return DocGet2DCurrentFrame().get() == &frame ? markers.Of(&frame) : markers.FindAnew(frame);
}

}  // namespace

bool PlayTake(const Options& options) {
  CMoCapDoc document;
  const StreamingLifetime streaming;
  UseModels(document, options);
  document.LoadFile(options.play);
  if (!options.calibration.empty()) UseCalibration(document, options.calibration);
  ModelTracker tracker(CopyModels());
  if (!StartFollowing(options)) return false;

  const C2DPointSetArrayStream& take = document.Get2DTakes()->GetTakeStream();
  const std::vector<C2DCamera> cameras = take.GetCameras();
  FrameMarkers markers;
  int marker_count = 0;
  ModelFigures model_figures;
  TimelineFrameRate = take.GetFrameRate();  // by which the stream counts
  PlaybackSpeed = take.GetFrameRate();
  const auto start = std::chrono::steady_clock::now();
  for (const auto& frame : take.GetAll()) {
    if (options.stream) {  // clients expect frames as they were taken
      // Time stamps count from the start of the loop, so a frame of 2.5 s waits until 2.5 s after
      // it. Because the wait is until a fixed moment, slow frames don't add up to a delay.
      std::this_thread::sleep_until(start + std::chrono::duration<double>(frame->GetTimeStamp()));
    }
    FrameMarkers::Answer answer;
    // Without this the answer stays empty, and the tracking below is skipped too.
    if (markers.AreThereAny()) answer = SeekMarkers(markers, *frame);
    if (answer.markers != nullptr) marker_count += answer.markers->GetCount();
    FrameBones bones;
    if (answer.markers != nullptr && DocGetSkeletonCount() > 0) {
      tracker.Track(*answer.markers);
      bones = tracker.GetBones();
      model_figures.Add(*bones);
    }
    if (options.json) {
      std::printf("%s\n", FrameAsJson(*frame, cameras, answer.markers.get(), bones).c_str());
    }
  }
  // Leaves before the figures, so that they don't mix with the lines of JSON.
  if (options.json) return true;
  std::printf("%d frames of %zu cameras in %.2f seconds\n", take.GetCount(), cameras.size(),
              take.GetDuration());
  // An empty take would divide by zero.
  if (markers.AreThereAny() && !take.IsEmpty()) {
    std::printf("%.1f markers\n", static_cast<double>(marker_count) / take.GetCount());
  }
  std::fputs(model_figures.Report().c_str(), stdout);
  return true;
}
