/*
 * Plays the camera's part in the talk with its host as a machine of three states, driven by calls
 * from outside that bring the datagrams and the time. HearBroadcast leads to an assignment or a
 * reset; Receive acknowledges a direct command, drops repeats, checks the length and hands the
 * rest to Apply, which chiefly changes the wanted stream. DoChores must be called regularly, since
 * it sends the periodic messages and notices a silent host. Answers and events leave through the
 * port, and StartAgain is the way back from an assigned or abandoned state to an unassigned one.
 */
#include "tools/simulated-cameras/camera_protocol.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <nlohmann/json.hpp>

namespace simulated_cameras {
namespace {

using namespace std::chrono_literals;

constexpr std::uint8_t kLargeCameraRevision = 26;

constexpr auto kAnnouncePeriod = 1s;
constexpr auto kTelemetryPeriod = 500ms;
constexpr auto kBeaconPeriod = 1s;
constexpr auto kHostPatience = 3s;  // without a telemetry receipt

// The length of a command by its type; 0 for a type that no host sends.
std::size_t CommandSize(ByteView command) {
  const std::uint16_t type = Read16(command, 0);
  const std::uint32_t value = Read32(command, 4);
  constexpr std::size_t kLargestPiece = 1448;
  switch (type) {
    case kEcho:
      // An echo may have any length from 4 bytes on: the result then equals the actual size, so
      // Receive's comparison passes.
      return std::max<std::size_t>(command.size(), 4);
    case kFpgaUpload:
    case kFirmwareUpload:
    case kFirmwareFlash:
      if (value == kUploadChunk) {
        // The header's 16 bytes and the piece whose length stands at offset 12. The cap makes an
        // oversized claim fail: a piece of 2000 bytes gives 16 + 1448 = 1464, which a datagram of
        // 2016 bytes doesn't match.
        return 16 + std::min<std::size_t>(Read32(command, 12), kLargestPiece);
      }
      return type == kFpgaUpload ? 12 : 8;
    case kFactorySettings:
      return 84;
    case kBlockingMask:
      // Mask data varies in length, so here only the first 8 bytes are demanded;
      // BlockingMask::Take judges the rest.
      return value == kMaskData ? std::max<std::size_t>(command.size(), 8) : 8;
    case kRegisterWrite:
    case kQuietMode:
    case kSerialBusWrite:
      return 12;
    case kDeviceLevel:
      return 24;
    case kConsoleLine:
      return 264;
    case kSynchronisation:
      return 60;
    case kStartStop:
    case kFrameRate:
    case 11:  // exposure
    case 12:  // LED brightness
    case kThreshold:
    case 14:  // numeric display
    case 15:  // IR filter
    case kVideoType:
    case 19:  // FPGA register read
    case kStatusRequest:
    case kMjpegQuality:
    case kHibernation:
    case 36:  // to 41: object mode
    case 37:
    case 38:
    case 39:
    case 40:
    case 41:
    case 43:  // continuous IR
    case kExternalRate:
    case kRecordingState:
      return 8;
    default:
      // No datagram that gets this far has 0 bytes, so Receive reports an unknown type as misread.
      return 0;
  }
}

// Null marks a type that can't be streamed. Apply relies on this to reject a video type, so a
// format chosen by the host has a name when SetRunning reports it.
const char* FormatName(MessageType type) {
  switch (type) {
    case kSegmentFrame:
      return "segments";
    case kGreyscaleFrame:
      return "greyscale";
    case kPrecisionFrame:
      return "precision";
    case kMjpegFrame:
      return "mjpeg";
    case kObjectFrame:
      return "objects";
    default:
      return nullptr;
  }
}

}  // namespace

CameraProtocol::CameraProtocol(std::uint32_t serial, std::uint8_t revision, CameraPort& port)
    : serial_(serial), revision_(revision), port_(port) {
  const std::string identity = "HM" + std::to_string(serial);
  // The rest of the field stays zero. IsFor compares the whole field, so those zeros keep HM100
  // apart from HM1003.
  std::copy(identity.begin(), identity.end(), identity_);
  // A locally administered address.
  mac_[0] = 0x02;
  mac_[1] = revision;
  // The highest byte comes first: serial 1003 is 0x3EB, so with revision 11 the address is
  // 02:0b:00:00:03:eb.
  for (int i = 0; i < 4; ++i) mac_[2 + i] = static_cast<std::uint8_t>(serial >> (24 - 8 * i));
}

void CameraProtocol::HearBroadcast(ByteView datagram, std::uint32_t sender, TimePoint now) {
  const std::uint16_t type = Read16(datagram, 0);
  const std::uint32_t kind = Read32(datagram, 4);
  if (type == kDiscovery && kind == kAssign) {
    TakeAssignment(datagram, sender, now);
  } else if (type == kDeviceLevel && kind == kAnnounceRequest) {
    // An assigned or abandoned camera stays silent here; it announces itself again after a reset.
    if (state_ == State::kUnassigned) Announce(now);
  } else if (type == kDeviceLevel) {
    DoDeviceLevel(datagram, now);
  }
}

void CameraProtocol::Receive(ByteView datagram, TimePoint now) {
  const std::uint16_t type = Read16(datagram, 0);
  if (datagram.size() < 4 || !(datagram[2] & kHostFlag)) {
    ReportMisread("a message without the host's flag");
    return;
  }
  // Receipts are neither acknowledged nor checked for repeats. One that reaches an abandoned
  // camera doesn't revive it, since nothing but a reset leaves that state.
  if (type == kTelemetry && datagram[2] == kReceiptFlags) {
    last_receipt_ = now;
    return;
  }
  if (state_ != State::kAssigned && type != kDeviceLevel) return;

  const std::uint8_t sequence = datagram[3];
  // The acknowledgement goes out before the check for repeats: a host that sends a command again
  // has probably missed the first one and would otherwise go on sending.
  port_.SendToHost(host_, {datagram[0], datagram[1], kAcknowledgeFlags, sequence});
  if (IsRepeat(sequence)) return;
  // Noted before the length is checked, so a misread command uses up its number too and is
  // reported once, however often it is sent.
  last_sequence_ = sequence;
  if (CommandSize(datagram) != datagram.size()) {
    ReportMisread("message " + std::to_string(type) + " with " + std::to_string(datagram.size()) +
                  " bytes");
    return;
  }
  Apply(datagram, now);
}

// Sequence numbers run from 1 to 255 in a ring. What lies in the half behind the newest one has
// been applied before and comes late.
bool CameraProtocol::IsRepeat(std::uint8_t sequence) const {
  // After a reset the first command is taken whatever its number, so a new host may start anywhere
  // in the ring.
  if (!last_sequence_) return false;
  // Adding 255 keeps the remainder from being negative. With 254 as the newest, 2 gives 3 and is
  // new; with 5 as the newest, 3 gives 253 and is a repeat.
  const int ahead = (sequence - *last_sequence_ + 255) % 255;
  return ahead == 0 || ahead > 127;
}

// Receive has matched the length with the type by now, so the cases below may count on their
// fields being there.
void CameraProtocol::Apply(ByteView command, TimePoint now) {
  const std::uint32_t value = Read32(command, 4);
  switch (Read16(command, 0)) {
    case kEcho:
      Respond(kEcho, command, command.size());
      break;
    case kStatusRequest:
      Respond(kStatusResponse, command, 8);
      break;
    case kFirmwareUpload:
      TakeUpload("firmware", firmware_, command);
      break;
    case kFpgaUpload:
      TakeUpload("fpga", fpga_, command);
      break;
    case kFirmwareFlash:
      TakeUpload("flash", flash_, command);
      break;
    case kDeviceLevel:
      DoDeviceLevel(command, now);
      break;
    case kStartStop:
      SetRunning(value != 0);
      break;
    case kFrameRate: {
      // The value's bits are those of a float. An integer 120 sent by mistake becomes a number
      // just above zero, which IsFrameRate refuses.
      const float rate = std::bit_cast<float>(value);
      if (IsFrameRate(rate)) {
        stream_.rate = rate;
      } else {
        ReportMisread("a frame rate of " + std::to_string(rate));
      }
      break;
    }
    case kExternalRate:
      stream_.follows_sync_device = value != 0;
      break;
    case kSynchronisation:
    case kRecordingState:
      port_.Synchronise(command);
      break;
    case kThreshold:
      // Limited before it is narrowed: 300 becomes 255, where the cast alone would make it 44.
      stream_.format.threshold = static_cast<std::uint8_t>(std::min(value, 255u));
      break;
    case kBlockingMask:
      if (!stream_.mask.Take(command)) ReportMisread("a blocking mask");
      break;
    case kMjpegQuality:
      stream_.format.mjpeg_quality = static_cast<int>(std::min(value, 3u));
      break;
    case kVideoType:
      if (FormatName(static_cast<MessageType>(value))) {
        stream_.format.type = static_cast<MessageType>(value);
      } else {
        ReportMisread("the video type " + std::to_string(value));
      }
      break;
    default:
      // Light, lens filter and the like change nothing here. A hibernating camera sleeps only
      // while it is stopped, so that changes nothing either.
      break;
  }
}

void CameraProtocol::TakeUpload(const char* name, ImageUpload& upload, ByteView command) {
  const std::optional<ImageUpload::Summary> summary = upload.Take(command);
  if (!summary) return;
  port_.Report("upload", {{"image", name}, {"length", summary->length}, {"crc32", summary->crc32}});
}

// Keeps the host's wish even while an image is still lacking; stream() decides whether frames may
// flow. Ordering the same state twice reports nothing.
void CameraProtocol::SetRunning(bool running) {
  if (running == stream_.running) return;
  stream_.running = running;
  if (running) {
    port_.Report("started", {{"format", FormatName(stream_.format.type)}, {"rate", stream_.rate}});
  } else {
    port_.Report("stopped", {});
  }
}

void CameraProtocol::Respond(MessageType type, ByteView command, std::size_t size) {
  // Starting from a copy keeps the command's sequence number in byte 3 and an echo's content; just
  // the type and the flags are replaced.
  Bytes response(command.begin(), command.end());
  response.resize(size);
  Write16(response, 0, type);
  response[2] = kResponseFlags;
  port_.SendToHost(host_, std::move(response));
}

void CameraProtocol::ReportMisread(const std::string& what) {
  port_.Report("misread", {{"message", what}});
}

// Works out the running state afresh at each call, so uploads and the start command may come in
// either order. The number of MJPEG tables follows from the revision and is filled in here, where
// clearing stream_ on a reset can't lose it.
Stream CameraProtocol::stream() const {
  Stream stream = stream_;
  stream.format.two_mjpeg_tables = revision_ == kLargeCameraRevision;
  stream.running =
      stream_.running && state_ == State::kAssigned && firmware_.complete() && fpga_.complete();
  return stream;
}

void CameraProtocol::DoChores(TimePoint now) {
  if (now < next_chore_) return;
  // Looked at when a chore is due, so silence is noticed up to half a second after the patience
  // ends. The state changes before the switch, so the first beacon leaves in this same call and
  // the event is reported once.
  if (state_ == State::kAssigned && now - last_receipt_ > kHostPatience) {
    state_ = State::kAbandoned;
    port_.Report("beacon", {});
  }
  switch (state_) {
    case State::kUnassigned:
      Announce(now);
      break;
    case State::kAssigned:
      SendTelemetry();
      next_chore_ = now + kTelemetryPeriod;
      break;
    case State::kAbandoned:
      port_.Broadcast(DiscoveryMessage(kBeacon));
      next_chore_ = now + kBeaconPeriod;
      break;
  }
}

bool CameraProtocol::IsFor(ByteView message, std::size_t identity_offset) const {
  // The size is checked first, as the comparison would otherwise read past the end of a short
  // message.
  return message.size() >= identity_offset + kIdentitySize &&
         std::equal(std::begin(identity_), std::end(identity_), message.begin() + identity_offset);
}

Bytes CameraProtocol::DiscoveryMessage(DiscoveryKind kind) const {
  Bytes message(kDiscoverySize);
  Write16(message, 0, kDiscovery);
  Write32(message, 4, kind);
  std::copy(std::begin(identity_), std::end(identity_), message.begin() + 12);
  return message;
}

void CameraProtocol::Announce(TimePoint now) {
  Bytes message = DiscoveryMessage(kAnnounce);
  message[28] = revision_;
  std::copy(std::begin(mac_), std::end(mac_), message.begin() + 36);
  port_.Broadcast(std::move(message));
  // An announcement made on request or after a reset also puts off the next periodic one by a full
  // second.
  next_chore_ = now + kAnnouncePeriod;
}

void CameraProtocol::TakeAssignment(ByteView message, std::uint32_t sender, TimePoint now) {
  if (message.size() < kDiscoverySize || !IsFor(message, 12)) return;
  const std::uint32_t address = std::uint32_t{message[8]} << 24 | std::uint32_t{message[9]} << 16 |
                                std::uint32_t{message[10]} << 8 | message[11];
  const Endpoint host{sender, static_cast<std::uint16_t>(Read32(message, 32))};
  if (state_ == State::kUnassigned) {
    // A refusal changes nothing: the camera stays unassigned, keeps announcing itself and can be
    // given another address.
    if (!port_.TakeAddress(address)) {
      port_.Report("refused", {{"address", AddressText(address)}});
      return;
    }
    state_ = State::kAssigned;
    own_address_ = address;
    host_ = host;
    // The patience counts from the assignment. With the old value left in place, the next chore
    // would find the host silent for too long and abandon it at once.
    last_receipt_ = now;
    // Makes the first telemetry due now instead of when the next announcement would have been.
    next_chore_ = now;
    port_.Report("assigned", {{"address", AddressText(address)}, {"port", host.port}});
  }
  // A repeated assignment means that the first answer was lost. Another host's is not accepted.
  const bool ours = address == own_address_ && host.port == host_.port;
  // The first assignment passes here too, as its values have just been stored. An abandoned camera
  // doesn't answer even its own host's assignment.
  if (state_ == State::kAssigned && ours) port_.Broadcast(DiscoveryMessage(kReady));
}

// The host's receipts for these messages are what keeps the camera from abandoning it.
void CameraProtocol::SendTelemetry() {
  constexpr std::size_t kTelemetrySize = 32;
  constexpr float kTemperature = 38.5;           // degrees Celsius
  constexpr std::uint32_t kFanSpeed = 8 * 1500;  // eighths
  Bytes message(kTelemetrySize);
  Write16(message, 0, kTelemetry);
  std::copy(std::begin(mac_), std::end(mac_), message.begin() + 4);
  message[10] = 1;  // every camera keeps its own time, so each is its own master
  Write32(message, 12, std::bit_cast<std::uint32_t>(kTemperature));
  Write32(message, 16, kFanSpeed);
  for (int offset : {20, 24, 28}) message[offset] = 1;  // version 1.0.0.0 of everything
  port_.SendToHost(host_, std::move(message));
}

void CameraProtocol::DoDeviceLevel(ByteView message, TimePoint now) {
  // Both broadcasts and direct messages end up here, so a camera has to find its own identity in
  // the message before it resets.
  if (!IsFor(message, 8)) return;
  const std::uint32_t kind = Read32(message, 4);
  if (kind == kSoftReset) StartAgain("soft", now);
  if (kind == kHardReset) StartAgain("hard", now);
}

void CameraProtocol::StartAgain(const char* kind, TimePoint now) {
  // A reset can reach a camera that holds no address, so the port has to put up with this call
  // then too.
  port_.LeaveAddress();
  state_ = State::kUnassigned;
  host_ = {};
  last_sequence_.reset();
  stream_ = {};
  // Forgetting the images means that the host must load both again before stream() can be running.
  firmware_ = {};
  fpga_ = {};
  flash_ = {};
  port_.Report("reset", {{"kind", kind}});
  Announce(now);
}

}  // namespace simulated_cameras
