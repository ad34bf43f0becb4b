#pragma once

#include <atomic>
#include <cstdint>

// What the whole program may want to know about the capture. Any thread may read these.

// The cameras were started for capturing. Changed by StartStopAllCameras only.
inline std::atomic<bool> CamerasRunning{false};

// The frames per second that the cameras were last set to.
inline std::atomic<int> CaptureFrameRate{100};

// Whether the scene's video sources play while the cameras run, and whether they record with takes.
inline std::atomic<bool> ScenePreviewEnabled{true};
inline std::atomic<bool> SceneVideoRecordingEnabled{true};

// What the camera windows draw of a calibration wand.
enum class WandOverlay : int {
  kOff = 0,
  kPath = 1,
  kCapturing = -1,
  kThreeMarkers = 3,
};
inline std::atomic<WandOverlay> WandOverlayMode{WandOverlay::kOff};
// The camera windows mark frames by whether they have this many objects; -1 for not at all.
inline std::atomic<int> ExpectedObjectCount{-1};

// Numbers the frames that are streamed while capturing.
inline std::atomic<int32_t> StreamedFrameNumber{0};
// With the flag, the next caller gets the next number.
inline int32_t GetStreamFrameNumber(bool advance) {
  return StreamedFrameNumber.fetch_add(advance ? 1 : 0);
}
inline void ResetStreamFrameNumber() { StreamedFrameNumber = 0; }
