#pragma once

class QKeyEvent;

// How keys in any window steer the main window's timeline. Without one, and outside edit mode, the
// functions do nothing. For the user interface's thread.

enum class PlayDirection { kForward, kBackward };

// Plays in that direction, or stops when it does so already.
void TogglePlayback(PlayDirection direction);
// Stops, and moves by one frame.
void StepTimeline(PlayDirection direction);
// For a window that has the arrow keys to spare: Left and Right step when they are pressed, Up and
// Down play when they are released. False for any other event.
bool SteerTimeline(const QKeyEvent& event);

// The timeline's side of the functions above.
class TimelineAccess {
 public:
  virtual ~TimelineAccess() = default;
  virtual void TogglePlayback(PlayDirection direction) = 0;
  virtual void Step(PlayDirection direction) = 0;
};
// Null when it is gone.
void SetMainTimeline(TimelineAccess* timeline);
