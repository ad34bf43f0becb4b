/*
 * Acts on a PropertyGrid by row captions. Reading goes through Row, which also finds hidden rows,
 * while Enter and Choose go through Open, which insists on a visible row and selects it before
 * looking for its editor.
 */
#pragma once

#include <QComboBox>
#include <stdexcept>

#include "workstation/ui/controls/property_editor.h"
#include "workstation/ui/controls/property_grid.h"
#include "workstation/ui/testing/user_for_tests.h"

// What a user does with a PropertyGrid. What they can't do throws, which fails the test.
class GridUser {
 public:
  explicit GridUser(PropertyGrid* grid) : grid_(grid) {}

  PropertyItem& Row(const QString& caption) const {
    PropertyItem* const row = grid_->Find(caption);
    if (row == nullptr) throw std::logic_error("no row " + caption.toStdString());
    return *row;
  }
  std::string Text(const QString& caption) const { return Row(caption).GetText().toStdString(); }
  // A row counts as hidden when it or a parent at any level is hidden; reaching null means that
  // none was. An unknown caption gives false and doesn't throw.
  bool Sees(const QString& caption) const {
    const QTreeWidgetItem* row = grid_->Find(caption);
    if (row == nullptr) return false;
    while (row != nullptr && !row->isHidden()) row = row->parent();
    return row == nullptr;
  }
  std::vector<std::string> Choices(const QString& caption) const {
    std::vector<std::string> texts;
    for (const auto& choice : Row(caption).GetChoices()) texts.push_back(choice.text.toStdString());
    return texts;
  }

  // Selects the row; null when it has no such control.
  template <typename Control>
  Control* Open(const QString& caption, const QString& name = {}) const {
    PropertyItem& row = Row(caption);
    if (!Sees(caption)) throw std::logic_error("hidden row " + caption.toStdString());
    grid_->Select(&row);
    const QWidget* const editor = row.treeWidget()->itemWidget(&row, PropertyItem::kValueColumn);
    // An empty name matches a control of the right type whatever it is called.
    return editor != nullptr ? editor->findChild<Control*>(name) : nullptr;
  }

  void Enter(const QString& caption, const QString& text) const {
    auto* const field = Open<QLineEdit>(caption);
    if (field == nullptr) throw std::logic_error("no field in " + caption.toStdString());
    EnterInto(field, text);
  }

  void Choose(const QString& caption, const QString& text) const {
    auto* const list = Open<QComboBox>(caption);
    // -1 stands both for a row without a list and for a text not in it, so one check covers the
    // two.
    const int place = list != nullptr ? list->findText(text) : -1;
    if (place < 0) throw std::logic_error("no choice " + text.toStdString());
    list->setCurrentIndex(place);
    // Qt sends activated only when a user picks an entry, not for setCurrentIndex, so it is sent
    // by hand once the index is in place.
    Q_EMIT list->activated(place);
  }

 private:
  PropertyGrid* const grid_;
};
