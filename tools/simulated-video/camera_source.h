// The elements behind the simulated cameras.
#pragma once

#include <gst/gst.h>

namespace simulated_video {

enum class Model { kWebcam, kLumora };

const char* NameOf(Model model);
bool IsPluggedIn(Model model);
// The caller owns both.
GstCaps* FormatsOf(Model model);
GstElement* CreateCamera(Model model, const char* name);

}  // namespace simulated_video
