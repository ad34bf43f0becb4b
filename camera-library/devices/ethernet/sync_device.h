#pragma once

#include "camera-library/devices/ethernet/ethernet_camera.h"

namespace Vistrel {

// The Ethernet synchronisation device. It takes no pictures: its frames tell the timecode, whether
// it records, what it is locked to and the periods on its six inputs. Nobody has to fetch them.
class CameraRev23 : public CameraRev11 {
 public:
  CameraRev23();

  bool IsCamera() const override { return false; }
  bool IsSyncAuthority() const override { return true; }
  bool IsCameraIDAssigned() const override { return false; }
  cSyncFeatures SyncFeatures() const override;
  void SetFrameRate(int frames_per_second) override;
  bool IsFrameRateInitialized() const override { return frame_rate_set_; }
  bool ShouldPostFrame(const Frame& frame) const override;

  void Internal_InitializeCamera() override;
  void Internal_ApplySyncSettings(const sSyncSettings& settings,
                                  const sSyncSettings& previous) override;
  void Internal_ApplicationRecordingState(bool recording) override;
  // Rate and exposure are the cameras'. They are 0, and aren't sent, while there is no camera.
  void Internal_SetFrameRateExposureIntensity() override;

 protected:
  void PacketJunction(Bytes message) override;
  bool HasDecoder(Bytes message) const override;
  void Decode(Frame& frame, Bytes message) override { ProcessTelemetryPacket(frame, message); }

 private:
  void ProcessTelemetryPacket(Frame& frame, Bytes message);

  Setting<bool> frame_rate_set_{false};
};

}  // namespace Vistrel
