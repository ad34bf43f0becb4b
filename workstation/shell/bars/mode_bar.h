#pragma once

#include <functional>
#include <utility>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/shell/bars/dock_pane.h"

class CCustomButton;
class QLabel;
class QMainWindow;
class QTabWidget;

// The "Capture and Edit" panel. Its two tabs are the workstation's modes: choosing one asks for
// that mode, and the tab of the present mode is the one that stays selected.
class CModeDlg : public DockPane {
 public:
  // What the page of the "Edit" tab does for the bar.
  struct Timeline {
    std::function<void()> toggle_editor;
    std::function<void(bool forward)> step;
  };

  explicit CModeDlg(QMainWindow* frame);

  // "Capture" first, then "Edit". The page becomes the bar's child.
  void AddTab(const QString& title, QWidget* page);
  QWidget* GetTabPage(int tab) const;
  // The button for the editor is only there with a timeline.
  void SetTimeline(Timeline timeline);

  // Shows the mode; SetAppMode changes it.
  void SetMode(AppMode mode);
  // Not while the cameras run.
  void AllowEditing(bool allowed);
  // As its button would. Capturing closes the editor.
  void ShowEditor(bool shown);
  bool IsEditorShown() const;

 protected:
  void keyPressEvent(QKeyEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;

 private:
  using PanelWidths = std::vector<std::pair<QDockWidget*, int>>;

  QWidget* MakeCorner();
  void OnTabChosen(int tab);
  void OnEditorButton();
  void DockAt(int choice);
  // The panels that would share its column, as wide as they are now.
  PanelWidths GetWidthsAt(Qt::DockWidgetArea side) const;
  void GiveWidthsBack(const PanelWidths& widths);
  // Gives the docked bar its size, and while it floats the panels in its column theirs.
  void FitPanels();

  QMainWindow* const frame_;
  QTabWidget* const tabs_;
  CCustomButton* editor_button_ = nullptr;
  QLabel* editor_label_ = nullptr;
  Timeline timeline_;
  bool is_toggling_editor_ = false;
  PanelWidths own_widths_;  // of the panels in its column, from before it came there
};
