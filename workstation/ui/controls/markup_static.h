#pragma once

#include <QLabel>

// A label whose text is markup, the part of HTML that Qt knows. It wraps, and tells of a click on a
// link by linkActivated. Text from a file or a device goes in through toHtmlEscaped.
class CMarkupStatic : public QLabel {
 public:
  explicit CMarkupStatic(const QString& markup = {}) {
    setTextFormat(Qt::RichText);
    setWordWrap(true);
    SetMarkupText(markup);
  }

  void SetMarkupText(const QString& markup) { setText(markup); }
};
