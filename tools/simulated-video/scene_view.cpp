/*
 * Asks the simulated infrared cameras over a local datagram socket what is to be seen at a given
 * moment and reads their lines of text into a SceneView. One question gets one datagram in reply.
 * Any failure or a timeout becomes an empty answer, which LookAtScene treats as nobody being
 * there.
 */
#include "tools/simulated-video/scene_view.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdlib>
#include <sstream>
#include <string>

namespace simulated_video {
namespace {

// Names the socket where the infrared cameras take questions.
const char* SceneAddress() { return std::getenv("SIMULATED_VIDEO_SCENE"); }

// Every question has a socket of its own, so that no late answer is taken for that to the next one.
std::string Ask(const std::string& question) {
  const int handle = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  const timeval patience{.tv_sec = 1, .tv_usec = 0};
  setsockopt(handle, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
  setsockopt(handle, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
  const sockaddr_un any_name{.sun_family = AF_UNIX, .sun_path = {}};
  sockaddr_un scene = any_name;
  // A name that begins with a zero is no file.
  std::string(SceneAddress()).copy(scene.sun_path + 1, sizeof scene.sun_path - 1);
  // Binding with the family alone makes Linux choose a free name, without which the other side
  // couldn't reply. The scene's address is passed in full length, so the zeros after the name are
  // part of it.
  const bool asked =
      bind(handle, reinterpret_cast<const sockaddr*>(&any_name), sizeof(sa_family_t)) == 0 &&
      connect(handle, reinterpret_cast<const sockaddr*>(&scene), sizeof scene) == 0 &&
      send(handle, question.data(), question.size(), 0) >= 0;
  std::string answer(asked ? 65536 : 0, 0);
  const ssize_t length = asked ? recv(handle, answer.data(), answer.size(), 0) : 0;
  close(handle);
  answer.resize(length > 0 ? length : 0);
  return answer;
}

}  // namespace

bool HasScene() { return SceneAddress() != nullptr; }

// Needs HasScene() to be true, as Ask reads the address without checking it.
void LookAtScene(uint32_t serial, std::chrono::steady_clock::time_point moment, SceneView& view) {
  const std::chrono::nanoseconds time = moment.time_since_epoch();
  std::istringstream answer(
      Ask("film " + std::to_string(serial) + " " + std::to_string(time.count())));
  view.markers.clear();
  // Only an answer replaces the floor, so a missed one doesn't make the lines flicker.
  if (answer.peek() != EOF) view.floor.clear();
  for (std::string kind; answer >> kind;) {
    if (kind == "frame") {
      uint32_t number = 0;
      answer >> number;
      // Keeps the low 16 bits: 65537 becomes 1.
      view.frame_number = uint16_t(number);
    } else if (kind == "image") {
      answer >> view.width >> view.height;
    } else if (kind == "disc") {
      SceneView::Disc& disc = view.markers.emplace_back();
      answer >> disc.x >> disc.y >> disc.radius;
    } else if (kind == "line") {
      SceneView::Line& line = view.floor.emplace_back();
      answer >> line.x1 >> line.y1 >> line.x2 >> line.y2;
    }
  }
}

}  // namespace simulated_video
