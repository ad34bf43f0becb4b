/*
 * Puts messages and questions to the user in modal windows. Callers get the current prompt from
 * GetPrompt, which prefers a replacement set with SetPrompt to the one with windows. The dialogs
 * share the search for a parent, and most of them show the arrow cursor while they are open.
 * RunGuarded reports exceptions through the same prompt, so a replacement receives those too.
 */
#include "workstation/ui/prompt.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCheckBox>
#include <QColorDialog>
#include <QCommandLinkButton>
#include <QMessageBox>
#include <QStyle>
#include <algorithm>
#include <exception>

#include "workstation/base/log.h"
#include "workstation/ui/file_dialog.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/main_window.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr const char* kProgramName = "Kinetra";

// An open modal dialog comes first, as a window opened from it has to be on top of it and block
// it. The result can be null when there is no main window either.
QWidget* PromptParent() {
  QWidget* const modal = QApplication::activeModalWidget();
  if (modal != nullptr) return modal;
  // Back to it the keys go afterwards: to a wizard, say.
  QWidget* const active = QApplication::activeWindow();
  return active != nullptr ? active : GetMainWindow();
}

// A question may come in the middle of work that shows the wait cursor.
class UsualCursor {
 public:
  UsualCursor() {
    if (is_needed_) QApplication::setOverrideCursor(Qt::ArrowCursor);
  }
  ~UsualCursor() {
    if (is_needed_) QApplication::restoreOverrideCursor();
  }

 private:
  // Decided once, before the constructor's body runs. Qt stacks override cursors, so the
  // destructor must pop exactly when the constructor has pushed.
  const bool is_needed_ = QApplication::overrideCursor() != nullptr;
};

QMessageBox::StandardButton RunMessageBox(QMessageBox::Icon icon, const std::string& text,
                                          QMessageBox::StandardButtons buttons,
                                          QMessageBox::StandardButton proposed) {
  const UsualCursor cursor;
  QMessageBox box(icon, kProgramName, {}, buttons, PromptParent());
  // Set before the text, so that a message with angle brackets, such as a file's name, isn't taken
  // for rich text.
  box.setTextFormat(Qt::PlainText);
  box.setText(ToQt(text));
  box.setDefaultButton(proposed);
  box.exec();
  return box.standardButton(box.clickedButton());
}

class ItemChoiceDialog : public Form {
 public:
  ItemChoiceDialog(QString question, QStringList items, int proposed)
      : Form(0, kProgramName),
        chosen(proposed),
        question_(std::move(question)),
        items_(std::move(items)) {}

  // The choice row is bound to this, so it starts as the proposed place and holds the user's
  // choice after the dialog.
  int chosen;

 private:
  void Build(FormRows& rows) override {
    rows.Add(0, {}, MakeLabel(question_));
    constexpr int kLettersOfAnItem = 38;  // a model's title and its file
    rows.Choice(0, {}, items_, &chosen)->setMinimumContentsLength(kLettersOfAnItem);
  }

  const QString question_;
  const QStringList items_;
};

class TaskDialogWindow : public QDialog {
 public:
  TaskDialogWindow(TaskDialog& task, QWidget* parent) : QDialog(parent) {
    constexpr int kTextWidth = 400;
    setWindowTitle(ToQt(task.title));
    auto* const layout = new QHBoxLayout(this);
    layout->setContentsMargins(QMargins() + Theme::kGroupGap);
    layout->setSpacing(Theme::kGroupGap);
    // The window takes the size its contents need, and the user can't resize it.
    layout->setSizeConstraint(QLayout::SetFixedSize);
    if (task.icon != TaskDialog::Icon::kNone) layout->addWidget(MakeSign(task), 0, Qt::AlignTop);
    layout->addLayout(column_ = new QVBoxLayout);
    column_->setSpacing(Theme::kControlGap);
    // In a vertical layout a strut sets a least width, so short texts don't make a narrow window.
    column_->addStrut(kTextWidth);

    AddText(task.instruction, Theme::Role::kTitle);
    AddText(task.content, Theme::Role::kPlain);
    if (!task.verification.empty()) {
      auto* const box = new QCheckBox(ToQt(task.verification));
      box->setChecked(task.verified);
      // Writes to the caller's task at once, so the tick counts even when the dialog is cancelled.
      // The task must outlive this window.
      connect(box, &QCheckBox::toggled, [&task](bool on) { task.verified = on; });
      column_->addWidget(box);
    }
    column_->addSpacing(Theme::kStep);
    AddButtons(task);
    AddText(task.footer, Theme::Role::kDim);
  }

  // Stays kCancel when the window is closed without one of its buttons, as with Escape.
  int pressed = TaskDialog::kCancel;

 private:
  QLabel* MakeSign(const TaskDialog& task) {
    using enum TaskDialog::Icon;
    const QIcon icon =
        style()->standardIcon(task.icon == kError     ? QStyle::SP_MessageBoxCritical
                              : task.icon == kWarning ? QStyle::SP_MessageBoxWarning
                                                      : QStyle::SP_MessageBoxInformation);
    auto* const sign = new QLabel;
    sign->setPixmap(icon.pixmap(2 * Theme::kIconSize));
    return sign;
  }

  void AddText(const std::string& text, Theme::Role role) {
    if (text.empty()) return;
    QLabel* const label = MakeLabel(ToQt(text), role);
    label->setWordWrap(true);
    column_->addWidget(label);
  }

  void AddButtons(const TaskDialog& task) {
    // Command links go below each other into the column. Plain buttons get a line of their own,
    // whose leading stretch pushes them to the right.
    QBoxLayout* place = column_;
    if (!task.command_links) {
      column_->addLayout(place = new QHBoxLayout);
      place->addStretch();
    }
    for (const TaskDialog::Button& each : task.buttons) {
      QPushButton* const button =
          task.command_links ? new QCommandLinkButton(ToQt(each.text), ToQt(each.explanation))
                             : new QPushButton(ToQt(each.text));
      place->addWidget(button);
      button->setObjectName(QString::number(each.id));
      button->setDefault(each.id == task.default_button);
      // In a dialog Qt lets the focused push button take over Enter, so the focus has to go with
      // the default.
      if (button->isDefault()) button->setFocus();
      // The id is copied, and it is set before accept() ends exec(), after which RunTaskDialog
      // reads it.
      connect(button, &QPushButton::clicked, this, [this, id = each.id] {
        pressed = id;
        accept();
      });
    }
  }

  QVBoxLayout* column_;
};

class WindowPrompt : public Prompt {
 public:
  void Tell(const std::string& text) override {
    // The text goes in as an argument, so a percent sign in it isn't read as a format.
    LogInfo("%s", text.c_str());
    RunMessageBox(QMessageBox::Warning, text, QMessageBox::Ok, QMessageBox::Ok);
  }

  Answer Ask(const std::string& text, Choices choices, Answer proposed) override {
    const bool can_cancel = choices == Choices::kYesNoCancel;
    QMessageBox::StandardButtons buttons = QMessageBox::Yes | QMessageBox::No;
    buttons.setFlag(QMessageBox::Cancel, can_cancel);
    const auto pressed = RunMessageBox(QMessageBox::Question, text, buttons,
                                       proposed == Answer::kYes  ? QMessageBox::Yes
                                       : proposed == Answer::kNo ? QMessageBox::No
                                                                 : QMessageBox::Cancel);
    if (pressed == QMessageBox::Yes) return Answer::kYes;
    // Without a Cancel button whatever isn't Yes counts as No; with one, whatever is neither Yes
    // nor No counts as Cancel.
    return pressed == QMessageBox::No || !can_cancel ? Answer::kNo : Answer::kCancel;
  }

  bool ChooseFile(FileRequest& request) override {
    const UsualCursor cursor;
    CCustomFileDialog dialog(request, PromptParent());
    if (dialog.exec() != QDialog::Accepted) return false;
    request = dialog.GetRequest();
    return true;
  }

  QColor ChooseColour(QWidget* owner, const QColor& initial) override {
    // Only the first call blackens the custom colours, so those the user adds later are still
    // there the next time.
    if (!std::exchange(has_custom_colours_, true)) {
      for (int i = 0; i < QColorDialog::customCount(); ++i) {
        QColorDialog::setCustomColor(i, Qt::black);
      }
    }
    const QColor chosen = QColorDialog::getColor(initial, owner != nullptr ? owner : PromptParent(),
                                                 "Color", QColorDialog::DontUseNativeDialog);
    // Cancelling yields an invalid colour; the caller then gets back the one it came with.
    return chosen.isValid() ? chosen : initial;
  }

  std::optional<std::string> ChooseItem(const std::string& question,
                                        const std::vector<std::string>& items,
                                        std::string_view proposed) override {
    if (items.empty()) return std::nullopt;
    QStringList texts;
    for (const std::string& item : items) texts << ToQt(item);
    const UsualCursor cursor;
    // A proposed item that isn't in the list gives -1, which becomes 0, the first item. With
    // duplicates the first match is proposed.
    ItemChoiceDialog dialog(ToQt(question), texts, std::max<int>(0, texts.indexOf(ToQt(proposed))));
    if (!dialog.DoModal(PromptParent())) return std::nullopt;
    // The texts were added one for one in the order of `items`, so the place fits both lists.
    return items[dialog.chosen];
  }

  int RunTaskDialog(TaskDialog& dialog) override {
    const UsualCursor cursor;
    TaskDialogWindow window(dialog, PromptParent());
    window.exec();
    return window.pressed;
  }

 private:
  bool has_custom_colours_ = false;
};

Prompt* replacing_prompt = nullptr;

}  // namespace

Prompt& GetPrompt() {
  static WindowPrompt window_prompt;
  return replacing_prompt != nullptr ? *replacing_prompt : window_prompt;
}

// The prompt isn't owned and must stay alive while it is set. Null brings the windows back.
void SetPrompt(Prompt* prompt) { replacing_prompt = prompt; }

// An empty function counts as success. Exceptions that don't derive from std::exception pass
// through to the caller. The handler for bad_alloc has to stand first, since the general one would
// catch it too and show its technical text.
bool RunGuarded(const std::function<void()>& work) {
  try {
    if (work) work();
    return true;
  } catch (const std::bad_alloc&) {
    GetPrompt().Tell("There isn't enough memory for that.");
  } catch (const std::exception& error) {
    GetPrompt().Tell(error.what());
  }
  return false;
}
