// The elements behind the simulated cameras.
#pragma once

#include <gst/gst.h>

namespace simulated_video {

enum class Model { kWebcam, kLumora };

const char* NameOf(Model model);
// Whether the trouble folder holds this file.
bool HasTrouble(const char* file);
bool IsPluggedIn(Model model);
// The caller owns both.
GstCaps* FormatsOf(Model model);
GstElement* CreateCamera(Model model, const char* name);

}  // namespace simulated_video
