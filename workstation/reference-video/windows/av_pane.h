#pragma once

#include <memory>
#include <vector>

#include "workstation/ui/command_hub.h"
#include "workstation/ui/panes.h"

class CAVWnd;
class PropertyGrid;
class QBoxLayout;
class QLabel;
class QListWidget;
class QListWidgetItem;

// The "DV Camera Window": the pictures of the video sources that are open, side by side, and, when
// the user wants them, a list of all sources and the settings of the selected one.
class CAVPane : public VideoSourcePane {
 public:
  CAVPane();
  ~CAVPane() override;

  bool ShowSource(CAVSource& source) override;
  void CloseSource(CAVSource& source) override;
  bool IsSourceChecked(const std::string& name) const override;
  void RefreshSourceList() override;

 protected:
  void showEvent(QShowEvent* event) override;
  void moveEvent(QMoveEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;

 private:
  std::shared_ptr<CAVSource> SourceOf(const QListWidgetItem& item) const;
  bool HasWindow(const CAVSource& source) const;
  void ShowChecks();
  void OnItemChecked(QListWidgetItem* item);
  void ShowSettings();

  CommandHub commands_;
  QWidget* const settings_panel_;  // the list and the grid
  QListWidget* const list_;
  PropertyGrid* const grid_;
  QWidget* const video_area_;
  QBoxLayout* const video_row_;
  QLabel* const hint_;
  std::vector<CAVWnd*> windows_;  // children of the area, in the order of their opening
};
