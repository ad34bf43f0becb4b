/*
 * Builds the window round a wizard's pages: a band of step names on top, room for the page in the
 * middle and a band with four buttons below. A press on one of these, the Escape key and the close
 * box all end in the callback given to the constructor, which gets a button id, so turning pages
 * and closing are decided outside. The upper band is rebuilt on each call of ShowSteps, while the
 * highlighted button is remembered from one PointOut to the next.
 */
#include "workstation/wizards/frame/wizard_window.h"

#include <QBoxLayout>
#include <QCloseEvent>
#include <QPushButton>
#include <QScreen>
#include <utility>

#include "workstation/ui/widgets.h"
#include "workstation/wizards/frame/wizard_main.h"

namespace {

constexpr QSize kLeastWizardSize(740, 480);
constexpr QSize kSmallWizardSize(800, 640);  // it opens at least so large
constexpr int kWizardButtonWidth = 88;

// A strip across the window, set off from the page by its colour.
QWidget* MakeWizardBand(QBoxLayout* line) {
  auto* const band = new QWidget;
  QPalette palette = band->palette();
  palette.setColor(QPalette::Window, Theme::kRaised);
  band->setPalette(palette);
  band->setAutoFillBackground(true);
  band->setLayout(line);
  line->setContentsMargins(Theme::kPanelMargin, Theme::kControlGap, Theme::kPanelMargin,
                           Theme::kControlGap);
  line->setSpacing(Theme::kControlGap);
  return band;
}

}  // namespace

WizardWindow::WizardWindow(QWidget* main_window, const QString& title,
                           std::function<void(int)> on_button)
    : QWidget(main_window, Qt::Dialog | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint),
      on_button_(std::move(on_button)),
      steps_(new QHBoxLayout),
      pages_(new QVBoxLayout) {
  setObjectName("185");
  setWindowTitle(title);
  addActions(main_window->actions());  // its keys work here too

  auto* const line = new QHBoxLayout;
  auto* const column = new QVBoxLayout(this);
  column->setContentsMargins({});
  column->setSpacing(0);
  column->addWidget(MakeWizardBand(steps_));
  column->addLayout(pages_, 1);
  column->addWidget(MakeWizardBand(line));

  line->addStretch();
  using enum CWizardMainDlg::Button;
  for (const auto& [id, text] : {std::pair(kBack, "< &Back"), std::pair(kNext, "&Next >"),
                                 std::pair(kFinish, "&Finish"), std::pair(kExit, "Cancel")}) {
    auto* const button = buttons_[id] = new QPushButton(text);
    button->setObjectName(QString::number(id));
    button->setMinimumWidth(kWizardButtonWidth);
    connect(button, &QPushButton::clicked, this, [this, id] { on_button_(id); });
    if (id == kExit) line->addSpacing(Theme::kControlGap);
    line->addWidget(button);
  }

  setMinimumSize(kLeastWizardSize);
  // Four fifths of the main window, but at least the small size in each direction: 1920 x 1080
  // gives 1536 x 864, while 900 x 700 would give 720 x 560 and is raised to 800 x 640.
  resize((main_window->size() * 0.8).expandedTo(kSmallWizardSize));
  const QRect desktop = main_window->screen()->availableGeometry();
  const QPoint corner = main_window->geometry().center() - rect().center();
  // Centred over the main window, yet not beyond the left or top edge of the usable desktop, where
  // the title would be out of reach.
  move(std::max(corner.x(), desktop.left()), std::max(corner.y(), desktop.top()));
}

void WizardWindow::AddPage(QWidget* page) {
  // A widget hidden explicitly stays so when its parent is shown; otherwise all pages would appear
  // together with the window.
  page->hide();
  pages_->addWidget(page);
}

void WizardWindow::ShowSteps(const QStringList& steps, int present) {
  // takeAt hands over the item but not the widget in it, so both are deleted. The stretch at the
  // end has no widget, and deleting null does nothing.
  while (QLayoutItem* const item = steps_->takeAt(0)) {
    delete item->widget();
    delete item;
  }
  for (int i = 0; i < steps.size(); ++i) {
    if (i > 0) steps_->addWidget(MakeLabel("›", Theme::Role::kDim));
    QLabel* const label = MakeLabel(steps[i], i < present    ? Theme::Role::kPlain
                                              : i == present ? Theme::Role::kHeading
                                                             : Theme::Role::kDim);
    label->setObjectName(i == present ? "present step" : "step");
    if (i == present) {
      label->setStyleSheet(QString("color: %1").arg(Theme::kAccentLight.name()));
    }
    steps_->addWidget(label);
  }
  steps_->addStretch();
}

void WizardWindow::PointOut(QPushButton& button) {
  if (pointed_out_ == &button) return;
  // The pointer is a QPointer and turns null when a page's button is destroyed, so there may be no
  // former button to reset.
  if (pointed_out_ != nullptr) Theme::SetNext(pointed_out_, false);
  Theme::SetNext(&button, true);
  pointed_out_ = &button;
}

void WizardWindow::keyPressEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Escape) return QWidget::keyPressEvent(event);
  on_button_(CWizardMainDlg::kExit);
}

void WizardWindow::closeEvent(QCloseEvent* event) {
  // An accepted event would close the window before the callback has had its say.
  event->ignore();
  on_button_(CWizardMainDlg::kExit);
}
