#pragma once

#include <vector>

#include "workstation/calibration-modules/wand-engine/camera_record.h"

// How far one camera's rays pass by the triangulated ends of the wand, in square metres. The solver
// asks for it millions of times while the markers stay where they are, so it keeps whatever the
// parameter that is being varied doesn't touch.
class RayError {
 public:
  // Takes the camera's measured samples, its lens and its pose. With a wand length the error also
  // counts by how much the ends' nearest points on the rays miss that length.
  void Load(const CWandCameraRecord& camera, bool with_length, double wand_length);
  void SetLens(const WandLens& lens);
  void SetPose(const WandPose& pose);
  // 0 without samples.
  double Get() const;

 private:
  // One number for each end of the wand; the processor works on both at once.
  using BothEnds = double __attribute__((vector_size(2 * sizeof(double))));

  struct Sample {
    BothEnds u, v;     // observed, pixels
    BothEnds x, y, z;  // the markers in the world
    // In the camera's frame: the ray goes through (ray_x, ray_y, 1).
    BothEnds ray_x, ray_y, inverse_square_length;
    BothEnds local_x, local_y, local_z;  // the markers
  };

  std::vector<Sample> samples_;
  bool with_length_ = false;
  double wand_length_ = 0;  // metres
};
