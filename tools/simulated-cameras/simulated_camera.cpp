#include "tools/simulated-cameras/simulated_camera.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <nlohmann/json.hpp>

namespace simulated_cameras {
namespace {

// Cameras in different processes count alike without a word, since all read the same clock.
std::uint64_t FrameAt(TimePoint now, float rate) {
  const std::chrono::duration<double> seconds = now.time_since_epoch();
  return static_cast<std::uint64_t>(std::floor(seconds.count() * rate));
}

TimePoint StartOf(std::uint64_t frame, float rate) {
  // A little late, so that rounding never finds the frame before.
  constexpr double kMargin = 2e-6;
  const std::chrono::duration<double> seconds(static_cast<double>(frame) / rate + kMargin);
  return TimePoint(std::chrono::duration_cast<TimePoint::duration>(seconds));
}

}  // namespace

SimulatedCamera::SimulatedCamera(const SceneCamera& camera, Network& network,
                                 const Reporter& report)
    : serial_(camera.serial),
      model_(camera.model),
      network_(network),
      report_(report),
      encoder_(camera.model.lens.width, camera.model.lens.height),
      protocol_(camera.serial, camera.revision, *this) {}

int SimulatedCamera::handle() const {
  std::lock_guard lock(mutex_);
  return socket_.handle();
}

void SimulatedCamera::HearBroadcast(ByteView datagram, std::uint32_t sender, TimePoint now) {
  std::lock_guard lock(mutex_);
  protocol_.HearBroadcast(datagram, sender, now);
  SendWaiting();
}

void SimulatedCamera::ReceiveAll(TimePoint now) {
  std::array<std::uint8_t, 2048> buffer;
  Endpoint sender;
  std::lock_guard lock(mutex_);
  // A reset closes the socket on the way.
  while (socket_.is_open()) {
    const ByteView datagram = socket_.Receive(buffer, sender);
    if (datagram.empty()) break;
    protocol_.Receive(datagram, now);
  }
  SendWaiting();
}

TimePoint SimulatedCamera::DoChores(TimePoint now) {
  std::lock_guard lock(mutex_);
  protocol_.DoChores(now);
  SendWaiting();
  return protocol_.next_chore();
}

bool SimulatedCamera::OrderFault(const std::string& fault, std::istream& arguments) {
  std::lock_guard lock(mutex_);
  return faults_.Order(fault, arguments);
}

TimePoint SimulatedCamera::SendDue(TimePoint now, const MarkerSource& markers) {
  std::unique_lock lock(mutex_);
  SendWaiting();
  const Stream stream = protocol_.stream();
  if (!stream.running) return line_.next_due();

  // A camera skips no frame because this machine is busy: those that the thread has slept through
  // are sent late. The host has ten buffers for each camera, so many more would be lost anyway.
  constexpr std::uint64_t kMostLate = 8;
  const std::uint64_t current = FrameAt(now, stream.rate);
  const bool late = last_frame_ < current && current - last_frame_ <= kMostLate;
  const std::uint64_t frame = late ? last_frame_ + 1 : current;
  if (frame != last_frame_ && !line_.IsBusy(now)) {
    const auto number = static_cast<std::uint32_t>(frame % kFrameNumbers);
    const std::uint32_t frame_id = (number + faults_.counter_offset) % kFrameNumbers;
    lock.unlock();
    std::vector<Bytes> fragments = EncodeFrame(stream, frame_id, markers(number));
    lock.lock();
    if (protocol_.stream().running) SendFrame(std::move(fragments), frame_id);
  }
  last_frame_ = frame;
  return std::min(line_.next_due(), StartOf(frame + 1, stream.rate));
}

std::vector<Bytes> SimulatedCamera::EncodeFrame(const Stream& stream, std::uint32_t frame_id,
                                                const std::vector<Marker>& markers) {
  std::vector<Sighting> sightings;
  for (const Marker& marker : markers) {
    const auto sighting = model_.Observe(marker.position, marker.radius);
    if (sighting && !stream.mask.Hides(*sighting)) sightings.push_back(*sighting);
  }
  return encoder_.Encode(stream.format, frame_id, sightings);
}

void SimulatedCamera::SendFrame(std::vector<Bytes> fragments, std::uint32_t frame_id) {
  const Endpoint host = protocol_.host();
  faults_.Damage(fragments);
  for (Bytes& fragment : fragments) Put(host, std::move(fragment));
  SendWaiting();

  if (faults_.foreign) {
    // One large spot in the upper left corner, where no true frame has any.
    const Sighting forged{{4, 4}, 100};
    for (const Bytes& fragment : Fragment(kObjectFrame, frame_id, EncodeObjects({&forged, 1}))) {
      network_.interloper.Send(host, fragment);
    }
  }
}

bool SimulatedCamera::TakeAddress(std::uint32_t address) {
  return socket_.Open({address, kDevicePort});
}

void SimulatedCamera::LeaveAddress() {
  line_.Clear();
  socket_.Close();
}

void SimulatedCamera::Broadcast(Bytes datagram) { Put(network_.everyone, std::move(datagram)); }

void SimulatedCamera::SendToHost(Endpoint host, Bytes datagram) {
  const bool acknowledgement = datagram[2] == kAcknowledgeFlags;
  if (acknowledgement && faults_.lost_acknowledgements > 0) {
    --faults_.lost_acknowledgements;
    return;
  }
  Put(host, std::move(datagram));
}

void SimulatedCamera::Report(const char* event, nlohmann::json details) {
  details["event"] = event;
  details["serial"] = serial_;
  report_(details);
}

void SimulatedCamera::Put(Endpoint to, Bytes datagram) {
  if (faults_.muted) return;
  line_.Put(to, std::move(datagram), std::chrono::steady_clock::now() + faults_.delay);
}

void SimulatedCamera::SendWaiting() {
  const TimePoint now = std::chrono::steady_clock::now();
  UdpSocket& socket = socket_.is_open() ? socket_ : network_.broadcasts;
  while (const auto parcel = line_.Take(now)) socket.Send(parcel->to, parcel->datagram);
}

}  // namespace simulated_cameras
