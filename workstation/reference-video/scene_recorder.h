#pragma once

#include <memory>

class SceneVideo;

// Plays and records the document's current video camera with the marker cameras: see
// scene_video.h.
// From the first on, what the video library has to tell the user goes to the host.
std::unique_ptr<SceneVideo> MakeSceneRecorder();

// Whether the video library's messages reach the user or only the log, for those who tell of a
// failure themselves.
void ShowLibraryMessages(bool on);
