#include "workstation/shell/bars/dock_pane.h"

#include <QBoxLayout>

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
  connect(floating, &QToolButton::clicked, this, [this] { setFloating(!isFloating()); });
  connect(closing, &QToolButton::clicked, this, &QWidget::hide);
  setTitleBarWidget(strip);
}
