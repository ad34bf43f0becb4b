#pragma once

#include <array>
#include <mutex>
#include <vector>

#include "camera-library/core/modules/camera_module.h"
#include "workstation/data/scene/camera_base.h"

namespace Vistrel {
class cObject;
}

// Notes where a camera sees something, as a module of it.
class VisibleSpots final : public Vistrel::cCameraModule {
 public:
  // The places, each grown by the margins: to the left and right, and up and down. In pixels.
  std::vector<BlockingRectangle> GetRectangles(std::array<int, 2> margins) const;

  void PrePostFrame(Vistrel::FrameCamera* camera, Vistrel::Frame* frame) override;

 private:
  // A place where objects were seen again and again.
  struct Spot {
    BlockingRectangle first;   // one that moves on is another spot
    BlockingRectangle extent;  // of all that were seen here
  };

  void Note(const Vistrel::cObject& object);

  mutable std::mutex mutex_;
  std::vector<Spot> spots_;  // under the lock
};
