#pragma once

#include <QWidget>
#include <memory>
#include <string>

#include "workstation/shell/timeline/timeline.h"
#include "workstation/shell/timeline/timeline_editor.h"
#include "workstation/ui/controls/timeline_access.h"

class CCustomButton;
class CCustomSliderCtrl;
class FigureLabel;
class QBoxLayout;
class QCheckBox;
class QGridLayout;
class QSpinBox;
enum class SwapSearch : int;

// A view of the timeline: a slider over the frames of the current take, and the buttons that play
// it. There may be several, as in the main window and in a wizard; they always show the same. A
// control's object name is its id.
class CTimeFrameBar : public QWidget, public TimelineAccess {
 public:
  explicit CTimeFrameBar(QWidget* parent = nullptr);
  ~CTimeFrameBar() override;

  // See Timeline::Restart.
  void UpdateBar();

  void TogglePlayback(PlayDirection direction) override;
  void Step(PlayDirection direction) override;
  void OnStepForward() { Step(PlayDirection::kForward); }
  void OnStepBackward() { Step(PlayDirection::kBackward); }

  CCustomSliderCtrl& GetSlider() { return *slider_; }
  // For a bar outside the main window.
  void HideTrajectorizeButton();

  // --- The editor; without one these do nothing ---

  // Once. It is closed at first.
  void SetEditor(std::unique_ptr<TimelineEditor> editor);
  TimelineEditor* GetEditor() const { return editor_.get(); }
  bool IsEditorShown() const { return is_editor_shown_; }
  void OnToggleEditor();
  void CloseEditor();
  void FillMarkerList();
  // See CCustomSliderCtrl::SetViewChecked. Returns whether the editor is shown.
  bool SetViewRange(int first, int last, bool strict);
  // Narrows the slider's view to so many frames.
  void ZoomAroundCurrentFrame(int frames);

  // --- Searching the labelled trajectories; the view centres on what is found ---

  // To the frame in front of a gap of a shown trajectory, if there is one.
  void GoToNextGap();
  void GoToPreviousGap();
  static bool HasNextGap();
  static bool HasPreviousGap();
  // To the frame at which two trajectories have changed places. Without one in the timeline's range
  // to the last or the first frame, and both are -1. See C3DTrackStreamArray::FindNextSwap.
  void FindNextSwap(SwapSearch mode, int& track_a, int& track_b);
  void FindPreviousSwap(SwapSearch mode, int& track_a, int& track_b);

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

 private:
  enum Row { kEditorRow, kSliderRow, kControlRow, kSpareRow };

  // time_frame_bar_layout.cpp
  void LayOutControls();
  QSpinBox* AddNumber(QBoxLayout* line, int id, const char* label, const char* tool_tip);
  void AddButtons(QBoxLayout* line);
  QWidget* MakeFrameDisplay();

  void ConnectControls();
  void FollowTimeline();
  // False at the end, where it doesn't loop.
  bool Advance(PlayDirection direction, int frames);
  void OnRangeEntered(bool is_start);
  void GoToSwap(int frame, int& track_a, int& track_b);
  void OnTrajectorize();
  bool HandleArrowKey(const QKeyEvent& event);

  void ShowPlayback();
  void ShowRange();
  void ShowSliderRange();
  void ShowFrame();
  void ShowEditor(bool shown);

  Timeline& timeline_ = Timeline::Get();
  QGridLayout* const grid_;
  CCustomSliderCtrl* const slider_;
  CCustomButton* play_forward_ = nullptr;
  CCustomButton* play_backward_ = nullptr;
  CCustomButton* trajectorize_ = nullptr;
  FigureLabel* frame_number_ = nullptr;
  FigureLabel* time_code_ = nullptr;
  QSpinBox* start_ = nullptr;
  QSpinBox* end_ = nullptr;
  QSpinBox* speed_ = nullptr;
  QCheckBox* loop_ = nullptr;
  QCheckBox* loop_visible_ = nullptr;

  std::unique_ptr<TimelineEditor> editor_;
  bool is_editor_shown_ = false;
};

// "00:01:30:50": minutes, which never become hours, seconds and hundredths.
std::string FormatTimelineTime(int frame, int frames_per_second);
