#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace simulated_cameras {

// 127.13.0.255, where the cameras listen unless they are told otherwise.
inline constexpr std::uint32_t kUsualBroadcastAddress = 0x7F0D00FF;

// Through which other programs of the same user give orders to running cameras. A network has one
// box, and it goes with its process, however that ends.
class OrderBox {
 public:
  // Throws std::runtime_error when other simulated cameras are on this network.
  explicit OrderBox(std::uint32_t broadcast_address);
  ~OrderBox();
  OrderBox(const OrderBox&) = delete;
  OrderBox& operator=(const OrderBox&) = delete;

  // Readable when an order waits.
  int handle() const { return handle_; }

  // Answers the order that waits, if there is one. Those of other users are only refused.
  void Answer(const std::function<std::string(const std::string& order)>& obey);

 private:
  int handle_;
};

// The answer of the running cameras: empty when they have obeyed, else a sentence that says why
// not. Nothing when there are no cameras that answer.
std::optional<std::string> SendOrder(const std::string& order,
                                     std::uint32_t broadcast_address = kUsualBroadcastAddress);

// Sent like an order. The answer is the file of the scene whose markers have replaced those of the
// start, or empty.
inline constexpr char kWhichScene[] = "which-scene";

// Sent like an order, followed by a video camera's serial and a time in nanoseconds of the steady
// clock. The answer is what the camera sees then, as video_view.h describes it; empty when there is
// no such camera.
inline constexpr char kFilm[] = "film ";

}  // namespace simulated_cameras
