#pragma once

#include <atomic>

#include "camera-library/core/modules/camera_module.h"
#include "camera-library/core/trackers/predictive_trajectorizer_2d.h"
#include "camera-library/core/trackers/trajectorizer_2d.h"

// Modules that give the blobs of every frame their labels. Those that follow blobs serve one
// camera.
namespace Vistrel {

class cLabelModule : public cCameraModule {
 public:
  // Only kept for the client: frames are labelled either way.
  void SetEnabled(bool on) { enabled_ = on; }
  bool Enabled() const { return enabled_; }

 private:
  std::atomic<bool> enabled_{true};
};

// The label is the blob's index in its frame.
class cModulePoorLabel : public cLabelModule {
 public:
  void PrePostFrame(FrameCamera* camera, Frame* frame) override;
};

// The label, 1024 or more, stays while the blob keeps within 0.6 pixel of its course.
class cModulePrelabel : public cLabelModule {
 public:
  cModulePrelabel();
  void PrePostFrame(FrameCamera* camera, Frame* frame) override;

 private:
  Core::cTrajectorizer2D trajectorizer_;
};

// For blinking markers. The label tells in which of the last eight frames the marker was lit, a bit
// for each frame ID modulo 8. One that is dark gets a blob where it should be; one that doesn't
// blink is taken out of the frame.
class cModuleActiveLabel : public cLabelModule {
 public:
  cModuleActiveLabel();
  void PrePostFrame(FrameCamera* camera, Frame* frame) override;
  void Draw2DOverlay() const { tracker_.Draw(); }

 private:
  Predictive::cTrajectorizer2DDraw tracker_;
};

}  // namespace Vistrel
