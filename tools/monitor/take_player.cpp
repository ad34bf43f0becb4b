#include "tools/monitor/take_player.h"

#include <cstdio>
#include <vector>

#include "tools/common/calibration.h"
#include "tools/monitor/frame_markers.h"
#include "tools/monitor/json_line.h"
#include "tools/monitor/options.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/document/mocap_doc.h"

namespace {

// Goes to the frame, as whoever looks at the take does. Frames of old takes may share one time, and
// then only the last of them is to be seen.
FrameMarkers::Answer SeekMarkers(FrameMarkers& markers, const C2DPointSetArray& frame) {
  DocSetPlaybackTime(frame.GetTimeStamp());
  return DocGet2DCurrentFrame().get() == &frame ? markers.Of(&frame) : markers.FindAnew(frame);
}

}  // namespace

void PlayTake(const Options& options) {
  CMoCapDoc document;
  document.LoadFile(options.play);
  if (!options.calibration.empty()) UseCalibration(document, options.calibration);

  const C2DPointSetArrayStream& take = document.Get2DTakes()->GetTakeStream();
  const std::vector<C2DCamera> cameras = take.GetCameras();
  FrameMarkers markers;
  int marker_count = 0;
  for (const auto& frame : take.GetAll()) {
    FrameMarkers::Answer answer;
    if (markers.AreThereAny()) answer = SeekMarkers(markers, *frame);
    if (answer.markers != nullptr) marker_count += answer.markers->GetCount();
    if (options.json) {
      std::printf("%s\n", FrameAsJson(*frame, cameras, answer.markers.get()).c_str());
    }
  }
  if (options.json) return;
  std::printf("%d frames of %zu cameras in %.2f seconds\n", take.GetCount(), cameras.size(),
              take.GetDuration());
  if (markers.AreThereAny() && !take.IsEmpty()) {
    std::printf("%.1f markers\n", static_cast<double>(marker_count) / take.GetCount());
  }
}
