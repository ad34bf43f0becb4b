/*
 * Shows one row with a check box for each track and carries every change of a check box on to the
 * shown tracks, the graph and the scene's selection. Menu actions, FollowPick and clicks all just
 * set a check state; Qt's itemChanged then leads to OnItemChanged, which does the rest. Fill goes
 * round that path, as it resets the list, the shown state and the graph directly. Row numbers tie
 * the parts together: a row is the graph's line number, and row + 1 is the marker's id in the
 * scene.
 */
#include "workstation/editing/tracks/track_list.h"

#include <QContextMenuEvent>
#include <QMenu>
#include <QScopedValueRollback>
#include <utility>

#include "workstation/data/trajectories/track_stream.h"
#include "workstation/document/tracks/track_lists.h"
#include "workstation/doors/doc.h"
#include "workstation/editing/tracks/graph_window.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"
#include "workstation/view3d/objects/scene_state.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"

namespace {

// Highlighted means Qt's selection of rows, which is separate from their check boxes.
enum class TrackRows { kHighlighted, kAll, kLabelled, kUnlabelled };

// One that selects also unchecks all other rows; one that unselects leaves them alone.
struct TrackMenuEntry {
  int id;
  const char* text;
  TrackRows rows;
  bool selects;
};
constexpr TrackMenuEntry kTrackMenu[] = {
    {33151, "Select &Highlighted", TrackRows::kHighlighted, true},
    {33152, "Unselec&t Highlighted", TrackRows::kHighlighted, false},
    {33153, "&Select All", TrackRows::kAll, true},
    {33154, "&Unselect All", TrackRows::kAll, false},
    {33155, "Select All &Labeled", TrackRows::kLabelled, true},
    {33156, "Select All U&nlabeled", TrackRows::kUnlabelled, true},
    {33157, "Unselect All L&abeled", TrackRows::kLabelled, false},
    {33158, "Unselect All Unla&beled", TrackRows::kUnlabelled, false},
};

}  // namespace

TrackList::TrackList(CGraphWnd& graph) : graph_(graph) {
  setObjectName("1173");
  setAccessibleName("Trajectories");
  setToolTip("Show/Hide trajectories graph");
  setHeaderLabel("Marker");
  setRootIsDecorated(false);
  setUniformRowHeights(true);
  setSelectionMode(ExtendedSelection);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Ignored);
  // Qt emits this for changes made by code as well as for clicks, so SetListItemState needs no
  // calls of its own to graph or scene.
  connect(this, &QTreeWidget::itemChanged, this,
          [this](QTreeWidgetItem* item) { OnItemChanged(indexOfTopLevelItem(item)); });
}

void TrackList::Fill() {
  // Markers of another take, or of a recording, would pass for those of the trajectories.
  const bool showed_trajectories = std::exchange(shows_trajectories_, DocIs3DDataActive());
  // When neither the old nor the new state is one of trajectories, the selected markers belong to
  // a recording and stay selected.
  if (showed_trajectories || shows_trajectories_) {
    for (const int32_t id : GetSelectedMarkerIds()) SelectMarker(id - 1, false);
  }
  labelled_count_ = 0;
  clear();
  QList<QTreeWidgetItem*> items;
  // clear() emits no itemChanged for the rows it removes, so the shown state has to be reset here.
  SetTrackShown(-1, false);
  for (const ListedTrack& track : ListTracks()) {
    // An item that isn't in the tree yet emits no itemChanged, so setting its check state here
    // doesn't run OnItemChanged.
    items << new QTreeWidgetItem(QStringList(ToQt(track.name)));
    items.back()->setCheckState(0, Qt::Unchecked);
    items.back()->setSizeHint(0, {0, Theme::kIconSize + Theme::kStep});
    // IsLabelled merely compares a row with this count, so it relies on ListTracks naming the
    // labelled tracks first.
    labelled_count_ += track.is_labelled;
  }
  addTopLevelItems(items);
  graph_.ResetGraph(topLevelItemCount());
}

QStringList TrackList::GetNames() const {
  QStringList names;
  for (int row = 0; row < topLevelItemCount(); ++row) names << topLevelItem(row)->text(0);
  return names;
}

bool TrackList::IsChecked(int row) const {
  const QTreeWidgetItem* const item = topLevelItem(row);
  return item != nullptr && item->checkState(0) == Qt::Checked;
}

std::vector<int> TrackList::GetChecked() const {
  std::vector<int> rows;
  for (int row = 0; row < topLevelItemCount(); ++row) {
    if (IsChecked(row)) rows.push_back(row);
  }
  return rows;
}

// Each row whose state really changes runs OnItemChanged at once. A row past the end is ignored.
void TrackList::SetListItemState(int row, bool checked) {
  if (row < 0) {
    for (int each = 0; each < topLevelItemCount(); ++each) SetListItemState(each, checked);
  } else if (QTreeWidgetItem* const item = topLevelItem(row)) {
    item->setCheckState(0, checked ? Qt::Checked : Qt::Unchecked);
  }
}

void TrackList::FollowPick(int row, bool checked) {
  // itemChanged is handled before SetListItemState returns, so OnItemChanged still finds the flag
  // set and leaves the scene's selection to the pick.
  const QScopedValueRollback following(is_following_pick_, true);
  SetListItemState(row, checked);
}

void TrackList::OnItemChanged(int row) {
  const bool checked = IsChecked(row);
  if (checked) scrollToItem(topLevelItem(row));
  SetTrackShown(row, checked);
  graph_.ShowLine(row, checked);
  // Called last of the three, so that the listener finds shown state and graph already up to date.
  if (shown_tracks_changed) shown_tracks_changed();
  if (IsLabelled(row) && !is_following_pick_) SelectMarker(row, checked);
}

// A click in the scene may have taken the marker's selection away since its row was checked.
void TrackList::selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) {
  QTreeWidget::selectionChanged(selected, deselected);
  // Highlighting a labelled row brings its marker's selection back in line with its check box.
  // Rows that lose their highlight change nothing in the scene.
  for (const QModelIndex& index : selected.indexes()) {
    if (IsLabelled(index.row())) SelectMarker(index.row(), IsChecked(index.row()));
  }
}

void TrackList::SelectMarker(int row, bool selected) {
  // The markers of a recording have ids of their own.
  if (selected && !DocIs3DDataActive()) return;
  CSelectList& selection = GetSelectList();
  // Ids count from 1: row 0 is marker 1. Fill does the reverse with id - 1.
  const int32_t id = row + 1;
  const int entry = selection.FindById(SceneItemType::k3DMarker, id);
  if (!selected) {
    selection.RemoveAt(entry);
  } else if (entry < 0) {
    // Keeps its initial value when the track has no sample at the current frame; the marker is
    // selected all the same. A marker that is already in the selection isn't added twice.
    CVector3 position;
    LookAtTrack(row, [&](const C3DTrackStream& track) {
      if (const C3DTrack* const sample = track.GetCurrentTrack()) position = sample->position;
    });
    selection.Add(CSelectObject::OfMarker(C3DMarker(id, position)));
  }
  GetToolPane().SetBlinking(selection.GetCount() > 0);
  SceneDirty = true;
}

std::unique_ptr<QMenu> TrackList::MakeMenu() {
  auto menu = std::make_unique<QMenu>("Tracks");
  for (const TrackMenuEntry& entry : kTrackMenu) {
    QAction* const action = menu->addAction(entry.text, this, [this, entry] {
      for (int row = 0; row < topLevelItemCount(); ++row) {
        // For "Select All Labeled", an unlabelled row gives true == false, so it isn't meant and
        // the line below unchecks it. For "Unselect All Labeled" the same row is skipped and keeps
        // its state.
        const bool is_meant = entry.rows == TrackRows::kHighlighted
                                  ? topLevelItem(row)->isSelected()
                                  : entry.rows == TrackRows::kAll ||
                                        (entry.rows == TrackRows::kLabelled) == IsLabelled(row);
        if (entry.selects || is_meant) SetListItemState(row, entry.selects && is_meant);
      }
    });
    action->setObjectName(QString::number(entry.id));
  }
  return menu;
}

// The temporary menu lives until the end of this statement, and exec() returns only after the menu
// has closed, so the chosen action can still run.
void TrackList::contextMenuEvent(QContextMenuEvent* event) { MakeMenu()->exec(event->globalPos()); }
