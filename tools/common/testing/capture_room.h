#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <numbers>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "tools/common/calibration.h"
#include "tools/common/scene_file.h"
#include "tools/simulated-cameras/scene.h"
#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/reconstruction/point_cloud_engine.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/setup/model_setup.h"

// What somebody or something in the room shows to the cameras: markers, without those that have
// fallen off, and what stands before those of others.
struct Appearance {
  std::vector<std::optional<simulated_cameras::Vector3>> markers;
  simulated_cameras::Solids solids;
};
// Empty while it is out of the room. The time is in seconds.
using RoomActor = std::function<std::optional<Appearance>(double time)>;

// Someone in a suit whose skin moves under it.
struct Performer {
  std::optional<Appearance> operator()(double time) const {
    const std::optional<simulated_cameras::Stance> stance = act(time);
    if (!stance) return {};
    simulated_cameras::Person moved = person;
    moved.slips.resize(person.markers);
    for (int i = 0; i < person.markers; ++i) {
      // Each at a pace and in a direction of its own.
      const double phase = time * (4 + i % 5) + i * 2.4;
      moved.slips[i] = moved.slips[i] + skin * simulated_cameras::Vector3{
                                                   std::sin(phase), std::sin(phase * 0.7 + 1), 0};
    }
    Appearance appearance{{}, moved.SolidsIn(*stance)};
    const bool lies_down = std::abs(stance->lean) > 1;
    for (const auto& place : moved.MarkersIn(*stance)) {
      const bool is_under_body = lies_down && place.y < 0.055;
      appearance.markers.push_back(is_under_body ? std::nullopt : std::optional(place));
    }
    for (const int marker : lost_markers) appearance.markers[marker].reset();
    return appearance;
  }

  simulated_cameras::Person person;
  std::function<std::optional<simulated_cameras::Stance>(double time)> act;
  std::vector<int> lost_markers = {};
  double skin = 0.003;  // metres by which it shifts a marker, to either side
};

// The markers of one 3D frame that the reconstruction has made, and whose they truly are.
struct RoomFrame {
  struct Marker {
    CVector3 position;
    int actor = -1;  // -1 for a phantom
    int marker = -1;
  };

  double time = 0;  // seconds
  std::vector<Marker> markers;
  std::vector<int> present;  // by actor: the markers that the cameras could see at all

  int CountSeen(int actor) const {
    return static_cast<int>(std::ranges::count(markers, actor, &Marker::actor));
  }
  // The id says who wears it.
  std::shared_ptr<C3DMarkerSet> ToFrame() const {
    std::vector<C3DMarkerSet::Marker> all;
    for (const Marker& marker : markers) {
      all.push_back(
          std::make_shared<C3DMarker>(marker.actor * 1000 + marker.marker, marker.position));
    }
    auto frame = std::make_shared<C3DMarkerSet>();
    frame->SetAll(std::move(all));
    frame->SetTimeStamp(static_cast<float>(time));
    return frame;
  }
};

// A ring of calibrated cameras around the origin. What people hide, it doesn't see, and spots that
// touch each other in an image become one.
class CaptureRoom {
 public:
  struct Setup {
    int cameras = 12;
    double radius = 4.6;  // metres
    double noise = 0.15;  // pixels, of each centroid
    double rate = 120;    // frames per second
    uint32_t seed = 1;
  };

  explicit CaptureRoom(const Setup& setup) : setup_(setup), random_(setup.seed) {
    std::vector<CCameraParam> params;
    for (int i = 0; i < setup.cameras; ++i) {
      cameras_.push_back(PlaceCamera(i));
      CCameraBase camera(1000 + i);
      Calibrate(camera, cameras_.back());
      params.emplace_back(camera);
    }
    engine_.SetCameras(std::move(params));
  }

  void Add(RoomActor actor) { actors_.push_back(std::move(actor)); }

  // Seconds, of the next frame.
  double GetTime() const { return frame_count_ / setup_.rate; }
  RoomFrame Film() {
    const double time = GetTime();
    const std::vector<Worn> worn = DressAll(time);
    C2DPointSetArray frame(static_cast<int>(cameras_.size()));
    frame.SetTimeStamp(static_cast<float>(time));
    for (int i = 0; i < std::ssize(cameras_); ++i) frame.SetAt(i, Shoot(cameras_[i], worn));
    ++frame_count_;
    return Compare(time, worn, *engine_.Reconstruct(frame));
  }

 private:
  using Vector3 = simulated_cameras::Vector3;
  struct Worn {
    simulated_cameras::Marker marker;
    int actor;
    int index;
  };

  simulated_cameras::CameraModel PlaceCamera(int index) const {
    const double angle = simulated_cameras::FullTurns((index + 0.3) / setup_.cameras);
    // Two heights, as on stands and on a truss.
    const Vector3 position{setup_.radius * std::sin(angle), index % 2 == 0 ? 2.5 : 1.7,
                           setup_.radius * std::cos(angle)};
    const auto unit = [](Vector3 v) { return 1 / std::sqrt(Dot(v, v)) * v; };
    const auto cross = [](Vector3 a, Vector3 b) {
      return Vector3{a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
    };
    simulated_cameras::CameraModel model;
    model.position = position;
    model.forward = unit(Vector3{0, 0.95, 0} - position);
    model.right = unit(cross({0, 1, 0}, model.forward));
    model.up = cross(model.forward, model.right);
    return model;
  }

  std::vector<Worn> DressAll(double time) const {
    const auto solids = std::make_shared<simulated_cameras::Solids>();
    std::vector<Worn> worn;
    for (int i = 0; i < std::ssize(actors_); ++i) {
      const std::optional<Appearance> appearance = actors_[i](time);
      if (!appearance) continue;
      std::ranges::copy(appearance->solids, std::back_inserter(*solids));
      for (int m = 0; m < std::ssize(appearance->markers); ++m) {
        if (const auto& place = appearance->markers[m]) {
          worn.push_back({{nullptr, *place, 0.007, solids}, i, m});
        }
      }
    }
    return worn;
  }

  std::unique_ptr<CS2DPointSet> Shoot(const simulated_cameras::CameraModel& camera,
                                      const std::vector<Worn>& worn) {
    auto set = std::make_unique<CS2DPointSet>();
    set->frame_id = frame_count_;
    set->time_stamp = static_cast<float>(frame_count_ / setup_.rate);
    std::normal_distribution<double> noise(0, setup_.noise);
    for (const Worn& one : worn) {
      const auto spot = Observe(camera, one.marker);
      if (!spot) continue;
      const auto x = static_cast<float>(spot->centre.x), y = static_cast<float>(spot->centre.y);
      const auto area = static_cast<float>(spot->area);
      const auto touched = std::ranges::find_if(set->points, [&](const s2DPoint& other) {
        const float reach = (std::sqrt(area) + std::sqrt(other.area)) / std::sqrt(3.14159F) + 1;
        return std::hypot(other.x - x, other.y - y) < reach;
      });
      if (touched == set->points.end()) {
        set->points.push_back({set->GetCount() + 1, x, y, area});
      } else {
        const float sum = touched->area + area;
        touched->x = (touched->x * touched->area + x * area) / sum;
        touched->y = (touched->y * touched->area + y * area) / sum;
        touched->area = sum;
      }
    }
    for (s2DPoint& point : set->points) {
      point.x += static_cast<float>(noise(random_));
      point.y += static_cast<float>(noise(random_));
    }
    return set;
  }

  RoomFrame Compare(double time, const std::vector<Worn>& worn, const C3DMarkerSet& seen) const {
    constexpr float kSame = 0.015F;  // metres
    RoomFrame frame{time, {}, std::vector<int>(actors_.size())};
    for (const Worn& one : worn) ++frame.present[one.actor];
    for (const auto& marker : seen.GetAll()) {
      RoomFrame::Marker result{marker->position};
      float nearest = kSame;
      for (const Worn& one : worn) {
        const float distance = Distance(ToWorkstation(one.marker.position), marker->position);
        if (distance >= nearest) continue;
        nearest = distance;
        result.actor = one.actor;
        result.marker = one.index;
      }
      frame.markers.push_back(result);
    }
    return frame;
  }

  Setup setup_;
  std::mt19937 random_;
  std::vector<simulated_cameras::CameraModel> cameras_;
  PointCloudEngine engine_;
  std::vector<RoomActor> actors_;
  int frame_count_ = 0;
};
