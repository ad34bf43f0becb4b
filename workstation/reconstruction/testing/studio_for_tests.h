/*
 * Produces repeatable synthetic captures and scores what a reconstruction makes of them.
 * SyntheticStudio places cameras and marker groups once; GetMarkers then gives the true positions
 * for a frame number, and MakeFrame projects them into noisy, incomplete 2D sets with strays.
 * ReconstructionScore takes the truth, the 2D frame and the reconstructed markers of the same
 * frame and adds up its counts over many frames. Point ids link the two, since they index the true
 * markers.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <random>
#include <span>
#include <vector>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/data/testing/cameras_for_tests.h"
#include "workstation/reconstruction/camera_param.h"

// Cameras on a ring around markers that move as those on people do: in groups, up to 3 m/s, and
// never nearer to each other than 3 cm. For tests and benchmarks.
class SyntheticStudio {
 public:
  static constexpr float kFrameRate = 200;

  struct Setup {
    int cameras = 24;
    int markers = 200;
    double visible = 0.6;  // the chance that a camera sees a marker
    double noise = 0.1;    // standard deviation, pixels
    int strays = 3;        // points of each camera that belong to no marker
    uint32_t seed = 1;
    double k1 = -0.1;  // of the lenses
    float radius = 4;  // of the ring, metres
  };

  explicit SyntheticStudio(const Setup& setup) : setup_(setup), random_(setup.seed) {
    for (int i = 0; i < setup.cameras; ++i) {
      // Evenly spaced: 24 cameras stand 15 degrees apart, with heights alternating between 2.5 and
      // 1.2 m.
      const auto angle =
          2 * std::numbers::pi_v<float> * static_cast<float>(i) / static_cast<float>(setup.cameras);
      const CVector3 position{setup.radius * std::cos(angle), i % 2 == 0 ? 2.5F : 1.2F,
                              setup.radius * std::sin(angle)};
      cameras_.emplace_back(position, CVector3{0, 1, 0}, SyntheticCamera::Optics{.k1 = setup.k1});
    }
    PlaceMarkers();
  }

  const std::vector<SyntheticCamera>& GetCameras() const { return cameras_; }
  std::vector<CCameraParam> GetCameraParams() const {
    std::vector<CCameraParam> params;
    for (const SyntheticCamera& camera : cameras_) {
      // The size is read before the new entry is added, so the numbers run 1000, 1001 and so on in
      // the order of the cameras.
      params.emplace_back(*camera.MakeCamera(1000 + static_cast<int>(params.size())));
    }
    return params;
  }

  // Depends on the frame number alone and draws nothing random, so the truth for a frame can be
  // asked for at any time and in any order.
  std::vector<CVector3> GetMarkers(int frame) const {
    const float time = static_cast<float>(frame) / kFrameRate;
    std::vector<CVector3> markers;
    for (const Marker& marker : markers_) {
      const Group& group = groups_[marker.group];
      // All markers of a group share this phase and move as a rigid body, which preserves the
      // distances PlaceMarkers has ensured.
      const float phase = group.phase + group.rate * time;
      markers.push_back(group.centre + marker.offset +
                        group.reach *
                            CVector3{std::sin(phase), 0.5F * std::cos(2 * phase), std::cos(phase)});
    }
    return markers;
  }

  // What the cameras see; calls for the same frame differ in what they miss. Points of markers have
  // the marker's number as their id, strays a negative one.
  std::shared_ptr<C2DPointSetArray> MakeFrame(int frame) {
    // A normal distribution needs a deviation above zero, so a setup without noise gets a
    // negligible one.
    std::normal_distribution<double> noise(0, std::max(setup_.noise, 1e-12));
    std::uniform_real_distribution<double> chance(0, 1);
    std::uniform_real_distribution<float> anywhere(20, 812);  // pixels
    const std::vector<CVector3> markers = GetMarkers(frame);
    auto result = std::make_shared<C2DPointSetArray>(static_cast<int>(cameras_.size()));
    result->SetTimeStamp(static_cast<float>(frame) / kFrameRate);
    for (size_t i = 0; i < cameras_.size(); ++i) {
      auto set = std::make_unique<CS2DPointSet>();
      set->frame_id = frame;
      // The sets' clock runs 100 s ahead of the frame's: frame 200 is at 1 s, its sets at 101 s.
      set->time_stamp = 100 + result->GetTimeStamp();
      for (size_t m = 0; m < markers.size(); ++m) {
        // The chance is drawn before the image test, so each marker uses up one number here
        // whether or not it is in view.
        if (chance(random_) >= setup_.visible || !cameras_[i].IsInImage(markers[m], 20)) continue;
        const auto [x, y] = cameras_[i].Project(markers[m]);
        set->points.push_back({static_cast<int32_t>(m), static_cast<float>(x + noise(random_)),
                               static_cast<float>(y + noise(random_)), 20});
      }
      for (int s = 1; s <= setup_.strays; ++s) {
        set->points.push_back({-s, anywhere(random_), anywhere(random_), 20});
      }
      // Without shuffling, the order of the points would give away which marker each belongs to.
      std::shuffle(set->points.begin(), set->points.end(), random_);
      result->SetAt(static_cast<int>(i), std::move(set));
    }
    return result;
  }

 private:
  struct Group {
    CVector3 centre;
    float reach;  // metres
    float rate;   // radians per second
    float phase;
  };
  // The offset is relative to the moving centre of the group, which is an index into groups_.
  struct Marker {
    int group;
    CVector3 offset;
  };

  void PlaceMarkers() {
    constexpr int kGroupSize = 10;
    constexpr float kGroupRadius = 0.15F;  // metres
    constexpr float kLeastDistance = 0.03F;
    constexpr float kRoom = 2;  // metres in every direction
    constexpr float kTopSpeed = 3;
    std::uniform_real_distribution<float> unit(0, 1);

    // Rounded up, so the last group may be partly filled: 200 markers make 20 groups, 201 make 21.
    const int count = (setup_.markers + kGroupSize - 1) / kGroupSize;
    // The smallest cube of cells that has room for the groups: 20 groups need 3 cells each way,
    // each 0.67 m wide.
    const int across = static_cast<int>(std::ceil(std::cbrt(count)));
    const float spacing = kRoom / static_cast<float>(across);
    const auto place = [&](int cell) { return (static_cast<float>(cell) + 0.5F) * spacing; };
    for (int i = 0; i < count; ++i) {
      Group group;
      // x and z are centred on the origin while y starts at 0. Of 3 cells each way, group 14 gets
      // cells 2, 1 and 1, hence a centre at 0.67, 1 and 0 m.
      group.centre = {place(i % across) - kRoom / 2, place(i / across % across),
                      place(i / across / across) - kRoom / 2};
      // Path and group radius together fill half a cell, 0.18 + 0.15 m for 20 groups, so
      // neighbours don't meet. The lower bound keeps the reach positive for the division below; it
      // takes over from 6 cells each way, where groups may cross their borders.
      group.reach = std::max(spacing / 2 - kGroupRadius, 0.02F);
      // The path's speed is at most the square root of 2 times reach times rate. Dividing by 1.5
      // limits reach times rate to 2 m/s, and so the speed to about 2.8 m/s.
      group.rate = unit(random_) * kTopSpeed / group.reach / 1.5F;
      group.phase = 6.28F * unit(random_);
      groups_.push_back(group);
    }
    // Draws offsets from a cube until one lies in the sphere and far enough from its group's other
    // markers. A rejected draw leaves the size, and thus the group, unchanged.
    while (static_cast<int>(markers_.size()) < setup_.markers) {
      const int group = static_cast<int>(markers_.size()) / kGroupSize;
      const CVector3 offset = kGroupRadius * CVector3{2 * unit(random_) - 1, 2 * unit(random_) - 1,
                                                      2 * unit(random_) - 1};
      const bool is_free =
          offset.Length() <= kGroupRadius &&
          std::none_of(markers_.begin(), markers_.end(), [&](const Marker& other) {
            return other.group == group && Distance(other.offset, offset) < kLeastDistance;
          });
      if (is_free) markers_.push_back({group, offset});
    }
  }

  Setup setup_;
  // Shared by the placing and MakeFrame, so a frame's noise and gaps depend on the seed and on the
  // calls made before it. An extra draw anywhere changes what follows.
  std::mt19937 random_;
  std::vector<SyntheticCamera> cameras_;
  std::vector<Group> groups_;
  std::vector<Marker> markers_;
};

// How well reconstructed frames match the truth.
class ReconstructionScore {
 public:
  // The 2D frame tells which markers could be found at all: those that three cameras saw.
  void Count(std::span<const CVector3> truth, const C2DPointSetArray& seen,
             const C3DMarkerSet& frame) {
    // Less than half the 3 cm between markers of a group, so one reconstructed point can't match
    // two of them.
    constexpr float kFound = 0.01F;  // metres
    std::vector<int> sightings(truth.size());
    for (int camera = 0; camera < seen.GetCount(); ++camera) {
      // Every camera needs a set, even an empty one, as MakeFrame provides.
      for (const s2DPoint& point : seen.GetAt(camera)->points) {
        // Strays have negative ids and are skipped. Other ids index the truth, which must
        // therefore be of the same frame.
        if (point.id >= 0) ++sightings[point.id];
      }
    }
    int matched = 0;
    for (size_t i = 0; i < truth.size(); ++i) {
      const CVector3& marker = truth[i];
      const auto nearest = frame.FindNearest(marker, kFound);
      // The comparisons add 0 or 1. A marker seen by two cameras is not findable, so its absence
      // is no miss, yet it counts as matched below if it was reconstructed.
      findable_ += sightings[i] >= 3;
      missed_ += sightings[i] >= 3 && nearest == nullptr;
      if (nearest == nullptr) continue;
      ++matched;
      squared_error_ += (nearest->position - marker).SquaredLength();
    }
    ++frames_;
    truth_ += static_cast<int>(truth.size());
    found_ += matched;
    // What is left over after matching: 205 markers with 198 matches make 7 false ones. The bound
    // keeps the count from falling when several true markers share a nearest one.
    false_ += std::max(frame.GetCount() - matched, 0);
  }

  // The ratios are taken from sums over the frames, so frames with more markers weigh more. The
  // divisors start at 0, so Count has to come first.
  double GetFound() const { return static_cast<double>(found_) / truth_; }       // a fraction
  double GetMissed() const { return static_cast<double>(missed_) / findable_; }  // a fraction
  double GetFalse() const { return static_cast<double>(false_) / truth_; }       // a fraction
  double GetFalsePerFrame() const { return static_cast<double>(false_) / frames_; }
  // Covers matched markers only, so each error in it is about 1 cm at most; misses show in the
  // other figures.
  double GetRms() const { return std::sqrt(squared_error_ / found_); }  // metres

 private:
  int frames_ = 0;
  int truth_ = 0;
  int found_ = 0;
  int findable_ = 0;
  int missed_ = 0;
  int false_ = 0;
  double squared_error_ = 0;
};
