/*
 * Offers new video devices or the marker cameras in use, and adds the selected ones to the scene.
 * Build makes the widgets, OnInitDialog fills the list for the mode, OnLoad derives the note and
 * the OK button from the list, and OnOK acts on the selection.
 */
#include "workstation/reference-video/windows/select_scene_camera_dialog.h"

#include <QListWidget>

#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/scene_camera.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/source_settings.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"

void CSelectSceneAVCamera::Build(FormRows& rows) {
  auto* const list = rows.Add(kList, {}, new QListWidget, true);
  list->setAccessibleName("Cameras");
  list->setSelectionMode(QAbstractItemView::ExtendedSelection);
  list->setSpacing(2);
  list->setMinimumSize(12 * Theme::kControlHeight, 8 * Theme::kControlHeight);
  // There is nothing to store, but the edit brings OnLoad, which switches OK with the selection.
  QObject::connect(list, &QListWidget::itemSelectionChanged, rows.Edited([] {}));
  rows.Note(kNote);
}

void CSelectSceneAVCamera::OnInitDialog() {
  auto* const list = Item<QListWidget>(kList);
  if (mode_ == Mode::kVideoDevices) {
    for (const std::string& name : ListNewVideoDevices()) list->addItem(ToQt(name));
  } else {
    for (int slot = 0; const auto camera = DocGetCamera(slot); ++slot) {
      if (camera->GetTypeCode() != SceneItemType::kLumoraCam) continue;
      auto* const item = new QListWidgetItem(ToQt(camera->name), list);
      // Rows and slots differ as soon as a camera is skipped above, so each item carries its slot.
      item->setData(Qt::UserRole, slot);
    }
  }
  list->setCurrentRow(0);  // where the keys begin
  Load();
}

void CSelectSceneAVCamera::OnLoad() {
  const auto* const list = Item<QListWidget>(kList);
  EnableItem(kOkButton, !list->selectedItems().isEmpty());
  const bool is_empty = list->count() == 0;
  SetItemText(kNote, mode_ == Mode::kVideoDevices
                         ? is_empty ? "No other video camera is connected." : QString()
                     : is_empty ? "No cameras are in use."
                                : "They find no markers while they film the scene.");
}

bool CSelectSceneAVCamera::OnOK() {
  const auto* const list = Item<QListWidget>(kList);
  std::vector<std::string> devices;
  // Goes by rows, so that the cameras are added in the order of the list and not of the clicks.
  for (int i = 0; i < list->count(); ++i) {
    const QListWidgetItem& item = *list->item(i);
    if (!item.isSelected()) continue;
    if (mode_ == Mode::kVideoDevices) {
      devices.push_back(item.text().toStdString());
    } else {
      // The slots date from when the list was filled, so they must hold while several cameras are
      // converted.
      MakeSceneCamera(item.data(Qt::UserRole).toInt());
    }
  }
  AddVideoDevices(devices);
  return true;
}
