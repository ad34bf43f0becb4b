// Where the decoding of a film begins, so that the picture that is asked for comes out whole and at
// its time.
//
// That takes a key frame, which not every index tells from others. And where pictures lean on later
// ones, the index and the first times after a seek are some pictures out, so it begins earlier.
// What comes before the picture that is asked for is left out.
#pragma once

#include <atomic>
#include <functional>

#include "av-library/common/gstreamer.h"
#include "av-library/common/results.h"

namespace mediaweave {

// Whether each picture can be decoded without others.
bool StandAlone(const GstCaps* pictures);

class FilmEntrance {
 public:
  // For the decodebin that takes the film apart, before it does.
  void WatchDecoders(GstElement* splitter);
  // For a stream of its pictures that it leaves to others.
  void Watch(GstElement* filter, const char* pad);
  // For whoever takes the decoded pictures, and the sound.
  void LeaveOutLeadIn(GstElement* filter);
  // Whether an AVI file has an index that tells key frames from others.
  void SetIndexed(bool is_indexed) { is_indexed_ = is_indexed; }
  // Whether nothing is seen behind the film's last picture.
  void SetCutOff(bool is_cut_off) { is_cut_off_ = is_cut_off; }

  // For a film that is opened anew.
  void Reset();
  // Through `sink`. `await_picture` answers kNotFound when none has come.
  Result Seek(GstElement* sink, GstClockTime start, GstClockTime stop,
              const std::function<Result()>& await_picture);

 private:
  static void OnFilter(GstBin* splitter, GstElement* filter, FilmEntrance* entrance);
  GstPadProbeReturn OnPicture(GstPad* pad, GstPadProbeInfo* info);
  bool MayEnter(GstPad* pad, const GstBuffer* picture) const;

  std::atomic<bool> is_avi_ = false;
  std::atomic<bool> is_indexed_ = false;
  std::atomic<bool> is_cut_off_ = false;
  std::atomic<GstClockTime> least_lead_ = 0;  // none for pictures that stand alone
  std::atomic<GstClockTime> film_begin_ = GST_CLOCK_TIME_NONE;  // where its first picture lies
  std::atomic<GstClockTime> start_ = 0;                         // of what is asked for
  std::atomic<GstClockTime> from_ = 0;                          // of the last seek
  // By when the key frame must come. None at the film's begin, where there is no other.
  std::atomic<GstClockTime> latest_ = GST_CLOCK_TIME_NONE;
  std::atomic<bool> has_begun_ = false;  // since the last seek
};

}  // namespace mediaweave
