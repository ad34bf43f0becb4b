#include "workstation/cameras/room_for_markers.h"

#include <algorithm>
#include <filesystem>
#include <system_error>
#include <utility>

namespace {

constexpr uintmax_t kMostReserved = uintmax_t{1} << 30;  // bytes

}  // namespace

RoomForMarkers::RoomForMarkers(std::string take_recording)
    : take_recording_(std::move(take_recording)),
      reserve_(std::min(FindRoom() / 2, kMostReserved)) {}

bool RoomForMarkers::IsLeft() const {
  // The take is going to be as large as its recording, which stays until that is saved.
  std::error_code unknown;
  const uintmax_t take = std::filesystem::file_size(take_recording_, unknown);
  return FindRoom() > reserve_ + (unknown ? 0 : take);
}

uintmax_t RoomForMarkers::FindRoom() const {
  std::error_code unknown;
  const uintmax_t room = std::filesystem::space(take_recording_, unknown).available;
  return unknown ? UINTMAX_MAX : room;
}
