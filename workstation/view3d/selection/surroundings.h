#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

class CCustomView;
class QString;
class QWidget;

// What the selection and the tools need of the windows around them. As they stand here, they do
// nothing: that is what answers while there is no such window. For the user interface's thread.

// The 3D pane.
class ToolPane {
 public:
  virtual ~ToolPane() = default;
  // While it is on, SelectionBlinkColour comes and goes. Every call begins a new period.
  virtual void SetBlinking(bool /*on*/) {}
  virtual void HideGizmos() {}
  // In the status strip.
  virtual void ShowToolMessage(const QString& /*text*/) {}
  virtual QWidget* GetActiveWidget() { return nullptr; }
  // Each window has its own.
  virtual std::vector<CCustomView*> GetCopiesOfCustomView(int32_t /*id*/) { return {}; }
  // From every window.
  virtual void DeleteCustomView(int32_t /*id*/) {}
};
ToolPane& GetToolPane();
// Null when it is gone.
void SetToolPane(ToolPane* pane);

// The timeline's list of markers. Its rows are the trajectories, then the unlabelled ones.
class MarkerList {
 public:
  struct HoveredTrack {
    int row = 0;
    std::string name;
  };

  virtual ~MarkerList() = default;
  virtual void SetListItemState(int /*row*/, bool /*checked*/) {}
  virtual void ClearListItemStates() {}
  // The one under the mouse in the track editor's graph.
  virtual std::optional<HoveredTrack> GetHoveredTrack() const { return {}; }
};
MarkerList& GetMarkerList();
// Null when it is gone.
void SetMarkerList(MarkerList* list);
