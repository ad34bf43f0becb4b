/*
 * Reads what the timeline runs over anew from the document on each call and keeps nothing between
 * calls. A length and a rate become a whole source first; a range that the take keeps is then laid
 * over it by WithMarks, which leaves the source whole when the range makes no sense.
 * MarkTimelineSource goes the other way and writes in the unit of the take: first frame and length
 * for 2D, hundredths of a second for 3D.
 */
#include "workstation/shell/timeline/timeline_source.h"

#include <algorithm>
#include <cstdint>
#include <limits>

#include "workstation/base/archive.h"
#include "workstation/base/hundredths.h"
#include "workstation/doors/doc.h"
#include "workstation/reference-video/av_file.h"

namespace {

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

// A rate of zero or less gives way to the default of 100, which keeps the promise of at least 1.
TimelineSource WholeSource(int total, int rate) {
  return {.total = total, .rate = rate > 0 ? rate : TimelineSource().rate, .last = total};
}

// A video alone, in hundredths of a second.
TimelineSource VideoSource() {
  const std::shared_ptr<CAVFile> video = DocGetCurrentSceneAVFile();
  if (video == nullptr || video->GetFrameCount() <= 0) return {};
  // One timeline frame is one hundredth here: 300 video frames at 30 per second last 10 seconds
  // and give a total of 1000.
  return WholeSource(static_cast<int>(video->GetFrameCount() / video->GetFrameRate() * 100), 100);
}

// Marks come from files too, so they may be anything.
TimelineSource WithMarks(TimelineSource source, int64_t first, int64_t last) {
  constexpr int64_t kFarthestFrame = std::numeric_limits<int>::max() / 4;
  // Checked in 64 bits before the casts below, so that neither of them can cut a number off. An
  // empty or reversed range counts as no mark.
  if (first < 0 || last <= first || last > kFarthestFrame) return source;
  source.first = static_cast<int>(first);
  source.last = static_cast<int>(last);
  source.is_marked = true;
  return source;
}

}  // namespace

TimelineSource GetTimelineSource() {
  int first = 0;
  int second = 0;
  // A length of 0, which an unreadable file gives too, passes the turn to the next kind of data.
  if (const int length = LengthOfActive2DTake(); length > 0) {
    const TimelineSource whole = WholeSource(length, DocGet2DFrameRate());
    if (!DocGet2DTakeRange(-1, &first, &second)) return whole;
    // The take gives a length, not an end: 20 and 30 mark the frames 20 to 50. The sum is made in
    // 64 bits, as two large ints would overflow.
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

// With a greyscale take or a video on the timeline neither branch is taken, and the range is
// dropped.
void MarkTimelineSource(int first, int last) {
  if (HasActive2DFrames()) {
    DocSet2DTakeRange(-1, first, last - first);
  } else if (HasActive3DTake()) {
    const int rate = std::max(DocGet3DFrameRate(), 1);
    DocSet3DTakeRange(-1, FramesToHundredths(first, rate), FramesToHundredths(last, rate));
  }
}

bool CanTrajectorizeTimelineSource() { return DocGetSkeletonCount() > 0 && HasActive2DFrames(); }
