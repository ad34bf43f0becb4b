/*
 * Holds the program's one set of streaming options and connection, and converts them from and to
 * stored text and project files. Get and Set copy a whole struct under one lock, so readers see no
 * half-changed one, but a Get followed by a Set isn't a single step. The local addresses used so
 * far are kept apart, as one text in the program's settings with semicolons between them, and the
 * first one starts off a new connection.
 */
#include "workstation/streaming/streaming_settings.h"

#include <algorithm>
#include <mutex>
#include <sstream>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings.h"
#include "workstation/base/settings_block.h"
#include "workstation/base/text.h"

namespace {

constexpr std::string_view kUsedAddressesSetting = "SkyvelServer";

// The versions of the project file that these came with.
constexpr int32_t kVersionWithTransport = 6;
constexpr int32_t kVersionWithBodyMarkers = 9;

std::vector<std::string> ReadUsedAddresses() {
  std::istringstream stored(
      GetSettings().GetString(kUsedAddressesSetting, StreamingConnection::kThisComputer));
  std::vector<std::string> addresses;
  for (std::string piece; std::getline(stored, piece, ';');) {
    // Only the first piece is trimmed, and an empty piece ends the list: "a;b;;c" gives a and b.
    if (addresses.empty()) piece = std::string(Trim(piece));
    if (piece.empty()) break;
    addresses.push_back(piece);
  }
  return addresses;
}

StreamingConnection GetFirstConnection() {
  const std::vector<std::string> used = ReadUsedAddresses();
  return {.local_address = used.empty() ? "" : used.front()};
}

struct CurrentStreamingSettings {
  std::mutex lock;  // guards the others, and nothing else is locked under it
  StreamingOptions options;
  StreamingConnection connection = GetFirstConnection();
};

// Built on the first call, which also reads the stored addresses; the language lets only one
// thread do that.
CurrentStreamingSettings& CurrentStreaming() {
  // Never destroyed: threads may still ask while the program ends.
  static auto& settings = *new CurrentStreamingSettings;
  return settings;
}

}  // namespace

uint16_t PortOrDefault(const std::string& text, uint16_t default_port) {
  // The range is checked before the cast, which would turn 70000 into 4464. A text without a
  // number counts as 0 and so gets the default as well.
  const int port = ParseInt(text).value_or(0);
  return port >= 1 && port <= 65535 ? static_cast<uint16_t>(port) : default_port;
}

StreamingOptions GetStreamingOptions() {
  std::lock_guard guard(CurrentStreaming().lock);
  return CurrentStreaming().options;
}

void SetStreamingOptions(const StreamingOptions& options) {
  std::lock_guard guard(CurrentStreaming().lock);
  CurrentStreaming().options = options;
}

StreamingConnection GetStreamingConnection() {
  std::lock_guard guard(CurrentStreaming().lock);
  return CurrentStreaming().connection;
}

void SetStreamingConnection(const StreamingConnection& connection) {
  std::lock_guard guard(CurrentStreaming().lock);
  CurrentStreaming().connection = connection;
}

void ForgetStreamingSettings() {
  SetStreamingOptions({});
  SetStreamingConnection(GetFirstConnection());
}

std::vector<std::string> GetLocalAddressChoices() {
  std::vector<std::string> choices = ReadUsedAddresses();
  const std::string present = GetStreamingConnection().local_address;
  if (std::ranges::count(choices, present) == 0) choices.insert(choices.begin(), present);
  return choices;
}

void RememberLocalAddress(const std::string& address) {
  if (Trim(address).empty()) return;
  std::string stored(Trim(address));
  // Leaving out the older mention keeps each address once: "b" added to "a;b" gives "b;a".
  for (const std::string& used : ReadUsedAddresses()) {
    if (Trim(used) != Trim(address)) stored += ';' + used;
  }
  GetSettings().SetString(kUsedAddressesSetting, stored);
}

void StreamingBlock::Serialize(CMoCapArchive& archive) {
  // Storing writes the newest layout, whatever the archive's version says.
  const auto has = [&](int32_t version) {
    return archive.IsStoring() || archive.version >= version;
  };
  if (archive.IsStoring() && connection.local_address.empty()) {
    connection.local_address = StreamingConnection::kThisComputer;
  }
  StoredSettings fields(archive, false);
  // The order of the fields is the file format, so a new one needs a version check of its own.
  fields(started, connection.local_address, options.scale_percent, options.frame_rate_reduction,
         options.right_handed, options.marker_positions, options.local_marker_positions,
         options.unlabeled_markers, options.rigid_body_data, options.local_child_data);
  if (has(kVersionWithBodyMarkers)) fields(options.rigid_body_marker_positions);
  fields(options.pause_when_markers_missing, options.pause_when_rigid_body_fails);
  if (!has(kVersionWithTransport)) return;
  // One byte in the file, unlike the other flags, hence the detour; any value but 0 loads as true.
  uint8_t multicast = connection.multicast;
  fields(connection.command_port, connection.data_port, multicast, connection.multicast_address,
         options.skeleton_as_rigid_bodies);
  connection.multicast = multicast != 0;
}
