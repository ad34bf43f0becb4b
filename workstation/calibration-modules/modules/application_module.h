#pragma once

#include <cstdint>

namespace Vistrel {
class Camera;
class Frame;
}  // namespace Vistrel

// Modules only pass windows on, between whoever wants one and whoever makes it.
class QWidget;

// An extension of the workstation. It reaches the rest through the host services of
// module_interface.h, and overrides only what it needs.
class cApplicationModule {
 public:
  virtual ~cApplicationModule() = default;

  virtual const char* Name() const { return "Base Application Module"; }
  virtual const char* Version() const { return "1.00"; }
  virtual int ModuleType() const { return 0; }

  // What the cameras of a group saw at one instant; the time is in seconds.
  virtual void IncomingFrames(double /*time_stamp*/, int /*camera_group*/, int /*count*/,
                              Vistrel::Frame* const* /*frames*/) {}
  virtual double LastFrameTime() const { return 0; }
  virtual void CameraNotice(Vistrel::Camera* /*camera*/, int32_t) {}

  // Null for a module without a window.
  virtual QWidget* CreateModuleWindow(QWidget* /*parent*/) { return nullptr; }
  // All in pixels.
  virtual int WidthHint() const { return 0; }
  virtual int HeightHint() const { return 0; }
  virtual int WidthLimit() const { return 100000; }
  virtual int HeightLimit() const { return 100000; }

  // Somebody else has changed what the module's window shows.
  virtual void OnSettingsChanged() {}
  // Called several times a second while the module's window is in use.
  virtual void Update() {}

  // The workstation calls none of these.
  virtual void ReservedCallA(int32_t, int32_t) {}
  virtual void ReservedCallB(int32_t, int32_t) {}
  virtual void ReservedCallC(int32_t, int32_t, int32_t, int32_t) {}
  virtual void ReservedCallD(int32_t, int32_t) {}
  virtual void ReservedCallE(int32_t) {}
  virtual void ReservedCallF() {}
  virtual void ReservedCallG(int32_t, int32_t, int32_t) {}
  virtual void ReservedCallH(int32_t, int32_t) {}
  virtual void ReservedCallI(int32_t) {}
  virtual void ReservedCallJ(int32_t) {}
  virtual bool ReservedQueryA() const { return false; }
  virtual bool ReservedQueryB() const { return false; }
  virtual void ReservedNoticeA() {}
  virtual void ReservedNoticeB() {}
  virtual void ReservedNoticeC() {}
  virtual void ReservedNoticeD() {}
};
