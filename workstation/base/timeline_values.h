#pragma once

#include <atomic>

#include "workstation/base/app_mode.h"

// What the timeline shows and plays, besides CurrentFrame and TimelineFrameRate. Written on the
// user interface's thread; any thread may read them.

inline std::atomic<float> CurrentTime{0};  // of CurrentFrame, seconds

inline constexpr int kMaxPlaybackSpeed = 250;
inline std::atomic<int> PlaybackSpeed{100};  // ticks per second
inline std::atomic<int> PlaybackStep{1};     // frames per tick

// The frames that playback runs over, both included.
inline std::atomic<int> RangeStart{0};
inline std::atomic<int> RangeEnd{100};

// Playback begins again at the end: of the range, or of the frames that the slider shows.
inline std::atomic<bool> PlaybackLoop{true};
inline std::atomic<bool> LoopVisibleFrames{false};
