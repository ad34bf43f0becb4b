#pragma once

#include <functional>
#include <string>
#include <vector>

class C3DTrackStream;

// What the editor tells about the current take's trajectories; nothing beside another recording.
// A track is a trajectory's index, the unlabelled ones counted behind the others.

struct ListedTrack {
  std::string name;  // with ":" and its model's when the take has several
  std::string model;
  bool is_labelled = false;
};
// By track.
std::vector<ListedTrack> ListTracks();

// A line for each gap of the labelled trajectories, shown or not, but for those near their ends.
std::vector<std::string> ListGaps();

// Under the trajectories' lock. False when there is no such track.
bool LookAtTrack(int track, const std::function<void(const C3DTrackStream&)>& look);
// The edits and searches of "shown" tracks go by this. All tracks for one below 0.
void SetTrackShown(int track, bool shown);
