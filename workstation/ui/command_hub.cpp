/*
 * Keeps the handlers of commands and one action for each command that is shown or has a key.
 * Looking up a command tries this hub's handlers and then the next hub's, and the state found
 * there decides both whether Run does anything and how the action looks. Actions are brought up to
 * date by polling, so handlers needn't report a change of state.
 */
#include "workstation/ui/command_hub.h"

#include <QAction>
#include <QApplication>
#include <QEvent>
#include <QMenu>
#include <QWidget>
#include <algorithm>

#include "workstation/ui/icons.h"
#include "workstation/ui/prompt.h"

CommandHub::CommandHub(QWidget* window, CommandHub* next) : window_(window), next_(next) {
  constexpr int kUpdatePeriod = 100;  // ms
  connect(&update_timer_, &QTimer::timeout, this, &CommandHub::UpdateActions);
  update_timer_.start(kUpdatePeriod);
  // Installed on the application, since key events go to whichever widget has the focus and not to
  // the hub.
  if (window_ != nullptr) qApp->installEventFilter(this);
}

void CommandHub::Handle(Command command, std::function<void()> run, Update update) {
  handlers_[command] = {std::move(run), std::move(update)};
  const std::optional<CommandLook> look = FindCommandLook(command);
  // A key works also where no menu shows it.
  if (look && look->shortcut != nullptr && window_ != nullptr) GetAction(command);
  // An action may be older than its handler, for instance when the menu was filled first. It would
  // otherwise stay hidden until the next update.
  if (const auto action = actions_.find(command); action != actions_.end()) {
    UpdateAction(command, action->second);
  }
}

const CommandHub::Handler* CommandHub::FindHandler(Command command) const {
  const auto own = handlers_.find(command);
  // A handler found here wins even while it is disabled; the next hub isn't asked then.
  if (own != handlers_.end()) return &own->second;
  // The pointer turns null when the next hub ends, and the search stops here.
  return next_ != nullptr ? next_->FindHandler(command) : nullptr;
}

CommandState CommandHub::GetState(Command command) const {
  CommandState state;
  const Handler* const handler = FindHandler(command);
  if (handler == nullptr) {
    // A handler without an update keeps the defaults, enabled and visible; only a command without
    // any handler loses both.
    state.enabled = state.visible = false;
  } else if (handler->update) {
    handler->update(state);
  }
  return state;
}

bool CommandHub::Run(Command command) {
  // Asked anew rather than read from the action, which can be up to one update behind.
  const CommandState state = GetState(command);
  const bool is_possible = state.enabled && state.visible;
  const QPointer<CommandHub> self(this);  // a command may close the hub's window
  // Runs a copy, so the function stays alive when the command replaces its own handler or destroys
  // the hub.
  if (is_possible) RunGuarded(Handler(*FindHandler(command)).run);
  if (self != nullptr) UpdateActions();
  return is_possible;
}

QAction* CommandHub::GetAction(Command command) {
  // A new entry starts as null. The reference stays valid while other commands are added, as a map
  // doesn't move its entries.
  QAction*& action = actions_[command];
  if (action != nullptr) return action;
  action = new QAction(this);
  action->setObjectName(QString::number(static_cast<int>(command)));
  action->setIconVisibleInMenu(false);
  if (const std::optional<CommandLook> look = FindCommandLook(command)) {
    if (look->icon != nullptr) action->setIcon(ThemeIcon(look->icon));
    if (look->shortcut != nullptr && window_ != nullptr) {
      action->setShortcut(QKeySequence(look->shortcut));
      // A shortcut works only for an action that belongs to a widget, so the window gets it even
      // if no menu does.
      window_->addAction(action);
    }
    if (look->tool_tip != nullptr) {
      action->setToolTip(look->shortcut != nullptr
                             ? QString("%1 (%2)").arg(look->tool_tip, look->shortcut)
                             : look->tool_tip);
    }
  }
  connect(action, &QAction::triggered, this, [this, command] { Run(command); });
  UpdateAction(command, action);
  return action;
}

void CommandHub::FillMenu(QMenu* menu, std::span<const Command> commands) {
  for (const Command command : commands) {
    if (command == kSeparator) {
      menu->addSeparator();
    } else {
      menu->addAction(GetAction(command));
    }
  }
  // A menu may be filled in several steps. It is listed and connected once, so that opening it
  // doesn't update everything several times.
  if (std::ranges::find(menus_, QPointer(menu)) == menus_.end()) {
    menus_.emplace_back(menu);
    connect(menu, &QMenu::aboutToShow, this, &CommandHub::UpdateActions);
  }
  UpdateActions();
}

void CommandHub::UpdateAction(Command command, QAction* action) const {
  const CommandState state = GetState(command);
  const std::optional<CommandLook> look = FindCommandLook(command);
  // The update's text comes first, then the command's usual one, then none.
  action->setText(!state.text.isEmpty() ? state.text : look ? look->text : "");
  action->setVisible(state.visible);
  action->setEnabled(state.enabled);
  // An empty value means no check mark at all, while false means one that is not set.
  action->setCheckable(state.checked.has_value());
  action->setChecked(state.checked.value_or(false));
}

// Whoever is quick, or has a busy machine, presses a key before the next update. Its command is
// looked up when no widget wanted the key for itself, up to the window.
bool CommandHub::eventFilter(QObject* receiver, QEvent* event) {
  // The event climbs from the focused widget to its window as long as nobody accepts it. Waiting
  // for the window means one update for each key instead of one for every widget on the way.
  if (event->type() == QEvent::ShortcutOverride && receiver->isWidgetType() &&
      static_cast<const QWidget*>(receiver)->isWindow()) {
    UpdateActions();
  }
  // The filter only watches; the event goes on to its receiver.
  return false;
}

void CommandHub::UpdateActions() {
  // Comes before the menus, whose own visibility is worked out from that of their actions.
  for (const auto& [command, action] : actions_) UpdateAction(command, action);
  // Menus that were destroyed have become null and must go before the loop uses them.
  std::erase(menus_, nullptr);
  for (QMenu* const menu : menus_) {
    // A menu without a title, such as a context menu, has no entry to hide.
    if (menu->title().isEmpty()) continue;
    menu->menuAction()->setVisible(std::ranges::any_of(menu->actions(), [](const QAction* action) {
      // Separators don't count, so a menu in which nothing else is visible is hidden.
      return action->isVisible() && !action->isSeparator();
    }));
  }
}
