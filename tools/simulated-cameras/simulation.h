#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "tools/simulated-cameras/order_box.h"
#include "tools/simulated-cameras/scene.h"
#include "tools/simulated-cameras/simulated_camera.h"

namespace simulated_cameras {

// Throws std::runtime_error with one clear sentence when the file can't be used.
Scene LoadSceneFile(const std::string& path);

// The Ethernet cameras of a scene on one test network, the markers before all its cameras, and the
// orders for both.
class Simulation {
 public:
  // Throws std::runtime_error when the machine doesn't have the network of the broadcast address,
  // or other simulated cameras are on it.
  Simulation(Scene scene, std::uint32_t broadcast_address, Reporter report);

  // Takes "scene FILE", "show ITEM", "hide ITEM", "see-through on|off" or "FAULT SERIAL ...";
  // reports it as done or not understood. Returns why it wasn't obeyed; empty when it was.
  std::string Order(const std::string& order);

  // Gets the orders "VERB SERIAL ..." that name no Ethernet camera; false when they make no sense.
  using OtherDevices =
      std::function<bool(const std::string& verb, std::uint32_t serial, std::istream& arguments)>;
  void PassOrdersOn(OtherDevices devices) { other_devices_ = std::move(devices); }

  // Gets the rate at which USB cameras count frames. It counts for the video cameras of a scene
  // without Ethernet cameras.
  void TakeRateFrom(std::function<int()> usb_rate) { usb_rate_ = std::move(usb_rate); }

  // For any thread. The markers' names last only until the next order.
  std::vector<Marker> CopyMarkersAt(std::uint32_t frame);

  // Plays the cameras until the stop file becomes readable. Orders come as lines from the orders
  // file, which may end early, and by SendOrder.
  void Run(int orders, int stop);

 private:
  void ReceiveUntil(int orders, int stop);
  bool ReadOrders(int file);
  void HearBroadcasts(TimePoint now);
  TimePoint DoChores(TimePoint now);
  void SendFrames(std::stop_token stop);
  const std::vector<Marker>& MarkersAt(std::uint32_t frame);
  bool Obey(const std::string& order);
  void UseMarkersOf(const std::string& scene_file);
  std::string Answer(const std::string& message);
  std::string Film(const std::string& camera_and_time);
  float CountRate() const;

  Reporter report_;
  OrderBox order_box_;
  Network network_;
  std::vector<std::unique_ptr<SimulatedCamera>> cameras_;
  OtherDevices other_devices_;
  std::function<int()> usb_rate_;
  std::string unfinished_order_;
  std::string ordered_scene_;  // its file; empty while the markers are those of the start

  std::mutex scene_mutex_;
  Scene scene_;
  // Every marker is computed once per frame, not once per camera. Only the sending thread reads
  // the markers; showing and hiding items makes it compute them anew.
  std::optional<std::uint32_t> markers_frame_;
  std::vector<Marker> markers_;
};

}  // namespace simulated_cameras
