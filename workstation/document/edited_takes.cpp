#include "workstation/document/edited_takes.h"

#include <algorithm>
#include <string>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/doors/doc.h"

namespace {

// Whether the current trajectories were made from the current recording, if there is one.
bool AreOfRecording() {
  if (DocGet2DCurrentTakeIndex() < 0) return true;
  const std::string path = TakeFilePath(DocGet3DTakeFilePath(-1));
  if (path.empty()) return DocGet3DTakeTitle(-1) == DocGet2DTakeTitle(-1);
  const std::vector<std::string> names = RecordingNamesOf(path);
  const std::string recording = TakeFilePath(DocGet2DTakeFilePath(-1));
  return std::ranges::find_first_of(names, RecordingNamesOf(recording)) != names.end();
}

}  // namespace

C3DTrackStreamArray* GetEditedTakes() {
  C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr || takes->IsActive()) return takes;
  return CurrentAppMode == AppMode::kEdit && AreOfRecording() ? takes : nullptr;
}
