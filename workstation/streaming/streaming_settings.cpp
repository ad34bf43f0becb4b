#include "workstation/streaming/streaming_settings.h"

#include <algorithm>
#include <mutex>
#include <sstream>

#include "workstation/base/mocap_archive.h"
#include "workstation/base/settings.h"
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
    if (addresses.empty()) piece = std::string(Trim(piece));
    if (piece.empty()) break;
    addresses.push_back(piece);
  }
  return addresses;
}

struct CurrentStreamingSettings {
  CurrentStreamingSettings() {
    const std::vector<std::string> used = ReadUsedAddresses();
    connection.local_address = used.empty() ? "" : used.front();
  }

  std::mutex lock;  // guards the others, and nothing else is locked under it
  StreamingOptions options;
  StreamingConnection connection;
};

CurrentStreamingSettings& CurrentStreaming() {
  // Never destroyed: threads may still ask while the program ends.
  static auto& settings = *new CurrentStreamingSettings;
  return settings;
}

// These store a field of the block or load it, as the archive says.
template <typename Stored, typename Field>
void ExchangeNumber(CArchive& archive, Field& field) {
  if (archive.IsStoring()) {
    archive.Write<Stored>(field);
  } else {
    field = static_cast<Field>(archive.Read<Stored>());
  }
}

void ExchangeText(CArchive& archive, std::string& field) {
  if (archive.IsStoring()) {
    archive.WriteString(field);
  } else {
    field = archive.ReadString();
  }
}

}  // namespace

uint16_t PortOrDefault(const std::string& text, uint16_t default_port) {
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

std::vector<std::string> GetLocalAddressChoices() {
  std::vector<std::string> choices = ReadUsedAddresses();
  const std::string present = GetStreamingConnection().local_address;
  if (std::ranges::count(choices, present) == 0) choices.insert(choices.begin(), present);
  return choices;
}

void RememberLocalAddress(const std::string& address) {
  if (Trim(address).empty()) return;
  std::string stored(Trim(address));
  for (const std::string& used : ReadUsedAddresses()) {
    if (Trim(used) != Trim(address)) stored += ';' + used;
  }
  GetSettings().SetString(kUsedAddressesSetting, stored);
}

void StreamingBlock::Serialize(CMoCapArchive& archive) {
  const auto has = [&](int32_t version) {
    return archive.IsStoring() || archive.version >= version;
  };
  const auto number = [&](auto& field) { ExchangeNumber<int32_t>(archive, field); };

  number(started);
  if (archive.IsStoring() && connection.local_address.empty()) {
    archive.WriteString(StreamingConnection::kThisComputer);
  } else {
    ExchangeText(archive, connection.local_address);
  }
  number(options.scale_percent);
  number(options.frame_rate_reduction);
  number(options.right_handed);
  number(options.marker_positions);
  number(options.local_marker_positions);
  number(options.unlabeled_markers);
  number(options.rigid_body_data);
  number(options.local_child_data);
  if (has(kVersionWithBodyMarkers)) number(options.rigid_body_marker_positions);
  number(options.pause_when_markers_missing);
  number(options.pause_when_rigid_body_fails);
  if (!has(kVersionWithTransport)) return;
  ExchangeText(archive, connection.command_port);
  ExchangeText(archive, connection.data_port);
  ExchangeNumber<uint8_t>(archive, connection.multicast);
  ExchangeText(archive, connection.multicast_address);
  number(options.skeleton_as_rigid_bodies);
}
