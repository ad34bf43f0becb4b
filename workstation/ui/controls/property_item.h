#pragma once

#include <QTreeWidgetItem>
#include <memory>
#include <optional>
#include <vector>

#include "workstation/ui/form_rows.h"

// Where a row's number lives: in the row itself, which is given its first value, or in a field that
// is bound by its address. The field may be any kind of number, a bool or an enumeration.
struct PropertyValue : Binding<double> {
  PropertyValue(double initial) : PropertyValue(std::make_shared<double>(initial)) {}
  template <typename Stored>
  PropertyValue(Stored* field) : Binding(field) {}

 private:
  explicit PropertyValue(const std::shared_ptr<double>& own)
      : Binding([own] { return *own; }, [own](double to) { *own = to; }) {}
};

struct PropertyChoice {
  QString text;
  int value;

  bool operator==(const PropertyChoice&) const = default;
};
using PropertyChoices = std::vector<PropertyChoice>;

// One row of a PropertyGrid. Nothing that is set here makes the grid send a signal.
class PropertyItem : public QTreeWidgetItem {
 public:
  enum class Kind { kCategory, kText, kInteger, kDecimal, kSpin, kCheck, kChoice, kButton };
  struct Range {
    int minimum;
    int maximum;

    bool operator==(const Range&) const = default;
  };
  static constexpr int kCaptionColumn = 0;
  static constexpr int kValueColumn = 1;

  // The format is printf's for one double. Without one a decimal shows the digits that it needs.
  PropertyItem(Kind kind, const QString& caption, PropertyValue value = 0,
               const char* format = nullptr);

  // --- Rows below this one ---

  PropertyItem& AddCategory(const QString& caption);
  PropertyItem& AddText(const QString& caption, const QString& text = {});
  PropertyItem& AddInteger(const QString& caption, PropertyValue value);
  PropertyItem& AddDecimal(const QString& caption, PropertyValue value,
                           const char* format = nullptr);
  PropertyItem& AddSpin(const QString& caption, PropertyValue value, const char* format);
  PropertyItem& AddCheck(const QString& caption, PropertyValue value);
  PropertyItem& AddChoice(const QString& caption, PropertyValue value, PropertyChoices choices);
  PropertyItem& AddButton(const QString& caption, const QString& button_text);

  // --- What it shows ---

  Kind GetKind() const { return kind_; }
  QString GetCaption() const { return text(kCaptionColumn); }
  // As it is shown, with its unit; empty for a value that none of the choices has.
  QString GetText() const { return text(kValueColumn); }
  // As it is edited.
  QString GetTypedText() const;
  double GetValue() const { return value_.get(); }
  int GetInteger() const { return static_cast<int>(GetValue()); }
  const PropertyChoices& GetChoices() const { return choices_; }
  const std::optional<Range>& GetSlider() const { return slider_; }
  const QString& GetDescription() const { return description_; }
  bool IsReadOnly() const { return read_only_; }
  bool IsDim() const { return dim_; }

  // Of a text row.
  PropertyItem& SetText(const QString& text);
  PropertyItem& SetValue(double value);
  PropertyItem& SetChoices(PropertyChoices choices);
  // For an integer or a decimal. What the user types is kept within the range too.
  PropertyItem& SetSlider(int minimum, int maximum);
  // Is shown behind the number, such as "mm".
  PropertyItem& SetUnit(const QString& unit);
  PropertyItem& SetDescription(const QString& description);
  PropertyItem& SetReadOnly(bool read_only = true);
  PropertyItem& SetDim(bool dim = true);
  PropertyItem& SetShown(bool shown);
  PropertyItem& SetExpanded(bool expanded = true);
  // Shows the value anew, after its bound field was changed.
  void Load();

  // The number that a typed text means for this row, whose unit it may name; empty when it is none.
  std::optional<double> Parse(const QString& text) const;
  QString FormatValue(double value) const;

 private:
  PropertyItem& Add(PropertyItem* row);
  PropertyItem& Changed();

  const Kind kind_;
  const PropertyValue value_;
  const QByteArray format_;
  PropertyChoices choices_;
  std::optional<Range> slider_;
  QString unit_;
  QString description_;
  bool read_only_ = false;
  bool dim_ = false;
};

// A decimal for fine tuning: while it is selected, a small up-down button stands at its right edge.
class CCustomItemSpin : public PropertyItem {
 public:
  // Pixels at the right edge of the row: those of the button, and those that the value leaves free.
  static constexpr int kButtonWidth = 15;
  static constexpr int kFreeWidth = 17;

  CCustomItemSpin(const QString& caption, PropertyValue value, const char* format)
      : PropertyItem(Kind::kSpin, caption, std::move(value), format) {}

  // The value after so many clicks up, as its format rounds it. A click is worth 0.001, or the last
  // digit of a format that shows fewer.
  double GetValueAfter(int clicks) const;
};
