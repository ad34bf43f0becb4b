/*
 * Fills a tool bar with one of two sets of buttons and ties the view and tool buttons to what the
 * mouse does in 3D windows. The buttons don't own their checked state: the hub's state callbacks
 * read it from ViewDragMode and IsMouseToolChosen, and a press goes through ApplyCommand, which
 * changes what they read. Buttons can appear or vanish later, so the separators are worked out
 * again when an action changes.
 */
#include "workstation/shell/bars/tool_bar.h"

#include <QActionEvent>
#include <QComboBox>
#include <utility>

#include "workstation/ui/main_window.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/tools/mouse_tools.h"

namespace {

constexpr std::pair<Command, ViewDrag> kViewModes[] = {
    {Command::kRotateView, ViewDrag::kRotate}, {Command::kPanView, ViewDrag::kPan},
    {Command::kZoomView, ViewDrag::kZoom},     {Command::kFieldOfView, ViewDrag::kFieldOfView},
    {Command::kRollView, ViewDrag::kRoll},
};

constexpr Command kToolButtons[] = {Command::kSelectTool, Command::kSelectMarkersTool,
                                    Command::kMoveTool,   Command::kRotateTool,
                                    Command::kScaleTool,  Command::kAssignTool};

class CoordinateSpaceBox : public QComboBox {
 public:
  CoordinateSpaceBox() {
    setObjectName(QString::number(static_cast<int>(Command::kCoordinateSpace)));
    setToolTip("Axes along which objects are moved, rotated and scaled");
    setAccessibleName("Coordinate space");
    setFocusPolicy(Qt::TabFocus);  // a click leaves the keys with the 3D window
    // In the order of GizmoSpace's values, because the index is cast to that type and back.
    addItems({"WORLD", "LOCAL"});
    ShowSpace();
    // Connected last: addItems makes the first item current, and with the connection in place that
    // would apply index 0 before ShowSpace has read the space in use.
    connect(this, &QComboBox::currentIndexChanged,
            [](int index) { ApplyCoordinateSpace(GizmoSpace{index}); });
  }

 private:
  void ShowSpace() { setCurrentIndex(static_cast<int>(CoordinateSpace)); }
  // A wizard's tool bar may have changed it meanwhile.
  void showEvent(QShowEvent* event) override {
    ShowSpace();
    QComboBox::showEvent(event);
  }
};

}  // namespace

CCustomToolBar::CCustomToolBar(CommandHub& commands, bool full_set)
    : QToolBar("Tool Bar"), commands_(commands), full_set_(full_set) {
  setMovable(false);
  setIconSize({Theme::kToolIconSize, Theme::kToolIconSize});
}

bool CCustomToolBar::LoadToolBar(int id) {
  using enum Command;
  if (id == kMainTools) {
    for (const auto& [command, mode] : kViewModes) {
      // A press asks for the opposite of the present state. With kPan active, kPanView passes
      // false and the mode becomes kNone; with kZoom active it passes true and the mode becomes
      // kPan.
      commands_.Handle(
          command, [command, mode] { ApplyCommand(command, ViewDragMode != mode); },
          [mode](CommandState& state) { state.checked = ViewDragMode == mode; });
    }
    for (const Command button : kToolButtons) {
      commands_.Handle(
          button, [button] { ApplyCommand(button, !IsMouseToolChosen(button)); },
          [button](CommandState& state) { state.checked = IsMouseToolChosen(button); });
    }
    if (full_set_) AddGroup({kNewProject, kOpenProject, kSaveProject});
    AddGroup({kRotateView, kPanView, kZoomView, kFieldOfView, kRollView});
    AddGroup({kSelectTool, kSelectMarkersTool, kMoveTool, kRotateTool, kScaleTool, kAssignTool});
    addWidget(new CoordinateSpaceBox);
    if (full_set_) {
      AddGroup({kCalibrationWizardButton, kSkeletonWizardButton, kRigidBodyWizardButton,
                kFaceWizardButton});
    }
  } else if (id == kTrackTools) {
    AddGroup({kPanTimeline, kZoomTimeline});
    AddGroup({kShowXTracks, kShowYTracks, kShowZTracks});
    AddGroup({kMoveTracks, kFixSwaps, kFillGaps, kSmoothTracks, kLabelTracks, kDrawTracks});
  } else {
    // An unknown id leaves before the object name and the mouse's modes are touched.
    return false;
  }
  setObjectName(QString::number(id));
  ApplyCommand(kRotateView, true);
  ApplyCommand(kSelectTool, true);
  commands_.UpdateActions();
  ShowNeededSeparators();
  return true;
}

void CCustomToolBar::ApplyCommand(Command command, bool checked) {
  for (const auto& [button, mode] : kViewModes) {
    // Unchecking a view mode leaves none at all; a command that isn't in the table leaves the drag
    // mode alone.
    if (button == command) ViewDragMode = checked ? mode : ViewDrag::kNone;
  }
  ChooseMouseTool(command, checked);
}

void CCustomToolBar::AddGroup(std::initializer_list<Command> group) {
  if (!actions().isEmpty()) addSeparator();
  for (const Command command : group) addAction(commands_.GetAction(command));
}

void CCustomToolBar::actionEvent(QActionEvent* event) {
  QToolBar::actionEvent(event);
  // Showing or hiding a separator is a change of an action too. Without this test
  // ShowNeededSeparators would set itself off again.
  if (event->type() == QEvent::ActionChanged && !event->action()->isSeparator()) {
    ShowNeededSeparators();
  }
}

// One stands before each group that shows a button, unless that is the first.
void CCustomToolBar::ShowNeededSeparators() {
  bool any_before = false;
  QAction* separator = nullptr;
  QList<QAction*> needed;
  for (QAction* const action : actions()) {
    if (action->isSeparator()) {
      // Holds the latest separator that has a visible button somewhere before it. With groups A, B
      // and C and all of B hidden, the one before B is replaced by the one before C, so A and C
      // are parted once.
      separator = any_before ? action : nullptr;
    } else if (action->isVisible()) {
      // Null for the first group, and repeated for each further button of a group. Neither
      // matters, as the list is only searched for real separators.
      needed << separator;
      any_before = true;
    }
  }
  for (QAction* const action : actions()) {
    if (action->isSeparator()) action->setVisible(needed.contains(action));
  }
}
