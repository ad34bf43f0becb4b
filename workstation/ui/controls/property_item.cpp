/*
 * Keeps the rows of a property tree and turns their numbers into text and back. The Add methods
 * put a new row into the tree before they return it, so that calls on it can be chained. A row
 * reads its number through its binding each time, and Load writes the formatted number and unit
 * into the value column. Parse goes the other way but stores nothing; SetValue does that.
 */
#include "workstation/ui/controls/property_item.h"

#include <QLocale>
#include <algorithm>
#include <cmath>
#include <utility>

PropertyItem::PropertyItem(Kind kind, const QString& caption, PropertyValue value,
                           const char* format)
    : kind_(kind), value_(std::move(value)), format_(format) {
  setText(kCaptionColumn, caption);
}

// --- Rows below this one ---

PropertyItem& PropertyItem::Add(PropertyItem* row) {
  // The tree owns the row from here on. Spanning and expanding are states of the view, so they
  // have an effect only once the row is in a tree; this item must be in one already.
  addChild(row);
  row->setFirstColumnSpanned(row->kind_ == Kind::kCategory);
  row->Load();
  return *row;
}

PropertyItem& PropertyItem::AddCategory(const QString& caption) {
  return Add(new PropertyItem(Kind::kCategory, caption)).SetExpanded();
}

PropertyItem& PropertyItem::AddText(const QString& caption, const QString& text) {
  return Add(new PropertyItem(Kind::kText, caption)).SetText(text);
}

PropertyItem& PropertyItem::AddInteger(const QString& caption, PropertyValue value) {
  // The value is handed to printf as a double, so even a whole number needs an "f" format; "%d"
  // would read the wrong type.
  return Add(new PropertyItem(Kind::kInteger, caption, std::move(value), "%.0f"));
}

PropertyItem& PropertyItem::AddDecimal(const QString& caption, PropertyValue value,
                                       const char* format) {
  return Add(new PropertyItem(Kind::kDecimal, caption, std::move(value), format));
}

PropertyItem& PropertyItem::AddSpin(const QString& caption, PropertyValue value,
                                    const char* format) {
  return Add(new CCustomItemSpin(caption, std::move(value), format));
}

PropertyItem& PropertyItem::AddCheck(const QString& caption, PropertyValue value) {
  return Add(new PropertyItem(Kind::kCheck, caption, std::move(value)));
}

PropertyItem& PropertyItem::AddChoice(const QString& caption, PropertyValue value,
                                      PropertyChoices choices) {
  return Add(new PropertyItem(Kind::kChoice, caption, std::move(value)))
      .SetChoices(std::move(choices));
}

PropertyItem& PropertyItem::AddButton(const QString& caption, const QString& button_text) {
  return Add(new PropertyItem(Kind::kButton, caption)).SetText(button_text);
}

// --- What it shows ---

PropertyItem& PropertyItem::Changed() {
  // Tells the view to draw the row anew when something other than a column's text was changed.
  emitDataChanged();
  return *this;
}

PropertyItem& PropertyItem::SetText(const QString& text) {
  setText(kValueColumn, text);
  return *this;
}

PropertyItem& PropertyItem::SetValue(double value) {
  // Writes through to the bound field, if there is one. The slider's range isn't applied here,
  // only in Parse.
  value_.set(value);
  Load();
  return *this;
}

PropertyItem& PropertyItem::SetChoices(PropertyChoices choices) {
  if (choices == choices_) return *this;
  choices_ = std::move(choices);
  // Must follow the assignment, as the shown text is looked up in the new choices. Changed is
  // still needed, because that text may be the same as before.
  Load();
  return Changed();
}

PropertyItem& PropertyItem::SetSlider(int minimum, int maximum) {
  // A maximum below the minimum is raised to it, so (5, 2) becomes 5 to 5. std::clamp in Parse
  // needs the bounds in order.
  slider_ = Range{minimum, std::max(minimum, maximum)};
  return Changed();
}

PropertyItem& PropertyItem::SetUnit(const QString& unit) {
  // The space is part of the stored unit: 12.5 with "mm" shows "12.5 mm", with "°" it shows
  // "12.5°". GetTypedText can thus cut off exactly what Load appended.
  unit_ = unit == "°" || unit.isEmpty() ? unit : " " + unit;
  Load();
  return *this;
}

PropertyItem& PropertyItem::SetDescription(const QString& description) {
  description_ = description;
  return Changed();
}

PropertyItem& PropertyItem::SetReadOnly(bool read_only) {
  // std::exchange stores the new state and returns the former one, so setting the same state again
  // draws nothing.
  return std::exchange(read_only_, read_only) != read_only ? Changed() : *this;
}

PropertyItem& PropertyItem::SetDim(bool dim) {
  return std::exchange(dim_, dim) != dim ? Changed() : *this;
}

PropertyItem& PropertyItem::SetShown(bool shown) {
  if (isHidden() == shown) setHidden(!shown);
  return *this;
}

PropertyItem& PropertyItem::SetExpanded(bool expanded) {
  setExpanded(expanded);
  return *this;
}

void PropertyItem::Load() {
  // The text of these rows comes from SetText or the caption. Without this, Load would overwrite
  // it with their unused number.
  if (kind_ == Kind::kCategory || kind_ == Kind::kText || kind_ == Kind::kButton) return;
  SetText(FormatValue(GetValue()) + unit_);
}

QString PropertyItem::GetTypedText() const { return GetText().chopped(unit_.size()); }

QString PropertyItem::FormatValue(double value) const {
  if (kind_ == Kind::kCheck) return value != 0 ? "True" : "False";
  if (kind_ == Kind::kChoice) {
    const auto choice = std::ranges::find(choices_, value, &PropertyChoice::value);
    return choice != choices_.end() ? choice->text : QString();
  }
  if (!format_.isEmpty()) return QString::asprintf(format_.constData(), value);
  constexpr int kDigitsOfFloat = 7;  // so that a bound float doesn't show its rounding
  // A float 0.1 arrives as 0.10000000149. Seven significant digits make it "0.1", and the way back
  // through a double lets the shortest form drop trailing zeros. The 'f' keeps exponents out:
  // 1e-05 shows as "0.00001".
  return QString::number(QString::number(value, 'g', kDigitsOfFloat).toDouble(), 'f',
                         QLocale::FloatingPointShortest);
}

std::optional<double> PropertyItem::Parse(const QString& text) const {
  bool is_number = false;
  // Without its space the unit matches both "5 mm" and "5mm"; the number conversion ignores a
  // space that is left over.
  const QString unit = unit_.trimmed();
  QString typed = text.endsWith(unit) ? text.chopped(unit.size()) : text;
  typed.replace(',', '.');  // half of Europe writes its decimals so
  const double value =
      kind_ == Kind::kInteger ? typed.toInt(&is_number) : typed.toDouble(&is_number);
  if (!is_number || !std::isfinite(value)) return std::nullopt;
  return slider_ ? std::clamp<double>(value, slider_->minimum, slider_->maximum) : value;
}

double CCustomItemSpin::GetValueAfter(int clicks) const {
  // Looks for the smallest step that the format can show. With "%.2f", 0.001 reads back as 0 and
  // 0.01 doesn't, so a click is 0.01. With "%.0f" the limit ends the search at 1.
  double step = 0.001;
  while (step < 0.5 && FormatValue(step).toDouble() == 0) step *= 10;
  // Adding 0 turns the -0 of "-0.000" into 0.
  return FormatValue(GetValue() + clicks * step).toDouble() + 0.0;
}
