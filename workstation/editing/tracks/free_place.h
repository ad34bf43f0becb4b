#pragma once

#include <QPoint>
#include <QRect>
#include <QSize>
#include <vector>

// The top left corner at which a window of this size, inside the room, covers least: above all of
// what is to stay in sight, but also of the others. Of equal places the rightmost, and of those the
// lowest.
QPoint FindFreePlace(QSize window, const QRect& room, const std::vector<QRect>& in_sight,
                     const std::vector<QRect>& others);
