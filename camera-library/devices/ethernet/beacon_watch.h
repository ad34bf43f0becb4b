#pragma once

#include <vector>

#include "camera-library/devices/ethernet/discovery_messages.h"

// Finds the devices that hold an address of an earlier session: they send status beacons again and
// again, and need a reset before they announce themselves.
class BeaconWatch {
 public:
  // Notes a beacon that came at `now` (seconds on any clock); true when the device is to be reset.
  bool NeedsReset(const Vistrel::Discovery::Identity& identity, double now);

 private:
  struct sBeaconEntry {
    Vistrel::Discovery::Identity identity;
    double last_seen;  // seconds
    int count;
  };

  void Add(const Vistrel::Discovery::Identity& identity, double now);

  std::vector<sBeaconEntry> entries_;
};
