#pragma once

#include <QWidget>
#include <memory>
#include <string>

#include "workstation/shell/timeline/timeline_editor.h"
#include "workstation/shell/timeline/timer.h"
#include "workstation/ui/controls/timeline_access.h"

class CCustomButton;
class CCustomSliderCtrl;
class FigureLabel;
class QBoxLayout;
class QCheckBox;
class QGridLayout;
class QSpinBox;
enum class SwapSearch : int;

// The timeline: a slider over the frames of the current take, and the buttons that play it. Every
// move of the slider sets the document's playback time.
//
// There may be several bars, as in the main window and in a wizard. They are views of one timeline
// (base/timeline_values.h) and always show the same. A control's object name is its id.
class CTimeFrameBar : public QWidget, public TimelineAccess, private CTimer::Target {
 public:
  explicit CTimeFrameBar(QWidget* parent = nullptr);
  ~CTimeFrameBar() override;

  // --- The take ---

  // Stops playback. With `reset` the timeline begins anew with the data that is active: its range,
  // its rate, its first frame.
  void UpdateBar(bool reset);
  // Of all bars, for when models have come or gone: trajectorizing needs one.
  static void UpdateTrajectorizeButtons();
  // Makes the range reach that far, unless the take has a marked one.
  void ExtendRange(int frames);
  // Of all bars. The operator may choose a range up to `total`; one that is too short grows.
  static void SetFrameRange(int total, int first, int last);

  // --- Playback ---

  // Seeks there, and all bars show it. The slider that is being moved, if any, looks after itself.
  static void SetCurrentFrame(int frame, const CCustomSliderCtrl* moving_slider = nullptr);
  static void StopPlayback();
  void TogglePlayback(PlayDirection direction) override;
  void Step(PlayDirection direction) override;
  void OnStepForward() { Step(PlayDirection::kForward); }
  void OnStepBackward() { Step(PlayDirection::kBackward); }
  static bool IsPlaying();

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
  // To the frame at which two trajectories have changed places. Without one the timeline stays, and
  // both are -1. See C3DTrackStreamArray::FindNextSwap.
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
  void OnTimer(int id) override;
  // False at the end, where it doesn't loop.
  bool Advance(PlayDirection direction, int frames);
  void OnRangeEntered(bool is_start);
  void OnLoopClicked();
  void OnTrajectorize();
  bool HandleArrowKey(const QKeyEvent& event);

  static void ShowPlayback();  // in all bars
  void ShowRange();
  void ShowSliderRange();
  void ShowFrame();
  void ShowEditor(bool shown);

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
