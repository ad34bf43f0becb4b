#pragma once

#include <netinet/in.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "camera-library/devices/ethernet/socket.h"
#include "workstation/base/event.h"
#include "workstation/base/frame_queue.h"
#include "workstation/streaming/server/packets.h"
#include "workstation/streaming/server/skyvel_server.h"

// What SkyvelServer is a facade of; its header says what the operations do. A core has a command
// socket, on which its listener thread answers requests, and a data socket for frames, with a
// thread that sends posted ones when that takes a while. This one sends them to a multicast group.
class ServerCore {
 public:
  ServerCore() = default;
  // The owner has stopped it.
  virtual ~ServerCore() = default;
  ServerCore(const ServerCore&) = delete;
  ServerCore& operator=(const ServerCore&) = delete;

  virtual int Initialize(const char* local_address, uint16_t command_port, uint16_t data_port);
  int Uninitialize();
  virtual int SendPacket(const sPacket& packet);
  void PostPacket(const sPacket& packet);

  void PacketizeFrame(const sFrameOfMocapData& frame, sPacket& packet);
  void PacketizeDescriptions(const sDataDescriptions& descriptions, sPacket& packet);

  void SetResponseCallback(SkyvelServer::ResponseCallback callback, void* user_value);
  void SetMulticastAddress(const char* address);
  std::string GetMulticastAddress() const;

  const cSocket& GetCommandSocket() const { return command_socket_; }
  const cSocket& GetDataSocket() const { return data_socket_; }
  uint16_t GetDataPort() const { return data_port_; }

 protected:
  using SocketMaker = int (*)(uint32_t local_address, uint16_t port);

  // Stops the core, then opens both sockets or none. Returns 0 or the error's code.
  int OpenSockets(const char* local_address, uint16_t command_port, uint16_t data_port,
                  SocketMaker make_socket);
  void StartThreads();
  // On the listener's thread, before the reply goes out.
  virtual void OnConnect(const sockaddr_in& /*client*/) {}
  // On a thread that can't wait. False, and nothing is sent, when it would take a while.
  virtual bool SendQuickly(const sPacket& packet);

 private:
  void ConfigureMulticast();
  void Listen();
  void SendPostedPackets();
  bool ReceiveRequest(sockaddr_in& sender);
  void BuildReply();

  cSocket command_socket_;
  cSocket data_socket_;
  uint32_t local_interface_ = INADDR_ANY;
  uint16_t command_port_ = SkyvelServer::kDefaultCommandPort;
  uint16_t data_port_ = SkyvelServer::kDefaultDataPort;

  std::thread sender_;
  CEvent posted_event_;
  FrameQueue<sPacket> posted_{"The stream"};
  std::atomic<bool> is_any_waiting_{false};  // among the posted; those that follow stay behind it
  std::mutex sending_lock_;                  // whoever sends posted packets has it

  std::thread listener_;
  std::atomic<bool> stop_requested_{false};
  sPacket request_;  // the listener's
  sPacket reply_;    // the listener's
  sPacket announcement_;

  // Of the client that identified itself last; it counts for all of them.
  std::atomic<StreamVersion> client_version_{};
  std::atomic<bool> cut_frame_logged_{false};
  std::atomic<bool> cut_descriptions_logged_{false};

  mutable std::mutex lock_;  // guards what follows; not held while the callback runs
  SkyvelServer::ResponseCallback response_callback_ = nullptr;
  void* user_value_ = nullptr;
  std::string multicast_address_ = SkyvelServer::kDefaultMulticastAddress;
};

// Sends frames to every client that has connected, at the address and port it connected from, until
// that port is reported unreachable.
class UnicastServerCore final : public ServerCore {
 public:
  int Initialize(const char* local_address, uint16_t command_port, uint16_t data_port) override;
  int SendPacket(const sPacket& packet) override;

  // Whoever asks could otherwise have the whole stream sent as often as they like.
  static constexpr size_t kMostClients = 100;

 private:
  void OnConnect(const sockaddr_in& client) override;
  bool SendQuickly(const sPacket& packet) override;
  int SendToClient(const sPacket& packet, const sockaddr_in& client);
  // All under the lock.
  int SendToClients(const sPacket& packet);
  void TakeReportsOfUnreachablePorts();
  void ForgetUnreachableClients();
  std::vector<sockaddr_in>::iterator FindClientToLeaveOut();

  std::mutex client_lock_;
  std::vector<sockaddr_in> clients_;  // under the lock, in the order of arrival
  std::vector<IPv4Endpoint> gone_;    // under the lock; those among them that can't be reached
  bool refusal_logged_ = false;       // under the lock; since there was room for all
};
