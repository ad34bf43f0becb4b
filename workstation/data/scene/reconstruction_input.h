#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

// How 2D points of recorded frames reach the reconstruction, which implements this. One frame of
// one camera is a BeginCameraInput, an AddPoint for each point and an EndCameraInput.
class ReconstructionInput {
 public:
  virtual ~ReconstructionInput() = default;

  // Drops the camera's points of the frame before. False when the engine doesn't know the camera or
  // isn't ready; nothing may be added then.
  virtual bool BeginCameraInput(int32_t camera_id, int point_count, float time_stamp,
                                int32_t camera_index) = 0;
  // In pixels. False when the camera takes no more points.
  virtual bool AddPoint(uint32_t id, float x, float y) = 0;
  // Returns the engine's frame counter.
  virtual int EndCameraInput(int32_t camera_id) = 0;
};

// The engine in charge, null while there is none. Any thread may ask.
std::shared_ptr<ReconstructionInput> GetReconstructionInput();
void SetReconstructionInput(std::shared_ptr<ReconstructionInput> input);

// Whether the cameras have a calibration to reconstruct with. Nothing is fed without one.
inline std::atomic<bool> ReconstructionCalibrated{false};
// How far the cameras' frames of one instant may be apart: 0 to 1000 ms.
inline std::atomic<int> SynchronisationWindow{16};
