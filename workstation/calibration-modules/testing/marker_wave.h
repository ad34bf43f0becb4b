#pragma once

// For tests and benchmarks: takes of one marker that is waved before a rig, and how far a
// calibration from them is from the truth.

#include <Eigen/Geometry>
#include <functional>
#include <memory>
#include <vector>

#include "workstation/calibration-modules/testing/wand_rig.h"
#include "workstation/data/scene/camera_base.h"

// Changes what the camera of a slot sees. Called for every camera and frame, in this order of time.
using MarkerMishap = std::function<void(size_t slot, std::optional<std::array<double, 2>>& pixel)>;

// One minute, in which the rig may be changed by the mishaps.
inline C2DTakeBody WaveMarker(WandRig& rig, const MarkerMishap& mishap = {}) {
  constexpr int kFrames = 3000, kFrameRate = 50;
  C2DTakeBody take;
  for (int slot = 0; slot < std::ssize(rig.cameras); ++slot) {
    take.cameras.push_back(rig.GetEntry(slot));
  }
  for (int frame = 0; frame < kFrames; ++frame) {
    const double time = static_cast<double>(frame) / kFrameRate;
    const auto wave = [&](int i, double speed) { return std::sin(speed * time + rig.phases[i]); };
    const RigPoint marker =
        rig.centre + RigPoint{rig.reach.x * wave(0, 1.93), rig.reach.y * wave(1, 2.71),
                              rig.reach.z * wave(2, 0.83)};
    auto instant = std::make_shared<C2DPointSetArray>(static_cast<int>(rig.cameras.size()));
    instant->SetTimeStamp(static_cast<float>(time));
    for (size_t slot = 0; slot < rig.cameras.size(); ++slot) {
      auto pixel = rig.cameras[slot].See(marker);
      if (mishap) mishap(slot, pixel);
      if (!pixel) continue;
      auto set = std::make_unique<CS2DPointSet>();
      set->frame_id = frame;
      set->points.push_back({1, rig.Blur((*pixel)[0]), rig.Blur((*pixel)[1]), 24});
      instant->SetAt(static_cast<int>(slot), std::move(set));
    }
    take.frames.push_back(std::move(instant));
  }
  return take;
}

// The worst camera's distance from the truth in millimetres, after the best similarity.
inline double CompareWithTruth(const WandRig& rig, const std::vector<StoredCalibResult>& results) {
  constexpr int kCentre = 25;  // the slot
  const auto count = static_cast<int>(results.size());
  Eigen::Matrix3Xd found(3, count), truth(3, count);
  for (int i = 0; i < count; ++i) {
    const RigPoint& place = rig.cameras[i].position;
    truth.col(i) << place.x, place.y, place.z;
    found.col(i) = Eigen::Map<const Eigen::Vector3f>(&results[i].slots[kCentre]).cast<double>();
  }
  const Eigen::Matrix4d fit = Eigen::umeyama(found, truth, true);
  const Eigen::Matrix3Xd moved = (fit * found.colwise().homogeneous()).topRows<3>();
  return 1000 * (moved - truth).colwise().norm().maxCoeff();
}
