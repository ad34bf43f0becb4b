#pragma once

#include <poll.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <functional>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "camera-library/devices/ethernet/socket.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/text.h"
#include "workstation/data/testing/command_output_for_tests.h"
#include "workstation/streaming/server/records.h"

// Servers read the program's settings and starts write them: never the user's own.
inline const TestFolder kStreamSettingsFolder;
inline const int kStreamSettingsMoved =
    setenv("XDG_CONFIG_HOME", kStreamSettingsFolder.path().c_str(), 1);

// A free port that stays this test's own, because the system gives it to nobody who asks for any.
// A server on 127.0.0.1 can share it and gets all that is sent there, unless it is held
// exclusively.
class ReservedPort {
 public:
  explicit ReservedPort(bool exclusive = false)
      : socket_(BindDatagramSocket({kAnyAddress, 0}, false)) {
    if (!exclusive) socket_.SetOption(SOL_SOCKET, SO_REUSEADDR, 1);
  }
  uint16_t number() const { return static_cast<uint16_t>(socket_.Port()); }
  std::string text() const { return std::to_string(number()); }

 private:
  cSocket socket_;
};

struct StreamPorts {
  ReservedPort command;
  ReservedPort data;
};

struct ReceivedPacket {
  int message_id = -1;  // when none came
  std::string payload;
};

// Waits so long for a datagram. Throws when its header doesn't tell its length.
inline ReceivedPacket ReceivePacket(int socket, int milliseconds = 60000) {
  pollfd wait{socket, POLLIN, 0};
  if (poll(&wait, 1, milliseconds) != 1) return {};
  std::string bytes(1 << 16, '\0');
  const ssize_t length = recv(socket, bytes.data(), bytes.size(), 0);
  uint16_t header[2];
  std::memcpy(header, bytes.data(), sizeof(header));
  if (length != 4 + header[1]) throw std::runtime_error("the header has a wrong length");
  return {header[0], bytes.substr(4, header[1])};
}

// Sends whatever a test likes to a server on this computer.
class RawClient {
 public:
  explicit RawClient(const ReservedPort& command_port, IPv4Address address = kLoopbackAddress,
                     uint16_t port = 0)
      : socket_(BindDatagramSocket({address, port}, false)), port_(command_port.number()) {}

  uint16_t GetPort() const { return static_cast<uint16_t>(socket_.Port()); }

  void SendBytes(const std::string& bytes) const {
    socket_.SendTo({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()},
                   {kLoopbackAddress, port_});
  }
  void Send(uint16_t message_id, const std::string& payload = {}) const {
    const uint16_t header[2] = {message_id, static_cast<uint16_t>(payload.size())};
    SendBytes(std::string(reinterpret_cast<const char*>(header), sizeof(header)) + payload);
  }
  ReceivedPacket Receive(int milliseconds = 60000) const {
    return ReceivePacket(socket_.Handle(), milliseconds);
  }
  ReceivedPacket Ask(uint16_t message_id, const std::string& payload = {}) const {
    Send(message_id, payload);
    return Receive();
  }

 private:
  cSocket socket_;
  int port_;
};

// Does something again and again on a thread of its own, for as long as it exists.
class Repeatedly {
 public:
  explicit Repeatedly(std::function<void()> action)
      : thread_([action](const std::stop_token& stop) {
          while (!stop.stop_requested()) {
            action();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
          }
        }) {}

 private:
  std::jthread thread_;
};

// What stream_client_for_tests.py prints, with ' for ", a line for each order.
inline std::vector<std::string> AskIndependentClient(const StreamPorts& ports, bool unicast,
                                                     const std::string& arguments) {
  const auto script = std::filesystem::path(__FILE__).parent_path() / "stream_client_for_tests.py";
  std::string output = CommandOutput(Format(
      "PYTHONUTF8=1 python3 -B '%s' --command-port %d --data-port %d %s %s", script.c_str(),
      ports.command.number(), ports.data.number(), unicast ? "--unicast" : "", arguments.c_str()));
  std::ranges::replace(output, '"', '\'');
  std::istringstream stream(output);
  std::vector<std::string> lines;
  for (std::string line; std::getline(stream, line);) lines.push_back(line);
  return lines;
}

// Of "task" for the threads of this process, or of "fd" for its open files.
inline int CountOwn(const std::string& what) {
  const std::filesystem::directory_iterator entries("/proc/self/" + what);
  return static_cast<int>(std::distance(begin(entries), end(entries)));
}
