#pragma once

#include <QString>
#include <string_view>

// Between the workstation's UTF-8 and Qt's text; QString::toStdString is the way back.
inline QString ToQt(std::string_view text) {
  return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}
