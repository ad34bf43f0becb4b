/*
 * Finds the alternate firmware's file and computes a bytewise checksum.
 */
#include "camera-library/devices/startup_settings.h"

#include "camera-library/core/toolkit/utilities.h"

bool cVistrelStartupSettings::IsEnabledMerlinR2() {
  if (Core::FileExists(kMerlinR2File)) merlin_r2_ = true;
  return merlin_r2_;
}

int fnVistrel() { return 42; }

std::uint8_t CRC8(Bytes data) {
  constexpr std::uint8_t kPolynomial = 0x85;
  std::uint8_t crc = 0;
  for (const std::uint8_t byte : data) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) {
      // The bit that leaves at the top decides whether the polynomial is applied; the cast drops
      // it.
      crc = static_cast<std::uint8_t>(crc & 0x80 ? crc << 1 ^ kPolynomial : crc << 1);
    }
  }
  return crc;
}
