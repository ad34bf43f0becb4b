#include "workstation/shell/timeline/timeline.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>

#include "workstation/base/archive.h"
#include "workstation/base/hundredths.h"
#include "workstation/base/timeline_values.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/ui/controls/custom_slider.h"
#include "workstation/ui/prompt.h"

namespace {

// The data that drives the timeline, in frames: the current 2D take or the current 3D take,
// whichever is active, else the greyscale take, else the selected video, else a hundred frames of
// nothing.
struct TimelineSource {
  int total = 100;
  int rate = 100;  // frames per second, at least 1
  // All frames unless a part is marked.
  int first = 0;
  int last = 100;
};

// A take that isn't loaded is asked on the disk. Whoever loads it tells the user what is wrong with
// its file; here it just has no frames.
int CountOfCurrentTake(int (*count)(int take)) {
  try {
    return count(-1);
  } catch (const ArchiveError&) {
    return 0;
  }
}

int LengthOfActive2DTake() {
  return DocIs2DDataActive() ? CountOfCurrentTake(DocGet2DTakeLength) : 0;
}

bool HasActive2DFrames() {
  return DocIs2DDataActive() && CountOfCurrentTake(DocGet2DTakeFrameCount) > 0;
}

bool HasActive3DTake() { return DocIs3DDataActive() && DocGet3DTakeCount(false) > 0; }

TimelineSource WholeSource(int total, int rate) {
  return {.total = total, .rate = rate > 0 ? rate : TimelineSource().rate, .last = total};
}

// A video alone, in hundredths of a second.
TimelineSource VideoSource() {
  const std::shared_ptr<CAVFile> video = DocGetCurrentSceneAVFile();
  if (video == nullptr || video->GetFrameCount() <= 0) return {};
  return WholeSource(static_cast<int>(video->GetFrameCount() / video->GetFrameRate() * 100), 100);
}

// Marks come from files too, so they may be anything.
TimelineSource WithMarks(TimelineSource source, int64_t first, int64_t last) {
  constexpr int64_t kFarthestFrame = std::numeric_limits<int>::max() / 4;
  if (first < 0 || last <= first || last > kFarthestFrame) return source;
  source.first = static_cast<int>(first);
  source.last = static_cast<int>(last);
  return source;
}

TimelineSource GetTimelineSource() {
  int first = 0;
  int second = 0;
  if (const int length = LengthOfActive2DTake(); length > 0) {
    const TimelineSource whole = WholeSource(length, DocGet2DFrameRate());
    if (!DocGet2DTakeRange(-1, &first, &second)) return whole;
    return WithMarks(whole, first, int64_t{first} + second);
  }
  if (HasActive3DTake()) {
    const TimelineSource whole = WholeSource(DocGet3DFrameCount(-1), DocGet3DFrameRate());
    if (!DocGet3DTakeRange(-1, &first, &second)) return whole;
    return WithMarks(whole, HundredthsToFrames(first, whole.rate),
                     HundredthsToFrames(second, whole.rate));
  }
  if (DocGetGrayscaleTakeCount() == 0) return VideoSource();
  return WholeSource(CountOfCurrentTake(DocGetGrayscaleTakeLength), DocGetGrayscaleFrameRate());
}

}  // namespace

Timeline& Timeline::Get() {
  static Timeline timeline;
  return timeline;
}

void Timeline::Restart() {
  StopPlayback();
  const TimelineSource source = GetTimelineSource();
  TimelineFrameRate = source.rate;
  PlaybackSpeed = std::min(source.rate, kMaxPlaybackSpeed);
  PlaybackStep = 1;
  PlaybackLoop = true;
  CheckTrajectorizing();
  Q_EMIT DataChanged();
  SetFrameRange(source.total, source.first, source.last);
  SetCurrentFrame(RangeStart);
  Q_EMIT PlaybackChanged();
}

void Timeline::CheckTrajectorizing() {
  Q_EMIT TrajectorizingChanged(DocGetSkeletonCount() > 0 && HasActive2DFrames());
}

// --- Range and frame ---

void Timeline::SetFrameRange(int total, int first, int last) {
  last = std::max(last, first + CCustomSliderCtrl::kLeastSpan);
  total_ = std::max({total, last, kLeastTotal});
  MoveRange(first, last, nullptr);
}

void Timeline::ChooseFrameRange(int first, int last, const QObject* view) {
  if (HasActive2DFrames()) {
    DocSet2DTakeRange(-1, first, last - first);
  } else if (HasActive3DTake()) {
    const int rate = std::max(DocGet3DFrameRate(), 1);
    DocSet3DTakeRange(-1, FramesToHundredths(first, rate), FramesToHundredths(last, rate));
  }
  MoveRange(first, last, view);
}

void Timeline::MoveRange(int first, int last, const QObject* view) {
  RangeStart = first;
  RangeEnd = last;
  const int inside = std::clamp<int>(CurrentFrame, first, last);
  if (inside != CurrentFrame) SetCurrentFrame(inside);
  Q_EMIT RangeChanged(view);
}

void Timeline::SetCurrentFrame(int frame, const QObject* view) {
  CurrentFrame = frame;
  CurrentTime = static_cast<float>(static_cast<double>(frame) / TimelineFrameRate);
  // No tick comes while the message is up, and none must bring it again.
  if (!RunGuarded([] { DocSetPlaybackTime(CurrentTime); })) StopPlayback();
  Q_EMIT FrameChanged(view);
}

// --- Playback ---

void Timeline::Play(PlayDirection direction, std::function<bool()> step) {
  step_ = std::move(step);
  timer_.Start(TimerId(direction), this, PlaybackSpeed);
  Q_EMIT PlaybackChanged();
}

void Timeline::StopPlayback() {
  timer_.Stop();
  Q_EMIT PlaybackChanged();
}

void Timeline::OnTimer(int) {
  const auto step = step_;  // which may stop the playback, or begin another
  if (!step()) StopPlayback();
}

void Timeline::SetSpeed(int speed) {
  PlaybackSpeed = speed;
  timer_.SetRate(speed);
  Q_EMIT PlaybackChanged();
}

void Timeline::SetLoop(bool on, bool visible_frames) {
  PlaybackLoop = on;
  LoopVisibleFrames = on && visible_frames;
  Q_EMIT PlaybackChanged();
}
