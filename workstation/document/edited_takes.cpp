#include "workstation/document/edited_takes.h"

#include "workstation/base/app_mode.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/recording_of_take.h"
#include "workstation/doors/doc.h"

namespace {

// Whether the current trajectories were made from the current recording, if there is one.
bool AreOfRecording() {
  if (DocGet2DCurrentTakeIndex() < 0) return true;
  return IsMadeFrom(-1, -1);
}

}  // namespace

C3DTrackStreamArray* GetEditedTakes() {
  C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr || takes->IsActive()) return takes;
  return CurrentAppMode == AppMode::kEdit && AreOfRecording() ? takes : nullptr;
}
