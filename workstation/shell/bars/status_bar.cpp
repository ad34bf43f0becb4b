/*
 * Shows the states of the workstation in a row of panes, and now and then a passing text over
 * them. SetState keeps what was told in states_ and shows it, then ShowWhatFramesFeed overrules
 * the panes that mean nothing without frames, so what a pane shows can differ from states_. A
 * timer looks at the tracker and the mode, whose changes are not reported here.
 */
#include "workstation/shell/bars/status_bar.h"

#include <QLabel>
#include <QPainter>
#include <QTimer>
#include <algorithm>
#include <vector>

#include "workstation/base/app_mode.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/widgets.h"

namespace {

constexpr int kTrackerWatchMilliseconds = 250;
constexpr int kDoneMilliseconds = 8000;
// These are positions in the list of words that the constructor gives the tracking pane.
enum TrackingState : int { kTracking = 1, kNothingTracked = 2 };

// From the cameras or a take.
bool DoFramesCome() { return CamerasRunning || CurrentAppMode == AppMode::kEdit; }

}  // namespace

// A light, a dim prefix and a word. The state is an index into states_, on top of which it can
// carry a count of missing cameras and the number of one camera.
class StatusPanes::Pane : public QWidget {
 public:
  struct State {
    QString word;
    QColor light;
  };

  Pane(QString prefix, std::vector<State> states, bool counts_missing)
      : prefix_(std::move(prefix)), states_(std::move(states)), counts_missing_(counts_missing) {}

  void SetState(int state) {
    // Takes the packed state apart. State 2 with one kMissingCamera and seven kMissingNumber reads
    // "Started, #7 Missing"; without the kMissingCamera it reads "Started, #7 Late".
    const int missing = state / kMissingCamera % (kMissingNumber / kMissingCamera);
    const int number = state % kNothingComes / kMissingNumber;
    state %= kMissingCamera;
    // An index outside the list gives an empty word and a grey light instead of a read past its
    // end.
    const bool is_known = state >= 0 && state < std::ssize(states_);
    shown_ = is_known ? states_[state] : State{{}, Theme::kDisabled};
    if (missing > 0) {
      shown_ = {shown_.word + Missing(missing, number), Theme::kBad};
    } else if (number > 0) {
      shown_ = {shown_.word + QString(", #%1 Late").arg(number), Theme::kBad};
    }
    setAccessibleName(GetText());
    update();
  }
  QString GetText() const { return prefix_ + shown_.word; }

  // Room for the longest word, so that the neighbours never move.
  QSize sizeHint() const override {
    int widest = 0;
    for (const State& state : states_) {
      // 88 is a sample that leaves room for a number of two digits.
      const QString text = prefix_ + state.word + (counts_missing_ ? Missing(1, 88) : QString());
      widest = std::max(widest, fontMetrics().horizontalAdvance(text));
    }
    return {kTextLeft + widest + Theme::kControlGap, fontMetrics().height()};
  }

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(shown_.light);
    // Dividing by 2.0 keeps the half pixel: a pane 25 high puts the light at 7.5.
    painter.drawEllipse(QRectF(kLightLeft, (height() - kLight) / 2.0, kLight, kLight));
    const QRect text = rect().adjusted(kTextLeft, 0, 0, 0);
    painter.setPen(Theme::kDim);
    painter.drawText(text, Qt::AlignVCenter, prefix_);
    painter.setPen(Theme::kText);
    painter.drawText(text.adjusted(fontMetrics().horizontalAdvance(prefix_), 0, 0, 0),
                     Qt::AlignVCenter, shown_.word);
  }

 private:
  static constexpr int kLight = 10;
  static constexpr int kLightLeft = 10;
  static constexpr int kTextLeft = kLightLeft + kLight + Theme::kControlGap;

  // One is called by its number.
  static QString Missing(int count, int number) {
    // A count of 3 without a number gives ", 3 Missing"; number 7 gives ", #7 Missing", whatever
    // the count.
    return QString(number > 0 ? ", #%1 Missing" : ", %1 Missing").arg(number > 0 ? number : count);
  }

  const QString prefix_;
  const std::vector<State> states_;
  const bool counts_missing_;
  State shown_;
};

StatusPanes::StatusPanes() : done_(MakeLabel({}, Theme::Role::kGood)) {
  constexpr QColor kOff = Theme::kDisabled;
  const auto add = [this](StatusPane id, const char* prefix, std::vector<Pane::State> states) {
    Pane* const pane = panes_[id] = new Pane(prefix, std::move(states), id == StatusPane::kCameras);
    pane->setObjectName(QString::number(static_cast<int>(id)));
    addWidget(pane);
  };
  // The words stand in the order of the states.
  add(StatusPane::kCameras, "Camera Status: ",
      {{"No Cameras", kOff},
       {"Stopped", Theme::kWarning},
       {"Started", Theme::kGood},
       {"Recording", Theme::kBad}});
  add(StatusPane::kSynchronisation,
      "Synch Status: ", {{"Not Synchronized", kOff}, {"Synchronized", Theme::kGood}});
  add(StatusPane::kCalibration, "Calibration Status: ",
      {{"Not Calibrated", kOff}, {"Calibrated", Theme::kGood}, {"Incomplete", Theme::kWarning}});
  add(StatusPane::kReconstruction,
      "Point Cloud Status: ", {{"Off", kOff}, {"Reconstructing", Theme::kGood}});
  add(StatusPane::kTracking,
      "Tracking Status: ", {{"Off", kOff}, {"Tracking", Theme::kGood}, {"Nothing", kOff}});
  auto* const look = new QTimer(this);
  connect(look, &QTimer::timeout, this, &StatusPanes::Look);
  look->start(kTrackerWatchMilliseconds);
  done_->setParent(this);
  done_->setObjectName("done");
  // The text lies over the panes, which would show through without a background.
  done_->setAutoFillBackground(true);
  QPalette palette = done_->palette();
  palette.setColor(QPalette::Window, Theme::kWell);
  done_->setPalette(palette);
  done_->setIndent(Theme::kPanelMargin);
  done_->hide();
  done_timer_.setSingleShot(true);
  connect(&done_timer_, &QTimer::timeout, done_, &QWidget::hide);
  setSizeGripEnabled(false);
  setMinimumHeight(Theme::kControlHeight);
  // Needs all the panes, since ShowWhatFramesFeed reaches for three of them at each change.
  Reset();
}

// Whether the tracker that runs has found anything changes too often to be told, and the mode
// changes without a word.
void StatusPanes::Look() {
  // Without a running tracker the state last told still holds, but the panes are looked at again
  // in case the mode has changed.
  if (!GetTracker().IsRunning()) return ShowWhatFramesFeed();
  const bool tracks = GetTracker().GetTrackedSegmentCount() > 0;
  SetState(StatusPane::kTracking, tracks ? kTracking : kNothingTracked);
}

void StatusPanes::ShowWhatFramesFeed() {
  const bool nothing_comes = states_[StatusPane::kCameras] >= kNothingComes || !DoFramesCome();
  for (const StatusPane fed :
       {StatusPane::kSynchronisation, StatusPane::kReconstruction, StatusPane::kTracking}) {
    // Only the pane is changed, not states_: a reconstruction that is on reads "Off" while no
    // frames come and "Reconstructing" again once they do.
    panes_[fed]->SetState(nothing_comes ? 0 : states_[fed]);
  }
}

void StatusPanes::SetState(StatusPane pane, int state) {
  // Without this, the [] below would add a null pane under an unknown id.
  if (!panes_.contains(pane)) return;
  states_[pane] = state;
  panes_[pane]->SetState(state);
  ShowWhatFramesFeed();
}

void StatusPanes::Reset() {
  for (const auto& [id, pane] : panes_) SetState(id, 0);
}

QString StatusPanes::GetText(StatusPane pane) const {
  return panes_.contains(pane) ? panes_.at(pane)->GetText() : QString();
}

void StatusPanes::TellDone(const QString& text) {
  done_->setText(text);
  // Comes after setText, because the place depends on the width of the new text.
  PlaceDoneText();
  done_->show();
  done_->raise();
  // Starting a timer that runs begins its time anew, so a second text also stays for the full 8
  // seconds.
  done_timer_.start(kDoneMilliseconds);
}

void StatusPanes::PlaceDoneText() {
  // The state of the cameras stays in sight: it is where alarms are shown.
  const int least = panes_.at(StatusPane::kCameras)->geometry().right() + 1;
  int left = width() - done_->sizeHint().width() - Theme::kPanelMargin;
  // A text too long for the free room is aligned left, so that its beginning can be read and its
  // end is cut off.
  done_->setAlignment((left < least ? Qt::AlignLeft : Qt::AlignRight) | Qt::AlignVCenter);
  left = std::max(left, least);
  for (const auto& [id, pane] : panes_) {  // none is covered in part
    const QRect place = pane->geometry();
    // With left at 690, a pane that reaches from 650 to 750 would be half covered, so left becomes
    // 650. The camera pane is never hit, as left is already beyond its right edge.
    if (place.left() < left && left <= place.right()) left = place.left();
  }
  done_->setGeometry(left, 0, width() - left, height());
}

void StatusPanes::resizeEvent(QResizeEvent* event) {
  QStatusBar::resizeEvent(event);
  // The place is reckoned from the right edge, so it has to follow each change of width.
  PlaceDoneText();
}
