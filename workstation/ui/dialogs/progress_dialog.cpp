/*
 * Builds a window with a text, a progress bar and, if the work can be cancelled, a button for
 * that. Later changes look up the bar by its number and are dropped when it isn't found.
 */
#include "workstation/ui/dialogs/progress_dialog.h"

#include <QDialogButtonBox>
#include <QProgressBar>
#include <QPushButton>

#include "workstation/ui/form_rows.h"
#include "workstation/ui/widgets.h"

ProgressDialog::ProgressDialog(QString title, std::function<void()> cancel)
    : Form(290, std::move(title)), cancel_(std::move(cancel)) {}

void ProgressDialog::Build(FormRows& rows) {
  constexpr int kLeastWidth = 400;
  rows.Add(kText, {}, MakeLabel({}));
  QProgressBar* const bar = rows.Add(kBar, {}, new QProgressBar);
  bar->setAccessibleName("Progress");
  bar->setMinimumWidth(kLeastWidth);
  // A new QProgressBar stands below its minimum and shows no percentage until it gets a value.
  bar->setValue(0);
  if (!cancel_) return;
  auto* const buttons = rows.Add(0, {}, new QDialogButtonBox(QDialogButtonBox::Cancel));
  QPushButton* const cancel = buttons->button(QDialogButtonBox::Cancel);
  cancel->setObjectName(QString::number(kCancel));
  cancel->setAutoDefault(false);  // The Enter key that began the work may still be down.
  // The button only closes the window and doesn't call the cancel function itself, so it goes the
  // same way as the close box.
  QObject::connect(buttons, &QDialogButtonBox::rejected, GetWindow(), &QWidget::close);
}

void ProgressDialog::OnInitDialog() { GetWindow()->setWindowModality(Qt::ApplicationModal); }

void ProgressDialog::SetRange(int lowest, int highest) {
  if (auto* const bar = Item<QProgressBar>(kBar)) bar->setRange(lowest, highest);
}

void ProgressDialog::SetPosition(int position) {
  if (auto* const bar = Item<QProgressBar>(kBar)) bar->setValue(position);
}
