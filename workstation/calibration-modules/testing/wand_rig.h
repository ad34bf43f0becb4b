#pragma once

// For tests and benchmarks: cameras whose truth is known, and takes of a wand that is waved before
// them. Nothing here comes from the engine.

#include <array>
#include <cmath>
#include <functional>
#include <memory>
#include <numbers>
#include <optional>
#include <random>
#include <tuple>
#include <vector>

#include "workstation/data/takes-2d/point_set_take.h"

struct RigPoint {
  double x = 0, y = 0, z = 0;

  RigPoint operator+(const RigPoint& o) const { return {x + o.x, y + o.y, z + o.z}; }
  RigPoint operator-(const RigPoint& o) const { return {x - o.x, y - o.y, z - o.z}; }
  RigPoint operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
  double Dot(const RigPoint& o) const { return x * o.x + y * o.y + z * o.z; }
  RigPoint Cross(const RigPoint& o) const {
    return {y * o.z - z * o.y, z * o.x - x * o.z, x * o.y - y * o.x};
  }
  double Length() const { return std::sqrt(Dot(*this)); }
  RigPoint Unit() const { return *this * (1 / Length()); }
};

// In the left-handed world with y up; the nominal lens of a camera of 832 x 832 pixels.
struct RigCamera {
  static constexpr int kPixels = 832;

  static RigCamera LookingAt(const RigPoint& position, const RigPoint& target) {
    const RigPoint forward = (target - position).Unit();
    const RigPoint right = RigPoint{0, 1, 0}.Cross(forward).Unit();
    return {position, right, forward.Cross(right), forward};
  }

  // Empty outside the image and beyond the range.
  std::optional<std::array<double, 2>> See(const RigPoint& point) const {
    const RigPoint offset = point - position;
    const double depth = offset.Dot(forward);
    if (depth <= 0 || offset.Length() > range) return {};
    const double x = offset.Dot(right) / depth, y = -offset.Dot(up) / depth;
    if (x * x + y * y > 0.7) return {};
    double shrink = 1;
    for (int i = 0; i < 12; ++i) {
      const double r2 = (x * x + y * y) * shrink * shrink;
      shrink = 1 / (1 + r2 * (k1 + r2 * (k2 + r2 * k3)));
    }
    const double u = cx + fx * x * shrink, v = cy + fy * y * shrink;
    if (u < 0 || v < 0 || u >= kPixels || v >= kPixels) return {};
    return std::array{u, v};
  }

  RigPoint position, right, up, forward;
  double fx = 776, fy = 776, cx = 416, cy = 416;
  double k1 = 0.12066932, k2 = -0.15053783, k3 = 0.0049657;
  double range = 100;  // metres
};

struct WandRig {
  static constexpr int kFirstSerial = 1001;
  static constexpr int kFrameRate = 100;

  // On a ring of 4.5 m, with focal lengths and principal points that are up to this share off.
  static WandRig Ring(int count, unsigned seed, double lens_error = 0.02) {
    WandRig rig(seed);
    for (int i = 0; i < count; ++i) {
      const double angle = 2 * std::numbers::pi * (i + 0.2 * rig.Draw()) / count;
      RigCamera camera = RigCamera::LookingAt(
          {4.5 * std::cos(angle), 2.4 + 0.3 * rig.Draw(), 4.5 * std::sin(angle)},
          {0.4 * rig.Draw(), 1.1 + 0.2 * rig.Draw(), 0.4 * rig.Draw()});
      camera.fx = camera.fy = camera.fx * (1 + lens_error * rig.Draw());
      camera.cx *= 1 + lens_error * rig.Draw();
      camera.cy *= 1 + lens_error * rig.Draw();
      rig.cameras.push_back(camera);
    }
    return rig;
  }

  // Side by side along one wall, so far apart that each shares views only with its neighbours.
  static WandRig Corridor(int count, unsigned seed) {
    constexpr double kSpacing = 1.5;
    WandRig rig(seed);
    for (int i = 0; i < count; ++i) {
      const double x = kSpacing * (i - (count - 1) / 2.0);
      rig.cameras.push_back(RigCamera::LookingAt({x, 2, -3}, {x + 0.2 * rig.Draw(), 1.1, 0}));
    }
    rig.reach = {kSpacing * count / 2, 0.5, 0.5};
    rig.noise = 0;
    return rig;
  }

  // In two rows under a ceiling, looking down; with the lenses of a ring.
  static WandRig Ceiling(int count, unsigned seed) {
    WandRig rig = Ring(count, seed);
    for (int i = 0; i < count; ++i) {
      const double x = 1.3 * (i / 2 - (count / 2 - 1) / 2.0), z = i % 2 == 0 ? -1.1 : 1.1;
      const RigCamera place = RigCamera::LookingAt({x, 3.2 + 0.05 * rig.Draw(), z},
                                                   {0.6 * x + 0.1 * rig.Draw(), 0, 0.6 * z});
      RigCamera& camera = rig.cameras[i];
      std::tie(camera.position, camera.right, camera.up, camera.forward) =
          std::tie(place.position, place.right, place.up, place.forward);
    }
    return rig;
  }

  // Along the walls of a hall of 20 by 10 m; with the lenses of a ring.
  static WandRig Hall(int count, unsigned seed) {
    constexpr double kLength = 20, kWidth = 10;
    WandRig rig = Ring(count, seed);
    for (int i = 0; i < count; ++i) {
      const double along = (i / 2 + 0.5) * 2 / count - 0.5;
      const double x = kLength * (along + 0.02 * rig.Draw()), z = kWidth * (i % 2 - 0.5);
      const RigCamera place =
          RigCamera::LookingAt({x, 3.5 + 0.5 * rig.Draw(), z},
                               {0.6 * x + 0.8 * rig.Draw(), 1, 0.1 * z + 0.8 * rig.Draw()});
      RigCamera& camera = rig.cameras[i];
      std::tie(camera.position, camera.right, camera.up, camera.forward) =
          std::tie(place.position, place.right, place.up, place.forward);
    }
    rig.reach = {8.5, 0.7, 3.5};
    return rig;
  }

  explicit WandRig(unsigned seed) : random(seed) {
    for (double& value : phases) value = std::numbers::pi * Draw();
  }

  // From -1 to 1.
  double Draw() { return static_cast<double>(random()) / (std::mt19937::max() / 2.0) - 1; }

  // From the end that is nearer to the middle marker.
  std::vector<RigPoint> WandAt(double time) const {
    const auto wave = [&](int i, double speed) { return std::sin(speed * time + phases[i]); };
    const RigPoint middle = centre + RigPoint{reach.x * wave(0, 1.13), reach.y * wave(1, 2.41),
                                              reach.z * wave(2, 1.61)};
    const double heading = 2.9 * time + phases[3], rise = steepest * wave(4, 1.87);
    const RigPoint along{std::cos(rise) * std::cos(heading), std::sin(rise),
                         std::cos(rise) * std::sin(heading)};
    std::vector<RigPoint> markers;
    for (const double share : marker_shares)
      markers.push_back(middle + along * (length * (share - 0.5)));
    return markers;
  }

  std::shared_ptr<C2DPointSetArray> Film(int frame) {
    const float time = static_cast<float>(frame) / kFrameRate;
    const std::vector<RigPoint> markers = WandAt(time);
    auto instant = std::make_shared<C2DPointSetArray>(static_cast<int>(cameras.size()));
    instant->SetTimeStamp(time);
    for (int slot = 0; slot < std::ssize(cameras); ++slot) {
      auto set = std::make_unique<CS2DPointSet>();
      set->frame_id = frame;
      set->time_stamp = time;
      for (const RigPoint& marker : markers) {
        if (const auto pixel = cameras[slot].See(marker)) {
          set->points.push_back({set->GetCount() + 1, Blur((*pixel)[0]), Blur((*pixel)[1]), 24});
        }
      }
      if (set->GetCount() > 0) instant->SetAt(slot, std::move(set));
    }
    return instant;
  }

  // These cameras, one for each bit, also see the wand's mirror image below the floor, or it alone.
  void MirrorInFloor(C2DPointSetArray& instant, int frame, unsigned mirrored) {
    for (int slot = 0; slot < instant.GetCount(); ++slot) {
      if ((mirrored >> slot & 1) == 0) continue;
      auto set = instant.GetAt(slot) != nullptr
                     ? std::make_unique<CS2DPointSet>(*instant.GetAt(slot))
                     : std::make_unique<CS2DPointSet>();
      set->frame_id = frame;
      for (RigPoint marker : WandAt(instant.GetTimeStamp())) {
        marker.y = -marker.y;
        const auto pixel = cameras[slot].See(marker);
        if (!pixel) continue;
        set->points.push_back({set->GetCount() + 1, Blur((*pixel)[0]), Blur((*pixel)[1]), 24});
      }
      if (set->GetCount() > 0) instant.SetAt(slot, std::move(set));
    }
  }

  C2DCamera GetEntry(int slot) const {
    return {static_cast<uint32_t>(kFirstSerial + slot), static_cast<uint32_t>(slot + 1),
            RigCamera::kPixels, RigCamera::kPixels};
  }

  C2DTakeBody Record(int frames) {
    C2DTakeBody take;
    for (int slot = 0; slot < std::ssize(cameras); ++slot) take.cameras.push_back(GetEntry(slot));
    for (int frame = 0; frame < frames; ++frame) take.frames.push_back(Film(frame));
    return take;
  }

  float Blur(double pixel) { return static_cast<float>(pixel + noise * gauss(random)); }

  std::vector<RigCamera> cameras;
  RigPoint centre{0, 1.1, 0};     // of the volume
  RigPoint reach{1.2, 0.7, 1.2};  // metres to either side
  double steepest = 1.3;          // of the wand, radians
  double length = 0.5;
  std::vector<double> marker_shares{0, 0.35, 1};
  double noise = 0.1;  // pixels along each axis

  std::mt19937 random;
  std::normal_distribution<double> gauss;
  std::array<double, 5> phases{};
};
