/*
 * Holds the moment from which time counts and moves it together with the library's clock, the
 * listener's time stamps and the stream's frame number, so that they all begin anew together.
 */
#include "workstation/cameras/time_base.h"

#include <atomic>

#include "camera-library/core/toolkit/library_clock.h"
#include "camera-library/core/toolkit/precision_time_base.h"
#include "workstation/cameras/capture_state.h"
#include "workstation/cameras/frame_listener.h"
#include "workstation/cameras/recording.h"

namespace {

// Replaced as a whole, so a thread that asks during a reset gets the old base or the new one,
// never a mixture.
std::atomic<cPrecisionTimeBase> time_base{cPrecisionTimeBase()};

}  // namespace

void ResetTimeBase() {
  if (Recording::Get().IsRunning()) return;
  time_base = cPrecisionTimeBase();
  Vistrel::ResetLibraryTime();
  CCameraFrameListener::Get().ResetTimeStamps();
  ResetStreamFrameNumber();
}

double GetCaptureTime() { return time_base.load().Elapsed(); }
