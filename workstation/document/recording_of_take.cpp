#include "workstation/document/recording_of_take.h"

#include <algorithm>
#include <string>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/base/log.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/document/images_of_take.h"
#include "workstation/document/scene_video_of_take.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"

std::string GetFileOfPlayedTake() {
  if (!DocIs3DDataActive()) return DocGet2DTakeFilePath(-1);
  const std::string path = DocGet3DTakeFilePath(-1);
  const bool has_recording = DocGet2DCurrentTakeIndex() >= 0 && IsMadeFrom(-1, -1);
  return path.empty() && has_recording ? DocGet2DTakeFilePath(-1) : path;
}

bool IsMadeFrom(int take_3d, int take_2d) {
  const std::string path = TakeFilePath(DocGet3DTakeFilePath(take_3d));
  if (path.empty()) {
    const std::string title = DocGet3DTakeTitle(take_3d), recorded = DocGet2DTakeTitle(take_2d);
    return title == recorded || title.starts_with(recorded + "(");
  }
  const std::vector<std::string> names = RecordingNamesOf(path);
  const std::string recording = TakeFilePath(DocGet2DTakeFilePath(take_2d));
  return std::ranges::find_first_of(names, RecordingNamesOf(recording)) != names.end();
}

void SelectRecordingOfTrajectories() {
  C2DStreamManager* const takes = CurrentDocument().Get2DTakes();
  const int take_3d = DocGet3DCurrentTakeIndex();
  const int current = DocGet2DCurrentTakeIndex();
  if (takes == nullptr || take_3d < 0 || (current >= 0 && IsMadeFrom(take_3d, current))) return;
  int take = DocGet2DTakeCount() - 1;
  while (take >= 0 && !IsMadeFrom(take_3d, take)) --take;
  if (take < 0) return;
  if (CurrentAppMode != AppMode::kEdit) return takes->SelectTake(take, false);
  std::string problem;  // The user has asked for the trajectories, which are there.
  if (!takes->LoadTake(take, &problem)) LogWarning("%s", problem.c_str());
  GetHost().RefreshViews(CurrentAppMode);
  NoteChange(Change::kCalibrations);
}

void DocFollowPlayedTake() {
  // While capturing, a 2D take is only chosen to be played later.
  if (DocIs3DDataActive()) {
    SelectRecordingOfTrajectories();
  } else if (CurrentAppMode != AppMode::kEdit) {
    return;
  }
  SelectSceneVideoOfCurrentTake();
  SelectImagesOfCurrentTake();
}
