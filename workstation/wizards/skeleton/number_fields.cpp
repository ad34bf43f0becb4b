/*
 * Sends a typed length to its setter along two paths: the spin box's own signal when the number
 * changes, and SetWhenRetyped when editing ends. The second covers 180 typed over a shown 180
 * whose length is 180.6. A changed number can take both paths, so setters must bear being called
 * twice.
 */
#include "workstation/wizards/skeleton/number_fields.h"

#include <QLineEdit>
#include <memory>
#include <utility>

#include "workstation/ui/qt_text.h"
#include "workstation/wizards/skeleton/body_measures.h"

namespace {

void SetWhenRetyped(FormRows& rows, QSpinBox* field, const std::function<void(int)>& set) {
  const auto is_typed = std::make_shared<bool>(false);
  // This signal comes from typing alone, not from the arrows or setValue. Text that ends up
  // unacceptable clears the mark again.
  QObject::connect(field->findChild<QLineEdit*>(), &QLineEdit::textEdited,
                   [=] { *is_typed = field->hasAcceptableInput(); });
  QObject::connect(field, &QSpinBox::editingFinished, rows.Edited([=] {
    // Clearing the mark keeps a later loss of focus from setting the value again.
    if (std::exchange(*is_typed, false)) set(field->value());
  }));
}

}  // namespace

QSpinBox* AddLengthField(FormRows& rows, int id, const QString& label, const NumberRange& range,
                         const Binding<int>& value) {
  QSpinBox* const field = rows.Number(id, label, range, value);
  field->setCorrectionMode(QSpinBox::CorrectToPreviousValue);  // a slip changes no skeleton
  SetWhenRetyped(rows, field, value.set);
  return field;
}

FeetAndInchesBox::FeetAndInchesBox(FormRows& rows, int least_inches, int most_inches,
                                   const std::function<void(int)>& set) {
  setRange(least_inches, most_inches);
  setAlignment(Qt::AlignRight);
  setKeyboardTracking(false);
  connect(this, &QSpinBox::valueChanged, rows.Edited([=, this] { set(value()); }));
  SetWhenRetyped(rows, this, set);
}

QString FeetAndInchesBox::textFromValue(int inches) const {
  return ToQt(FeetAndInchesText(inches));
}

int FeetAndInchesBox::valueFromText(const QString& text) const {
  return ParseFeetAndInches(text.toStdString()).value_or(value());
}

QValidator::State FeetAndInchesBox::validate(QString& text, int&) const {
  const std::optional<int> inches = ParseFeetAndInches(text.toStdString());
  // Unreadable text gives an empty optional, which compares below the minimum. The answer is
  // Intermediate, because Invalid would stop the user from typing through unfinished text.
  return inches >= minimum() && inches <= maximum() ? QValidator::Acceptable
                                                    : QValidator::Intermediate;
}
