/*
 * Edits the value of one grid row in place: a choice gets a list, other kinds a text field, with
 * arrows beside it for a spin and a slider for other numbers. Numbers and choices go through
 * TakeOver, which writes to the row, reloads the controls and signals if the value differs; a text
 * row is written by Commit. The field's modified flag tells typed text from loaded text, so that
 * Load spares what is typed and Commit acts on nothing else. A signal's handler may make the
 * editor let go of its row, so row_ can be null after any signal.
 */
#include "workstation/ui/controls/property_editor.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QBoxLayout>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QSlider>
#include <algorithm>

#include "workstation/ui/icons.h"
#include "workstation/ui/theme.h"

namespace {

class SpinArrow : public QAbstractButton {
 public:
  explicit SpinArrow(bool up) {
    setIcon(ThemeIcon(up ? "chevron-up" : "chevron-down"));
    setObjectName(up ? "up" : "down");
    setAccessibleName(up ? "Increase" : "Decrease");
    setToolTip(up ? "Increase (Up)" : "Decrease (Down)");
    setAutoRepeat(true);
    // An arrow never takes the focus, so the field keeps the keyboard while the arrow is clicked.
    setFocusPolicy(Qt::NoFocus);
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
  }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.fillRect(rect(), isDown() ? Theme::kWell : Theme::kButton);
    icon().paint(&painter, rect().adjusted(1, 1, -1, -1));
  }
};

}  // namespace

CCustomItemSpinInplaceButton::CCustomItemSpinInplaceButton(
    const std::function<void(int)>& on_click) {
  setObjectName("spin");
  setFixedWidth(CCustomItemSpin::kButtonWidth);
  auto* const layout = new QVBoxLayout(this);
  layout->setContentsMargins({});
  layout->setSpacing(0);
  for (const int clicks : {1, -1}) {
    auto* const arrow = new SpinArrow(clicks > 0);
    // The lambda keeps its own copy of on_click, because the referenced function may be gone once
    // the constructor returns.
    connect(arrow, &QAbstractButton::clicked, [=] { on_click(clicks); });
    layout->addWidget(arrow);
  }
}

// The grid's tree acts on checks, buttons and categories itself, so they get no editor.
bool PropertyEditor::IsNeededFor(const PropertyItem& row) {
  using enum PropertyItem::Kind;
  const PropertyItem::Kind kind = row.GetKind();
  return !row.IsReadOnly() && kind != kCategory && kind != kCheck && kind != kButton;
}

PropertyEditor::PropertyEditor(PropertyItem& row, QWidget* rows) : row_(&row), rows_(rows) {
  setAutoFillBackground(true);
  auto* const layout = new QHBoxLayout(this);
  layout->setContentsMargins({});
  // Gap and button add up to kFreeWidth, the room that the grid leaves free beside a spin's text
  // when it draws the row.
  layout->setSpacing(CCustomItemSpin::kFreeWidth - CCustomItemSpin::kButtonWidth);
  layout->setSizeConstraint(QLayout::SetNoConstraint);
  row.GetKind() == PropertyItem::Kind::kChoice ? MakeList() : MakeField();

  QWidget* const control = list_ != nullptr ? static_cast<QWidget*>(list_) : field_;
  control->setAccessibleName(row.GetCaption());
  control->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
  control->setFocusPolicy(Qt::ClickFocus);
  control->installEventFilter(this);
  // With the proxy, setFocus and hasFocus on the editor mean the list or the field.
  setFocusProxy(control);
  Load();
}

void PropertyEditor::MakeList() {
  layout()->addWidget(list_ = new QComboBox);
  connect(list_, &QComboBox::activated, this,
          [this](int place) { TakeOver(listed_[place].value); });
}

void PropertyEditor::MakeField() {
  auto* const line = static_cast<QBoxLayout*>(layout());
  line->addWidget(field_ = new QLineEdit, 2);
  connect(field_, &QLineEdit::editingFinished, this, &PropertyEditor::Commit);
  connect(field_, &QLineEdit::textEdited, this, [this] {
    if (row_ != nullptr) Q_EMIT EditChanged(row_);
  });
  if (row_->GetKind() == PropertyItem::Kind::kSpin) {
    line->addWidget(new CCustomItemSpinInplaceButton([this](int clicks) { Spin(clicks); }));
  } else if (row_->GetKind() != PropertyItem::Kind::kText) {
    line->addWidget(slider_ = new QSlider(Qt::Horizontal), 3);
    slider_->setAccessibleName(row_->GetCaption());
    slider_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    slider_->setFocusPolicy(Qt::NoFocus);
    slider_->installEventFilter(this);
    connect(slider_, &QSlider::valueChanged, this, [this](int value) {
      // Drops typed text first; Load would otherwise leave it in the field, and a later Commit
      // would put it over the slider's value.
      field_->setModified(false);
      TakeOver(value);
    });
  }
}

void PropertyEditor::Load() {
  if (row_ == nullptr) return;
  if (list_ != nullptr) {
    // The list is filled anew only when the choices differ. listed_ keeps the same order as the
    // list, so a place in one is a place in the other.
    if (listed_ != row_->GetChoices()) {
      listed_ = row_->GetChoices();
      list_->clear();
      for (const PropertyChoice& choice : listed_) list_->addItem(choice.text);
      list_->view()->setMinimumWidth(list_->view()->sizeHintForColumn(0) + Theme::kGroupGap);
    }
    const auto chosen = std::ranges::find(listed_, row_->GetInteger(), &PropertyChoice::value);
    list_->setCurrentIndex(chosen != listed_.end() ? static_cast<int>(chosen - listed_.begin())
                                                   : -1);
    return;
  }
  // setText would move the cursor and clear the selection, so an equal text is left alone.
  if (const QString text = row_->GetTypedText(); !field_->isModified() && field_->text() != text) {
    field_->setText(text);
  }
  if (slider_ == nullptr) return;
  const auto& range = row_->GetSlider();
  slider_->setVisible(range.has_value());
  if (!range) return;
  // Setting the range or value can move the slider, and its signal would write the rounded or
  // clamped position back to the row. A value of 9 with a range of 1 to 5 shows at 5 but stays 9.
  const QSignalBlocker quiet(slider_);
  slider_->setRange(range->minimum, range->maximum);
  slider_->setValue(qRound(std::clamp<double>(row_->GetValue(), range->minimum, range->maximum)));
}

void PropertyEditor::Commit() {
  if (row_ == nullptr || field_ == nullptr || !field_->isModified()) return;
  // Cleared before any signal: a handler or the loss of focus may call Commit again, and Load must
  // be free to replace the text.
  field_->setModified(false);
  const QString typed = field_->text();
  if (row_->GetKind() == PropertyItem::Kind::kText) {
    if (typed != row_->GetText()) Q_EMIT ValueChanged(&row_->SetText(typed));
  } else {
    // An invalid text falls back to the present value, so TakeOver only restores the field and
    // sends no signal.
    TakeOver(row_->Parse(typed).value_or(row_->GetValue()));
  }
}

void PropertyEditor::TakeOver(double value) {
  if (row_ == nullptr) return;
  const double before = row_->GetValue();
  row_->SetValue(value);
  Load();
  // The signal comes last, since its handler may remove the row.
  if (row_->GetValue() != before) Q_EMIT ValueChanged(row_);
}

void PropertyEditor::Spin(int clicks) {
  Commit();
  // Commit may have signalled and a handler rebuilt the grid; then the row is gone and the click
  // ends here. The cast holds because only spin rows lead to Spin.
  if (row_ != nullptr) TakeOver(static_cast<CCustomItemSpin*>(row_)->GetValueAfter(clicks));
}

void PropertyEditor::Begin(const QString& text) {
  setFocus();
  if (list_ != nullptr) return list_->showPopup();
  field_->selectAll();
  // The insertion replaces the selected text and counts as typing, so the field is modified and
  // EditChanged follows.
  if (!text.isEmpty()) field_->insert(text);
}

bool PropertyEditor::eventFilter(QObject*, QEvent* event) {
  // Scrolling the grid doesn't change what passes under the pointer.
  if (event->type() == QEvent::Wheel) {
    event->ignore();
    return true;
  }
  return event->type() == QEvent::KeyPress && row_ != nullptr &&
         HandleKey(*static_cast<QKeyEvent*>(event));
}

bool PropertyEditor::HandleKey(QKeyEvent& key) {
  const bool is_arrow = key.key() == Qt::Key_Up || key.key() == Qt::Key_Down;
  if (is_arrow && row_->GetKind() == PropertyItem::Kind::kSpin) {
    Spin(key.key() == Qt::Key_Up ? 1 : -1);
    return true;
  }
  const bool moves_on = is_arrow || key.key() == Qt::Key_Tab || key.key() == Qt::Key_Backtab;
  const bool confirms = key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter;
  if (!moves_on && !confirms && key.key() != Qt::Key_Escape) return false;

  if (key.key() == Qt::Key_Escape && field_ != nullptr) {
    // With the flag cleared, Load puts the row's text back and the Commit below finds nothing to
    // do.
    field_->setModified(false);
    Load();
  }
  Commit();
  // From here on only rows_ is used, as Commit's signal may have cost the editor its row. Arrows
  // and Tab then act as if pressed in the tree.
  rows_->setFocus();
  if (moves_on) QApplication::sendEvent(rows_, &key);
  return true;
}
