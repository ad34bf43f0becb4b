#include "workstation/document/recording_of_take.h"

#include <algorithm>
#include <string>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/base/log.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/data/takes/take_file_name.h"
#include "workstation/doors/doc.h"

namespace {

// How well their names match, 0 for not at all. A title may end with a bracket, too: "walk (slow)"
// and "walk (fast)" are no two results of one take.
int MatchNames(int take_3d, int take_2d) {
  const std::vector<std::string> names =
      RecordingNamesOf(TakeFilePath(DocGet3DTakeFilePath(take_3d)));
  if (names.empty()) {
    const std::string title = DocGet3DTakeTitle(take_3d), recorded = DocGet2DTakeTitle(take_2d);
    return title == recorded ? 2 : title.starts_with(recorded + "(");
  }
  const std::vector<std::string> recording =
      RecordingNamesOf(TakeFilePath(DocGet2DTakeFilePath(take_2d)));
  if (recording.empty()) return 0;
  if (recording.front() == names.front()) return 3;
  if (recording.front() == names.back()) return 2;
  return recording.back() == names.back();
}

// The 2D take that the trajectories were made from, -1 for none. Among equals it is the current
// one, else the latest.
int FindRecordingOf(int take_3d) {
  int best = DocGet2DCurrentTakeIndex();
  int best_match = best < 0 ? 0 : MatchNames(take_3d, best);
  for (int take = DocGet2DTakeCount() - 1; take >= 0; --take) {
    const int match = MatchNames(take_3d, take);
    if (match <= best_match) continue;
    best = take;
    best_match = match;
  }
  return best_match > 0 ? best : -1;
}

int FindRecordingOfTrajectories() {
  const int take_3d = DocGet3DCurrentTakeIndex();
  return take_3d < 0 ? -1 : FindRecordingOf(take_3d);
}

}  // namespace

std::string GetFileOfPlayedTake() {
  if (!DocIs3DDataActive()) return DocGet2DTakeFilePath(-1);
  const std::string path = DocGet3DTakeFilePath(-1);
  const bool has_recording = DocGet2DCurrentTakeIndex() >= 0 && IsMadeFrom(-1, -1);
  return path.empty() && has_recording ? DocGet2DTakeFilePath(-1) : path;
}

bool IsMadeFrom(int take_3d, int take_2d) {
  const int recording = take_2d < 0 ? DocGet2DCurrentTakeIndex() : take_2d;
  // Mostly the names alone tell that it isn't, without a look at all other recordings.
  return recording >= 0 && MatchNames(take_3d, recording) > 0 &&
         FindRecordingOf(take_3d) == recording;
}

void SelectRecordingOfTrajectories() {
  C2DStreamManager& takes = *CurrentDocument().Get2DTakes();
  const int current = takes.GetCurrentTake();
  const int own = FindRecordingOfTrajectories();
  const int take = own >= 0 ? own : current;
  if (CurrentAppMode == AppMode::kCapture) return takes.SelectTake(take, false);
  if (take < 0 || (take == current && takes.IsPlaying())) return;
  std::string problem;  // The user has asked for the trajectories, which are there.
  if (!takes.ShowWithoutFrames(take) && !takes.LoadTake(take, &problem)) {
    LogWarning("%s", problem.c_str());
  }
}
