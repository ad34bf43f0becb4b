/*
 * Measures the mean square distance between a camera's rays and the wand's triangulated ends. Load
 * copies the measured samples and has to come first, since the two setters only refresh what is
 * derived from those copies: SetLens the rays, SetPose the markers in the camera's frame. Get
 * combines both, so a step in one parameter costs only the setter that it touches.
 */
#include "workstation/calibration-modules/wand-engine/ray_error.h"

#include <cmath>

void RayError::Load(const CWandCameraRecord& camera, bool with_length, double wand_length) {
  with_length_ = with_length;
  wand_length_ = wand_length;
  samples_.clear();
  for (const SelectedWandSample& selected : camera.selected) {
    if (!selected.IsMeasured()) continue;
    Sample& sample = samples_.emplace_back();
    for (const int end : {kEndA, kEndB}) {
      sample.u[end] = selected.ends[end].x;
      sample.v[end] = selected.ends[end].y;
      sample.x[end] = selected.markers[end].X();
      sample.y[end] = selected.markers[end].Y();
      sample.z[end] = selected.markers[end].Z();
    }
  }
  SetLens(camera.lens);
  SetPose(camera.pose);
}

void RayError::SetLens(const WandLens& lens) {
  const double cx = lens.cx, cy = lens.cy, per_fx = 1 / lens.fx, per_fy = 1 / lens.fy;
  const double k1 = lens.k1, k2 = lens.k2, k3 = lens.k3;
  for (Sample& sample : samples_) {
    const BothEnds x = (sample.u - cx) * per_fx, y = (sample.v - cy) * per_fy;
    const BothEnds r2 = x * x + y * y;
    const BothEnds factor = 1 + r2 * (k1 + r2 * (k2 + r2 * k3));
    sample.ray_x = x * factor;
    sample.ray_y = y * factor;
    // One over the square of the length of (ray_x, ray_y, 1), which saves Get a division for each
    // sample.
    sample.inverse_square_length = 1 / (1 + r2 * factor * factor);
  }
}

void RayError::SetPose(const WandPose& pose) {
  const auto [r0, r1, r2, r3, r4, r5, r6, r7, r8] = pose.rotation;
  const double tx = pose.position.X(), ty = pose.position.Y(), tz = pose.position.Z();
  for (Sample& sample : samples_) {
    const BothEnds x = sample.x - tx, y = sample.y - ty, z = sample.z - tz;
    // Multiplies by the transposed rotation, its inverse, as the pose leads from camera to world.
    sample.local_x = r0 * x + r3 * y + r6 * z;
    sample.local_y = r1 * x + r4 * y + r7 * z;
    sample.local_z = r2 * x + r5 * y + r8 * z;
  }
}

double RayError::Get() const {
  if (samples_.empty()) return 0;
  BothEnds distances{};
  double lengths = 0;
  for (const Sample& sample : samples_) {
    // The point of the ray that is nearest to the marker.
    const BothEnds z =
        (sample.local_x * sample.ray_x + sample.local_y * sample.ray_y + sample.local_z) *
        sample.inverse_square_length;
    const BothEnds x = z * sample.ray_x, y = z * sample.ray_y;
    const BothEnds dx = sample.local_x - x, dy = sample.local_y - y, dz = sample.local_z - z;
    distances += dx * dx + dy * dy + dz * dz;
    if (!with_length_) continue;
    const double lx = x[kEndA] - x[kEndB], ly = y[kEndA] - y[kEndB], lz = z[kEndA] - z[kEndB];
    const double miss = std::sqrt(lx * lx + ly * ly + lz * lz) - wand_length_;
    lengths += miss * miss;
  }
  // The mean is over ends, two for each sample, while a sample has only one length, so a length
  // miss weighs half. Ten samples that each miss by 0.02 m add 10 * 0.0004 / 20 = 0.0002.
  return (distances[kEndA] + distances[kEndB] + lengths) / static_cast<double>(2 * samples_.size());
}
