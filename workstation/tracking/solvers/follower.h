#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "workstation/tracking/solvers/found.h"
#include "workstation/tracking/solvers/marker_cloud.h"
#include "workstation/tracking/solvers/rig.h"
#include "workstation/tracking/solvers/tracking_settings.h"

// The frame that followers are working on.
struct FrameAtHand {
  MarkerCloud cloud;
  std::vector<int32_t> ids;  // of the measurements; a marker keeps its own from frame to frame
  double time = 0;           // seconds
  bool is_live = false;      // the next one is on its way
  TrackingSettings settings;
};

// One way to see a lost model.
struct Candidate {
  Assignment assignment;
  Posture posture;
  // What it explains, in square metres: kMissingMarkerCost for each marker that it has found, less
  // what speaks against it.
  float merit = 0;
  Proof proof = {};  // that it takes
};

// Follows one rig from frame to frame. FrameSolver calls the steps, each for all followers before
// the next, so that none takes what fits another one better.
class Follower {
 public:
  // It is lost, and was last seen with its root at this pose.
  Follower(Rig rig, const RigidPose& root, std::vector<int> predicted_markers);
  virtual ~Follower() = default;

  // No other one ever has the same.
  uint64_t GetId() const { return id_; }
  const Rig& GetRig() const { return rig_; }
  bool IsFound() const { return found_; }
  // While it is lost, as it was seen last.
  const Posture& GetPosture() const { return posture_; }
  // Nothing is assigned while it is lost.
  const Assignment& GetAssignment() const { return assignment_; }
  // Whether the frame before found it, or there was none.
  bool WasFound() const { return was_found_; }

  // Offers its markers what lies near their expected places. Accepted offers are its assignment.
  void OfferExpected(const FrameAtHand& frame, std::vector<MarkerOffer>& offers);
  // The same for the markers that have nothing yet and what is free near their solved places.
  void OfferFree(const FrameAtHand& frame, float radius, std::vector<MarkerOffer>& offers);
  // Claims what is assigned and solves the posture from it.
  void Fit(FrameAtHand& frame);
  // Gives a marker another measurement; Fit must follow.
  void Assign(int marker, int measurement) { assignment_[marker] = measurement; }
  // Gives up what others have claimed meanwhile.
  void Yield(FrameAtHand& frame);
  void EndFrame(const FrameAtHand& frame);

  // Drops markers that don't fit. It is lost when too few are left.
  virtual void Verify(FrameAtHand& frame) = 0;
  // While it is found: looks for a better way to see what is missing or fits badly.
  virtual void Repair(FrameAtHand& frame) = 0;
  // While it is lost: the ways to see it among the free measurements. It takes none of them.
  virtual std::vector<Candidate> Search(const FrameAtHand& frame) = 0;
  // Whether the candidate has been there for long enough. To be told once in every search; null
  // when there was none.
  bool Believes(const FrameAtHand& frame, const Candidate* candidate);
  // It is found.
  virtual void Take(FrameAtHand& frame, const Candidate& candidate);
  // Whether a search takes too long to be made in every frame.
  virtual bool IsSearchCostly() const { return false; }
  // Whether it takes too long for a live frame, as the next one is on its way.
  virtual bool IsSearchSlow() const { return IsSearchCostly(); }
  // The same search for another thread, which gives it a copy of the frame: it needs nothing else,
  // even when the follower is gone.
  using LongSearch = std::function<std::vector<Candidate>(const FrameAtHand& frame)>;
  virtual LongSearch PlanSearch(const FrameAtHand& frame) const = 0;
  // What such a search has found in an earlier frame, as it is in this one, whose measurements are
  // assigned to it. Empty when it isn't there any more.
  virtual std::optional<Candidate> Renew(const FrameAtHand& frame, Candidate candidate);
  // While it is found: whether it fits so badly that a long search should look for a better way to
  // see it, and what that has found for this frame.
  virtual bool WantsOtherView() const { return false; }
  virtual void Reconsider(FrameAtHand& /*frame*/, const Candidate& /*other*/) {}

 protected:
  // From the assignment, which has at least three markers.
  virtual void Solve(const FrameAtHand& frame) = 0;
  // Whether others may take a bone's measurements when they find a better use for them.
  virtual bool IsLoose(int /*bone*/) const { return false; }

  // What a search has found.
  void Adopt(FrameAtHand& frame, const Assignment& assignment, const Posture& posture);
  void Lose(FrameAtHand& frame);
  // Makes the cloud's claims those of the assignment.
  void Claim(MarkerCloud& cloud);
  // Whether a search may take the measurement.
  bool IsAvailable(const MarkerCloud& cloud, int measurement) const;
  // Whether it was found so shortly before this frame that it can't have gone far.
  bool IsRecent(const FrameAtHand& frame) const;
  bool HasBeenFound() const { return last_time_.has_value(); }

  const Rig rig_;
  Posture posture_;
  Posture last_posture_;  // of the last frame that found it
  Assignment assignment_;

 private:
  // A marker in the last frame that found the rig.
  struct Trace {
    std::optional<CVector3> seen;
    CVector3 velocity;  // metres per second
  };

  CVector3 ExpectMarker(const FrameAtHand& frame, int marker) const;
  // Offers the markers what lies near their expected places, moved by the shift. False when most of
  // those that were seen last get nothing.
  bool OfferAround(const FrameAtHand& frame, const CVector3& shift,
                   std::vector<MarkerOffer>& offers);

  const uint64_t id_;
  const std::vector<int> predicted_markers_;
  std::vector<Trace> traces_;
  std::vector<int> claimed_;         // measurements
  std::optional<double> last_time_;  // seconds; empty until it has been found
  bool found_ = false;
  bool was_found_ = true;
  bool has_jumped_ = false;  // in this frame, so that the posture's change is no motion

  // The candidate that is waited for, as the last search saw it.
  CVector3 awaited_place_;
  double awaited_time_ = 0;   // seconds
  double awaited_since_ = 0;  // seconds
  int awaited_searches_ = 0;  // in which it has been there, one after the other
};
