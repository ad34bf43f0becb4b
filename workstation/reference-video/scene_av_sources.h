#pragma once

#include <memory>
#include <vector>

#include "workstation/reference-video/av_camera_array.h"
#include "workstation/reference-video/av_file.h"

// The document's video sources: one camera and one file can be selected, and one of the two is the
// active source. The functions of doc.h change it.
struct SceneAVSources {
  CAVCameraArray cameras;
  std::vector<std::shared_ptr<CAVFile>> files;
  int selected_camera = -1;  // -1 for none
  int selected_file = -1;
  bool files_are_source = false;
};
