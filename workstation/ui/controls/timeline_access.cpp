/*
 * Passes play and step commands from keys to the one timeline that is registered. Commands are
 * dropped while there is none or the mode isn't edit.
 */
#include "workstation/ui/controls/timeline_access.h"

#include <QKeyEvent>

#include "workstation/base/app_mode.h"

namespace {

// Not owned: whoever registers a timeline must set null before destroying it.
TimelineAccess* main_timeline = nullptr;

bool CanTimelinePlay() { return main_timeline != nullptr && CurrentAppMode == AppMode::kEdit; }

}  // namespace

void SetMainTimeline(TimelineAccess* timeline) { main_timeline = timeline; }

void TogglePlayback(PlayDirection direction) {
  if (CanTimelinePlay()) main_timeline->TogglePlayback(direction);
}

void StepTimeline(PlayDirection direction) {
  if (CanTimelinePlay()) main_timeline->Step(direction);
}

bool SteerTimeline(const QKeyEvent& event) {
  const int key = event.key();
  const auto direction = key == Qt::Key_Right || key == Qt::Key_Down ? PlayDirection::kForward
                                                                     : PlayDirection::kBackward;
  if (key == Qt::Key_Left || key == Qt::Key_Right) {
    // A held key steps again with each repeated press. The release is claimed too, though it does
    // nothing.
    if (event.type() == QEvent::KeyPress) StepTimeline(direction);
    return true;
  }
  if (key != Qt::Key_Up && key != Qt::Key_Down) return false;
  // A held key also sends repeated releases, which would switch playback on and off.
  if (event.type() == QEvent::KeyRelease && !event.isAutoRepeat()) TogglePlayback(direction);
  return true;
}
