#pragma once

#include <QObject>
#include <QPointer>
#include <QString>
#include <QTimer>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "workstation/ui/commands.h"

class QAction;
class QMenu;
class QWidget;

// What a command's update says about it now.
struct CommandState {
  bool enabled = true;
  bool visible = true;
  std::optional<bool> checked;  // empty for a command without a check mark
  QString text;                 // empty for its usual one
};

// Stands for a separator in lists of commands.
inline constexpr Command kSeparator{0};

// Joins command numbers to what they do, and to the one action that menus, tool bars and keys show
// of each.
//
//   hub.Handle(Command::kRecord, [this] { ToggleRecording(); },
//              [](CommandState& state) { state.enabled = CamerasRunning; });
//
// What a hub doesn't handle goes on to the next one: from a pane to the frame to the application.
// The action of a command that nobody handles is hidden, so menus show only what works. Updates run
// when a menu opens, before a key is looked up, after every command, and about ten times a second.
class CommandHub : public QObject {
 public:
  using Update = std::function<void(CommandState&)>;

  // The keys of its actions work while this window is the active one; null for no keys. The next
  // hub may end before this one.
  explicit CommandHub(QWidget* window = nullptr, CommandHub* next = nullptr);

  // Replaces an earlier handler. Whatever `run` throws becomes a message, see RunGuarded.
  void Handle(Command command, std::function<void()> run, Update update = {});

  // False when nobody handles the command or it is disabled.
  bool Run(Command command);
  bool Run(int command) { return Run(static_cast<Command>(command)); }
  // Neither visible nor enabled when nobody handles it.
  CommandState GetState(Command command) const;

  // Made at the first call, and owned by the hub.
  QAction* GetAction(Command command);
  // Appends the commands' actions. A menu that has a title is hidden while it would be empty.
  void FillMenu(QMenu* menu, std::span<const Command> commands);
  void UpdateActions();

  // Of the whole application: the keys work in all windows that belong to this one.
  bool eventFilter(QObject* receiver, QEvent* event) override;

 private:
  struct Handler {
    std::function<void()> run;
    Update update;
  };

  const Handler* FindHandler(Command command) const;
  void UpdateAction(Command command, QAction* action) const;

  QWidget* const window_;
  const QPointer<CommandHub> next_;
  std::map<Command, Handler> handlers_;
  std::map<Command, QAction*> actions_;
  std::vector<QPointer<QMenu>> menus_;
  QTimer update_timer_;
};
