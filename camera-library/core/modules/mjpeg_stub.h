#pragma once

#include "camera-library/core/modules/camera_module.h"

namespace Vistrel {

// Takes the place of a decoder: marks compressed images as undecoded, by noise and a text.
class cModuleMJPEGStub : public cCameraModule {
 public:
  bool PostMJPEGData(FrameCamera* camera, Bytes data, Frame* frame, int width, int height) override;
};

}  // namespace Vistrel
