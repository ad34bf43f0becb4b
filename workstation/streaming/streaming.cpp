/*
 * Starts, replaces and ends the streaming server, and moves the streaming settings to and from a
 * project file. A start runs through StreamAllModels: models are listed, a server is initialized
 * and put into its slot, and only then does the tracker get a frame sender and StreamingStarted
 * become true. StopStreaming just clears that flag, so the server stays in its slot until
 * CreateStreamingServer or the end of a StreamingLifetime empties it. Failures come back as a
 * sentence, success as an empty string.
 */
#include "workstation/streaming/streaming.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include <cerrno>
#include <memory>

#include "camera-library/devices/ethernet/socket.h"
#include "workstation/base/mocap_archive.h"
#include "workstation/base/text.h"
#include "workstation/doors/doc.h"
#include "workstation/doors/host.h"
#include "workstation/streaming/frame_builder.h"
#include "workstation/streaming/request_handler.h"
#include "workstation/streaming/server/skyvel_helper.h"
#include "workstation/streaming/server/socket_errors.h"
#include "workstation/streaming/server_slot.h"
#include "workstation/tracking/files/skeleton_array.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"

namespace {

// A connection as the server takes it.
struct ServerAddresses {
  std::string local;  // empty when the computer has none
  uint16_t command_port;
  uint16_t data_port;
  std::string group;
};

std::string FirstLocalAddress() {
  uint32_t address;
  // There is room for one address, so any answer but 1 counts as none. WhyServerCannotStart later
  // turns the empty text into its sentence about a missing network address.
  if (SkyvelServer::GetLocalIPAddresses(&address, 1) != 1) return {};
  char text[SkyvelHelper::kAddressTextSize];
  SkyvelServer::IPAddress_LongToString(address, text);
  return text;
}

// Blanks around the addresses go, and a port text such as "70000" yields the default port. Whether
// the group is an address at all is left to CreateStreamingServer.
ServerAddresses ReadServerAddresses(const StreamingConnection& connection) {
  const std::string_view local = Trim(connection.local_address);
  return {local.empty() ? FirstLocalAddress() : std::string(local),
          PortOrDefault(connection.command_port, SkyvelServer::kDefaultCommandPort),
          PortOrDefault(connection.data_port, SkyvelServer::kDefaultDataPort),
          std::string(Trim(connection.multicast_address))};
}

// Whether frames that are sent there stay within the networks of this computer: a multicast
// address, or the broadcast address of one of them. Everything else is one computer somewhere.
bool IsGroupAddress(const std::string& text) {
  sockaddr_in group{};
  group.sin_family = AF_INET;
  group.sin_port = htons(SkyvelServer::kDefaultDataPort);
  if (inet_aton(text.c_str(), &group.sin_addr) == 0) return false;
  // IN_MULTICAST wants host byte order, hence ntohl; INADDR_BROADCAST is all ones and reads the
  // same either way.
  if (IN_MULTICAST(ntohl(group.sin_addr.s_addr)) || group.sin_addr.s_addr == INADDR_BROADCAST) {
    return true;
  }
  // Only for broadcast addresses the system wants to be asked for the right to use them.
  const cSocket attempt(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  // Connecting a datagram socket sends nothing, it only makes the system check the destination.
  // EACCES is its answer for a broadcast address when SO_BROADCAST isn't set; success or another
  // error means no group.
  return connect(attempt.Handle(), reinterpret_cast<const sockaddr*>(&group), sizeof(group)) != 0 &&
         errno == EACCES;
}

// From what Initialize answered, as the end of a sentence.
std::string WhyServerCannotStart(int error, const ServerAddresses& addresses) {
  // A missing or malformed address is ruled out first, because the error code alone wouldn't name
  // it.
  if (addresses.local.empty()) return "this computer has no network address";
  uint32_t local;
  if (SkyvelHelper::IPAddress_StringToLong(addresses.local.c_str(), &local) == -1) {
    return Format("\"%s\" isn't an IP address", addresses.local.c_str());
  }
  // The code doesn't say which of the two it is about.
  const auto refused_port = [&] {
    // Tries the command port again: if it opens now, the data port is blamed, otherwise the
    // command port.
    const cSocket attempt(SkyvelHelper::CreateUDPSocket(local, addresses.command_port));
    return attempt.IsOpen() ? addresses.data_port : addresses.command_port;
  };
  switch (error) {
    case kSocketAddressNotAvailable:
      return Format("this computer doesn't have the address %s", addresses.local.c_str());
    case kSocketAddressInUse:
      return Format("another program is using port %d", refused_port());
    case kSocketAccessDenied:
      return Format("you aren't allowed to use port %d", refused_port());
    default:
      return Format("the system refuses it with socket error %d (%s)", error,
                    SocketErrorName(error));
  }
}

std::string StreamAllModels(const StreamingConnection& connection) {
  ListStreamedModels();
  const std::string problem = CreateStreamingServer(connection);
  if (problem.empty()) {
    // The flag comes last, once server and sender are in place. When the server failed,
    // CreateStreamingServer has already cleared it.
    GetTracker().SetFrameSender(std::make_shared<FrameBuilder>());
    StreamingStarted = true;
  }
  return problem;
}

}  // namespace

// Undoes a start in reverse order: first the flag, then the tracker's sender, then the server.
StreamingLifetime::~StreamingLifetime() {
  StopStreaming();
  GetTracker().SetFrameSender(nullptr);
  ServerSlot::Empty();
  ForgetStreamingSettings();
}

std::string CreateStreamingServer(const StreamingConnection& connection) {
  // The old server goes before the new one is initialized, since both may want the same ports. It
  // is gone even if the new connection turns out to be unusable.
  ServerSlot::Empty();
  const ServerAddresses addresses = ReadServerAddresses(connection);
  in_addr group;
  const bool is_address = inet_aton(addresses.group.c_str(), &group) != 0;
  // Unicast ignores the group, so neither a malformed nor a refused one stops it.
  if (connection.multicast && (!is_address || connection.is_address_refused)) {
    StopStreaming();
    return Format("Streaming can't start: \"%s\" isn't a multicast address.",
                  addresses.group.c_str());
  }
  auto server = std::make_unique<SkyvelServer>(connection.multicast ? SkyvelServer::kMulticast
                                                                    : SkyvelServer::kUnicast);
  server->SetErrorMessageCallback([](int /*level*/, char* /*text*/) {});
  server->SetVerbosityLevel(4);
  server->SetMessageResponseCallback(&HandleStreamRequest);
  if (connection.multicast) server->SetMulticastAddress(addresses.group.c_str());

  // The first request for descriptions waits until the server is in its slot.
  const ServerSlot slot;
  const int error =
      server->Initialize(addresses.local.c_str(), addresses.command_port, addresses.data_port);
  if (error != 0) {
    StopStreaming();
    return "Streaming can't start: " + WhyServerCannotStart(error, addresses) + ".";
  }
  // Only an initialized server gets here; after an error the slot stays empty and the unique_ptr
  // destroys the server.
  slot.server = std::move(server);
  return {};
}

std::string StartStreaming() {
  const StreamingConnection connection = GetStreamingConnection();
  const std::string problem = StreamAllModels(connection);
  // Comes after success only, so a mistyped address doesn't get among the choices.
  if (problem.empty()) RememberLocalAddress(connection.local_address);
  return problem;
}

void StopStreaming() { StreamingStarted = false; }

void ListStreamedModels() {
  CSkeletonArray* const models = CurrentDocument().GetSkeletons();
  if (models == nullptr) return;
  // -1 stands for all models present; those added later need ListNewModels.
  models->List(-1, StreamList::kBoth);
  models->ListNewModels(true);
}

bool AreStreamedModelsListed() {
  const CSkeletonArray* const models = CurrentDocument().GetSkeletons();
  return models != nullptr && models->ListsNewModels();
}

std::string StartLocalStream(SkyvelServer::ConnectionType type, StreamingOptions options) {
  options.rigid_body_data = true;
  SetStreamingOptions(options);
  // Fields that aren't named here take their defaults, among them this computer's own address and
  // the default ports.
  SetStreamingConnection({.multicast = type == SkyvelServer::kMulticast});
  return StreamAllModels(GetStreamingConnection());
}

void ResetStreamingSettings() {
  StopStreaming();
  if (CSkeletonArray* const models = CurrentDocument().GetSkeletons()) models->ListNewModels(false);
  SetStreamingOptions({});
  for (const std::string& choice : GetLocalAddressChoices()) {
    if (!choice.starts_with(StreamingConnection::kThisComputer)) continue;
    StreamingConnection connection = GetStreamingConnection();
    connection.local_address = choice;
    SetStreamingConnection(connection);
    return;
  }
}

void SerializeStreamingSettings(CMoCapArchive& archive) {
  // Starts as a copy of the present settings: what an older version lacks keeps its present value,
  // and an ArchiveError halfway through leaves the real settings untouched.
  StreamingBlock block{StreamingStarted, GetStreamingOptions(), GetStreamingConnection()};
  block.Serialize(archive);
  // Storing ends here, so saving a project doesn't interrupt its stream.
  if (archive.IsStoring()) return;
  StopStreaming();
  const std::string& group = block.connection.multicast_address;
  // A group that is already set keeps its present verdict; only a different one from the file is
  // examined. If refused, it makes a multicast start fail in CreateStreamingServer.
  if (group != GetStreamingConnection().multicast_address) {
    block.connection.is_address_refused = !IsGroupAddress(std::string(Trim(group)));
  }
  SetStreamingOptions(block.options);
  SetStreamingConnection(block.connection);
  if (!block.started) return;
  // The user hasn't chosen the local address, so it isn't remembered for other projects.
  if (const std::string problem = StreamAllModels(block.connection); !problem.empty()) {
    GetHost().ShowMessage(problem);
  }
}
