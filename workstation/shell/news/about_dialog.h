#pragma once

#include <QDialog>

// The program's picture and version, with a link to its home page if that is set. A click anywhere
// else closes it.
class CAboutDlg : public QDialog {
 public:
  explicit CAboutDlg(QWidget* parent);

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
};
