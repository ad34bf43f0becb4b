/*
 * Returns active 3D takes in any mode, and inactive ones only in edit mode with no listed 2D take
 * selected or when IsMadeFrom(-1, -1) holds.
 */
#include "workstation/document/edited_takes.h"

#include "workstation/base/app_mode.h"
#include "workstation/data/trajectories/track_stream_array.h"
#include "workstation/document/recording_of_take.h"
#include "workstation/doors/doc.h"

C3DTrackStreamArray* GetEditedTakes() {
  C3DTrackStreamArray* const takes = CurrentDocument().Get3DTakes();
  if (takes == nullptr || takes->IsActive()) return takes;
  const bool are_of_recording = DocGet2DCurrentTakeIndex() < 0 || IsMadeFrom(-1, -1);
  return CurrentAppMode == AppMode::kEdit && are_of_recording ? takes : nullptr;
}
