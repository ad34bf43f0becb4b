#include "workstation/shell/bars/mode_bar.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QCoreApplication>
#include <QKeyEvent>
#include <QMainWindow>
#include <QScopedValueRollback>
#include <QScrollArea>
#include <QTabBar>
#include <QTabWidget>
#include <algorithm>

#include "workstation/doors/doc.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr int kWidthAtTheSide = 700;
constexpr int kFloatingHeightWithEditor = 300;  // the least

// At the window's side there may be less room than a page is wide.
class SidewaysScroller : public QScrollArea {
 public:
  explicit SidewaysScroller(QWidget* page) {
    setWidget(page);
    setWidgetResizable(true);
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::NoFocus);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  }

  QSize minimumSizeHint() const override { return {0, widget()->minimumSizeHint().height()}; }
  QSize sizeHint() const override { return widget()->sizeHint().expandedTo({0, 0}); }

 protected:
  void keyPressEvent(QKeyEvent* event) override { event->ignore(); }  // the arrows are the bar's
};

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
  SetTimeline({});
}

QWidget* CModeDlg::MakeCorner() {
  auto* const docking = new QComboBox;
  docking->setObjectName("1669");
  docking->setAccessibleName("Docking");
  docking->addItems({"Left", "Top", "Right", "Bottom"});
  docking->setCurrentText("Bottom");
  connect(docking, &QComboBox::currentIndexChanged, this, &CModeDlg::DockAt);

  editor_button_ = new CCustomButton("graph-up", "Show/Hide the Editor Window", "graph-up");
  editor_button_->setObjectName("1402");
  connect(editor_button_, &QToolButton::clicked, this, &CModeDlg::OnEditorButton);
  editor_label_ = MakeLabel("Editor Window", Theme::Role::kDim);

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
    const QSignalBlocker quiet(tabs_);
    tabs_->addTab(new SidewaysScroller(page), title);
  }
  SetMode(CurrentAppMode);
}

QWidget* CModeDlg::GetTabPage(int tab) const {
  const auto* const scroller = static_cast<QScrollArea*>(tabs_->widget(tab));
  return scroller != nullptr ? scroller->widget() : nullptr;
}

void CModeDlg::SetTimeline(Timeline timeline) {
  timeline_ = std::move(timeline);
  editor_button_->setVisible(timeline_.toggle_editor != nullptr);
  editor_label_->setVisible(timeline_.toggle_editor != nullptr);
}

void CModeDlg::SetMode(AppMode mode) {
  const QSignalBlocker quiet(tabs_);
  const int current = static_cast<int>(mode);
  tabs_->setCurrentIndex(current);
  for (int tab = 0; tab < tabs_->count(); ++tab) tabs_->widget(tab)->setEnabled(tab == current);
  if (mode != AppMode::kEdit) ShowEditor(false);
  editor_button_->setEnabled(mode == AppMode::kEdit);
  editor_label_->setEnabled(mode == AppMode::kEdit);
}

void CModeDlg::ShowEditor(bool shown) {
  if (timeline_.toggle_editor && shown != IsEditorShown()) editor_button_->click();
}

void CModeDlg::OnEditorButton() {
  const QScopedValueRollback toggling(is_toggling_editor_, true);
  RunGuarded(timeline_.toggle_editor);
  // The layouts first learn what the page needs now.
  tabs_->currentWidget()->updateGeometry();
  QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
  const int least = minimumSizeHint().height();
  if (isFloating()) {
    resize(width(), IsEditorShown() ? std::max(height(), kFloatingHeightWithEditor) : least);
  } else if (allowedAreas() & (Qt::TopDockWidgetArea | Qt::BottomDockWidgetArea)) {
    const auto fit = [this, least] {
      frame_->resizeDocks({this}, {IsEditorShown() ? frame_->height() / 2 : least}, Qt::Vertical);
    };
    // A height that is set before the window is shown, as when a layout is restored, doesn't hold.
    QMetaObject::invokeMethod(this, fit,
                              frame_->isVisible() ? Qt::DirectConnection : Qt::QueuedConnection);
  }
}

// A floating bar shows the editor exactly while it is higher than it has to be.
void CModeDlg::resizeEvent(QResizeEvent* event) {
  DockPane::resizeEvent(event);
  const bool is_resized = event->oldSize().isValid() && event->oldSize().height() != height();
  if (!is_resized || !isFloating() || is_toggling_editor_) return;
  if (!timeline_.toggle_editor || !editor_button_->isEnabled()) return;
  const bool has_room = height() > minimumSizeHint().height() + Theme::kControlHeight;
  if (has_room == IsEditorShown()) return;
  editor_button_->setChecked(has_room);
  RunGuarded(timeline_.toggle_editor);
}

bool CModeDlg::IsEditorShown() const { return editor_button_->isChecked(); }

void CModeDlg::OnTabChosen(int tab) {
  if (tab < 0) return;
  RunGuarded([tab] { SetAppMode(static_cast<AppMode>(tab)); });
  SetMode(CurrentAppMode);
}

void CModeDlg::DockAt(int choice) {
  const Qt::DockWidgetArea side = choice == 0   ? Qt::LeftDockWidgetArea
                                  : choice == 1 ? Qt::TopDockWidgetArea
                                  : choice == 2 ? Qt::RightDockWidgetArea
                                                : Qt::BottomDockWidgetArea;
  setAllowedAreas(side);
  // A floating bar stays where it is, and goes there when it is docked again.
  const bool was_floating = isFloating();
  const QRect place = geometry();
  frame_->addDockWidget(side, this);
  if (side == Qt::LeftDockWidgetArea || side == Qt::RightDockWidgetArea) {
    frame_->resizeDocks({this}, {kWidthAtTheSide}, Qt::Horizontal);
  } else {
    frame_->resizeDocks({this}, {sizeHint().height()}, Qt::Vertical);
  }
  if (!was_floating) return;
  setFloating(true);
  setGeometry(place);
}

void CModeDlg::keyPressEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Left && event->key() != Qt::Key_Right) {
    return DockPane::keyPressEvent(event);
  }
  if (CurrentAppMode != AppMode::kEdit || !timeline_.step) return;
  RunGuarded([&] { timeline_.step(event->key() == Qt::Key_Right); });
}
