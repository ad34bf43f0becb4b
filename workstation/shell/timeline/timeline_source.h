#pragma once

// The data that drives the timeline, in frames: the current 2D take or the current 3D take,
// whichever is active, else the greyscale take, else the selected video, else a hundred frames of
// nothing.
struct TimelineSource {
  int total = 100;
  int rate = 100;  // frames per second, at least 1
  // All frames unless a part is marked.
  int first = 0;
  int last = 100;
  bool is_marked = false;
};

TimelineSource GetTimelineSource();

// Keeps the range with the 2D or 3D take that drives the timeline, if one does.
void MarkTimelineSource(int first, int last);

// Whether there is a model, and a 2D take on the timeline to follow it through.
bool CanTrajectorizeTimelineSource();
