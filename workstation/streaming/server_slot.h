#pragma once

#include <memory>
#include <mutex>

#include "workstation/streaming/server/skyvel_server.h"

// The workstation's one server, with the streaming lock held for as long as this exists. That lock
// comes before those of the takes and of the models.
//
//   const ServerSlot slot;
//   if (slot.server != nullptr) slot.server->SendPacket(&packet);
class ServerSlot {
 public:
  ServerSlot();

  // Takes the server out and stops it. The caller must not hold the lock: the server's thread may
  // be waiting for it.
  static void Empty();

 private:
  std::lock_guard<std::mutex> guard_;

 public:
  std::unique_ptr<SkyvelServer>& server;  // a running one, or null
};
