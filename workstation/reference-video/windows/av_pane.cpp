/*
 * Shows the scene's video sources as a list with check marks, the chosen camera's settings, and a
 * row of windows with the open videos. The document decides which source is in use: a click on a
 * check mark only asks it for a change, and ShowChecks then draws the marks from its answer. List
 * items hold a kind and an index instead of a pointer, and SourceOf looks the source up each time.
 * Code that changes the list blocks its signals, since they would otherwise be taken for the
 * user's clicks.
 */
#include "workstation/reference-video/windows/av_pane.h"

#include <QBoxLayout>
#include <QContextMenuEvent>
#include <QListWidget>
#include <QMenu>
#include <QSignalBlocker>
#include <algorithm>

#include "workstation/cameras/recording.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/reference-video/source_settings.h"
#include "workstation/reference-video/windows/av_wnd.h"
#include "workstation/ui/controls/property_grid.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr int kSettingsWidth = 300;  // pixels, for the longest caption and choice
constexpr int kListHeight = 250;
constexpr int kKindRole = Qt::UserRole;
constexpr int kIndexRole = Qt::UserRole + 1;
enum ListedKind : int { kListedCamera = 1, kListedFile = 2 };

// The rows get the addresses of the source's own fields, not copies. The constructor recognises
// the field of view by its caption, so that text has to be the same in both places.
void FillSettings(PropertyItem& category, CAVSource& source) {
  category
      .AddChoice("Display Style", &source.style.display,
                 {{"Raw", FrameStyle::kRaw},
                  {"Contours", FrameStyle::kContours},
                  {"Raw + Contours", FrameStyle::kRawAndContours},
                  {"Threshold", FrameStyle::kThreshold}})
      .SetDescription("Processing options for the raw video data.");
  category.AddInteger("Threshold", &source.style.threshold)
      .SetSlider(0, 255)
      .SetDescription("Values below Threshold are truncated to 0.");
  category.AddInteger("MinContourSize", &source.style.minimum_contour_size)
      .SetSlider(0, 200)
      .SetDescription("Contours smaller MinContourSize are filtered out.");
  category.AddDecimal("ViewPlaneDistance", &source.view_plane_distance)
      .SetSlider(0, 3000)
      .SetUnit("mm")
      .SetDescription("Physical distance ( in mm ) from camera to view plane (e.g. face).");
  category.AddDecimal("FieldOfView", &source.field_of_view, "%0.3f")
      .SetSlider(0, 180)
      .SetUnit("°")
      .SetDescription("Field Of View (or View Angle) (degrees).")
      .SetReadOnly(source.IsFile());
  category.AddSpin("X offset", &source.x_offset, "%0.3f")
      .SetUnit("m")
      .SetDescription("X offset of video plane (in world coords).");
  category.AddDecimal("Y offset", &source.y_offset, "%0.3f")
      .SetSlider(-20, 20)
      .SetUnit("m")
      .SetDescription("Y offset of video plane (in world coords).");
  category.AddDecimal("Z offset", &source.z_offset, "%0.3f")
      .SetSlider(-20, 20)
      .SetUnit("m")
      .SetDescription("Z offset of video plane (in world coords).");
  category.AddDecimal("Opacity", &source.opacity, "%0.3f")
      .SetDescription("Opacity of the displayed video image in the 3D view.");
  category.AddButton("Reset", "Reset");
}

}  // namespace

CAVPane::CAVPane()
    : commands_(this),
      settings_panel_(new QWidget),
      list_(new QListWidget),
      grid_(new PropertyGrid),
      video_area_(new QWidget),
      video_row_(new QHBoxLayout(video_area_)),
      hint_(MakeEmptyHint("No video is open: right-click here and choose Show Properties")) {
  setObjectName("video-source-pane");
  setWindowTitle("DV Camera Window");
  setAutoFillBackground(true);
  list_->setObjectName("video-sources");
  list_->setAccessibleName("Video sources");
  list_->setTextElideMode(Qt::ElideLeft);  // a path ends with what tells files apart
  list_->setFixedHeight(kListHeight);
  grid_->setObjectName("video-settings");
  grid_->SetDivider(0.55);

  // Widgets made without a parent get one when they are added to a layout that belongs to a
  // widget, and are deleted along with it.
  auto* const column = new QVBoxLayout(settings_panel_);
  column->setContentsMargins({});
  column->setSpacing(Theme::kControlGap);
  column->addWidget(list_);
  column->addWidget(grid_, 1);
  settings_panel_->setFixedWidth(kSettingsWidth);
  settings_panel_->hide();
  video_row_->setContentsMargins({});
  video_row_->setSpacing(0);
  video_row_->addWidget(hint_);
  auto* const row = new QHBoxLayout(this);
  row->setContentsMargins({});
  row->addWidget(settings_panel_);
  row->addWidget(video_area_, 1);

  connect(list_, &QListWidget::itemChanged, this, &CAVPane::OnItemChecked);
  connect(list_, &QListWidget::currentRowChanged, this, &CAVPane::ShowSettings);
  // Of these settings a project keeps only this one.
  connect(grid_, &PropertyGrid::ValueChanged, this, [](const PropertyItem* row) {
    if (row->GetCaption() == "FieldOfView") CurrentDocument().SetModifiedFlag(true);
  });
  commands_.Handle(
      Command::kShowVideoProperties,
      [this] {
        // isHidden tells the panel's own state. isVisible would also be false while the whole pane
        // is out of sight, and the command would then show the wrong state.
        const bool shows = settings_panel_->isHidden();
        settings_panel_->setVisible(shows);
        const int margin = shows ? Theme::kControlGap : 0;
        // The margin is there only beside the settings; without them the video reaches the edges
        // of the pane.
        layout()->setContentsMargins(margin, margin, margin, margin);
      },
      [this](CommandState& state) {
        state.checked = !settings_panel_->isHidden();
        // Opening a source closes another, whose recording would end.
        list_->setEnabled(Recording::Get().IsKept());
      });
  commands_.GetAction(Command::kShowVideoProperties);  // from now on it is updated
}

CAVPane::~CAVPane() {
  // Left to Qt, the windows would be deleted as children after this class's members are gone. The
  // list is emptied first, so that nobody finds a window in it that is being destroyed.
  for (CAVWnd* const window : std::exchange(windows_, {})) delete window;
}

// --- Sources ---

bool CAVPane::HasWindow(const CAVSource& source) const {
  // Sources are compared by address, so two with the same name stay apart; IsSourceChecked goes by
  // the name instead.
  return std::ranges::count(windows_, &source, &CAVWnd::GetSource) > 0;
}

bool CAVPane::ShowSource(CAVSource& source) {
  if (HasWindow(source)) return false;
  // The window needs shared ownership, but the caller has only a reference, so the matching
  // pointer is looked for among the document's sources. A source that isn't there gets no window.
  for (const std::shared_ptr<CAVSource>& known : ListVideoSources()) {
    if (known.get() != &source) continue;
    auto* const window = new CAVWnd(source.GetName());
    video_row_->addWidget(window, 1);
    // Only a window whose source has opened gets into windows_. One that fails is deleted at once,
    // which also takes it out of the row.
    if (!window->OpenSource(known)) {
      delete window;
      return false;
    }
    windows_.push_back(window);
    hint_->hide();
    ShowChecks();
    return true;
  }
  return false;
}

void CAVPane::CloseSource(CAVSource& source) {
  const auto window = std::ranges::find(windows_, &source, &CAVWnd::GetSource);
  if (window == windows_.end()) return;
  CAVWnd* const doomed = *window;
  // The window leaves the list before it is deleted, so that HasWindow doesn't come upon it
  // meanwhile.
  windows_.erase(window);
  delete doomed;
  hint_->setVisible(windows_.empty());
  ShowChecks();
}

bool CAVPane::IsSourceChecked(const std::string& name) const {
  return std::ranges::count(windows_, name, &CAVWnd::GetSourceName) > 0;
}

// --- The list ---

std::shared_ptr<CAVSource> CAVPane::SourceOf(const QListWidgetItem& item) const {
  // The result is null when the document no longer has a source at this index, so callers have to
  // check it.
  const int index = item.data(kIndexRole).toInt();
  if (item.data(kKindRole).toInt() == kListedFile) return DocGetSceneAVFile(index);
  return DocGetSceneAVCamera(index);
}

void CAVPane::RefreshSourceList() {
  const int selected = list_->currentRow();
  {
    const QSignalBlocker quiet(list_);
    list_->clear();
    // Cameras and files are counted separately, because the document numbers them separately: two
    // cameras and a file get 0, 1 and 0.
    for (int cameras = 0, files = 0; const auto& source : ListVideoSources()) {
      auto* const item = new QListWidgetItem(ToQt(source->GetName()), list_);
      item->setToolTip(item->text());
      item->setSizeHint({0, list_->sizeHintForRow(list_->count() - 1)});  // as wide as the list
      item->setData(kKindRole, source->IsFile() ? kListedFile : kListedCamera);
      item->setData(kIndexRole, source->IsFile() ? files++ : cameras++);
    }
    // If row 3 was selected and three rows are left, row 2 is selected now. In an empty list, or
    // without a former selection, it stays -1. The signals are still blocked, so ShowSettings is
    // called below by hand.
    list_->setCurrentRow(std::min(selected, list_->count() - 1));
  }
  ShowChecks();
  ShowSettings();
}

void CAVPane::ShowChecks() {
  const QSignalBlocker quiet(list_);
  for (int row = 0; row < list_->count(); ++row) {
    QListWidgetItem& item = *list_->item(row);
    const std::shared_ptr<CAVSource> source = SourceOf(item);
    const bool is_in_use =
        source && (source == DocGetCurrentSceneAVCamera() || source == DocGetCurrentSceneAVFile());
    item.setCheckState(is_in_use ? Qt::Checked : Qt::Unchecked);
  }
}

void CAVPane::OnItemChecked(QListWidgetItem* item) {
  // The item has already changed its mark when this is called. A camera that is unchecked is given
  // up with index -1, and one that is checked is selected. If that fails, or if the item is a
  // file, ShowChecks puts the mark back to what the document says.
  const std::shared_ptr<CAVSource> source = SourceOf(*item);
  const bool is_camera = source && !source->IsFile();
  if (is_camera && item->checkState() == Qt::Unchecked) {
    DocSelectSceneAVCamera(-1);
  } else if (is_camera) {
    SelectVideoDevice(item->data(kIndexRole).toInt());
  }
  ShowChecks();  // files are opened from the assets
}

void CAVPane::ShowSettings() {
  QListWidgetItem* const item = list_->currentItem();
  const std::shared_ptr<CAVSource> source = item != nullptr ? SourceOf(*item) : nullptr;
  grid_->Rebuild([&] {
    // Files and an empty selection leave the grid without rows.
    if (source && !source->IsFile()) FillSettings(grid_->AddCategory("Settings"), *source);
  });
}

// --- The window ---

void CAVPane::showEvent(QShowEvent* event) {
  // Sources may have come or gone while the pane was hidden, so the list is filled anew each time
  // it is shown.
  RefreshSourceList();
  VideoSourcePane::showEvent(event);
}

void CAVPane::moveEvent(QMoveEvent* event) {
  for (CAVWnd* const window : windows_) window->Redraw();
  VideoSourcePane::moveEvent(event);
}

void CAVPane::contextMenuEvent(QContextMenuEvent* event) {
  auto* const menu = new QMenu(this);
  // popup returns at once, while the menu is still open, so the menu can't be a local object and
  // deletes itself when it closes.
  menu->setAttribute(Qt::WA_DeleteOnClose);
  constexpr Command kCommands[] = {Command::kShowVideoProperties};
  commands_.FillMenu(menu, kCommands);
  // A menu called by key has no click to open at, so it appears near the pane's upper left corner.
  const bool by_key = event->reason() == QContextMenuEvent::Keyboard;
  menu->popup(by_key ? mapToGlobal(QPoint(5, 5)) : event->globalPos());
}
