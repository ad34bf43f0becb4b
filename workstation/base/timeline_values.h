#pragma once

#include <atomic>

// What the timeline shows and plays. Any thread may read these. Only the timeline writes them, on
// the user interface's thread, and a program without windows that plays takes itself.

inline std::atomic<int> CurrentFrame{0};
inline std::atomic<float> CurrentTime{0};        // of CurrentFrame, seconds
inline std::atomic<int> TimelineFrameRate{100};  // of the data that drives the timeline

inline constexpr int kMaxPlaybackSpeed = 250;
inline std::atomic<int> PlaybackSpeed{100};  // ticks per second
inline std::atomic<int> PlaybackStep{1};     // frames per tick

// The frames that playback runs over, both included.
inline std::atomic<int> RangeStart{0};
inline std::atomic<int> RangeEnd{100};

// Playback begins again at the end: of the range, or of the frames that the slider shows.
inline std::atomic<bool> PlaybackLoop{true};
inline std::atomic<bool> LoopVisibleFrames{false};
