/*
 * Builds packets in three framings, each a header with an XOR check byte, the payload and a
 * trailer. Callers fill the payload with run or object records first and then wrap it.
 */
#pragma once

#include <cstdint>
#include <initializer_list>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"

// The packets of the USB models, for tests and benchmarks.
namespace usb_packets {

using Packet = std::vector<std::uint8_t>;

// Keeps the low byte of each value, so callers can pass shifted numbers without masking them.
inline void Append(Packet& packet, std::initializer_list<int> values) {
  for (const int value : values) packet.push_back(static_cast<std::uint8_t>(value));
}

inline void Append(Packet& packet, const Packet& more) {
  for (const std::uint8_t byte : more) packet.push_back(byte);
}

inline void AppendTrailer(Packet& packet, std::size_t length) {
  const int value = static_cast<int>(length);
  Append(packet, {value >> 24, value >> 16, value >> 8, value});
}

// Needs the eight header bytes in place, with the first three final, as byte 7 covers bytes 0 to
// 6. Type 1 with counter 1 and button 0 gives 3 ^ 1 ^ 1 ^ 0xAA = 0xA9.
inline void SetKestrelCounter(Packet& packet, int counter) {
  for (int i = 0; i < 3; ++i) packet[4 + i] = static_cast<std::uint8_t>(counter >> (16 - 8 * i));
  packet[7] = 0xAA;
  for (int i = 0; i < 7; ++i) packet[7] ^= packet[i];
}

// Of camera number 3.
inline Packet Kestrel(int type, const Packet& payload, int counter = 1, int button = 0) {
  Packet packet;
  Append(packet, {3, type, button, 0, 0, 0, 0, 0});
  SetKestrelCounter(packet, counter);
  Append(packet, payload);
  // The length counts header and payload but not itself; Nodwise counts the payload alone.
  AppendTrailer(packet, packet.size());
  return packet;
}

inline Packet Nodwise(int type, const Packet& payload, int counter = 1) {
  Packet packet;
  Append(packet, {counter, 0, type, counter ^ type ^ 0xAA});
  Append(packet, payload);
  AppendTrailer(packet, payload.size());
  return packet;
}

// Of the generic protocol.
inline Packet Generic(int type, const Packet& payload) {
  Packet packet;
  Append(packet, {0, type, type ^ 1 ^ 0xAA, 1});
  Append(packet, payload);
  Append(packet, {0, 0, 0x0F, 0, 0, 0, 0, 0});
  return packet;
}

// Three low bytes, then one byte with the high bits of all three values. For y 300, start 10 and
// stop 1030 the record is 0x2C, 0x0A, 0x06, 0x44.
inline void AppendRun(Packet& payload, int y, int start, int stop) {
  const auto bit = [](int value, int from, int to) { return (value >> from & 1) << to; };
  Append(payload, {y, start, stop,
                   bit(y, 8, 2) | bit(y, 9, 5) | bit(start, 8, 1) | bit(start, 9, 4) |
                       bit(start, 10, 7) | bit(stop, 8, 0) | bit(stop, 9, 3) | bit(stop, 10, 6)});
}

inline void AppendObjectRecord(Packet& payload, float x, float y, float roundness, int area) {
  const std::size_t at = payload.size();
  // The new bytes are zero, and the last four of the twenty stay so.
  payload.resize(at + 20);
  WriteLittle(payload, at, x);
  WriteLittle(payload, at + 4, y);
  WriteLittle(payload, at + 8, roundness);
  WriteLittle(payload, at + 12, area * 255);
}

}  // namespace usb_packets
