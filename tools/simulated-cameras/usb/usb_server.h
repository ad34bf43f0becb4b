#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <mutex>
#include <set>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

#include "tools/simulated-cameras/usb/usb_bus.h"
#include "tools/simulated-cameras/usb/usb_link.h"

namespace simulated_cameras {

// Plays the USB devices of a scene, on a thread of its own, for the programs of this user that have
// the simulated libusb. Any thread may call it.
class UsbServer {
 public:
  using Markers = std::function<std::vector<Marker>(std::uint32_t frame)>;

  // Throws std::runtime_error when the scene has impossible devices or the name is taken.
  UsbServer(const Scene& scene, const std::string& socket_name, Reporter report, Markers markers);
  ~UsbServer();

  // Hosts wait until then, so the orders before it hold from the very first moment.
  void Start();

  bool Obey(const std::string& verb, std::uint32_t serial, std::istream& arguments);
  Bytes StorageOf(std::uint32_t serial);
  int FrameRate();

 private:
  struct Host {
    int connection = -1;
    Bytes incoming;
    Bytes outgoing;
    std::size_t sent = 0;  // of the outgoing bytes
    int known_changes = -1;
    std::set<std::uint32_t> claimed;  // nodes
  };

  void Serve(std::stop_token stop);
  void Wait(TimePoint until);
  void Wake() const;
  void Accept();
  bool Hear(Host& host);
  void Answer(Host& host, const LinkHeader& header, ByteView bytes);
  void Deliver(std::uint32_t node, const UsbBlock& block);
  void Flush(Host& host);
  static void Put(Host& host, LinkMessage message, std::uint32_t node, int pipe, ByteView bytes);

  std::mutex mutex_;  // guards the bus
  UsbBus bus_;

  Markers markers_;
  int listener_;
  int wake_;
  std::list<Host> hosts_;  // the thread's own
  std::jthread thread_;
};

}  // namespace simulated_cameras
