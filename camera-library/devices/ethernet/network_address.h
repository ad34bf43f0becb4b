/*
 * Holds IPv4 addresses and endpoints as plain values to copy and compare, with octets in written
 * order whatever the computer's byte order.
 */
#pragma once

#include <array>
#include <cstdint>
#include <string>

// An IPv4 address, first octet first.
struct IPv4Address {
  std::array<std::uint8_t, 4> octets{};

  bool operator==(const IPv4Address&) const = default;

  std::string Text() const {
    return std::to_string(octets[0]) + '.' + std::to_string(octets[1]) + '.' +
           std::to_string(octets[2]) + '.' + std::to_string(octets[3]);
  }
};

inline constexpr IPv4Address kAnyAddress{};
inline constexpr IPv4Address kLoopbackAddress{{127, 0, 0, 1}};
inline constexpr IPv4Address kEveryoneAddress{{255, 255, 255, 255}};

struct IPv4Endpoint {
  IPv4Address address;
  int port = 0;

  bool operator==(const IPv4Endpoint&) const = default;
};

using MacAddress = std::array<std::uint8_t, 6>;
