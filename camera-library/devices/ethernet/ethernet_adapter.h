#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "camera-library/core/toolkit/precision_time_base.h"
#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/ethernet/arp_table.h"
#include "camera-library/devices/ethernet/beacon_watch.h"
#include "camera-library/devices/ethernet/discovery_messages.h"
#include "camera-library/devices/ethernet/input_ethernet.h"
#include "camera-library/devices/ethernet/network_adapters.h"
#include "camera-library/devices/ethernet/socket.h"

// Finds the devices on one of this computer's networks: answers their announcements with an address
// and hands over the connection of each one that confirms it.
//
// Anybody on the network can announce devices that don't exist, and each connection costs a socket.
// So an address has one connection at a time, and few wait for their device's confirmation, none of
// them for long. A device that gets no answer announces itself again.
//
// A thread does all the work from construction to destruction; nothing else touches the fields, so
// there is no lock that the handler could run under.
class cEthernetAdapter {
 public:
  // Runs on the discovery thread. Whoever gets the connections keeps them for longer than this
  // lives.
  using ConfirmedHandler = std::function<void(std::unique_ptr<cInputEthernet>)>;
  // Runs there too, whenever a device asks for the reset that it needs before it can be connected.
  using ExpectedHandler = std::function<void()>;

  cEthernetAdapter(const NetworkAdapter& adapter, ConfirmedHandler confirmed,
                   ExpectedHandler expected, int device_port = Vistrel::Discovery::kDevicePort);
  ~cEthernetAdapter();
  cEthernetAdapter(const cEthernetAdapter&) = delete;
  cEthernetAdapter& operator=(const cEthernetAdapter&) = delete;

  // False when another program keeps the discovery port to itself.
  bool IsListening() const { return discovery_socket_.IsOpen() && broadcast_socket_.IsOpen(); }
  const NetworkAdapter& Adapter() const { return adapter_; }

 private:
  // A device that has announced itself and has not confirmed its address yet.
  struct PendingDevice {
    Vistrel::Discovery::Identity identity;
    IPv4Address address;
    int data_port;
    std::unique_ptr<cInputEthernet> connection;
    cPrecisionTimeBase announced;
    cPrecisionTimeBase last_assigned;
  };

  void DiscoveryProc(ThreadInfo& thread);
  void HandleDatagram(Bytes datagram);
  void HandleAnnouncement(const Vistrel::Discovery::DeviceMessage& announcement);
  void HandleConfirmation(const Vistrel::Discovery::Identity& identity);
  void HandleBeacon(const Vistrel::Discovery::Identity& identity);
  std::vector<PendingDevice>::iterator FindPending(const Vistrel::Discovery::Identity& identity);
  bool HasConnection(const IPv4Address& address);
  bool IsDelivering(const Vistrel::Discovery::Identity& identity) const;
  void ForgetUnconfirmed();
  void SendAssignment(PendingDevice& device);
  void RepeatAssignments();
  void Broadcast(const Vistrel::Discovery::Message& message);

  const NetworkAdapter adapter_;
  const ConfirmedHandler confirmed_;
  const ExpectedHandler expected_;
  const int device_port_;
  // Linux hands a broadcast only to sockets that are bound to no address, and a datagram for one
  // address rather to a socket that is bound to it. So the first socket sends and hears what is
  // meant for this adapter, and the second hears broadcasts without taking anything away from
  // simulated devices on this computer.
  cSocket discovery_socket_;
  cSocket broadcast_socket_;

  cAddressTable addresses_;
  std::vector<PendingDevice> pending_;
  // The latest confirmed connection of each address, by its last octet.
  std::map<int, cInputEthernet*> confirmed_connections_;
  BeaconWatch beacons_;
  const cPrecisionTimeBase clock_;
  ThreadInfo discovery_thread_;
};
