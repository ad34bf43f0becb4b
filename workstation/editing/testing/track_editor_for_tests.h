/*
 * Sets up a whole main window and offers the gestures of someone who edits tracks: commands, tool
 * windows, and mouse and key input on the graph. A test adds a take and calls ShowTake, or just
 * ShowRamp, which brings document, timeline and track list into step. PointOf then turns a track
 * and frame into a pixel for MoveMouse and DragAlong. Tool windows are found by title and their
 * controls by id.
 */
#pragma once

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QComboBox>
#include <QDialog>
#include <QTest>

#include "workstation/base/app_mode.h"
#include "workstation/base/testing/test_folder.h"
#include "workstation/base/timeline_values.h"
#include "workstation/document/mocap_doc.h"
#include "workstation/document/testing/tracks_for_tests.h"
#include "workstation/editing/tracks/track_editor.h"
#include "workstation/shell/bars/mode_bar.h"
#include "workstation/shell/frame/main_frame.h"
#include "workstation/shell/testing/parts_for_tests.h"
#include "workstation/shell/timeline/time_frame_bar.h"
#include "workstation/ui/testing/scripted_prompt.h"
#include "workstation/ui/testing/user_for_tests.h"
#include "workstation/view3d/selection/select_list.h"

// A main window in edit mode with the track editor open, before a user whose answers are laid out.
class TrackEditorTest : public testing::Test {
 protected:
  TrackEditorTest() {
    document_.OnNewDocument();
    SetAppMode(AppMode::kEdit);
    frame_.resize(1280, 800);
    frame_.show();
    frame_.GetModeBar().ShowEditor(true);
    // Lets the pending show and layout events through, as the mouse helpers depend on the graph's
    // size.
    QApplication::processEvents();
  }
  ~TrackEditorTest() override {
    // Selection and mode are shared by the whole program and would leak into the next test.
    GetSelectList().RemoveAll();
    SetAppMode(AppMode::kCapture);
  }

  // Plays the current take, with these tracks checked.
  void ShowTake(const std::vector<int>& rows) {
    DocPlay(PlayedData::k3D);
    DocFollowPlayedTake();  // as when the program is idle
    frame_.RefreshTimeline();
    bar_.SetViewRange(0, RangeEnd, false);
    // Only adds checks; rows checked before stay so.
    for (const int row : rows) list_.SetListItemState(row, true);
  }
  // The first of its three tracks has x = 0.01 * frame, and only x is shown.
  void ShowRamp(int frames) {
    AddRisingTake("ramp", frames, 100);
    // Replaces what AddRisingTake gave the first track: frame 50 gets x = 0.5, while y stays 1 and
    // z stays 2.
    ShapeTrack(0, [](float frame) { return CVector3{0.01F * frame, 1, 2}; });
    ShowTake({0});
    ShowOnlyX();
  }
  // Presses each command once, so it counts on y and z being shown beforehand.
  void ShowOnlyX() {
    PressTool(Command::kShowYTracks);
    PressTool(Command::kShowZTracks);
  }

  void PressTool(Command command) { editor_->GetCommands().GetAction(command)->trigger(); }
  QDialog* OpenTool(Command command, const QString& title) {
    PressTool(command);
    // A hidden window with the same title is passed over. Failing to find one throws, so callers
    // can use the result unchecked.
    for (QDialog* const window : bar_.findChildren<QDialog*>()) {
      if (window->isVisible() && window->windowTitle() == title) return window;
    }
    throw std::runtime_error("no such tool window");
  }
  template <typename Control = QWidget>
  static Control* Item(QWidget* window, int id) {
    // Controls carry their id as object name, so 1647 is looked up as "1647". The result is null
    // if there is none of that type.
    return window->findChild<Control*>(QString::number(id));
  }
  static void Press(QWidget* window, int id) { Item<QAbstractButton>(window, id)->click(); }
  static void Choose(QWidget* window, int id, const QString& text) {
    // Without this check a missing text would leave the old choice in place and the test would go
    // on with it.
    ASSERT_GE(Item<QComboBox>(window, id)->findText(text), 0) << text.toStdString();
    Item<QComboBox>(window, id)->setCurrentText(text);
  }

  // Where the graph has a track's x.
  QPoint PointOf(int track, int frame) const {
    const GraphScale& scale = graph_.GetScale();
    // Rounded up, or the pixel could lie left of the frame: 10.2 would become 10, where 11 is
    // wanted.
    return QPointF(std::ceil(scale.XOfFrame(frame)),
                   scale.YOfValue(Axis::kX, TrackAt(track).GetTrack(frame)->position.x))
        .toPoint();
  }
  // Over the graph's whole height.
  void DragBandOver(int first, int last) {
    const GraphScale& scale = graph_.GetScale();
    // Half a frame more on each side takes in both ends: frames 3 to 5 are dragged from 2.5 to
    // 5.5.
    DragMouse(&graph_, {scale.XOfFrame(first - 0.5), 0},
              {scale.XOfFrame(last + 0.5), graph_.height() - 1.0});
  }
  void MoveMouse(QPoint to, Qt::MouseButtons held = Qt::NoButton) {
    QMouseEvent event(QEvent::MouseMove, to, graph_.mapToGlobal(to), Qt::NoButton, held, {});
    QApplication::sendEvent(&graph_, &event);
  }
  void DragAlong(const std::vector<QPoint>& way) {
    // The way needs at least one point. The first move repeats the place of the press.
    QTest::mousePress(&graph_, Qt::LeftButton, {}, way.front());
    for (const QPoint point : way) MoveMouse(point, Qt::LeftButton);
    QTest::mouseRelease(&graph_, Qt::LeftButton, {}, way.back());
  }
  void DeleteSelected() {
    // Replaces all answers laid out before with the one for the question that deleting asks.
    user_.answers = {Answer::kYes};
    PressKey(&graph_, Qt::Key_Delete);
  }

  WindowParts MakeParts() {
    WindowParts parts = MakeQuietParts();
    parts.make_timeline_editor = [this](CTimeFrameBar& bar) {
      auto editor = std::make_unique<CEditorDlg>(bar);
      // The bar receives the editor itself; the fixture keeps just a pointer, valid while the
      // window lives.
      editor_ = editor.get();
      return editor;
    };
    return parts;
  }

  const TestFolder folder_;
  ScriptedPrompt user_;
  // Must come before parts_ and frame_: it is set while frame_ is built, and graph_ and list_ are
  // then taken from it.
  CEditorDlg* editor_ = nullptr;
  WindowParts parts_ = MakeParts();
  CMainFrame frame_{parts_, nullptr};
  CTimeFrameBar& bar_ = frame_.GetTimeline();
  CGraphWnd& graph_ = editor_->GetGraph();
  TrackList& list_ = editor_->GetList();
  CMoCapDoc document_;
  C3DTrackStreamArray& takes_ = *document_.Get3DTakes();
};
