#include "workstation/editing/tracks/free_place.h"

#include <algorithm>
#include <tuple>

QPoint FindFreePlace(QSize window, const QRect& room, const QRect& in_sight,
                     const std::vector<QRect>& others) {
  constexpr int kStep = 8;  // pixels
  // Of what is to stay in sight, beside that of the other windows. A narrow strip of it is a fair
  // price for not hiding one of them.
  constexpr int kImportance = 8;
  const auto badness = [&](QPoint corner) {
    const auto covered_area = [place = QRect(corner, window)](const QRect& rectangle) {
      const QRect covered = rectangle & place;
      return covered.width() * covered.height();
    };
    int area = kImportance * covered_area(in_sight);
    for (const QRect& other : others) area += covered_area(other);
    return std::tuple(area, -corner.x(), -corner.y());
  };
  const int right = std::max(room.right() + 1 - window.width(), room.left());
  const int bottom = std::max(room.bottom() + 1 - window.height(), room.top());
  QPoint best(right, bottom);
  auto least = badness(best);
  for (int x = right; x >= room.left(); x -= kStep) {
    for (int y = bottom; y >= room.top(); y -= kStep) {
      const auto found = badness({x, y});
      if (found >= least) continue;
      least = found;
      best = {x, y};
    }
  }
  return best;
}
