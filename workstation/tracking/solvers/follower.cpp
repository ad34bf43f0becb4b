/*
 * Carries one rig from frame to frame: places predicted from the last sighting become offers,
 * accepted offers become the assignment, and a posture is solved from that. Within a frame
 * OfferExpected comes first and EndFrame last, as it leaves the traces from which the next
 * prediction starts. In between, the assignment may change, and Fit brings the cloud's claims and
 * the posture back in line with it. A rig with fewer than three markers is lost, but keeps its
 * traces for a quick return.
 */
#include "workstation/tracking/solvers/follower.h"

#include <atomic>
#include <utility>

#include "workstation/tracking/solvers/common_shift.h"

namespace {

// Seconds for which a motion is carried on, over frames that were left out or showed nothing.
constexpr float kLongestPrediction = 0.1F;

// What moves no farther from one search to the next may be the same: metres, and metres per second.
constexpr float kLeastPlay = 0.1F;
constexpr float kFastestRun = 8;

std::atomic<uint64_t> last_id{0};

}  // namespace

Follower::Follower(Rig rig, const RigidPose& root, std::vector<int> predicted_markers)
    : rig_(std::move(rig)),
      posture_(rig_),
      last_posture_(rig_),
      assignment_(rig_.GetMarkerCount(), kNoIndex),
      id_(++last_id),
      predicted_markers_(std::move(predicted_markers)),
      traces_(rig_.GetMarkerCount()) {
  posture_.SetRoot(rig_, root);
  last_posture_ = posture_;
}

// False as well when time runs backwards. At 30 frames a second, one frame left out makes 0.067 s
// and still counts; three make 0.133 s and don't.
bool Follower::IsRecent(const FrameAtHand& frame) const {
  return last_time_ && frame.time >= *last_time_ && frame.time - *last_time_ <= kLongestPrediction;
}

void Follower::OfferExpected(const FrameAtHand& frame, std::vector<MarkerOffer>& offers) {
  assignment_.assign(assignment_.size(), kNoIndex);
  // Indices from the last frame mean nothing in this cloud, which may have fewer measurements, and
  // Claim would look them up.
  claimed_.clear();
  has_jumped_ = false;
  // A rig lost moments ago gets another chance from its old traces; with fewer than three markers,
  // Fit loses it again.
  found_ = found_ || IsRecent(frame);
  if (!found_) return;

  const size_t count_before = offers.size();
  if (OfferAround(frame, {}, offers) || !IsSearchCostly() || !IsRecent(frame)) return;
  // Nobody knows the speed of somebody who has just been found, and at 30 frames a second a runner
  // is elsewhere in the next one.
  std::vector<CVector3> expected;
  for (const int marker : predicted_markers_) {
    if (traces_[marker].seen) expected.push_back(ExpectMarker(frame, marker));
  }
  const float reach = GetFarthestRun(frame.time - *last_time_);
  // Takes back only this follower's offers; those of the followers before it stay.
  offers.resize(count_before);
  OfferAround(frame, FindCommonShift(expected, frame.cloud, reach), offers);
}

// A marker's own place says more than its bone's, which a fitted skeleton misses by millimetres.
CVector3 Follower::ExpectMarker(const FrameAtHand& frame, int marker) const {
  const auto passed = static_cast<float>(IsRecent(frame) ? frame.time - *last_time_ : 0);
  const Trace& trace = traces_[marker];
  return trace.seen.value_or(last_posture_.markers[marker]) + trace.velocity * passed;
}

bool Follower::OfferAround(const FrameAtHand& frame, const CVector3& shift,
                           std::vector<MarkerOffer>& offers) {
  int seen_count = 0, found_count = 0;
  for (const int marker : predicted_markers_) {
    const size_t count_before = offers.size();
    const auto offer = [&](int measurement, float squared) {
      // The offer points into assignment_, which must keep its storage until the offers have been
      // accepted.
      offers.push_back({squared, &assignment_[marker], measurement});
    };
    frame.cloud.ForEachNear(ExpectMarker(frame, marker) + shift, kAssignmentRadius, offer);
    if (!traces_[marker].seen) continue;
    ++seen_count;
    found_count += offers.size() > count_before;
  }
  // Markers that weren't seen last get offers too, but have no vote. Of five seen, three must find
  // something; with none seen, 0 >= 0 holds.
  return found_count * 2 >= seen_count;
}

void Follower::OfferFree(const FrameAtHand& frame, float radius, std::vector<MarkerOffer>& offers) {
  for (const int marker : predicted_markers_) {
    if (assignment_[marker] != kNoIndex) continue;
    frame.cloud.ForEachNear(posture_.markers[marker], radius, [&](int measurement, float squared) {
      if (frame.cloud.IsFree(measurement)) {
        offers.push_back({squared, &assignment_[marker], measurement});
      }
    });
  }
}

void Follower::Fit(FrameAtHand& frame) {
  if (CountAssigned(assignment_) < 3) return Lose(frame);
  Claim(frame.cloud);
  Solve(frame);
}

void Follower::Yield(FrameAtHand& frame) {
  bool has_yielded = false;
  for (int& measurement : assignment_) {
    if (measurement == kNoIndex || frame.cloud.GetClaim(measurement).owner == this) continue;
    measurement = kNoIndex;
    has_yielded = true;
  }
  // Fits once, after all losses: of five markers, two taken leave enough to solve from, three
  // taken make it lost.
  if (has_yielded) Fit(frame);
}

bool Follower::Believes(const FrameAtHand& frame, const Candidate* candidate) {
  const int searches_before = std::exchange(awaited_searches_, 0);
  if (candidate == nullptr) return false;
  const CVector3& place = candidate->posture.root_position;
  // Ten frames at 30 a second allow 0.1 + 8 * 0.333, about 2.8 m.
  const auto play = kLeastPlay + kFastestRun * static_cast<float>(frame.time - awaited_time_);
  const bool has_stayed = Distance(place, awaited_place_) <= play;
  awaited_place_ = place;
  awaited_time_ = frame.time;
  // After a search without a candidate, searches_before is 0, so the count is 1 wherever this one
  // stands. One that is too far away also starts again at 1, and its seconds with it.
  awaited_searches_ = has_stayed ? searches_before + 1 : 1;
  if (awaited_searches_ == 1) awaited_since_ = frame.time;
  return awaited_searches_ >= candidate->proof.searches &&
         frame.time - awaited_since_ >= candidate->proof.seconds;
}

std::optional<Candidate> Follower::Renew(const FrameAtHand& frame, Candidate candidate) {
  for (int& measurement : candidate.assignment) {
    if (measurement != kNoIndex && !IsAvailable(frame.cloud, measurement)) measurement = kNoIndex;
  }
  if (CountAssigned(candidate.assignment) < 3) return {};
  return candidate;
}

void Follower::Take(FrameAtHand& frame, const Candidate& candidate) {
  awaited_searches_ = 0;
  Adopt(frame, candidate.assignment, candidate.posture);
}

void Follower::Adopt(FrameAtHand& frame, const Assignment& assignment, const Posture& posture) {
  for (size_t marker = 0; marker < assignment.size(); ++marker) {
    // Compared before assignment_ is overwritten. The trace of such a marker holds the place of a
    // wrong measurement, from which EndFrame would compute a false velocity.
    const bool was_mistaken =
        assignment_[marker] != kNoIndex && assignment_[marker] != assignment[marker];
    if (was_mistaken) traces_[marker] = {};
  }
  assignment_ = assignment;
  // Both are set before Fit, which may still lose the rig and then goes back to last_posture_.
  posture_ = last_posture_ = posture;
  found_ = has_jumped_ = true;
  Fit(frame);
}

void Follower::Lose(FrameAtHand& frame) {
  // Emptied first, so that Claim releases what it held and claims nothing new.
  assignment_.assign(assignment_.size(), kNoIndex);
  Claim(frame.cloud);
  posture_ = last_posture_;
  found_ = false;
}

void Follower::Claim(MarkerCloud& cloud) {
  for (const int measurement : claimed_) {
    if (cloud.GetClaim(measurement).owner == this) cloud.GetClaim(measurement) = {};
  }
  claimed_.clear();
  for (int marker = 0; marker < rig_.GetMarkerCount(); ++marker) {
    const int measurement = assignment_[marker];
    if (measurement == kNoIndex) continue;
    // This also replaces another follower's claim; that one gives the measurement up in Yield.
    cloud.GetClaim(measurement) = {this, marker, IsLoose(rig_.GetMarkers()[marker].bone)};
    claimed_.push_back(measurement);
  }
}

bool Follower::IsAvailable(const MarkerCloud& cloud, int measurement) const {
  return cloud.IsFree(measurement) || cloud.GetClaim(measurement).owner == this;
}

void Follower::EndFrame(const FrameAtHand& frame) {
  was_found_ = found_;
  if (!found_) return;

  const auto passed = static_cast<float>(IsRecent(frame) ? frame.time - *last_time_ : 0);
  for (const int marker : predicted_markers_) {
    Trace& trace = traces_[marker];
    std::optional<CVector3> seen;
    if (assignment_[marker] != kNoIndex) seen = frame.cloud.GetPosition(assignment_[marker]);
    // A marker that has just come back keeps its velocity: its bone has made up for lost ground.
    if (passed == 0) {
      trace.velocity = {};
    } else if (seen && trace.seen) {
      // 5 cm in 1/30 s give 1.5 m/s, so the next frame's search starts another 5 cm farther on.
      trace.velocity = (*seen - *trace.seen) / passed;
    } else if (!seen && !has_jumped_) {
      trace.velocity = (posture_.markers[marker] - last_posture_.markers[marker]) / passed;
    }
    trace.seen = seen;
  }
  // Only after the loop, which measures the motion of hidden markers from the old posture.
  last_posture_ = posture_;
  last_time_ = frame.time;
}
