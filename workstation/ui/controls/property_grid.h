#pragma once

#include <QWidget>
#include <functional>

#include "workstation/ui/controls/property_item.h"

class QLabel;

// Named values in two columns, sorted into categories; the selected one is edited in its row.
//
//   grid->Rebuild([&] {
//     PropertyItem& lens = grid->AddCategory("Lens");
//     lens.AddDecimal("Field Of View", &degrees_, "%0.3f").SetSlider(0, 180);
//     lens.AddChoice("Filter", &filter_, {{"On", 1}, {"Off", 0}});
//   });
//   connect(grid, &PropertyGrid::ValueChanged, [](PropertyItem* row) { ... });
//
// The arrow keys choose a row. Enter, F2 or the first letter begin to edit it, Enter or leaving
// takes the value over, and Escape drops it. Space also turns a check and presses a button.
class PropertyGrid : public QWidget {
  Q_OBJECT

 public:
  explicit PropertyGrid(QWidget* parent = nullptr);
  ~PropertyGrid() override;

  // Replaces all rows by those that `fill` adds. Rows with the same captions as before stay
  // expanded or collapsed and selected, and the scroll position is kept. A signal's handler may
  // call it; the row that it was given is gone then.
  void Rebuild(const std::function<void()>& fill);
  // It begins expanded.
  PropertyItem& AddCategory(const QString& caption);

  // The first row of this caption at any depth, or of this path of captions, as
  // "Output 2/Polarity". Null when there is none.
  PropertyItem* Find(const QString& caption) const;
  PropertyItem* GetSelected() const;
  void Select(PropertyItem* row);

  // All rows show their bound fields anew; what the user is just typing stays.
  void Load();
  // Takes over what the user has typed and not yet confirmed.
  void Store();

  // The captions' share of the width. Once the user has dragged the divider, it stays there.
  void SetDivider(double share);
  // As high as this many rows, no more and no less.
  void SetHeightInRows(int rows);

 Q_SIGNALS:
  // Only for what the user does. A bound field has the new value by then.
  void ValueChanged(PropertyItem* row);
  // With every key that is typed into a field.
  void EditChanged(PropertyItem* row);
  void ButtonPressed(PropertyItem* row);

 private:
  class Tree;

  void ShowDescription();

  Tree* const tree_;
  QLabel* const description_;  // hidden while no row has one
};
