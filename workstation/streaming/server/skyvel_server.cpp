/*
 * Forwards the public interface to a ServerCore, which owns the sockets and threads, and to the
 * static functions of SkyvelHelper. The connection type picks the core once, in the constructor;
 * from then on virtual calls decide whether a packet goes to the group or to each client. Pointers
 * from the caller are dereferenced here without a check, so frames, descriptions and packets must
 * not be null.
 */
#include "workstation/streaming/server/skyvel_server.h"

#include <cstring>

#include "workstation/streaming/server/server_core.h"
#include "workstation/streaming/server/skyvel_helper.h"

namespace {

std::unique_ptr<ServerCore> MakeServerCore(int connection_type) {
  if (connection_type == SkyvelServer::kMulticast) return std::make_unique<ServerCore>();
  return std::make_unique<UnicastServerCore>();
}

// Asks the system where the socket is bound. On failure both outputs stay as they were.
bool ReadBoundName(const cSocket& socket, char* address, int* port) {
  sockaddr_in name{};
  socklen_t size = sizeof(name);
  if (getsockname(socket.Handle(), reinterpret_cast<sockaddr*>(&name), &size) != 0) return false;
  SkyvelHelper::IPAddress_LongToString(name.sin_addr.s_addr, address);
  *port = ntohs(name.sin_port);
  return true;
}

}  // namespace

// Defined here, like the destructor, because deleting the core takes the complete type, which the
// header only declares.
SkyvelServer::SkyvelServer(int connection_type) : core_(MakeServerCore(connection_type)) {}

// A callback that is still running may use the server, so it ends before anything is taken apart.
SkyvelServer::~SkyvelServer() { Uninitialize(); }

int SkyvelServer::Initialize(const char* local_address, uint16_t command_port, uint16_t data_port) {
  return core_->Initialize(local_address, command_port, data_port);
}

// The destructor comes through here as well, so this has to work for a server that was never
// started or has already been stopped.
int SkyvelServer::Uninitialize() { return core_->Uninitialize(); }

int SkyvelServer::PacketizeFrameOfMocapData(const sFrameOfMocapData* frame, sPacket* packet) {
  core_->PacketizeFrame(*frame, *packet);
  return 0;
}

int SkyvelServer::PacketizeDataDescriptions(const sDataDescriptions* descriptions,
                                            sPacket* packet) {
  core_->PacketizeDescriptions(*descriptions, *packet);
  return 0;
}

int SkyvelServer::SendPacket(const sPacket* packet) { return core_->SendPacket(*packet); }

void SkyvelServer::PostPacket(const sPacket* packet) { core_->PostPacket(*packet); }

int SkyvelServer::SetMessageResponseCallback(ResponseCallback callback, void* user_value) {
  core_->SetResponseCallback(callback, user_value);
  return 0;
}

void SkyvelServer::SetMulticastAddress(const char* address) { core_->SetMulticastAddress(address); }

int SkyvelServer::GetSocketInfo(char* data_address, int* data_port, char* command_address,
                                int* command_port, char* multicast_address, int* multicast_port) {
  constexpr int kNotBound = 3;
  // The data socket is read first, so its outputs may already be filled in when the command socket
  // makes this return kNotBound; the group's are not.
  if (!ReadBoundName(core_->GetDataSocket(), data_address, data_port) ||
      !ReadBoundName(core_->GetCommandSocket(), command_address, command_port)) {
    return kNotBound;
  }
  // The getter returns a string of its own, which lives until the copy is done, so another thread
  // may change the address meanwhile.
  std::strcpy(multicast_address, core_->GetMulticastAddress().c_str());
  *multicast_port = core_->GetDataPort();
  return 0;
}

// The level is static in SkyvelHelper, so it also takes effect before Initialize and for messages
// that no server caused.
void SkyvelServer::SetVerbosityLevel(int level) { SkyvelHelper::UserVerbosityLevel = level; }

int SkyvelServer::SetErrorMessageCallback(void (*handler)(int level, char* text)) {
  return SkyvelHelper::SetErrorMsgHandlerFunc(handler);
}

void SkyvelServer::SkyvelVersion(unsigned char version[4]) { SkyvelHelper::SkyvelVersion(version); }

int SkyvelServer::GetLocalIPAddresses(uint32_t addresses[], int capacity) {
  return SkyvelHelper::GetLocalIPAddresses(addresses, capacity);
}

int SkyvelServer::IPAddress_LongToString(uint32_t address, char* text) {
  return SkyvelHelper::IPAddress_LongToString(address, text);
}
