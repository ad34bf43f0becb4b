/*
 * Turns the JSON text of a scene into checked structs, and works out where its markers and solids
 * are at a given frame. ReadScene hands each part of the document to a small reader. The readers
 * start from a struct's own defaults, replace what the text gives and throw where they find a
 * value unusable; serials are compared last, once all devices are known. After that a position
 * depends only on the scene and the frame number: Scene turns the number into a share of the loop
 * and asks the shape of each item that isn't hidden.
 */
#include "tools/simulated-cameras/scene.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <nlohmann/json.hpp>
#include <set>
#include <stdexcept>

#include "tools/simulated-cameras/default_scene.h"
#include "tools/simulated-cameras/usb/usb_model.h"

namespace simulated_cameras {
namespace {

using nlohmann::json;

// A fourth number is refused as well, not dropped. An element that is no number makes get throw a
// json exception, which ReadScene turns into a runtime_error.
Vector3 ReadVector(const json& value) {
  if (!value.is_array() || value.size() != 3) throw std::runtime_error("expected three numbers");
  return {value[0].get<double>(), value[1].get<double>(), value[2].get<double>()};
}

// Only a missing key gives `otherwise`; a value that is there but null or too short still throws.
Vector3 ReadVector(const json& object, const char* key, Vector3 otherwise) {
  return object.contains(key) ? ReadVector(object.at(key)) : otherwise;
}

// Leaves the numbers as they are when the key is missing. With int, as for cycles and turns, a
// fraction is cut off: 2.5 becomes 2, so a body still ends its loop where it began.
template <typename Number>
void ReadThree(const json& object, const char* key, Number (&numbers)[3]) {
  if (!object.contains(key)) return;
  const json& value = object.at(key);
  if (!value.is_array() || value.size() != 3) throw std::runtime_error("expected three numbers");
  for (int i = 0; i < 3; ++i) numbers[i] = value[i].get<Number>();
}

// The check at the end sees the text's values and the defaults of missing keys alike. The centre
// and the distortion are taken as they come.
Lens ReadLens(const json& camera) {
  Lens lens;
  lens.width = camera.value("width", lens.width);
  lens.height = camera.value("height", lens.height);
  lens.fx = camera.value("fx", lens.fx);
  lens.fy = camera.value("fy", lens.fy);
  lens.cx = camera.value("cx", lens.cx);
  lens.cy = camera.value("cy", lens.cy);
  lens.k1 = camera.value("k1", lens.k1);
  lens.k2 = camera.value("k2", lens.k2);
  lens.k3 = camera.value("k3", lens.k3);
  constexpr int kLargestImage = 4096;
  const bool usable = lens.width >= 16 && lens.width <= kLargestImage && lens.height >= 16 &&
                      lens.height <= kLargestImage && lens.fx > 0 && lens.fy > 0;
  if (!usable) throw std::runtime_error("the image size or focal length is out of range");
  return lens;
}

void RequireAxes(const CameraModel& camera) {
  constexpr double kTolerance = 1e-4;
  const Vector3 axes[] = {camera.right, camera.up, camera.forward};
  for (int i = 0; i < 3; ++i) {
    // This compares the square of the length: an up of (0, 1, 0.2) gives 1.04, which is 0.04 off
    // and refused.
    const bool unit = std::abs(Dot(axes[i], axes[i]) - 1) < kTolerance;
    // The remainder closes the circle, so that the pairs are right and up, up and forward, forward
    // and right.
    const bool square = std::abs(Dot(axes[i], axes[(i + 1) % 3])) < kTolerance;
    if (!unit || !square) {
      throw std::runtime_error("right, up and forward are not unit vectors at right angles");
    }
  }
}

Bytes ReadHexadecimal(const std::string& text) {
  Bytes bytes(text.size() / 2);
  for (std::size_t i = 0; i < text.size(); i += 2) {
    const char* end = text.data() + i + 2;
    // An odd length is caught first, because bytes has no element for a lone last digit: "abc" has
    // room for one byte only. from_chars stops at the first character that is no digit, so "1g"
    // ends before `end` and is refused too.
    if (i + 1 == text.size() || std::from_chars(end - 2, end, bytes[i / 2], 16).ptr != end) {
      throw std::runtime_error("expected pairs of hexadecimal digits");
    }
  }
  return bytes;
}

// The top eight bits stay free because ReadUsbDetails marks a bar's imagers there and DeviceSerial
// cuts them off. Zero is taken: as a camera's hub it means the computer itself.
void RequireUsbSerial(std::uint32_t serial) {
  if (serial == 0 || serial >> 24 != 0) {
    throw std::runtime_error("the serial of a USB device is between 1 and 2^24 - 1");
  }
}

// Needs the revision and the plain serial in place. The serial is checked before the imager's bit
// is added, as it would fail afterwards.
void ReadUsbDetails(const json& value, SceneCamera& camera) {
  RequireUsbSerial(camera.serial);
  camera.product_line = value.value("product_line", camera.product_line);
  camera.sub_model = value.value("sub_model", camera.sub_model);
  camera.hub = value.value("hub", camera.hub);
  camera.stored_file = ReadHexadecimal(value.value("storage", ""));
  camera.imager = value.value("imager", camera.imager);
  if (camera.imager < 0 || camera.imager > 2) throw std::runtime_error("an imager is 0, 1 or 2");
  // With serial 7, imager 1 gets 0x80000007 and imager 2 gets 0x40000007, while imager 0 keeps 7.
  // So the imagers of one bar pass as different cameras but share their DeviceSerial. The range
  // check above also keeps the shift within 32 bits.
  if (camera.imager > 0) camera.serial |= 1u << (32 - camera.imager);
}

SceneHub ReadHub(const json& value) {
  SceneHub hub;
  hub.serial = value.at("serial").get<std::uint32_t>();
  RequireUsbSerial(hub.serial);
  hub.revision = value.value("revision", hub.revision);
  hub.sub_model = value.value("sub_model", hub.sub_model);
  return hub;
}

// Position and axes have no default, so a missing one throws. The light isn't read here, since it
// belongs to the whole document and ReadScene adds it.
CameraModel ReadModel(const json& value) {
  CameraModel model;
  model.lens = ReadLens(value);
  model.position = ReadVector(value.at("position"));
  model.right = ReadVector(value.at("right"));
  model.up = ReadVector(value.at("up"));
  model.forward = ReadVector(value.at("forward"));
  RequireAxes(model);
  return model;
}

SceneVideoCamera ReadVideoCamera(const json& value) {
  SceneVideoCamera camera;
  camera.serial = value.value("serial", camera.serial);
  camera.calibrated = value.value("calibrated", camera.calibrated);
  camera.model = ReadModel(value);
  Lens& lens = camera.model.lens;
  // Distortion in the text is dropped without an error.
  lens.k1 = lens.k2 = lens.k3 = 0;
  return camera;
}

SceneCamera ReadCamera(const json& value) {
  SceneCamera camera;
  camera.serial = value.at("serial").get<std::uint32_t>();
  camera.revision = value.value("revision", camera.revision);
  camera.model = ReadModel(value);
  // IsUsb looks the camera up by its revision, which must therefore be read by now. For other
  // cameras the USB keys are ignored and the serial isn't limited to 24 bits.
  if (camera.IsUsb()) ReadUsbDetails(value, camera);
  return camera;
}

Person ReadPerson(const json& value) {
  Person person;
  const std::string pose = value.at("person").get<std::string>();
  if (pose == "t-pose") {
    person.motion = Person::Motion::kTPose;
  } else if (pose == "t-pose-and-walk") {
    person.motion = Person::Motion::kTPoseAndWalk;
  } else if (pose != "walk") {
    // "walk" needs no branch of its own, because it leaves the motion that a new Person has.
    throw std::runtime_error("a person's pose is walk, t-pose or t-pose-and-walk, not " + pose);
  }
  person.markers = value.value("suit", person.markers);
  if (person.markers != 34 && person.markers != 36 && person.markers != 38) {
    throw std::runtime_error("a suit has 34, 36 or 38 markers");
  }
  person.height = value.value("height", person.height);
  // A centre needs all three numbers, though a person uses only x and z.
  const Vector3 centre = ReadVector(value, "centre", {});
  person.centre_x = centre.x;
  person.centre_z = centre.z;
  person.circle = value.value("circle", person.circle);
  person.laps = value.value("laps", person.laps);
  person.strides = value.value("strides", person.strides);
  return person;
}

Face ReadFace(const json& value) {
  Face face;
  face.markers = value.at("face").get<int>();
  if (face.markers != 23 && face.markers != 33 && face.markers != 37) {
    throw std::runtime_error("a face has 23, 33 or 37 markers");
  }
  face.centre = ReadVector(value, "centre", {});
  // The text gives degrees: 90 becomes a quarter turn, which FullTurns converts to radians.
  face.heading = FullTurns(value.value("heading", 0.0) / 360);
  face.acts = value.value("acts", face.acts);
  return face;
}

// Only the markers are required. A solid, when there is one, needs both ends and its radius.
Body ReadBody(const json& value) {
  Body body;
  for (const json& marker : value.at("markers")) body.markers.push_back(ReadVector(marker));
  body.centre = ReadVector(value, "centre", {});
  body.reach = ReadVector(value, "reach", {});
  ReadThree(value, "cycles", body.cycles);
  ReadThree(value, "phase", body.phase);
  ReadThree(value, "turns", body.turns);
  if (value.contains("solid")) {
    const json& solid = value.at("solid");
    body.solid = {ReadVector(solid.at("from")), ReadVector(solid.at("to")),
                  solid.at("radius").get<double>()};
  }
  return body;
}

// The first key that fits decides the shape: person, then face, then a body's markers. Names are
// made once here, because each Marker points to its name. They must stay in the order in which the
// shape's MarkersAt gives positions; a body called wand with two markers gets wand/1 and wand/2.
SceneItem ReadItem(const json& value) {
  SceneItem item;
  item.name = value.at("name").get<std::string>();
  item.hidden = value.value("hidden", false);
  item.radius = value.value("radius", item.radius);
  const auto take_named = [&item](const auto& shape) {
    item.shape = shape;
    for (const std::string& name : shape.MarkerNames()) {
      item.marker_names.push_back(item.name + "/" + name);
    }
  };
  if (value.contains("person")) {
    take_named(ReadPerson(value));
  } else if (value.contains("face")) {
    take_named(ReadFace(value));
  } else {
    const Body& body = item.shape.emplace<Body>(ReadBody(value));
    for (std::size_t i = 0; i < body.markers.size(); ++i) {
      item.marker_names.push_back(item.name + "/" + std::to_string(i + 1));
    }
  }
  return item;
}

// Parsed at the first call and never destroyed, so references to it hold until the process ends.
const json& DefaultScene() {
  static const json& scene = *new json(json::parse(kDefaultScene));
  return scene;
}

// Cameras, hubs and the sync device share one set, so a hub can't have a camera's serial either.
// Video cameras are left out; several may have the serial 0.
void RequireUniqueSerials(const Scene& scene) {
  std::set<std::uint32_t> serials;
  for (const SceneCamera& camera : scene.cameras) {
    if (!serials.insert(camera.serial).second) {
      throw std::runtime_error("two cameras have the serial " + std::to_string(camera.serial));
    }
  }
  const auto add_device = [&](std::uint32_t serial) {
    if (!serials.insert(serial).second) {
      throw std::runtime_error("two devices have the serial " + std::to_string(serial));
    }
  };
  for (const SceneHub& hub : scene.hubs) add_device(hub.serial);
  if (scene.sync_device) add_device(*scene.sync_device);
}

}  // namespace

// Hubs are in the same table of models, but they are no cameras.
bool SceneCamera::IsUsb() const {
  const UsbModel* const model = FindUsbModel(revision);
  return model != nullptr && model->family != UsbFamily::kHub;
}

// With 3 cycles, a phase of 0 and a reach of 1, a twelfth of the loop is a quarter cycle, so the
// sine is 1 and the body is 1 metre from its centre. Cycles are whole numbers, which brings it
// back at the loop's end.
Vector3 Body::OriginAt(double loop) const {
  const auto sway = [&](int axis) {
    return std::sin(FullTurns(cycles[axis] * loop + phase[axis]));
  };
  return centre + Vector3{reach.x * sway(0), reach.y * sway(1), reach.z * sway(2)};
}

Vector3 Body::AnglesAt(double loop) const {
  return {FullTurns(turns[0] * loop), FullTurns(turns[1] * loop), FullTurns(turns[2] * loop)};
}

// Turns each marker about the body's own origin first and then moves it, which keeps all distances
// within the body. The order stays that of markers, as marker_names needs.
std::vector<Vector3> Body::MarkersAt(double loop) const {
  const Vector3 origin = OriginAt(loop);
  const Vector3 angles = AnglesAt(loop);
  std::vector<Vector3> result;
  result.reserve(markers.size());
  for (const Vector3& marker : markers) result.push_back(origin + RotateAboutZXY(marker, angles));
  return result;
}

// Gives one capsule or none. It takes the same pose as the markers, so it stays in place among
// them; the radius needs no turning.
Solids Body::SolidsAt(double loop) const {
  if (!solid) return {};
  const Vector3 origin = OriginAt(loop);
  const Vector3 angles = AnglesAt(loop);
  return {{origin + RotateAboutZXY(solid->from, angles), origin + RotateAboutZXY(solid->to, angles),
           solid->radius}};
}

std::optional<Sighting> Observe(const CameraModel& camera, const Marker& marker) {
  const std::optional<Sighting> sighting = camera.Observe(marker.position, marker.radius);
  // Solids matter only once the camera has the marker in view. The line tested ends at the
  // marker's own position, so a marker is hidden as a whole or not at all.
  const bool is_blocked = sighting && marker.solids != nullptr &&
                          IsBlocked(*marker.solids, camera.position, marker.position);
  return is_blocked ? std::nullopt : sighting;
}

std::vector<Marker> Scene::MarkersAt(std::uint32_t frame) const {
  const double phase = LoopAt(frame);
  std::shared_ptr<const Solids> solids;
  // Worked out once per frame and shared by all the markers, which keep it alive after this
  // returns.
  if (!see_through) solids = std::make_shared<const Solids>(SolidsAt(frame));
  std::vector<Marker> markers;
  for (const SceneItem& item : items) {
    if (item.hidden) continue;
    const std::vector<Vector3> positions =
        std::visit([phase](const auto& shape) { return shape.MarkersAt(phase); }, item.shape);
    for (std::size_t i = 0; i < positions.size(); ++i) {
      // Points into the scene, so the markers mustn't outlive it or a change to its items.
      markers.push_back({&item.marker_names[i], positions[i], item.radius, solids});
    }
  }
  return markers;
}

// Hidden items hide nothing either. see_through makes no difference here; MarkersAt heeds it.
Solids Scene::SolidsAt(std::uint32_t frame) const {
  const double phase = LoopAt(frame);
  Solids all;
  for (const SceneItem& item : items) {
    if (item.hidden) continue;
    const Solids solids =
        std::visit([phase](const auto& shape) { return shape.SolidsAt(phase); }, item.shape);
    all.insert(all.end(), solids.begin(), solids.end());
  }
  return all;
}

const SceneVideoCamera* Scene::FindVideoCamera(std::uint32_t serial) const {
  const auto found = std::ranges::find(video_cameras, serial, &SceneVideoCamera::serial);
  if (found != video_cameras.end()) return &*found;
  return video_cameras.empty() ? nullptr : &video_cameras.front();
}

// Goes on after the first match, because names needn't be unique: all items with this name change.
bool Scene::SetHidden(const std::string& name, bool hidden) {
  bool found = false;
  for (SceneItem& item : items) {
    if (item.name != name) continue;
    item.hidden = hidden;
    found = true;
  }
  return found;
}

Scene ReadScene(std::istream& text) {
  try {
    const json document = json::parse(text);
    Scene scene;
    scene.loop = document.value("loop", scene.loop);
    scene.see_through = document.value("see_through", scene.see_through);
    // Zero is tested first, as a remainder by it is undefined. Only powers of two divide 2^24:
    // 8192 fits 2048 times, while 1000 leaves 216.
    if (scene.loop == 0 || kFrameNumbers % scene.loop != 0) {
      throw std::runtime_error("the loop is not a power of two up to 2^24");
    }
    for (const json& camera : document.at("cameras")) {
      scene.cameras.push_back(ReadCamera(camera));
      // The default is written 0.0 because its type decides the result's: with 0 a light of 0.5
      // would be cut to 0.
      scene.cameras.back().model.light = document.value("light", 0.0);
    }
    constexpr char kVideoCameras[] = "video_cameras";
    // Only a missing key brings in the default scene's video cameras; an empty list means that
    // there are none.
    const json& filmed = document.contains(kVideoCameras) ? document : DefaultScene();
    for (const json& camera : filmed.at(kVideoCameras)) {
      scene.video_cameras.push_back(ReadVideoCamera(camera));
    }
    for (const json& hub : document.value("hubs", json::array())) {
      scene.hubs.push_back(ReadHub(hub));
    }
    if (document.contains("sync_device")) {
      scene.sync_device = document.at("sync_device").at("serial").get<std::uint32_t>();
    }
    for (const json& item : document.value("items", json::array())) {
      scene.items.push_back(ReadItem(item));
    }
    RequireUniqueSerials(scene);
    return scene;
  } catch (const json::exception& error) {
    // Callers expect std::runtime_error, which json exceptions are not. Those that the readers
    // throw themselves pass through unchanged.
    throw std::runtime_error(error.what());
  }
}

}  // namespace simulated_cameras
