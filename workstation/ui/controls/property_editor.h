#pragma once

#include <QWidget>
#include <functional>

#include "workstation/ui/controls/property_item.h"

class QComboBox;
class QKeyEvent;
class QLineEdit;
class QSlider;

// The up-down button of a CCustomItemSpin. It repeats while it is held.
class CCustomItemSpinInplaceButton : public QWidget {
 public:
  // Gets 1 for up and -1 for down.
  explicit CCustomItemSpinInplaceButton(const std::function<void(int)>& on_click);
};

// The controls that a PropertyGrid lays over the value of its selected row.
class PropertyEditor : public QWidget {
  Q_OBJECT

 public:
  static bool IsNeededFor(const PropertyItem& row);

  // Keys that the editor has no use for go to `rows`, the grid's tree.
  PropertyEditor(PropertyItem& row, QWidget* rows);

  // Null once it has let go.
  PropertyItem* GetRow() const { return row_; }
  // Its row is about to go; what is typed is dropped.
  void LetGo() { row_ = nullptr; }

  // Shows the row's value, unless the user is just typing another.
  void Load();
  // What is typed becomes the row's value; a text that isn't valid is dropped.
  void Commit();
  // Takes the keyboard. A choice opens its list; a field begins anew with the text, if there is
  // one.
  void Begin(const QString& text = {});

 Q_SIGNALS:
  void ValueChanged(PropertyItem* row);
  void EditChanged(PropertyItem* row);

 private:
  void MakeList();
  void MakeField();
  bool eventFilter(QObject* control, QEvent* event) override;
  bool HandleKey(QKeyEvent& key);
  void TakeOver(double value);
  void Spin(int clicks);

  PropertyItem* row_;
  QWidget* const rows_;
  QLineEdit* field_ = nullptr;  // or the list
  QComboBox* list_ = nullptr;
  QSlider* slider_ = nullptr;  // beside the field of every number, shown when its row has a range
  PropertyChoices listed_;
};
