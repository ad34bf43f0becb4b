#pragma once

#include <netinet/in.h>

#include <atomic>
#include <cstdint>

// What the streaming server and the programs around it need of sockets, addresses, timecodes and
// tracing. Any thread may call anything.
//
// Addresses are IPv4 in network order, so the first dotted number is the lowest byte; ports are in
// host order. Error codes are those of socket_errors.h.
class SkyvelHelper {
 public:
  // The text is valid until the same thread's next message.
  using MessageHandler = void (*)(int level, char* text);

  static constexpr int kInvalidSocket = -1;
  static constexpr int kAddressTextSize = 16;  // bytes that any dotted address fits into
  static constexpr int kErrorNameSize = 32;    // and any error's name

  // The protocol's; returns 0.
  static int SkyvelVersion(unsigned char version[4]);

  // --- Timecodes: hours, minutes, seconds, frame from the high byte down ---
  // Both return true.

  static bool DecodeTimecode(uint32_t timecode, uint32_t timecode_sub_frame, int* hours,
                             int* minutes, int* seconds, int* frame, int* sub_frame);
  // For example 01:02:03:04.5, as far as it fits.
  static bool TimecodeStringify(uint32_t timecode, uint32_t sub_frame, char* text, int size);

  // --- Addresses ---

  // Returns the text's length.
  static int IPAddress_LongToString(uint32_t address, char* text);
  // Stores and returns the address; -1, and nothing is stored, unless the text is four numbers from
  // 0 to 255 with points between them.
  static int IPAddress_StringToLong(const char* text, uint32_t* address);
  // Stores a dotted address and returns 0; no text gives the address of all ones. -1, and nothing
  // is stored, when looking the address up fails. That may take as long as the name service does.
  static int IPAddress_StringToAddr(const char* text, in_addr* address);
  // Those of the interfaces that are up, loopback last. Returns how many were stored, -1 when the
  // system can't tell.
  static int GetLocalIPAddresses(uint32_t addresses[], int capacity);

  // --- Messages ---

  // Messages up to this level reach the handler: 3 are errors of sockets, 4 every request.
  static inline std::atomic<int32_t> UserVerbosityLevel{2};

  // The handler is called on whatever thread has something to say. Returns 0.
  static int SetErrorMsgHandlerFunc(MessageHandler handler);
  static void TraceMessage(int level, const char* text);
  static void GetSocketError(int code, char* name);
  // Traces what the calling thread's last system call failed with, and returns its code. Asking
  // doesn't change it.
  static int ProcessSocketError();

  // --- Sockets ---

  // For programs that must do so on other systems; sockets need no start here. Both return 0.
  static int InitializeWinsock();
  static int UninitializeWinsock();

  // These return a bound datagram socket that shares its port, for the caller to close. When that
  // fails they trace why and return kInvalidSocket, and errno holds the cause.
  static int CreateUDPSocket(uint32_t local_address, uint16_t port);
  // With a large send buffer, and allowed to broadcast.
  static int CreateSocketForBroadcasting(uint32_t local_address, uint16_t port);
  // For receiving: a member of the group on the local interface, with a large receive buffer.
  static int CreateMultiCast(uint32_t local_interface, uint16_t port, uint32_t group);

  // These send one datagram and return its length; 0 for an invalid socket, -1 after an error,
  // which is traced.
  static int SendToAddress(int socket, uint16_t port, uint32_t address, const void* bytes,
                           int length);
  static int Broadcast(int socket, uint16_t port, const void* bytes, int length);

 private:
  static inline std::atomic<MessageHandler> CB_ErrorMsgHandler{nullptr};
  static inline std::atomic<bool> bWinsockInitialized{false};
};

// What the helper's own sockets get for sending or receiving in bursts, in bytes.
inline constexpr int kLargeSocketBuffer = 1 << 20;

// Sets an option, or traces why it can't be set and returns false.
template <typename Value>
bool SetTracedSocketOption(int socket, int level, int name, const Value& value) {
  if (setsockopt(socket, level, name, &value, sizeof(value)) == 0) return true;
  SkyvelHelper::ProcessSocketError();
  return false;
}
