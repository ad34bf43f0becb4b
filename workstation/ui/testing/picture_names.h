#pragma once

#include <QSize>
#include <QString>

// The pixels of a window or screen as pictures are named after them, such as "1920x1080", and
// "1920x1080@1.5" where the scale is 1.5.
inline QString NameOfSize(QSize logical, qreal scale) {
  const QSize pixels = (QSizeF(logical) * scale).toSize();
  const QString name = QString("%1x%2").arg(pixels.width()).arg(pixels.height());
  return scale == 1 ? name : name + '@' + QString::number(scale);
}
