#include "workstation/shell/bars/dock_pane.h"

#include <QBoxLayout>
#include <QScreen>
#include <algorithm>

#include "workstation/ui/widgets.h"

DockPane::DockPane(const QString& title, Qt::DockWidgetArea side, QWidget* parent)
    : QDockWidget(title, parent) {
  constexpr int kSmallIcon = 12;
  setObjectName(title);
  setAllowedAreas(side);

  auto* const strip = new QWidget;
  strip->setObjectName("DockTitle");
  auto* const layout = new QHBoxLayout(strip);
  layout->setContentsMargins(Theme::kPanelMargin, 2, Theme::kStep, 2);
  layout->setSpacing(0);
  layout->addWidget(MakeLabel(title, Theme::Role::kHeading), 1);
  auto* const floating = new CCustomButton("window-stack", "Float or dock this panel");
  auto* const closing = new CCustomButton("x-lg", "Close this panel");
  for (CCustomButton* const button : {floating, closing}) {
    button->setIconSize({kSmallIcon, kSmallIcon});
    button->setFocusPolicy(Qt::NoFocus);
    layout->addWidget(button);
  }
  connect(floating, &QToolButton::clicked, this, &DockPane::FloatOrDock);
  connect(closing, &QToolButton::clicked, this, &QWidget::hide);
  setTitleBarWidget(strip);
}

void DockPane::FloatOrDock() {
  // What was beside the panel moves to its place, and the names of the 3D views would be below it.
  constexpr QPoint kAside(24, 24);
  const QPoint docked_at = mapToGlobal(QPoint());
  setFloating(!isFloating());
  if (!isFloating() || mapToGlobal(QPoint()) != docked_at) return;
  const QRect free = screen()->availableGeometry();
  QRect place(pos() + kAside, size());
  place.moveRight(std::min(place.right(), free.right()));
  place.setBottom(std::min(place.bottom(), free.bottom()));
  setGeometry(place);
}

// A floating panel has no frame of the desktop's, and looks like what is below it.
void DockPane::paintEvent(QPaintEvent* event) {
  QDockWidget::paintEvent(event);
  if (!isFloating()) return;
  QPainter painter(this);
  painter.setPen(Theme::kLine);
  painter.drawRect(rect().adjusted(0, 0, -1, -1));
}
