#pragma once

#include <mutex>

#include "camera-library/core/toolkit/lock_item.h"
#include "camera-library/core/toolkit/singleton.h"

// Hands out the ports on which this computer receives from its Ethernet devices, each one once.
class cPortAuthority : public Vistrel::Singleton<cPortAuthority> {
 public:
  int TakePort() {
    std::lock_guard guard(lock_);
    const int port = next_port_;
    next_port_ = port == kLastPort ? kFirstPort : port + 1;
    return port;
  }

 private:
  static constexpr int kFirstPort = 13100;
  static constexpr int kLastPort = 65535;

  LockItem lock_;
  int next_port_ = kFirstPort;
};
