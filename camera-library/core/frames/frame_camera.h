#pragma once

#include <string>

#include "camera-library/core/frames/camera_state.h"
#include "camera-library/core/frames/health_monitor.h"
#include "camera-library/core/frames/window.h"

namespace Vistrel {

class Bitmap;
class Frame;
class cCameraModule;

// A camera as its frames and the frame-processing modules see it. Vistrel::Camera implements it;
// the defaults describe a camera of which nothing is known, so that a test overrides only what it
// is about.
class FrameCamera {
 public:
  virtual ~FrameCamera() = default;

  // Identity and state.
  virtual std::string Name() const { return {}; }
  virtual int Serial() const { return 0; }
  virtual int Revision() const { return 0; }
  virtual int CameraID() const { return 0; }
  virtual bool CameraIDValid() const { return false; }
  virtual eCameraState State() const { return eCameraState::kUninitialized; }
  virtual bool IsEthernet() const { return false; }
  virtual bool CustomFPGABits() const { return false; }
  virtual double CustomFPGABitDifference() const { return 0; }

  // Settings.
  virtual int Exposure() const { return 0; }
  virtual int Threshold() const { return 0; }
  virtual int Intensity() const { return 0; }
  virtual int FrameRate() const { return 0; }     // frames per second
  virtual int ShutterDelay() const { return 0; }  // microseconds
  virtual bool TextOverlay() const { return false; }
  virtual bool MarkerOverlay() const { return false; }
  virtual int ObjectColor() const { return 0xFF8C8C; }
  virtual bool LateMJPEGDecompression() const { return false; }

  // The frame stream.
  virtual Window ImageWindow() const { return {}; }  // the part of the imager that frames show
  virtual float DataRate() const { return 0; }       // bytes per second
  virtual int FrameIDBits() const { return 24; }     // width of the device's frame counter
  // How far the device's frame counter goes on from one frame to the next.
  virtual int FrameIDStep() const { return 1; }
  // At which it counts, in IDs per second; 0 when something else sets the camera's pace.
  virtual int FrameIDRate() const { return 0; }
  virtual bool ExpectFrameID(int /*id*/) { return true; }  // false for IDs that the camera skips
  // Whether its user wants frames of it.
  virtual bool IsStarted() const { return true; }
  // Whether the user has masked this pixel of the image.
  virtual bool IsBlocked(int /*x*/, int /*y*/) const { return false; }
  // Whether data waits for the camera's thread, as it does after the program was held up.
  virtual bool HasWaitingData() { return false; }
  // Takes a frame back whose last holder has released it.
  virtual void ReleaseFrame(Frame* /*frame*/) {}
  // Decodes the packet that the frame keeps into the frame's image.
  virtual void LateProcessMJPEGPacket(Frame* /*frame*/) {}

  // Modules.
  virtual void AttachModule(cCameraModule* /*module*/) {}
  // Attaches a module that keeps all frames from now on. Those that wait for somebody to fetch them
  // are dropped: nobody will, and the camera has only ten.
  virtual void GiveFramesTo(cCameraModule* module) { AttachModule(module); }
  virtual void RemoveModule(cCameraModule* /*module*/) {}
  virtual void ModuleFrameRasterize(Frame* /*frame*/, Bitmap& /*bitmap*/) {}

  HealthMonitor& Health() { return health_; }

 private:
  HealthMonitor health_;
};

}  // namespace Vistrel
