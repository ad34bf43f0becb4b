#pragma once

#include <vector>

#include "workstation/ui/panes.h"

class CCameraWnd;
class QCheckBox;
class QComboBox;
class QLabel;

// The windows of all physical cameras in a grid, or the chosen one alone. A click chooses a window,
// a double click switches between the two. There may be several panes.
class CVideoPane : public CameraPane {
 public:
  static constexpr int kShowAllBox = 1036;
  // Of all panes; each follows with its next frame.
  static inline bool ShowAll = true;

  CVideoPane();

  void CreateCameraWindows() override;
  void DestroyWindows() override;
  // The windows show the document's current frame: the newest one, or that at which the take
  // stands.
  bool SetTime(float time) override;
  int GetBestWidth(int height, int most) const override;

  // A camera is given by its place among the physical ones, -1 for all.
  void RedrawWindows(int camera);
  void ClearImageModes(int camera);
  const std::vector<CCameraWnd*>& GetWindows() const { return windows_; }

 private:
  bool eventFilter(QObject* watched, QEvent* event) override;
  void SetShowAll(bool on);
  // In a narrow pane the chooser goes below the check box.
  void LayOutBar();
  void LayOutWindows();

  QWidget* const area_;
  QLabel* const hint_;
  QWidget* const bar_;
  QCheckBox* const show_all_;
  QComboBox* const chosen_;
  std::vector<CCameraWnd*> windows_;
};
