/*
 * Runs one renaming at a time on a model's markers: SetModel starts it by filling renaming_, and
 * End, reached through Save, Cancel or the loss of the model, empties it. Edited names go from the
 * tree through OnNameEdited into renaming_, and the current row is highlighted on the model's
 * figure. FollowModel compares structure versions to tell when the rows must be listed again.
 */
#include "workstation/editing/assets/rename_markerset_dialog.h"

#include <QBoxLayout>
#include <QEvent>
#include <QHeaderView>
#include <QPushButton>
#include <QTreeWidget>

#include "workstation/document/items/data_commands.h"
#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"

CRenameMarkersetDlg::CRenameMarkersetDlg(DataCommands& data, QWidget* parent)
    : QDialog(parent), data_(data), list_(new QTreeWidget) {
  setObjectName("424");
  setWindowTitle("Rename Markerset");
  setMinimumSize(280, 260);
  resize(440, 420);

  list_->setObjectName(QString::number(kList));
  list_->setAccessibleName("Markers");
  list_->setHeaderLabels({"Marker Name", "Attached To"});
  list_->header()->setSectionResizeMode(QHeaderView::Stretch);
  list_->setRootIsDecorated(false);
  list_->setAllColumnsShowFocus(true);
  list_->setSelectionBehavior(QAbstractItemView::SelectRows);
  list_->setEditTriggers(QAbstractItemView::NoEditTriggers);  // which would edit the bones too
  // With the triggers off, editing starts here. editItem without a column means column 0, so a
  // click on the bone opens the name as well.
  for (const auto signal : {&QTreeWidget::itemClicked, &QTreeWidget::itemActivated}) {
    connect(list_, signal, this, [this](QTreeWidgetItem* row) { list_->editItem(row); });
  }
  connect(list_, &QTreeWidget::itemChanged, this,
          [this](QTreeWidgetItem* row) { OnNameEdited(*row); });
  // Without a current row the index is -1, the value that ShowRows and End pass too.
  connect(list_, &QTreeWidget::currentItemChanged, this,
          [this](QTreeWidgetItem* row) { Highlight(list_->indexOfTopLevelItem(row)); });

  auto* const layout = new QHBoxLayout(this);
  layout->setContentsMargins(QMargins() + Theme::kGroupGap);
  layout->setSpacing(Theme::kPanelMargin);
  layout->addWidget(list_, 1);
  auto* const buttons = new QVBoxLayout;
  buttons->setSpacing(Theme::kControlGap);
  layout->addLayout(buttons);
  const auto add = [&](Control id, const char* text, void (CRenameMarkersetDlg::*run)()) {
    auto* const button = new QPushButton(text);
    button->setObjectName(QString::number(id));
    button->setAutoDefault(false);  // Enter only ends the editing of a name
    connect(button, &QPushButton::clicked, this,
            [this, run] { RunGuarded([&] { (this->*run)(); }); });
    buttons->addWidget(button);
    return button;
  };
  add(kSave, "Save", &CRenameMarkersetDlg::Save);
  add(kCancel, "Cancel", &CRenameMarkersetDlg::Cancel);
  buttons->addSpacing(Theme::kGroupGap);
  add(kLoadNames, "Load Names", &CRenameMarkersetDlg::LoadNames)
      ->setToolTip("Load marker names from previously created .skl/.rgb/.fct file");
  buttons->addStretch();
}

void CRenameMarkersetDlg::SetModel(int index) {
  std::shared_ptr<CSkeleton2> model = DocHoldSkeleton(index);
  if (renaming_ || model == nullptr) return;
  renaming_.emplace(std::move(model));
  ShowRows();
  show();
}

void CRenameMarkersetDlg::FollowModel() {
  if (!renaming_) return;
  const CSkeleton2& model = renaming_->GetModel();
  // The model is already gone, so this ends without the question or the restoring that Cancel
  // does.
  if (FindModelIndex(model) < 0) return End();
  // Listing again drops the current row and an open editor, so it waits for a real change of
  // structure.
  if (model.GetStructureVersion() != shown_structure_) ShowRows();
}

bool CRenameMarkersetDlg::event(QEvent* event) {
  // Nobody tells of markers that were added in the scene meanwhile, or came back by Undo.
  if (event->type() == QEvent::WindowActivate) FollowModel();
  return QDialog::event(event);
}

void CRenameMarkersetDlg::ShowRows() {
  Highlight(-1);
  list_->clear();
  shown_structure_ = renaming_->GetModel().GetStructureVersion();
  // Each row is filled before it joins the tree, so itemChanged doesn't take the filling for an
  // edit by the user.
  for (const auto& [marker, name, bone] : renaming_->GetRows()) {
    auto* const row = new QTreeWidgetItem({ToQt(name), ToQt(bone)});
    row->setData(0, Qt::UserRole, marker);
    row->setFlags(row->flags() | Qt::ItemIsEditable);
    row->setForeground(1, Theme::kDim);
    row->setSizeHint(0, {0, Theme::kControlHeight});  // room for the field that edits it
    list_->addTopLevelItem(row);
  }
}

void CRenameMarkersetDlg::OnNameEdited(QTreeWidgetItem& row) {
  const int marker = row.data(0, Qt::UserRole).toInt();
  if (renaming_ && renaming_->Rename(marker, row.text(0).toStdString())) {
    Highlight(list_->indexOfTopLevelItem(&row));
  }
}

void CRenameMarkersetDlg::Highlight(int place) {
  // Looked up on each call and not kept, since the figure may come and go; without one there is
  // nothing to mark.
  CROSkeleton* const figure = renaming_ ? FindModelObject(renaming_->GetModel()) : nullptr;
  if (figure != nullptr) figure->SetHighlightedMarker(place);
}

void CRenameMarkersetDlg::LoadNames() {
  const DataKind kind = renaming_->GetFileKind();
  FileRequest request{.title = "Load Names", .filters = {*DataFileFilter(kind)}};
  if (kind == DataKind::kRigidBody) request.filters[0].text = "RigidBody (*.rgb)";
  if (!GetPrompt().ChooseFile(request)) return;
  renaming_->LoadNames(request.path);
  // Loading changes the names in renaming_ but not the rows, so they are listed anew.
  ShowRows();
}

void CRenameMarkersetDlg::Save() {
  // A save that fails or is given up leaves the window open with its names.
  if (data_.SaveData(renaming_->GetFileKind(), FindModelIndex(renaming_->GetModel()), true)) End();
}

void CRenameMarkersetDlg::Cancel() {
  if (renaming_->IsChanged() && !GetPrompt().Confirm("Discard naming changes?")) return;
  // Names reach the model as they are typed, so leaving without saving has to put the old ones
  // back.
  renaming_->RestoreNames();
  End();
}

void CRenameMarkersetDlg::End() {
  // Comes before the reset, because Highlight finds the figure through renaming_. If clearing the
  // list reports a change of row afterwards, Highlight finds no model and does nothing.
  Highlight(-1);
  renaming_.reset();
  list_->clear();
  hide();
}
