/*
 * Shows the physical cameras' images as large as the pane allows, in a grid or one alone.
 * CreateCameraWindows builds one window and one chooser entry per physical camera, in the same
 * order, so an index into windows_ is also the chooser's index. Changes of the chooser, the check
 * box or the area's size end in LayOutWindows, which decides what is visible and where. ShowAll is
 * shared by all panes, and a pane takes over a change made elsewhere in SetTime.
 */
#include "workstation/cameras/windows/video_pane.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QEvent>

#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/windows/camera_window.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr int kCameraWindowGap = 2;
constexpr int kLeastChooserWidth = 64;  // for "#24" and the arrow

struct CameraGrid {
  int columns = 1;
  QSize cell{0, 0};
};

// The grid in which so many images of one shape are the largest.
CameraGrid FindLargestGrid(int count, QSize image, QSize room) {
  const auto share = [](int length, int parts) {
    // The gap is added once because n parts have only n - 1 gaps between them: 100 pixels for 3
    // parts give 102 / 3 - 2 = 32, and 3 * 32 + 2 * 2 = 100. The result is at least 1, even in a
    // room that is too small.
    return std::max((length + kCameraWindowGap) / parts - kCameraWindowGap, 1);
  };
  CameraGrid best;
  // Four images of 400 by 300 in a room of 800 by 600 become 197 wide in one column, 398 in two,
  // 265 in three and 198 in four, so two columns win.
  for (int columns = 1; columns <= count; ++columns) {
    const int rows = (count + columns - 1) / columns;
    const QSize cell =
        image.scaled(share(room.width(), columns), share(room.height(), rows), Qt::KeepAspectRatio);
    // The cells share one shape, so the width alone tells which is larger. On a tie the grid with
    // fewer columns stays.
    if (cell.width() > best.cell.width()) best = {columns, cell};
  }
  return best;
}

}  // namespace

CVideoPane::CVideoPane()
    : area_(new QWidget),
      hint_(MakeEmptyHint("No cameras are in use: Cameras > Select...")),
      bar_(new QWidget),
      show_all_(new QCheckBox("Show All")),
      chosen_(new QComboBox) {
  setObjectName("video-pane");
  setAutoFillBackground(true);
  hint_->setParent(area_);
  area_->installEventFilter(this);
  show_all_->setObjectName(QString::number(kShowAllBox));
  show_all_->setChecked(ShowAll);
  chosen_->setObjectName("chosen-camera");
  chosen_->setAccessibleName("Camera");
  chosen_->setToolTip("The camera that is shown alone");
  chosen_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  chosen_->setMaximumWidth(6 * Theme::kControlHeight);

  auto* const line = new QHBoxLayout(bar_);
  line->setContentsMargins(Theme::kControlGap, Theme::kStep, Theme::kStep, Theme::kStep);
  line->setSpacing(Theme::kControlGap);
  line->addWidget(show_all_);
  line->addWidget(chosen_, 1);
  line->addStretch();
  auto* const column = new QVBoxLayout(this);
  column->setSizeConstraint(QLayout::SetNoConstraint);  // the splitter may close the pane
  column->setContentsMargins({});
  column->setSpacing(0);
  column->addWidget(area_, 1);
  column->addWidget(bar_);

  connect(show_all_, &QCheckBox::toggled, this, &CVideoPane::SetShowAll);
  connect(chosen_, &QComboBox::currentIndexChanged, this, &CVideoPane::LayOutWindows);
  // Unlike currentIndexChanged, activated comes only from the user's hand in the chooser. Clicks
  // on a window and rebuilding the list therefore leave ShowAll alone.
  connect(chosen_, &QComboBox::activated, this, [this] { SetShowAll(false); });
  LayOutWindows();
}

void CVideoPane::CreateCameraWindows() {
  // Must be read before DestroyWindows empties the chooser; it brings the same camera back after
  // rebuilding.
  const QVariant chosen_serial = chosen_->currentData();
  DestroyWindows();
  for (int slot = 0; const auto camera = DocGetCamera(slot); ++slot) {
    if (camera->IsVirtual()) continue;
    // The slot counts virtual cameras too, the index doesn't: with a virtual camera in slot 1,
    // slot 2 gets index 1.
    const int index = static_cast<int>(windows_.size());
    auto* const window = new CCameraWnd(camera, slot, index, area_);
    window->on_click = [this, index] { chosen_->setCurrentIndex(index); };
    window->on_double_click = [this] { SetShowAll(!ShowAll); };
    window->Refresh();
    windows_.push_back(window);
    chosen_->addItem(QString("#%1").arg(camera->number), camera->GetId());
  }
  // findData gives -1 for a camera that is gone, and the first one is chosen instead.
  chosen_->setCurrentIndex(std::max(chosen_->findData(chosen_serial), 0));
  // Needed even so, because an unchanged index sends no signal and the windows added last would
  // have no place yet.
  LayOutWindows();
}

void CVideoPane::DestroyWindows() {
  // windows_ is emptied before anything is deleted, and clearing the chooser calls LayOutWindows,
  // which must not meet deleted windows.
  qDeleteAll(std::exchange(windows_, {}));
  chosen_->clear();
  LayOutWindows();
}

bool CVideoPane::SetTime(float /*time*/) {
  if (isVisible()) DocLoadPlayedFrames();
  // If another pane switched ShowAll, this sends toggled and so lays the windows out anew;
  // otherwise nothing happens.
  show_all_->setChecked(ShowAll);
  for (CCameraWnd* const window : windows_) window->Refresh();
  return true;
}

int CVideoPane::GetBestWidth(int height, int most) const {
  if (windows_.empty()) return 0;
  // What the bar needs in one line is taken off the height. The grid counts all windows, even
  // while one is shown alone.
  const QSize room(most, height - Theme::kControlHeight - 2 * Theme::kStep);
  const CameraGrid grid =
      FindLargestGrid(static_cast<int>(windows_.size()), windows_.front()->GetImageSize(), room);
  const int images_width = grid.columns * (grid.cell.width() + kCameraWindowGap) - kCameraWindowGap;
  return std::max(images_width, show_all_->sizeHint().width() + 2 * Theme::kControlGap);
}

void CVideoPane::RedrawWindows(int camera) {
  for (int i = 0; i < std::ssize(windows_); ++i) {
    if (camera != -1 && camera != i) continue;
    windows_[i]->Refresh();
    windows_[i]->update();
  }
}

void CVideoPane::ClearImageModes(int camera) {
  SetCameraImageMode(camera, false);
  RedrawWindows(camera);
}

void CVideoPane::SetShowAll(bool on) {
  ShowAll = on;
  show_all_->setChecked(on);
  LayOutWindows();
}

bool CVideoPane::eventFilter(QObject* /*watched*/, QEvent* event) {
  if (event->type() == QEvent::Resize) {
    LayOutBar();
    LayOutWindows();
  }
  // The area still has to handle the event itself.
  return false;
}

void CVideoPane::LayOutBar() {
  auto* const line = static_cast<QBoxLayout*>(bar_->layout());
  const QMargins margins = line->contentsMargins();
  const int needed = margins.left() + show_all_->sizeHint().width() + line->spacing() +
                     kLeastChooserWidth + margins.right();
  // Depends on the pane's width alone, so the area's resize that a taller bar causes leads to the
  // same direction again.
  line->setDirection(width() < needed ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
}

void CVideoPane::LayOutWindows() {
  hint_->setGeometry(area_->rect());
  hint_->setVisible(windows_.empty());
  bar_->setEnabled(!windows_.empty());

  std::vector<CCameraWnd*> shown;
  for (int i = 0; i < std::ssize(windows_); ++i) {
    const bool is_shown = ShowAll || i == chosen_->currentIndex();
    windows_[i]->setVisible(is_shown);
    if (is_shown) shown.push_back(windows_[i]);
  }
  if (shown.empty()) return;

  const int count = static_cast<int>(shown.size());
  const CameraGrid grid = FindLargestGrid(count, shown.front()->GetImageSize(), area_->size());
  const QSize pitch = grid.cell + QSize(kCameraWindowGap, kCameraWindowGap);
  // Centres the grid. In an area 500 wide, two columns of 200 have a pitch of 202, and (502 - 404)
  // / 2 = 49 remains on either side.
  const int left = (area_->width() + kCameraWindowGap - grid.columns * pitch.width()) / 2;
  for (int i = 0; i < count; ++i) {
    const QPoint corner(left + i % grid.columns * pitch.width(), i / grid.columns * pitch.height());
    shown[i]->setGeometry({corner, grid.cell});
  }
}
