/*
 * Lets the user tick which connected cameras shall be the active ones. The ticks are kept in
 * choices_, and row i of the tree stands for choices_[i], so ShowList rebuilds the rows whenever
 * the set of cameras changes. A timer looks for such changes twice a second, while a tick made in
 * the tree flows back into choices_. The buttons and the note are worked out from choices_ in
 * OnLoad, and OK applies it as the new selection.
 */
#include "workstation/cameras/windows/select_camera_dialog.h"

#include <QHeaderView>
#include <QLabel>
#include <QTimer>
#include <QTreeWidget>
#include <algorithm>

#include "workstation/cameras/camera_preview.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"

namespace {

constexpr int kCameraListMilliseconds = 500;

// The pointer leads into the list itself, so it holds only until that list changes. Null means
// that no camera there has the id.
const CameraChoice* FindChoice(const CameraChoices& list, int32_t id) {
  const auto found = std::ranges::find(list, id, [](const auto& c) { return c.camera->GetId(); });
  return found != list.end() ? &*found : nullptr;
}

// The number that stands on the device. Its two highest bits tell the imagers of a bar apart.
QString SerialOnDevice(int32_t id) {
  // Keeping the lower 30 bits also takes the sign away: 0x40000005 and 0x80000005 both give 5.
  constexpr int32_t kSerialBits = 0x3FFFFFFF;
  return QString::number(id & kSerialBits);
}

}  // namespace

CSelectCameraDlg::CSelectCameraDlg(const std::vector<int32_t>* ids) : Form(0, "Select Cameras") {
  if (ids != nullptr && !ids->empty()) {
    proposed_ = *ids;
    return;
  }
  for (const int32_t serial : SerialsInUse()) {
    const auto camera = DocFindCamera(serial, false);
    if (camera == nullptr || camera->GetTypeCode() != SceneItemType::kLumoraCam) continue;
    // Stays unset, rather than empty, when no suitable camera is in use: ShowList then passes
    // null, which stands for no proposal at all.
    if (!proposed_) proposed_.emplace();
    proposed_->push_back(serial);
  }
}

void CSelectCameraDlg::Build(FormRows& rows) {
  rows.Heading("Connected cameras");
  auto* const list = rows.Add(kList, {}, new QTreeWidget, true);
  list->setAccessibleName("Connected cameras");
  list->setHeaderLabels({"Camera", "Name", "Serial Number", "Image"});
  list->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
  list->setRootIsDecorated(false);
  list->setMinimumSize(20 * Theme::kControlHeight, 10 * Theme::kControlHeight);
  // Copies the ticks of all rows, whichever changed. The index fits because ShowList adds the rows
  // in the order of choices_.
  const auto take_checks = [this, list] {
    for (int i = 0; i < list->topLevelItemCount(); ++i) {
      choices_[i].checked = list->topLevelItem(i)->checkState(0) == Qt::Checked;
    }
  };
  QObject::connect(list, &QTreeWidget::itemChanged, rows.Edited(take_checks));
  rows.Buttons({{kAllButton, "Select &All", [this] { CheckAll(true); }},
                {kNoneButton, "Select &None", [this] { CheckAll(false); }}});
  // Room for the longest one, lest the buttons move away from under the mouse.
  QLabel* const note = rows.Note(kNote);
  note->setAlignment(Qt::AlignLeft | Qt::AlignTop);
  note->setMinimumHeight(2 * Theme::kControlHeight);

  // The list owns the timer, so the polling ends with it.
  auto* const watch = new QTimer(list);
  QObject::connect(watch, &QTimer::timeout, rows.Edited([this] { FollowConnectedCameras(); }));
  watch->start(kCameraListMilliseconds);
}

void CSelectCameraDlg::OnInitDialog() {
  ClearCameraList(choices_);
  // With no device at all, filling would wait for seconds; the list follows those that answer.
  if (IsAnyDeviceFound()) FillCameraList(choices_, SceneItemType::kLumoraCam);
  ShowList({});
  Load();
}

void CSelectCameraDlg::FollowConnectedCameras() {
  // The refresh changes choices_ in place, so the earlier ticks must be copied first.
  const CameraChoices before = choices_;
  if (RefreshCameraListIfChanged(choices_)) ShowList(before);
}

void CSelectCameraDlg::ShowList(const CameraChoices& before) {
  // The proposal goes over the whole list first, then the earlier ticks override it. A camera that
  // the user unticked stays so when another one is plugged in, but one that went away and returns
  // is new here and follows the proposal again.
  SelectCameraListItems(choices_, SceneItemType::kLumoraCam, proposed_ ? &*proposed_ : nullptr);
  auto* const list = Item<QTreeWidget>(kList);
  list->clear();
  for (CameraChoice& choice : choices_) {
    const CCameraBase& camera = *choice.camera;
    if (const CameraChoice* const old = FindChoice(before, camera.GetId())) {
      choice.checked = old->checked;
    }
    auto* const item = new QTreeWidgetItem(
        {QString("Camera %1").arg(choice.number), ToQt(camera.name), SerialOnDevice(camera.GetId()),
         QString("%1 × %2").arg(camera.image_width).arg(camera.image_height)});
    // Set before the item joins the tree. An item without a tree reports no change, so take_checks
    // doesn't run while the rows are incomplete.
    item->setCheckState(0, choice.checked ? Qt::Checked : Qt::Unchecked);
    list->addTopLevelItem(item);
  }
}

void CSelectCameraDlg::CheckAll(bool checked) {
  const auto* const list = Item<QTreeWidget>(kList);
  for (int i = 0; i < list->topLevelItemCount(); ++i) {
    // Each tick that really changes sends itemChanged, and the handler from Build carries it into
    // choices_.
    list->topLevelItem(i)->setCheckState(0, checked ? Qt::Checked : Qt::Unchecked);
  }
}

void CSelectCameraDlg::OnLoad() {
  EnableItem(kOkButton, std::ranges::any_of(choices_, &CameraChoice::checked));
  EnableItem(kAllButton, !choices_.empty());
  EnableItem(kNoneButton, !choices_.empty());
  QStringList note{DescribeChoice()};
  for (const std::string& sentence : DescribeUnavailableDevices()) note << ToQt(sentence);
  SetItemText(kNote, note.join('\n'));
}

QString CSelectCameraDlg::DescribeChoice() const {
  if (choices_.empty() && search_.IsUnderWay()) return "Looking for cameras…";
  if (choices_.empty()) {
    return "No cameras were found. Check their power and cables, that this computer is on the "
           "cameras' network and no firewall is in the way, and that you may use USB devices. "
           "Cameras appear here as soon as they answer.";
  }
  QString text = QString("%1 of %2 cameras selected.")
                     .arg(std::ranges::count_if(choices_, &CameraChoice::checked))
                     .arg(choices_.size());
  QStringList missing;
  // With 5, 6 and 7 proposed and only 5 and 6 connected, the text names 7. Without a proposal
  // nothing counts as missing.
  for (const int32_t id : proposed_.value_or(std::vector<int32_t>())) {
    if (FindChoice(choices_, id) == nullptr) missing << SerialOnDevice(id);
  }
  // Ids that differ only in their two highest bits show the same number.
  missing.removeDuplicates();
  if (!missing.isEmpty()) text += " Expected but not connected: " + missing.join(", ") + ".";
  return text;
}

bool CSelectCameraDlg::OnOK() {
  // Images are fetched by the cameras' slots, which are about to change.
  SetCameraImageMode(-1, false);
  return ApplyCameraListSelection(choices_);
}
