#pragma once

#include <QWidget>

#include "workstation/editing/tracks/draw_track_dialog.h"
#include "workstation/editing/tracks/fill_gap_dialog.h"
#include "workstation/editing/tracks/fix_swap_dialog.h"
#include "workstation/editing/tracks/graph_window.h"
#include "workstation/editing/tracks/label_track_dialog.h"
#include "workstation/editing/tracks/smooth_dialog.h"
#include "workstation/editing/tracks/track_list.h"
#include "workstation/shell/timeline/timeline_editor.h"
#include "workstation/ui/command_hub.h"
#include "workstation/view3d/selection/surroundings.h"

// The track editor above the timeline: a tool bar over the graph, the list of trajectories beside
// them, and five tool windows. The edits themselves are in document/tracks; they come back here, as
// Undo does, through the host's ShowTrack.
class CEditorDlg : public TimelineEditor, private MarkerList {
 public:
  explicit CEditorDlg(CTimeFrameBar& bar);
  ~CEditorDlg() override;

  CGraphWnd& GetGraph() { return graph_; }
  TrackList& GetList() { return list_; }
  // Those of its tool bar.
  CommandHub& GetCommands() { return commands_; }

  QWidget* GetGraphPanel() override { return &panel_; }
  QWidget* GetMarkerList() override { return &list_; }
  void Reload() override;
  void FillMarkerList() override { Reload(); }
  void ShowTracks(int track) override;
  void FollowModels() override { Tell(&TrackToolDlg::FollowModels); }
  void SetCurrentFrame(int frame) override;
  void SetFrameRange(int first, int last) override;

 private:
  void SetListItemState(int row, bool checked) override { list_.FollowPick(row, checked); }
  void ClearListItemStates() override { list_.SetListItemState(-1, false); }
  std::optional<HoveredTrack> GetHoveredTrack() const override;

  // All tool windows that are open.
  void Tell(void (TrackToolDlg::*change)());
  void HandleGraphCommands();
  void HandleToolCommands();
  void LayOutPanel();

  CommandHub commands_;
  QWidget panel_;
  CGraphWnd graph_;
  TrackList list_{graph_};
  const TrackEditorParts parts_;
  CFillGapDlg fill_gap_{parts_};
  CFixSwapDlg fix_swap_{parts_};
  CSmoothDlg smooth_{parts_};
  CLabelTrackDlg label_{parts_};
  CDrawTrackDlg draw_{parts_};
  int timeline_end_ = 0;
};
