#pragma once

#include <QAbstractButton>
#include <QLabel>

#include "workstation/ui/theme.h"

// The words beside a button that has only an icon. Whoever clicks on them means the button.
class ButtonLabel : public QLabel {
 public:
  ButtonLabel(const QString& text, QAbstractButton* button) : QLabel(text), button_(button) {
    Theme::SetRole(this, Theme::Role::kDim);
  }

 protected:
  void mousePressEvent(QMouseEvent* /*event*/) override { button_->click(); }

 private:
  QAbstractButton* const button_;
};
