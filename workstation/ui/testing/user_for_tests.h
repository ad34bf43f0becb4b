#pragma once

#include <QApplication>
#include <QDeadlineTimer>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMouseEvent>
#include <QThread>
#include <QTimer>
#include <QWidget>
#include <functional>

// What a user does with windows.

// Lets the windows work until the condition holds. False when it never does.
inline bool WorkUntil(const std::function<bool()>& condition) {
  const QDeadlineTimer patience(60'000);
  while (!condition()) {
    if (patience.hasExpired()) return false;
    QApplication::processEvents();
    QThread::msleep(1);
  }
  return true;
}

inline void PressKey(QWidget* widget, int key, const QString& text = {}) {
  for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
    QKeyEvent event(type, key, Qt::NoModifier, text);
    QApplication::sendEvent(widget, &event);
  }
}

// Replaces what a text or number field holds, key by key, without confirming it.
inline void TypeInto(QWidget* field, const QString& text) {
  QMetaObject::invokeMethod(field, "selectAll");
  for (const QChar letter : text) PressKey(field, letter.toUpper().unicode(), letter);
}

inline void EnterInto(QWidget* field, const QString& text) {
  TypeInto(field, text);
  PressKey(field, Qt::Key_Return);
}

inline void DragMouse(QWidget* widget, QPointF from, QPointF to,
                      Qt::MouseButton button = Qt::LeftButton) {
  const auto send = [widget](QEvent::Type type, QPointF at, Qt::MouseButton changed,
                             Qt::MouseButtons held) {
    QMouseEvent event(type, at, widget->mapToGlobal(at), changed, held, Qt::NoModifier);
    QApplication::sendEvent(widget, &event);
  };
  send(QEvent::MouseButtonPress, from, button, button);
  send(QEvent::MouseMove, to, Qt::NoButton, button);
  send(QEvent::MouseButtonRelease, to, button, Qt::NoButton);
}

// Does something in the next modal window, once that is up. It has to close the window.
inline void InNextDialog(std::function<void(QWidget* dialog)> act) {
  QWidget* const before = QApplication::activeModalWidget();
  auto* const watch = new QTimer(qApp);
  QObject::connect(watch, &QTimer::timeout, [=] {
    QWidget* const dialog = QApplication::activeModalWidget();
    if (dialog == nullptr || dialog == before) return;
    watch->stop();
    act(dialog);
    watch->deleteLater();
  });
  watch->start(1);
}
