#pragma once

#include <array>
#include <cstdint>
#include <iosfwd>
#include <mutex>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>

#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

inline constexpr std::uint8_t kSyncDeviceRevision = 23;

// What the synchronisation device has that a camera hasn't: the signals on its sockets, and what
// the host has told it to make of them. It has no clock and no sockets. For any thread.
class SyncDevice {
 public:
  // A command of the type kSynchronisation. Returns its fields, for an event.
  nlohmann::json TakeSettings(ByteView command);
  void TakeRecordingState(bool recording);
  // After a reset. The signals on the sockets stay.
  void ForgetHost();

  // "timecode HH:MM:SS:FF|off", "input NAME HERTZ" or "record on|off". False for anything else.
  bool Obey(const std::string& verb, std::istream& arguments);

  // Frames per second of the device and its cameras while it is locked to an input. Empty while it
  // runs free, also for want of a usable signal.
  std::optional<float> LockedRate() const;

  // The message of one frame number.
  Bytes Status(std::uint32_t frame_id);

 private:
  struct Settings {
    std::optional<std::size_t> input;  // that it follows
    double frames_per_period = 1;      // of that input's signal
    bool record_input_counts = false;
    bool host_records = false;
  };

  std::optional<float> RateOfInput() const;

  mutable std::mutex mutex_;
  Settings settings_;
  std::array<double, 6> input_rates_{};  // Hz; 0 without a signal
  bool rates_updated_ = false;           // since the last status
  std::optional<std::uint32_t> timecode_;
  bool record_input_ = false;
};

}  // namespace simulated_cameras
