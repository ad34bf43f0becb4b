/*
 * Works out the frame rate that the host's settings make of the signals which orders put on the
 * inputs, and packs both into a 64-byte status message. Orders and host commands write separate
 * fields under one mutex; RateOfInput combines them whenever LockedRate or Status asks. Making a
 * status also clears the mark of changed signals.
 */
#include "tools/simulated-cameras/sync/sync_device.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>
#include <sstream>
#include <string_view>
#include <utility>

namespace simulated_cameras {
namespace {

// The position is the input's number in host commands and its index in input_rates_, so order and
// count must stay as they are.
constexpr std::string_view kSyncInputs[] = {"smpte", "genlock",  "lo-z",
                                            "hi-z",  "isolated", "reserved"};

// In the order of the message, after its header.
constexpr const char* kSyncSettingNames[] = {
    "mode",        "input",         "trigger",          "divider",
    "offset",      "output1",       "output1_pulse",    "output1_inverted",
    "output2",     "output2_pulse", "output2_inverted", "record_input",
    "record_edge", "multiplier"};

// A period has 30 bits and counts in 10 ns.
constexpr double kTicksPerSecond = 1e8;
constexpr double kSlowestSignal = 0.1;  // Hz
// One more than 30 bits can hold. The slowest signal, 0.1 Hz, takes 1,000,000,000 ticks and still
// fits below this 1,073,741,824.
constexpr std::uint32_t kNoSignal = 1u << 30;

std::uint32_t PeriodWord(double rate) {
  return rate > 0 ? static_cast<std::uint32_t>(std::lround(kTicksPerSecond / rate)) : kNoSignal;
}

std::optional<std::uint32_t> ParseTimecode(const std::string& text) {
  // The added colon lets all four fields end alike. 01:02:03:04 becomes 0x01020304, and a fifth
  // field leaves text behind that fails the check at the end.
  std::istringstream fields(text + ':');
  std::uint32_t word = 0;
  for (const int limit : {24, 60, 60, 60}) {
    int field = 0;
    if (!(fields >> field) || fields.get() != ':' || field < 0 || field >= limit) return {};
    word = word << 8 | static_cast<std::uint32_t>(field);
  }
  return fields.peek() == EOF ? std::optional(word) : std::nullopt;
}

}  // namespace

nlohmann::json SyncDevice::TakeSettings(ByteView command) {
  nlohmann::json fields;
  for (std::size_t i = 0; i < std::size(kSyncSettingNames); ++i) {
    fields[kSyncSettingNames[i]] = static_cast<std::int32_t>(Read32(command, 4 + 4 * i));
  }
  constexpr int kEitherEdge = 2;
  const int input = fields["input"];
  // Timecode and video have no edges to choose from.
  const bool both_edges = fields["trigger"] == kEitherEdge && input >= 2 && input <= 4;
  // Keeps the index within input_rates_, which RateOfInput doesn't check.
  const bool follows = fields["mode"] != 0 && input >= 0 && input < std::ssize(kSyncInputs);

  std::lock_guard lock(mutex_);
  settings_.input = follows ? std::optional<std::size_t>(input) : std::nullopt;
  // With both edges, multiplier 3 and divider 2 this is 2 * 3 / 2 = 3 frames per period. A divider
  // below 1 counts as 1.
  settings_.frames_per_period = (both_edges ? 2 : 1) * fields["multiplier"].get<double>() /
                                std::max(fields["divider"].get<int>(), 1);
  settings_.record_input_counts = fields["record_input"] != 0;
  return fields;
}

void SyncDevice::TakeRecordingState(bool recording) {
  std::lock_guard lock(mutex_);
  settings_.host_records = recording;
}

void SyncDevice::ForgetHost() {
  std::lock_guard lock(mutex_);
  settings_ = {};
}

bool SyncDevice::Obey(const std::string& verb, std::istream& arguments) {
  std::string word;
  arguments >> word;
  std::lock_guard lock(mutex_);
  if (verb == "timecode") {
    const std::optional<std::uint32_t> timecode = ParseTimecode(word);
    if (!timecode && word != "off") return false;
    timecode_ = timecode;
    return true;
  }
  if (verb == "input") {
    const auto* const input = std::ranges::find(kSyncInputs, word);
    double rate = 0;
    if (input == std::end(kSyncInputs) || !(arguments >> rate)) return false;
    // 0 removes the signal. Slower ones would need more than 30 bits, faster ones a period below
    // one tick.
    if (rate != 0 && (rate < kSlowestSignal || rate > kTicksPerSecond)) return false;
    input_rates_[input - kSyncInputs] = rate;
    rates_updated_ = true;
    return true;
  }
  if (verb != "record" || (word != "on" && word != "off")) return false;
  record_input_ = word == "on";
  return true;
}

std::optional<float> SyncDevice::LockedRate() const {
  std::lock_guard lock(mutex_);
  return RateOfInput();
}

// The caller must hold the mutex; locking here would block Status, which has it already.
std::optional<float> SyncDevice::RateOfInput() const {
  if (!settings_.input) return std::nullopt;
  const auto rate =
      static_cast<float>(input_rates_[*settings_.input] * settings_.frames_per_period);
  return IsFrameRate(rate) ? std::optional(rate) : std::nullopt;
}

Bytes SyncDevice::Status(std::uint32_t frame_id) {
  constexpr std::uint16_t kSize = 64;
  Bytes message(kSize);
  Write16(message, 0, kSyncStatus);
  Write16(message, 2, kSize);
  Write32(message, 4, frame_id);

  std::lock_guard lock(mutex_);
  Write32(message, 12, timecode_.has_value());
  Write32(message, 16, timecode_.value_or(0));
  for (std::size_t i = 0; i < input_rates_.size(); ++i) {
    Write32(message, 24 + 4 * i, PeriodWord(input_rates_[i]));
  }
  Write32(message, 48, settings_.record_input_counts ? record_input_ : settings_.host_records);
  if (const std::optional<float> rate = RateOfInput()) {
    Write32(message, 8, 1);
    Write32(message, 52, static_cast<std::uint32_t>(*settings_.input + 1));  // 0 is none
    // The signal after divider and multiplier: the one that the frames follow.
    Write32(message, 56, PeriodWord(*rate));
  }
  // Several changes between two statuses show up once, and a second call for the same frame would
  // no longer tell of them.
  Write32(message, 60, std::exchange(rates_updated_, false));
  return message;
}

}  // namespace simulated_cameras
