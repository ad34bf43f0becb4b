/*
 * Keeps timed reports and inverse texts in two fixed tables with one entry per type, and hides an
 * entry of either table while the other one has its type. Public methods take the mutex and the
 * private helpers rely on it being held; it isn't recursive, so a helper that called a public
 * method would deadlock. Expired reports stay in the table until Update, Rasterize or a report
 * that finds the table full removes them.
 */
#include "camera-library/core/frames/health_monitor.h"

#include <algorithm>

#include "camera-library/core/frames/bitmap.h"
#include "camera-library/core/toolkit/library_clock.h"

namespace Vistrel {

int HealthMonitor::Find(const HealthItem* items, int count, int type) {
  const auto has_type = [type](const HealthItem& item) { return item.type == type; };
  return static_cast<int>(std::find_if(items, items + count, has_type) - items);
}

void HealthMonitor::SetText(HealthItem& item, std::string_view text) {
  // Cuts to 39 bytes, so that the terminator fits; the view itself need not end in one.
  const std::size_t length = std::min(text.size(), item.text.size() - 1);
  std::copy_n(text.begin(), length, item.text.begin());
  item.text[length] = '\0';
}

void HealthMonitor::Report(int type, double duration, std::string_view text) {
  std::lock_guard guard(mutex_);
  int index = Find(items_.data(), item_count_, type);
  // Reached when the type is new and all 16 places are taken. If nothing has expired, the new
  // report is dropped.
  if (index == kMaxItems) {
    DropExpired();
    if (item_count_ == kMaxItems) return;
    index = item_count_;
  }
  // A known type keeps its place and the count; a new one has index == count and raises it by one.
  item_count_ = std::max(item_count_, index + 1);
  HealthItem& item = items_[index];
  item.type = type;
  item.start = LibraryTime();
  item.duration = duration;
  SetText(item, text);
}

void HealthMonitor::InverseReport(int type, std::string_view text) {
  // Twelve types with one entry each exactly fill the table, so no check for a full one is needed
  // below.
  if (type < 0 || type >= kMaxInverse) return;
  std::lock_guard guard(mutex_);
  const int index = Find(inverse_.data(), inverse_count_, type);
  inverse_count_ = std::max(inverse_count_, index + 1);
  inverse_[index].type = type;
  SetText(inverse_[index], text);
}

void HealthMonitor::Update() {
  std::lock_guard guard(mutex_);
  DropExpired();
}

void HealthMonitor::DropExpired() {
  // With start 10 and duration 2 a report lives through 12 and is dropped after it. One of
  // duration 0 or less survives even a clock reset.
  const auto expired = [now = LibraryTime()](const HealthItem& item) {
    // A start ahead of now is one from before the clock was reset.
    return item.duration > 0 && (item.start + item.duration < now || item.start > now);
  };
  const auto end = items_.begin() + item_count_;
  item_count_ = static_cast<int>(std::remove_if(items_.begin(), end, expired) - items_.begin());
}

int HealthMonitor::ItemCount() const {
  std::lock_guard guard(mutex_);
  return item_count_;
}

int HealthMonitor::InverseCount() const {
  std::lock_guard guard(mutex_);
  return inverse_count_;
}

std::string HealthMonitor::ItemText(int index) const {
  std::lock_guard guard(mutex_);
  // The text is copied into a string before the lock is released, so a later report can't change
  // it under the caller.
  return index >= 0 && index < item_count_ && IsShown(items_[index]) ? items_[index].text.data()
                                                                     : "";
}

std::string HealthMonitor::InverseText(int index) const {
  std::lock_guard guard(mutex_);
  return index >= 0 && index < inverse_count_ && IsInverseShown(inverse_[index])
             ? inverse_[index].text.data()
             : "";
}

bool HealthMonitor::IsShown(const HealthItem& item) const {
  return Find(inverse_.data(), inverse_count_, item.type) == inverse_count_;
}

bool HealthMonitor::IsInverseShown(const HealthItem& inverse) const {
  return Find(items_.data(), item_count_, inverse.type) == item_count_;
}

void HealthMonitor::Rasterize(Bitmap& bitmap) {
  // The texts are copied first, so that no report waits for the drawing.
  std::array<HealthItem, kMaxItems + kMaxInverse> shown;
  auto end = shown.begin();
  {
    std::lock_guard guard(mutex_);
    DropExpired();
    // Inverse texts come first and so take the lowest rows.
    end = std::copy_if(inverse_.begin(), inverse_.begin() + inverse_count_, end,
                       [this](const HealthItem& item) { return IsInverseShown(item); });
    end = std::copy_if(items_.begin(), items_.begin() + item_count_, end,
                       [this](const HealthItem& item) { return IsShown(item); });
  }

  constexpr int kLeft = 15, kBottomMargin = 25, kLineHeight = 11;  // pixels
  constexpr int kWhite = 0xFFFFFF;
  int y = bitmap.PixelHeight() - kBottomMargin;
  // In a bitmap 100 high the texts stand at 75, 64, 53 and so on.
  for (auto item = shown.begin(); item != end; ++item, y -= kLineHeight) {
    bitmap.PrintMedium(kLeft, y, item->text.data(), kWhite);
  }
}

}  // namespace Vistrel
