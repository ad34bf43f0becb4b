#pragma once

#include <atomic>

// What the workstation is doing: looking at its cameras, or playing and editing takes.
enum class AppMode : int { kCapture = 0, kEdit = 1 };
// Changed by SetAppMode only.
inline std::atomic<AppMode> CurrentAppMode{AppMode::kCapture};

// How large a volume the cameras look at.
enum class CaptureSpace : int { kFullBody = 0, kFacial = 1 };
inline std::atomic<CaptureSpace> CurrentCaptureSpace{CaptureSpace::kFullBody};
