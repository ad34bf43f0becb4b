#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "tools/simulated-cameras/camera_model.h"
#include "tools/simulated-cameras/face.h"
#include "tools/simulated-cameras/person.h"
#include "tools/simulated-cameras/solids.h"
#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

// Frame numbers count modulo this.
inline constexpr std::uint32_t kFrameNumbers = 1u << 24;

struct SceneCamera {
  std::uint32_t serial = 0;  // as hosts know it: a bar's imagers 1 and 2 have bit 31 and bit 30 set
  std::uint8_t revision = 11;
  CameraModel model;

  // What only USB cameras have.
  std::uint8_t product_line = 0;  // tells the products of revision 4 apart
  std::uint8_t sub_model = 0;
  std::uint32_t hub = 0;   // the serial of the one it hangs on; 0 when it hangs on the computer
  int imager = 0;          // of a bar, 0 to 2
  Bytes stored_file = {};  // in a bar's storage

  bool IsUsb() const;
  // Of a USB device: the same for all imagers of a bar.
  std::uint32_t DeviceSerial() const { return serial & 0xFFFFFF; }
};

// One that films the scene. Its lens has no distortion.
struct SceneVideoCamera {
  std::uint32_t serial = 0;  // 0 for an ordinary webcam
  bool calibrated = false;   // the scene's project has its calibration from the start
  CameraModel model;
};

// A synchronisation hub for USB cameras.
struct SceneHub {
  std::uint32_t serial = 0;
  std::uint8_t revision = 13;
  std::uint8_t sub_model = 0;
};

// Markers that keep their distances: a rigid body, a wand, or a single stray point.
// Along each axis the body sways as often per loop as cycles says, and it tumbles around its own
// origin with the given number of turns.
struct Body {
  std::vector<Vector3> markers;
  Vector3 centre;
  Vector3 reach;         // metres to either side of the centre
  int cycles[3] = {};    // per loop
  double phase[3] = {};  // of the cycles, 0 to 1
  int turns[3] = {};     // per loop, about x, y and z
  // What hides markers behind it, around the body's origin; nothing when empty.
  std::optional<Capsule> solid = {};

  Vector3 OriginAt(double loop) const;
  // Radians, for RotateAboutZXY.
  Vector3 AnglesAt(double loop) const;
  std::vector<Vector3> MarkersAt(double loop) const;
  Solids SolidsAt(double loop) const;
};

struct SceneItem {
  std::string name;
  bool hidden = false;
  double radius = 0.01;  // metres, of each marker
  std::variant<Body, Person, Face> shape;
  std::vector<std::string> marker_names;
};

struct Marker {
  const std::string* name;  // owned by the scene
  Vector3 position;
  double radius;
  // Of the whole scene; null when nothing hides it.
  std::shared_ptr<const Solids> solids;
};

// Empty when the camera doesn't see the marker, for one because something stands before it.
std::optional<Sighting> Observe(const CameraModel& camera, const Marker& marker);

// What stands before the cameras. Every position is a formula of the frame number alone.
struct Scene {
  std::vector<SceneCamera> cameras;
  std::vector<SceneVideoCamera> video_cameras;
  std::vector<SceneHub> hubs;
  std::optional<std::uint32_t> sync_device;  // its serial
  std::vector<SceneItem> items;
  // Frames after which all motion repeats. It divides the range of frame numbers, so that nothing
  // jumps when they start again from 0.
  std::uint32_t loop = 8192;
  // People and props hide nothing: for tests that need every marker.
  bool see_through = false;

  // How much of the loop has passed, from 0 to 1.
  double LoopAt(std::uint32_t frame) const { return static_cast<double>(frame % loop) / loop; }
  // Both of all items that are not hidden.
  std::vector<Marker> MarkersAt(std::uint32_t frame) const;
  Solids SolidsAt(std::uint32_t frame) const;

  // Another one when none has the serial; null when the scene has no video camera.
  const SceneVideoCamera* FindVideoCamera(std::uint32_t serial) const;

  // False when no item has the name.
  bool SetHidden(const std::string& name, bool hidden);
};

// Throws std::runtime_error with one clear sentence when the text describes no usable scene.
Scene ReadScene(std::istream& json);

}  // namespace simulated_cameras
