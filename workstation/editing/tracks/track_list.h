#pragma once

#include <QTreeWidget>
#include <functional>
#include <memory>
#include <vector>

class CGraphWnd;
class QMenu;

// The current take's trajectories with a check box each; a row is a line of the graph. A checked
// one is shown in the graph, counts as shown for the edits and searches, and has its marker
// selected in the scene.
class TrackList : public QTreeWidget {
 public:
  explicit TrackList(CGraphWnd& graph);

  std::function<void()> shown_tracks_changed;

  // List and graph begin anew, with nothing checked.
  void Fill();
  QStringList GetNames() const;
  bool IsChecked(int row) const;
  std::vector<int> GetChecked() const;
  // Of all rows for one below 0.
  void SetListItemState(int row, bool checked);
  // For a marker that is being picked in the scene, and so gets its selection there.
  void FollowPick(int row, bool checked);

  // "Tracks"; an action's object name is its id.
  std::unique_ptr<QMenu> MakeMenu();

  QSize sizeHint() const override { return {168, 0}; }

 protected:
  void contextMenuEvent(QContextMenuEvent* event) override;
  void selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) override;

 private:
  bool IsLabelled(int row) const { return row < labelled_count_; }
  void OnItemChanged(int row);
  void SelectMarker(int row, bool selected);

  CGraphWnd& graph_;
  int labelled_count_ = 0;
  bool is_following_pick_ = false;
  bool shows_trajectories_ = false;  // in the scene; else a recording's markers are selected there
};
