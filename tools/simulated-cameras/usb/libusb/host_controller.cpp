#include "tools/simulated-cameras/usb/libusb/host_controller.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <utility>

#include "tools/simulated-cameras/priority.h"

namespace simulated_cameras {
namespace {

// What Linux allows for the transfers of all devices together.
constexpr std::size_t kMostBytesInFlight = 16 << 20;
// A camera loses the frames that its host doesn't fetch.
constexpr std::size_t kMostWaitingBlocks = 64;

// Repeats send or recv until all bytes have moved.
template <typename Byte, typename Move>
bool MoveAll(int connection, Byte* bytes, std::size_t size, Move move) {
  while (size > 0) {
    const ssize_t length = move(connection, bytes, size, MSG_NOSIGNAL);
    if (length < 0 && errno == EINTR) continue;
    if (length <= 0) return false;
    bytes += length;
    size -= length;
  }
  return true;
}

}  // namespace

HostController::HostController() {
  // The first message says what is plugged in, which must be known when libusb_init returns.
  Connect();
  if (connection_ >= 0 && !Receive()) Disconnect();
  events_.clear();
  listener_ = std::thread([this] { KeepListening(); });
}

HostController::~HostController() {
  {
    std::scoped_lock lock(send_mutex_, mutex_);
    ending_ = true;
    if (connection_ >= 0) shutdown(connection_, SHUT_RDWR);
  }
  answered_.notify_all();
  listener_.join();
}

// ---- The link ----

void HostController::KeepListening() {
  NeverWaitForOthers();
  constexpr std::chrono::milliseconds kPause(100);
  for (;;) {
    if (connection_ >= 0) {
      while (Receive()) continue;
      Disconnect();
    }
    if (Lock lock(mutex_); answered_.wait_for(lock, kPause, [this] { return ending_; })) return;
    Connect();
  }
}

void HostController::Connect() {
  const int connection = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const sockaddr_un address = AbstractAddress(socket_name_);
  const bool connected =
      connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0 &&
      IsPeerOwnUser(connection);
  std::scoped_lock lock(send_mutex_, mutex_);
  if (connected && !ending_) {
    connection_ = connection;
  } else {
    close(connection);
  }
}

void HostController::Disconnect() {
  shutdown(connection_, SHUT_RDWR);
  std::scoped_lock lock(send_mutex_, mutex_);
  close(std::exchange(connection_, -1));
  UpdateDevices({});
}

bool HostController::Receive() {
  LinkHeader header;
  if (!MoveAll(connection_, reinterpret_cast<char*>(&header), sizeof(header), recv)) return false;
  std::vector<std::uint8_t> bytes(header.size);
  if (!MoveAll(connection_, bytes.data(), bytes.size(), recv)) return false;

  Lock lock(mutex_);
  if (header.message == LinkMessage::kBlock) {
    TakeBlock(header, std::move(bytes));
  } else if (header.message == LinkMessage::kNodes) {
    std::vector<UsbNode> nodes(bytes.size() / sizeof(UsbNode));
    std::copy_n(bytes.begin(), nodes.size() * sizeof(UsbNode),
                reinterpret_cast<std::uint8_t*>(nodes.data()));
    UpdateDevices(nodes);
  } else {
    claim_answers_[header.node] = header.message == LinkMessage::kGranted;
    answered_.notify_all();
  }
  return true;
}

bool HostController::Send(LinkMessage message, std::uint32_t node,
                          std::span<const std::uint8_t> bytes) {
  const LinkHeader header{message, 0, node, static_cast<std::uint32_t>(bytes.size())};
  std::vector<std::uint8_t> whole(sizeof(header) + bytes.size());
  std::memcpy(whole.data(), &header, sizeof(header));
  std::ranges::copy(bytes, whole.begin() + sizeof(header));
  Lock lock(send_mutex_);
  return MoveAll(connection_, whole.data(), whole.size(), send);
}

// ---- Devices ----

void HostController::UpdateDevices(std::span<const UsbNode> nodes) {
  for (auto entry = devices_.rbegin(); entry != devices_.rend(); ++entry) {
    libusb_device& device = *entry->second;
    if (std::ranges::count(nodes, device.node.id, &UsbNode::id) > 0) continue;
    device.present = false;
    EndReads(device, LIBUSB_TRANSFER_NO_DEVICE);
    Announce(device, LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT);
    departed_.push_back(std::move(entry->second));
  }
  std::erase_if(devices_, [](const auto& entry) { return entry.second == nullptr; });
  for (const UsbNode& node : nodes) {
    std::unique_ptr<libusb_device>& device = devices_[node.id];
    if (device == nullptr) {
      libusb_device* parent = node.parent == 0 ? nullptr : devices_.at(node.parent).get();
      device.reset(new libusb_device{*this, node, parent});
      Announce(*device, LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED);
    }
    device->permitted = node.permitted;
  }
  answered_.notify_all();
}

std::vector<libusb_device*> HostController::Devices() {
  Lock lock(mutex_);
  std::vector<libusb_device*> devices;
  for (const auto& [id, device] : devices_) devices.push_back(device.get());
  return devices;
}

int HostController::MayOpen(const libusb_device& device) {
  Lock lock(mutex_);
  if (!device.present) return LIBUSB_ERROR_NO_DEVICE;
  return device.permitted ? LIBUSB_SUCCESS : LIBUSB_ERROR_ACCESS;
}

int HostController::Claim(libusb_device_handle& handle) {
  libusb_device& device = handle.device;
  Lock lock(mutex_);
  if (!device.present) return LIBUSB_ERROR_NO_DEVICE;
  if (device.owner != nullptr) return device.owner == &handle ? LIBUSB_SUCCESS : LIBUSB_ERROR_BUSY;
  device.owner = &handle;
  claim_answers_.erase(device.node.id);
  lock.unlock();
  Send(LinkMessage::kClaim, device.node.id);
  lock.lock();
  answered_.wait(lock, [&] { return !device.present || claim_answers_.contains(device.node.id); });
  if (device.present && claim_answers_[device.node.id]) return LIBUSB_SUCCESS;
  device.owner = nullptr;
  return device.present ? LIBUSB_ERROR_BUSY : LIBUSB_ERROR_NO_DEVICE;
}

int HostController::Release(libusb_device_handle& handle) {
  libusb_device& device = handle.device;
  Lock lock(mutex_);
  if (device.owner != &handle) return LIBUSB_ERROR_NOT_FOUND;
  device.owner = nullptr;
  if (!device.present) return LIBUSB_ERROR_NO_DEVICE;
  EndReads(device, LIBUSB_TRANSFER_CANCELLED);
  lock.unlock();
  Send(LinkMessage::kRelease, device.node.id);
  return LIBUSB_SUCCESS;
}

// ---- Transfers ----

// As on a real bus, only the owner of a device reaches it, and only by endpoints that it has.
static int MayUse(const libusb_device_handle& handle, std::uint8_t endpoint) {
  const libusb_device& device = handle.device;
  if (!device.present) return LIBUSB_ERROR_NO_DEVICE;
  for (int pipe = 0; device.owner == &handle && pipe < device.node.pipe_count; ++pipe) {
    if (EndpointOfPipe(pipe) == endpoint) return LIBUSB_SUCCESS;
  }
  return LIBUSB_ERROR_NOT_FOUND;
}

int HostController::ClearHalt(libusb_device_handle& handle, std::uint8_t endpoint) {
  Lock lock(mutex_);
  if (const int error = MayUse(handle, endpoint)) return error;
  libusb_device::Pipe& pipe = handle.device.pipes[endpoint];
  pipe.blocks.clear();
  pipe.taken = 0;
  return LIBUSB_SUCCESS;
}

int HostController::Write(libusb_device_handle& handle, std::uint8_t endpoint,
                          std::span<const std::uint8_t> bytes) {
  if (endpoint & LIBUSB_ENDPOINT_IN) return LIBUSB_ERROR_NOT_SUPPORTED;
  if (Lock lock(mutex_); const int error = MayUse(handle, endpoint)) return error;
  return Send(LinkMessage::kBlock, handle.device.node.id, bytes) ? LIBUSB_SUCCESS
                                                                 : LIBUSB_ERROR_NO_DEVICE;
}

int HostController::Submit(libusb_transfer& read) {
  if (!(read.endpoint & LIBUSB_ENDPOINT_IN)) return LIBUSB_ERROR_NOT_SUPPORTED;
  Lock lock(mutex_);
  if (const int error = MayUse(*read.dev_handle, read.endpoint)) return error;
  if (bytes_in_flight_ + read.length > kMostBytesInFlight) return LIBUSB_ERROR_NO_MEM;
  bytes_in_flight_ += read.length;
  read.actual_length = 0;
  libusb_device::Pipe& pipe = read.dev_handle->device.pipes[read.endpoint];
  pipe.reads.push_back(&read);
  FillReads(pipe);
  return LIBUSB_SUCCESS;
}

int HostController::Cancel(libusb_transfer& read) {
  Lock lock(mutex_);
  if (std::erase(read.dev_handle->device.pipes[read.endpoint].reads, &read) == 0) {
    return LIBUSB_ERROR_NOT_FOUND;
  }
  Complete(read, LIBUSB_TRANSFER_CANCELLED);
  return LIBUSB_SUCCESS;
}

void HostController::TakeBlock(const LinkHeader& header, std::vector<std::uint8_t> block) {
  const auto device = devices_.find(header.node);
  if (device == devices_.end() || device->second->owner == nullptr) return;
  libusb_device::Pipe& pipe = device->second->pipes[EndpointOfPipe(header.pipe)];
  if (pipe.blocks.size() < kMostWaitingBlocks) pipe.blocks.push_back(std::move(block));
  FillReads(pipe);
}

// Each block ends with a read that it doesn't fill, even if that one stays empty.
void HostController::FillReads(libusb_device::Pipe& pipe) {
  while (!pipe.reads.empty() && !pipe.blocks.empty()) {
    libusb_transfer& read = *pipe.reads.front();
    pipe.reads.pop_front();
    const std::vector<std::uint8_t>& block = pipe.blocks.front();
    read.actual_length = std::min(read.length, static_cast<int>(block.size() - pipe.taken));
    std::copy_n(block.begin() + pipe.taken, read.actual_length, read.buffer);
    pipe.taken += read.actual_length;
    if (read.actual_length < read.length) {
      pipe.blocks.pop_front();
      pipe.taken = 0;
    }
    Complete(read, LIBUSB_TRANSFER_COMPLETED);
  }
}

void HostController::EndReads(libusb_device& device, libusb_transfer_status status) {
  for (auto& [endpoint, pipe] : device.pipes) {
    for (libusb_transfer* read : pipe.reads) Complete(*read, status);
  }
  device.pipes.clear();
}

void HostController::Complete(libusb_transfer& read, libusb_transfer_status status) {
  bytes_in_flight_ -= read.length;
  events_.push_back([&read, status] {
    read.status = status;
    read.callback(&read);
  });
  has_events_.notify_one();
}

// ---- Events ----

void HostController::Announce(libusb_device& device, libusb_hotplug_event event) {
  events_.push_back([this, &device, event] {
    Lock lock(callback_mutex_);
    for (const auto& [handle, callback] : callbacks_) callback(&device, event);
  });
  has_events_.notify_one();
}

int HostController::AddHotplugCallback(HotplugCallback callback) {
  Lock lock(callback_mutex_);
  callbacks_[++last_callback_] = std::move(callback);
  return last_callback_;
}

void HostController::RemoveHotplugCallback(int handle) {
  Lock lock(callback_mutex_);
  callbacks_.erase(handle);
}

void HostController::HandleEvents() {
  Lock lock(mutex_);
  has_events_.wait(lock, [this] { return interrupted_ || !events_.empty(); });
  interrupted_ = false;
  const auto events = std::exchange(events_, {});
  lock.unlock();
  for (const auto& event : events) event();
}

void HostController::Interrupt() {
  Lock lock(mutex_);
  interrupted_ = true;
  has_events_.notify_all();
}

}  // namespace simulated_cameras
