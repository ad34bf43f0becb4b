/*
 * Helpers for timecodes, addresses, tracing and sockets, which share only the message handler, the
 * verbosity level and a flag. Socket creation is layered: CreateSocketForBroadcasting and
 * CreateMultiCast start from CreateUDPSocket, then set options of their own. When a step that
 * matters fails, ProcessSocketError turns errno into a code and traces it, then AbandonSocket
 * closes the socket; both leave errno as it was, so the caller still finds the cause there.
 * Addresses stay in network order all the way through, and ports are converted just before they
 * reach the system.
 */
#include "workstation/streaming/server/skyvel_helper.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <netdb.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>

#include "workstation/base/text.h"
#include "workstation/streaming/server/packets.h"
#include "workstation/streaming/server/socket_errors.h"

namespace {

using AddressOctets = std::array<uint8_t, 4>;

// The address goes in unchanged because it is in network order already; only the port needs
// converting.
sockaddr_in StreamSocketAddress(uint32_t address, uint16_t port) {
  sockaddr_in result{};
  result.sin_family = AF_INET;
  result.sin_port = htons(port);
  result.sin_addr.s_addr = address;
  return result;
}

// Gives up a socket whose creation failed halfway; errno keeps the cause.
int AbandonSocket(int socket) {
  // close may overwrite errno, so the cause is kept across it.
  const int cause = errno;
  if (socket != SkyvelHelper::kInvalidSocket) close(socket);
  errno = cause;
  return SkyvelHelper::kInvalidSocket;
}

}  // namespace

int SkyvelHelper::SkyvelVersion(unsigned char version[4]) {
  std::ranges::copy(kProtocolVersion, version);
  return 0;
}

// Timecodes.

bool SkyvelHelper::DecodeTimecode(uint32_t timecode, uint32_t timecode_sub_frame, int* hours,
                                  int* minutes, int* seconds, int* frame, int* sub_frame) {
  *hours = timecode >> 24 & 255;
  *minutes = timecode >> 16 & 255;
  *seconds = timecode >> 8 & 255;
  *frame = timecode & 255;
  *sub_frame = static_cast<int>(timecode_sub_frame);
  return true;
}

bool SkyvelHelper::TimecodeStringify(uint32_t timecode, uint32_t sub_frame, char* text, int size) {
  int hours, minutes, seconds, frame, part;
  DecodeTimecode(timecode, sub_frame, &hours, &minutes, &seconds, &frame, &part);
  // snprintf takes an unsigned size, so a negative one would count as huge. With a size of 0 there
  // is no room even for the closing zero, and the text stays untouched.
  if (size > 0) {
    std::snprintf(text, size, "%02d:%02d:%02d:%02d.%d", hours, minutes, seconds, frame, part);
  }
  return true;
}

// Addresses.

int SkyvelHelper::IPAddress_LongToString(uint32_t address, char* text) {
  const auto octets = std::bit_cast<AddressOctets>(address);
  return std::snprintf(text, kAddressTextSize, "%d.%d.%d.%d", octets[0], octets[1], octets[2],
                       octets[3]);
}

int SkyvelHelper::IPAddress_StringToLong(const char* text, uint32_t* address) {
  std::string_view rest = text != nullptr ? text : "";
  // Exactly three points mean exactly four parts, which the loop below relies on: it neither looks
  // for leftovers nor checks that a part is there.
  if (std::ranges::count(rest, '.') != 3) return -1;
  AddressOctets octets;
  for (uint8_t& octet : octets) {
    const std::string_view number = rest.substr(0, rest.find('.'));
    // Text that doesn't parse becomes -1, so the range check below turns it down together with
    // numbers such as 256.
    const int value = ParseInt(number).value_or(-1);
    if (value < 0 || value > 255) return -1;
    octet = static_cast<uint8_t>(value);
    // Drops the number and the point behind it. The last number has no point, and remove_prefix
    // must not go past the end, hence the limit.
    rest.remove_prefix(std::min(number.size() + 1, rest.size()));
  }
  *address = std::bit_cast<uint32_t>(octets);
  return static_cast<int>(*address);
}

int SkyvelHelper::IPAddress_StringToAddr(const char* text, in_addr* address) {
  if (text == nullptr || *text == '\0') {
    address->s_addr = INADDR_NONE;
    return 0;
  }
  constexpr uint16_t kLookupPort = 27015;  // any would do
  sockaddr_in converted = StreamSocketAddress(INADDR_NONE, kLookupPort);
  int failure = EINVAL;
  // Only numeric addresses pass; a host name fails here and is reported as EINVAL, without any
  // lookup.
  if (inet_aton(text, &converted.sin_addr) != 0) {
    char host[256];
    char service[256];
    // Only success or failure counts; the names are dropped. Without NI_NAMEREQD, an address that
    // has no name still succeeds, with its digits as the host.
    const int result = getnameinfo(reinterpret_cast<sockaddr*>(&converted), sizeof(converted), host,
                                   sizeof(host), service, sizeof(service), NI_NUMERICSERV);
    if (result == 0) {
      *address = converted.sin_addr;
      return 0;
    }
    // Only EAI_SYSTEM says that errno holds the cause; the resolver's other results are no errno
    // values, so one stands for them all.
    failure = result == EAI_SYSTEM ? errno : EHOSTUNREACH;
  }
  const long code = SocketErrorFromSystem(failure);
  TraceMessage(1, Format("[HELPER] GetHostByAddr failed. Error #: %ld\n", code).c_str());
  // Set last, since the message handler may have changed errno.
  errno = failure;
  return -1;
}

int SkyvelHelper::GetLocalIPAddresses(uint32_t addresses[], int capacity) {
  InitializeWinsock();
  ifaddrs* interfaces = nullptr;
  if (getifaddrs(&interfaces) != 0) return -1;
  int count = 0;
  // Two passes over the same list put loopback last, so it is also the first to be dropped when
  // room is short: with two network addresses, one loopback address and a capacity of 2, only the
  // network ones are stored.
  for (const bool loopback : {false, true}) {
    for (const ifaddrs* entry = interfaces; entry != nullptr; entry = entry->ifa_next) {
      // An interface without an address is listed with a null pointer.
      if (entry->ifa_addr == nullptr || entry->ifa_addr->sa_family != AF_INET) continue;
      if ((entry->ifa_flags & IFF_UP) == 0) continue;
      if (((entry->ifa_flags & IFF_LOOPBACK) != 0) != loopback || count >= capacity) continue;
      addresses[count++] = reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr.s_addr;
    }
  }
  freeifaddrs(interfaces);
  return count;
}

// Messages.

int SkyvelHelper::SetErrorMsgHandlerFunc(MessageHandler handler) {
  CB_ErrorMsgHandler = handler;
  return 0;
}

void SkyvelHelper::TraceMessage(int level, const char* text) {
  // Read once, because another thread may clear the handler between the check and the call.
  const MessageHandler handler = CB_ErrorMsgHandler;
  if (handler == nullptr || level > UserVerbosityLevel) return;
  thread_local std::string message;  // handlers get a text that they may write into
  message = text;
  handler(level, message.data());
}

void SkyvelHelper::GetSocketError(int code, char* name) {
  std::strcpy(name, SocketErrorName(code));
}

int SkyvelHelper::ProcessSocketError() {
  const int cause = errno;
  const int code = SocketErrorFromSystem(cause);
  // The name takes up to kErrorNameSize bytes with its zero; the other half holds the words before
  // it, 20 characters for a five-digit code.
  char text[2 * kErrorNameSize];
  std::snprintf(text, sizeof(text), "Socket error %d: %s", code, SocketErrorName(code));
  TraceMessage(3, text);
  errno = cause;
  return code;
}

// Sockets.

int SkyvelHelper::InitializeWinsock() {
  bWinsockInitialized = true;
  return 0;
}

int SkyvelHelper::UninitializeWinsock() {
  bWinsockInitialized = false;
  return 0;
}

int SkyvelHelper::CreateUDPSocket(uint32_t local_address, uint16_t port) {
  const int made = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_UDP);
  const int on = 1;
  const sockaddr_in local = StreamSocketAddress(local_address, port);
  // The chain stops at the first failure, so errno belongs to the call that failed. SO_REUSEADDR
  // has to come before bind, which is where it takes effect.
  if (made != kInvalidSocket && setsockopt(made, SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) == 0 &&
      bind(made, reinterpret_cast<const sockaddr*>(&local), sizeof(local)) == 0) {
    return made;
  }
  ProcessSocketError();
  return AbandonSocket(made);
}

int SkyvelHelper::CreateSocketForBroadcasting(uint32_t local_address, uint16_t port) {
  const int made = CreateUDPSocket(local_address, port);
  if (made == kInvalidSocket) return made;
  // A smaller send buffer is tolerable, so a failure here is only traced; without permission to
  // broadcast the socket is given up.
  SetTracedSocketOption(made, SOL_SOCKET, SO_SNDBUF, kLargeSocketBuffer);
  return SetTracedSocketOption(made, SOL_SOCKET, SO_BROADCAST, 1) ? made : AbandonSocket(made);
}

int SkyvelHelper::CreateMultiCast(uint32_t local_interface, uint16_t port, uint32_t group) {
  // A socket that is bound to the interface's own address would get nothing that is sent to the
  // group. The membership chooses the interface.
  const int made = CreateUDPSocket(INADDR_ANY, port);
  if (made == kInvalidSocket) return made;
  const ip_mreq membership{{group}, {local_interface}};
  if (!SetTracedSocketOption(made, IPPROTO_IP, IP_ADD_MEMBERSHIP, membership)) {
    return AbandonSocket(made);
  }
  SetTracedSocketOption(made, IPPROTO_IP, IP_MULTICAST_ALL, 0);  // not other sockets' groups

  // Linux silently cuts the request down to its own limit, so the result is read back rather than
  // trusted. A full grant reads 2097152, half of which is the 1048576 asked for, and nothing is
  // traced; a limit of 212992 reads 425984 and is traced as 212992.
  setsockopt(made, SOL_SOCKET, SO_RCVBUF, &kLargeSocketBuffer, sizeof(kLargeSocketBuffer));
  int size = 0;
  socklen_t length = sizeof(size);
  getsockopt(made, SOL_SOCKET, SO_RCVBUF, &size, &length);
  size /= 2;  // the system counts as much again for its own bookkeeping
  if (size != kLargeSocketBuffer) {
    TraceMessage(2, Format("[HELPER] ReceiveBuffer size = %d", size).c_str());
  }
  return made;
}

int SkyvelHelper::SendToAddress(int socket, uint16_t port, uint32_t address, const void* bytes,
                                int length) {
  if (socket == kInvalidSocket) return 0;
  const sockaddr_in to = StreamSocketAddress(address, port);
  const ssize_t sent = sendto(socket, bytes, length, MSG_NOSIGNAL,
                              reinterpret_cast<const sockaddr*>(&to), sizeof(to));
  if (sent < 0) ProcessSocketError();
  return static_cast<int>(sent);
}

int SkyvelHelper::Broadcast(int socket, uint16_t port, const void* bytes, int length) {
  // The system refuses this address unless the socket has SO_BROADCAST, as those of
  // CreateSocketForBroadcasting do.
  return SendToAddress(socket, port, INADDR_BROADCAST, bytes, length);
}
