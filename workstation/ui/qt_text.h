#pragma once

#include <QString>
#include <string_view>

// Between the workstation's UTF-8 and Qt's text; QString::toStdString is the way back.
inline QString ToQt(std::string_view text) {
  return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}

// "1 camera", "2 cameras".
inline QString CountText(size_t count, const QString& noun) {
  return QString::number(count) + ' ' + noun + (count == 1 ? "" : "s");
}
