#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "camera-library/core/toolkit/thread_info.h"
#include "camera-library/devices/ethernet/network_address.h"
#include "camera-library/devices/ethernet/socket.h"

// A TCP endpoint for one connection, with a thread of its own. What happens on it waits as events
// for the owner.
class cNetSocket {
 public:
  enum eEvent : int {
    kConnecting = 0,
    kConnected = 1,
    kDisconnected = 2,  // failed or lost; nothing follows
    kDataReceived = 4,
    kListening = 5,
  };
  struct Event {
    eEvent code;
    std::string data;  // of kDataReceived
  };

  cNetSocket() = default;
  ~cNetSocket();
  cNetSocket(const cNetSocket&) = delete;
  cNetSocket& operator=(const cNetSocket&) = delete;

  // One of these starts the thread, once.
  // Serves the first client that comes to the port and no other. Only programs on this computer can
  // reach it unless another address of the computer is given.
  void Listen(int port, const IPv4Address& local_address = kLoopbackAddress);
  void Connect(const std::string& host_name, int port);

  // The oldest event that hasn't been taken yet. Nothing more is received before the data that came
  // last has been taken.
  std::optional<Event> NextEvent();

  // Sends without waiting: a reader that doesn't keep up loses text, but never holds the caller up.
  // Nothing happens without a connection.
  void Send(std::string_view text);

 private:
  void ServeClient(const IPv4Endpoint& local);
  void TalkToHost(const std::string& host_name, int port);
  void ReceiveUntilClosed();
  void EndConnection();
  // Makes it the socket that Send and the destructor use; false when the destructor is running.
  bool Adopt(cSocket socket, bool connected);
  void Post(eEvent code, std::string data = {});

  std::mutex socket_lock_;
  cSocket socket_;  // replaced by the thread only
  bool connected_ = false;

  std::mutex event_lock_;
  std::condition_variable event_taken_;
  std::deque<Event> events_;

  ThreadInfo thread_;
};
