#pragma once

#include <array>
#include <mutex>
#include <string>
#include <string_view>

namespace Vistrel {

class Bitmap;

// The short-lived status texts of one camera, drawn over its image: each type of report is shown
// for the duration it was given. Inverse texts are shown exactly while no report of their type is
// alive.
//
// Any thread may report, for every packet if need be: a report takes a short lock and never
// allocates.
class HealthMonitor {
 public:
  enum Types : int {
    kAlive = 0,
    kReceivingFrameData = 1,
    kInvalidPacket = 2,
    kPacketHeader = 3,
    kPacketFooter = 4,
    kGrayscaleSize = 5,
    kSegmentOverflow = 6,
    kObjectOverflow = 7,
    kAggregationOverflow = 8,
    kFrameQueueOverflow = 9,
    kLargeCommandQueue = 10,
    kFrameGroupQueueOverflow = 11,
    kHostControllerError = 13,
  };

  // Shows `text` (at most 39 characters) for `duration` seconds from now; 0 or less: for ever.
  void Report(int type, double duration, std::string_view text);
  // Shows `text` whenever no report of `type` (0 to 11, others are ignored) is alive.
  void InverseReport(int type, std::string_view text);

  // Drops the reports whose time is over.
  void Update();

  int ItemCount() const;
  int InverseCount() const;
  // Empty when the type of the item has an inverse text or the index is out of range.
  std::string ItemText(int index) const;
  // Empty while a report of the type is alive or when the index is out of range.
  std::string InverseText(int index) const;

  // Updates, then writes the texts upwards from the lower left corner.
  void Rasterize(Bitmap& bitmap);

 private:
  struct HealthItem {
    int type;
    double start;     // seconds of the library's clock
    double duration;  // seconds
    std::array<char, 40> text;
  };
  static constexpr int kMaxItems = 16;  // more than there are types
  static constexpr int kMaxInverse = 12;

  // All of these are called under the lock. Find returns count when there is no such item.
  static int Find(const HealthItem* items, int count, int type);
  static void SetText(HealthItem& item, std::string_view text);
  void DropExpired();
  bool IsShown(const HealthItem& item) const;
  bool IsInverseShown(const HealthItem& inverse) const;

  mutable std::mutex mutex_;
  std::array<HealthItem, kMaxItems> items_;
  std::array<HealthItem, kMaxInverse> inverse_;
  int item_count_ = 0;
  int inverse_count_ = 0;
};

}  // namespace Vistrel
