/*
 * Opens a form's controls as a panel or a dialog, keeps them by their number, and moves values
 * between them and what they are bound to. BuildControls has the rows fill the lists of loaders
 * and storers; Load runs the first, Store the second. An edit comes in through OnEdited, which
 * ignores it while showing_values_ is set, and otherwise runs the work and loads again. Deleting
 * connections_ marks the form as closed, and handlers that still hold it then do nothing.
 */
#include "workstation/ui/form.h"

#include <QAbstractButton>
#include <QBoxLayout>
#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QEvent>
#include <QLabel>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QSlider>
#include <QSpinBox>
#include <algorithm>

#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/theme.h"

class Form::Dialog : public QDialog {
 public:
  Dialog(Form& form, QWidget* parent) : QDialog(parent), form_(form) {}

  // False keeps it open.
  bool MayEnd(int result) {
    if (form_.window_ != this) return true;  // the form has closed it
    // The answer if the guarded work doesn't reach its end: Cancel closes the dialog all the same,
    // OK leaves it open.
    bool may_end = result != Accepted;
    RunGuarded([&] {
      if (result != Accepted) return form_.OnCancel();
      form_.Store();
      may_end = form_.OnOK();
    });
    return may_end;
  }

  // QDialog brings accept, reject and the closing of the window here. Close only defers the
  // deletion, so the dialog still exists when exec returns.
  void done(int result) override {
    if (!MayEnd(result)) return;
    QDialog::done(result);
    if (form_.window_ == this) form_.Close();
  }

 protected:
  // Qt leaves a window as low as it is when its text comes to need more lines, and lays the
  // controls over each other.
  bool event(QEvent* event) override {
    const bool is_handled = QDialog::event(event);
    if (event->type() == QEvent::LayoutRequest && layout() != nullptr) {
      // It only grows: 300 high with 340 needed at this width becomes 340, while 400 stays.
      resize(width(), std::max(height(), layout()->totalMinimumHeightForWidth(width())));
    }
    return is_handled;
  }

 private:
  Form& form_;
};

// Qt writes a number anew whenever its range or step changes, over what is being typed. This gives
// it back.
class Form::TypedNumberKeeper {
 public:
  explicit TypedNumberKeeper(const Form& form) {
    for (const QPointer<QLineEdit>& field : form.number_texts_) {
      if (field != nullptr && field->isModified()) field_ = field;
    }
    if (field_ == nullptr) return;
    typed_ = field_->text();
    cursor_ = field_->cursorPosition();
  }
  ~TypedNumberKeeper() {
    if (field_ == nullptr || field_->text() == typed_) return;
    field_->setText(typed_);
    // setText has moved the cursor to the end and cleared the modified flag, by which the next
    // keeper finds this field.
    field_->setCursorPosition(cursor_);
    field_->setModified(true);
  }
  TypedNumberKeeper(const TypedNumberKeeper&) = delete;
  TypedNumberKeeper& operator=(const TypedNumberKeeper&) = delete;

 private:
  QPointer<QLineEdit> field_;  // null when nothing is being typed
  QString typed_;
  int cursor_ = 0;
};

Form::Form(int id, QString title, Flow flow) : id_(id), title_(std::move(title)), flow_(flow) {}

// The derived part is gone by now. Without connections_, a field that loses the focus as the
// window dies can't call into it.
Form::~Form() {
  delete connections_;
  delete window_;
}

void Form::BuildControls(QWidget* window, QWidget* panel) {
  window_ = window;
  window->setObjectName(QString::number(id_));
  window->setWindowTitle(title_);
  connections_ = new QObject(window);
  // Setting up a control may already change its value: a range from 10 on moves a number from 0 to
  // 10, which must not be stored.
  const QScopedValueRollback quiet(showing_values_, true);
  FormRows rows(*this, panel, flow_);
  Build(rows);
}

QWidget* Form::Open(QWidget* parent) {
  Close();
  auto* const panel = new QWidget(parent);
  const int above = flow_ == Flow::kLine ? Theme::kControlGap : Theme::kPanelMargin;
  panel->setContentsMargins(Theme::kPanelMargin, above, Theme::kPanelMargin, above);
  BuildControls(panel, panel);
  Load();
  OnInitDialog();
  return panel;
}

Form::Dialog* Form::MakeDialog(QWidget* parent, bool modal) {
  Close();
  auto* const dialog = new Dialog(*this, parent);
  auto* const layout = new QVBoxLayout(dialog);
  layout->setContentsMargins(Theme::kGroupGap, Theme::kGroupGap, Theme::kGroupGap,
                             Theme::kGroupGap);
  layout->setSpacing(Theme::kGroupGap);
  auto* const panel = new QWidget;
  layout->addWidget(panel, 1);
  BuildControls(dialog, panel);
  if (modal) {
    auto* const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QObject::connect(buttons, &QDialogButtonBox::accepted, dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, dialog, &QDialog::reject);
    layout->addWidget(buttons);
    // Known by number before Load, so that OnLoad can already enable or disable them.
    controls_[kOkButton].widget = buttons->button(QDialogButtonBox::Ok);
    controls_[kCancelButton].widget = buttons->button(QDialogButtonBox::Cancel);
    buttons->button(QDialogButtonBox::Ok)->setDefault(true);
  }
  Load();
  OnInitDialog();
  return dialog;
}

void Form::OpenDialog(QWidget* parent) {
  if (!HasWindow()) MakeDialog(parent, false);
  // OnLoad or OnInitDialog may have closed the form again.
  if (!HasWindow()) return;
  window_->show();
  window_->raise();
  window_->activateWindow();
}

bool Form::DoModal(QWidget* parent) {
  Dialog* const dialog = MakeDialog(parent, true);
  // A handler that closes the form hides the dialog, which ends exec as rejected.
  const bool accepted = HasWindow() && dialog->exec() == QDialog::Accepted;
  Close();
  return accepted;
}

void Form::Close() {
  // First, since hiding the window can take the focus from a field, whose handler must not run any
  // more.
  delete connections_;
  controls_.clear();
  loaders_.clear();
  storers_.clear();
  number_texts_.clear();
  if (QWidget* const window = std::exchange(window_, nullptr)) {
    window->hide();
    // Not at once: the caller may be a handler of one of the window's own controls.
    window->deleteLater();
  }
}

// --- Controls ---

QWidget* Form::Item(int id) const {
  const auto control = controls_.find(id);
  return control != controls_.end() ? control->second.widget.data() : nullptr;
}

void Form::ForItemAndCompanions(int id, const std::function<void(QWidget*)>& change) {
  if (Item(id) == nullptr) return;
  change(Item(id));
  for (QWidget* const companion : controls_[id].companions) {
    if (companion != nullptr) change(companion);
  }
}

void Form::EnableItem(int id, bool enabled) {
  ForItemAndCompanions(id, [enabled](QWidget* widget) { widget->setEnabled(enabled); });
}

void Form::ShowItem(int id, bool shown) {
  ForItemAndCompanions(id, [shown](QWidget* widget) { widget->setVisible(shown); });
}

void Form::SetItemText(int id, const QString& text) {
  if (auto* const label = Item<QLabel>(id)) label->setText(text);
  if (auto* const button = Item<QAbstractButton>(id)) button->setText(text);
}

void Form::SetItemRange(int id, int minimum, int maximum) {
  const auto change = [&](auto* control) {
    if (control != nullptr) control->setRange(minimum, maximum);
  };
  // The bound value stays: 80 under a new maximum of 50 shows as 50, and as 80 again once the
  // range allows it.
  ChangeControls([&] {
    ForItemAndCompanions(id, [&](QWidget* widget) {
      change(qobject_cast<QSlider*>(widget));
      change(qobject_cast<QSpinBox*>(widget));
    });
  });
  ShowValues();
}

void Form::SetItemChoices(int id, const QStringList& choices) {
  auto* const box = Item<QComboBox>(id);
  if (box == nullptr) return;
  // Clearing the box sets its index to -1, which must not reach the bound value.
  const QScopedValueRollback quiet(showing_values_, true);
  QStringList present;
  for (int i = 0; i < box->count(); ++i) present << box->itemText(i);
  if (present != choices) {
    box->clear();
    box->addItems(choices);
  }
  ShowValues();
}

// --- Values ---

void Form::ChangeControls(const std::function<void()>& change) {
  const QScopedValueRollback quiet(showing_values_, true);
  // Declared after the flag and so destroyed before it: the text is given back while handlers are
  // still silent.
  const TypedNumberKeeper keeper(*this);
  change();
}

void Form::ShowValues() {
  ChangeControls([this] {
    for (const auto& load : loaders_) load();
  });
}

void Form::Load() {
  if (connections_ == nullptr) return;
  ChangeControls([this] {
    ShowValues();
    OnLoad();
  });
}

void Form::Store() {
  // A handler may close the form.
  for (size_t i = 0; connections_ != nullptr && i < storers_.size(); ++i) {
    // A copy, since Close clears the list and would destroy the function while it runs.
    const std::function<void()> store = storers_[i];
    store();
  }
}

void Form::RunEdit(const std::function<void()>& work) { RunGuarded(work); }

void Form::OnEdited(const std::function<void()>& work) {
  if (showing_values_) return;
  // Null after the work has closed the form, even if it has opened it anew, and also if it has
  // deleted it; then nothing of the form is touched.
  const QPointer<QObject> still_open = connections_;
  RunEdit(work);
  if (still_open != nullptr) Load();
}
