#pragma once

namespace simulated_cameras {

// The text of scenes/studio.json.
extern const char kDefaultScene[];

}  // namespace simulated_cameras
