#include "tools/simulated-cameras/usb/usb_bus.h"

#include <algorithm>
#include <cstdio>
#include <istream>
#include <nlohmann/json.hpp>
#include <stdexcept>

namespace simulated_cameras {
namespace {

[[noreturn]] void RefuseDevice(std::uint32_t serial, const std::string& reason) {
  throw std::runtime_error("The USB device " + std::to_string(serial) + " " + reason + ".");
}

void RequireImagers(const UsbHardware& hardware) {
  const UsbModel& model = UsbModelOf(hardware.revision);
  std::vector<int> indices;
  for (const UsbHardware::Optics& optics : hardware.imagers) {
    indices.push_back(optics.index);
    if (optics.camera.lens.width != model.width || optics.camera.lens.height != model.height) {
      RefuseDevice(hardware.serial, "needs a width of " + std::to_string(model.width) +
                                        " and a height of " + std::to_string(model.height));
    }
  }
  const auto require = [&](const std::vector<int>& wanted, const std::string& text) {
    if (indices != wanted) RefuseDevice(hardware.serial, "needs " + text);
  };
  if (model.revision == 16) return require({0, 1, 2}, "the imagers 0, 1 and 2, in this order");
  if (model.revision == 17) return require({0, 2}, "the imagers 0 and 2, in this order");
  if (model.family != UsbFamily::kHub) require({0}, "imager 0 and no other");
}

// The count that an order may end with.
std::optional<int> OptionalCount(std::istream& arguments, int otherwise) {
  if ((arguments >> std::ws).eof()) return otherwise;
  int count = 0;
  if (!(arguments >> count) || count < 0) return std::nullopt;
  return count;
}

}  // namespace

UsbBus::UsbBus(const Scene& scene, Reporter report) : report_(std::move(report)) {
  for (const SceneHub& hub : scene.hubs) AddHub(hub);
  std::uint8_t number = 0;
  for (const SceneCamera& camera : scene.cameras) {
    if (camera.IsUsb()) AddCamera(camera, ++number);
  }
  for (const Socket& socket : sockets_) RequireImagers(socket.hardware);
  SwitchPower();
}

void UsbBus::AddHub(const SceneHub& hub) {
  if (UsbModelOf(hub.revision).family != UsbFamily::kHub) RefuseDevice(hub.serial, "is no hub");
  Socket& socket = sockets_.emplace_back();
  socket.hardware = {.serial = hub.serial, .revision = hub.revision, .sub_model = hub.sub_model};
  socket.root_port = ++root_ports_in_use_;
  socket.hub_port = ++socket.ports_in_use;  // its FPGA hangs on its own first port
}

void UsbBus::AddCamera(const SceneCamera& camera, std::uint8_t number) {
  const std::uint32_t serial = camera.DeviceSerial();
  Socket* socket = Find(serial);
  if (socket == nullptr) {
    Socket* hub = Find(camera.hub);
    if (camera.hub != 0 && (hub == nullptr || hub->ports_in_use == 0)) {
      RefuseDevice(serial, "hangs on a hub that the scene doesn't have");
    }
    socket = &sockets_.emplace_back();
    socket->hardware = {serial, camera.revision, camera.product_line, camera.sub_model};
    if (UsbModelOf(camera.revision).family == UsbFamily::kBar) {
      socket->hardware.storage = StorageWith(camera.stored_file);
    }
    socket->hub = hub;
    socket->root_port = hub ? hub->root_port : ++root_ports_in_use_;
    socket->hub_port = hub ? ++hub->ports_in_use : 0;
  }
  socket->hardware.imagers.push_back({camera.imager, number, camera.model});
}

UsbBus::Socket* UsbBus::Find(std::uint32_t serial) {
  const auto socket =
      std::ranges::find(sockets_, serial, [](const Socket& s) { return s.hardware.serial; });
  return socket == sockets_.end() ? nullptr : &*socket;
}

void UsbBus::SwitchPower() {
  for (Socket& socket : sockets_) {
    if (!socket.plugged || (socket.hub && !socket.hub->plugged)) {
      socket.device.reset();
    } else if (!socket.device) {
      socket.device.emplace(socket.hardware, report_);
      if (socket.ports_in_use > 0) socket.chip_node = ++last_node_;
      socket.node = ++last_node_;
    }
  }
  ++changes_;
}

std::vector<UsbNode> UsbBus::Nodes() const {
  std::vector<UsbNode> nodes;
  for (const Socket& socket : sockets_) {
    if (!socket.device) continue;
    const UsbModel& model = socket.device->model();
    const auto root_port = static_cast<std::uint8_t>(socket.root_port);
    if (socket.chip_node != 0) {
      UsbNode chip{socket.chip_node, 0, model.vendor, kHubChipProduct, root_port};
      std::snprintf(chip.serial_text.data(), chip.serial_text.size(), "JUNCTR%06X",
                    socket.hardware.serial);
      nodes.push_back(chip);
    }
    nodes.push_back({.id = socket.node,
                     .parent = (socket.hub ? socket.hub : &socket)->chip_node,
                     .vendor = model.vendor,
                     .product = model.product,
                     .root_port = root_port,
                     .hub_port = static_cast<std::uint8_t>(socket.hub_port),
                     .pipe_count = static_cast<std::uint8_t>(socket.device->pipe_count()),
                     .permitted = socket.permitted});
  }
  return nodes;
}

void UsbBus::Write(std::uint32_t node, ByteView message, const Sink& sink) {
  const auto socket = std::ranges::find(sockets_, node, &Socket::node);
  if (socket == sockets_.end() || !socket->device) return;
  const std::optional<UsbBlock> reply = socket->device->Take(message);
  if (reply && !socket->muted) sink(node, *reply);
  if (socket->messages_until_unplugged > 0 && --socket->messages_until_unplugged == 0) {
    socket->plugged = false;
    SwitchPower();
    report_({{"event", "unplugged"}, {"serial", socket->hardware.serial}});
  }
}

TimePoint UsbBus::SendDue(TimePoint now, const MarkerSource& markers, const Sink& sink) {
  int rate = 0;  // of the fastest camera: steps at a slower one's would skip frames of it
  for (const Socket& socket : sockets_) rate = std::max(rate, socket.FrameRate());
  if (rate > 0) now = time_.Next(now, static_cast<float>(rate));
  TimePoint next = TimePoint::max();
  std::vector<UsbBlock> blocks;
  for (Socket& socket : sockets_) {
    if (!socket.device || socket.muted) continue;
    blocks.clear();
    next = std::min(next, socket.device->SendDue(now, socket.PaceOfHub(), markers, blocks));
    for (UsbBlock& block : blocks) {
      if (socket.damaged_blocks > 0) {
        --socket.damaged_blocks;
        block.bytes.front() ^= 0xFF;
      }
      sink(socket.node, block);
    }
  }
  return next;
}

int UsbBus::FrameRate() const {
  for (const Socket& socket : sockets_) {
    if (const int rate = socket.FrameRate(); rate > 0) return rate;
  }
  return 0;
}

int UsbBus::Socket::FrameRate() const {
  if (!device || hardware.imagers.empty()) return 0;
  return PaceOfHub().value_or(device->OwnRate());
}

bool UsbBus::Obey(const std::string& verb, std::uint32_t serial, std::istream& arguments) {
  Socket* socket = Find(serial);
  const std::optional<int> count = OptionalCount(arguments, verb == "damage" ? 1 : 0);
  if (socket == nullptr || !count) return false;
  if (verb == "unplug" && *count > 0) {
    socket->messages_until_unplugged = *count;
  } else if (verb == "plug" || verb == "unplug") {
    socket->plugged = verb == "plug";
    SwitchPower();
  } else if (verb == "allow" || verb == "deny") {
    socket->permitted = verb == "allow";
    ++changes_;
  } else if (verb == "mute" || verb == "unmute") {
    socket->muted = verb == "mute";
  } else if (verb == "damage") {
    socket->damaged_blocks = *count;
  } else {
    return false;
  }
  return true;
}

Bytes UsbBus::StorageOf(std::uint32_t serial) {
  const Socket* socket = Find(serial);
  return socket ? socket->hardware.storage : Bytes();
}

}  // namespace simulated_cameras
