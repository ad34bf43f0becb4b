#pragma once

#include <functional>

// How 2D takes become 3D takes.
struct TrajectorizeOptions {
  // Frames per second; the take's own for 0, and never more. At a lower one all frames are tracked,
  // and the samples lie between them where they must.
  int frame_rate = 0;
  bool fill_gaps = false;
  int maximum_gap = 50;    // frames; longer ones stay open
  int shortest_run = 5;    // frames; see C3DTrackStreamArray::ApplyToUnlabeled
  float distance = 0.03F;  // metres that an unlabelled marker may move from frame to frame
  bool save = true;        // each 3D take beside its 2D take, under a name that is free
};

// What the two values mean stands behind each.
enum class ProgressMessage : int {
  kRange = 3474,     // the lowest and the highest position, for the take that follows
  kPosition = 3475,  // the index of the 2D take, the position
  kDone = 3476,      // 1 when every take was trajectorized, else 0; always the last message
};

// Whoever shows how trajectorizing gets on, usually a progress dialog. It stays until it was told
// kDone, or has cancelled.
class TrajectorizeProgress {
 public:
  virtual ~TrajectorizeProgress() = default;

  // Called on the user interface's thread.
  virtual void OnProgress(ProgressMessage message, int first, int second) = 0;
  // Called on any thread. Has the function called later on the user interface's, in the order of
  // posting.
  virtual void Post(std::function<void()> function) = 0;
};
