/*
 * Plays one camera, or the sync device, towards a host. Datagrams from the network go to
 * protocol_, and SendDue adds a picture or a status for each new frame while the stream runs. What
 * either wants to send passes through Put, where faults can drop or delay it, and waits in line_
 * until SendWaiting finds it due. Entry points such as ReceiveAll and SendDue lock mutex_; helpers
 * such as Put and SendWaiting count on it being held.
 */
#include "tools/simulated-cameras/simulated_camera.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <nlohmann/json.hpp>

#include "tools/simulated-cameras/frame_clock.h"

namespace simulated_cameras {

SimulatedCamera::SimulatedCamera(const SceneCamera& camera, Network& network,
                                 const Reporter& report)
    : serial_(camera.serial),
      is_sync_device_(camera.revision == kSyncDeviceRevision),
      model_(camera.model),
      network_(network),
      report_(report),
      encoder_(camera.model.lens.width, camera.model.lens.height, camera.model.light),
      protocol_(camera.serial, camera.revision, *this) {
  // Each camera thus has its own sequence of chances, the same in every run.
  faults_.chance.seed(camera.serial);
}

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

// Orders for the sync device are refused by every other camera; the remaining verbs are left to
// the faults.
bool SimulatedCamera::Obey(const std::string& verb, std::istream& arguments) {
  if (verb == "timecode" || verb == "input" || verb == "record") {
    return is_sync_device_ && network_.sync_device.Obey(verb, arguments);
  }
  std::lock_guard lock(mutex_);
  return faults_.Order(verb, arguments);
}

// The sync device's own stream counts as 0, and so does one that isn't running, unless `resting`
// asks for the rate regardless.
float SimulatedCamera::FrameRate(bool resting) const {
  std::lock_guard lock(mutex_);
  const Stream stream = protocol_.stream();
  return resting || (stream.running && !is_sync_device_) ? RateOf(stream) : 0;
}

// The sync device's locked rate goes before the stream's own, which stays in force while there is
// no lock.
float SimulatedCamera::RateOf(const Stream& stream) const {
  if (!is_sync_device_ && !stream.follows_sync_device) return stream.rate;
  return network_.sync_device.LockedRate().value_or(stream.rate);
}

// Sends at most one new frame and returns when to call again: when the next parcel is due or the
// next frame starts, whichever is earlier.
TimePoint SimulatedCamera::SendDue(TimePoint frame_time, const MarkerSource& markers) {
  std::unique_lock lock(mutex_);
  SendWaiting();
  Stream stream = protocol_.stream();
  if (!stream.running) return line_.next_due();
  stream.rate = RateOf(stream);

  const std::uint64_t frame = FrameAt(frame_time, stream.rate);
  // One that began before the others' fell into a time that this machine has slept through.
  const std::chrono::duration<float> age = frame_time - StartOf(frame, stream.rate);
  // At a count_rate of 100, a frame that began 0.02 seconds ago gives 2 and is left out.
  const bool is_new = frame != last_frame_ && age.count() * network_.count_rate < 1;
  if (is_new && !line_.IsBusy(std::chrono::steady_clock::now())) {
    const std::uint64_t common = CommonNumber(frame, stream.rate, network_.count_rate);
    // This number picks the positions, so that all cameras show the same moment. The host gets
    // frame_id, which faults can shift without moving the markers: an offset of 5 turns 2^24 - 2
    // into 3.
    const auto number = static_cast<std::uint32_t>(common % kFrameNumbers);
    const std::uint64_t counted = faults_.counts_alone ? frame : common;
    const auto frame_id =
        static_cast<std::uint32_t>((counted + faults_.counter_offset) % kFrameNumbers);
    // Encoding takes time, and datagrams can be handled meanwhile. One of them may stop the
    // stream, hence the second look at running below.
    lock.unlock();
    std::vector<Bytes> fragments = EncodeFrame(stream, frame_id, markers(number));
    lock.lock();
    if (protocol_.stream().running) SendFrame(std::move(fragments), frame_id);
  }
  // Also set when the line was busy, so a skipped frame isn't made up for later.
  last_frame_ = frame;
  return std::min(line_.next_due(), StartOf(frame + 1, stream.rate));
}

std::vector<Bytes> SimulatedCamera::EncodeFrame(const Stream& stream, std::uint32_t frame_id,
                                                const std::vector<Marker>& markers) {
  if (is_sync_device_) return {network_.sync_device.Status(frame_id)};
  std::vector<Sighting> sightings;
  for (const Marker& marker : markers) {
    const auto sighting = Observe(model_, marker);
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
      // Goes out directly, past line_ and the faults that Put applies, under the same frame_id as
      // the true frame.
      network_.interloper.Send(host, fragment);
    }
  }
}

bool SimulatedCamera::TakeAddress(std::uint32_t address) {
  return socket_.Open({address, kDevicePort});
}

void SimulatedCamera::LeaveAddress() {
  if (is_sync_device_) network_.sync_device.ForgetHost();
  // Anything still waiting would otherwise go out through the broadcast socket, which SendWaiting
  // uses once this one is closed.
  line_.Clear();
  socket_.Close();
}

void SimulatedCamera::Broadcast(Bytes datagram) { Put(network_.everyone, std::move(datagram)); }

void SimulatedCamera::SendToHost(Endpoint host, Bytes datagram) {
  const bool acknowledgement = datagram[2] == kAcknowledgeFlags;
  if (acknowledgement && faults_.lost_acknowledgements > 0) {
    // Counts down, so a value of 2 swallows the next two acknowledgements and no other datagrams.
    --faults_.lost_acknowledgements;
    return;
  }
  Put(host, std::move(datagram));
}

void SimulatedCamera::Synchronise(ByteView command) {
  if (!is_sync_device_) return;
  if (Read16(command, 0) == kSynchronisation) {
    Report("synchronisation", network_.sync_device.TakeSettings(command));
    return;
  }
  // Any other command is read as the recording state, with its switch in the four bytes from
  // offset 4.
  const bool recording = Read32(command, 4) != 0;
  network_.sync_device.TakeRecordingState(recording);
  Report("recording", {{"on", recording}});
}

void SimulatedCamera::Report(const char* event, nlohmann::json details) {
  details["event"] = event;
  details["serial"] = serial_;
  report_(details);
}

void SimulatedCamera::Put(Endpoint to, Bytes datagram) {
  if (faults_.muted || faults_.LosesNext()) return;
  // The delay counts from now, not from the frame's start.
  line_.Put(to, std::move(datagram), std::chrono::steady_clock::now() + faults_.delay);
}

void SimulatedCamera::SendWaiting() {
  const TimePoint now = std::chrono::steady_clock::now();
  UdpSocket& socket = socket_.is_open() ? socket_ : network_.broadcasts;
  while (const auto parcel = line_.Take(now)) socket.Send(parcel->to, parcel->datagram);
}

}  // namespace simulated_cameras
