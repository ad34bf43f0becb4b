/*
 * Runs cNetSocket objects against each other over the loopback network and follows them through
 * NextEvent and Send alone. A test waits for kListening before a client connects, because an
 * earlier connection could be refused. WaitFor polls with a limit, so an event that never comes
 * fails the test instead of blocking it.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <chrono>
#include <thread>

#include "camera-library/devices/ethernet/net_socket.h"

namespace {

using namespace std::chrono_literals;

int FreePort() {
  const cSocket probe(socket(AF_INET, SOCK_STREAM, 0));
  // Port 0 lets the system choose a port that is free at the moment.
  const sockaddr_in any = ToSystem({kLoopbackAddress, 0});
  bind(probe.Handle(), reinterpret_cast<const sockaddr*>(&any), sizeof(any));
  return probe.Port();
}

// The next event of the kind, whatever comes before it.
std::optional<cNetSocket::Event> WaitFor(cNetSocket& socket, cNetSocket::eEvent code) {
  // 2000 pauses of 5 ms make at least 10 seconds. Events of other kinds are taken and dropped, so
  // tests must wait for events in the order in which they come.
  for (int i = 0; i < 2000; ++i) {
    while (const auto event = socket.NextEvent()) {
      if (event->code == code) return event;
    }
    std::this_thread::sleep_for(5ms);
  }
  return std::nullopt;
}

std::string ReceiveText(cNetSocket& socket, std::size_t length) {
  std::string text;
  // TCP keeps no message bounds, so the text may come in any number of pieces. After a timeout the
  // part that came is returned and the comparison shows what is missing.
  while (text.size() < length) {
    const auto event = WaitFor(socket, cNetSocket::kDataReceived);
    if (!event) break;
    text += event->data;
  }
  return text;
}

TEST(NetSocket, ServesOneClientAndLosesNothing) {
  const int port = FreePort();
  cNetSocket server;
  cNetSocket client;
  server.Listen(port);
  ASSERT_TRUE(WaitFor(server, cNetSocket::kListening));
  client.Connect("localhost", port);
  ASSERT_TRUE(WaitFor(server, cNetSocket::kConnected));
  ASSERT_TRUE(WaitFor(client, cNetSocket::kConnected));

  cNetSocket second;
  second.Connect("localhost", port);
  EXPECT_TRUE(WaitFor(second, cNetSocket::kDisconnected));

  server.Send("welcome");
  EXPECT_EQ(ReceiveText(client, 7), "welcome");
  // More than one receive takes, and the server's owner is slow to look.
  const std::string text(50000, 'x');
  client.Send(text);
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(ReceiveText(server, text.size()), text);
}

TEST(NetSocket, TellsWhenTheClientHasGone) {
  const int port = FreePort();
  cNetSocket server;
  server.Listen(port);
  ASSERT_TRUE(WaitFor(server, cNetSocket::kListening));
  {
    cNetSocket client;
    client.Connect("127.0.0.1", port);
    ASSERT_TRUE(WaitFor(client, cNetSocket::kConnected));
  }
  EXPECT_TRUE(WaitFor(server, cNetSocket::kDisconnected));
  // The connection has ended, so this must simply return.
  server.Send("to nobody");
}

TEST(NetSocket, CannotBeReachedFromOutsideByItself) {
  const int port = FreePort();
  cNetSocket server;
  server.Listen(port);
  ASSERT_TRUE(WaitFor(server, cNetSocket::kListening));
  cNetSocket client;
  client.Connect("127.0.0.2", port);  // stands for any other address of this computer
  EXPECT_TRUE(WaitFor(client, cNetSocket::kDisconnected));

  // The first server still holds the port, so listening fails and is reported as kDisconnected.
  cNetSocket taken;
  taken.Listen(port);
  EXPECT_TRUE(WaitFor(taken, cNetSocket::kDisconnected));
}

// Hangs when one of the waits doesn't end with the socket.
TEST(NetSocket, CanGoAtAnyMoment) {
  const int port = FreePort();
  { cNetSocket never_started; }
  for (int i = 0; i < 20; ++i) {
    cNetSocket server;
    server.Listen(port);
    // Odd rounds don't wait, so the socket may go while its thread is still starting.
    if (i % 2 == 0) WaitFor(server, cNetSocket::kListening);
  }
  cNetSocket server;
  server.Listen(port);
  ASSERT_TRUE(WaitFor(server, cNetSocket::kListening));
  cNetSocket client;
  client.Connect("127.0.0.1", port);
  ASSERT_TRUE(WaitFor(client, cNetSocket::kConnected));
  // The server's owner never takes this, so its thread may be waiting for that when the socket
  // goes.
  client.Send("nobody takes this");
  std::this_thread::sleep_for(20ms);
}

}  // namespace
