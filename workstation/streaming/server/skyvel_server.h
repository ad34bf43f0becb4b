#pragma once

#include <cstdint>
#include <memory>

#include "workstation/streaming/server/records.h"

class ServerCore;

// Sends frames to client programs over UDP, each in one datagram, and answers their requests on a
// thread of its own. It knows nothing of the workstation, so that other programs can stream, too.
//
//   SkyvelServer server(SkyvelServer::kUnicast);
//   server.SetMessageResponseCallback(&AnswerRequest, &my_data);
//   if (server.Initialize("127.0.0.1") != 0) ...
//   server.PacketizeFrameOfMocapData(&frame, &packet);  // for every frame
//   server.SendPacket(&packet);  // or PostPacket
//
// While one thread starts or stops the server, no other may send or ask for its sockets; apart from
// that any thread may call anything. Starting, stopping and the destructor wait for the response
// callback to return, so their caller must not hold a lock that the callback takes.
class SkyvelServer {
 public:
  enum ConnectionType : int {
    kMulticast = 0,  // frames go to a group that anybody may join
    kUnicast = 1,    // to every client that has connected
  };

  // Called on the server's thread for every request. The response already holds the server's
  // information. It is sent as it stands when the callback returns anything but 0; otherwise a
  // connect request gets that information, and any other one is answered as unrecognised.
  using ResponseCallback = int (*)(sPacket* request, sPacket* response, void* user_value);

  static constexpr uint16_t kDefaultCommandPort = 1510;
  static constexpr uint16_t kDefaultDataPort = 1511;
  static constexpr const char* kDefaultMulticastAddress = "239.255.42.99";
  static constexpr int kMulticastTextSize = 128;  // bytes, with the zero

  SkyvelServer() : SkyvelServer(kMulticast) {}
  // Anything but 0 means unicast.
  explicit SkyvelServer(int connection_type);
  // Stops the server.
  ~SkyvelServer();
  SkyvelServer(const SkyvelServer&) = delete;
  SkyvelServer& operator=(const SkyvelServer&) = delete;

  // Starts or restarts the server on one of this computer's dotted addresses, "0.0.0.0" for all. A
  // port of 0 stays what it was. Returns 0, or a code of socket_errors.h, and then the server
  // doesn't run: kSocketAddressNotAvailable also when the text is no address, and
  // kSocketInvalidArgument when the multicast address is none.
  int Initialize(const char* local_address, uint16_t command_port = 0, uint16_t data_port = 0);
  // Returns 0. Unicast clients stay connected for the next start.
  int Uninitialize();

  // These write the packet for the version of the client that identified itself last, and return 0.
  // Entries that don't fit into one packet are left out, which is logged once.
  int PacketizeFrameOfMocapData(const sFrameOfMocapData* frame, sPacket* packet);
  int PacketizeDataDescriptions(const sDataDescriptions* descriptions, sPacket* packet);
  // Returns the datagram's length; 0 when there was nobody to send it to; -1 when it couldn't be
  // sent to the group or to one of the clients, which doesn't keep it from the others.
  int SendPacket(const sPacket* packet);
  // For whoever must not wait for a network or for many clients: then the server's own thread sends
  // the packets. They stay in order.
  void PostPacket(const sPacket* packet);

  // Returns 0.
  int SetMessageResponseCallback(ResponseCallback callback, void* user_value = nullptr);
  // Counts from the next packet on.
  void SetMulticastAddress(const char* address);
  // Where the sockets are bound, and the group. Returns 0, or 3 when the server doesn't run. Texts
  // need room for a dotted address, the group's for what was given to SetMulticastAddress.
  int GetSocketInfo(char* data_address, int* data_port, char* command_address, int* command_port,
                    char* multicast_address, int* multicast_port);

  // See SkyvelHelper; these are the same for all servers of a program.
  void SetVerbosityLevel(int level);
  int SetErrorMessageCallback(void (*handler)(int level, char* text));
  void SkyvelVersion(unsigned char version[4]);
  static int GetLocalIPAddresses(uint32_t addresses[], int capacity);
  static int IPAddress_LongToString(uint32_t address, char* text);

 private:
  const std::unique_ptr<ServerCore> core_;
};
