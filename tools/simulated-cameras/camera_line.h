#pragma once

#include <chrono>
#include <deque>
#include <optional>

#include "tools/simulated-cameras/udp_socket.h"
#include "tools/simulated-cameras/wire.h"

namespace simulated_cameras {

using TimePoint = std::chrono::steady_clock::time_point;

// The cable of one camera. Datagrams leave it in order and no faster than 100 Mbit/s: a whole
// greyscale picture sent at once would overrun the host's receive buffer.
class CameraLine {
 public:
  struct Parcel {
    TimePoint due;
    Endpoint to;
    Bytes datagram;
  };

  // The datagram is not to leave before it is due.
  void Put(Endpoint to, Bytes datagram, TimePoint due);

  // The next datagram that may leave now. The caller takes them until there is none.
  std::optional<Parcel> Take(TimePoint now);

  // When Take is worth another call; TimePoint::max() when nothing waits.
  TimePoint next_due() const;

  // Datagrams are held up by earlier ones. A camera then skips its frames.
  bool IsBusy(TimePoint now) const;

  void Clear() { parcels_.clear(); }

 private:
  std::deque<Parcel> parcels_;
  TimePoint carried_{};  // when the cable has carried everything taken so far
  TimePoint resume_{};   // nothing leaves before
};

}  // namespace simulated_cameras
