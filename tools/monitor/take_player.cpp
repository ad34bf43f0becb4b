#include "tools/monitor/take_player.h"

#include <cstdio>
#include <vector>

#include "tools/monitor/json_line.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/data/stream_manager_2d.h"

namespace {

std::string FrameAsJson(const C2DPointSetArray& frame, const std::vector<C2DCamera>& cameras) {
  JsonLine line;
  for (int slot = 0; slot < static_cast<int>(cameras.size()); ++slot) {
    line.BeginCamera(static_cast<int>(cameras[slot].serial));
    const CS2DPointSet* points = frame.GetAt(slot);
    if (points == nullptr) continue;
    line.SetFrameID(points->frame_id);
    for (const s2DPoint& point : points->points) line.AddBlob(point.x, point.y, point.area);
  }
  return line.Finish(frame.GetTimeStamp());
}

}  // namespace

bool PlayTake(const std::string& path, bool json) {
  C2DStreamManager manager;
  bool complete = false;
  try {
    CMoCapArchive archive(path, CArchive::load);
    complete = manager.Serialize(archive);
  } catch (const ArchiveError& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return false;
  }
  const C2DPointSetArrayStream& take = manager.GetTakeStream();
  const std::vector<C2DCamera> cameras = take.GetCameras();
  if (json) {
    for (int i = 0; i < take.GetCount(); ++i) {
      if (const auto frame = take.GetAt(i))
        std::printf("%s\n", FrameAsJson(*frame, cameras).c_str());
    }
  } else {
    std::printf("%d frames of %zu cameras in %.2f seconds\n", take.GetCount(), cameras.size(),
                take.GetDuration());
  }
  return complete;
}
