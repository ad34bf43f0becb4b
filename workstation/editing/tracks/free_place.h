#pragma once

#include <QPoint>
#include <QRect>
#include <QSize>
#include <vector>

// The top left corner at which a window of this size, inside the room, covers least: above all of
// what is to stay in sight, but also of the other windows. Of equal places the rightmost, and of
// those the lowest.
QPoint FindFreePlace(QSize window, const QRect& room, const QRect& in_sight,
                     const std::vector<QRect>& others);
