#pragma once

#include <QStringList>
#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "workstation/base/bounded.h"
#include "workstation/ui/form.h"

class QBoxLayout;
class QCheckBox;
class QComboBox;
class QDoubleSpinBox;
class QGridLayout;
class QLabel;
class QLineEdit;
class QPlainTextEdit;
class QPushButton;
class QSlider;
class QSpinBox;

// Where a control's value lives: `&member`, `&an_atomic`, or `{getter, setter}`. An enumeration can
// stand for an int.
//
// With `differs`, several things have the value. Where that says that they don't agree, the control
// shows none of their values, or "mixed"; and whatever is entered or clicked is set, also the value
// that `get` returns already.
template <typename T>
struct Binding {
  template <typename Stored>
  Binding(Stored* value)
      : get([value] { return static_cast<T>(*value); }),
        set([value](T to) { *value = static_cast<Stored>(to); }) {}
  template <typename Stored>
  Binding(std::atomic<Stored>* value)
      : get([value] { return static_cast<T>(value->load()); }),
        set([value](T to) { *value = static_cast<Stored>(to); }) {}
  Binding(std::function<T()> getter, std::function<void(T)> setter)
      : get(std::move(getter)), set(std::move(setter)) {}

  std::function<T()> get;
  std::function<void(T)> set;
  std::function<bool()> differs = {};
};

// To a Bounded number.
struct BoundedBinding : Binding<int> {
  template <int kLeast, int kMost>
  BoundedBinding(Bounded<kLeast, kMost>* value)
      : BoundedBinding(Binding<int>(value), kLeast, kMost) {}
  BoundedBinding(Binding<int> value, int least, int most)
      : Binding<int>(std::move(value)), minimum(least), maximum(most) {}

  int minimum;
  int maximum;
};

struct NumberRange {
  int minimum;
  int maximum;
  QString unit = {};
};

struct DecimalRange {
  double minimum;
  double maximum;
  QString unit = {};
  int decimals = 2;
};

// The rows that all forms are made of, so that they are short and look alike. Each call adds one
// and returns its control, for a tool tip or whatever else is special. A control's object name is
// its id; 0 is for one that nobody addresses. A handler runs after the user has changed the value:
// in fields on Enter and on leaving, not with every key.
class FormRows {
 public:
  using Handler = std::function<void()>;
  struct Option {
    int id;
    QString text;
  };
  struct Action {
    int id;
    QString text;
    Handler run;
  };
  struct NumberField {
    int id;
    NumberRange range;
    Binding<int> value;
  };

  // Lays the rows out on the panel, without a margin. Form::Build is given the one of the whole
  // window; a form with several panels makes more.
  FormRows(Form& form, QWidget* panel, Form::Flow flow = Form::Flow::kColumns);
  // Columns keep to the top of their panel, unless a row takes the room.
  ~FormRows();
  FormRows(const FormRows&) = delete;
  FormRows& operator=(const FormRows&) = delete;

  // Begins a group.
  QLabel* Heading(const QString& text, int id = 0);
  // A dim sentence over the whole width, which wraps.
  QLabel* Note(int id, const QString& text = {});
  // A value that is only shown, see Form::SetItemText.
  QLabel* Value(int id, const QString& label, const QString& text = {});

  QSpinBox* Number(int id, const QString& label, const NumberRange& range, Binding<int> value,
                   Handler changed = {});
  // A setting that knows its range, see SettingsFields.
  QSpinBox* Number(int id, const QString& label, const BoundedBinding& value,
                   const QString& unit = {}, Handler changed = {}) {
    return Number(id, label, NumberRange{value.minimum, value.maximum, unit}, value,
                  std::move(changed));
  }
  // Several beside each other, as a least and a most.
  void Numbers(const QString& label, std::vector<NumberField> fields, Handler changed = {});
  QDoubleSpinBox* Decimal(int id, const QString& label, const DecimalRange& range,
                          Binding<double> value, Handler changed = {});
  // With its number beside it.
  QSlider* Slider(int id, int number_id, const QString& label, const NumberRange& range,
                  Binding<int> value, Handler changed = {});
  QLineEdit* Text(int id, const QString& label, Binding<std::string> value, Handler changed = {});
  QPlainTextEdit* Lines(int id, const QString& label, Binding<std::string> value);
  QCheckBox* Check(int id, const QString& text, Binding<bool> value, Handler changed = {});
  // The value is the place in the list.
  QComboBox* Choice(int id, const QString& label, const QStringList& choices, Binding<int> value,
                    Handler changed = {});
  void Radios(const std::vector<Option>& options, Binding<int> value, Handler changed = {});
  QPushButton* Button(int id, const QString& text, Handler run);
  // Beside each other, equally wide.
  void Buttons(const std::vector<Action>& actions);

  // A control of the form's own making: beside its label, or over the whole width without one. With
  // `grows` it takes the room that is left.
  template <typename Control>
  Control* Add(int id, const QString& label, Control* control, bool grows = false) {
    AddControl(id, label, control, grows);
    return control;
  }
  // Empty room: it pushes what follows to the right end of a line or the bottom of a column.
  void Stretch();

  // For such a control's signals: does the work like a row's handler.
  //   QObject::connect(list, &QListWidget::itemChanged, rows.Edited([this] { ... }));
  Handler Edited(Handler work);

 private:
  void AddControl(int id, const QString& label, QWidget* control, bool grows);
  // Returns the label, null without one.
  QLabel* Place(const QString& label, QWidget* field, QWidget* buddy, bool grows = false);
  void Register(int id, const QString& name, QWidget* control,
                const std::vector<QWidget*>& companions);
  QSpinBox* MakeNumber(const NumberRange& range, const Binding<int>& value, const Handler& changed);
  QPushButton* MakeButton(const Action& action);
  // A widget that holds controls beside each other.
  QWidget* Beside(const std::vector<QWidget*>& controls, bool to_the_right);

  Form& form_;
  QGridLayout* columns_ = nullptr;  // one of the two
  QBoxLayout* line_ = nullptr;
  int row_ = 0;
  bool room_is_taken_ = false;
};
