#pragma once

#include <string_view>

#include "camera-library/core/toolkit/bytes.h"

namespace Vistrel {

class Bitmap;
class Frame;
class FrameCamera;

// A plug-in of a camera's frame pipeline. It may be attached to one camera or to many, and must
// outlive its attachments; cameras never delete modules.
//
// Every call is made under the camera's module lock, on the camera's input thread (frames, raw
// data, replies), its command thread (commands) or the caller's thread (drawing), so one camera
// never enters a module twice at once. A module must return quickly and must not attach or remove
// modules of the same camera from inside a call. Only RemovedFrom comes without the lock, after the
// camera's last other call, and may wait.
class cCameraModule {
 public:
  virtual ~cCameraModule() = default;

  // Draws over the camera's picture, last of all.
  virtual void FrameRasterize(FrameCamera* /*camera*/, Frame* /*frame*/, Bitmap& /*bitmap*/) {}

  // Sees every decoded frame. True keeps the frame: the module has added a reference and releases
  // it when done, and the frame doesn't go to the camera's own queue.
  virtual bool PostFrame(FrameCamera* /*camera*/, Frame* /*frame*/) { return false; }
  // Whether the camera's next data had better wait, because its frame would be lost or cost another
  // one. Asked only where the system keeps the data meanwhile.
  virtual bool IsAhead(FrameCamera* /*camera*/) { return false; }
  // Sees every decoded frame before any module's PostFrame, and may change it.
  virtual void PrePostFrame(FrameCamera* /*camera*/, Frame* /*frame*/) {}

  // Offers a compressed image. True when the module has filled the frame's image; no further module
  // is asked then.
  virtual bool PostMJPEGData(FrameCamera* /*camera*/, Bytes /*data*/, Frame* /*frame*/,
                             int /*width*/, int /*height*/) {
    return false;
  }

  virtual void IncomingDebugMsg(FrameCamera* /*camera*/, std::string_view /*text*/) {}
  virtual void AttachedTo(FrameCamera* /*camera*/) {}
  virtual void RemovedFrom(FrameCamera* /*camera*/) {}

  // The raw traffic, only while the camera's module data hooks are enabled.
  virtual void IncomingData(FrameCamera* /*camera*/, Bytes /*data*/) {}
  virtual void IncomingComm(FrameCamera* /*camera*/, Bytes /*data*/) {}
  virtual void OutgoingComm(FrameCamera* /*camera*/, Bytes /*data*/) {}
};

// Is told about every frame group that the synchroniser completes, on a camera's input thread and
// under the synchroniser's lock: it must only signal.
class cModuleSyncListener {
 public:
  virtual ~cModuleSyncListener() = default;
  virtual void FrameGroupAvailable() {}
};

}  // namespace Vistrel
