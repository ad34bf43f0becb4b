#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "camera-library/core/toolkit/identity_counter.h"
#include "workstation/base/math3d.h"
#include "workstation/reconstruction/marker_solver.h"

// Follows the markers from frame to frame, so that each keeps its id for as long as it is seen.
//
// Each is expected where its own motion leads, and while frames come quickly, it is there. At 30
// frames a second a runner's foot is elsewhere by then, and so is everything of somebody who has
// just come in. But markers that are near each other go the same way, and that tells them apart.
class MarkerIdentities {
 public:
  // Where the last frame's markers should be at this time, in seconds, which may be before it: in a
  // take people also step back. Nothing when the two are too far apart.
  std::span<const CVector3> Expect(double time);
  // The ids of the next frame's markers, for the time that was asked about last.
  std::span<const int32_t> Identify(std::span<const MarkerSolver::Marker> markers);
  // The next frame has none before it.
  void Forget();

 private:
  static constexpr int kUnknown = -1;

  struct Marker {
    int32_t id = 0;  // 0 while nobody knows it
    CVector3 position = {};
    CVector3 velocity = {};  // metres per second
    bool is_new = false;     // so that the velocity is only a neighbour's
    bool is_sure = false;    // it is obvious who it is, and so is its velocity
    int next = kUnknown;     // which one of the next frame it is
  };
  struct Near {
    int marker = 0;
    float distance = 0;  // metres
  };
  // A frame's markers, by where they are.
  class Places {
   public:
    void Set(std::span<const Marker> markers);
    // Calls visit(marker, squared distance).
    template <typename Visit>
    void ForEachNear(const CVector3& point, float radius, Visit visit) const;
    // Those within the radius, or so many of them that are nearest.
    void ListNear(const CVector3& point, float radius, int most, std::vector<Near>& near) const;

   private:
    struct Place {
      CVector3 position;
      int marker = 0;
    };
    std::vector<Place> places_;  // by x
  };
  // That a known marker is this one of the frame at hand.
  struct Chance {
    int known = 0;
    int marker = 0;
    float doubt = 0;
  };

  // The marker that is at the place, where the known one should be, with no other one near.
  void AddObvious(int known, const CVector3& place);
  // All that the known one may be by what its neighbours have done.
  void AddPossible(int known);
  // What a new one may be that goes no neighbour's way, as thrown things do: it is on one course
  // with a marker that was lost when it came.
  void AddOnCourse(int known);
  // 0 when all neighbours have missed their expected places by the same, 1 when none has.
  float AskNeighbours(const CVector3& miss) const;
  // The least doubtful first, each marker once.
  void TakeChances();
  void NumberNewMarkers();

  Core::IdentityCounter counter_{1001};
  double time_ = 0;                 // of the frame at hand, seconds
  float since_ = 0;                 // since the last frame, seconds; below 0 after a step back
  float since_before_ = 0;          // the same of the last frame
  std::vector<Marker> known_;       // in the last frame
  std::vector<Marker> before_;      // in the one before it
  std::vector<CVector3> expected_;  // by known marker
  std::vector<Marker> markers_;     // of the frame at hand
  std::vector<int32_t> ids_;

  Places before_places_, known_places_, places_;
  std::vector<Chance> chances_;
  std::vector<Near> neighbours_, candidates_;  // of the known marker at hand
};
