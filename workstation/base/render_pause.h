#pragma once

#include <atomic>

// No frame is drawn while it is set. It is raised while 3D data is being deleted.
inline std::atomic<bool> RenderPaused{false};
