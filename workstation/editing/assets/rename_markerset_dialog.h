#pragma once

#include <QDialog>
#include <cstdint>
#include <optional>

#include "workstation/document/items/model_commands.h"

class DataCommands;
class QTreeWidget;
class QTreeWidgetItem;

// Lets the markers of one model be renamed, beside the other windows, which show the new names at
// once. It closes only by Save or Cancel, and when its model goes.
class CRenameMarkersetDlg : public QDialog {
 public:
  enum Control : int { kLoadNames = 3, kCancel = 1230, kList = 1658, kSave = 1659 };

  CRenameMarkersetDlg(DataCommands& data, QWidget* parent);

  // Shows it with the markers of the document's model. Nothing happens while it has one.
  void SetModel(int index);
  // For when the document's models have changed: shows the markers that its model has now, or
  // closes when that is gone.
  void FollowModel();

  void reject() override {}

 protected:
  bool event(QEvent* event) override;

 private:
  void ShowRows();
  void OnNameEdited(QTreeWidgetItem& row);
  void Highlight(int place);
  void LoadNames();
  void Save();
  void Cancel();
  void End();

  DataCommands& data_;
  QTreeWidget* const list_;
  std::optional<MarkerRenaming> renaming_;  // while it is open
  uint64_t shown_structure_ = 0;            // the model's when its markers were listed
};
