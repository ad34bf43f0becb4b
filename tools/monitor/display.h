#pragma once

#include <string>

#include "camera-library/core/toolkit/precision_time_base.h"
#include "tools/monitor/camera_watch.h"
#include "tools/monitor/figures.h"
#include "tools/monitor/frame_markers.h"
#include "tools/monitor/options.h"

// Shows what the cameras deliver as the options say: a line for each group, or figures.
class Display {
 public:
  // Throws an ArchiveError when the scene can't be read.
  explicit Display(const Options& options);

  void Show(const SeenGroup& group);
  // To be called often: writes the figures of each second over those of the last, and says which
  // cameras have gone or come up.
  void Refresh();
  // Whether everything that was asked for has been shown, or nobody reads it any more.
  bool IsOver() const;

 private:
  void RefreshFigures();
  void FollowScene();
  void ReportChanges();

  const Options& options_;
  FrameMarkers markers_;
  Figures figures_;
  CameraWatch camera_watch_;
  cPrecisionTimeBase since_first_;
  cPrecisionTimeBase since_refresh_;
  cPrecisionTimeBase since_look_;
  std::string ordered_scene_;  // the file, once the simulated cameras were given another one
  bool first_ = true;
  int lines_ = 0;  // of the figures on the screen
};
