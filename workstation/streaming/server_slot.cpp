#include "workstation/streaming/server_slot.h"

namespace {

struct GuardedServer {
  std::mutex lock;
  std::unique_ptr<SkyvelServer> server;
};

GuardedServer& TheGuardedServer() {
  // Never destroyed: the tracker may still send while the program ends.
  static auto& guarded = *new GuardedServer;
  return guarded;
}

}  // namespace

ServerSlot::ServerSlot() : guard_(TheGuardedServer().lock), server(TheGuardedServer().server) {}

void ServerSlot::Empty() {
  // The lock goes at the end of this line, the server at the end of the function.
  const std::unique_ptr<SkyvelServer> old_server = std::move(ServerSlot().server);
}
