#include "tools/simulated-cameras/camera_line.h"

#include <algorithm>

namespace simulated_cameras {
namespace {

using namespace std::chrono_literals;

constexpr auto kTimePerByte = 80ns;
constexpr std::size_t kFramingBytes = 66;  // Ethernet, IP and UDP headers, preamble and gap
// So much of the cable's time is sent at once, then nothing until that time is over. A thread that
// wakes late thus never makes up for it with a larger burst.
constexpr auto kBurst = 1ms;

}  // namespace

void CameraLine::Put(Endpoint to, Bytes datagram, TimePoint due) {
  if (!parcels_.empty()) due = std::max(due, parcels_.back().due);
  parcels_.push_back({due, to, std::move(datagram)});
}

std::optional<CameraLine::Parcel> CameraLine::Take(TimePoint now) {
  if (next_due() > now) return std::nullopt;
  Parcel parcel = std::move(parcels_.front());
  parcels_.pop_front();
  carried_ = std::max(carried_, now) + kTimePerByte * (parcel.datagram.size() + kFramingBytes);
  if (carried_ > now + kBurst) resume_ = carried_;
  return parcel;
}

TimePoint CameraLine::next_due() const {
  return parcels_.empty() ? TimePoint::max() : std::max(parcels_.front().due, resume_);
}

bool CameraLine::IsBusy(TimePoint now) const {
  return !parcels_.empty() && parcels_.front().due <= now;
}

}  // namespace simulated_cameras
