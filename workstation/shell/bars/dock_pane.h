#pragma once

#include <QDockWidget>

// A panel of the main window that can be closed, and torn off to float.
class DockPane : public QDockWidget {
 public:
  DockPane(const QString& title, Qt::DockWidgetArea side, QWidget* parent);

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  void FloatOrDock();
};
