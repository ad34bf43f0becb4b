#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <string_view>
#include <vector>

#include "camera-library/devices/testing/shown_text.h"
#include "camera-library/devices/testing/usb_packets.h"
#include "camera-library/devices/usb/usb_camera.h"

// A camera without a device, for tests that feed it packets by hand. Too large for a stack: it
// holds its ten frames.
class PacketTestCamera : public Vistrel::UsbCamera {
 public:
  PacketTestCamera() { running_ = true; }
  ~PacketTestCamera() override { StopActivity(); }

  using Camera::ConvertPartialsToObjects;
  using Camera::ConvertSegmentsToPartials;
  using Camera::ConvertWeightedPartialsToObjects;
  using Camera::ModulePostMJPEGData;
  using UsbCamera::ProcessObjectPayload;
  using UsbCamera::ProcessSegmentPayload;

  void SetRunning(bool on) { running_ = on; }

  bool Shows(std::string_view text) { return ShowsText(*this, text); }
};

using ByteVector = std::vector<std::uint8_t>;

inline void Append(ByteVector& bytes, const ByteVector& more) {
  std::ranges::copy(more, std::back_inserter(bytes));
}

// A packet with valid checks. The type's bit 7 says that the footer has none.
inline ByteVector MakePacket(int type, int frame_id, const ByteVector& payload, int flags = 0) {
  const auto byte = [](int value) { return static_cast<std::uint8_t>(value); };
  ByteVector packet{byte(flags), byte(type), byte(flags ^ type ^ frame_id ^ 0xAA), byte(frame_id)};
  Append(packet, payload);
  for (const int value : {0x11, 0x22, 0x11 ^ 0x22 ^ 0x44 ^ 0x0F, 0x44, 1, 2, 3, 4}) {
    packet.push_back(byte(value));
  }
  return packet;
}

// The payload's record of one run, its ends in half pixels.
inline ByteVector RunRecord(int y, int start, int stop) {
  ByteVector record;
  usb_packets::AppendRun(record, y, start, stop);
  return record;
}

// The payload's record of one blob's sums.
inline ByteVector BlobSums(int x, int y, int weight) {
  const auto byte = [](int value, int shift) { return static_cast<std::uint8_t>(value >> shift); };
  return {byte(x, 8), byte(x, 16), byte(y, 16),     byte(x, 0),
          byte(y, 0), byte(y, 8),  byte(weight, 0), byte(weight, 8)};
}

struct BlobLink {
  std::uint8_t master;
  std::uint8_t slave;
};

inline ByteVector BlobPayload(const std::vector<ByteVector>& blobs,
                              const std::vector<BlobLink>& links = {}) {
  const auto byte = [](std::size_t value) { return static_cast<std::uint8_t>(value); };
  ByteVector payload{byte(blobs.size()), byte(blobs.size() >> 8), byte(links.size()),
                     byte(links.size() >> 8)};
  for (const ByteVector& blob : blobs) Append(payload, blob);
  for (const BlobLink& link : links) Append(payload, {0xEE, 0xEE, link.master, link.slave});
  return payload;
}

// A frame of `count` round blobs, as object mode sends it.
inline ByteVector BlobPacket(int frame_id, int count) {
  return MakePacket(2, frame_id,
                    BlobPayload(std::vector<ByteVector>(count, BlobSums(100, 50, 10))));
}
