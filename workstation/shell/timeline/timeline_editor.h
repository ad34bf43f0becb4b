#pragma once

class QWidget;

// The track editor, as the timeline bar that hosts it sees it. It steers the bar through that one's
// own operations and its slider.
class TimelineEditor {
 public:
  virtual ~TimelineEditor() = default;

  // The bar takes both over, and shows them only while the editor is open: the first above the
  // slider and just as wide, the second to the right of both. They end after the editor.
  virtual QWidget* GetGraphPanel() = 0;
  virtual QWidget* GetMarkerList() = 0;

  // The take may be another one, or none: graph and list begin anew.
  virtual void Reload() = 0;
  // The trajectories of the same take have changed.
  virtual void FillMarkerList() = 0;
  // The samples of one of them have.
  virtual void ShowTracks(int track) = 0;
  // Models have come, gone or changed.
  virtual void FollowModels() = 0;

  virtual void SetCurrentFrame(int frame) = 0;
  // The frames that the slider shows.
  virtual void SetFrameRange(int first, int last) = 0;
};
