#pragma once

// Keeps the capture whole, and says truly how it is. For the user interface's thread.

// Active cameras that have fallen out and are back get their places again, with their settings and
// their masks, also in a running take.
void TakeBackReturnedCameras();

// Shows in the status bar what the cameras do. The state of StatusPane::kCameras also counts, in
// steps of kMissingCamera, the running cameras that don't deliver, up to 255. When it is one, its
// number follows in steps of kMissingNumber.
inline constexpr int kMissingCamera = 0x100;
inline constexpr int kMissingNumber = 0x10000;
void ShowCameraStatus();

// To be called often while the cameras run: takes returned cameras back and keeps the status bar
// true.
void WatchCapture();
