#pragma once

#include <initializer_list>
#include <utility>

#include "workstation/ui/form_rows.h"

class CGraphWnd;
class CTimeFrameBar;
class TrackList;

// What the tool windows work with.
struct TrackEditorParts {
  CTimeFrameBar& bar;
  CGraphWnd& graph;
  TrackList& list;
};

// A tool window of the track editor. Only its close box ends it, never Enter or Escape.
//
// The list and the graph own which tracks, axes and frames the user means. A window may have a
// choice of its own, which holds until the editor tells it that theirs has changed.
class TrackToolDlg : public Form {
 public:
  // Opens it, or brings it to the front.
  void CreateTool();

  // What the editor tells all windows that are open.

  // The trajectories are other ones now.
  void FollowTake();
  virtual void FollowShownTracks() {}
  virtual void FollowShownAxes() {}
  // Samples have been selected in the graph.
  virtual void FollowSelection() {}
  // A trajectory has changed.
  virtual void FollowEdit() {}
  virtual void FollowFrame() {}
  // Models have come, gone or changed.
  virtual void FollowModels() {}
  // The timeline has got another end, as it does after a change of take.
  virtual void FollowTimeline() {}
  // There may be something to undo now, or nothing any more.
  void EnableUndo();

 protected:
  static constexpr int kUndoButton = 1502;

  TrackToolDlg(int id, const QString& title, TrackEditorParts editor)
      : Form(id, title), editor_(editor) {}

  // When the window opens, and whenever the trajectories are other ones.
  virtual void ReadTake() = 0;

  // A button that first takes over what is just being typed.
  FormRows::Action StoringButton(int id, const QString& text, FormRows::Handler run);
  static FormRows::Action UndoButton();
  // For a field that decides whether a button can be pressed: the button mustn't wait for the Enter
  // that it makes needless.
  static void ApplyWhileTyping(QSpinBox* field);
  void SetToolTips(std::initializer_list<std::pair<int, const char*>> tips);
  // Keeps a field for a frame, and its value, inside the timeline.
  void LimitToTimeline(int id, int& frame);

  const TrackEditorParts editor_;

 private:
  void OnInitDialog() final;
  void MoveOffTheGraph();
};
