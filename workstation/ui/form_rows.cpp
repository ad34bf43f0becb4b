/*
 * Builds the rows of a form and ties each field to its value. A field's signal goes through Edited
 * to the form, which runs TakeOver to set the value and call the handler, and then runs the
 * loaders that bring the fields up to date. Fields that hold unconfirmed typing also add a storer,
 * which commits it on request. Place puts a field into the line or the grid, and Register makes it
 * known by its number. Number fields are NumberBox, which accepts typing out of range and corrects
 * it on commit.
 */
#include "workstation/ui/form_rows.h"

#include <QBoxLayout>
#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QSlider>
#include <QSpinBox>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>
#include <optional>
#include <type_traits>

#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr int kNumberWidth = 84;  // the least; so the numbers of a page stand in one column
constexpr int kTextWidth = 160;

// Scrolling a page doesn't change what passes under the pointer.
template <typename Control>
class WheelOnlyWithFocus : public Control {
 public:
  // Focus by Tab or click, not by the wheel, which would otherwise give the control the focus and
  // then change it.
  WheelOnlyWithFocus() { this->setFocusPolicy(Qt::StrongFocus); }

 protected:
  void wheelEvent(QWheelEvent* event) override {
    // An ignored event goes on to the parent, so that the page scrolls.
    this->hasFocus() ? Control::wheelEvent(event) : event->ignore();
  }
};

// Qt 6.4 crashes when an empty clipboard is pasted.
class LinesField : public QPlainTextEdit {
 protected:
  void insertFromMimeData(const QMimeData* source) override {
    if (!source->formats().isEmpty()) QPlainTextEdit::insertFromMimeData(source);
  }
};

// Qt's own swallows the keys that it can't use, so that 75 would become 7 beyond the range,
// and 53.5 millimetres 535 among whole numbers. This one lets the number be typed, and takes the
// nearest that it can hold when it is committed.
template <typename SpinBox>
class NumberBox : public WheelOnlyWithFocus<SpinBox> {
 public:
  explicit NumberBox(const QString& unit) {
    // Numbers are written with a point, as FindNearest reads them.
    this->setLocale(QLocale::c());
    this->setAlignment(Qt::AlignRight);
    // The value changes on commit, not with each key: typing 120 doesn't store 1 and 12 on the
    // way.
    this->setKeyboardTracking(false);
    this->setCorrectionMode(SpinBox::CorrectToNearestValue);
    this->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    if (!unit.isEmpty()) this->setSuffix(unit == "°" ? unit : " " + unit);
    // Before the form hears of it, and shows what became of the number.
    const auto take_as_entered = [this] { this->lineEdit()->setModified(false); };
    // Slots run in the order of their connection, so the flag is cleared before the form's own
    // slots lead to a Load. Otherwise TypedNumberKeeper would put the typed text back over the
    // corrected number.
    QObject::connect(this, &SpinBox::valueChanged, this, take_as_entered);
    QObject::connect(this, &SpinBox::editingFinished, this, take_as_entered);
  }
  QSize sizeHint() const override { return SpinBox::sizeHint().expandedTo({kNumberWidth, 0}); }

  QLineEdit* GetText() const { return this->lineEdit(); }
  // Takes what is typed as if the user had left the field.
  void Commit() {
    // Emits valueChanged if the number is a new one, and so stores it. For an unchanged number no
    // signal comes, hence the flag is cleared here too.
    this->interpretText();
    this->lineEdit()->setModified(false);
  }

  // For a value that several things have: tells also of a number that was the last one already.
  void TellWhatIsTyped(const std::function<void()>& typed) {
    // With 5 as the last number and the field mixed, typing 5 changes no value, yet all the things
    // are to get 5. So typing is noted here, valueChanged strikes the note because it reports the
    // number itself, and editingFinished tells what is left.
    QObject::connect(this->lineEdit(), &QLineEdit::textEdited, this, [this] {
      is_typed_ = true;
      is_mixed_ = false;
    });
    QObject::connect(this, &SpinBox::valueChanged, this, [this] { is_typed_ = false; });
    QObject::connect(this, &SpinBox::editingFinished, this, [this, typed] {
      // Cleared before the call, as the Load that follows it may have to show the field as mixed,
      // which ShowMixed refuses while something is typed.
      if (std::exchange(is_typed_, false)) typed();
    });
  }
  void ShowMixed(bool on) {
    if (is_typed_ || std::exchange(is_mixed_, on) == on) return;
    // Setting the same number emits nothing, but writes the text anew through textFromValue.
    this->setValue(this->value());
  }

 protected:
  using Number = decltype(std::declval<SpinBox>().value());

  QString textFromValue(Number value) const override {
    return is_mixed_ ? QString(kMixed) : SpinBox::textFromValue(value);
  }
  Number valueFromText(const QString& text) const override {
    // The word gives back the number held beneath it, so that reading it counts as no change.
    return text == kMixed ? this->value() : SpinBox::valueFromText(text);
  }
  QValidator::State validate(QString& text, int& position) const override {
    if (text == kMixed) return QValidator::Acceptable;
    text.replace(',', '.');  // half of Europe writes its decimals so
    const QValidator::State state = SpinBox::validate(text, position);
    // Qt refuses a key that makes the text invalid. Intermediate lets it stand until fixup
    // replaces it on commit.
    return state == QValidator::Invalid && FindNearest(text) ? QValidator::Intermediate : state;
  }
  void fixup(QString& text) const override {
    if (this->correctionMode() != SpinBox::CorrectToNearestValue) return;
    // With a range of 0 to 60, "75 s" loses its suffix, 75 is cut to 60, and the text becomes "60
    // s". What is no number gives way to the current value.
    text = this->textFromValue(FindNearest(text).value_or(this->value())) + this->suffix();
  }

 private:
  static constexpr QLatin1String kMixed{"mixed"};

  // The nearest value to what is typed. Empty for what is no number.
  std::optional<Number> FindNearest(QString text) const {
    if (text.endsWith(this->suffix())) text.chop(this->suffix().size());
    bool is_number = false;
    const double typed = text.toDouble(&is_number);
    // "nan" does parse as a number, but clamp would let it through, and it can't be converted to a
    // whole one.
    if (!is_number || std::isnan(typed)) return {};
    const double nearest = std::clamp<double>(typed, this->minimum(), this->maximum());
    // The number is within the range before the cast, so it fits the type. Whole numbers are
    // rounded, 53.5 to 54, where the cast alone would give 53.
    return static_cast<Number>(std::is_integral_v<Number> ? std::round(nearest) : nearest);
  }

  bool is_mixed_ = false;
  bool is_typed_ = false;  // and not yet told
};

// Stores a new value, and tells the form's handler of it.
template <typename T>
void TakeOver(const Binding<T>& value, const T& entered, const FormRows::Handler& changed) {
  // The value comes first, so that the handler already finds the new one.
  value.set(entered);
  if (changed) changed();
}

}  // namespace

// Just one of line_ and columns_ is set, and the other methods choose their way by which one is
// null.
FormRows::FormRows(Form& form, QWidget* panel, Form::Flow flow) : form_(form) {
  if (flow == Form::Flow::kLine) {
    line_ = new QHBoxLayout(panel);
    line_->setSpacing(Theme::kControlGap);
  } else {
    columns_ = new QGridLayout(panel);
    columns_->setHorizontalSpacing(Theme::kPanelMargin);
    columns_->setVerticalSpacing(Theme::kControlGap);
    columns_->setColumnStretch(1, 1);
  }
  panel->layout()->setContentsMargins({});
}

FormRows::~FormRows() {
  // Unless a row grows or Stretch was called, the spare room goes behind the last row, and the
  // rows stay together at the start.
  if (!room_is_taken_) Stretch();
}

void FormRows::Stretch() {
  room_is_taken_ = true;
  line_ != nullptr ? line_->addStretch(1) : columns_->setRowStretch(row_++, 1);
}

FormRows::Handler FormRows::Edited(Handler work) {
  // The pointer to connections_ is that of the window being built. Once this window is closed, its
  // controls stay silent, even if the form has another window by then, and the form isn't touched
  // if it is gone.
  return [form = &form_, still_open = form_.connections_, work = std::move(work)] {
    if (still_open != nullptr) form->OnEdited(work);
  };
}

// --- Placing ---

QLabel* FormRows::Place(const QString& label, QWidget* field, QWidget* buddy, bool grows) {
  QLabel* const name = label.isEmpty() ? nullptr : MakeLabel(label, Theme::Role::kDim);
  // A key marked with & in the label moves the focus to the buddy.
  if (name != nullptr) name->setBuddy(buddy);
  room_is_taken_ |= grows;
  if (line_ != nullptr) {
    // Sets the name further apart from the field before it than from its own.
    if (name != nullptr && line_->count() > 0) line_->addSpacing(Theme::kControlGap);
    if (name != nullptr) line_->addWidget(name);
    line_->addWidget(field, grows);
    return name;
  }
  // Fields of fixed width stand at the right edge, so that numbers line up; others fill the
  // column.
  const bool is_narrow = field->sizePolicy().horizontalPolicy() == QSizePolicy::Fixed;
  if (name != nullptr) {
    columns_->addWidget(name, row_, 0);
    columns_->addWidget(field, row_, 1, is_narrow ? Qt::AlignRight : Qt::Alignment());
  } else {
    // Without a label the field spans both columns.
    columns_->addWidget(field, row_, 0, 1, 2);
  }
  columns_->setRowStretch(row_++, grows);
  return name;
}

void FormRows::Register(int id, const QString& name, QWidget* control,
                        const std::vector<QWidget*>& companions) {
  if (!name.isEmpty()) control->setAccessibleName(QString(name).remove('&'));
  // 0 stands for no number: Item can't find such a control.
  if (id == 0) return;
  control->setObjectName(QString::number(id));
  // A companion may be null, as the label is when its text is empty; the form skips it.
  form_.controls_[id] = {control, {companions.begin(), companions.end()}};
}

void FormRows::AddControl(int id, const QString& label, QWidget* control, bool grows) {
  // The label becomes the control's companion, and is disabled and hidden with it.
  Register(id, label, control, {Place(label, control, control, grows)});
}

QWidget* FormRows::Beside(const std::vector<QWidget*>& controls, bool to_the_right) {
  auto* const holder = new QWidget;
  auto* const layout = new QHBoxLayout(holder);
  layout->setContentsMargins({});
  layout->setSpacing(Theme::kControlGap);
  if (to_the_right && columns_ != nullptr) layout->addStretch(1);
  // To the right, controls keep their own width behind the stretch; otherwise they share the room,
  // and one of fixed width leaves it to the rest.
  for (QWidget* const control : controls) layout->addWidget(control, !to_the_right);
  return holder;
}

// --- Texts ---

QLabel* FormRows::Heading(const QString& text, int id) {
  QLabel* const heading = MakeLabel(text, Theme::Role::kHeading);
  // The layout already puts kControlGap between rows, so this adds what is missing to kGroupGap.
  // The first row needs no gap above it.
  if (row_ > 0) heading->setContentsMargins(0, Theme::kGroupGap - Theme::kControlGap, 0, 0);
  heading->setIndent(0);
  return Add(id, {}, heading);
}

QLabel* FormRows::Note(int id, const QString& text) {
  QLabel* const note = MakeLabel(text, Theme::Role::kDim);
  note->setWordWrap(columns_ != nullptr);
  return Add(id, {}, note);
}

QLabel* FormRows::Value(int id, const QString& label, const QString& text) {
  auto* const value = new FigureLabel(text);
  if (columns_ != nullptr) value->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
  return Add(id, label, value);
}

QLineEdit* FormRows::Text(int id, const QString& label, Binding<std::string> value,
                          Handler changed) {
  auto* const field = new QLineEdit;
  field->setMinimumWidth(kTextWidth);
  if (line_ != nullptr) field->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
  const Handler confirm = Edited([=] {
    // Before the value is taken over: the loader skips a modified field, and so wouldn't show what
    // the value has become.
    field->setModified(false);
    const std::string entered = field->text().toStdString();
    // Leaving the field after Enter finishes the editing a second time, and this time there is
    // nothing to tell.
    if (entered != value.get()) TakeOver(value, entered, changed);
  });
  QObject::connect(field, &QLineEdit::editingFinished, confirm);
  form_.storers_.push_back([=] {
    if (field->isModified()) confirm();
  });
  form_.loaders_.push_back([=] {
    const QString text = ToQt(value.get());
    // Typing that isn't confirmed stays. Equal text isn't set either, since that would move the
    // cursor to the end.
    if (!field->isModified() && field->text() != text) field->setText(text);
  });
  return Add(id, label, field);
}

QPlainTextEdit* FormRows::Lines(int id, const QString& label, Binding<std::string> value) {
  auto* const field = new LinesField;
  field->setTabChangesFocus(true);
  field->setFixedHeight(2 * Theme::kControlHeight + Theme::kControlGap);
  // Each change is stored at once, so there is no typing left to confirm and no storer.
  QObject::connect(field, &QPlainTextEdit::textChanged,
                   Edited([=] { value.set(field->toPlainText().toStdString()); }));
  form_.loaders_.push_back([=] {
    const QString text = ToQt(value.get());
    // A Load follows each key typed. Setting the text then would throw the cursor back to the
    // start.
    if (field->toPlainText() != text) field->setPlainText(text);
  });
  return Add(id, label, field);
}

// --- Numbers ---

QSpinBox* FormRows::MakeNumber(const NumberRange& range, const Binding<int>& value,
                               const Handler& changed) {
  auto* const field = new NumberBox<QSpinBox>(range.unit);
  field->setRange(range.minimum, range.maximum);
  const Handler take_over = Edited([=] { TakeOver(value, field->value(), changed); });
  // Connected before the form's slot below, so that a new number is no longer noted as typed when
  // the form loads again.
  if (value.differs) field->TellWhatIsTyped(take_over);
  QObject::connect(field, &QSpinBox::valueChanged, take_over);
  form_.number_texts_.emplace_back(field->GetText());
  form_.storers_.push_back([=] { field->Commit(); });
  form_.loaders_.push_back([=] {
    // Before the number, so that setValue already writes the right text.
    if (value.differs) field->ShowMixed(value.differs());
    // A value out of range shows as the nearest limit, 80 as 60 in a range to 60, but stays as it
    // is until the user changes it.
    const int shown = std::clamp(value.get(), field->minimum(), field->maximum());
    if (field->value() != shown) field->setValue(shown);
  });
  return field;
}

QSpinBox* FormRows::Number(int id, const QString& label, const NumberRange& range,
                           Binding<int> value, Handler changed) {
  return Add(id, label, MakeNumber(range, value, changed));
}

void FormRows::Numbers(const QString& label, std::vector<NumberField> fields, Handler changed) {
  std::vector<QWidget*> boxes;
  for (const NumberField& field : fields) {
    boxes.push_back(MakeNumber(field.range, field.value, changed));
  }
  // Needs at least one field, as the first is the label's buddy.
  QLabel* const name = Place(label, Beside(boxes, true), boxes.front());
  // The fields share one label, which follows whichever of them was enabled or shown last.
  for (size_t i = 0; i < fields.size(); ++i) Register(fields[i].id, label, boxes[i], {name});
}

QDoubleSpinBox* FormRows::Decimal(int id, const QString& label, const DecimalRange& range,
                                  Binding<double> value, Handler changed) {
  auto* const field = new NumberBox<QDoubleSpinBox>(range.unit);
  const double last_digit = std::pow(10, -range.decimals);
  // Before the range, whose limits are rounded to the decimals set at the time.
  field->setDecimals(range.decimals);
  field->setRange(range.minimum, range.maximum);
  // Ten times the last digit, but at most 1: 0.1 with two decimals, 1 with one or none.
  field->setSingleStep(std::min(1.0, 10 * last_digit));
  QObject::connect(field, &QDoubleSpinBox::valueChanged,
                   Edited([=] { TakeOver(value, field->value(), changed); }));
  form_.number_texts_.emplace_back(field->GetText());
  form_.storers_.push_back([=] { field->Commit(); });
  form_.loaders_.push_back([=] {
    const double shown = std::clamp(value.get(), field->minimum(), field->maximum());
    // With two decimals 1.2345 shows as 1.23. The difference of 0.0045 is under half the last
    // digit, 0.005, so the field counts as up to date, and the value keeps its finer digits.
    if (std::abs(field->value() - shown) > last_digit / 2) field->setValue(shown);
  });
  return Add(id, label, field);
}

QSlider* FormRows::Slider(int id, int number_id, const QString& label, const NumberRange& range,
                          Binding<int> value, Handler changed) {
  QSlider* const slider = new WheelOnlyWithFocus<QSlider>;
  slider->setOrientation(Qt::Horizontal);
  slider->setRange(range.minimum, range.maximum);
  QObject::connect(slider, &QSlider::valueChanged,
                   Edited([=] { TakeOver(value, slider->value(), changed); }));
  form_.loaders_.push_back([=] { slider->setValue(value.get()); });

  // Both are bound to the same value: moving one stores it, and the Load that follows moves the
  // other.
  QSpinBox* const number = MakeNumber(range, value, changed);
  QWidget* const both = Beside({slider, number}, false);
  QLabel* const name = Place(label, both, number);
  // Each names the other and the holder as companions, so that either number enables or hides the
  // whole row.
  Register(id, label, slider, {name, number, both});
  Register(number_id, label, number, {name, slider, both});
  return slider;
}

// --- Choices ---

QCheckBox* FormRows::Check(int id, const QString& text, Binding<bool> value, Handler changed) {
  auto* const box = new QCheckBox(text);
  const Handler take_over = Edited([=] { TakeOver(value, box->isChecked(), changed); });
  if (!value.differs) {
    QObject::connect(box, &QCheckBox::toggled, take_over);
    form_.loaders_.push_back([=] { box->setChecked(value.get()); });
    return Add(id, {}, box);
  }
  // A partly checked box already counts as checked to Qt, so the click that checks it fully emits
  // no toggled. It does emit clicked, which setCheckState in the loader doesn't.
  QObject::connect(box, &QCheckBox::clicked, take_over);
  form_.loaders_.push_back([=] {
    const bool is_mixed = value.differs();
    box->setTristate(is_mixed);  // a click then checks it
    box->setCheckState(is_mixed ? Qt::PartiallyChecked : value.get() ? Qt::Checked : Qt::Unchecked);
  });
  return Add(id, {}, box);
}

QComboBox* FormRows::Choice(int id, const QString& label, const QStringList& choices,
                            Binding<int> value, Handler changed) {
  QComboBox* const box = new WheelOnlyWithFocus<QComboBox>;
  if (columns_ != nullptr) {  // a long choice doesn't widen the page
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    box->setMinimumContentsLength(6);
  }
  box->addItems(choices);
  QObject::connect(box, &QComboBox::currentIndexChanged,
                   Edited([=] { TakeOver(value, box->currentIndex(), changed); }));
  // The value is the place in the list, from 0.
  form_.loaders_.push_back([=] { box->setCurrentIndex(value.get()); });
  return Add(id, label, box);
}

void FormRows::Radios(const std::vector<Option>& options, Binding<int> value, Handler changed) {
  // Owned by the window, which is set before Build, and so gone together with the buttons.
  auto* const group = new QButtonGroup(form_.window_);
  for (int place = 0; const Option& option : options) {
    // A button's number in the group is its place among the options, and this is what the value
    // holds, not option.id.
    group->addButton(Add(option.id, {}, new QRadioButton(option.text)), place++);
  }
  const Handler choose = Edited([=] { TakeOver(value, group->checkedId(), changed); });
  if (value.differs) {
    QObject::connect(group, &QButtonGroup::idClicked, choose);
  } else {
    QObject::connect(group, &QButtonGroup::idToggled, [=](int, bool on) {
      // A change toggles two buttons, the old one off and the new one on; just the second is told.
      if (on) choose();
    });
  }
  form_.loaders_.push_back([=] {
    if (value.differs && value.differs()) {
      // An exclusive group doesn't let its checked button be unchecked, so the rule is lifted
      // while all are cleared.
      group->setExclusive(false);
      for (QAbstractButton* const button : group->buttons()) button->setChecked(false);
      return group->setExclusive(true);
    }
    // A value without a button leaves the choice as it stands.
    if (QAbstractButton* const button = group->button(value.get())) button->setChecked(true);
  });
}

// --- Buttons ---

QPushButton* FormRows::MakeButton(const Action& action) {
  auto* const button = new QPushButton(action.text);
  // In a dialog, Enter stays with the default button, even when the focus is on this one.
  button->setAutoDefault(false);
  // There is no value to store, but through Edited the form shows its values again after the
  // action.
  QObject::connect(button, &QPushButton::clicked, Edited(action.run));
  Register(action.id, {}, button, {});
  return button;
}

QPushButton* FormRows::Button(int id, const QString& text, Handler run) {
  QPushButton* const button = MakeButton({id, text, std::move(run)});
  Place({}, button, nullptr);
  return button;
}

void FormRows::Buttons(const std::vector<Action>& actions) {
  std::vector<QWidget*> buttons;
  for (const Action& action : actions) buttons.push_back(MakeButton(action));
  // In one holder, so that they take a single row and share its width.
  Place({}, Beside(buttons, false), nullptr);
}
