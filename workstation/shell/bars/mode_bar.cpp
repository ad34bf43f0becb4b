/*
 * Keeps the tabs, the editor button and the size of the bar in step with the mode. A chosen tab
 * only asks for a mode, and SetMode then shows the one that holds. The editor is toggled by the
 * button or by the height of a floating bar, and the button's checked state is the record of
 * whether it is shown. Docking goes through DockAt, which notes the neighbours' widths in
 * own_widths_, and FitPanels shares out the column or gives those widths back.
 */
#include "workstation/shell/bars/mode_bar.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QMainWindow>
#include <QMenuBar>
#include <QScopedValueRollback>
#include <QStatusBar>
#include <QTabBar>
#include <QTabWidget>
#include <QToolBar>
#include <algorithm>

#include "workstation/document/items/current_take.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/controls/button_label.h"
#include "workstation/ui/controls/sideways_scroller.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr int kFloatingHeightWithEditor = 300;  // the least

bool IsSide(Qt::DockWidgetArea area) {
  return area == Qt::LeftDockWidgetArea || area == Qt::RightDockWidgetArea;
}

// Between the window's own bars.
int HeightOfColumns(const QMainWindow& frame) {
  int height = frame.height();
  for (const QWidget* const child : frame.findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
    const bool is_bar = qobject_cast<const QMenuBar*>(child) ||
                        qobject_cast<const QToolBar*>(child) ||
                        qobject_cast<const QStatusBar*>(child);
    // isHidden, unlike isVisible, also works before the frame itself is shown. A toolbar that
    // floats is a window and takes no height from the frame.
    if (is_bar && !child->isHidden() && !child->isWindow()) height -= child->height();
  }
  return height;
}

// Of the docked bar in a window of this size: as wide as its column at a side, and elsewhere only
// its height counts.
QSize SizeOfDockedBar(Qt::DockWidgetArea side, bool shows_editor, QSize window, int least_height) {
  constexpr int kWidthAtTheSide = 700;
  // A window 1500 wide gives 600; from 1750 on it stays at 700.
  const int width = std::min(kWidthAtTheSide, window.width() * 2 / 5);  // the scene needs room, too
  if (!shows_editor) return {width, least_height};
  // Above the bar at a side there is a panel that keeps a part of the column.
  const int height = IsSide(side) ? window.height() * 3 / 5 : window.height() / 2;
  // With the editor, a window 1000 high gives 600 at a side and 500 at the top or bottom, but
  // never less than the bar needs.
  return {width, std::max(height, least_height)};
}

}  // namespace

CModeDlg::CModeDlg(QMainWindow* frame)
    : DockPane("Capture and Edit", Qt::BottomDockWidgetArea, frame),
      frame_(frame),
      tabs_(new QTabWidget) {
  tabs_->setObjectName("3000");
  tabs_->setFocusPolicy(Qt::NoFocus);  // the arrow keys step through the take, not the tabs
  tabs_->tabBar()->setFocusPolicy(Qt::NoFocus);
  tabs_->setCornerWidget(MakeCorner());
  setWidget(tabs_);
  setFocusPolicy(Qt::ClickFocus);
  connect(tabs_, &QTabWidget::currentChanged, this, &CModeDlg::OnTabChosen);
  connect(this, &QDockWidget::topLevelChanged, this, &CModeDlg::FitPanels);
  // Hides the editor button until a page brings its timeline.
  SetTimeline({});
}

QWidget* CModeDlg::MakeCorner() {
  auto* const docking = new QComboBox;
  docking->setObjectName("1669");
  docking->setAccessibleName("Docking");
  docking->addItems({"Left", "Top", "Right", "Bottom"});
  docking->setCurrentText("Bottom");
  // Connected after "Bottom" is chosen, or DockAt would already run while the bar is being built.
  connect(docking, &QComboBox::currentIndexChanged, this, &CModeDlg::DockAt);

  editor_button_ = new CCustomButton("graph-up", "Show/Hide the Editor Window", "graph-up");
  editor_button_->setObjectName("1402");
  connect(editor_button_, &QToolButton::clicked, this, &CModeDlg::OnEditorButton);
  editor_label_ = new ButtonLabel("Editor Window", editor_button_);

  auto* const corner = new QWidget;
  auto* const layout = new QHBoxLayout(corner);
  layout->setContentsMargins(0, Theme::kStep, Theme::kPanelMargin, Theme::kStep);
  layout->addWidget(MakeLabel("Docking:", Theme::Role::kDim));
  layout->addWidget(docking);
  layout->addWidget(editor_button_);
  layout->addWidget(editor_label_);
  return corner;
}

void CModeDlg::AddTab(const QString& title, QWidget* page) {
  {
    // The first tab added becomes the current one, and its signal would ask for a mode that nobody
    // chose.
    const QSignalBlocker quiet(tabs_);
    tabs_->addTab(new SidewaysScroller(page), title);
  }
  SetMode(CurrentAppMode);
}

QWidget* CModeDlg::GetTabPage(int tab) const {
  // Undoes the wrapping done by AddTab. The tab widget returns null for a tab that doesn't exist,
  // and so does this.
  const auto* const scroller = static_cast<QScrollArea*>(tabs_->widget(tab));
  return scroller != nullptr ? scroller->widget() : nullptr;
}

void CModeDlg::SetTimeline(Timeline timeline) {
  timeline_ = std::move(timeline);
  editor_button_->setVisible(timeline_.toggle_editor != nullptr);
  editor_label_->setVisible(timeline_.toggle_editor != nullptr);
}

void CModeDlg::SetMode(AppMode mode) {
  // Showing a mode must not ask for one: with the signal, OnTabChosen and SetMode would call each
  // other.
  const QSignalBlocker quiet(tabs_);
  const int current = static_cast<int>(mode);
  // A page that goes would leave the keys to whatever control comes next, and the arrows change it.
  const bool changes = tabs_->currentIndex() != current;
  if (changes && tabs_->isAncestorOf(window()->focusWidget())) setFocus();
  tabs_->setCurrentIndex(current);
  for (int tab = 0; tab < tabs_->count(); ++tab) tabs_->widget(tab)->setEnabled(tab == current);
  // Has to come before the button is disabled, because click() does nothing on a disabled button
  // and the editor would stay open.
  if (mode != AppMode::kEdit) ShowEditor(false);
  editor_button_->setEnabled(mode == AppMode::kEdit);
  editor_label_->setEnabled(mode == AppMode::kEdit);
}

void CModeDlg::AllowEditing(bool allowed) {
  constexpr int kEditTab = static_cast<int>(AppMode::kEdit);
  QTabBar& tabs = *tabs_->tabBar();  // the widget would also disable the page
  // The current one stays as it is, or another would be chosen.
  if (allowed || tabs.currentIndex() != kEditTab) tabs.setTabEnabled(kEditTab, allowed);
  tabs.setTabToolTip(kEditTab, allowed ? "" : "Takes can be edited once the cameras are stopped");
}

void CModeDlg::ShowEditor(bool shown) {
  // Goes through the button, so that its checked state and the editor change together. Outside the
  // Edit mode the button is disabled, and a request to show the editor has no effect.
  if (timeline_.toggle_editor && shown != IsEditorShown()) editor_button_->click();
}

void CModeDlg::OnEditorButton() {
  // The resizing below reaches resizeEvent, which would otherwise take it for the user's and
  // toggle the editor again.
  const QScopedValueRollback toggling(is_toggling_editor_, true);
  RunGuarded(timeline_.toggle_editor);
  // The layouts first learn what the page needs now.
  tabs_->currentWidget()->updateGeometry();
  QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
  if (isFloating()) {
    const int least = minimumSizeHint().height();
    // Opening raises a bar of 120 to 300 and leaves one of 400 alone. Closing shrinks it to its
    // least height, which resizeEvent also reads as closed.
    resize(width(), IsEditorShown() ? std::max(height(), kFloatingHeightWithEditor) : least);
  } else if (frame_->isVisible()) {
    FitPanels();
  } else {
    // A size that is set before the window is shown, as when a layout is restored, doesn't hold.
    QMetaObject::invokeMethod(this, &CModeDlg::FitPanels, Qt::QueuedConnection);
  }
}

CModeDlg::PanelWidths CModeDlg::GetWidthsAt(Qt::DockWidgetArea side) const {
  PanelWidths widths;
  for (QDockWidget* const panel : frame_->findChildren<QDockWidget*>()) {
    // At the top or bottom nothing shares a column, so the result is empty. The bar itself is left
    // out, as its width is set by FitPanels.
    const bool shares_column = IsSide(side) && frame_->dockWidgetArea(panel) == side;
    if (shares_column && panel != this) widths.emplace_back(panel, panel->width());
  }
  return widths;
}

void CModeDlg::GiveWidthsBack(const PanelWidths& widths) {
  for (const auto& [panel, width] : widths) {
    frame_->resizeDocks({panel}, {width}, Qt::Horizontal);
  }
}

void CModeDlg::FitPanels() {
  // The bar has left the column, so its neighbours become as wide as they were before it came.
  if (isFloating()) return GiveWidthsBack(own_widths_);
  const Qt::DockWidgetArea side = frame_->dockWidgetArea(this);
  const int column_height = HeightOfColumns(*frame_);
  const QSize size =
      SizeOfDockedBar(side, IsEditorShown(), frame_->size(), minimumSizeHint().height());
  QList<QDockWidget*> column = {this};
  QList<int> heights = {size.height()};
  for (const auto& [panel, width] : own_widths_) {
    if (panel->isHidden() || panel->isFloating()) continue;
    column << panel;
    // In a column of 900 with a bar of 600, a neighbour is asked to take 300. The least is 1
    // because resizeDocks wants sizes above zero.
    heights << std::max(column_height - size.height(), 1);
  }
  if (IsSide(side)) frame_->resizeDocks({this}, {size.width()}, Qt::Horizontal);
  frame_->resizeDocks(column, heights, Qt::Vertical);
}

// A floating bar shows the editor exactly while it is higher than it has to be.
void CModeDlg::resizeEvent(QResizeEvent* event) {
  DockPane::resizeEvent(event);
  // The first event has no valid old size, and a change of width alone says nothing about the
  // editor.
  const bool is_resized = event->oldSize().isValid() && event->oldSize().height() != height();
  if (!is_resized || !isFloating() || is_toggling_editor_) return;
  if (!timeline_.toggle_editor || !editor_button_->isEnabled()) return;
  const bool has_room = height() > minimumSizeHint().height() + Theme::kControlHeight;
  if (has_room == IsEditorShown()) return;
  // setChecked sends no clicked signal, so OnEditorButton doesn't run and resize the bar while the
  // user drags its edge. That is why the toggle is called directly.
  editor_button_->setChecked(has_room);
  RunGuarded(timeline_.toggle_editor);
}

bool CModeDlg::IsEditorShown() const { return editor_button_->isChecked(); }

void CModeDlg::OnTabChosen(int tab) {
  // A tab widget without tabs reports -1.
  if (tab < 0) return;
  RunGuarded([tab] { ChooseAppMode(static_cast<AppMode>(tab)); });
  // The mode may not have changed, and then this brings back the tab of the present one.
  SetMode(CurrentAppMode);
}

void CModeDlg::DockAt(int choice) {
  const Qt::DockWidgetArea side = choice == 0   ? Qt::LeftDockWidgetArea
                                  : choice == 1 ? Qt::TopDockWidgetArea
                                  : choice == 2 ? Qt::RightDockWidgetArea
                                                : Qt::BottomDockWidgetArea;
  // With only this side allowed, the bar can't be dragged to another one behind the back of
  // own_widths_.
  setAllowedAreas(side);
  // A floating bar stays where it is, and goes there when it is docked again.
  const bool was_floating = isFloating();
  const QRect place = geometry();
  // Measured before addDockWidget, since the bar changes the widths of the column it joins. The
  // former column gets its own back below.
  const PanelWidths former = std::exchange(own_widths_, GetWidthsAt(side));
  frame_->addDockWidget(side, this);
  if (!was_floating) {
    GiveWidthsBack(former);
    return FitPanels();
  }
  setFloating(true);
  // The place was read before addDockWidget, which may have moved the bar.
  setGeometry(place);
}

// The arrows arrive here because the tabs take no focus and a click gives it to the bar. Right
// steps forward, left back; outside the Edit mode both are swallowed.
void CModeDlg::keyPressEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Left && event->key() != Qt::Key_Right) {
    return DockPane::keyPressEvent(event);
  }
  if (CurrentAppMode != AppMode::kEdit || !timeline_.step) return;
  RunGuarded([&] { timeline_.step(event->key() == Qt::Key_Right); });
}
