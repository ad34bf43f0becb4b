#pragma once

#include <QSpinBox>

#include "workstation/ui/form_rows.h"

// Number fields that show a length cut off to a whole number.

// A field tells of no change when the user types the very number that it shows, although the
// length may lie beside that. This one then sets it all the same.
QSpinBox* AddLengthField(FormRows& rows, int id, const QString& label, const NumberRange& range,
                         const Binding<int>& value);

// Its value is inches; each step of its arrows is one. Its owner shows the value.
class FeetAndInchesBox : public QSpinBox {
 public:
  // Whatever the user enters goes to `set`.
  FeetAndInchesBox(FormRows& rows, int least_inches, int most_inches,
                   const std::function<void(int)>& set);

 private:
  QString textFromValue(int inches) const override;
  int valueFromText(const QString& text) const override;
  QValidator::State validate(QString& text, int& position) const override;
};
