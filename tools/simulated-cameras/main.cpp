/*
 * Reads the options and then does one of four things: it prints the help, sends an order to a
 * running instance, prints the truth about a range of frames, or plays the devices of a scene.
 * Play ties a Simulation to a UsbServer if the scene has USB devices, and gives both the same
 * reporter for events. The two call each other through bound member functions, so these
 * connections are made before the orders and the start. Errors travel as exceptions to Main, which
 * turns them into a message and exit code 1.
 */
#include <signal.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <iostream>
#include <mutex>
#include <nlohmann/json.hpp>
#include <optional>
#include <sstream>
#include <stdexcept>

#include "tools/simulated-cameras/default_scene.h"
#include "tools/simulated-cameras/simulation.h"
#include "tools/simulated-cameras/usb/usb_server.h"

namespace simulated_cameras {
namespace {

// Printed as it stands. Nothing ties it to the code, so options, orders and the default address
// must be kept in step with it by hand.
constexpr char kHelp[] =
    R"(Plays the devices of a scene: Ethernet cameras on a test network of this machine, and USB
devices for programs that have the simulated libusb.

usage: simulated-cameras [options]
  --scene FILE          cameras and markers; a studio with eight cameras when absent
  --broadcast ADDRESS   the test network's broadcast address (127.13.0.255)
  --order ORDER         one of the orders below, before anything is sent; may be repeated
  --tell ORDER          gives an order to the cameras that are running already, and ends
  --print-frame N[-M]   prints the true markers, joints and bodies of these frames and what each
                        camera sees, one JSON line per frame, and ends

Events are printed as JSON lines. Orders are read as lines from the standard input:
  scene FILE                              its markers in place of the present ones; the cameras stay
  show ITEM, hide ITEM                    an item of the scene, by its name
  see-through on|off                      while it is on, people and props hide no markers
  mute SERIAL, unmute SERIAL              the device sends nothing
For Ethernet cameras:
  lose-acknowledgement SERIAL [COUNT]
  lose-fragment SERIAL INDEX|last [COUNT] of the next frames that have it
  swap-fragments SERIAL [COUNT]           the first two, in the next frames that have two
  lose-datagrams SERIAL PERCENT           of all that the camera sends, one here and one there
  counter SERIAL OFFSET                   added to the camera's frame numbers
  count-alone SERIAL on|off               its own frames only, not at the rate of the fastest camera
  delay SERIAL MILLISECONDS               of all that the camera sends
  foreign SERIAL on|off                   forged frames come from an address that isn't the camera's
For the synchronisation device:
  timecode SERIAL HH:MM:SS:FF|off         it stands until the next order
  input SERIAL NAME HERTZ                 the signal on smpte, genlock, lo-z, hi-z, isolated or
                                          reserved; 0 is none
  record SERIAL on|off                    its record input
For USB devices:
  plug SERIAL, unplug SERIAL              a hub takes its cameras with it
  unplug SERIAL MESSAGES                  once the device has taken so many more
  deny SERIAL, allow SERIAL               the permission to open it
  damage SERIAL [COUNT]                   the next blocks of frame data
)";

struct FrameRange {
  std::uint32_t first;
  std::uint32_t last;
};

struct Options {
  std::string scene;
  std::uint32_t broadcast = kUsualBroadcastAddress;
  std::vector<std::string> orders;
  std::optional<std::string> tell;
  std::optional<FrameRange> print;
  bool help = false;
};

FrameRange ParseRange(const std::string& text) {
  std::istringstream words(text);
  FrameRange range{};
  char dash = 0;
  bool valid = static_cast<bool>(words >> range.first);
  range.last = range.first;
  // A single number ends the text, so first is last as well. "5-9" gives 5 and 9; "5-" and "5-9x"
  // are refused, the latter because text is left over.
  if (valid && !words.eof()) valid = words >> dash >> range.last && dash == '-' && words.eof();
  if (!valid || range.last < range.first || range.last >= kFrameNumbers) {
    throw std::runtime_error(text + " is no range of frames.");
  }
  return range;
}

Options ParseOptions(int count, char** arguments) {
  Options options;
  for (int i = 1; i < count; ++i) {
    const std::string name = arguments[i];
    if (name == "--help") {
      options.help = true;
      continue;
    }
    const bool known = name == "--scene" || name == "--broadcast" || name == "--order" ||
                       name == "--tell" || name == "--print-frame";
    if (!known) throw std::runtime_error("There is no option " + name + ".");
    // Whatever follows counts as the value, even if it looks like an option. Of a repeated option
    // the last value holds, except that orders add up.
    if (++i == count) throw std::runtime_error(name + " needs a value.");
    const std::string value = arguments[i];
    if (name == "--scene") options.scene = value;
    if (name == "--broadcast") options.broadcast = ParseAddress(value);
    if (name == "--tell") options.tell = value;
    if (name == "--order") options.orders.push_back(value);
    if (name == "--print-frame") options.print = ParseRange(value);
  }
  return options;
}

Scene LoadScene(const std::string& path) {
  if (!path.empty()) return LoadSceneFile(path);
  std::istringstream text(kDefaultScene);
  return ReadScene(text);
}

nlohmann::json ToJson(Vector3 p) { return {p.x, p.y, p.z}; }

// The joints of all persons who aren't hidden.
nlohmann::json DescribeJoints(const Scene& scene, std::uint32_t frame) {
  nlohmann::json joints = nlohmann::json::array();
  for (const SceneItem& item : scene.items) {
    const Person* person = std::get_if<Person>(&item.shape);
    if (item.hidden || person == nullptr) continue;
    const std::vector<Vector3> positions = person->JointsAt(scene.LoopAt(frame));
    // The index pairs names with positions, so JointNames must keep the order of JointsAt.
    for (std::size_t i = 0; i < positions.size(); ++i) {
      joints.push_back({{"name", item.name + "/" + Person::JointNames()[i]},
                        {"position", ToJson(positions[i])}});
    }
  }
  return joints;
}

// The poses of all bodies that aren't hidden.
nlohmann::json DescribeBodies(const Scene& scene, std::uint32_t frame) {
  const double loop = scene.LoopAt(frame);
  nlohmann::json bodies = nlohmann::json::array();
  for (const SceneItem& item : scene.items) {
    const Body* body = std::get_if<Body>(&item.shape);
    if (item.hidden || body == nullptr) continue;
    Vector3 centroid;
    for (const Vector3& marker : body->MarkersAt(loop)) {
      // Each of four markers adds a quarter. Without markers the loop doesn't run, so nothing is
      // divided by zero.
      centroid = centroid + 1.0 / body->markers.size() * marker;
    }
    const Quaternion q = QuaternionOfZXY(body->AnglesAt(loop));
    bodies.push_back({{"name", item.name},
                      {"position", ToJson(body->OriginAt(loop))},
                      {"centroid", ToJson(centroid)},
                      {"rotation", {q.x, q.y, q.z, q.w}}});
  }
  return bodies;
}

nlohmann::json Describe(const Scene& scene, std::uint32_t frame) {
  using nlohmann::json;
  // One set of markers serves all cameras, so that they see the same instant.
  const std::vector<Marker> markers = scene.MarkersAt(frame);
  json result{{"frame", frame}, {"markers", json::array()}, {"cameras", json::array()}};
  for (const Marker& marker : markers) {
    result["markers"].push_back({{"name", *marker.name}, {"position", ToJson(marker.position)}});
  }
  result["joints"] = DescribeJoints(scene, frame);
  result["bodies"] = DescribeBodies(scene, frame);
  for (const SceneCamera& camera : scene.cameras) {
    json centroids = json::array();
    for (const Marker& marker : markers) {
      const auto sighting = Observe(camera.model, marker);
      // A marker that the camera doesn't see is left out; a camera that sees none still gets its
      // entry, with an empty list.
      if (!sighting) continue;
      centroids.push_back({{"marker", *marker.name},
                           {"x", sighting->centre.x},
                           {"y", sighting->centre.y},
                           {"area", sighting->area}});
    }
    result["cameras"].push_back({{"serial", camera.serial}, {"centroids", centroids}});
  }
  return result;
}

// The scene is a copy, which the orders may change. They are applied before the first frame and so
// hold for all frames printed.
void PrintFrames(Scene scene, const Options& options) {
  for (const std::string& order : options.orders) {
    // The only orders that change what the cameras see.
    if (order.starts_with("show ")) scene.SetHidden(order.substr(5), false);
    if (order.starts_with("hide ")) scene.SetHidden(order.substr(5), true);
    if (order == "see-through on") scene.see_through = true;
  }
  for (std::uint32_t frame = options.print->first; frame <= options.print->last; ++frame) {
    std::cout << Describe(scene, frame) << '\n';
  }
}

// Readable once the program has been asked to end. To be called before any thread starts.
int EndSignals() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGINT);
  sigaddset(&signals, SIGTERM);
  // Blocked signals no longer end the process but wait to be read from the descriptor. Threads
  // inherit the mask, which is why this has to come before them: one without it could still take
  // the signal in the usual way.
  sigprocmask(SIG_BLOCK, &signals, nullptr);
  return signalfd(-1, &signals, SFD_CLOEXEC);
}

void Play(const Scene& scene, const Options& options) {
  const int end = EndSignals();
  // Declared before the simulation and the server, so it outlives both, whose reports lock it.
  std::mutex output;
  const Reporter report = [&output](const nlohmann::json& event) {
    // The lock keeps lines whole when several threads report, and std::endl flushes each event, so
    // that a reader on a pipe gets it at once.
    std::lock_guard lock(output);
    // A file's name in an order need not be UTF-8.
    std::cout << event.dump(-1, ' ', false, nlohmann::json::error_handler_t::replace) << std::endl;
  };
  Simulation simulation(scene, options.broadcast, report);
  // Declared after the simulation and so destroyed before it, since its callback points there.
  std::optional<UsbServer> usb;
  if (!scene.hubs.empty() || std::ranges::any_of(scene.cameras, &SceneCamera::IsUsb)) {
    usb.emplace(scene, UsbSocketName(), report,
                std::bind_front(&Simulation::CopyMarkersAt, &simulation));
    // This and the next callback point to the value inside usb, so it mustn't be emplaced again or
    // reset while the simulation uses them.
    simulation.PassOrdersOn(std::bind_front(&UsbServer::Obey, &*usb));
    simulation.TakeRateFrom(std::bind_front(&UsbServer::FrameRate, &*usb));
  }
  report({{"event", "ready"}});
  // Comes after PassOrdersOn, so that orders for USB devices can reach the server, and before
  // Start and Run, so that they hold from the beginning.
  for (const std::string& order : options.orders) simulation.Order(order);
  if (usb) usb->Start();
  simulation.Run(STDIN_FILENO, end);
}

void Tell(const Options& options) {
  const std::string refusal =
      SendOrder(*options.tell, options.broadcast).value_or("No simulated cameras are running.");
  // An empty answer means that the order was taken, any other text is the refusal, and no answer
  // at all means that nothing is running.
  if (!refusal.empty()) throw std::runtime_error(refusal);
}

int Main(int count, char** arguments) {
  try {
    // Parsing happens inside the try, so a bad option is reported even next to --help. When
    // several are given, help wins over --tell, and that over --print-frame.
    const Options options = ParseOptions(count, arguments);
    if (options.help) {
      std::cout << kHelp;
    } else if (options.tell) {
      Tell(options);
    } else if (options.print) {
      PrintFrames(LoadScene(options.scene), options);
    } else {
      Play(LoadScene(options.scene), options);
    }
    return 0;
  } catch (const std::exception& error) {
    // The standard error keeps the message out of the JSON lines.
    std::cerr << error.what() << '\n';
    return 1;
  }
}

}  // namespace
}  // namespace simulated_cameras

int main(int count, char** arguments) { return simulated_cameras::Main(count, arguments); }
