#pragma once

#include <cstdint>
#include <functional>
#include <iosfwd>
#include <list>
#include <optional>
#include <string>
#include <vector>

#include "tools/simulated-cameras/frame_clock.h"
#include "tools/simulated-cameras/scene.h"
#include "tools/simulated-cameras/usb/usb_device.h"
#include "tools/simulated-cameras/usb/usb_link.h"

namespace simulated_cameras {

// The USB devices of a scene with their cables, all plugged in at the start, and what goes wrong
// with them by order. It has no transport either. For one thread at a time.
class UsbBus {
 public:
  using Sink = std::function<void(std::uint32_t node, const UsbBlock& block)>;

  // Throws std::runtime_error with one clear sentence when the scene has impossible devices.
  UsbBus(const Scene& scene, Reporter report);

  // What has power now, hubs before what hangs on them.
  std::vector<UsbNode> Nodes() const;
  // Grows whenever the nodes change.
  int changes() const { return changes_; }

  // Gives a device a message of the host. Nothing happens for a node that has gone.
  void Write(std::uint32_t node, ByteView message, const Sink& sink);
  // Sends the frames that are due, and returns when there are more.
  TimePoint SendDue(TimePoint now, const MarkerSource& markers, const Sink& sink);

  // At which the first camera counts frames; 0 while none has power.
  int FrameRate() const;

  // Takes one order, for example "damage" with "3". False when it makes no sense.
  bool Obey(const std::string& verb, std::uint32_t serial, std::istream& arguments);

  // All addresses of a bar's storage.
  Bytes StorageOf(std::uint32_t serial);

 private:
  struct Socket {
    UsbHardware hardware;
    Socket* hub = nullptr;
    int root_port = 0;
    int hub_port = 0;
    int ports_in_use = 0;  // of a hub

    bool plugged = true;
    bool permitted = true;
    bool muted = false;
    int damaged_blocks = 0;            // still to come
    int messages_until_unplugged = 0;  // 0 when it stays

    std::optional<int> PaceOfHub() const { return hub ? hub->device->pace() : std::nullopt; }
    int FrameRate() const;  // 0 for a hub and without power

    std::optional<UsbDevice> device;  // while it has power
    std::uint32_t node = 0;
    std::uint32_t chip_node = 0;  // of the USB hub inside a synchronisation hub
  };

  void AddHub(const SceneHub& hub);
  void AddCamera(const SceneCamera& camera, std::uint8_t number);
  Socket* Find(std::uint32_t serial);
  void SwitchPower();

  Reporter report_;
  std::list<Socket> sockets_;  // hubs first
  int root_ports_in_use_ = 0;
  std::uint32_t last_node_ = 0;
  int changes_ = 0;
  CameraTime time_;
};

}  // namespace simulated_cameras
