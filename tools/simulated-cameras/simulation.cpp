/*
 * Plays a test network on two threads for as long as Run lasts. The calling thread polls one list
 * of files, hands datagrams to the cameras, does their chores and obeys orders; the other one
 * repeatedly settles a frame time and lets each camera send what is due. Orders end up in Order,
 * whether they come as lines, through the order box or by a direct call. The threads share the
 * scene, which scene_mutex_ guards, and the list of cameras, which must not change after
 * construction.
 */
#include "tools/simulated-cameras/simulation.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <nlohmann/json.hpp>
#include <sstream>
#include <stdexcept>
#include <thread>

#include "tools/simulated-cameras/frame_clock.h"
#include "tools/simulated-cameras/priority.h"
#include "tools/simulated-cameras/video_view.h"

namespace simulated_cameras {

using namespace std::chrono_literals;

namespace {

// Any part of the loopback network can be used without setting it up, but the system then takes
// the part's broadcast address for an ordinary one, which leads back to the cameras. That of the
// whole loopback network reaches the host.
std::uint32_t AddressThatReachesHosts(std::uint32_t broadcast_address) {
  constexpr std::uint32_t kLoopbackBroadcast = 0x7FFFFFFF;
  return broadcast_address >> 24 == 127 ? kLoopbackBroadcast : broadcast_address;
}

}  // namespace

Scene LoadSceneFile(const std::string& path) {
  std::ifstream file(path);
  if (!file) throw std::runtime_error("The scene " + path + " can't be opened.");
  try {
    return ReadScene(file);
  } catch (const std::runtime_error& error) {
    throw std::runtime_error("The scene " + path + " can't be used: " + error.what());
  }
}

// The cameras keep references to network_ and report_, so those must be declared before cameras_
// to outlive them, and a Simulation must stay where it was built.
Simulation::Simulation(Scene scene, std::uint32_t broadcast_address, Reporter report)
    : report_(std::move(report)), order_box_(broadcast_address), scene_(std::move(scene)) {
  network_.everyone = {AddressThatReachesHosts(broadcast_address), kDevicePort};
  if (!network_.broadcasts.Open({broadcast_address, kDevicePort}) ||
      !network_.interloper.Open({})) {
    throw std::runtime_error("No network has the broadcast address " +
                             AddressText(broadcast_address) + ".");
  }
  for (const SceneCamera& camera : scene_.cameras) {
    if (camera.IsUsb()) continue;
    cameras_.push_back(std::make_unique<SimulatedCamera>(camera, network_, report_));
  }
  // The device joins the list last, so cameras_.front(), whose rate counts while all rest, is the
  // device only if the scene has no Ethernet camera.
  if (scene_.sync_device) {
    SceneCamera device;
    device.serial = *scene_.sync_device;
    device.revision = kSyncDeviceRevision;
    cameras_.push_back(std::make_unique<SimulatedCamera>(device, network_, report_));
  }
}

void Simulation::Run(int orders, int stop) {
  NeverWaitForOthers();
  // Leaving Run, even by an exception, asks this thread to stop and waits for it, so it doesn't
  // use the members afterwards.
  std::jthread sender([this](std::stop_token token) { SendFrames(token); });
  ReceiveUntil(orders, stop);
}

void Simulation::ReceiveUntil(int orders, int stop) {
  std::vector<pollfd> files;
  for (;;) {
    const TimePoint next_chore = DoChores(std::chrono::steady_clock::now());
    // Built anew on each pass because a camera's socket can change. The checks below rely on these
    // positions, with camera i at 4 + i; poll skips a handle of -1.
    files = {{stop, POLLIN, 0},
             {orders, POLLIN, 0},
             {network_.broadcasts.handle(), POLLIN, 0},
             {order_box_.handle(), POLLIN, 0}};
    for (const auto& camera : cameras_) files.push_back({camera->handle(), POLLIN, 0});

    // Rounded up, or a chore due in 0.4 ms would give a wait of 0 and the loop would spin until
    // then. An overdue chore gives a negative count, which poll would take as waiting forever.
    const auto wait =
        std::chrono::ceil<std::chrono::milliseconds>(next_chore - std::chrono::steady_clock::now());
    poll(files.data(), files.size(), static_cast<int>(std::max<std::int64_t>(wait.count(), 0)));

    const TimePoint now = std::chrono::steady_clock::now();
    if (files[0].revents) return;
    // At its end a file counts as readable for good; -1 takes it out of the polling, which would
    // otherwise return at once each time.
    if (files[1].revents && !ReadOrders(orders)) orders = -1;
    // The cameras first: a broadcast may reset one and so change its socket.
    for (std::size_t i = 0; i < cameras_.size(); ++i) {
      if (files[4 + i].revents) cameras_[i]->ReceiveAll(now);
    }
    if (files[2].revents) HearBroadcasts(now);
    if (files[3].revents) {
      order_box_.Answer([this](const std::string& message) { return Answer(message); });
    }
  }
}

void Simulation::HearBroadcasts(TimePoint now) {
  std::array<std::uint8_t, 2048> buffer;
  Endpoint sender;
  for (;;) {
    const ByteView datagram = network_.broadcasts.Receive(buffer, sender);
    if (datagram.empty()) return;
    for (const auto& camera : cameras_) camera->HearBroadcast(datagram, sender.address, now);
  }
}

TimePoint Simulation::DoChores(TimePoint now) {
  TimePoint next = now + 1s;
  for (const auto& camera : cameras_) next = std::min(next, camera->DoChores(now));
  return next;
}

void Simulation::SendFrames(std::stop_token stop) {
  // Also the longest that a camera's start or a delayed answer waits for this thread.
  constexpr auto kIdle = 10ms;
  // The return type is spelled out because the lambda would otherwise return a copy, and the
  // reference that MarkerSource promises would dangle.
  const MarkerSource markers = [this](std::uint32_t frame) -> const std::vector<Marker>& {
    return MarkersAt(frame);
  };
  CameraTime time;
  while (!stop.stop_requested()) {
    const TimePoint now = std::chrono::steady_clock::now();
    TimePoint next = now + kIdle;
    // Settled before any camera sends, so that one pass uses one rate and one frame time for all,
    // even if an order changes a camera meanwhile.
    network_.count_rate = CountRate();
    const TimePoint frame_time = time.Next(now, network_.count_rate);
    for (const auto& camera : cameras_) {
      next = std::min(next, camera->SendDue(frame_time, markers));
    }
    std::this_thread::sleep_until(next);
  }
}

// The reference is used after the lock is released, so only the sending thread may call this.
// Orders merely reset markers_frame_ and leave the vector itself alone.
const std::vector<Marker>& Simulation::MarkersAt(std::uint32_t frame) {
  std::lock_guard lock(scene_mutex_);
  if (markers_frame_ != frame) {
    markers_ = scene_.MarkersAt(frame);
    markers_frame_ = frame;
  }
  return markers_;
}

// Bypasses the stored markers: another thread asking for another frame would overwrite the vector
// that the sending thread is reading.
std::vector<Marker> Simulation::CopyMarkersAt(std::uint32_t frame) {
  std::lock_guard lock(scene_mutex_);
  return scene_.MarkersAt(frame);
}

// False at the end of the file.
bool Simulation::ReadOrders(int file) {
  std::array<char, 4096> buffer;
  const ssize_t length = read(file, buffer.data(), buffer.size());
  if (length <= 0) return false;
  unfinished_order_.append(buffer.data(), static_cast<std::size_t>(length));
  std::size_t end;
  // A read may end in the middle of a line or hold several. If it brings "hide A", a line break
  // and "sh", the first order is obeyed and "sh" waits for the next read.
  while ((end = unfinished_order_.find('\n')) != std::string::npos) {
    const std::string order = unfinished_order_.substr(0, end);
    unfinished_order_.erase(0, end + 1);
    if (!order.empty()) Order(order);
  }
  return true;
}

std::string Simulation::Answer(const std::string& message) {
  if (message == kWhichScene) return ordered_scene_;
  return message.starts_with(kFilm) ? Film(message.substr(std::size(kFilm) - 1)) : Order(message);
}

std::string Simulation::Film(const std::string& camera_and_time) {
  std::istringstream words(camera_and_time);
  std::uint32_t serial = 0;
  std::int64_t time = 0;
  if (!(words >> serial >> time) || time < 0) return {};
  const TimePoint moment{std::chrono::nanoseconds(time)};
  const auto frame = static_cast<std::uint32_t>(FrameAt(moment, CountRate()) % kFrameNumbers);
  std::lock_guard lock(scene_mutex_);
  const SceneVideoCamera* camera = scene_.FindVideoCamera(serial);
  // Asks the scene itself, as this class's MarkersAt would lock the mutex a second time and
  // replace the sender's markers.
  return camera ? DescribeVideoView(camera->model, frame, scene_.MarkersAt(frame)) : "";
}

// That of the fastest camera that runs; that of the first one while they rest.
float Simulation::CountRate() const {
  float fastest = 0;
  for (const auto& camera : cameras_) fastest = std::max(fastest, camera->FrameRate(false));
  if (fastest > 0) return fastest;
  if (!cameras_.empty()) return cameras_.front()->FrameRate(true);
  const int usb_rate = usb_rate_ ? usb_rate_() : 0;
  return usb_rate > 0 ? static_cast<float>(usb_rate) : Stream().rate;
}

std::string Simulation::Order(const std::string& order) {
  std::string refusal;
  try {
    if (!Obey(order)) refusal = "The order \"" + order + "\" isn't understood.";
  } catch (const std::runtime_error& error) {
    refusal = error.what();
  }
  report_({{"event", refusal.empty() ? "ordered" : "not-understood"}, {"order", order}});
  return refusal;
}

bool Simulation::Obey(const std::string& order) {
  std::istringstream words(order);
  std::string verb;
  words >> verb;
  if (verb == "scene") {
    std::string file;
    std::getline(words >> std::ws, file);
    UseMarkersOf(file);
    return true;
  }
  if (verb == "show" || verb == "hide") {
    std::string item;
    std::getline(words >> std::ws, item);
    std::lock_guard lock(scene_mutex_);
    markers_frame_.reset();
    return scene_.SetHidden(item, verb == "hide");
  }
  if (verb == "see-through") {
    std::string state;
    words >> state;
    std::lock_guard lock(scene_mutex_);
    markers_frame_.reset();
    scene_.see_through = state == "on";
    return state == "on" || state == "off";
  }
  std::uint32_t serial = 0;
  if (!(words >> serial)) return false;
  const auto camera = std::find_if(cameras_.begin(), cameras_.end(),
                                   [serial](const auto& c) { return c->serial() == serial; });
  if (camera != cameras_.end()) return (*camera)->Obey(verb, words);
  return other_devices_ && other_devices_(verb, serial, words);
}

void Simulation::UseMarkersOf(const std::string& scene_file) {
  // Loading comes first and without the lock: a bad file throws before anything has changed, and
  // the sender needn't wait for the disk.
  Scene other = LoadSceneFile(scene_file);
  ordered_scene_ = std::filesystem::absolute(scene_file);
  std::lock_guard lock(scene_mutex_);
  // The cameras were built at the start and stay, whatever cameras the new file lists.
  other.cameras = scene_.cameras;
  other.video_cameras = scene_.video_cameras;
  // Once on, it survives a change of scene; only the order turns it off.
  other.see_through = other.see_through || scene_.see_through;
  scene_ = std::move(other);
  markers_frame_.reset();
}

}  // namespace simulated_cameras
