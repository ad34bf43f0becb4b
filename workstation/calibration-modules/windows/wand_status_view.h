#pragma once

#include <QWidget>

#include "workstation/calibration-modules/wand/wand_status.h"

class QLabel;

// Shows a WandStatus: its lines above a table that scrolls, in a frame of its colour.
class WandStatusView : public QWidget {
 public:
  WandStatusView();

  void Show(WandStatus status);
  const WandStatus& GetStatus() const { return status_; }

 private:
  class Table;

  void paintEvent(QPaintEvent* event) override;

  WandStatus status_;
  QLabel* title_;
  QLabel* summary_;
  QLabel* detail_;
  QLabel* advice_;
  QWidget* ready_;
  QLabel* ready_text_;
  QLabel* standby_;
  Table* table_;
  QLabel* elapsed_;
};
