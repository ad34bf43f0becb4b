#pragma once

#include <QToolBar>

#include "workstation/ui/command_hub.h"

// A tool bar of commands; as in menus, only those that somebody handles are shown. The buttons for
// the mouse buttons in 3D windows are its own affair.
class CCustomToolBar : public QToolBar {
 public:
  static constexpr int kMainTools = 128;
  static constexpr int kTrackTools = 283;

  // Without the full set, the main tools lack the project's and the wizards' buttons.
  explicit CCustomToolBar(CommandHub& commands, bool full_set = true);

  // One of the two above, else false. Afterwards the right mouse button rotates and the left one
  // selects.
  bool LoadToolBar(int id);
  // A button was checked or unchecked. Of the view modes and of the tools at most one is checked.
  static void ApplyCommand(Command command, bool checked);

 protected:
  void actionEvent(QActionEvent* event) override;

 private:
  void AddGroup(std::initializer_list<Command> group);
  void ShowNeededSeparators();

  CommandHub& commands_;
  const bool full_set_;
};
