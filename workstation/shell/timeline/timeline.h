#pragma once

#include <QObject>
#include <functional>

#include "workstation/shell/timeline/timer.h"
#include "workstation/ui/controls/timeline_access.h"

// The one timeline: the frame that is shown, the range, and the playback with its speed and timer.
// The bars, of which there may be several, are views of it. Whoever wants another frame or range
// says so here, and whoever shows them follows the signals.
//
// Its values stand in base/timeline_values.h, where every room can read them. For the user
// interface's thread.
class Timeline : public QObject, private CTimer::Target {
  Q_OBJECT

 public:
  static Timeline& Get();

  // Stops, and begins anew with the data that is active: its rate, its range, its first frame.
  void Restart();
  // Tells whether there is something to trajectorize, for when models have come or gone.
  void CheckTrajectorizing();

  // The operator may choose a range up to `total`; one that is too short grows.
  void SetFrameRange(int total, int first, int last);
  int GetTotal() const { return total_; }
  // The operator has chosen it, in a view that looks after itself. The take keeps it.
  void ChooseFrameRange(int first, int last, const QObject* view);
  // Seeks there, also when it is there already. The view in which the frame was moved, if any,
  // looks after itself.
  void SetCurrentFrame(int frame, const QObject* view = nullptr);

  // Calls `step` at the playback speed, until it returns false or somebody stops.
  void Play(PlayDirection direction, std::function<bool()> step);
  void StopPlayback();
  bool IsPlaying() const { return timer_.GetId() != 0; }
  bool IsPlaying(PlayDirection direction) const { return timer_.GetId() == TimerId(direction); }
  void SetSpeed(int speed);
  void SetLoop(bool on, bool visible_frames);

 Q_SIGNALS:
  // What was shown may be gone. Range and frame follow.
  void DataChanged();
  void TrajectorizingChanged(bool is_possible);
  void RangeChanged(const QObject* view);
  void FrameChanged(const QObject* view);
  void PlaybackChanged();

 private:
  static constexpr int kLeastTotal = 100;  // frames that the operator can always choose from

  static int TimerId(PlayDirection direction) { return static_cast<int>(direction) + 1; }
  void OnTimer(int id) override;
  void MoveRange(int first, int last, const QObject* view);

  CTimer timer_;
  std::function<bool()> step_;
  int total_ = kLeastTotal;
};
